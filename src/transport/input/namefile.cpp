/*
 * Reads the name file and opens the files it lists, the listing first because later messages go
 * there. QSL1NAMDF goes through the lines twice: once into memory, so that checkReplaced can look
 * ahead, and once to act on them. An entry with a file to open passes through describe (unless it
 * is the listing), checkUnit, checkReplaced if it would empty a file, and then open or
 * openListing. The shared switch is units.IOUTQSL, zero until openListing sets it. Which types go
 * together is checked last, once the method and the types are known.
 */
#include "transport/input/namefile.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "util/words.h"

namespace {

constexpr std::string_view METHODS[] = {"MOC", "MOCIMP", "ELLAM", "MOCWT", "MOCWTI"};  // in the order of Method
constexpr std::string_view BINARYOUTPUT[] = {"CNCB", "PRTB", "VELB"};
constexpr std::string_view OUTPUT[] = {"CNCA", "PRTA", "VELA", "PCT", "GAM0", "GAM1", "MEAN", "MBRP", "MBIT"};

// Gives types.size() for a type that is not in the table, so a caller must test the index before
// using it as a slot.
std::size_t find(std::string_view type, std::span<const std::string_view> types) {
  return static_cast<std::size_t>(std::ranges::find(types, type) - types.begin());
}
bool isOneOf(std::string_view type, std::span<const std::string_view> types) {
  return find(type, types) < types.size();
}

// What one line of the name file says. A status still Unknown after describe makes QSL1NAMDF look
// for a status word behind the path.
struct Entry {
  std::string type;
  int unit = 0;
  std::string path;
  Status status = Status::Unknown;
  Form form = Form::Formatted;
  Action action = Action::ReadWrite;
};

// Leaves IN where reading ended, so the caller has to rewind it before taking the entries. Blank
// lines are dropped, which lets checkReplaced look at line[0].
std::vector<std::string> readLines(int IN, Units& units) {
  std::vector<std::string> lines;
  for (std::string line; units.tryReadLine(IN, line, 0) == Outcome::Read;)
    if (!isBlank(line)) lines.push_back(line);
  return lines;
}

// Which kind of file a type has, and where its unit is noted.
Entry describe(const std::string& type, int unit, QslFiles& files, Method& method, Units& units) {
  Entry entry{.type = type, .unit = unit, .path = ""};
  const std::size_t slot = find(type, QSLTYPES);
  if (type == "DATA(BINARY)") {
    entry.form = Form::Binary;
  } else if (files.INQSLBAS == 0 && isOneOf(type, METHODS)) {
    // The index in METHODS becomes the enumerator: ELLAM is found at 2 and gives Method 2, so both
    // orders must change together. Once INQSLBAS is set, a second method entry no longer gets here
    // and goes on to the tests below.
    method = static_cast<Method>(find(type, METHODS));
    files.INQSLBAS = unit;
    entry.status = Status::Old;
    entry.action = Action::Read;
  } else if (slot < QSLTYPES.size()) {
    files.QSLUNIT[slot] = unit;
    if (isOneOf(type, BINARYOUTPUT)) {
      entry.form = Form::Binary;
    } else if (!isOneOf(type, OUTPUT)) {
      // A type in neither output table is input: its file has to exist and is only read, so no
      // status word is looked for.
      entry.status = Status::Old;
      entry.action = Action::Read;
    }
  } else if (type == "DATA") {
    files.tellsLumped |= unit == QslFiles::LUMPED;
  } else {
    units.write(units.IOUTQSL, "(1X,'ILLEGAL FILE TYPE IN NAME FILE: ',A)"_f, type);
    USTOP();
  }
  return entry;
}

// Every file needs a unit of its own, which no file of the flow model has either.
void checkUnit(const Entry& entry, const QslFiles& files, Units& units) {
  const bool possible = entry.unit > 0 && !Units::isReserved(entry.unit);
  // The same path may come again on the same unit if an earlier entry here opened it. An open unit
  // without a mark, such as that of the listing, is refused even for an equal path.
  const bool again = units.path(entry.unit) == entry.path &&
                     std::ranges::count(files.marks, entry.unit, &QslFiles::Mark::unit) > 0;
  if (possible && (!units.isOpen(entry.unit) || again)) return;
  // The first entry is checked before there is a listing, so its message goes to the GLOBAL unit.
  const int IOUT = units.IOUTQSL > 0 ? units.IOUTQSL : units.GLOBAL;
  if (possible)
    units.write(IOUT, "(/,1X,'UNIT',I6,' OF ',A,' IN THE QSL NAME FILE IS TAKEN BY THE FILE ',A)"_f, entry.unit,
                entry.path, units.path(entry.unit));
  else
    units.write(IOUT, "(/,1X,'UNIT',I6,' CANNOT BE GIVEN TO A FILE: UNITS BEGIN AT 1, AND 96 TO 99 ARE TAKEN')"_f,
                entry.unit);
  USTOP();
}

// A file is emptied when it is opened to be replaced: too late to find that another entry reads it.
void checkReplaced(const Entry& entry, const std::vector<std::string>& lines, int IN, Units& units) {
  // With an error code these calls do not throw; a path that cannot be compared adds nothing to
  // the count.
  std::error_code none;
  if (!std::filesystem::is_regular_file(entry.path, none)) return;
  int listed = 0;
  for (const std::string& line : lines) {
    if (line[0] == '#') continue;
    Words words(line, IN, 0, units);
    // Type and unit are stepped over to reach the path, the third word in "CNCA 45 out.cnc". Files
    // are compared, not spellings, so "./out.cnc" would count too.
    words.keyword();
    words.keyword();
    listed += std::filesystem::equivalent(words.word(), entry.path, none);
  }
  // The entry finds itself as well: 1 is the normal count, and 2 means that another line has the
  // same file.
  if (listed < 2) return;
  units.write(units.GLOBAL, "(/,1X,'FILE \"',A,'\" IS LISTED TWICE, AND ONE ENTRY WOULD REPLACE IT')"_f, entry.path);
  USTOP();
}

void openListing(const Entry& entry, Units& units) {
  units.open(entry.unit, entry.path, Form::Formatted, Status::Listing, Action::ReadWrite);
  units.IOUTQSL = entry.unit;
  units.write(units.IOUTQSL, "(' ',//,14X,'AQUILEX-2000',/,'       Solute-Transport Process (QSL)',/,"
                             "'           QSL (Version 1.10)  8/2/2017',///)"_f);
  units.write(units.IOUTQSL, "(1X,'LISTING FILE: ',A,3X,'UNIT',I4)"_f, entry.path, entry.unit);
}

void open(const Entry& entry, Units& units) {
  const char* status = entry.status == Status::Old ? "OLD" : entry.status == Status::Replace ? "REPLACE" : "UNKNOWN";
  // Written before the file is opened, so the entry already stands in the listing if opening
  // fails.
  units.write(units.IOUTQSL, "(1X,/,1X,'OPENING ',A,/,1X,'FILE TYPE:',A,'   UNIT',I4,3X,'STATUS:',A,/,"
                             "1X,'FORMAT:',A,3X,'ACCESS:',A)"_f,
              entry.path, entry.type, entry.unit, padded(status, 7),
              padded(entry.form == Form::Binary ? "BINARY" : "FORMATTED", 20), padded("SEQUENTIAL", 20));
  units.open(entry.unit, entry.path, entry.form, entry.status, entry.action);
  if (entry.form == Form::Formatted) units.setFree(entry.unit);
}

[[noreturn]] void stopOnScreen(std::string_view text, Units& units) {
  units.writeFree(0, text);
  USTOP();
}

void checkTypes(const QslFiles& files, Method method, Units& units) {
  const int IOUT = units.IOUTQSL;
  const bool weighted = method == Method::MOCWT || method == Method::MOCWTI;
  const auto refuseIf = [&](bool wrong, std::string_view text) {
    if (!wrong) return;
    units.writeFree(IOUT, text);
    USTOP();
  };
  refuseIf(method == Method::ELLAM && files.has("DP"), " ELLAM AND DP PACKAGE ARE NOT COMPATIBLE.");
  refuseIf(method == Method::ELLAM && files.has("DK"), " ELLAM AND DK PACKAGE ARE NOT COMPATIBLE.");
  // Without weighted particles VBAL, MBRP and MBIT bring only a warning, while IPDL and IPDA stop
  // the run.
  if (!weighted && files.has("VBAL")) {
    units.writeFree(IOUT, "***WARNING*** VBAL PACKAGE ONLY COMPATIBLE WITH MOCWT OR MOCWTI OPTIONS.");
    units.writeFree(IOUT, "VBAL PACKAGE WILL BE IGNORED.");
  }
  if (!weighted && (files.has("MBRP") || files.has("MBIT")))
    units.warn(IOUT, "('FILES OF TYPE MBRP AND MBIT STAY EMPTY: ONLY MOCWT AND MOCWTI WRITE THEM')"_f);
  refuseIf(!weighted && (files.has("IPDL") || files.has("IPDA")),
           " IPDL AND IPDA PACKAGES ONLY COMPATIBLE WITH MOCWT OR MOCWTI OPTIONS.");
  refuseIf(files.has("IPDL") && files.has("IPDA"), " IPDL AND IPDA PACKAGES CANNOT BE USED SIMULTANEOUSLY.");
  refuseIf(files.has("AGE") && files.has("CCBD"), " AGE AND CCBD PACKAGES ARE NOT COMPATIBLE.");
}

}  // namespace

void QSL1NAMDF(int IN, QslFiles& files, Method& method, Units& units) {
  const std::vector<std::string> lines = readLines(IN, units);
  units.rewind(IN);
  for (std::string line; units.tryReadLine(IN, line) == Outcome::Read;) {
    if (isBlank(line)) continue;
    if (line[0] == '#') {
      if (units.IOUTQSL > 0) units.write(units.IOUTQSL, "(A)"_f, line);
      continue;
    }
    Words words(line, IN, units.IOUTQSL, units);
    const std::string type = words.keyword();
    const int unit = words.integer();
    if (units.IOUTQSL == 0 && type != "CLST") stopOnScreen(" FIRST ENTRY IN QSL NAME FILE MUST BE \"CLST\".", units);
    // PRTP has a unit but opens no file: the rest of its line is not read, and its unit is neither
    // checked nor marked.
    if (type == "PRTP") {
      files.QSLUNIT[QslType("PRTP").slot] = unit;
      continue;
    }
    // Without a listing this can only be CLST, since the test above stops at other types. Its
    // status is Replace from the start, so no status word is read for it.
    Entry entry = units.IOUTQSL == 0 ? Entry{.type = type, .unit = unit, .path = "", .status = Status::Replace}
                                     : describe(type, unit, files, method, units);
    entry.path = words.word();
    if (entry.status == Status::Unknown) {
      const std::string status = words.keyword();
      if (status == "REPLACE") entry.status = Status::Replace;
      if (status == "OLD") entry.status = Status::Old;
    }
    checkUnit(entry, files, units);
    if (entry.status == Status::Replace) checkReplaced(entry, lines, IN, units);
    units.IOUTQSL == 0 ? openListing(entry, units) : open(entry, units);
    if (type != "CLST") files.marks.push_back({unit, 0});
  }
  // Still zero if the loop met only blank lines and remarks.
  if (units.IOUTQSL == 0) stopOnScreen(" QSL NAME FILE IS EMPTY.", units);
  if (files.INQSLBAS == 0) stopOnScreen(" MAIN QSL INPUT FILE HAS NOT BEEN OPENED.", units);
  checkTypes(files, method, units);
  units.close(IN);
}

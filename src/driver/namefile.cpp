#include "driver/namefile.h"

#include <filesystem>
#include <optional>

#include "driver/runstamps.h"
#include "util/words.h"

namespace {

// The next line that lists a file. Comments among the entries are copied to GLOBAL.
std::optional<Words> nextEntry(Units& units, bool echo) {
  std::string line;
  while (units.tryReadLine(Units::NAMEUNIT, line, 0) == Outcome::Read) {
    if (isBlank(line)) continue;
    if (line[0] != '#') return Words(line + ' ', Units::NAMEUNIT, units.GLOBAL, units);
    if (echo) units.write(units.GLOBAL, "(A)"_f, line);
  }
  return std::nullopt;
}

[[noreturn]] void notABeginning(Units& units) {
  units.writeFree(0, " FIRST ENTRY IN NAME FILE MUST BE \"GLOBAL\" OR \"LIST\".");
  USTOP();
}

[[noreturn]] void noBasicPackage(Units& units) {
  units.writeFree(units.GLOBAL, " BAS PACKAGE FILE HAS NOT BEEN OPENED.");
  USTOP();
}

// What a first look at the name file tells, before any file is opened.
struct Outline {
  bool separateList = false;  // LIST is a file of its own beside GLOBAL
  std::vector<NameFile::Entry> entries;
};

// The QSL name file lists files, too.
void lookFurther(const std::string& path, std::vector<NameFile::Entry>& entries, Units& units) {
  const int IN = units.firstFree();
  if (!units.tryOpen(IN, path, Form::Formatted, Status::Old, Action::Read)) return;
  for (std::string line; units.tryReadLine(IN, line) == Outcome::Read;) {
    Words words(line, IN, 0, units);
    if (!line.starts_with('#')) entries.push_back({words.keyword(), words.integerIfAny().value_or(0), words.word()});
  }
  units.close(IN);
}

Outline look(Units& units) {
  Outline outline;
  std::optional<Words> first = nextEntry(units, false);
  if (!first) {
    units.writeFree(0, " NAME FILE IS EMPTY.");
    USTOP();
  }
  const std::string type = first->keyword();
  if (type != "GLOBAL" && type != "LIST") notABeginning(units);
  std::optional<Words> second = nextEntry(units, false);
  if (!second) noBasicPackage(units);
  outline.separateList = second->keyword() == "LIST";
  units.rewind(Units::NAMEUNIT);
  while (std::optional<Words> words = nextEntry(units, false))
    outline.entries.push_back({words->keyword(), words->integerIfAny().value_or(0), words->word()});
  for (std::size_t n = 0, own = outline.entries.size(); n < own; ++n)
    if (outline.entries[n].type == "QSL") lookFurther(std::string(outline.entries[n].path), outline.entries, units);
  units.rewind(Units::NAMEUNIT);
  return outline;
}

void banner(int IOUT, Units& units) {
  const std::string indent(40 - (VERSION.size() + 8) / 2, ' ');
  units.write(IOUT, "(34X,'AQUILEX-2000',/,6X,A,/,A,'VERSION ',A,/)"_f, TITLE, indent, VERSION);
}

void ownListing(Units& units) {
  banner(units.LIST, units);
  units.write(units.LIST, "(/,1X,'This model run produced both GLOBAL and LIST files.  This is the LIST file.',/)"_f);
}

// How a type's file is opened.
struct Access {
  Form form = Form::Formatted;
  Status status = Status::Unknown;
  Action action = Action::ReadWrite;
  bool goesOn = false;  // the line, though nothing more is wanted: the name may have had a blank

  std::string statusName() const {
    return status == Status::Old ? "OLD" : status == Status::Unknown ? "UNKNOWN" : "REPLACE";
  }
  std::string formName() const { return form == Form::Binary ? "BINARY" : "FORMATTED"; }
};

void checkUnit(const NameFile::Entry& entry, Units& units) {
  if (entry.unit < 1 || Units::isReserved(entry.unit)) {
    units.write(units.GLOBAL, "(1X,'UNIT',I6,' CANNOT BE GIVEN TO A FILE: UNITS BEGIN AT 1, AND 96 TO 99 ARE TAKEN')"_f,
                entry.unit);
    USTOP();
  }
  if (entry.type != "LIST" && (entry.unit == units.GLOBAL || entry.unit == units.LIST)) {
    units.write(units.GLOBAL, "(/,1X,'UNIT',I6,' IS THE LISTING: THE FILE \"',A,'\" NEEDS ANOTHER ONE')"_f, entry.unit,
                entry.path);
    USTOP();
  }
}

// A DATA file can take the unit of another. The files of packages are needed to the end.
void checkUnitFree(const NameFile::Entry& entry, const NameFile& names, Units& units) {
  for (const NameFile::Entry& other : names.entries) {
    if (other.unit != entry.unit || other.path == entry.path || other.type.starts_with("DATA")) continue;
    units.write(units.GLOBAL, "(1X,'UNIT',I6,' IS GIVEN TO TWO FILES: ',A,' AND ',A)"_f, entry.unit, other.path,
                entry.path);
    USTOP();
  }
}

// A file is emptied when it is opened to be replaced: too late to find that another entry reads it.
void checkReplaced(const NameFile::Entry& entry, const Outline& outline, Units& units) {
  std::error_code none;
  if (!std::filesystem::is_regular_file(entry.path, none)) return;
  for (const NameFile::Entry& other : outline.entries) {
    if (other.unit == entry.unit && other.type == entry.type) continue;
    if (!std::filesystem::equivalent(other.path, entry.path, none)) continue;
    units.write(units.GLOBAL, "(/,1X,'FILE \"',A,'\" IS LISTED TWICE, AND ONE ENTRY WOULD REPLACE IT')"_f, entry.path);
    USTOP();
  }
}

void openFailed(const NameFile::Entry& entry, const Access& how, const char* why, int IOUT, Units& units) {
  units.write(IOUT, "(/,1X,'*** ERROR OPENING FILE \"',A,'\" ON UNIT ',I5,/,7X,'SPECIFIED FILE STATUS: ',A,/,"
                    "7X,'SPECIFIED FILE FORMAT: ',A,/,7X,'SPECIFIED FILE ACCESS: SEQUENTIAL',/,"
                    "7X,'SPECIFIED FILE ACTION: ',A,/,7X,A,/,2X,'-- STOP EXECUTION (SGLO1BAS6OPEN)')"_f,
              entry.path, entry.unit, how.statusName(), how.formName(),
              how.action == Action::Read ? "READ" : "READWRITE",
              std::string(why) + (how.goesOn ? ". A NAME WITH A BLANK STANDS BETWEEN APOSTROPHES" : ""));
}

void openListed(const NameFile::Entry& entry, const Access& how, Units& units) {
  units.close(entry.unit);
  const char* why;
  if (units.tryOpen(entry.unit, entry.path, how.form, how.status, how.action, &why)) return;
  if (units.GLOBAL > 0) openFailed(entry, how, why, units.GLOBAL, units);
  openFailed(entry, how, why, 0, units);
  USTOP();
}

// The first entry: the file that gets GLOBAL's output, and that of LIST too when it has no file of its own.
void openGlobal(const NameFile::Entry& entry, bool separateList, Units& units) {
  if (entry.type != "GLOBAL" && entry.type != "LIST") notABeginning(units);
  openListed(entry, {Form::Formatted, Status::Listing, Action::ReadWrite}, units);
  units.GLOBAL = entry.unit;
  if (entry.type == "LIST") units.LIST = entry.unit;
  banner(units.GLOBAL, units);
  if (separateList)
    units.write(units.GLOBAL,
                "(/,1X,'This model run produced both GLOBAL and LIST files.  This is the GLOBAL file.',/)"_f);
  else
    units.write(units.GLOBAL, "(/,1X,'This model run combines GLOBAL and LIST output into this single file.',/)"_f);
  units.write(units.GLOBAL, "(1X,'GLOBAL LISTING FILE: ',A,/,25X,'UNIT ',I4)"_f, entry.path, entry.unit);
}

void open(const NameFile::Entry& entry, Words& words, NameFile& names, Units& units) {
  Access how;
  if (entry.type == "LIST") {
    how.status = Status::Listing;
  } else if (entry.type == "BAS6") {
    names.BAS = entry.unit;
    how = {Form::Formatted, Status::Old, Action::Read};
  } else if (entry.type.starts_with("DATA")) {
    if (entry.type.ends_with("(BINARY)")) how.form = Form::Binary;
    const std::string status = words.keyword();
    if (status == "OLD") how.status = Status::Old;
    if (status == "REPLACE") how.status = Status::Replace;
    const std::string next = Words(words).keyword();
    if (how.status == Status::Unknown && (next == "OLD" || next == "REPLACE"))
      units.warn(units.GLOBAL, "('THE FILE ',A,' IS MEANT. A NAME WITH A BLANK STANDS BETWEEN APOSTROPHES')"_f, entry.path);
  } else {
    names.IUNIT[rowOf(entry.type)] = entry.unit;
    how = {Form::Formatted, Status::Old, Action::Read};
  }
  units.write(units.GLOBAL, "(/,1X,'OPENING ',A,/,1X,'FILE TYPE:',A,'   UNIT ',I4,3X,'STATUS:',A,/,"
                            "1X,'FORMAT:',A,3X,'ACCESS:SEQUENTIAL')"_f,
              entry.path, entry.type, entry.unit, how.statusName(), padded(how.formName(), 20));
  how.goesOn = !words.ended();
  openListed(entry, how, units);
  if (entry.type == "LIST") units.LIST = entry.unit;
}

void checkType(const std::string& type, Units& units) {
  for (const char* known : {"LIST", "BAS6", "DATA", "DATA(BINARY)", "DATAGLO", "DATAGLO(BINARY)"})
    if (type == known) return;
  if (rowOf(type) < CUNIT.size()) return;
  units.write(units.GLOBAL, "(1X,'ILLEGAL FILE TYPE IN NAME FILE: ',A)"_f, type);
  USTOP();
}

// A model has a grid, one package that computes the flow between its cells, and a solver for the heads.
void checkPackages(const NameFile& names, Units& units) {
  const int IOUT = units.GLOBAL;
  const auto listed = [&](FileRole role) {
    int count = 0;
    for (std::size_t row = 0; row < CUNIT.size(); ++row) count += CUNIT[row].role == role && names.IUNIT[row] > 0;
    return count;
  };
  const int flowPackages = listed(FileRole::LayerFlow);
  if (names.unit("DIS") == 0)
    units.writeFree(IOUT, " DIS file must be specified for AQUILEX to run");
  else if (flowPackages != 1)
    units.write(IOUT, "(/,1X,'THE NAME FILE MUST LIST ONE LAYER FLOW PACKAGE (BCF6, LPF OR HUF2); IT LISTS',I2)"_f,
                flowPackages);
  else if (listed(FileRole::Solver) == 0)
    units.write(IOUT, "(/,1X,'THE NAME FILE MUST LIST A SOLVER: SIP, DE4, SOR OR PCG')"_f);
  else
    return;
  USTOP();
}

// What refines a package is of no use without it.
void checkRefinements(NameFile& names, Units& units) {
  for (const FileType type : {FileType("LVDA"), FileType("KDEP")}) {
    if (names.unit("HUF2") > 0 || names.unit(type) == 0) continue;
    units.warn(units.GLOBAL, "('FILE TYPE ',A,' IS FOR MODELS WITH HUF2: ITS FILE IS NOT READ')"_f, CUNIT[type.row].type);
    names.IUNIT[type.row] = 0;
  }
  if (names.unit("LVDA") == 0 || names.unit("HFB6") == 0) return;
  units.write(units.GLOBAL, "(/,1X,'FLOW BARRIERS (HFB6) CANNOT BE USED WITH ANISOTROPY OF VARIABLE DIRECTION (LVDA)')"_f);
  USTOP();
}

void parameterTable(const PassHeading& heading, const Parameters& parameters, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,' CURRENT VALUES OF PARAMETERS LISTED IN THE SEN FILE:',/,/,"
                    "' PARAMETER   PARAMETER   PARAMETER    FOOT-',/,"
                    "'    NAME        TYPE       VALUE      NOTE',/,"
                    "' ----------  ---------  ------------  -----')"_f);
  for (std::size_t n = 0; n < heading.ISENS.size(); ++n) {
    const Parameters::Parameter& p = parameters.table[n];
    units.write(IOUT, "(1X,A,5X,A,4X,1P,G12.5,4X,A)"_f, nameColumns(p.PARNAM), typeColumns(p.PARTYP), p.B,
                heading.ISENS[n] > 0 ? "*" : " ");
  }
  units.write(IOUT, "(' ------------------------------------------',/,' * INDICATES VALUE ADJUSTABLE BY PARAMETER-',/,"
                    "'   ESTIMATION PROCESS',/)"_f);
}

// Between two passes, in a listing that holds them all.
void iterationHeader(const PassHeading& heading, const Parameters& parameters, Units& units) {
  units.write(units.LIST, "(/,/,16X,43('-'),/,16X,'ITERATION ',I4,' OF PARAMETER-ESTIMATION LOOP',/,16X,43('-'))"_f,
              heading.pass);
  parameterTable(heading, parameters, units);
}

// At the head of a LIST file, which holds the last pass only.
void listHeader(const PassHeading& heading, const Parameters& parameters, Units& units) {
  const int IOUT = units.LIST;
  ownListing(units);
  if (heading.final) {
    units.write(IOUT, "(/,1X,'THIS FILE CONTAINS OUTPUT UNIQUE TO FINAL PARAMETER VALUES',/,"
                      "'   --REGRESSION HAS CONVERGED')"_f);
    if (!heading.LASTX)
      units.write(IOUT, "(1X,'SENSITIVITIES ARE CALCULATED USING PREVIOUS SET OF PARAMETER VALUES')"_f);
  } else {
    units.write(IOUT, "(/,1X,'THIS FILE CONTAINS OUTPUT UNIQUE TO PARAMETER-ESTIMATION ITERATION ',I5)"_f,
                heading.iteration);
  }
  parameterTable(heading, parameters, units);
}

}  // namespace

void SGLO1BAS6OPEN(NameFile& names, Units& units) {
  units.GLOBAL = units.LIST = units.IOUTQSL = 0;
  const Outline outline = look(units);
  while (std::optional<Words> words = nextEntry(units, !names.entries.empty())) {
    NameFile::Entry entry;
    entry.type = words->keyword();
    entry.unit = words->integer();
    entry.path = words->word();
    checkUnit(entry, units);
    checkUnitFree(entry, names, units);
    if (names.entries.empty() || entry.type == "LIST" || Words(*words).keyword() == "REPLACE")
      checkReplaced(entry, outline, units);
    if (names.entries.empty()) {
      openGlobal(entry, outline.separateList, units);
    } else {
      checkType(entry.type, units);
      open(entry, *words, names, units);
      if (names.entries.size() == 1 && outline.separateList) ownListing(units);
    }
    names.entries.push_back(entry);
  }
  if (names.BAS == 0) noBasicPackage(units);
  if (units.LIST == 0) units.LIST = units.GLOBAL;
  checkPackages(names, units);
  checkRefinements(names, units);
  units.close(Units::NAMEUNIT);
}

void SGLO1BAS6REWIND(const NameFile& names, const PassHeading& heading, const Parameters& parameters, Units& units) {
  const int IOUT = units.LIST;
  const bool oneListing = units.LIST == units.GLOBAL;
  for (const NameFile::Entry& entry : names.entries) {
    if (entry.type == "GLOBAL" || (entry.type == "LIST" && oneListing)) {
      if (oneListing) iterationHeader(heading, parameters, units);
      continue;
    }
    const std::size_t row = rowOf(entry.type);
    if (entry.type.starts_with("DATAGLO") || (row < CUNIT.size() && !CUNIT[row].rewound)) continue;
    units.rewind(entry.unit);
    if (entry.type == "LIST") listHeader(heading, parameters, units);
    units.write(IOUT, "(/,1X,'REWOUND ',A,/,1X,'FILE TYPE:',A,'   UNIT ',I4)"_f, entry.path, entry.type, entry.unit);
  }
}

void SGLO1BAS6CLOSE(Units& units) {
  units.closeRun();
  units.GLOBAL = units.LIST = units.IOUTQSL = 0;
}

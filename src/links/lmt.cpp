/*
 * Writes the flows of a run, step by step, to a binary or text file for a transport program.
 * GWF1LMT6RP comes first: it reads the options, refuses packages that the header can't carry,
 * opens the file and writes the header. The Lmt it returns goes to the writing calls after it and
 * settles their unit, format and labels. In a time step GWF1LMT6FLOWS writes the arrays and
 * constant heads, and writeWater adds the packages in the order of WRITERS. The records must agree
 * with the header already written: ALLSTEADY, for one, decides in both whether there is storage.
 */
#include "links/lmt.h"

#include <algorithm>
#include <utility>

#include "util/budgetrecords.h"
#include "util/words.h"

// ---- Options and header ----

namespace {

// The message goes to the listing and to unit 0 before USTOP ends the run, so callers go on as if
// the input were valid.
[[noreturn]] void refuseInput(std::string_view what, Units& units) {
  for (int unit : {units.LIST, 0})
    units.write(unit, "(/,1X,'ERROR READING LMT PACKAGE INPUT DATA:',/,1X,A)"_f, what);
  USTOP();
}

// The name of the input file up to its first ".", with an ending of its own.
std::string defaultName(const std::string& input) {
  // Dots in the folders must not end the name: "old.runs/basin.lmt" gives "old.runs/basin.FTL".
  // Without any dot the whole name is kept, as substr takes npos for "to the end".
  const std::size_t folder = input.find_last_of('/') == std::string::npos ? 0 : input.find_last_of('/') + 1;
  std::size_t end = input.find('.', folder);
  // A name that begins with a dot would leave nothing before the ending. It is kept up to its
  // first blank instead: ".lmt" gives ".lmt.FTL".
  if (end == folder) end = input.find(' ', folder);
  return input.substr(0, end) + ".FTL";
}

// Reads to the end of the file. Keywords may come in any order, and one that is repeated replaces
// what it set before. The file name is returned apart, since Lmt has no field for it.
std::string readOptions(Lmt& lmt, int IN, Units& units) {
  std::string name = defaultName(units.path(IN)), line;
  while (units.tryReadLine(IN, line) == Outcome::Read) {
    // Only a "#" in the first column makes a line a comment.
    if (isBlank(line) || line[0] == '#') continue;
    Words words(line, IN, units.LIST, units);
    const std::string keyword = words.keyword();
    if (keyword == "OUTPUT_FILE_NAME") {
      const std::string given = words.word();
      if (!given.empty()) name = given;
    } else if (keyword == "OUTPUT_FILE_UNIT") {
      const int unit = words.integer();
      // A unit of 0 keeps the one already set, 333 at first; a negative one ends the run.
      if (unit < 0) refuseInput(formatText("('INVALID OUTPUT FILE UNIT: ',I5)"_f, unit), units);
      if (unit > 0) lmt.LINKUNIT = unit;
    } else if (keyword == "OUTPUT_FILE_HEADER") {
      const std::string value = words.keyword();
      if (!value.empty() && value != "STANDARD" && value != "EXTENDED")
        refuseInput("INVALID OUTPUT_FILE_HEADER CODE: " + value, units);
      // A keyword without a value means STANDARD, so it also takes back an earlier EXTENDED. The
      // format below works alike: no value means UNFORMATTED.
      lmt.LINKHEADER = value == "EXTENDED";
    } else if (keyword == "OUTPUT_FILE_FORMAT") {
      const std::string value = words.keyword();
      if (!value.empty() && value != "UNFORMATTED" && value != "FORMATTED")
        refuseInput("INVALID OUTPUT_FILE_FORMAT SPECIFIER: " + value, units);
      lmt.LINKFORMAT = value == "FORMATTED";
    } else {
      refuseInput("UNRECOGNIZED KEYWORD: " + line, units);
    }
  }
  return name;
}

// Unlike refuseInput this writes to unit 0 alone.
[[noreturn]] void refusePackages(std::string_view what, std::string_view remedy, Units& units) {
  units.write(0, "(/,1X,A,/,1X,A)"_f, what, remedy);
  USTOP();
}

// What the header has no place for, and what the reader of the file can't take together.
void checkPackages(const Lmt& lmt, const Lmt::Packages& p, Units& units) {
  // The first row that applies ends the run, unless the header is extended. RIV and STR are a case
  // only when both are used, because a standard header has one field for the two; each of the
  // other packages needs the extended header by itself.
  const struct { bool used; std::string_view text; } extended[] = {
      {p.RIV > 0 && p.STR > 0, "Both RIV and STR packages are used in flow model;"},
      {p.FHB > 0, "The FHB Pacakge is used in flow simulation;"},
      {p.RES > 0, "The RES Pacakge is used in flow simulation;"},
      {p.IBS > 0, "The IBS Pacakge is used in flow simulation;"},
      {p.LAK > 0, "The LAK Pacakge is used in flow simulation;"},
      {p.MNW1 > 0, "The MNW Pacakge is used in flow simulation;"},
      {p.DRT > 0, "The DRT Pacakge is used in flow simulation;"},
      {p.ETS > 0, "The ETS Pacakge is used in flow simulation;"}};
  for (const auto& e : extended)
    if (e.used && !lmt.LINKHEADER)
      refusePackages(e.text, "The Link-Transport file must be saved with EXTENDED header.", units);
  // This pair is refused with either header.
  if (p.EVT > 0 && p.ETS > 0)
    refusePackages("Both EVT and ETS Packages are used in flow simulation;",
                   "Only one is allowed in the same transport simulation.", units);
}

// The link file is no file of the name file. In a later pass it begins anew.
void openFile(const Lmt& lmt, const std::string& name, bool firstPass, Units& units) {
  // In the first pass an open unit belongs to some other file of the run. In a later pass it may
  // be the link file itself, still open from the pass before, which the equal path shows.
  if (units.isOpen(lmt.LINKUNIT) && (firstPass || units.path(lmt.LINKUNIT) != name)) {
    units.write(units.LIST, "(/,1X,'UNIT',I5,' OF THE LINK-TRANSPORT FILE IS THAT OF ',A,': GIVE ANOTHER OUTPUT_FILE_UNIT')"_f,
                lmt.LINKUNIT, units.path(lmt.LINKUNIT));
    USTOP();
  }
  // Frees the unit in a later pass, so that the same file can be opened again. Status::Replace
  // then drops the records of the earlier pass.
  units.close(lmt.LINKUNIT);
  units.open(lmt.LINKUNIT, name, lmt.LINKFORMAT ? Form::Formatted : Form::Binary, Status::Replace, Action::ReadWrite);
  units.write(units.LIST, "(/,/,1X,'***Link-Transport Package***',/,1X,'OPENING LINK-TRANSPORT OUTPUT FILE: ',A,/,"
                          "1X,'ON UNIT NUMBER: ',I5,/,1X,'FILE TYPE: ',A,/,1X,'HEADER OPTION: ',A,/,"
                          "1X,'***Link-Transport Package***',/,1X)"_f,
              padded(name, 200), lmt.LINKUNIT, lmt.LINKFORMAT ? "FORMATTED  " : "UNFORMATTED",
              lmt.LINKHEADER ? "EXTENDED" : "STANDARD");
}

// The quotes let a free-format read take a text with blanks as one item.
std::string quoted(std::string_view text) { return "'" + std::string(text) + "'"; }

// One write: values in a binary file, a line in a text.
template <class... T>
void put(const Lmt& lmt, Units& units, const T&... items) {
  if (lmt.LINKFORMAT) units.writeFree(lmt.LINKUNIT, items...);
  else units.writeBinary(lmt.LINKUNIT, items...);
}
std::string text(const Lmt& lmt, std::string_view words) { return lmt.LINKFORMAT ? quoted(words) : std::string(words); }

}  // namespace

// The options must be read before the check, which depends on LINKHEADER, and the check comes
// before the opening, so that a refused run leaves an existing link file as it was.
Lmt GWF1LMT6RP(int IN, const Lmt::Packages& p, bool firstPass, const Time& time, const Flow& flow, Units& units) {
  const ReadingPhase reading(units);
  Lmt lmt;
  // A single transient period is enough to make this false, and then the steady periods get
  // storage records too.
  lmt.ALLSTEADY = std::ranges::all_of(time.SSFLAG, [](int steady) { return steady != 0; });
  const std::string name = readOptions(lmt, IN, units);
  checkPackages(lmt, p, units);
  openFile(lmt, name, firstPass, units);

  // Counts cells, not a unit number like the package fields around it.
  const int constant = static_cast<int>(std::ranges::count_if(flow.IBOUND.all(), [](int status) { return status < 0; }));
  // With a standard header checkPackages has let through at most one of RIV and STR, so the larger
  // number is the one in use: RIV 0 and STR 31 give 31. An extended header has a field for each.
  const int river = lmt.LINKHEADER ? p.RIV : std::max(p.RIV, p.STR);
  // The fields are known by position alone: 9 of them in a standard header, 21 in an extended one.
  // ALLSTEADY becomes 1 or 0.
  std::vector<int> fields{p.WEL, p.DRN, p.RCH, p.EVT, river, p.GHB, constant, lmt.ALLSTEADY, time.NPER};
  // The zeros hold places that no package here fills; taking one out would shift the fields after
  // it.
  if (lmt.LINKHEADER) fields.insert(fields.end(), {p.STR, p.RES, p.FHB, p.DRT, p.ETS, 0, p.IBS, p.LAK, p.MNW1, 0, 0, 0});
  put(lmt, units, text(lmt, lmt.LINKHEADER ? "MT3D4.00.00" : "MT3D3.00.99"), std::span<const int>(fields));
  return lmt;
}

// ---- Records ----

namespace {

// Period before step, the other way round than in budget files.
void begin(const Lmt& lmt, std::string_view label, const Grid& grid, const Time& time, Units& units,
           std::optional<int> count = {}) {
  // Lists give a count, arrays and planes don't. An empty span stands for the missing count, so
  // one call serves both.
  const std::span<const int> entries(count ? &*count : nullptr, count ? 1 : 0);
  const std::string name = text(lmt, padded(label, 16));
  // A binary header is a single write, while text has the numbers on one line and the name, with
  // the count if there is one, on the next. The name is padded before it is quoted, so the quotes
  // enclose all 16 characters.
  if (!lmt.LINKFORMAT) {
    units.writeBinary(lmt.LINKUNIT, time.KPER, time.KSTP, grid.NCOL, grid.NROW, grid.NLAY, name, entries);
    return;
  }
  units.writeFree(lmt.LINKUNIT, time.KPER, time.KSTP, grid.NCOL, grid.NROW, grid.NLAY);
  units.writeFree(lmt.LINKUNIT, name, entries);
}

// Calls valueOf for each cell in the order of cell numbers, narrows the results to Real and writes
// the whole grid at once, not layer by layer.
template <class ValueOf>
void putArray(const Lmt& lmt, std::string_view label, const Grid& grid, const Time& time, Units& units, ValueOf valueOf) {
  std::vector<Real> values(static_cast<std::size_t>(grid.nodes()));
  for (int n = 0; n < grid.nodes(); ++n) values[n] = valueOf(n);
  begin(lmt, label, grid, time, units);
  put(lmt, units, std::span<const Real>(values));
}

// Each entry is a write of its own: layer, row, column and flow.
void putEntry(const Lmt& lmt, int cell, double Q, const Grid& grid, Units& units) {
  const Place at = grid.place(cell);
  put(lmt, units, at.layer, at.row, at.column, static_cast<Real>(Q));
}

// ---- Packages: one writer for each ----

// What their writers need.
struct LinkStep {
  // Holds references only, so it must not outlive the call of writeWater that builds it.
  const Lmt& lmt;
  const Grid& grid;
  const Time& time;
  Units& units;
};

// The count in the header must equal the number of entries after it. A package without flows still
// gets its header, with a count of 0, and several flows in one cell stay separate entries.
void putList(const LinkStep& to, std::string_view label, const OutsideWater& water) {
  begin(to.lmt, label, to.grid, to.time, to.units, static_cast<int>(water.flows.size()));
  for (const OutsideFlow& f : water.flows) putEntry(to.lmt, f.cell, f.flow, to.grid, to.units);
}

// As putList, but with six values in an entry: f.by and a zero follow the flow.
void putLongList(const LinkStep& to, std::string_view label, const OutsideWater& water) {
  begin(to.lmt, label, to.grid, to.time, to.units, static_cast<int>(water.flows.size()));
  for (const OutsideFlow& f : water.flows) {
    const Place at = to.grid.place(f.cell);
    put(to.lmt, to.units, at.layer, at.row, at.column, static_cast<Real>(f.flow), f.by, Real(0));
  }
}

// Flows are written without their cells, so their order in water.flows must match that of the
// layers. Layers and flows are two writes, and the header has no count.
void putPlane(const LinkStep& to, std::string_view label, const OutsideWater& water) {
  begin(to.lmt, label, to.grid, to.time, to.units);
  const std::vector<int> layers = layersOf(water, to.grid);
  std::vector<Real> flows;
  for (const OutsideFlow& f : water.flows) flows.push_back(static_cast<Real>(f.flow));
  put(to.lmt, to.units, std::span<const int>(layers));
  put(to.lmt, to.units, std::span<const Real>(flows));
}

void GWF1LMT6WEL(const LinkStep& to, const OutsideWater& wel) { putList(to, "WEL", wel); }
void GWF1LMT6DRN(const LinkStep& to, const OutsideWater& drn) { putList(to, "DRN", drn); }
void GWF1LMT6RCH(const LinkStep& to, const OutsideWater& rch) { putPlane(to, "RCH", rch); }
void GWF1LMT6EVT(const LinkStep& to, const OutsideWater& evt) { putPlane(to, "EVT", evt); }
void GWF1LMT6ETS(const LinkStep& to, const OutsideWater& ets) { putPlane(to, "ETS", ets); }
void GWF1LMT6RIV(const LinkStep& to, const OutsideWater& riv) { putList(to, "RIV", riv); }
void GWF1LMT6GHB(const LinkStep& to, const OutsideWater& ghb) { putList(to, "GHB", ghb); }
// Under a standard header streams take the label of rivers, as they take their field in the
// header.
void GWF1LMT6STR(const LinkStep& to, const OutsideWater& str) { putList(to, to.lmt.LINKHEADER ? "STR" : "RIV", str); }
void GWF1LMT6FHB(const LinkStep& to, const OutsideWater& fhb) { putList(to, "FHB", fhb); }
void GWF1LMT6MNW(const LinkStep& to, const OutsideWater& mnw1) { putLongList(to, "MNW", mnw1); }
void GWF1LMT6DRT(const LinkStep& to, const OutsideWater& drt) { putLongList(to, "DRT", drt); }

// Adds up the flows in each cell first, so a cell has one entry at most and the list runs by cell
// number. Flows of 3 and -1 in a cell give one entry of 2; 2 and -2 give none.
void GWF1LMT6RES(const LinkStep& to, const OutsideWater& res) {
  OutsideWater leaks;
  const Cells<Real> leakage = sumByCell(res.flows, to.grid);
  for (int n = 0; n < to.grid.nodes(); ++n)
    if (leakage[n] != 0) leaks.flows.push_back({.cell = n, .flow = leakage[n]});
  putList(to, "RES", leaks);
}

// In the order of the file. A standard header knows no more packages than the first ones: streams stand in the place of rivers.
struct Writer {
  // Compared with OutsideWater::type. The label in the file can differ: MNW1 is written as MNW.
  std::string_view type;
  void (*write)(const LinkStep& to, const OutsideWater& water);
  std::optional<bool> LINKHEADER = {};  // written with this header alone
};
// STR stands here twice, since its place depends on the header: before GHB in a standard file,
// after it in an extended one. Only one of the two applies in a run.
constexpr Writer WRITERS[] = {
    {"WEL", GWF1LMT6WEL}, {"DRN", GWF1LMT6DRN},        {"RCH", GWF1LMT6RCH}, {"EVT", GWF1LMT6EVT},       {"ETS", GWF1LMT6ETS},
    {"RIV", GWF1LMT6RIV}, {"STR", GWF1LMT6STR, false}, {"GHB", GWF1LMT6GHB}, {"STR", GWF1LMT6STR, true}, {"RES", GWF1LMT6RES},
    {"FHB", GWF1LMT6FHB}, {"MNW1", GWF1LMT6MNW},       {"DRT", GWF1LMT6DRT}};

}  // namespace

void announceLink(const Lmt& lmt, const Time& time, Units& units) {
  units.write(units.LIST, "(/,1X,'SAVING SATURATED THICKNESS AND FLOW TERMS ON UNIT',I5,' FOR TRANSPORT',/,"
                          "1X,'BY THE LINK-TRANSPORT PACKAGE V6.3',' AT TIME STEP',I5,', STRESS PERIOD',I5,/)"_f,
              lmt.LINKUNIT, time.KSTP, time.KPER);
}

// The order is fixed: THKSAT, the flows through the faces, STO, then CNH.
void GWF1LMT6FLOWS(const Lmt& lmt, const FlowPackage& package, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  putArray(lmt, "THKSAT", grid, time, units, [&](int n) -> double {
    const int k = grid.layerOf(n);
    // Inactive cells are sorted out first, so they get 1e30 whatever their layer is. The next line
    // marks layers whose LAYFLOWTYPE is 0 with -111 in place of a thickness.
    if (flow.IBOUND[n] == 0) return 1e30;
    if (!package.LAYFLOWTYPE(k)) return -111;
    // With a head of 12, a top at 10 and a bottom at 4 the thickness is 6 where the top limits the
    // head, and 8 where it doesn't.
    const double top = package.headLimitedByTop(k) ? std::min<double>(flow.HNEW[n], grid.topOf(n)) : flow.HNEW[n];
    return top - grid.bottomOf(n);
  });
  const struct { Face face; const char* label; int cells; } faces[] = {
      {Face::Right, "QXX", grid.NCOL}, {Face::Front, "QYY", grid.NROW}, {Face::Lower, "QZZ", grid.NLAY}};
  // A direction with a single cell has no record: a grid of one layer has no QZZ.
  for (const auto& f : faces)
    if (f.cells > 1) putArray(lmt, f.label, grid, time, units, [&](int n) { return package.flowThrough(f.face, n, flow); });
  if (!lmt.ALLSTEADY)
    putArray(lmt, "STO", grid, time, units, [&](int n) { return package.fromStorage(n, time, flow); });

  // Constant heads give to one another here, whatever the budget makes of that.
  begin(lmt, "CNH", grid, time, units, static_cast<int>(package.constantHeads.size()));
  // Only the cells are taken from constantHeads; the flow stored with them is left aside and
  // summed anew from the faces.
  for (const auto& [n, ignored] : package.constantHeads) {
    double Q = 0;
    // For each direction, the flow through the cell's own face less that through the same face of
    // the cell before it. With 5 through the right face, 3 through that of the left neighbour and
    // nothing elsewhere, Q is 2.
    for (const Face face : FACES)
      Q += package.flowThrough(face, n, flow) - package.flowThrough(face, n - stepTo(face, grid), flow);
    putEntry(lmt, n, Q, grid, units);
  }
}

void writeWater(const Lmt& lmt, const std::vector<OutsideWater>& packages, const Grid& grid, const Time& time, Units& units) {
  const LinkStep to{lmt, grid, time, units};
  // The table is the outer loop, so the file follows its order and not that of the packages. A
  // package with several terms gets a record for each. A writer without a LINKHEADER of its own is
  // compared with the run's value itself and so fits both headers.
  for (const Writer& writer : WRITERS)
    for (const OutsideWater& water : packages)
      if (water.type == writer.type && writer.LINKHEADER.value_or(lmt.LINKHEADER) == lmt.LINKHEADER) writer.write(to, water);
}

void warnOfMissingWater(const std::vector<OutsideWater>& packages, Units& units) {
  std::string_view last;
  for (const OutsideWater& water : packages) {
    // The exchange must run for each term, also those with a writer. Only neighbours are compared,
    // so the terms of a package have to stand together for a single warning.
    const bool told = water.type == std::exchange(last, water.type);  // a package can have several terms
    if (told || std::ranges::find(WRITERS, water.type, &Writer::type) != std::end(WRITERS)) continue;
    units.warn(units.LIST, "('THE LINK-TRANSPORT FILE HAS NOTHING OF THE WATER THAT ',A,' BRINGS AND TAKES')"_f, water.type);
  }
}

#include "links/lmt.h"

#include <algorithm>

#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/fhb.h"
#include "stress/ghb.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "stress/wel.h"
#include "util/budgetrecords.h"
#include "util/words.h"
#include "wells/mnw1.h"

// ---- Options and header ----

namespace {

[[noreturn]] void refuseInput(std::string_view what, Units& units) {
  for (int unit : {units.LIST, 0})
    units.write(unit, "(/,1X,'ERROR READING LMT PACKAGE INPUT DATA:',/,1X,A)"_f, what);
  USTOP();
}

// The name of the input file up to its first ".", with an ending of its own.
std::string defaultName(const std::string& input) {
  const std::size_t folder = input.find_last_of('/') == std::string::npos ? 0 : input.find_last_of('/') + 1;
  std::size_t end = input.find('.', folder);
  if (end == folder) end = input.find(' ', folder);
  return input.substr(0, end) + ".FTL";
}

std::string readOptions(Lmt& lmt, int IN, Units& units) {
  std::string name = defaultName(units.path(IN)), line;
  while (units.tryReadLine(IN, line) == Outcome::Read) {
    if (isBlank(line) || line[0] == '#') continue;
    Words words(line, IN, units.LIST, units);
    const std::string keyword = words.keyword();
    if (keyword == "OUTPUT_FILE_NAME") {
      const std::string given = words.word();
      if (!given.empty()) name = given;
    } else if (keyword == "OUTPUT_FILE_UNIT") {
      const int unit = words.integer();
      if (unit < 0) refuseInput(formatText("('INVALID OUTPUT FILE UNIT: ',I5)"_f, unit), units);
      if (unit > 0) lmt.LINKUNIT = unit;
    } else if (keyword == "OUTPUT_FILE_HEADER") {
      const std::string value = words.keyword();
      if (!value.empty() && value != "STANDARD" && value != "EXTENDED")
        refuseInput("INVALID OUTPUT_FILE_HEADER CODE: " + value, units);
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

[[noreturn]] void refusePackages(std::string_view what, std::string_view remedy, Units& units) {
  units.write(0, "(/,1X,A,/,1X,A)"_f, what, remedy);
  USTOP();
}

// What the header has no place for, and what the reader of the file can't take together.
void checkPackages(const Lmt& lmt, const Lmt::Packages& p, Units& units) {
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
  if (p.EVT > 0 && p.ETS > 0)
    refusePackages("Both EVT and ETS Packages are used in flow simulation;",
                   "Only one is allowed in the same transport simulation.", units);
}

// The link file is no file of the name file. In a later pass it begins anew.
void openFile(const Lmt& lmt, const std::string& name, bool firstPass, Units& units) {
  if (units.isOpen(lmt.LINKUNIT) && (firstPass || units.path(lmt.LINKUNIT) != name)) {
    units.write(units.LIST, "(/,1X,'UNIT',I5,' OF THE LINK-TRANSPORT FILE IS THAT OF ',A,': GIVE ANOTHER OUTPUT_FILE_UNIT')"_f,
                lmt.LINKUNIT, units.path(lmt.LINKUNIT));
    USTOP();
  }
  units.close(lmt.LINKUNIT);
  units.open(lmt.LINKUNIT, name, lmt.LINKFORMAT ? Form::Formatted : Form::Binary, Status::Replace, Action::ReadWrite);
  units.write(units.LIST, "(/,/,1X,'***Link-Transport Package***',/,1X,'OPENING LINK-TRANSPORT OUTPUT FILE: ',A,/,"
                          "1X,'ON UNIT NUMBER: ',I5,/,1X,'FILE TYPE: ',A,/,1X,'HEADER OPTION: ',A,/,"
                          "1X,'***Link-Transport Package***',/,1X)"_f,
              padded(name, 200), lmt.LINKUNIT, lmt.LINKFORMAT ? "FORMATTED  " : "UNFORMATTED",
              lmt.LINKHEADER ? "EXTENDED" : "STANDARD");
}

std::string quoted(std::string_view text) { return "'" + std::string(text) + "'"; }

// One write: values in a binary file, a line in a text.
template <class... T>
void put(const Lmt& lmt, Units& units, const T&... items) {
  if (lmt.LINKFORMAT) units.writeFree(lmt.LINKUNIT, items...);
  else units.writeBinary(lmt.LINKUNIT, items...);
}
std::string text(const Lmt& lmt, std::string_view words) { return lmt.LINKFORMAT ? quoted(words) : std::string(words); }

}  // namespace

Lmt GWF1LMT6RP(int IN, const Lmt::Packages& p, bool firstPass, const Time& time, const Flow& flow, Units& units) {
  const ReadingPhase reading(units);
  Lmt lmt;
  lmt.ALLSTEADY = std::ranges::all_of(time.SSFLAG, [](int steady) { return steady != 0; });
  const std::string name = readOptions(lmt, IN, units);
  checkPackages(lmt, p, units);
  openFile(lmt, name, firstPass, units);

  const int constant = static_cast<int>(std::ranges::count_if(flow.IBOUND.all(), [](int status) { return status < 0; }));
  const int river = lmt.LINKHEADER ? p.RIV : std::max(p.RIV, p.STR);
  std::vector<int> fields{p.WEL, p.DRN, p.RCH, p.EVT, river, p.GHB, constant, lmt.ALLSTEADY, time.NPER};
  if (lmt.LINKHEADER) fields.insert(fields.end(), {p.STR, p.RES, p.FHB, p.DRT, p.ETS, 0, p.IBS, p.LAK, p.MNW1, 0, 0, 0});
  put(lmt, units, text(lmt, lmt.LINKHEADER ? "MT3D4.00.00" : "MT3D3.00.99"), std::span<const int>(fields));
  return lmt;
}

// ---- Records ----

namespace {

// Period before step, the other way round than in budget files.
void begin(const Lmt& lmt, std::string_view label, const Grid& grid, const Time& time, Units& units,
           std::optional<int> count = {}) {
  const std::span<const int> entries(count ? &*count : nullptr, count ? 1 : 0);
  const std::string name = text(lmt, padded(label, 16));
  if (!lmt.LINKFORMAT) {
    units.writeBinary(lmt.LINKUNIT, time.KPER, time.KSTP, grid.NCOL, grid.NROW, grid.NLAY, name, entries);
    return;
  }
  units.writeFree(lmt.LINKUNIT, time.KPER, time.KSTP, grid.NCOL, grid.NROW, grid.NLAY);
  units.writeFree(lmt.LINKUNIT, name, entries);
}

template <class ValueOf>
void putArray(const Lmt& lmt, std::string_view label, const Grid& grid, const Time& time, Units& units, ValueOf valueOf) {
  std::vector<Real> values(static_cast<std::size_t>(grid.nodes()));
  for (int n = 0; n < grid.nodes(); ++n) values[n] = valueOf(n);
  begin(lmt, label, grid, time, units);
  put(lmt, units, std::span<const Real>(values));
}

void putEntry(const Lmt& lmt, int cell, double Q, const Grid& grid, Units& units) {
  const Place at = grid.place(cell);
  put(lmt, units, at.layer, at.row, at.column, static_cast<Real>(Q));
}
void putLongEntry(const Lmt& lmt, int cell, double Q, int number, const Grid& grid, Units& units) {
  const Place at = grid.place(cell);
  put(lmt, units, at.layer, at.row, at.column, static_cast<Real>(Q), number, Real(0));
}

template <class Entries, class Member>
void putList(const Lmt& lmt, std::string_view label, const Entries& entries, Member flow, const Grid& grid, const Time& time,
             Units& units) {
  begin(lmt, label, grid, time, units, static_cast<int>(entries.size()));
  for (const auto& e : entries) putEntry(lmt, e.cell, e.*flow, grid, units);
}

void putPlane(const Lmt& lmt, std::string_view label, const ArealPackage& package, const Grid& grid, const Time& time,
              Units& units) {
  begin(lmt, label, grid, time, units);
  std::vector<Real> flows;
  for (const ArealPackage::SpotFlow& f : package.flows) flows.push_back(f.flow);
  put(lmt, units, std::span<const int>(package.LAYER));
  put(lmt, units, std::span<const Real>(flows));
}

}  // namespace

void announceLink(const Lmt& lmt, const Time& time, Units& units) {
  units.write(units.LIST, "(/,1X,'SAVING SATURATED THICKNESS AND FLOW TERMS ON UNIT',I5,' FOR TRANSPORT',/,"
                          "1X,'BY THE LINK-TRANSPORT PACKAGE V6.3',' AT TIME STEP',I5,', STRESS PERIOD',I5,/)"_f,
              lmt.LINKUNIT, time.KSTP, time.KPER);
}

void GWF1LMT6FLOWS(const Lmt& lmt, const FlowPackage& package, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  putArray(lmt, "THKSAT", grid, time, units, [&](int n) -> double {
    const int k = grid.layerOf(n);
    if (flow.IBOUND[n] == 0) return 1e30;
    if (!package.LAYFLOWTYPE(k)) return -111;
    const double top = package.headLimitedByTop(k) ? std::min<double>(flow.HNEW[n], grid.topOf(n)) : flow.HNEW[n];
    return top - grid.bottomOf(n);
  });
  const struct { Face face; const char* label; int cells; } faces[] = {
      {Face::Right, "QXX", grid.NCOL}, {Face::Front, "QYY", grid.NROW}, {Face::Lower, "QZZ", grid.NLAY}};
  for (const auto& [face, label, cells] : faces)
    if (cells > 1) putArray(lmt, label, grid, time, units, [&](int n) { return package.flowThrough(face, n, flow); });
  if (!lmt.ALLSTEADY)
    putArray(lmt, "STO", grid, time, units, [&](int n) {
      return time.steady() || flow.IBOUND[n] <= 0 ? 0 : package.storage(n, time, flow).at(flow.HNEW[n]);
    });

  // Constant heads give to one another here, whatever the budget makes of that.
  begin(lmt, "CNH", grid, time, units, static_cast<int>(package.constantHeads.size()));
  for (const auto& [n, ignored] : package.constantHeads) {
    double Q = 0;
    for (const Face face : FACES) Q += package.flowThrough(face, n, flow) - package.flowThrough(face, n - stepTo(face, grid), flow);
    putEntry(lmt, n, Q, grid, units);
  }
}

void GWF1LMT6WEL(const Lmt& lmt, const Wel& wel, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, "WEL", wel.active, &Well::flow, grid, time, units);
}
void GWF1LMT6DRN(const Lmt& lmt, const Drn& drn, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, "DRN", drn.active, &Drain::flow, grid, time, units);
}
void GWF1LMT6RCH(const Lmt& lmt, const Rch& rch, const Grid& grid, const Time& time, Units& units) {
  putPlane(lmt, "RCH", rch, grid, time, units);
}
void GWF1LMT6EVT(const Lmt& lmt, const Evt& evt, const Grid& grid, const Time& time, Units& units) {
  putPlane(lmt, "EVT", evt, grid, time, units);
}
void GWF1LMT6ETS(const Lmt& lmt, const Ets& ets, const Grid& grid, const Time& time, Units& units) {
  putPlane(lmt, "ETS", ets, grid, time, units);
}
void GWF1LMT6RIV(const Lmt& lmt, const Riv& riv, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, "RIV", riv.active, &RiverReach::flow, grid, time, units);
}
void GWF1LMT6GHB(const Lmt& lmt, const Ghb& ghb, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, "GHB", ghb.active, &Boundary::flow, grid, time, units);
}
void GWF1LMT6STR(const Lmt& lmt, const Str& str, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, lmt.LINKHEADER ? "STR" : "RIV", str.active, &StreamReach::leakage, grid, time, units);
}
void GWF1LMT6FHB(const Lmt& lmt, const Fhb& fhb, const Grid& grid, const Time& time, Units& units) {
  putList(lmt, "FHB", fhb.flows.cells, &Fhb::Cell::flow, grid, time, units);
}
void GWF1LMT6MNW(const Lmt& lmt, const Mnw1& mnw1, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  begin(lmt, "MNW", grid, time, units, static_cast<int>(mnw1.nodes.size()));
  for (const Mnw1::Well& w : mnw1.wells)
    for (const WellNode& n : mnw1.nodesOf(w)) putLongEntry(lmt, n.cell, intoAquifer(n, flow), w.WELLNUM, grid, units);
}

void GWF1LMT6RES(const Lmt& lmt, const Res& res, const Grid& grid, const Time& time, Units& units) {
  const Cells<Real> leakage = sumByCell(res.flows, &ArealPackage::SpotFlow::flow, grid);
  const auto leaks = std::ranges::count_if(leakage.all(), [](Real Q) { return Q != 0; });
  begin(lmt, "RES", grid, time, units, static_cast<int>(leaks));
  for (int n = 0; n < grid.nodes(); ++n)
    if (leakage[n] != 0) putEntry(lmt, n, leakage[n], grid, units);
}

void GWF1LMT6DRT(const Lmt& lmt, const Drt& drt, const Grid& grid, const Time& time, Units& units) {
  const auto returns = std::ranges::count_if(drt.active, [](const ReturnDrain& d) { return d.returnCell >= 0; });
  begin(lmt, "DRT", grid, time, units, drt.active.size() + static_cast<int>(returns));
  for (const ReturnDrain& d : drt.active) {
    putLongEntry(lmt, d.cell, d.flow, 0, grid, units);
    if (d.returnCell >= 0) putLongEntry(lmt, d.returnCell, d.returnFlow, d.cell + 1, grid, units);
  }
}

/*
 * Gives constant-head cells their concentrations, makes source terms of their flows and, if asked,
 * places those flows on cell faces. CHD and FHB input both write FHCONC, which QSL1SRCINIT reads
 * when it starts a new list of terms. QSL1CHBFLX then goes through that list, so it has to run
 * before other packages add to it. Its face codes come from NCHNDS, or from the headFaces that
 * QSL1BFLXRP has read.
 */
#include <algorithm>

#include "stress/chd.h"
#include "stress/fhb.h"
#include "transport/sources/entries.h"
#include "transport/sources/faces.h"
#include "transport/sources/packages.h"
#include "util/lists.h"

// ---- Concentrations of the water that comes from constant heads ----

void QSL1CHD6RP(const Chd& chd, const Grid& grid, const Time& time, Transport& t, Units& units) {
  if (time.KPER < t.options.IPERQSL) return;
  const int IOUT = units.IOUTQSL;
  const auto name = std::ranges::find_if(chd.AUXNAMES, isConcentration);
  const bool known = name != chd.AUXNAMES.end();
  if (!known && time.KPER == t.options.IPERQSL)
    units.writeFree(IOUT, " WARNING, NO CONCENTRATION DATA READ FOR CHD NODES; ZONCON VALUES WILL BE USED");
  // Starting as true under NOPRINT keeps the heading from being printed; the rows below test
  // NOPRINT for themselves.
  bool titled = chd.NOPRINT;
  for (int i = 0; i < chd.active.size(); ++i) {
    const Place p = grid.place(chd.active[i].cell);
    const int n = t.subgrid.cell(p);
    if (n < 0) continue;
    if (!titled)
      units.write(IOUT, "(/,'  CHD CONCENTRATIONS FOR THIS STRESS PERIOD',/,"
                        "'  (ONLY FOR CHD NODES WITHIN TRANSPORT SUBGRID)',/,/,"
                        "'    LAYER    ROW   COLUMN   SOURCE CONC ',/,1X,A)"_f, std::string(68, '-'));
    titled = true;
    // Without a concentration variable FHCONC keeps what it held, and the table has a heading but
    // no rows.
    if (!known) continue;
    // The position of the name among AUXNAMES is also the column in the entry's auxiliary values.
    // If a cell is listed twice, the later entry wins.
    const Real CONC = t.sources.FHCONC[n] = chd.active.aux(i)[name - chd.AUXNAMES.begin()];
    if (!chd.NOPRINT) units.write(IOUT, "(1X,3I8,2X,1P,E12.4)"_f, p.layer, p.row, p.column, CONC);
  }
}

void QSL1FHB1HD(const Fhb& fhb, const Grid& grid, const Time& time, Transport& t, Units& units) {
  const Fhb::Kind& heads = fhb.heads;
  if (heads.cells.empty()) return;
  const int IOUT = units.IOUTQSL;
  const auto CONC = std::ranges::find_if(heads.AUX, isConcentration, &Fhb::Auxiliary::name);
  const bool known = CONC != heads.AUX.end();
  // The step is tested too, so that the warning comes once and not in each time step of the
  // period.
  if (!known && time.KPER == t.options.IPERQSL && time.KSTP == 1)
    units.writeFree(IOUT, " WARNING, NO CONCENTRATION DATA READ FOR FHB HEAD NODES");
  bool titled = false;
  for (std::size_t i = 0; i < heads.cells.size(); ++i) {
    const Place p = grid.place(heads.cells[i].cell);
    const int n = t.subgrid.cell(p);
    if (n < 0) continue;
    if (!titled)
      units.write(IOUT, "('  FHB CONCENTRATIONS FOR THIS STRESS PERIOD',/,"
                        "'  ONLY FOR FHB HEAD NODES WITHIN TRANSPORT SUBGRID',/,/,"
                        "'      FHB NO.     LAYER      ROW    COLUMN SOURCE CONC ',/,1X,A)"_f, std::string(86, '-'));
    titled = true;
    // Stays empty where no concentration is known, so the row ends after the column number.
    std::string value;
    if (known) {
      t.sources.FHCONC[n] = CONC->now[i];
      value = formatText("(1P,E12.4)"_f, CONC->now[i]);
    }
    // The number counts all FHB head cells, so it skips values where cells lie outside the
    // subgrid.
    units.write(IOUT, "(1X,4I10,A)"_f, i + 1, p.layer, p.row, p.column, value);
  }
}

// Begins the list of sources anew, which is why it must come before any package adds its terms:
// clear() would drop them. FHCONC must be up to date by then, since its value goes into the term
// here.
void QSL1SRCINIT(const FlowPackage& flowPackage, Transport& t) {
  Sources& sources = t.sources;
  sources.clear();
  for (const auto& [cell, flow] : flowPackage.constantHeads) {
    const int n = t.subgrid.cell(flowPackage.grid.place(cell));
    if (n >= 0) sources.add({SoluteTerm::ConstantHead, n, flow, sources.FHCONC[n]});
  }
}

// ---- Faces that water passes without coming from another cell ----

void QSL1BFLXDF(const QslFiles& files, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL, IN = files.unit("BFLX");
  const bool recharge = options.has("RCH"), ET = options.has("EVT") || options.has("ETS");
  units.writeFree(IOUT);
  if (IN == 0) {
    units.writeFree(IOUT, "BOUNDARY FLUX PACKAGE INACTIVE; ALL SOURCE/SINK TERMS FOR RECHARGE, ET,");
    units.writeFree(IOUT, " AND CONSTANT-HEAD CELLS ARE DISTRIBUTED ");
    return;
  }
  units.writeFree(IOUT, "BOUNDARY FLUX PACKAGE ACTIVATED ");
  // The order of reading is fixed: IRCHTP, IEVTTP, NCHNDS. The first two are expected in the input
  // only if their process is simulated, so a changed condition here would shift all values that
  // follow.
  if (recharge) units.readFree(IN, options.IRCHTP);
  else units.writeFree(IOUT, "NO RECHARGE IN SIMULATION: IRCHTP NOT READ");
  if (ET) units.readFree(IN, options.IEVTTP);
  else units.writeFree(IOUT, "NO ET IN SIMULATION: IEVTTP NOT READ");
  units.readFree(IN, options.NCHNDS);

  const int NCHNDS = options.NCHNDS;
  constexpr std::string_view places[] = {"   NODES DISTRIBUTED UNIFORMLY ACROSS ALL NO-FLOW FACES 1-4",  // -1; then -2 to -4
                                         "   NODES DISTRIBUTED UNIFORMLY ACROSS ALL NO-FLOW FACES 1-6",
                                         "   NODES ASSIGNED TO TOP FACE OF UPPERMOST ACTIVE LAYER",
                                         "   NODES ASSIGNED TO BOTTOM FACE OF LOWERMOST ACTIVE LAYER"};
  // The index turns -1 to -4 into 0 to 3: NCHNDS = -3 picks places[2], the top face. Zero gets no
  // message here or below.
  if (NCHNDS < 0 && NCHNDS >= -4)
    units.write(IOUT, "(' NCHNDS=',I4,'; SOURCE/SINK TERM FOR ALL CONSTANT-HEAD ',/,A)"_f, NCHNDS, places[-NCHNDS - 1]);
  if (NCHNDS > 0) units.write(IOUT, "(' NCHNDS= ',I8,'; IFACE VALUES READ BELOW')"_f, NCHNDS);
  if (recharge) {
    units.writeFree(IOUT, "IRCHTP=", options.IRCHTP);
    units.writeFree(IOUT, options.IRCHTP != 0 ? "RECHARGE APPLIED AS BOUNDARY FLUX ON TOP FACE"
                                              : "RECHARGE APPLIED AS DISTRIBUTED STRESS");
  }
  if (ET) {
    units.writeFree(IOUT, "IEVTTP=", options.IEVTTP);
    units.writeFree(IOUT, options.IEVTTP != 0 ? " EVAPOTRANSPIRATION APPLIED AS BOUNDARY FLUX     ON TOP FACE"
                                              : " EVAPOTRANSPIRATION APPLIED AS DISTRIBUTED     STRESS");
  }
  units.writeFree(IOUT);
}

void QSL1BFLXAL(const QslFiles& files, const TransportOptions& options, Space& space, Units& units) {
  if (!files.has("BFLX") || options.NCHNDS <= 0) return;
  // Four numbers for each cell, as read later: layer, row, column and IFACE. Ten cells count as
  // 40.
  const long used = 4L * options.NCHNDS;
  space.IX += used;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN IX ARRAY ARE USED BY BFLX')"_f, used);
}

void QSL1BFLXRP(const Grid& grid, const Flow& flow, Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL, IN = t.files.unit("BFLX");
  units.write(IOUT, "(/,'NCHNDS=',I4,'; CONSTANT-HEAD CELLS WHERE BOUNDARY FLUX',/,"
                    "' ASSIGNED ACCORDING TO IFACE VALUES',/,'   LAYER     ROW  COLUMN   IFACE')"_f, t.options.NCHNDS);
  for (int i = 0; i < t.options.NCHNDS; ++i) {
    Place p;
    int IFACE;
    units.readFree(IN, p.layer, p.row, p.column, IFACE);
    // The place is checked before grid.cell and IBOUND are used with it.
    requireInGrid(p, grid, IOUT, units);
    // Constant heads have a negative IBOUND. Another cell gets this message but its entry is kept;
    // it has no effect unless QSL1CHBFLX finds a source term for that cell.
    if (flow.IBOUND[grid.cell(p)] >= 0)
      units.write(IOUT, "('BFLX: CELL',3I4,' IS NOT A CONSTANT-HEAD CELL')"_f, p.column, p.row, p.layer);
    units.write(IOUT, "(4I8)"_f, p.layer, p.row, p.column, IFACE);
    const int n = t.subgrid.cell(p);
    if (n >= 0) t.sources.headFaces.push_back({n, IFACE});
    else units.writeFree(IOUT, "***WARNING***  IFACE DEFINED FOR CONSTANT-HEAD CELL OUTSIDE SUBGRID");
  }
  units.writeFree(IOUT);
}

namespace {

// The highest of the cells with ground water one below the other, or the lowest one.
bool isOutermost(Side side, const Place& p, const Grid& grid, const Flow& flow) {
  // Layers count downward from 1, so going up means subtracting. The search covers the whole grid
  // and not just the subgrid: a cell in layer 3 is the highest if layers 1 and 2 have IBOUND 0
  // there, while one active cell above rules it out.
  const int step = side == Side::Upper ? -1 : 1;
  for (int k = p.layer + step; k >= 1 && k <= grid.NLAY; k += step)
    if (flow.IBOUND[grid.cell(p.column, p.row, k)] != 0) return false;
  return true;
}

}  // namespace

void QSL1CHBFLX(const Grid& grid, const Flow& flow, Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL, NCHNDS = t.options.NCHNDS;
  // A negative NCHNDS is itself the code for all cells: -3 fills the array with -3. A positive one
  // is a count of entries, so cells start from 0 and only the listed ones get another code.
  Cells<int> codes = t.subgrid.cells<int>(std::min(NCHNDS, 0));
  // Codes from the input are raised to at least -1, so that an IFACE of -3 can't be mistaken for
  // the top-face option of NCHNDS. If a cell is listed twice, the last entry counts.
  for (const auto& [cell, IFACE] : t.sources.headFaces) codes[cell] = std::max(IFACE, -1);

  for (const SourceTerm& term : t.sources.terms) {  // there are no others yet
    const Place p = t.subgrid.place(term.cell);
    const int code = codes[term.cell];
    if (code == -3 || code == -4) {
      const Side side = code == -3 ? Side::Upper : Side::Lower;
      // A constant head with ground water beyond it on that side gets no face flow and no message;
      // its source term stays in the list as it is.
      if (!isOutermost(side, p, grid, flow)) continue;
      t.water.addInflow(term.cell, side, term.flow);
      units.write(IOUT, "(' BOUNDARY FLUX APPLIED TO ',A,' FACE OF CONSTANT-HEAD CELL',3I4)"_f,
                  code == -3 ? "TOP" : "BOTTOM", p.column, p.row, p.layer);
    } else if (code >= -2) {
      // Codes below -4 reach neither branch and leave the term distributed. An empty text means
      // that the flow has been placed.
      const std::string_view fault = placeOnFaces(code, term.cell, term.flow, t.subgrid, grid, flow, t.water);
      if (fault.empty()) continue;
      units.write(IOUT, "('***WARNING*** IFACE VALUE FOR CONSTANT-HEAD CELL',3I4,A)"_f, p.column, p.row, p.layer,
                  fault);
      units.writeFree(IOUT, "CONSTANT-HEAD CELL TREATED AS DISTRIBUTED SOURCE/SINK TERM");
    }
  }
}

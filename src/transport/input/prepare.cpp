/*
 * Reads the input of a pass and then checks it against the flow model. QSL1RP first brings IBOUND
 * from the flow grid to the subgrid, then runs the readers of the main input, DP and DK, and only
 * then QSL1BASCK, which looks at the porosity and thickness in t.water. Most findings are
 * warnings; a cell whose properties contradict each other stops the run, after the other cells
 * have been reported too. Two numberings meet here: n counts cells of the subgrid, and inGrid[n]
 * gives the same cell in the flow grid.
 */
#include "transport/input/prepare.h"

#include <cmath>

#include "transport/input/maininput.h"
#include "transport/reactions/dk.h"
#include "transport/reactions/dp.h"
#include "transport/reports/statistics.h"
#include "transport/reports/wells.h"
#include "transport/sources/packages.h"

namespace {

void warnOfWetting(const FlowPackage& flowPackage, const TransportOptions& options, Units& units) {
  if (options.PTWTFLAG() || !options.particles()) return;
  for (int n = 0; n < flowPackage.grid.nodes(); ++n) {
    if (!flowPackage.canBecomeWet(n)) continue;
    // One cell that can become wet is enough: the return ends the search, so the warning comes
    // once and not for each cell.
    return units.writeFree(units.IOUTQSL, "***WARNING*** WETTING OPTION NOT SUPPORTED IN QSL"
                                          " PROCESS WITHOUT WEIGHTED PARTICLES OPTION");
  }
}

// At the water table pores fill and drain: porosity and specific yield are the same there.
void comparePorosity(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Subgrid& subgrid,
                     const Water& water, Units& units) {
  if (!time.anyTransient()) return;
  const auto differs = [&](int n) {
    const int cell = subgrid.inGrid[n];
    // Cells without flow are not compared, nor are those for which the flow package gives no
    // specific yield.
    if (flow.IBOUND[cell] == 0) return false;
    const std::optional<double> yield = flowPackage.specificYield(cell);
    return yield && std::abs(water.POROS[n] - *yield) > 1e-5;
  };
  for (int k = 0; k < subgrid.NSLAY; ++k) {
    if (!flowPackage.LAYFLOWTYPE(subgrid.SGLAY1 + k)) continue;
    // The cells of a layer lie together: with 100 cells in a plane, layer k = 1 has n from 100 to
    // 199. The search stops at the first difference, which gives one warning a layer, and reaching
    // end means that there was none.
    int n = k * subgrid.plane();
    const int end = n + subgrid.plane();
    while (n < end && !differs(n)) ++n;
    if (n == end) continue;
    units.write(units.IOUTQSL, "(/,' **** WARNING ****  LAYER ',I3,' POROSITY AND ','STORAGE COEF DO NOT MATCH',/,"
                               "'    ASSUMPTIONS IN TRANSPORT EQUATION MAY BE VIOLATED')"_f, subgrid.SGLAY1 + k);
  }
}

bool conducts(int cell, const FlowPackage& flowPackage, const Flow& flow) {
  const std::optional<Horizontal> K = flowPackage.conductivity(cell);
  // Transmissivity is conductivity times thickness and says nothing in a cell of no thickness, the
  // only kind asked about here. So conductivity is used where the layer type and the package allow
  // it.
  if (K && flowPackage.LAYFLOWTYPE(flowPackage.grid.layerOf(cell))) return K->alongRow > 0;
  return flowPackage.transmissivity(cell, flow).alongRow > 0;
}

// A cell that has no room for water, but whose other properties say that there is some, or the other way round.
bool isInconsistent(int n, const FlowPackage& flowPackage, const Flow& flow, const Subgrid& subgrid,
                    const Water& water, Units& units) {
  const int cell = subgrid.inGrid[n], IBOUND = flow.IBOUND[cell];
  const Place p = subgrid.own(n);
  // Comes before the test of IBOUND, so inactive cells are warned of as well. It does not make the
  // cell inconsistent, and the run goes on.
  if (water.POROS[n] > 1)
    units.write(units.IOUTQSL, "(/,'***WARNING***  POROSITY  > 1 AT NODE',3I4)"_f, p.column, p.row, p.layer);
  if (IBOUND == 0) return false;
  bool inconsistent = false;
  // Reports each contradiction and goes on: a cell with IBOUND -1, thickness 0 and porosity 0.3
  // gets at least two messages.
  const auto check = [&](bool wrong, std::string_view nothing, std::string_view something) {
    if (!wrong) return;
    inconsistent = true;
    units.write(units.IOUTQSL, "(/,'***WARNING***  ',A,' = 0 and ',A18,' AT NODE',3I4)"_f, nothing, something, p.column,
                p.row, p.layer);
  };
  if (water.THCK[n] <= 0) {
    const bool follows = flowPackage.LAYFLOWTYPE(flowPackage.grid.layerOf(cell));
    check(IBOUND < 0, "THICKNESS", "IBOUND VALUE < 0  ");
    check(water.POROS[n] > 0, "THICKNESS", "POROSITY > 0      ");
    check(conducts(cell, flowPackage, flow), "THICKNESS", follows ? "HYDRAULIC COND > 0" : "TRANSMISSIVITY > 0");
  }
  if (water.POROS[n] <= 0) {
    check(IBOUND < 0, "POROSITY ", "IBOUND VALUE < 0  ");
    check(water.THCK[n] > 0, "POROSITY ", "THICKNESS > 0     ");
  }
  return inconsistent;
}

void QSL1BASCK(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Transport& t, Units& units) {
  warnOfWetting(flowPackage, t.options, units);
  comparePorosity(flowPackage, time, flow, t.subgrid, t.water, units);
  bool inconsistent = false;
  // The call stands on the right of |=, so it is made for each node even after a first hit. A
  // short-circuiting || would leave the later cells out of the listing.
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    inconsistent |= isInconsistent(n, flowPackage, flow, t.subgrid, t.water, units);
  if (!inconsistent) return;
  units.write(units.IOUTQSL, "(///,'***FATAL ERROR*** SIMULATION',' TERMINATED DUE TO INCONSISTENCIES IN DATA')"_f);
  USTOP();
}

// Some packages of the flow model have no solute.
void warnOfPackages(const TransportOptions& options, Units& units) {
  for (const std::string_view package : options.waterTypes) {
    if (takesWaterOf(package)) continue;
    units.write(units.IOUTQSL, "(/,2X,'*** WARNING ***',/,2X,A3,' PACKAGE NOT SUPPORTED BY',' QSL PROCESS',/,2X,A,"
                               "' NODES WITHIN TRANSPORT','SUBGRID MAY RESULT IN INCONSISTENT RESULTS',/)"_f,
                package, package);
    if (package == "STR") units.write(units.IOUTQSL, "(/,A,/)"_f, "TO REPRESENT STREAMS, USE SFR PACKAGE WITH QSL");
  }
}

}  // namespace

void QSL1RP(const FlowPackage& flowPackage, const Time& time, const Flow& flow, Transport& t, Units& units) {
  const Grid& grid = flowPackage.grid;
  const QslFiles& files = t.files;
  // Done anew in each call and before the readers, which are given t or t.water and so find the
  // present IBOUND there.
  for (int n = 0; n < t.subgrid.nodes(); ++n) t.water.IBOUND[n] = flow.IBOUND[t.subgrid.inGrid[n]];
  QSL1BASRP(grid, time, flow, t, units);
  if (t.dp) QSL1DP6RP(files.unit("DP"), t.subgrid, t.options, t.water, *t.dp, units);
  if (t.dk) QSL1DKRP(files.unit("DK"), t.subgrid, t.options, t.water, *t.dk, t.solute.RF, units);
  // Has to follow the readers, since it judges the values that they leave in t.
  QSL1BASCK(flowPackage, time, flow, t, units);
  warnOfPackages(t.options, units);
  if (files.has("OBS")) QSL1OBSRP(files.unit("OBS"), t.subgrid, t.options, t.outputs, units);
  if (files.has("BFLX") && t.options.NCHNDS > 0) QSL1BFLXRP(grid, flow, t, units);
  // Both begin as the concentrations that stand after all input of the pass has been read.
  if (hasStatistics(files)) t.outputs.initial = t.outputs.previous = t.solute.CONC;
}

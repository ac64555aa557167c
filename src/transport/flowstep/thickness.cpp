#include "transport/flowstep/thickness.h"

#include <algorithm>
#include <utility>

#include "util/printers.h"

namespace {

// Of a cell in a layer whose thickness follows the head. Only in old models can a water table rise above the top.
double thicknessAt(double h, int cell, const FlowPackage& flowPackage) {
  const Grid& grid = flowPackage.grid;
  if (flowPackage.headLimitedByTop(grid.layerOf(cell))) h = std::min(h, double{grid.topOf(cell)});
  return std::max(h - grid.bottomOf(cell), 0.0);  // a cell can begin dry and be wet at the end of the step
}

}  // namespace

void QSL1THCKAD(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Subgrid& subgrid,
                Water& water) {
  const Grid& grid = flowPackage.grid;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const int cell = subgrid.inGrid[n];
    const double h = flow.HNEW[cell], TOP = grid.topOf(cell), BOT = grid.bottomOf(cell);
    const bool wasDry = water.IBOUND[n] == 0, isWet = flow.IBOUND[cell] != 0;
    water.IBOUND[n] = flow.IBOUND[cell];
    if (!isWet) water.THCK[n] = water.film[n] = 0;
    // In a transient period storage fills the cell.
    if (isWet && wasDry && time.steady() && flowPackage.LAYFLOWTYPE(grid.layerOf(cell)))
      water.THCK[n] = thicknessAt(h, cell, flowPackage);

    const bool highest = isWet && flow.IBOUND[cell - grid.plane()] == 0;  // of those one below the other
    water.SATFRAC[n] = highest && h < TOP ? (h - BOT) / (TOP - BOT) : 0;
  }
}

void thickenFilms(const Grid& grid, const Subgrid& subgrid, Water& water) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const int cell = subgrid.inGrid[n];
    const Real least = static_cast<Real>(1e-3 * (double{grid.topOf(cell)} - grid.bottomOf(cell)));
    if (water.THCK[n] != 0 && water.THCK[n] < least) water.film[n] = std::exchange(water.THCK[n], least);
  }
}

void startThickness(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Subgrid& subgrid,
                    Water& water, Units& units) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const int cell = subgrid.inGrid[n];
    if (flow.IBOUND[cell] == 0 || !flowPackage.LAYFLOWTYPE(flowPackage.grid.layerOf(cell))) continue;
    water.THCK[n] = thicknessAt(time.steady() ? flow.HNEW[cell] : double{flow.HOLD[cell]}, cell, flowPackage);
    water.film[n] = 0;
  }
  for (int k = 1; k <= subgrid.NSLAY; ++k)
    printCalculated(water.THCK.layer(k), "UPDATED SATURATED THICKNESS", k, 0, subgrid.NSCOL, subgrid.NSROW,
                    units.IOUTQSL, units);
}

namespace {

// A cell of a layer that conducts the same whatever its head: above the top water is stored by squeezing it into the
// pores, below the top the thickness changes. What storage took, `gained`, is divided where the head crosses the top.
void fill(int n, double gained, double S1, double DN, double DO, double area, Water& water) {
  Real& T = water.THCK[n];
  Real& P = water.POROS[n];
  if (DO >= 0 && DN >= 0) {
    P += gained / (area * T);
  } else if (DO <= 0 && DN <= 0) {
    T += gained / (area * P);
  } else if (DN > 0) {
    T += (gained - S1 * DN) / (area * P);
    P += S1 * DN / (area * T);
  } else {
    P -= S1 * DO / (area * T);
    T += (gained + S1 * DO) / (area * P);
  }
}

[[noreturn]] void refuseDryCell(int n, double Q, std::string_view where, const Time& time, const Subgrid& subgrid,
                                const Water& water, Units& units) {
  const int IOUT = units.IOUTQSL;
  const Place p = subgrid.own(n);
  units.writeFree(IOUT, " ERROR, ACTIVE CELL DEWATERED FOR TRANSPORT");
  units.writeFree(IOUT, "js,is,ks", p.column, p.row, p.layer);
  units.writeFree(IOUT, "buff,delt,delc,delr,thck,por,ibound", Q, time.DELT, subgrid.DELR[p.column],
                  subgrid.DELC[p.row], water.THCK[n], water.POROS[n], water.IBOUND[n]);
  USTOP(where);
}

void goDry(int n, Real HDRY, const Grid& grid, const Subgrid& subgrid, Flow& flow, Water& water, Units& units) {
  const int cell = subgrid.inGrid[n];
  const Place p = subgrid.place(n);
  units.warn(units.IOUTQSL, "('THE PORES OF CELL (J,I,K)',3I5,' HOLD LESS WATER THAN THE FLOW MODEL TAKES:',/,"
                            "' THE CELL BECOMES INACTIVE, IN THE FLOW MODEL, TOO')"_f, p.column, p.row, p.layer);
  flow.takeOut(cell, HDRY);
  water.IBOUND[n] = 0;
  flow.CONDROW[cell] = flow.CONDROW[cell - 1] = 0;
  flow.CONDCOL[cell] = flow.CONDCOL[cell - grid.NCOL] = 0;
  flow.CONDVERT[cell] = flow.CONDVERT[cell - grid.plane()] = 0;
}

}  // namespace

void UPDATE(const FlowPackage& flowPackage, const Time& time, const Subgrid& subgrid, const TransportOptions& options,
            Flow& flow, Water& water, Units& units) {
  const Grid& grid = flowPackage.grid;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const int cell = subgrid.inGrid[n];
    if (flow.IBOUND[cell] <= 0) continue;
    if (water.film[n] != 0) water.THCK[n] = std::exchange(water.film[n], 0);
    const double Q = flowPackage.storage(cell, time, flow).at(flow.HNEW[cell]), gained = -Q * time.DELT;
    const double area = subgrid.areaOf(n), TOP = grid.topOf(cell);
    const bool follows = flowPackage.LAYFLOWTYPE(grid.layerOf(cell));
    if (follows) water.THCK[n] += gained / (area * water.POROS[n]);
    else fill(n, gained, flowPackage.primaryStorage(cell).value_or(0), flow.HNEW[cell] - TOP, flow.HOLD[cell] - TOP,
              area, water);
    // What a full cell had squeezed into its pores isn't part of its thickness, and leaves it all the same.
    const double squeezed = follows ? 0.01 * (TOP - grid.bottomOf(cell)) : 0;
    const bool holdsWater = water.THCK[n] > -squeezed && water.POROS[n] > 0;  // false for what is no number, too
    if (holdsWater) continue;
    if (follows && !options.particles())
      goDry(n, flowPackage.HDRY, grid, subgrid, flow, water, units);
    else
      refuseDryCell(n, Q, follows ? " ERROR IN ROUTINE UPDATE AT DEWATERING 1" : " IN ROUTINE UPDATE AT DEWATERING 2",
                    time, subgrid, water, units);
  }
}

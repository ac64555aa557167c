/*
 * Finds how fast solute crosses the faces of the transport subgrid, and from that how long one
 * move within a flow time step may last. VELO runs a Search over the faces, keeps the result in
 * t.moves.velocities, derives the limit from the shortest crossing time and, when output is due,
 * has the velocities at the nodes written as text, to the listing or in binary. Thickness,
 * porosity, flows and cell status come from Water, so they must be up to date before VELO is
 * called.
 */
#include <algorithm>
#include <cmath>

#include "transport/flowstep/stability.h"
#include "transport/reports/concentrations.h"
#include "transport/reports/slices.h"
#include "transport/state/schedule.h"

namespace {

// Looks for the fastest solute, face by face. Through a face it has the velocity of the cell with less room for it.
class Search {
 public:
  Search(const Grid& grid, const Flow& flow, const Transport& t)
      : grid(grid), flow(flow), s(t.subgrid), water(t.water), RF(t.solute.RF), uniform(t.options.particles()) {}

  // Starts from a tiny velocity and a huge crossing time, which faster flow replaces. They also
  // keep the divisions by CVELMX and RVELMX defined when nothing flows.
  Velocities run() {
    const double area = uniform ? s.cdel() * s.rdel() : 1;
    fastest = {slowest, slowest, slowest / area, {}, {}, {}, never, never, never * area};
    forFaces(COLUMN, [&](int cell, double Q, const Place& p) {
      const double v = Q / (pores(cell) * width(ROW, p));
      fastest.TCOLMIN = std::min(fastest.TCOLMIN, width(COLUMN, p) / v);
      if (v > fastest.CVELMX) fastest.CVELMX = v, fastest.CVELLOC = p;
    });
    forFaces(ROW, [&](int cell, double Q, const Place& p) {
      const double v = Q / (pores(cell) * width(COLUMN, p));
      fastest.TROWMIN = std::min(fastest.TROWMIN, width(ROW, p) / v);
      if (v > fastest.RVELMX) fastest.RVELMX = v, fastest.RVELLOC = p;
    });
    forFaces(LAYER, [&](int cell, double Q, const Place& p) {
      // Vertically the thickness is the distance to cross, not part of the area. A flow of 2
      // through an area of 100 with porosity 0.2 and RF 1 gives v = 0.1, and a thickness of 5 is
      // crossed in T = 50.
      const double v = Q / (water.POROS[cell] * double{RF[cell]} * s.areaOf(cell)), T = water.THCK[cell] / v;
      if (T < fastest.TTHCK) fastest.TTHCK = T, fastest.LVEL = v, fastest.TTHCKLOC = p;
    });
    if (uniform) {
      // With one width for all cells the shortest time belongs to the highest velocity.
      fastest.TCOLMIN = s.cdel() / fastest.CVELMX;
      fastest.TROWMIN = s.rdel() / fastest.RVELMX;
    }
    return fastest;
  }

 private:
  static constexpr double slowest = 1e-20, never = 1e20;  // where nothing flows

  // Room for solute per unit of horizontal area, retardation included. Callers multiply it by the
  // width across the flow.
  double pores(int cell) const { return double{water.THCK[cell]} * water.POROS[cell] * RF[cell]; }
  double width(Axis axis, const Place& p) const {
    if (uniform) return axis == COLUMN ? s.cdel() : s.rdel();
    return axis == COLUMN ? grid.DELR[p.column] : grid.DELC[p.row];
  }

  // Calls look(cell, flow, place) for every face across an axis through which water flows. The place is that of the
  // cell behind it. The edge of the flow grid doesn't count.
  template <class Look>
  void forFaces(Axis axis, Look look) const {
    const int step = s.step(highSide(axis));
    std::array<int, 3> at{}, end = {s.NSCOL, s.NSROW, s.NSLAY};
    // Along the axis there is one face more than there are cells: 3 columns have faces 0 to 3, and
    // `last` is 3.
    const int last = end[axis]++;
    for (at[LAYER] = 0; at[LAYER] < end[LAYER]; ++at[LAYER])
      for (at[ROW] = 0; at[ROW] < end[ROW]; ++at[ROW])
        for (at[COLUMN] = 0; at[COLUMN] < end[COLUMN]; ++at[COLUMN]) {
          const bool first = at[axis] == 0, final = at[axis] == last;
          if ((first && !s.opensTo(lowSide(axis))) || (final && !s.opensTo(highSide(axis)))) continue;
          // Numbered in the flow grid, because at the last face this is a cell outside the
          // subgrid, for which Water has no status.
          const Place p{s.SGLAY1 + at[LAYER], s.SGROW1 + at[ROW], s.SGCOL1 + at[COLUMN]};
          if (flow.IBOUND[grid.cell(p)] == 0) continue;
          const int behind = (at[LAYER] * s.NSROW + at[ROW]) * s.NSCOL + at[COLUMN], before = behind - step;
          // At the last face `behind` is no neighbour: with 3 columns, position 3 in the first row
          // gives index 3, the first cell of the second row. The flow is then taken from the high
          // side of the cell before.
          const double Q = std::abs(final ? water.flows[before][axis].high : water.flows[behind][axis].low);
          if (Q == 0) continue;
          // The tests for the edges come first, since `before` is no neighbour at the first face.
          // An inactive cell has thickness 0 and would otherwise win as the smaller one.
          const bool smaller = !first && !final && water.IBOUND[before] != 0 && pores(before) < pores(behind);
          look(final || smaller ? before : behind, Q, p);
        }
  }

  const Grid& grid;
  const Flow& flow;
  const Subgrid& s;
  const Water& water;
  const Cells<Real>& RF;
  const bool uniform;  // all cells have the widths of the first one
  Velocities fastest;
};

// ---- Output ----

// Velocities in the middle of the cells, along an axis.
Cells<Real> nodeVelocities(Axis axis, const Transport& t) {
  const Subgrid& s = t.subgrid;
  Cells<Real> v = s.cells<Real>();
  for (int n = 0; n < s.nodes(); ++n) {
    // An inactive cell has thickness 0, which would be a divisor below.
    if (t.water.IBOUND[n] == 0) continue;
    const Place p = s.own(n);
    const double across = axis == COLUMN ? s.DELC[p.row] * double{t.water.THCK[n]}
                          : axis == ROW  ? s.DELR[p.column] * double{t.water.THCK[n]}
                                         : s.areaOf(n);
    v[n] = t.water.flows[n][axis].mean() / (across * t.water.POROS[n] * t.solute.RF[n]);
  }
  return v;
}

void writeText(int VELA, const Time& time, const Transport& t, Units& units) {
  units.write(units.IOUTQSL, "(/,/,'VELOCITY DATA BEING WRITTEN IN ASCII FORMAT ON UNIT',I3)"_f, VELA);
  const Cells<Real> v[] = {nodeVelocities(COLUMN, t), nodeVelocities(ROW, t), nodeVelocities(LAYER, t)};
  for (int k = 1; k <= t.subgrid.NSLAY; ++k)
    for (Axis axis : AXES) {
      constexpr std::string_view directions[] = {"COLUMN", "   ROW", " LAYER"};
      units.write(VELA, "('VEL. IN ',A,' DIRECTION (in 10E12.4), SUBGRID LAYER ',I4,', KSTP=',I5,', KPER=',I5,"
                        "', TOTIM=',G15.6)"_f, directions[axis], k, time.KSTP, time.KPER, time.TOTIM);
      writeRows(VELA, v[axis].layer(k), t.subgrid, units);
    }
}

// A VELB of 0 stands for no binary file and sends the values to the listing. Both ways number the
// layers as the flow grid does.
void printOrSave(Axis axis, int VELB, const Time& time, const Transport& t, Units& units) {
  constexpr std::string_view directions[] = {"COLUMN", "ROW", "LAYER"};
  constexpr std::string_view texts[] = {"VELOCITY (COL)  ", "VELOCITY (ROW)  ", "VELOCITY (LAYER)"};
  const Subgrid& s = t.subgrid;
  const Cells<Real> v = nodeVelocities(axis, t);
  if (VELB == 0)
    units.write(units.IOUTQSL, "(' ',/,/,/,'EFFECTIVE MEAN SOLUTE VELOCITIES IN ',A,' DIRECTION',/,26X,'AT NODES',/)"_f,
                directions[axis]);
  for (int k = 1; k <= s.NSLAY; ++k) {
    const int layer = s.SGLAY1 + k - 1;
    if (VELB == 0) {
      printSlice(v.layer(k), texts[axis], t.options.IVELFM, layer, time, s, units);
      continue;
    }
    units.writeBinary(VELB, time.KSTP, time.KPER, static_cast<Real>(t.moves.SUMTCH), time.TOTIM, texts[axis], s.NSCOL,
                      s.NSROW, layer);
    units.writeBinary(VELB, v.layer(k));
  }
}

// The text file silences the listing and the binary file.
void report(const Time& time, const Transport& t, Units& units) {
  if (const int VELA = t.files.unit("VELA")) return writeText(VELA, time, t, units);
  for (Axis axis : AXES) printOrSave(axis, t.files.unit("VELB"), time, t, units);
}

}  // namespace

CeldisLimit VELO(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  const Velocities& v = t.moves.velocities = Search(grid, flow, t).run();
  const double CELDIS = t.options.CELDIS;
  CeldisLimit limit{.TIMV = time.DELT};
  if (CELDIS != 0) {
    // A tie between layer and the others goes against LAYER, one between row and column to COLUMN.
    limit.LIMDIR = v.TTHCK < std::min(v.TCOLMIN, v.TROWMIN) ? LAYER : v.TROWMIN < v.TCOLMIN ? ROW : COLUMN;
    limit.TIMV = CELDIS * std::min({v.TCOLMIN, v.TROWMIN, v.TTHCK});
    // If the shortest crossing takes 8 and CELDIS is 0.5, a move may last 4. In a time step of 10
    // that fits twice, and the 1 added covers the rest.
    limit.NTIMV = wholeParts(time.DELT, limit.TIMV) + 1;
    if (std::max(v.CVELMX, v.RVELMX) <= 1e-20 && v.TTHCK >= 1e20)
      units.write(units.IOUTQSL, "(/,5X,'*** WARNING ***  DECREASE CRITERIA IN VELO SUBR')"_f);
  }
  if (velocitiesDue(t.options.NPNTVL, time)) report(time, t, units);
  return limit;
}

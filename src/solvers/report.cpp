#include "solvers/report.h"

#include <algorithm>
#include <cmath>

bool tableWanted(const Solver& solver, int IQUIET, bool closed, const Time& time) {
  if (IQUIET > 0) return IQUIET == 3 && !closed;
  return !closed || time.lastStep() || time.KSTP % solver.IPRTINT == 0;
}

void reportIterations(int count, std::string_view text, const Time& time, Units& units) {
  if (time.KSTP == 1) units.write(units.LIST, "(1X)"_f);
  units.write(units.LIST, "(I5,A,I4,' IN STRESS PERIOD ',I4)"_f, count, text, time.KSTP, time.KPER);
}

void reportChanges(std::span<const Largest> changes, Units& units) {
  const int LIST = units.LIST;
  units.write(LIST, "(/,'MAXIMUM HEAD CHANGE FOR EACH ITERATION:',/)"_f);
  units.write(LIST, "(5('   HEAD CHANGE'),/,5(' LAYER,ROW,COL'),/,70('-'))"_f);
  for (std::size_t n = 0; n < changes.size(); n += 5) {
    double values[5];
    int places[15];
    const std::size_t count = std::min<std::size_t>(5, changes.size() - n);
    for (std::size_t i = 0; i < count; ++i) {
      const Largest& c = changes[n + i];
      values[i] = c.value;
      places[3 * i] = c.place.layer, places[3 * i + 1] = c.place.row, places[3 * i + 2] = c.place.column;
    }
    units.write(LIST, "(5G14.4)"_f, std::span<const double>(values, count));
    units.write(LIST, "(5(:,' (',I3,',',I3,',',I3,')'))"_f, std::span<const int>(places, 3 * count));
  }
  units.write(LIST, "(1X)"_f);
}

void reportSettings(const Solver& solver, double ACCEL, std::string_view interval, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(1X,A47,I9)"_f, "MAXIMUM ITERATIONS ALLOWED FOR CLOSURE =", solver.MXITER);
  units.write(IOUT, "(1X,A47,G15.5)"_f, "ACCELERATION PARAMETER =", ACCEL);
  units.write(IOUT, "(1X,A47,E15.5)"_f, "HEAD CHANGE CRITERION FOR CLOSURE =", solver.HCLOSE);
  units.write(IOUT, "(1X,A47,I9)"_f, interval, solver.IPRTINT);
}

Solved endIteration(const Largest& change, std::vector<Largest>& changes, const Solver& solver,
                    const SolveRequest& request, const Time& time, const Flow& flow, Units& units) {
  changes.resize(static_cast<std::size_t>(flow.KOUTER - 1));
  changes.push_back(change);
  const bool closed = std::abs(change.value) <= request.HCLOSE;
  if (closed || flow.KOUTER == solver.MXITER) {
    if (request.IQUIET < 2) reportIterations(flow.KOUTER, " ITERATIONS FOR TIME STEP", time, units);
    if (tableWanted(solver, request.IQUIET, closed, time)) reportChanges(changes, units);
  }
  return closed ? Solved::Closed : Solved::Open;
}

Solved reportZeroPivot(std::string_view solver, Place place, Units& units) {
  return reportFailure(units,
                       "(/,1X,'DIVIDE BY 0 IN ',A,' AT LAYER',I3,',  ROW',I4,',  COLUMN',I4,/,"
                       "1X,'THIS CAN OCCUR WHEN A CELL IS CONNECTED TO THE REST OF',/,"
                       "1X,'THE MODEL THROUGH A SINGLE CONDUCTANCE BRANCH.  CHECK',/,"
                       "1X,'FOR THIS SITUATION AT THE INDICATED CELL.')"_f,
                       solver, place.layer, place.row, place.column);
}

Solved reportNotFinite(Place place, Units& units) {
  return reportFailure(units,
                       "(/,' THE SOLVER MET A HEAD OR A CHANGE THAT IS NOT A FINITE NUMBER AT LAYER',I4,',  ROW',I6,"
                       "',  COLUMN',I6,/,' CHECK THE INPUT FOR THIS CELL AND ITS NEIGHBORS.')"_f,
                       place.layer, place.row, place.column);
}

Solved reportNotFinite(int cell, const SolveRequest& request, const Flow& flow, const Grid& grid, Units& units) {
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] == 0) continue;
    const double sum = request.unknown[n] + request.rightSide[n] + flow.HCOEF[n] + flow.CONDROW[n] + flow.CONDCOL[n] +
                       flow.CONDVERT[n];
    if (!std::isfinite(sum)) return reportNotFinite(grid.place(n), units);
  }
  return reportNotFinite(grid.place(cell), units);
}

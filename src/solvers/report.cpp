#include "solvers/report.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <span>
#include <sstream>

bool tableWanted(const Solver& solver, int IQUIET, bool closed, const Time& time) {
  if (IQUIET > 0) return IQUIET == 3 && !closed;
  return !closed || time.lastStep() || time.KSTP % solver.IPRTINT == 0;
}

void reportIterations(int count, std::string_view text, const Time& time, Units& units) {
  if (time.KSTP == 1) units.write(units.LIST, "(1X)"_f);
  units.write(units.LIST, "(I5,A,I4,' IN STRESS PERIOD ',I4)"_f, count, text, time.KSTP, time.KPER);
}

namespace {

// The largest change of each outer iteration, five to a pair of lines.
void reportChanges(std::span<const Largest> changes, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,'MAXIMUM HEAD CHANGE FOR EACH ITERATION:',/)"_f);
  units.write(IOUT, "(5('   HEAD CHANGE'),/,5(' LAYER,ROW,COL'),/,70('-'))"_f);
  for (std::size_t n = 0; n < changes.size(); n += 5) {
    std::string values, places;
    for (const Largest& change : changes.subspan(n, std::min<std::size_t>(5, changes.size() - n))) {
      const Place at = change.place(grid);
      values += formatText("(G14.4)"_f, change.value);
      places += formatText("(' (',I3,',',I3,',',I3,')')"_f, at.layer, at.row, at.column);
    }
    units.write(IOUT, "(A,/,A)"_f, values, places);
  }
  units.write(IOUT, "(1X)"_f);
}

}  // namespace

std::string whatIsOpen(const Solver& solver, const Grid& grid) {
  const Largest change = solver.lastChange(), residual = solver.lastResidual();
  if (change.cell < 0 && residual.cell < 0)
    return "No head has changed: the solver is allowed no iteration, or HCLOSE is below 0.\n";
  const bool headsClosed = std::abs(change.value) <= solver.HCLOSE;
  const Largest& open = headsClosed ? residual : change;
  if (open.cell < 0) return "The heads were at rest, but not all that follows them: allow more iterations.\n";
  const Place at = open.place(grid);
  std::ostringstream text;
  text << std::setprecision(3) << (headsClosed ? "The water balance was still off by " : "The last change was ")
       << open.value << " in layer " << at.layer << ", row " << at.row << ", column " << at.column << "; "
       << (headsClosed ? "RCLOSE is " : "HCLOSE is ") << (headsClosed ? solver.RCLOSE : solver.HCLOSE) << ".\n";
  return text.str();
}

void reportSettings(const Solver& solver, double ACCEL, std::string_view interval, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(1X,A47,I9)"_f, "MAXIMUM ITERATIONS ALLOWED FOR CLOSURE =", solver.MXITER);
  units.write(IOUT, "(1X,A47,G15.5)"_f, "ACCELERATION PARAMETER =", ACCEL);
  units.write(IOUT, "(1X,A47,E15.5)"_f, "HEAD CHANGE CRITERION FOR CLOSURE =", solver.HCLOSE);
  units.write(IOUT, "(1X,A47,I9)"_f, interval, solver.IPRTINT);
}

void reportStep(const std::vector<Largest>& changes, const Solver& solver, int IQUIET, bool closed, const Grid& grid,
                const Time& time, Units& units) {
  if (IQUIET < 2) reportIterations(static_cast<int>(changes.size()), " ITERATIONS FOR TIME STEP", time, units);
  if (tableWanted(solver, IQUIET, closed, time)) reportChanges(changes, grid, units);
}

Solved endIteration(const Largest& change, std::vector<Largest>& changes, const Solver& solver,
                    const SolveRequest& request, const Grid& grid, const Time& time, Units& units) {
  changes.resize(static_cast<std::size_t>(request.KOUTER - 1));
  changes.push_back(change);
  const bool closed = std::abs(change.value) <= request.HCLOSE;
  if (closed || request.KOUTER == solver.MXITER) solver.report(request.KOUTER, request.IQUIET, closed, grid, time, units);
  return closed ? Solved::Closed : Solved::Open;
}

Solved reportZeroPivot(std::string_view solver, int cell, const Grid& grid, Units& units) {
  const Place at = grid.place(cell);
  return reportFailure(units,
                       "(/,1X,'DIVIDE BY 0 IN ',A,' AT LAYER',I3,',  ROW',I4,',  COLUMN',I4,/,"
                       "1X,'THIS CAN OCCUR WHEN A CELL IS CONNECTED TO THE REST OF',/,"
                       "1X,'THE MODEL THROUGH A SINGLE CONDUCTANCE BRANCH.  CHECK',/,"
                       "1X,'FOR THIS SITUATION AT THE INDICATED CELL.')"_f,
                       solver, at.layer, at.row, at.column);
}

Solved reportNotFinite(int cell, const SolveRequest& request, const Flow& flow, const Grid& grid, Units& units) {
  const auto toBlame = [&](int n) {
    return flow.IBOUND[n] != 0 && !std::isfinite(request.unknown[n] + request.rightSide[n] + flow.HCOEF[n] +
                                                 flow.CONDROW[n] + flow.CONDCOL[n] + flow.CONDVERT[n]);
  };
  int n = 0;
  while (n < grid.nodes() && !toBlame(n)) ++n;
  const Place at = grid.place(n < grid.nodes() ? n : cell);
  return reportFailure(units,
                       "(/,' THE SOLVER MET A HEAD OR A CHANGE THAT IS NOT A FINITE NUMBER AT LAYER',I4,',  ROW',I6,"
                       "',  COLUMN',I6,/,' CHECK THE INPUT FOR THIS CELL AND ITS NEIGHBORS.')"_f,
                       at.layer, at.row, at.column);
}

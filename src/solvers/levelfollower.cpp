#include "solvers/levelfollower.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// The equations get the levels that belong to the heads of now; they have had those that belong to the heads before.
void moveLevels(const Cells<double>& before, Flow& flow) {
  forLevels(flow, [&](int n) { return flow.HNEW[n] - before[n]; }, [&](SharedLevel& level, auto cells, double gain) {
    const double rise = gain / level.stiffness;
    for (const auto& [n, conductance] : cells) flow.RIGHTSIDE[n] -= conductance * rise;
    level.aboveFloor += rise;  // below 0 the solver puts it back
  });
}

// What may be missing in the balance of a cell: a small part of what passes through those where the most does.
double closure(const Grid& grid, const Flow& flow) {
  double inflow = 0, terms = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    inflow = std::max(inflow, std::abs(flow.HCOEF[n] * flow.HNEW[n] - flow.RIGHTSIDE[n]));
    terms = std::max<double>(terms, std::abs(flow.RIGHTSIDE[n]));
  }
  return std::max(1e-6 * inflow, std::numeric_limits<double>::epsilon() * terms);
}

}  // namespace

Solved LevelFollower::follow(const Cells<double>& before, double HCLOSE, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  if (!pcg.gradients) {
    pcg.MXITER = 2, pcg.ITER1 = 200, pcg.RELAXFAC = 0.99;
    pcg.prepare(grid);
  }
  moveLevels(before, flow);
  const Cells<double> HNEW = flow.HNEW;
  const SolveRequest rest{flow.HNEW, flow.RIGHTSIDE, 1, 0.1 * HCLOSE, closure(grid, flow), 2};
  if (pcg.solve(rest, grid, time, flow, units) == Solved::Failed) return Solved::Failed;
  moveLevels(HNEW, flow);
  double change = 0;
  for (int n = 0; n < grid.nodes(); ++n) change = std::max(change, std::abs(flow.HNEW[n] - HNEW[n]));
  return change <= HCLOSE ? Solved::Closed : Solved::Open;
}

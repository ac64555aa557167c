#include "driver/rescue.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "solvers/newton.h"
#include "stress/hfb.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

namespace {

bool isSmall(const Grid& grid) { return grid.nodes() <= 10'000; }

}  // namespace

long affordableSteps(const Run& r) { return isSmall(r.grid) ? 1000 : std::min(r.solvers.front()->passes() / 8, 1000L); }

bool Patience::ends(int KOUTER) {
  constexpr long FEWEST = 25;  // steps that can lead anywhere
  const double change = std::abs(solver.lastChange().value), before = std::exchange(changes[KOUTER % WINDOW], change);
  if (KOUTER < next || affordableSteps(r) < FEWEST) return false;
  const bool approaches = solver.iterationsToSolve() > 1 && !isSmall(r.grid);
  const double windows = approaches ? std::max(3., double(solver.MXITER - KOUTER) / WINDOW) : 3;
  if (change * std::pow(change / before, windows) <= solver.HCLOSE) return false;
  next = 2 * KOUTER;
  return true;
}

void approachHeads(Run& r, const std::function<void()>& makeEquations) {
  constexpr int MOST = 20;  // steps
  Pass& p = *r.pass;
  Newton newton(r.grid, affordableSteps(r));
  ConductanceChanges changes(r.grid);
  const Cells<int> IBOUND = p.flow.IBOUND;
  const Cells<double> HNEW = p.flow.HNEW;
  double imbalance = 0;
  for (int n = 0; n < MOST && !newton.isTired(); ++n) {
    takeOutLoneCells(r.grid, p.flow, r.units);
    changes.byHead.clear(), changes.byOtherHead.clear();
    p.flowPackage->conductancesByHead(p.flow, changes.byHead, changes.byOtherHead);
    if (p.hfb) differentiateBarriersByHead(*p.hfb, *p.flowPackage, p.flow, changes);
    const double change = newton.step(*p.flowPackage, changes, p.flow);
    if (n == 0) imbalance = newton.imbalance;
    p.flowPackage->learn(p.flow);
    if (p.mnw1) learn(*p.mnw1, *p.flowPackage, p.flow);
    if (p.mnw2) learn(*p.mnw2);
    makeEquations();
    if (change <= 0.1 * r.solvers.back()->HCLOSE) return;
  }
  if (newton.imbalance <= imbalance) return;
  p.flow.IBOUND = IBOUND;
  p.flow.HNEW = HNEW;
  makeEquations();
}

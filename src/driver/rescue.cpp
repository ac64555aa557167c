#include "driver/rescue.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "flow/easing.h"
#include "stress/hfb.h"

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

double takeStep(Newton& newton, ConductanceChanges& changes, Run& r) {
  Pass& p = *r.pass;
  changes.byHead.clear(), changes.byOtherHead.clear();
  p.flowPackage->conductancesByHead(p.flow, changes.byHead, changes.byOtherHead);
  if (p.flow.easing) easeChanges(*p.flowPackage, p.flow, changes);
  if (p.hfb) differentiateBarriersByHead(*p.hfb, *p.flowPackage, p.flow, changes);
  return newton.step(*p.flowPackage, changes, p.flow);
}

void approachHeads(Run& r, const std::function<void()>& makeEquations) {
  // With several layers cells dry up on a long way that belong wet, and cut others off.
  const int MOST = r.grid.NLAY == 1 ? 100 : 20;  // steps
  Pass& p = *r.pass;
  Newton newton(r.grid, affordableSteps(r));
  ConductanceChanges changes(r.grid);
  struct {
    double imbalance = std::numeric_limits<double>::infinity();
    Cells<int> IBOUND;
    Cells<double> HNEW;
  } best;
  for (int n = 0; n < MOST && !newton.isTired(); ++n) {
    takeOutLoneCells(r.grid, p.flow, nullptr);
    Cells<int> IBOUND = p.flow.IBOUND;
    Cells<double> HNEW = p.flow.HNEW;
    const double change = takeStep(newton, changes, r);
    if (newton.imbalance < best.imbalance) best = {newton.imbalance, std::move(IBOUND), std::move(HNEW)};
    p.flowPackage->learn(p.flow);
    makeEquations();
    if (change <= 0.1 * r.solvers.back()->HCLOSE) return;
  }
  p.flow.IBOUND = std::move(best.IBOUND);
  p.flow.HNEW = std::move(best.HNEW);
  makeEquations();
}

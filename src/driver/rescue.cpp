#include "driver/rescue.h"

#include <algorithm>
#include <cmath>

#include "solvers/newton.h"
#include "stress/hfb.h"

bool Patience::ends(int KOUTER) {
  changes.resize(static_cast<std::size_t>(KOUTER) - 1, std::abs(solver.lastChange().value));
  if (KOUTER < next || closesBefore(approaches() ? solver.MXITER : KOUTER + 15)) return false;
  next = 2 * KOUTER;
  return true;
}

// The changes of single iterations go up and down: the largest counts, of the last quarter of them and of the second one.
bool Patience::closesBefore(int KOUTER) const {
  const auto quarter = static_cast<std::ptrdiff_t>(changes.size() / 4);
  const double last = *std::max_element(changes.end() - quarter, changes.end());
  const double earlier = *std::max_element(changes.end() - 3 * quarter, changes.end() - 2 * quarter);
  const double left = KOUTER - static_cast<double>(changes.size());
  return last * std::pow(last / earlier, left / static_cast<double>(2 * quarter)) <= solver.HCLOSE;
}

void approachHeads(Run& r, const std::function<void()>& makeEquations) {
  constexpr int MOST = 20;  // steps
  Pass& p = *r.pass;
  Newton newton(r.grid, r.solvers.front()->passes() / 4);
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
    makeEquations();
    if (change <= 0.1 * r.solvers.back()->HCLOSE) return;
  }
  if (newton.imbalance <= imbalance) return;
  p.flow.IBOUND = IBOUND;
  p.flow.HNEW = HNEW;
  makeEquations();
}

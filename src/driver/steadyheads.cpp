#include "driver/steadyheads.h"

#include <algorithm>
#include <cmath>

#include "driver/rescue.h"
#include "flow/easing.h"
#include "flow/wetting.h"

SteadyHeads::SteadyHeads(Run& r) : r(r), p(*r.pass), grid(r.grid) {
  if (!p.time.steady() || !p.flowPackage->canBeEased() || !UnsymmetricEquations::canEliminate(grid)) return;
  constexpr long HALF_A_MINUTE = 400'000'000;  // cells in steps that solve equations
  left = std::min(20'000L, HALF_A_MINUTE / grid.nodes());
  IBOUND = p.flow.IBOUND;
  tried.resize(static_cast<std::size_t>(grid.nodes()));
}

bool SteadyHeads::waterRisesInto(int n, double part) const {
  const int below = n + grid.plane();
  if (p.flow.IBOUND[n] != 0 || IBOUND[n] <= 0 || p.flow.IBOUND[below] == 0) return false;
  const double BOT = grid.bottomOf(n);
  return p.flow.HNEW[below] > BOT + part * (grid.topOf(n) - BOT);
}

bool SteadyHeads::leavesOut() {
  if (!canBeFound()) return false;
  bool any = false;
  for (int n = 0; n + grid.plane() < grid.nodes(); ++n) {
    if (tried[n] || !waterRisesInto(n, 0.01) || p.flowPackage->canBecomeWet(n)) continue;
    tried[n] = true;
    any = true;
  }
  return any;
}

// Its water stands as high as that below, and takes its pressure away.
void SteadyHeads::wetAgain(int n, double atLeast) {
  Flow& flow = p.flow;
  const int below = n + grid.plane();
  const double BOT = grid.bottomOf(n), TOP = grid.topOf(n);
  const double h = below < grid.nodes() && flow.IBOUND[below] != 0 ? flow.HNEW[below] : BOT;
  flow.IBOUND[n] = 1;
  emptied[n] = false;
  flow.HNEW[n] = std::clamp(h, BOT + atLeast * (TOP - BOT), TOP);
  for (int m = below; m < grid.nodes(); m += grid.plane())
    if (flow.IBOUND[m] > 0) flow.HNEW[m] = std::min(flow.HNEW[m], flow.HNEW[n]);
}

bool SteadyHeads::wetWhereWaterRises() {
  bool any = false;
  for (int n = grid.nodes() - grid.plane() - 1; n >= 0; --n) {
    if (returned[n] || !waterRisesInto(n, 1e-3)) continue;
    wetAgain(n, 0.01);
    returned[n] = true;
    any = true;
  }
  return any;
}

// What is far above the land may be, too, since cells are dry that belong wet.
void SteadyHeads::fillUp() {
  Flow& flow = p.flow;
  for (int n = grid.nodes() - 1; n >= 0; --n)
    if (flow.IBOUND[n] == 0 && IBOUND[n] > 0) wetAgain(n, 0.1);
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0) flow.HNEW[n] = std::min<double>(flow.HNEW[n], grid.topOf(n % grid.plane()));
}

void SteadyHeads::findConductancesOfFullCells() {
  Flow& flow = p.flow;
  const Cells<double> HNEW = flow.HNEW;
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0) flow.HNEW[n] = grid.topOf(n % grid.plane());
  p.flowPackage->formulate(p.time, flow, r.units);
  flow.easing->fullRow = flow.CONDROW, flow.easing->fullColumn = flow.CONDCOL;
  flow.HNEW = HNEW;
}

// More is taken from them than comes in.
void SteadyHeads::dryEmptyCells() {
  Flow& flow = p.flow;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!p.flowPackage->LAYFLOWTYPE(k)) continue;
    const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if (flow.IBOUND[n] > 0 && flow.HNEW[n] - BOT[t] < 10 * THINNEST_EASED * (double{TOP[t]} - BOT[t]))
        flow.IBOUND[n] = 0, flow.HNEW[n] = p.flowPackage->HDRY, emptied[n] = true;
  }
}

bool SteadyHeads::balance(const std::function<void()>& makeEquations) {
  constexpr int MOST = 40;  // steps
  Flow& flow = p.flow;
  Newton newton(grid, left);
  ConductanceChanges changes(grid);
  bool isBalanced = false;
  makeEquations();
  for (int n = 0; n < MOST && !isBalanced && !newton.isTired(); ++n) {
    takeOutLoneCells(grid, flow, r.units);
    isBalanced = takeStep(newton, changes, r) <= 0.03 * r.solvers.back()->HCLOSE;
    dryEmptyCells();
    makeEquations();
  }
  left = newton.left();
  return isBalanced;
}

void SteadyHeads::sharpen(double& turn, double last, const std::function<void()>& makeEquations) {
  constexpr double LONGEST = 0.1, SHORTEST = 0.9;  // part of the turn that a step leaves
  Flow& flow = p.flow;
  double part = LONGEST;
  bool wasBalanced = balance(makeEquations);
  while (turn > last && left > 0) {
    const double before = turn;
    const Cells<int> IBOUND = flow.IBOUND;
    const Cells<double> HNEW = flow.HNEW;
    turn = std::max(part * turn, last);
    const bool isBalanced = balance(makeEquations);
    if (isBalanced || !wasBalanced || part > SHORTEST) {
      part = isBalanced ? std::max(part * part, LONGEST) : LONGEST;
      wasBalanced = isBalanced;
    } else {
      turn = before, flow.IBOUND = IBOUND, flow.HNEW = HNEW;
      part = std::sqrt(part);
    }
  }
}

// Cells that are left with a film fall dry on the way, since it gets too thin to reckon with. Where the water below them rises
// then, it belongs into them.
void SteadyHeads::followSharpeningTurns(const std::function<void()>& makeEquations) {
  Easing& easing = *p.flow.easing;
  sharpen(easing.part, 1e-3, makeEquations);
  sharpen(easing.upstream, 1e-4, makeEquations);
  easing.upstream = 0;
  balance(makeEquations);
  dryFilms(*p.flowPackage, p.flow);
  returned.assign(static_cast<std::size_t>(grid.nodes()), false);
  do {
    easing.part = 1e-3;
    sharpen(easing.part, 1e-10, makeEquations);
  } while (left > 0 && wetWhereWaterRises());
  dryFilms(*p.flowPackage, p.flow);
}

void SteadyHeads::tellConversions(const Cells<int>& before) {
  for (int k = 1; k <= grid.NLAY; ++k) {
    Conversions conversions("(1X,/1X,'CELL CONVERSIONS FOR ITER.=',I3,'  LAYER=',I3,'  STEP=',I3,'  PERIOD=',I4,"
                            "'   (ROW,COL)')"_f, k, grid, p.time, p.flow, r.units);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if ((before[n] == 0) != (p.flow.IBOUND[n] == 0)) conversions.add(before[n] == 0 ? "WET" : "DRY", n);
    conversions.print();
  }
}

void SteadyHeads::find(const std::function<void()>& makeEquations) {
  ++attempts;
  Flow& flow = p.flow;
  const Cells<int> before = flow.IBOUND;
  const Cells<double> HNEW = flow.HNEW;
  Easing easing;
  easing.upstream = 0;
  flow.easing = &easing;
  emptied.assign(static_cast<std::size_t>(grid.nodes()), false);
  fillUp();
  findConductancesOfFullCells();
  easing.upstream = 1;
  followSharpeningTurns(makeEquations);
  p.flowPackage->learn(flow);
  flow.easing = nullptr;
  if (left > 0) {
    for (int n = 0; n < grid.nodes(); ++n)
      if (p.flowPackage->headStaysAtTop(n)) flow.HNEW[n] = grid.topOf(n);
    std::vector<int> staysDry;
    for (int n = 0; n < grid.nodes(); ++n)
      if (flow.IBOUND[n] == 0 && emptied[n] && p.flowPackage->canBecomeWet(n)) staysDry.push_back(n);
    p.flowPackage->keepDry(staysDry, flow);
    tellConversions(before);
    leavesOut();  // cells that are still dry would be dry again
  } else {
    flow.IBOUND = before, flow.HNEW = HNEW;
  }
  makeEquations();
}

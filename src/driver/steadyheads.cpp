#include "driver/steadyheads.h"

#include <algorithm>
#include <cmath>

#include "driver/rescue.h"
#include "flow/easing.h"
#include "flow/wetting.h"

SteadyHeads::SteadyHeads(Run& r) : r(r), p(*r.pass), grid(r.grid) {
  isLarge = !UnsymmetricEquations::canEliminate(grid);
  constexpr long HALF_A_MINUTE = 400'000'000;  // cells in steps that solve equations
  left = isLarge ? 0 : std::min(20'000L, HALF_A_MINUTE / grid.nodes());
  IBOUND = p.flow.IBOUND;
  tried.resize(static_cast<std::size_t>(grid.nodes()));
  emptied = tried;
}

bool SteadyHeads::waterRisesInto(int n, double part) const {
  const int below = n + grid.plane();
  if (p.flow.IBOUND[n] != 0 || IBOUND[n] <= 0 || p.flow.IBOUND[below] == 0) return false;
  const double BOT = grid.bottomOf(n), TOP = grid.topOf(n);
  if (p.flow.HNEW[below] > BOT + part * (TOP - BOT)) return true;
  const auto standsBeside = [&](int m) {  // so high that it can't leave, since the cell is dry
    return p.flow.IBOUND[m] > 0 && p.flow.HNEW[m] > std::max<double>(TOP, grid.topOf(m)) + 5 * (TOP - BOT);
  };
  const int column = n % grid.NCOL, t = n % grid.plane();
  return (column > 0 && standsBeside(n - 1)) || (column + 1 < grid.NCOL && standsBeside(n + 1)) ||
         (t >= grid.NCOL && standsBeside(n - grid.NCOL)) || (t + grid.NCOL < grid.plane() && standsBeside(n + grid.NCOL));
}

bool SteadyHeads::isDryColumn(int n) const {
  if (IBOUND[n] <= 0) return false;
  for (; n >= 0; n -= grid.plane())
    if (p.flow.IBOUND[n] != 0) return false;
  return true;
}

// The first iteration ties a layer to all water below it, even where that sinks far away then: what perches on a bed is lost.
bool SteadyHeads::isAllDry(int k) const {
  const int first = grid.cell(1, 1, k), end = first + grid.plane();
  bool wasWet = false;
  for (int n = first; n < end; ++n) {
    if (p.flow.IBOUND[n] != 0 || p.flowPackage->canBecomeWet(n)) return false;
    wasWet |= IBOUND[n] > 0;
  }
  return wasWet;
}

bool SteadyHeads::leavesOut() {
  constexpr int ROUNDS = 3;
  if (!p.time.steady()) return false;
  if (!canBeFound() && (!isLarge || rounds == ROUNDS || 2 * p.flow.KOUTER > p.flow.MXITER)) return false;
  bool any = false;
  for (int k = 1; k < grid.NLAY && !hasLetIn; ++k) any |= isAllDry(k);
  for (int n = 0; n < grid.nodes(); ++n) {
    const bool isLowest = n + grid.plane() >= grid.nodes();  // where water was let in, a column may have run dry instead
    if (tried[n] || !(isLowest ? hasLetIn && isDryColumn(n) : waterRisesInto(n, 0.01)) || p.flowPackage->canBecomeWet(n)) continue;
    tried[n] = true;
    any = true;
  }
  return any;
}

bool SteadyHeads::takesBack() {
  if (atRest.IBOUND.empty()) return false;
  p.flow.IBOUND = std::exchange(atRest.IBOUND, {});
  p.flow.HNEW = std::move(atRest.HNEW);
  return true;
}

bool SteadyHeads::startsFromLand() {
  Flow& flow = p.flow;
  int many = 0;
  for (int n = 0; n + grid.plane() < grid.nodes(); ++n) many += waterRisesInto(n, 0.01) && !p.flowPackage->canBecomeWet(n);
  if (many < grid.nodes() / 100) return false;
  for (int t = 0; t < grid.plane(); ++t) {
    bool anyDry = false;
    for (int n = t; n < grid.nodes(); n += grid.plane()) anyDry |= flow.IBOUND[n] == 0 && IBOUND[n] > 0;
    for (int n = t; anyDry && n < grid.nodes(); n += grid.plane())
      if (IBOUND[n] > 0) flow.IBOUND[n] = 1, flow.HNEW[n] = grid.topOf(t);
  }
  return true;
}

bool SteadyHeads::startsAnew() {
  if (!p.time.steady() || !isLarge || hasLetIn) return false;
  const Cells<int> before = p.flow.IBOUND;
  hasLetIn = startsFromLand();
  if (hasLetIn) tellConversions(before);
  return hasLetIn;
}

// Most models need no search: a few cells fell dry on the way, and stay wet now. That is tried once.
bool SteadyHeads::letsWaterIn() {
  if (atRest.IBOUND.empty()) atRest = {p.flow.IBOUND, p.flow.HNEW};
  if (std::exchange(hasLetIn, true) && !isLarge) return false;
  ++rounds;
  const Cells<int> before = p.flow.IBOUND;
  for (int k = grid.NLAY - 1; k >= 1; --k) {
    const bool wasLost = isAllDry(k);
    for (int n = grid.cell(1, 1, k), end = n + grid.plane(); n < end; ++n)
      if (wasLost ? IBOUND[n] > 0 : waterRisesInto(n, 0.01) && !p.flowPackage->canBecomeWet(n)) wetAgain(n, wasLost ? 0.25 : 0.01);
  }
  tellConversions(before);
  if (!isLarge) std::ranges::fill(tried, false);
  return true;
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

// Or where rain may fall on dry columns.
bool SteadyHeads::wetWhereWaterRises() {
  bool any = false;
  for (int n = grid.nodes() - 1; n >= 0; --n) {
    const bool isLowest = n + grid.plane() >= grid.nodes();
    if (returned[n] || !(isLowest ? isDryColumn(n) : waterRisesInto(n, 1e-3))) continue;
    for (int m = n; m >= 0 && (m == n || isLowest); m -= grid.plane())
      if (IBOUND[m] > 0) wetAgain(m, 0.01), returned[m] = true;
    any = true;
  }
  return any;
}

// Heads far above the land or below their cells may come from cells that are dry but belong wet.
void SteadyHeads::fillUp() {
  Flow& flow = p.flow;
  for (int n = grid.nodes() - 1; n >= 0; --n)
    if (flow.IBOUND[n] == 0 && IBOUND[n] > 0) wetAgain(n, 0.1);
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0) flow.HNEW[n] = std::clamp<double>(flow.HNEW[n], grid.bottomOf(n), grid.topOf(n % grid.plane()));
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
        flow.takeOut(n, p.flowPackage->HDRY), emptied[n] = true;
  }
}

// A thin cell takes in more as it fills. Where a well wants more than it ever can, steps lead up and down without an end.
void SteadyHeads::dryWhatStaysEmpty(const Newton& newton) {
  Flow& flow = p.flow;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0 || !p.flowPackage->LAYFLOWTYPE(grid.layerOf(n))) continue;
    const double BOT = grid.bottomOf(n);
    const bool mayStay = !returned[n] && flow.HNEW[n] - BOT > 0.01 * (grid.topOf(n) - BOT);
    if (mayStay || newton.inflow(n) > -0.05 * newton.imbalance) continue;
    flow.takeOut(n, p.flowPackage->HDRY), emptied[n] = true;
  }
}

bool SteadyHeads::balance(const std::function<void()>& makeEquations, double reach) {
  constexpr int MOST = 40;  // steps
  Flow& flow = p.flow;
  Newton newton(grid, left, reach);
  ConductanceChanges changes(grid);
  bool isBalanced = false;
  makeEquations();
  for (int n = 1; n <= MOST && !isBalanced && !newton.isTired(); ++n) {
    takeOutLoneCells(grid, flow, nullptr);
    isBalanced = takeStep(newton, changes, r) <= 0.03 * r.solvers.back()->HCLOSE;
    dryEmptyCells();
    if (n % 20 == 0) dryWhatStaysEmpty(newton);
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

// Cells that are left with a film fall dry on the way, since it gets too thin to reckon with. Rain that falls on them may be lost
// then, and others run dry after them. Where the water below them rises, it belongs into them.
void SteadyHeads::followSharpeningTurns(const std::function<void()>& makeEquations) {
  Easing& easing = *p.flow.easing;
  if (!balance(makeEquations)) fillUp(), balance(makeEquations, 100);  // large grids take fewer and longer steps
  sharpen(easing.part, 1e-3, makeEquations);
  sharpen(easing.upstream, 1e-4, makeEquations);
  easing.upstream = 0;
  balance(makeEquations);
  dryFilms(*p.flowPackage, returned, p.flow);
  do {
    easing.part = 1e-3;
    do balance(makeEquations);
    while (left > 0 && dryFilms(*p.flowPackage, returned, p.flow));
    sharpen(easing.part, 1e-10, makeEquations);
  } while ((dryFilms(*p.flowPackage, {}, p.flow) | wetWhereWaterRises()) && left > 0);
}

void SteadyHeads::tellConversions(const Cells<int>& before) {
  for (int k = 1; k <= grid.NLAY; ++k) {
    Conversions conversions(*p.flowPackage, k, p.time, p.flow, r.units);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if ((before[n] == 0) != (p.flow.IBOUND[n] == 0)) conversions.add(before[n] == 0 ? "WET" : "DRY", n);
    conversions.print();
  }
}

void SteadyHeads::find(const std::function<void()>& makeEquations) {
  ++attempts;
  hasLetIn = true;  // what the search leaves dry isn't to be filled again
  Flow& flow = p.flow;
  const Cells<int> before = flow.IBOUND;
  const Cells<double> HNEW = flow.HNEW;
  Easing easing;
  easing.upstream = 0;
  flow.easing = &easing;
  emptied.assign(static_cast<std::size_t>(grid.nodes()), false);
  returned = emptied;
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
    isLarge = true, hasLetIn = false;  // the search has led nowhere: water is let in without it
    std::ranges::fill(tried, false);
    startsAnew();
  }
  makeEquations();
}

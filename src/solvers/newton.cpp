#include "solvers/newton.h"

#include <algorithm>
#include <cmath>

#include "flow/easing.h"
#include "flow/wetting.h"

namespace {

double heightOf(int n, const Grid& grid) { return std::max(double{grid.topOf(n)} - grid.bottomOf(n), 1e-3); }

}  // namespace

double Newton::step(const FlowPackage& package, const ConductanceChanges& changes, Flow& flow) {
  differentiate(package, changes, flow, flow.HNEW);
  imbalance = 0;
  for (const double inflow : equations.rightSide.all()) imbalance += std::abs(inflow);
  findChanges(package, flow);
  return move(package, flow);
}

double Newton::step(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow, Cells<double>& SNEW) {
  differentiate(package, changes, flow, SNEW);
  // Elimination leaves nothing but lost digits and the levels that cells share: a step for each is enough, or more don't help.
  const int exact = 5 + static_cast<int>(flow.levels.size());
  equations.solve(1e-6, UnsymmetricEquations::canEliminate(grid) ? exact : 1000, flow);
  double largest = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    SNEW[n] += equations.x[n];
    largest = std::max(largest, std::abs(equations.x[n]));
  }
  return largest;
}

// What comes into the cells is that of the heads or of their sensitivities, whichever are balanced.
void Newton::differentiate(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow,
                           const Cells<double>& balanced) {
  equations.clear();
  Cells<double>&own = equations.own, &inflow = equations.rightSide;
  const auto isVariable = [&](int n) { return flow.IBOUND[n] > 0; };
  const bool oneWay = flow.easing && steps / 6 % 2 == 1;  // more water never lets more in
  for (int n = 0; n < grid.nodes(); ++n)
    if (isVariable(n)) own[n] = -flow.HCOEF[n], inflow[n] = flow.HCOEF[n] * balanced[n] - flow.RIGHTSIDE[n];
  for (const Face face : FACES) {
    const auto f = static_cast<std::size_t>(face);
    const int step = stepTo(face, grid);
    for (int k = 1; k <= grid.NLAY; ++k) {
      const bool limited = face == Face::Lower && k < grid.NLAY && package.headLimitedByTop(k + 1);
      const Real* TOP = limited ? grid.top(k + 1).data() : nullptr;
      for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
        const double C = conductances(face, flow)[n], h = flow.HNEW[n];
        if (C == 0) continue;
        const int m = n + step;
        const bool hangs = limited && flow.HNEW[m] < TOP[t];  // and draws no more water as it falls: see limitLeakage
        const double fall = h - (hangs ? TOP[t] : flow.HNEW[m]), Q = C * (balanced[n] - balanced[m]);
        double byFirst = C + changes.byHead[face][n] * fall;
        double byOther = (hangs ? 0 : -C) + changes.byOtherHead[face][n] * fall;
        if (oneWay) byFirst = std::max(byFirst, 0.), byOther = std::min(byOther, 0.);
        if (isVariable(n)) inflow[n] -= Q, own[n] += byFirst;
        if (isVariable(m)) inflow[m] += Q, own[m] -= byOther;
        if (isVariable(n) && isVariable(m)) equations.ofOther[f][n] = byOther, equations.ofFirst[f][n] = -byFirst;
      }
    }
  }
}

void Newton::findChanges(const FlowPackage& package, const Flow& flow) {
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n + grid.plane()] == 0 && !flow.easing) equations.own[n] = std::abs(equations.own[n]);
  double enough = 0;  // storage that alone would keep the heads
  for (int n = 0; n < grid.nodes(); ++n)
    enough = std::max(enough, std::abs(equations.rightSide[n]) / (grid.areaOf(n) * heightOf(n, grid)));
  double has = 0;
  storage = storage < 1e-6 * enough ? 0 : std::min(storage, enough) / 10;
  const double farthest = steps < 15 ? reach : 1;
  for (;;) {
    for (int n = 0; n < grid.nodes(); ++n) equations.own[n] += (storage - has) * grid.areaOf(n);
    has = storage;
    effort -= equations.solve(1e-3, static_cast<int>(std::clamp(effort + reserve, 1L, 100L)), flow);
    bool tooFar = false;
    for (int n = 0; n < grid.nodes(); ++n) {
      const double x = equations.x[n], above = flow.HNEW[n] - grid.topOf(n);
      if (std::abs(x) <= farthest * heightOf(n, grid)) continue;
      const bool staysFull = (above >= 0 && above + x >= 0) || !package.LAYFLOWTYPE(grid.layerOf(n));
      tooFar |= !flow.easing || !staysFull;  // its equation is the same all the way
    }
    if (!tooFar || storage >= 10 * enough || effort + reserve <= 0) return;
    storage = std::max(10 * storage, 1e-6 * enough);
  }
}

double Newton::stopAtTurns(double h, int n, int k, const Flow& flow) const {
  const double old = flow.HNEW[n], TOP = grid.topOf(n), height = TOP - grid.bottomOf(n);
  h = std::max(h, grid.bottomOf(n) + THINNEST_EASED * height);
  if (k > 1) {
    const double turn = easedRise(*flow.easing) * height;
    if (old > TOP + turn) h = std::max(h, TOP + turn / 2);
    if (old < TOP) h = std::min(h, TOP + turn / 2);
  }
  return h;
}

double Newton::move(const FlowPackage& package, Flow& flow) {
  ++steps;
  if (flow.easing) last.resize(static_cast<std::size_t>(grid.nodes()));
  double largest = 0;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const bool follows = package.LAYFLOWTYPE(k);
    const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.IBOUND[n] <= 0) continue;
      const double old = flow.HNEW[n];
      double h = old + equations.x[n];
      if (follows) {
        const double height = double{TOP[t]} - BOT[t], b = std::min<double>(old, TOP[t]) - BOT[t];
        const int below = flow.IBOUND[n + grid.plane()];
        h = std::max(h, BOT[t] + std::max(0.2 * b, below == 0 && !flow.easing ? 2 * thinnestWater(height, below) : 0));
        if (old < TOP[t]) h = std::min({h, TOP[t] + 0.01 * height, old + std::max(5 * b, 0.1 * height)});
        h = package.stopAtBody(n, old, h);
        if (flow.easing) h = stopAtTurns(h, n, k, flow);
      }
      if (flow.easing) {
        const double before = last[n], half = std::abs(before) / 2;
        if ((h - old) * before < 0) h = std::clamp(h, old - half, old + half);
        last[n] = static_cast<float>(h - old);
      }
      largest = std::max(largest, std::abs(h - old));
      flow.HNEW[n] = h;
    }
  }
  return largest;
}

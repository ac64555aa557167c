#include "solvers/newton.h"

#include <algorithm>
#include <cmath>

#include "flow/easing.h"

double Newton::step(const FlowPackage& package, const ConductanceChanges& changes, bool oneWay, Flow& flow) {
  differentiate(package, changes, oneWay, flow, flow.HNEW);
  effort -= equations.solve(1e-3, static_cast<int>(std::clamp(effort + reserve, 1L, 100L)), flow);
  return move(package, flow);
}

double Newton::step(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow, Cells<double>& SNEW) {
  differentiate(package, changes, false, flow, SNEW);
  // Elimination leaves nothing but lost digits and the levels that cells share: a step for each is enough, or more don't help.
  const int exact = 5 + static_cast<int>(flow.levels.size());
  equations.solve(1e-10, UnsymmetricEquations::canEliminate(grid) ? exact : 1000, flow);
  double largest = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    SNEW[n] += equations.x[n];
    largest = std::max(largest, std::abs(equations.x[n]));
  }
  return largest;
}

// What comes into the cells is that of the heads or of their sensitivities, whichever are balanced.
void Newton::differentiate(const FlowPackage& package, const ConductanceChanges& changes, bool oneWay, const Flow& flow,
                           const Cells<double>& balanced) {
  equations.clear();
  Cells<double>&own = equations.own, &inflow = equations.rightSide;
  const auto isVariable = [&](int n) { return flow.IBOUND[n] > 0; };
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
        const int m = n + step;
        if (C == 0 || !(isVariable(n) || isVariable(m))) continue;
        const bool hangs = limited && flow.HNEW[m] < TOP[t];  // and draws no more water as it falls: see limitLeakage
        const double fall = h - (hangs ? TOP[t] : flow.HNEW[m]), Q = C * (balanced[n] - balanced[m]);
        double ofFirst = changes.byHead[face][n] * fall, ofOther = changes.byOtherHead[face][n] * fall;
        if (oneWay) ofFirst = std::max(ofFirst, 0.), ofOther = std::min(ofOther, 0.);
        const double byFirst = C + ofFirst, byOther = (hangs ? 0 : -C) + ofOther;
        if (isVariable(n)) inflow[n] -= Q, own[n] += byFirst;
        if (isVariable(m)) inflow[m] += Q, own[m] -= byOther;
        if (isVariable(n) && isVariable(m)) equations.ofOther[f][n] = byOther, equations.ofFirst[f][n] = -byFirst;
      }
    }
  }
}

double Newton::stopAtTurns(double h, double old, int n, int k) const {
  const double TOP = grid.topOf(n), BOT = grid.bottomOf(n), height = TOP - BOT, b = std::min(old, TOP) - BOT;
  const double turn = k > 1 ? EASED_TURN * height : 0;
  if (old > TOP) h = std::max(h, k > 1 ? TOP - turn / 2 : TOP - 1e-3 * height);  // its storage changes there, too
  if (old < TOP - turn) h = std::min({h, k > 1 ? TOP - turn / 2 : TOP + 0.01 * height, old + std::max(5 * b, 0.1 * height)});
  return std::max(h, BOT + std::max(0.02 * b, THINNEST_EASED * height));
}

double Newton::move(const FlowPackage& package, Flow& flow) {
  last.resize(static_cast<std::size_t>(grid.nodes())), turned.resize(last.size());
  double largest = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const int k = grid.layerOf(n);
    const double old = flow.HNEW[n], before = last[n], half = std::abs(before) / 2;
    double h = old + equations.x[n];
    if (package.LAYFLOWTYPE(k)) h = stopAtTurns(package.stopAtBody(n, old, h), old, n, k);
    const bool turnsBack = (h - old) * before < 0;
    const bool isFreeTable = k == 1 && package.LAYFLOWTYPE(k) && old <= grid.topOf(n);  // it may have far to go
    const double reach = turnsBack ? half : turned[n] && !isFreeTable ? 2 * half : INFINITY;
    h = std::clamp(h, old - reach, old + reach);
    turned[n] = turnsBack;
    last[n] = static_cast<float>(h - old);
    largest = std::max(largest, std::abs(h - old));
    flow.HNEW[n] = h;
  }
  return largest;
}

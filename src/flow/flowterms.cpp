#include "flow/flowterms.h"

int nextWet(int cell, const Grid& grid, const Flow& flow) {
  do cell += grid.plane();
  while (cell < grid.nodes() && flow.IBOUND[cell] == 0);
  return cell;
}

void dropStoredWater(const FlowPackage& package, const Time& time, Flow& flow) {
  const Grid& grid = package.grid;
  const int plane = grid.plane();
  flow.falling = {};
  flow.stranded = {};
  if (time.steady()) return;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k)) continue;
    const Real* BOT = grid.bottom(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < plane; ++t, ++n) {
      if (flow.IBOUND[n] != 0 || flow.HOLD[n] <= BOT[t]) continue;
      const double Q = package.storage(n, time, flow).at(BOT[t]);
      const int wet = nextWet(n, grid, flow);
      if (wet >= grid.nodes()) {
        if (flow.stranded.cells++ == 0) flow.stranded.first = n;
        flow.stranded.rate += Q;
        continue;
      }
      if (flow.falling.empty()) flow.falling = grid.cells<Real>();
      for (int m = n; m < wet; m += plane) flow.falling[m] += Q;
      if (flow.IBOUND[wet] > 0) flow.RIGHTSIDE[wet] -= Q;
    }
  }
}

void limitLeakage(const FlowPackage& package, Flow& flow) {
  const Grid& grid = package.grid;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.headLimitedByTop(k)) continue;
    const Real* TOP = grid.top(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const int above = n - grid.plane();
      if (flow.HNEW[n] >= TOP[t]) continue;
      const double excess = flow.CONDVERT[above] * (TOP[t] - flow.HNEW[n]);
      if (flow.IBOUND[n] > 0) flow.RIGHTSIDE[n] += excess;
      if (flow.IBOUND[above] > 0) flow.RIGHTSIDE[above] -= excess;
    }
  }
}

bool leakageRests(const FlowPackage& package, const Cells<double>& before, const Flow& flow) {
  const Grid& grid = package.grid;
  double largest = 0, worst = 0;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.headLimitedByTop(k)) continue;
    const Real* TOP = grid.top(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const int above = n - grid.plane();
      const double C = flow.CONDVERT[above], height = flow.HNEW[above] - TOP[t], now = flow.HNEW[n] - TOP[t];
      if (C == 0) continue;
      if (height > 0) largest = std::max(largest, C * (height - std::max(now, 0.)));
      const bool goesDry = height <= 0 && package.LAYFLOWTYPE(k - 1);
      worst = std::max(worst, C * std::abs(goesDry ? height : now < 0 ? flow.HNEW[n] - before[n] : 0));
    }
  }
  return worst <= 1e-3 * largest;
}

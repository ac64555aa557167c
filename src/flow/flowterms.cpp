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

namespace {

// Calls work(cell, the one above it, its top) for all cells that can hang free of the layer above.
template <class Work>
void forLimited(const FlowPackage& package, Work work) {
  const Grid& grid = package.grid;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.headLimitedByTop(k)) continue;
    const Real* TOP = grid.top(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) work(n, n - grid.plane(), TOP[t]);
  }
}

}  // namespace

void limitLeakage(const FlowPackage& package, Flow& flow) {
  forLimited(package, [&](int n, int above, Real TOP) {
    if (flow.HNEW[n] >= TOP) return;
    const double excess = flow.CONDVERT[above] * (TOP - flow.HNEW[n]);
    if (flow.IBOUND[n] > 0) flow.RIGHTSIDE[n] += excess;
    if (flow.IBOUND[above] > 0) flow.RIGHTSIDE[above] -= excess;
  });
}

bool leakageRests(const FlowPackage& package, const Cells<double>& before, const Flow& flow) {
  double largest = 0, worst = 0;
  forLimited(package, [&](int n, int above, Real TOP) {
    const double C = flow.CONDVERT[above], height = flow.HNEW[above] - TOP, now = flow.HNEW[n] - TOP;
    if (C == 0) return;
    if (height > 0) largest = std::max(largest, C * (height - std::max(now, 0.)));
    const bool goesDry = height <= 0 && package.LAYFLOWTYPE(package.grid.layerOf(above));
    worst = std::max(worst, C * std::abs(goesDry ? height : now < 0 ? flow.HNEW[n] - before[n] : 0));
  });
  return worst <= 1e-3 * largest;
}

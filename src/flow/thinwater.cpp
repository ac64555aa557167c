#include "flow/thinwater.h"

#include <algorithm>

namespace {

// Calls work(cell, the lowest head it may sink to now) for those that would sink below it.
template <class Work>
void forSinking(const FlowPackage& package, const Cells<double>& before, const Flow& flow, Work work) {
  constexpr double KEPT = 0.2;  // part of the water
  const Grid& grid = package.grid;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k)) continue;
    const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const double lowest = BOT[t] + KEPT * (std::min<double>(before[n], TOP[t]) - BOT[t]);
      if (flow.HNEW[n] < lowest && flow.IBOUND[n] > 0 && flow.IBOUND[n + grid.plane()] == 0) work(n, lowest);
    }
  }
}

}  // namespace

bool sinksTooFast(const FlowPackage& package, const Cells<double>& before, const Flow& flow) {
  bool any = false;
  forSinking(package, before, flow, [&](int, double) { any = true; });
  return any;
}

void sinkSlowly(const FlowPackage& package, const Cells<double>& before, Flow& flow) {
  forSinking(package, before, flow, [&](int n, double lowest) { flow.HNEW[n] = lowest; });
}

void fillDryColumns(const FlowPackage& package, Flow& flow) {
  const Grid& grid = package.grid;
  const auto land = grid.top(1);
  std::vector<char> wet(land.size());
  for (int n = 0; n < grid.nodes(); ++n) {
    const bool canBeDry = flow.IBOUND[n] > 0 && package.LAYFLOWTYPE(grid.layerOf(n));
    if (flow.IBOUND[n] != 0 && (!canBeDry || flow.HNEW[n] > grid.bottomOf(n))) wet[n % grid.plane()] = true;
  }
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0 && !wet[n % grid.plane()]) flow.HNEW[n] = land[n % grid.plane()];
}

#include "flow/upperhalves.h"

#include <algorithm>
#include <cmath>

#include "flow/easing.h"
#include "flow/flowpackage.h"

namespace {

// Calls work(cell, the one above it, its top) for all cells that can have a water table, but in the first layer.
template <class Work>
void forCells(const FlowPackage& package, Work work) {
  const Grid& grid = package.grid;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k)) continue;
    const Real* TOP = grid.top(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) work(n, n - grid.plane(), double{TOP[t]});
  }
}

}  // namespace

void UpperHalves::classify(const FlowPackage& package, const Flow& flow) {
  least = flow.easing ? EASED_LEFT : 0;
  forCells(package, [&](int n, int, double TOP) {
    if (above.empty()) above.resize(static_cast<std::size_t>(package.grid.nodes()));
    above[n] = flow.HNEW[n] - TOP;
  });
}

bool UpperHalves::atRest(const FlowPackage& package, const Flow& flow) const {
  if (flow.KOUTER == flow.MXITER) return true;
  const Grid& grid = package.grid;
  double largest = 0, worst = 0;
  forCells(package, [&](int n, int upper, double TOP) {
    const double C = flow.CONDVERT[upper], height = flow.HNEW[upper] - TOP, now = flow.HNEW[n] - TOP;
    if (C == 0) return;
    if (height > 0) largest = std::max(largest, C * (height - std::max(now, 0.)));
    const bool goesDry = height <= 0 && package.LAYFLOWTYPE(grid.layerOf(upper));
    worst = std::max(worst, C * std::abs(goesDry ? height : now < 0 ? now - above[n] : 0));
  });
  return worst <= 1e-3 * largest;
}

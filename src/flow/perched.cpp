#include "flow/perched.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int PATIENCE = 10;       // iterations; most models are at rest by then
constexpr double FREE = 0.01;      // how far the lower water table is below the top of its cell, as a part of the cell's height
constexpr double FOLLOWS = 0.03;   // part of the seepage that follows the head in any case: the cell may have no other way out
constexpr double THINNEST = 0.05;  // part of its thickness that the water keeps in an iteration: neighbors are to see it sink

}  // namespace

void PerchedWater::hold(const FlowPackage& package, Flow& flow) {
  const Grid& grid = package.grid;
  all.clear();
  if (flow.KOUTER <= PATIENCE || flow.KOUTER == flow.MXITER) return;
  for (int k = 1; k < grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k) || !package.headLimitedByTop(k + 1)) continue;
    const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data(), *below = grid.top(k + 1).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const int lower = n + grid.plane();
      const double C = flow.CONDVERT[n], h = flow.HNEW[n];
      if (C == 0 || flow.IBOUND[n] <= 0 || h >= TOP[t]) continue;
      const double highest = below[t] - FREE * (double{below[t]} - grid.bottomOf(lower));
      if (flow.HNEW[lower] >= highest || package.headStaysAtTop(lower)) continue;
      const double K = package.verticalConductivity(n).value_or(0);
      if (K <= 0) continue;
      // C = area / (thickness / 2K + what lies below), and C · (h − below) seeps down.
      const double follows = std::clamp(1 - C * (h - below[t]) / (2 * K * grid.areaOf(n)), FOLLOWS, 1.);
      const double held = (1 - follows) * C * (h - flow.HNEW[lower]);
      all.push_back({n, flow.CONDVERT[n], h - BOT[t], held});
      flow.CONDVERT[n] = static_cast<Real>(follows * C);
      flow.RIGHTSIDE[n] += held;
      flow.RIGHTSIDE[lower] -= held;
    }
  }
}

void PerchedWater::release(const FlowPackage& package, Flow& flow) {
  change = largest = 0;
  for (const Seepage& s : all) {
    const double now = flow.HNEW[s.cell] - package.grid.bottomOf(s.cell);
    change = std::max(change, s.conductance * std::abs(now - s.thickness));
    largest = std::max(largest, s.conductance * s.thickness);
    flow.CONDVERT[s.cell] = s.conductance;
    flow.RIGHTSIDE[s.cell] -= s.held;
    flow.RIGHTSIDE[s.cell + package.grid.plane()] += s.held;
    flow.HNEW[s.cell] = std::max(flow.HNEW[s.cell], package.grid.bottomOf(s.cell) + THINNEST * s.thickness);
  }
}

#include "flow/upperhalves.h"

#include <cmath>

#include "flow/easing.h"
#include "flow/flowpackage.h"

namespace {

// Of a spring, in relation to all that the cell exchanges with others. Its flow has to stand out from rounding.
constexpr double STIFFNESS = sizeof(Real) == 8 ? 100 : 10;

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

// What comes into the cell beyond what leaves it.
double imbalance(int n, const Grid& grid, const Flow& flow) {
  const int row = grid.NCOL, layer = grid.plane();
  const double h = flow.HNEW[n];
  const auto from = [&](int m, Real conductance) { return conductance != 0 ? conductance * (flow.HNEW[m] - h) : 0; };
  return flow.HCOEF[n] * h - flow.RIGHTSIDE[n] + from(n - 1, flow.CONDROW[n - 1]) + from(n + 1, flow.CONDROW[n]) +
         from(n - row, flow.CONDCOL[n - row]) + from(n + row, flow.CONDCOL[n]) + from(n - layer, flow.CONDVERT[n - layer]) +
         from(n + layer, flow.CONDVERT[n]);
}

}  // namespace

void UpperHalves::classify(const FlowPackage& package, const Flow& flow) {
  const Grid& grid = package.grid;
  const bool first = halves.empty();
  forCells(package, [&](int n, int upper, double TOP) {
    if (halves.empty()) halves.resize(static_cast<std::size_t>(grid.nodes()));
    Half& x = halves[n];
    if (flow.easing) {
      x = {.share = 0};
      return;
    }
    x.above = flow.HNEW[n] - TOP;
    const float rule = x.above < 0 ? 0 : 1;
    if (x.held && springs[n].letGo) x.share = rule, x.held = false;
    if (!x.held && flow.KOUTER <= 1) x.share = rule, x.crossed = false;
    if (!x.held && x.share == rule) return;

    const double height = flow.HNEW[upper] - TOP;
    const bool getsWater = flow.IBOUND[upper] != 0 && flow.CONDVERT[upper] > 0 && height > 0;
    if (first || flow.IBOUND[n] <= 0 || !getsWater || !x.crossed) {
      x = {.above = x.above, .share = rule, .crossed = true};
      springs.erase(n);
      return;
    }
    Spring& s = springs[n];
    s.wanted = s.need > 0 ? height / s.need * grid.areaOf(n) : INFINITY;
    s.letGo = false;
    x.held = true;
  });
}

void UpperHalves::addSprings(const FlowPackage& package, Flow& flow) {
  if (flow.easing) return;
  const int row = package.grid.NCOL, plane = package.grid.plane();
  for (auto& [n, s] : springs) {
    if (!halves[n].held) continue;
    const double others = flow.CONDVERT[n] + flow.CONDROW[n] + flow.CONDROW[n - 1] + flow.CONDCOL[n] +
                          flow.CONDCOL[n - row] - flow.HCOEF[n];
    s.stiffness = static_cast<Real>(STIFFNESS * std::max(others, 1e-3 * flow.CONDVERT[n - plane]));
    flow.HCOEF[n] -= s.stiffness;
    flow.RIGHTSIDE[n] -= s.stiffness * package.grid.topOf(n);
  }
}

void UpperHalves::learn(const FlowPackage& package, const Flow& flow) {
  if (flow.easing) return takeOver(package, flow);
  const Grid& grid = package.grid;
  for (auto& [n, s] : springs) {
    if (!halves[n].held) continue;
    const int upper = n - grid.plane();
    const double TOP = grid.topOf(n), above = flow.HNEW[n] - TOP, height = flow.HNEW[upper] - TOP;
    const double inflow = flow.CONDVERT[upper] * height, surplus = s.stiffness * above;
    s.need = inflow - surplus;
    const bool starves = above < 0 && height < 1e-3 * (grid.topOf(upper) - TOP);  // there is nothing left to come
    s.letGo = starves || halves[n].share == (above < 0 ? 0 : 1);
  }
}

void UpperHalves::takeOver(const FlowPackage& package, const Flow& flow) {
  const double rise = easedRise(*flow.easing);
  springs.clear();
  forCells(package, [&](int n, int upper, double TOP) {
    const double above = flow.HNEW[n] - TOP, height = flow.HNEW[upper] - TOP;
    Half& x = halves[n];
    x = {.above = above, .share = above < 0 ? 0.F : 1.F, .crossed = true};
    const bool isBetween = above > 0 && above < rise * (TOP - package.grid.bottomOf(n));
    if (!isBetween || flow.IBOUND[n] <= 0 || flow.CONDVERT[upper] == 0 || height <= above) return;
    x.held = true;
    // The inflow changes so steeply there that rounding shows in it.
    springs[n].need = flow.CONDVERT[upper] * (height - above) - imbalance(n, package.grid, flow);
  });
}

bool UpperHalves::atRest(const FlowPackage& package, const Flow& flow) const {
  if (flow.KOUTER == flow.MXITER) return true;
  const Grid& grid = package.grid;
  double largest = 0, worst = 0;
  forCells(package, [&](int n, int upper, double TOP) {
    const double C = flow.CONDVERT[upper], height = flow.HNEW[upper] - TOP, above = flow.HNEW[n] - TOP;
    if (C == 0) return;
    if (height > 0) largest = std::max(largest, C * (height - std::max(above, 0.)));
    const bool goesDry = height <= 0 && package.LAYFLOWTYPE(grid.layerOf(upper));
    const double change = goesDry ? height : above < 0 ? above - halves[n].above : 0;
    worst = std::max(worst, C * std::abs(change));
  });
  for (const auto& [n, s] : springs)
    if (halves[n].held) worst = std::max(worst, s.stiffness * std::abs(flow.HNEW[n] - grid.topOf(n)));
  return worst <= 1e-3 * largest;
}

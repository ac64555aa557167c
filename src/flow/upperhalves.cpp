#include "flow/upperhalves.h"

#include <cmath>

#include "flow/flowpackage.h"

namespace {

constexpr double STIFFNESS = 100;  // of a spring, in relation to all that the cell exchanges with others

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

void UpperHalves::follow(const FlowPackage& package, const Flow& flow) {
  const Grid& grid = package.grid;
  const bool first = halves.empty();
  halves.resize(static_cast<std::size_t>(grid.nodes()));
  held.clear();
  forCells(package, [&](int n, int upper, double TOP) {
    Half& x = halves[n];
    x.above = flow.HNEW[n] - TOP;
    const float rule = x.above < 0 ? 0 : 1;
    if (x.letGo) x.share = rule, x.spring = 0, x.letGo = false;
    if (x.spring == 0 && flow.KOUTER <= 1) x.share = rule, x.crossed = false;
    if (x.spring == 0 && x.share == rule) return;

    const double height = flow.HNEW[upper] - TOP;
    const bool getsWater = flow.IBOUND[upper] != 0 && flow.CONDVERT[upper] > 0 && height > 0;
    if (first || flow.IBOUND[n] <= 0 || !getsWater || !x.crossed) {
      x = {.above = x.above, .share = rule, .crossed = true};
      return;
    }
    x.wanted = x.need > 0 ? static_cast<float>(height * x.aim / x.need * grid.areaOf(n)) : INFINITY;
    x.spring = 1;  // until all conductances are known
    held.push_back(n);
  });
}

void UpperHalves::addSprings(const FlowPackage& package, Flow& flow) {
  const int row = package.grid.NCOL, plane = package.grid.plane();
  for (const int n : held) {
    const double others = flow.CONDVERT[n] + flow.CONDROW[n] + flow.CONDROW[n - 1] + flow.CONDCOL[n] +
                          flow.CONDCOL[n - row] - flow.HCOEF[n];
    float& spring = halves[n].spring;
    spring = static_cast<float>(STIFFNESS * std::max(others, 1e-3 * flow.CONDVERT[n - plane]));
    flow.HCOEF[n] -= spring;
    flow.RIGHTSIDE[n] -= spring * double{package.grid.topOf(n)};
  }
}

void UpperHalves::learn(const FlowPackage& package, const Flow& flow) {
  const Grid& grid = package.grid;
  for (const int n : held) {
    Half& x = halves[n];
    const int upper = n - grid.plane();
    const double TOP = grid.topOf(n), above = flow.HNEW[n] - TOP, height = flow.HNEW[upper] - TOP;
    const double inflow = flow.CONDVERT[upper] * height, surplus = x.spring * above;
    // The upper head sinks when more flows down. It tells how much by what it has done since the last solution.
    x.aim = 1;
    if (x.inflow != 0 && std::abs(height - x.height) > 1e-3 * height) {
      const double sinks = (x.height - height) / (inflow - x.inflow);
      if (sinks > 0) x.aim = static_cast<float>(std::clamp(1 + surplus * sinks / height, 0.25, 4.));
    }
    x.height = static_cast<float>(height);
    x.inflow = static_cast<float>(inflow);
    x.need = static_cast<float>(inflow - surplus);
    const bool starves = above < 0 && height < 1e-3 * (grid.topOf(upper) - TOP);  // there is nothing left to come
    x.letGo = starves || x.share == (above < 0 ? 0 : 1);
  }
}

bool UpperHalves::atRest(const FlowPackage& package, const Flow& flow) const {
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
  for (const int n : held) worst = std::max(worst, halves[n].spring * std::abs(flow.HNEW[n] - grid.topOf(n)));
  return worst <= 1e-3 * largest;
}

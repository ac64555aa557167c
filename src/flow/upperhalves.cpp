#include "flow/upperhalves.h"

#include <algorithm>
#include <cmath>

#include "flow/flowpackage.h"

namespace {

constexpr double STIFFNESS = 100;  // of a spring, in relation to all that the cell exchanges with others

// Calls work(cell, the one above it, its top) for all cells that can have a water table and others above them.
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
  const bool first = halves.empty();
  if (first) halves.resize(static_cast<std::size_t>(package.grid.nodes()));
  forCells(package, [&](int n, int upper, double TOP) {
    Half& x = halves[n];
    x.above = flow.HNEW[n] - TOP;
    const float rule = x.above < 0 ? 0 : 1;
    if (x.spring == 0 && flow.KOUTER <= 1) x.share = rule, x.crossed = false;
    if (x.spring == 0 && x.share == rule) return;

    const double height = flow.HNEW[upper] - TOP;
    const bool canHold = !first && flow.IBOUND[n] > 0 && flow.CONDVERT[upper] > 0 && flow.IBOUND[upper] != 0 && height > 0;
    if (!canHold || !x.crossed) {
      x = {.above = x.above, .share = rule, .crossed = true};
    } else if (x.spring == 0) {
      x.share = 1, x.spring = 1, x.wanted = INFINITY;
    } else {
      x.wanted = x.need > 0 ? height / x.need * package.grid.areaOf(n) : INFINITY;
    }
  });
}

double UpperHalves::share(int cell, double before, double half) {
  Half& x = halves[cell];
  return x.share = static_cast<float>(std::clamp((x.wanted - before) / half, 0., 1.));
}

void UpperHalves::addSprings(const FlowPackage& package, Flow& flow) {
  const int row = package.grid.NCOL;
  forCells(package, [&](int n, int upper, double TOP) {
    Half& x = halves[n];
    if (x.spring == 0) return;
    const double others = flow.CONDVERT[n] + flow.CONDROW[n] + flow.CONDROW[n - 1] + flow.CONDCOL[n] +
                          flow.CONDCOL[n - row] - flow.HCOEF[n];
    x.spring = static_cast<float>(STIFFNESS * std::max(others, 1e-3 * flow.CONDVERT[upper]));
    flow.HCOEF[n] -= x.spring;
    flow.RIGHTSIDE[n] -= x.spring * TOP;
  });
}

bool UpperHalves::atRest(const FlowPackage& package, const Flow& flow) {
  double largest = 0, worst = 0;
  forCells(package, [&](int n, int upper, double TOP) {
    Half& x = halves[n];
    const double C = flow.CONDVERT[upper], height = flow.HNEW[upper] - TOP, above = flow.HNEW[n] - TOP;
    if (C == 0) return;
    if (height <= 0) {  // the cell above goes dry now
      if (package.LAYFLOWTYPE(package.grid.layerOf(upper))) worst = std::max(worst, C * -height);
      return;
    }
    largest = std::max(largest, C * (height - std::max(above, 0.)));
    if (x.spring == 0) {
      if (above < 0) worst = std::max(worst, C * std::abs(above - x.above));
      return;
    }
    const double surplus = x.spring * above;
    worst = std::max(worst, std::abs(surplus));
    x.need = static_cast<float>(C * height - surplus);
    if (above < 0 ? x.share == 0 : x.share == 1) x.spring = 0;
    if (above < 0 && height < 1e-3 * (package.grid.topOf(upper) - TOP)) x.spring = 0, x.share = 0;
  });
  return worst <= 1e-3 * largest;
}

#include "transport/weighted/pools.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

#include "transport/weighted/joined.h"

namespace {

struct Link {
  int cell, next;
};

// Links between cells, by the level at which a block holds both of them.
template <class AreLinked>
std::vector<std::vector<Link>> findLinks(const Subgrid& s, AreLinked areLinked) {
  std::vector<std::vector<Link>> links;
  for (int n = 0; n < s.nodes(); ++n) {
    const Place p = s.own(n);
    for (Axis axis : AXES) {
      if (!areLinked(n, axis)) continue;
      const int before = axis == COLUMN ? p.column : axis == ROW ? p.row : p.layer;  // so many come before the next one
      const auto level = static_cast<std::size_t>(std::countr_zero(static_cast<unsigned>(before)));
      if (links.size() <= level) links.resize(level + 1);
      links[level].push_back({n, n + s.step(highSide(axis))});
    }
  }
  return links;
}

}  // namespace

Pools::Pools(const Subgrid& subgrid) { passed.fill(subgrid.cells<double>()); }

void Pools::connect(const Subgrid& subgrid, const Water& water, const Cells<double>& CELVOL, double stay) {
  within.clear(), counts.clear();
  std::vector<int> poolOf(static_cast<std::size_t>(subgrid.nodes()));  // of each cell, at the level before
  std::iota(poolOf.begin(), poolOf.end(), 0);
  for (const std::vector<Link>& links : findLinks(subgrid, [&](int n, Axis axis) {
         const Side side = highSide(axis);
         if (water.exchange(subgrid, n, side, 0) == 0) return false;
         const double before = std::abs(std::exchange(passed[axis][n], passed[axis][n] + stay * water.flows[n][axis].high));
         return water.exchange(subgrid, n, side, 0.2) > 0 || before > std::max(CELVOL[n], CELVOL[n + subgrid.step(side)]);
       })) {
    Joined pools(counts.empty() ? subgrid.nodes() : counts.back());
    for (const Link& link : links) pools.join(poolOf[link.cell], poolOf[link.next]);
    auto [number, count] = pools.numbers();
    for (int& pool : poolOf) pool = number[pool];
    within.push_back(std::move(number));
    counts.push_back(count);
  }
}

#include "transport/weighted/pools.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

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
  std::vector<int> joins = poolOf;  // the first of the pools that a pool is joined with, by way of others
  const auto firstOf = [&](int pool) {
    while (joins[pool] != pool) pool = joins[pool] = joins[joins[pool]];
    return pool;
  };
  for (const std::vector<Link>& links : findLinks(subgrid, [&](int n, Axis axis) {
         const Side side = highSide(axis);
         if (water.exchange(subgrid, n, side, 0) == 0) return false;
         const double before = std::abs(std::exchange(passed[axis][n], passed[axis][n] + stay * water.flows[n][axis].high));
         return water.exchange(subgrid, n, side, 0.2) > 0 || before > std::max(CELVOL[n], CELVOL[n + subgrid.step(side)]);
       })) {
    for (const Link& link : links) {
      const int a = firstOf(poolOf[link.cell]), b = firstOf(poolOf[link.next]);
      joins[std::max(a, b)] = std::min(a, b);
    }
    std::vector<int> number(joins.size());
    int count = 0;
    for (int pool = 0; pool < static_cast<int>(joins.size()); ++pool)
      number[pool] = firstOf(pool) == pool ? count++ : number[firstOf(pool)];
    for (int& pool : poolOf) pool = number[pool];
    joins.resize(static_cast<std::size_t>(count));
    std::iota(joins.begin(), joins.end(), 0);
    within.push_back(std::move(number));
    counts.push_back(count);
  }
}

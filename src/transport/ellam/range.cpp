#include "transport/ellam/range.h"

#include <cmath>

void keepWithin(const Range& range, const Subgrid& s, const Water& water, const Around& around, const NodeValues& room,
                const std::vector<double>& thickened, NodeValues& C) {
  constexpr int farthest = 3;  // rings of cells
  const double little = 1e-8 * std::max(std::abs(range.least), std::abs(range.most));
  std::vector<int> ring, next, asked(thickened.size(), -1);  // asked: for which cell, the last time
  for (int n = 0; n < s.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double below = range.least * thickened[n] - C[n], above = C[n] - range.most * thickened[n];
    if (std::max(below, above) <= little) continue;

    const double sign = below > above ? 1 : -1;  // of what it gets
    const auto spare = [&](int m) {
      return room[m] * std::max(0.0, sign > 0 ? C[m] - range.least * thickened[m] : range.most * thickened[m] - C[m]);
    };
    double lacks = room[n] * std::max(below, above);
    asked[n] = n;
    ring = {n};
    for (int distance = 1; distance <= farthest && lacks > 0 && !ring.empty(); ++distance) {
      next.clear();
      double all = 0;
      for (int from : ring)
        around.forEach(s, from, [&](int, int m) {
          if (asked[m] == n || water.IBOUND[m] == 0) return;
          asked[m] = n;
          next.push_back(m);
          all += spare(m);
        });
      const double part = all > lacks ? lacks / all : 1;
      for (int m : next) C[m] -= sign * part * spare(m) / room[m];
      C[n] += sign * part * all / room[n];
      lacks -= part * all;
      std::swap(ring, next);
    }
  }
}

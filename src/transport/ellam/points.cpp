#include "transport/ellam/points.h"

Points::Points(const Subgrid& s, const TransportOptions& options, const Water& water, const Solute& solute, double TIMV,
               const Around& around)
    : around(around), water(water), counts{options.NSC, options.NSR, options.NSL} {
  if (!options.refines) return;
  refined.resize(static_cast<std::size_t>(s.nodes()));
  for (int n = 0; n < s.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    double change = 0;  // between two faces, the largest
    for (const Through& q : water.flows[n]) change = std::max(change, std::abs(q.high - q.low));
    // The more it changes, the closer they are.
    const double cells = change * TIMV / (water.poreVolume(n, s) * solute.RF[n]);
    if (cells < 0.1) continue;
    const char level = cells < 1 ? 2 : 4;
    // Water from the cells around comes here, too.
    const Place p = s.own(n);
    for (int place = 0; place < around.size(); ++place) {
      const auto& [d, step] = around[place];
      const int column = p.column + d[COLUMN], row = p.row + d[ROW], layer = p.layer + d[LAYER];
      if (column >= 1 && column <= s.NSCOL && row >= 1 && row <= s.NSROW && layer >= 1 && layer <= s.NSLAY)
        refined[n + step] = std::max(refined[n + step], level);
    }
  }
}

// Into equal pieces. Where water flows apart within one, this one is divided there.
void Points::divide(int cell, Axis axis) {
  const int more = refined.empty() || !refined[cell] || !around.spans(axis) ? 1 : around.size() == 27 && axis == LAYER ? 2 : refined[cell];
  const int count = counts[axis] * more;
  const Through& q = water.flows[cell][axis];
  const double length = 1.0 / count, apart = q.low < 0 && q.high > 0 ? q.low / (q.low - q.high) : -1;
  pieces[axis].clear();
  for (int n = 0; n < count; ++n) {
    const double begin = n * length, end = begin + length;
    if (begin < apart && apart < end) {
      pieces[axis].push_back({(begin + apart) / 2, apart - begin});
      pieces[axis].push_back({(apart + end) / 2, end - apart});
    } else {
      pieces[axis].push_back({begin + length / 2, length});
    }
  }
}

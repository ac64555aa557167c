#include "transport/weighted/late.h"

#include <algorithm>
#include <cmath>
#include <utility>

LateWater::LateWater(const Subgrid& subgrid) : trickles(subgrid.cells<std::uint8_t>()) {
  onward = subgrid.cells<std::optional<Side>>();
  late.fill(subgrid.cells<double>());
  limit = flows = late;
  for (Axis axis : AXES) step[axis] = subgrid.step(highSide(axis));
}

void LateWater::connect(const Subgrid& subgrid, const Water& water, const Cells<double>& CELVOL, const Cells<int>& NPCELL0,
                        const Cells<char>& keepsVolume, const Time& time) {
  trickles.fill(0);
  onward.fill({});
  Cells<double> strongest = subgrid.cells<double>();
  for (Axis axis : AXES)
    for (int n = 0; n < subgrid.nodes(); ++n) {
      const int next = n + step[axis];
      const double before = std::exchange(limit[axis][n], 0);
      flows[axis][n] = 0;
      if (!subgrid.has(n, highSide(axis)) || water.IBOUND[n] == 0 || water.IBOUND[next] == 0) {
        late[axis][n] = 0;
        continue;
      }
      const double Q = flows[axis][n] = water.flows[n][axis].high;
      const double passes = std::max(water.passing(n), water.passing(next)) / std::min(CELVOL[n], CELVOL[next]);  // 1/time
      const double most = std::abs(Q) * std::min(0.5 / passes, double{time.TOTIM});
      if (!keepsVolume[n] && !keepsVolume[next])
        limit[axis][n] = Q == 0 ? before : most + std::max(before - most, 0.0) * std::exp(-time.DELT * passes);
      if (Q == 0) continue;
      const int from = Q > 0 ? n : next;
      const Side side = Q > 0 ? highSide(axis) : lowSide(axis);
      if (std::abs(Q) > strongest[from]) strongest[from] = std::abs(Q), onward[from] = side;
      const double one = CELVOL[from] / std::max(NPCELL0[from], 1), room = CELVOL[Q > 0 ? next : n] / 2;
      const bool isSideWay = std::abs(Q) < water.passing(from) / 4;  // particles have another one out of their cell
      if (most < 0.1 * one || (one > room && isSideWay && NPCELL0[from] > 1))
        trickles[from] |= static_cast<std::uint8_t>(1 << static_cast<int>(side));
    }
}

#include "transport/ellam/field.h"

#include <cmath>

namespace {

// How concentrations rise from a node to the next one, and how much of that lies in its own cell.
struct Rise {
  double toNode = 0, toFace = 0;
  bool known = false;  // false toward a cell without water, and where the subgrid ends
};

double through(const Rise& before, const Rise& behind) {
  const double mean = before.toFace + behind.toFace;
  if (!before.known || !behind.known) return mean;
  if (before.toNode * behind.toNode <= 0) return 0;
  return std::copysign(std::min({std::abs(mean), 2 * std::abs(before.toNode), 2 * std::abs(behind.toNode)}), mean);
}

}  // namespace

void Field::findRises(const Subgrid& s, const Water& water) {
  const auto width = [&](int n, Axis axis) {
    return double{axis == LAYER ? water.THCK[n] : axis == ROW ? s.DELC[n / s.NSCOL % s.NSROW + 1] : s.DELR[n % s.NSCOL + 1]};
  };
  const auto toward = [&](int n, Side side) {
    const int next = n + s.step(side);
    if (!s.has(n, side) || water.IBOUND[next] == 0) return Rise{};
    const double rise = isHigh(side) ? C[next] - C[n] : C[n] - C[next], own = width(n, axisOf(side));
    return Rise{rise, rise * own / (own + width(next, axisOf(side))), true};
  };
  // Where water comes into the subgrid concentrations go on changing toward the boundary as they do behind the node.
  const auto comesIn = [&](int n, Side side) { return s.opensTo(side) && !s.has(n, side) && water.inflow(n, side) > 0; };
  for (Axis axis : AXES)
    for (int n = 0; n < s.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      const Side low = lowSide(axis), high = highSide(axis);
      const Rise before = toward(n, comesIn(n, low) ? high : low), behind = toward(n, comesIn(n, high) ? low : high);
      rises[axis][n] = through(before, behind);
    }
}

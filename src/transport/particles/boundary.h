#pragma once
#include <array>
#include <optional>

#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Where water enters across the boundary of the subgrid it brings particles: one for each that it has driven out of its
// cell.
struct Newcomer {
  Side side;                  // where it enters the cell
  std::optional<Axis> along;  // it has come as far along this axis as the other one has in its new cell; none: it
                              // begins in its place of the pattern
};

// The cell `from` was left by a particle that has `moved` so many columns, rows and layers. Nothing when water from
// other cells brings particles enough.
inline std::optional<Newcomer> newcomer(int from, const std::array<int, 3>& moved, const Subgrid& subgrid,
                                        const Water& water) {
  std::array<double, 3> inflow{};  // through the outer side of the cell, when it has one
  std::array<Side, 3> entrance{};
  std::array<bool, 3> inward{};  // the particle went away from there
  for (Side side : SIDES) {
    if (subgrid.has(from, side)) continue;
    const Axis axis = axisOf(side);
    inward[axis] |= isHigh(side) ? moved[axis] < 0 : moved[axis] > 0;
    const double Q = subgrid.opensTo(side) ? water.inflow(from, side) : 0;
    if (Q > inflow[axis]) inflow[axis] = Q, entrance[axis] = side;
  }
  const auto enters = [&](Axis axis, bool pushes) {
    return Newcomer{entrance[axis], pushes ? std::optional(axis) : std::nullopt};
  };

  // In a corner there is no neighbour whose particles would take the place of those that leave sideways.
  const bool columns = inflow[COLUMN] > 0, rows = inflow[ROW] > 0;
  if (inward[COLUMN] && inward[ROW] && (columns || rows))
    return enters(inflow[COLUMN] > inflow[ROW] ? COLUMN : ROW, true);
  if (inward[COLUMN] && (columns || rows)) return enters(rows ? ROW : COLUMN, !rows);
  if (inward[ROW] && (columns || rows)) return enters(columns ? COLUMN : ROW, !columns);

  if (inflow[LAYER] <= 0) return {};
  if (inward[LAYER]) return enters(LAYER, true);
  if (moved[COLUMN] != 0 || moved[ROW] != 0) return enters(LAYER, false);
  return {};
}

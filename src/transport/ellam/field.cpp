#include "transport/ellam/field.h"

namespace {

// Two cells meet at a face: the part of their common width that is the first one's.
double shareOf(double width, double other) { return width == 0 || other == 0 ? 0.5 : width / (width + other); }

}  // namespace

Field::Field(const Subgrid& subgrid, const Water& water, const Around& around)
    : subgrid(subgrid), water(water), around(around) {
  for (int point = 0; point < around.size(); ++point) {
    part.push_back(1);
    for (Axis axis : AXES)
      if (around.spans(axis)) part.back() *= around[point].d[axis] == 0 ? 0.5 : 0.25;
  }
}

double Field::width(int cell, Axis axis) const {
  const Place p = subgrid.own(cell);
  return axis == COLUMN ? subgrid.DELR[p.column] : subgrid.DELC[p.row];
}

std::span<const Field::Weight> Field::weights(int cell) {
  found.clear();
  for (int point = 0; point < around.size(); ++point) extend(cell, point, around[point].d, 1);
  shifts.assign(part.size(), 0);
  shifts[around.middle()] = 1;
  for (const Weight& f : found) shifts[f.node] -= part[f.point] * f.w;
  return found;
}

// A point on the boundary is as far beyond the node as the opposite one is before it.
void Field::extend(int cell, int point, std::array<int, 3> d, double factor) {
  for (Axis axis : AXES) {
    const int was = d[axis];
    if (was == 0 || !comesIn(cell, was > 0 ? highSide(axis) : lowSide(axis))) continue;
    d[axis] = 0;
    extend(cell, point, d, 2 * factor);
    d[axis] = -was;
    return extend(cell, point, d, -factor);
  }
  interpolate(cell, point, d, factor);
}

void Field::interpolate(int cell, int point, const std::array<int, 3>& d, double factor) {
  // The weight of the next node along an axis. It is 0 where the subgrid ends.
  const auto ofNext = [&](Axis axis) {
    const Side side = d[axis] > 0 ? highSide(axis) : lowSide(axis);
    if (d[axis] == 0 || !subgrid.has(cell, side)) return 0.0;
    return shareOf(width(cell, axis), width(cell + subgrid.step(side), axis));
  };
  const double x = ofNext(COLUMN), y = ofNext(ROW);
  const Side layer = d[LAYER] > 0 ? Side::Lower : Side::Upper;
  const bool between = d[LAYER] != 0 && subgrid.has(cell, layer);  // two layers
  const std::size_t first = found.size();
  double sum = 0;
  const auto add = [&](const std::array<int, 3>& to, double w) {
    const int place = around.at(to);
    if (w == 0 || water.IBOUND[cell + around[place].step] == 0) return;
    found.push_back({point, place, w});
    sum += w;
  };
  for (int j = 0; j <= std::abs(d[COLUMN]); ++j)
    for (int i = 0; i <= std::abs(d[ROW]); ++i) {
      const double w = (j ? x : 1 - x) * (i ? y : 1 - y);
      if (w == 0) continue;
      const std::array<int, 3> to{j * d[COLUMN], i * d[ROW], 0};
      const int column = cell + around[around.at(to)].step;
      // Thickness differs from column to column.
      const double z = between ? shareOf(water.THCK[column], water.THCK[column + subgrid.step(layer)]) : 0;
      add(to, w * (1 - z));
      if (between) add({to[COLUMN], to[ROW], d[LAYER]}, w * z);
    }
  for (std::size_t i = first; i < found.size(); ++i) found[i].w *= factor / sum;
}

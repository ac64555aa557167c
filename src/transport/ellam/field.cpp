#include "transport/ellam/field.h"

namespace {

// A lattice point stands for the part of the cell around it: along each axis for half of it in the middle, for a quarter at
// a face.
double partOf(int point, const Around& around) {
  double part = 1;
  for (Axis axis : AXES)
    if (around.spans(axis)) part *= around[point].d[axis] == 0 ? 0.5 : 0.25;
  return part;
}

}  // namespace

double Field::width(int cell, Axis axis) const {
  const Place p = subgrid.own(cell);
  return axis == COLUMN ? subgrid.DELR[p.column] : subgrid.DELC[p.row];
}

std::span<const Field::Weight> Field::weights(int cell) {
  std::array<double, 4> ofNext{};  // the weight of the next node at a lateral face; 0 where the subgrid ends
  for (Side side : {Side::Left, Side::Right, Side::Back, Side::Front})
    if (subgrid.has(cell, side))
      ofNext[static_cast<int>(side)] =
          shareOf(width(cell, axisOf(side)), width(cell + subgrid.step(side), axisOf(side)));

  found.clear();
  for (int point = 0; point < around.size(); ++point) {
    const std::array<int, 3>& d = around[point].d;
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
        const double x = d[COLUMN] == 0 ? 0 : ofNext[d[COLUMN] > 0], y = d[ROW] == 0 ? 0 : ofNext[2 + (d[ROW] > 0)];
        const double w = (j ? x : 1 - x) * (i ? y : 1 - y);
        if (w == 0) continue;
        const std::array<int, 3> to{j * d[COLUMN], i * d[ROW], 0};
        const int column = cell + around[around.at(to)].step;
        // Thickness differs from column to column.
        const double z = between ? shareOf(water.THCK[column], water.THCK[column + subgrid.step(layer)]) : 0;
        add(to, w * (1 - z));
        if (between) add({to[COLUMN], to[ROW], d[LAYER]}, w * z);
      }
    for (std::size_t i = first; i < found.size(); ++i) found[i].w /= sum;
  }
  keepMean();
  return found;
}

// All points together have the concentration of the node: so a cell holds what that says, however wide those around it are.
void Field::keepMean() {
  mean.assign(static_cast<std::size_t>(around.size()), 0);
  for (const Weight& f : found) mean[f.node] += partOf(f.point, around) * f.w;
  mean[around.middle()] -= 1;
  for (int point = 0; point < around.size(); ++point)
    for (int node = 0; node < around.size(); ++node)
      if (mean[node] != 0) found.push_back({point, node, -mean[node]});
}

void ELLNODEMASS(const Subgrid& subgrid, const Water& water, const Solute& solute, const Around& around,
                 NodeMatrix& ELLCOEF) {
  ELLCOEF.clear();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) {
      ELLCOEF[around.middle()][n] = 1;
      continue;
    }
    ELLCOEF[around.middle()][n] = water.poreVolume(n, subgrid) * solute.RF[n];
  }
}

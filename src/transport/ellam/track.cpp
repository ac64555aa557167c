#include "transport/ellam/track.h"

namespace {

std::uint8_t bit(Side side) { return static_cast<std::uint8_t>(1 << static_cast<int>(side)); }

}  // namespace

Ways::Ways(const Subgrid& subgrid, const Water& water, const Sources& sources, const Solute& solute, Units& units)
    : subgrid(subgrid), water(water), units(units), cells(static_cast<std::size_t>(subgrid.nodes())) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    Cell& cell = cells[n];
    cell.S = 1 / (water.poreVolume(n, subgrid) * solute.RF[n]);
    for (Side side : SIDES)
      if (subgrid.has(n, side) && water.IBOUND[n + subgrid.step(side)] != 0) cell.leads |= bit(side);
  }
  for (const Water::BoundaryFace& face : water.boundary)
    if (face.flow < 0) cells[face.cell].leaves |= bit(face.side);
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (sources.SNKFLO[n] < 0 && water.IBOUND[n] != 0) addSink(n, -sources.SNKFLO[n]);
}

void Ways::addSink(int n, double Q) {
  Cell& cell = cells[n];
  // What leaves through a face that leads nowhere isn't taken from the whole cell.
  for (Side side : SIDES)
    if (!has(cell.leads | cell.leaves, side)) Q += std::min(0.0, water.inflow(n, side));
  cell.taken = std::max(0.0, Q) * cell.S;
  cell.sink = sink(static_cast<int>(sinkCells.size()));
  sinkCells.push_back(n);
}

namespace {

// A point has come to a closed face. Some of the water behind it is still on the way there.
void hold(double& at, double& size) {
  const double begin = std::clamp(at - size / 2, 0.0, 1.0), end = std::clamp(at + size / 2, 0.0, 1.0);
  at = (begin + end) / 2;
  size = end - begin;
}

}  // namespace

Ways::Still Ways::still(int cell, double T) const {
  Still still{};
  for (Axis axis : AXES) {
    const auto& [low, high] = water.flows[cell][axis];
    const double A = (high - low) * cells[cell].S, grown = T * Motion::growth(A * T);
    still.shift[axis] = low * cells[cell].S * grown;
    still.stretch[axis] = 1 + A * grown;
  }
  return still;
}

void Ways::ELLMOVE(TrackedPoint& point, double T, Shares& shares) const {
  for (int crossed = 0; crossed < 1'000'000; ++crossed) {
    if (point.left) {
      point.beyond += point.speed * T;
      return;
    }
    const Cell& cell = cells[point.cell];
    const auto& flows = water.flows[point.cell];
    std::array<Motion, 3> motion;
    double first = Motion::NEVER;
    Side ahead{};
    const auto toward = [&](Axis axis) { return motion[axis].v > 0 ? highSide(axis) : lowSide(axis); };
    for (Axis axis : AXES) {
      motion[axis] = PTWT1TEXIT(flows[axis].low, flows[axis].high, point.at[axis], cell.S, 0, T);
      if (motion[axis].T >= first || !has(cell.leads | cell.leaves, toward(axis))) continue;
      first = motion[axis].T;
      ahead = toward(axis);
    }
    const double t = std::min(T, first);
    for (Axis axis : AXES) {
      if (motion[axis].v == 0) continue;
      const double grown = t * Motion::growth(motion[axis].A * t);
      point.at[axis] += motion[axis].v * grown;
      point.size[axis] *= 1 + motion[axis].A * grown;
      if (point.at[axis] >= 0 && point.at[axis] <= 1) continue;
      if (has(cell.leads | cell.leaves, toward(axis))) point.at[axis] = std::clamp(point.at[axis], 0.0, 1.0);
      else hold(point.at[axis], point.size[axis]);
    }
    point.since += t;
    if (!(first <= T)) return;

    T -= t;
    if (cell.taken > 0) shares.takeOnTheWay(cell.sink, -std::expm1(-cell.taken * point.since));
    point.since = 0;
    cross(ahead, point);
  }
  // Where conductivity depends on the direction, water can flow in a circle.
  const Place p = subgrid.place(point.cell);
  units.write(units.IOUTQSL, "(/,' *** ERROR *** WATER DOES NOT COME TO THE END OF ITS MOVE: LAYER',I4,' ROW',I5,"
                             "' COLUMN',I5)"_f, p.layer, p.row, p.column);
  USTOP();
}

void Ways::cross(Side side, TrackedPoint& point) const {
  const Axis axis = axisOf(side);
  const double S = cells[point.cell].S;
  if (has(cells[point.cell].leads, side)) {
    point.cell += subgrid.step(side);
    point.at[axis] = isHigh(side) ? 0 : 1;
    point.size[axis] *= cells[point.cell].S / S;
  } else {
    point.left = true;
    point.side = side;
    point.speed = std::abs(water.inflow(point.cell, side)) * S;
    point.at[axis] = isHigh(side) ? 1 : 0;
  }
}

void Ways::evaltf(const TrackedPoint& point, Shares& shares) const {
  const Cell& cell = cells[point.cell];
  // The parts along each axis: in this cell, before it and behind it.
  struct Part {
    int step;
    double size;
  };
  std::array<std::array<Part, 3>, 3> parts;
  std::array<int, 3> count{};
  double stays = 1;  // in the subgrid
  for (Axis axis : AXES) {
    const double reach = point.size[axis] / 2;
    double here = 1, out = 0;
    for (Side side : {lowSide(axis), highSide(axis)}) {
      const double d = isHigh(side) ? 1 - point.at[axis] : point.at[axis];
      if (d >= reach || !has(cell.leads | cell.leaves, side)) continue;
      const double over = (1 - d / reach) / 2;
      here -= over;
      if (has(cell.leads, side)) parts[axis][count[axis]++] = {subgrid.step(side), over};
      else out += over;
    }
    if (point.left && axisOf(point.side) == axis) {
      here = point.beyond < reach ? (1 - point.beyond / reach) / 2 : 0;
      out = 1 - here;
      count[axis] = 0;
    }
    parts[axis][count[axis]++] = {0, here};
    stays *= 1 - out;
  }

  shares.arrive();
  if (stays < 1) shares.add(beyond(), 1 - stays);
  struct Landing {
    int node;
    double part;
  };
  std::array<Landing, 27> nodes;
  int found = 0;
  double sum = 0;
  for (int k = 0; k < count[LAYER]; ++k)
    for (int i = 0; i < count[ROW]; ++i)
      for (int j = 0; j < count[COLUMN]; ++j) {
        const Part &x = parts[COLUMN][j], &y = parts[ROW][i], &z = parts[LAYER][k];
        const int node = point.cell + x.step + y.step + z.step;
        const double part = x.size * y.size * z.size;
        if (part == 0 || water.IBOUND[node] == 0) continue;
        nodes[found++] = {node, part};
        sum += part;
      }
  for (int i = 0; i < found; ++i) shares.add(nodes[i].node, nodes[i].part * stays / sum);
}

#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "transport/state/moves.h"
#include "transport/state/options.h"
#include "transport/state/particles.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// How a particle moves along one axis of its cell. The rate is linear between two faces, so it can grow or fade on the
// way. A position is 0 at the face toward lower numbers and 1 at the other one.
struct Motion {
  static constexpr double NEVER = std::numeric_limits<double>::infinity();

  double v = 0;      // rate at the particle, cells/time
  double T = NEVER;  // time until it comes to the face ahead
  double A = 0;      // how much the rate changes along the cell, 1/time; 0 for a uniform one

  double distance(double t) const { return v * t * growth(A * t); }

  // The mean of e to the power of what lies between 0 and x: expm1(x)/x. Most rates hardly change along a cell; then a series is as
  // exact, and faster.
  static double growth(double x) {
    if (std::abs(x) > 0.05) return std::expm1(x) / x;
    const double x2 = x * x;
    return 1 + x / 2 + x2 * ((1 / 6. + x * (1 / 24.)) + x2 * ((1 / 120. + x * (1 / 720.)) + x2 * (1 / 5040. + x * (1 / 40320.))));
  }
};

// V1 and V2 are the flows through the two faces, X is the position, S turns a flow into a rate. Rates below THR count
// as uniform. Whoever doesn't go on after the time `left` needs no T beyond it, which takes long to find.
inline Motion PTWT1TEXIT(double V1, double V2, double X, double S, double THR, double left = Motion::NEVER) {
  constexpr double nothing = 1e-20;
  const double dV = V2 - V1, v = (V1 + X * dV) * S;
  if (v == 0 || (std::abs(dV) < nothing && std::abs(V1) < nothing)) return {};
  const double end = (v > 0 ? V2 : V1) * S, way = v > 0 ? 1 - X : X, speed = std::abs(v);
  if (end * v <= 0) return {v, Motion::NEVER, dV * S};  // the water stands still before that face
  const bool uniform = std::abs(dV) < nothing || speed < THR || std::abs(end - v) < 1e-4 * speed;
  const double A = uniform ? 0 : dV * S;
  if (std::max(speed, std::abs(end)) * left < way) return {v, Motion::NEVER, A};
  return {v, uniform ? way / speed : std::log(end / v) / A, A};
}

// The way of particles through the water of a flow time step.
class Tracker {
 public:
  Tracker(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
          const Particles& particles)
      : subgrid(subgrid), water(water), S(particles.S), whole(particles.whole), bilinear(options.INTRPL == 2),
        THR(0.001 * moves.velocities.fastest()), soon(1e-4 * moves.TIMV) {}

  // Takes a particle on for a whole move if it stays in its cell. Else nothing changes: it may come to a face.
  bool stays(int cell, std::array<double, 3>& at) const {
    if (bilinear) return false;
    const Particles::WholeMove& m = whole[cell];
    const double x = m.shift[0] + m.stretch[0] * at[0], y = m.shift[1] + m.stretch[1] * at[1],
                 z = m.shift[2] + m.stretch[2] * at[2];
    const double low = m.margin, high = 1 - low;
    const bool inside = (x >= low) & (x <= high) & (y >= low) & (y <= high) & (z >= low) & (z <= high);
    if (inside) at = {x, y, z};
    return inside;
  }

  // Takes a particle on until it crosses a face of its cell, or until the time `left` is over. Returns the side that it
  // crossed; it is then in the cell over there, `close` to that face.
  std::optional<Side> advance(int cell, std::array<double, 3>& at, double& left) const {
    std::array<Motion, 3> motion;
    double first = Motion::NEVER;
    Side ahead{};
#pragma GCC unroll 3
    for (Axis axis : AXES) {
      motion[axis] = along(axis, cell, at, left + soon);
      if (motion[axis].T >= first) continue;
      first = motion[axis].T;
      ahead = motion[axis].v > 0 ? highSide(axis) : lowSide(axis);
    }
    const double t = std::min(left, first);
    left -= t;
#pragma GCC unroll 3
    for (Axis axis : AXES)
      if (motion[axis].v != 0) at[axis] = std::clamp(at[axis] + motion[axis].distance(t), closest, 1 - closest);
    // Only one face at a time: whoever cuts a corner would come to a cell that the water doesn't reach.
    if (first - t >= soon) return {};
    at[axisOf(ahead)] = isHigh(ahead) ? close : 1 - close;
    return ahead;
  }

 private:
  static constexpr double close = 1e-4;
  static constexpr double closest = 1e-12;  // far less than the shortest move, or slow particles would never come across

  Motion along(Axis axis, int cell, const std::array<double, 3>& at, double left) const {
    if (bilinear && axis != LAYER) return acrossRows(axis, cell, at);
    const Through& q = water.flows[cell][axis];
    return PTWT1TEXIT(q.low, q.high, at[axis], S[cell], THR, left);
  }

  // Bilinear interpolation: flows through the faces change toward the neighbour that the particle is closer to.
  Motion acrossRows(Axis axis, int cell, const std::array<double, 3>& at) const {
    Through q = water.flows[cell][axis];
    const Axis other = axis == COLUMN ? ROW : COLUMN;
    const Side toward = at[other] < 0.5 ? lowSide(other) : highSide(other);
    const int next = cell + subgrid.step(toward);
    if (at[other] != 0.5 && subgrid.has(cell, toward) && water.THCK[next] != 0) {
      const double w = 1 - std::abs(at[other] - 0.5);
      const Through& beside = water.flows[next][axis];
      if (goesOn(cell, next, lowSide(axis))) q.low = w * (q.low - beside.low) + beside.low;
      if (goesOn(cell, next, highSide(axis))) q.high = w * (q.high - beside.high) + beside.high;
    }
    const double v = (q.low + at[axis] * (q.high - q.low)) * S[cell];
    if (v == 0) return {};
    const double ahead = v > 0 ? q.high : q.low, way = v > 0 ? 1 - at[axis] : -at[axis];
    return {v, ahead * v > 0 ? way / v : Motion::NEVER};  // nothing crosses a face against the water
  }
  bool goesOn(int cell, int next, Side side) const {  // water on the other side of both faces, or the subgrid ends
    const int step = subgrid.step(side);
    return !subgrid.has(cell, side) || (water.THCK[cell + step] != 0 && water.THCK[next + step] != 0);
  }

  const Subgrid& subgrid;
  const Water& water;
  const Cells<double>& S;
  const std::vector<Particles::WholeMove>& whole;
  const bool bilinear;
  const double THR;
  const double soon;  // a face that is reached so soon after the end of a move is crossed in it
};

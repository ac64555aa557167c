#include "transport/ellam/levelling.h"

#include <algorithm>
#include <cmath>

Levelling::Levelling(const Subgrid& s) {
  const MGDIMS dims{s.NSCOL, s.NSROW, s.NSLAY};
  MGHIERCREATE(hierarchy, dims, MgSmoothing::IncompleteCholesky, MgCoarsening::All);
  hierarchy.cycle = {.sweeps = 1, .cycles = 1, .corrections = 1};
  gradients = MGPCG(dims, false);
  gradients.print = false;
  pressure = rises = b = MGVECTOR(dims);
}

void Levelling::plan(const Subgrid& s, const Water& water, double TIMV, const NodeValues& room, const NodeValues& surplus,
                     const NodeValues& more, Units& units) {
  MGMATRIX& A = hierarchy.finest().A;
  MGMATZERO(A);
  out.assign(static_cast<std::size_t>(s.nodes()), 0);
  for (const Water::BoundaryFace& face : water.boundary) out[face.cell] += std::max(-face.flow, 0.0) * TIMV;
  double rooms = 0;
  for (int n = 0; n < s.nodes(); ++n) {
    A.active[n] = water.IBOUND[n] != 0;
    // Where no water leaves the subgrid any pressure would do. A little that stays settles it.
    A.storage[n] = A.active[n] ? out[n] + 1e-10 * room[n] : 1;
    if (!A.active[n]) continue;
    rooms += room[n] * room[n];
    const auto link = [&](Side side) {
      if (!s.has(n, side) || water.IBOUND[n + s.step(side)] == 0) return Real{0};
      return static_cast<Real>(std::abs(water.inflow(n, side)) * TIMV + 0.01 * std::min(room[n], room[n + s.step(side)]));
    };
    A.toColumn[n] = link(Side::Right);
    A.toRow[n] = link(Side::Front);
    A.toLayer[n] = link(Side::Lower);
  }
  MGHIERBUILD(hierarchy, 0);
  gradients.tolerance = 1e-10 * std::sqrt(rooms);
  MGVECZERO(rises);
  solve(surplus, pressure, units);
  solve(more, rises, units);
  downhill.clear();
  for (int n = 0; n < s.nodes(); ++n)
    if (A.active[n]) downhill.push_back(n);
  order();
}

void Levelling::order() {
  std::ranges::sort(downhill, [&](int a, int b) { return pressure[a] > pressure[b]; });
}

void Levelling::toNextMove() {
  if (std::ranges::all_of(rises.values.all(), [](double p) { return p == 0; })) return;
  MGVECADD(pressure, rises);
  order();
}

void Levelling::solve(const NodeValues& surplus, MGVECTOR& x, Units& units) {
  std::copy_n(surplus.data(), surplus.size(), b.values.data());
  MGPCGSOLVE(
      x, b, gradients, [&](MGVECTOR& y, const MGVECTOR& p) { MGMATAPPLY(y, p, hierarchy.finest().A); },
      [&](MGVECTOR& z, const MGVECTOR& r) { MGCYCLEAPPLY(z, r, hierarchy); }, units);
}

void Levelling::moveOn(const Subgrid& s, std::vector<double> water, std::vector<double>& solute) const {
  const int N = s.nodes();
  const MGMATRIX& A = hierarchy.finest().A;
  for (int n : downhill) {
    const double C = water[n] > 0 ? solute[n] / water[n] : 0;
    const auto carry = [&](int to, double volume) {
      water[n] -= volume, water[to] += volume;
      solute[n] -= volume * C, solute[to] += volume * C;
    };
    carry(N, out[n] * pressure[n]);
    for (Side side : SIDES) {
      const int next = n + s.step(side);
      const Cells<Real>& links = axisOf(side) == COLUMN ? A.toColumn : axisOf(side) == ROW ? A.toRow : A.toLayer;
      const double volume = links[std::min(n, next)] * (pressure[n] - pressure[next]);
      if (volume > 0) carry(next, volume);
    }
  }
}

#include "transport/ellam/levelling.h"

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
}

void Levelling::solve(const NodeValues& surplus, MGVECTOR& x, Units& units) {
  std::copy_n(surplus.data(), surplus.size(), b.values.data());
  MGPCGSOLVE(
      x, b, gradients, [&](MGVECTOR& y, const MGVECTOR& p) { MGMATAPPLY(y, p, hierarchy.finest().A); },
      [&](MGVECTOR& z, const MGVECTOR& r) { MGCYCLEAPPLY(z, r, hierarchy); }, units);
}

std::vector<double> Levelling::concentrations(const Subgrid& s, const std::vector<double>& water, const std::vector<double>& solute) const {
  const MGMATRIX& A = hierarchy.finest().A;
  std::vector<double> C(static_cast<std::size_t>(s.nodes()));
  std::vector<char> known(C.size());
  std::vector<int> missed;
  for (int n = 0; n < s.nodes(); ++n)
    if (water[n] > 0) C[n] = solute[n] / water[n], known[n] = 1;
    else if (A.active[n]) missed.push_back(n);
  for (std::size_t before = 0; missed.size() != before;) {
    before = missed.size();
    std::erase_if(missed, [&](int n) {
      double volume = 0, mass = 0;
      for (Side side : SIDES) {
        const int next = n + s.step(side);
        if (!s.has(n, side) || !known[next]) continue;
        const Cells<Real>& links = axisOf(side) == COLUMN ? A.toColumn : axisOf(side) == ROW ? A.toRow : A.toLayer;
        const double comes = links[std::min(n, next)] * std::max(pressure[next] - pressure[n], 0.0);
        volume += comes, mass += comes * C[next];
      }
      if (volume > 0) C[n] = mass / volume, known[n] = 1;
      return volume > 0;
    });
  }
  return C;
}

void Levelling::moveOn(const Subgrid& s, const std::vector<double>& water, std::vector<double>& solute) const {
  const int N = s.nodes();
  const MGMATRIX& A = hierarchy.finest().A;
  const std::vector<double> C = concentrations(s, water, solute);
  const auto carry = [&](int from, int to, double volume) {
    const double mass = volume * C[volume > 0 || to == N ? from : to];
    solute[from] -= mass;
    solute[to] += mass;
  };
  const auto across = [&](int n, Side side, double link) {
    if (link > 0) carry(n, n + s.step(side), link * (pressure[n] - pressure[n + s.step(side)]));
  };
  for (int n = 0; n < N; ++n) {
    carry(n, N, out[n] * pressure[n]);
    across(n, Side::Right, A.toColumn[n]);
    across(n, Side::Front, A.toRow[n]);
    across(n, Side::Lower, A.toLayer[n]);
  }
}

#include "transport/ellam/levelling.h"

#include <algorithm>
#include <cmath>

namespace {

double dot(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  for (std::size_t n = 0; n < a.size(); ++n) sum += a[n] * b[n];
  return sum;
}

}  // namespace

// Calls visit(n, m, k) for every two cells that share a face with water on both sides.
template <class Visit>
void Levelling::Links::forEach(const Subgrid& subgrid, Visit visit) const {
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (next[axis][n] > 0) visit(n, n + step, next[axis][n]);
  }
}

// Subtracts from `rest` what flows out of each cell with these pressures.
void Levelling::Links::drain(const Subgrid& subgrid, const std::vector<double>& pressure, std::vector<double>& rest) const {
  for (std::size_t n = 0; n < rest.size(); ++n) rest[n] -= out[n] * pressure[n];
  forEach(subgrid, [&](int n, int m, double k) {
    const double flow = k * (pressure[n] - pressure[m]);
    rest[n] -= flow;
    rest[m] += flow;
  });
}

void Levelling::plan(const Subgrid& s, const Water& water, double TIMV, const NodeValues& room, std::vector<double> surplus,
                     std::vector<double> more) {
  links.out.assign(surplus.size(), 0);
  for (auto& next : links.next) next.assign(surplus.size(), 0);
  for (int n = 0; n < s.nodes(); ++n)
    for (Axis axis : AXES) {
      const Side side = highSide(axis);
      if (water.IBOUND[n] == 0 || !s.has(n, side) || water.IBOUND[n + s.step(side)] == 0) continue;
      links.next[axis][n] = std::abs(water.inflow(n, side)) * TIMV + 0.01 * std::min(room[n], room[n + s.step(side)]);
    }
  for (const Water::BoundaryFace& face : water.boundary)
    if (water.IBOUND[face.cell] != 0) links.out[face.cell] += std::max(-face.flow, 0.0) * TIMV;

  pressure.resize(surplus.size());
  rises.assign(surplus.size(), 0);
  solve(s, room, std::move(surplus), pressure);
  solve(s, room, std::move(more), rises);
}

// Conjugate gradients, until what is too much anywhere is as good as nothing of the room there.
void Levelling::solve(const Subgrid& s, const NodeValues& room, std::vector<double> rest, std::vector<double>& x) const {
  const std::size_t N = rest.size();
  std::vector<double> inverse = links.out, p(N), q(N), z(N);
  links.forEach(s, [&](int n, int m, double k) { inverse[n] += k, inverse[m] += k; });
  for (double& d : inverse) d = d > 0 ? 1 / d : 0;
  double last = 0, enough = 0;
  for (std::size_t n = 0; n < N; ++n) enough += 1e-18 * room[static_cast<int>(n)] * room[static_cast<int>(n)] * inverse[n];
  links.drain(s, x, rest);
  for (int i = 0; i < 5000; ++i) {
    for (std::size_t n = 0; n < N; ++n) z[n] = inverse[n] * rest[n];
    const double now = dot(z, rest);
    if (now <= enough) return;
    for (std::size_t n = 0; n < N; ++n) p[n] = z[n] + (i == 0 ? 0 : now / last) * p[n];
    std::fill(q.begin(), q.end(), 0.0);
    links.drain(s, p, q);
    const double bend = -dot(p, q);
    if (!(bend > 0)) return;
    for (std::size_t n = 0; n < N; ++n) x[n] += now / bend * p[n], rest[n] += now / bend * q[n];
    last = now;
  }
}

void Levelling::moveOn(const Subgrid& s, const std::vector<double>& water, std::vector<double>& solute) const {
  const int N = s.nodes();
  const std::vector<double> brought(solute.begin(), solute.begin() + N);
  const auto carry = [&](int from, int to, double volume) {
    const int source = volume > 0 || to == N ? from : to;
    if (volume == 0 || !(water[source] > 0)) return;
    const double mass = volume * brought[source] / water[source];
    solute[from] -= mass;
    solute[to] += mass;
  };
  for (int n = 0; n < N; ++n) carry(n, N, links.out[n] * pressure[n]);
  links.forEach(s, [&](int n, int m, double k) { carry(n, m, k * (pressure[n] - pressure[m])); });
}

void Levelling::toNextMove() {
  for (std::size_t n = 0; n < pressure.size(); ++n) pressure[n] += rises[n];
}

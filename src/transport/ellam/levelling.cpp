#include "transport/ellam/levelling.h"

#include <algorithm>
#include <cmath>

namespace {

// Cells that water can move on to, and out of the subgrid: the more easily, the more water passes there anyway.
struct Links {
  const Subgrid& subgrid;
  std::array<std::vector<double>, 3> next;
  std::vector<double> out;

  template <class Visit>
  void forEach(Visit visit) const {
    for (Axis axis : AXES) {
      const int step = subgrid.step(highSide(axis));
      for (int n = 0; n < subgrid.nodes(); ++n)
        if (next[axis][n] > 0) visit(n, n + step, next[axis][n]);
    }
  }
  void multiply(const std::vector<double>& x, std::vector<double>& product) const {
    for (std::size_t n = 0; n < x.size(); ++n) product[n] = out[n] * x[n];
    forEach([&](int n, int m, double k) {
      const double f = k * (x[n] - x[m]);
      product[n] += f, product[m] -= f;
    });
  }
};

double dot(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  for (std::size_t n = 0; n < a.size(); ++n) sum += a[n] * b[n];
  return sum;
}

// Conjugate gradients, until what is too much anywhere is as good as nothing of the room there.
std::vector<double> solve(const Links& links, std::vector<double> rest, const std::vector<double>& room) {
  const std::size_t N = rest.size();
  std::vector<double> x(N), inverse = links.out, p(N), q(N), z(N);
  links.forEach([&](int n, int m, double k) { inverse[n] += k, inverse[m] += k; });
  for (double& d : inverse) d = d > 0 ? 1 / d : 0;
  double last = 0, enough = 0;
  for (std::size_t n = 0; n < N; ++n) enough += 1e-18 * room[n] * room[n] * inverse[n];
  for (int i = 0; i < 5000; ++i) {
    for (std::size_t n = 0; n < N; ++n) z[n] = inverse[n] * rest[n];
    const double now = dot(z, rest);
    if (now <= enough) break;
    for (std::size_t n = 0; n < N; ++n) p[n] = z[n] + (i == 0 ? 0 : now / last) * p[n];
    links.multiply(p, q);
    const double bend = dot(p, q);
    if (!(bend > 0)) break;
    for (std::size_t n = 0; n < N; ++n) x[n] += now / bend * p[n], rest[n] -= now / bend * q[n];
    last = now;
  }
  return x;
}

}  // namespace

void Levelling::plan(const Subgrid& s, const Water& w, const Solute& solute, const Sources& sources, const Moves& moves,
                     const Ways& ways, const std::vector<double>& arrived) {
  const int N = s.nodes();
  const std::size_t size = static_cast<std::size_t>(N);
  const double TIMV = moves.TIMV;
  water.assign(arrived.begin(), arrived.begin() + N);
  evaporated.assign(size, 1);
  back.clear();
  std::vector<double> surplus(size);
  for (std::size_t i = 0; i < ways.sinks().size(); ++i) {
    const int n = ways.sinks()[i];
    const std::size_t sink = static_cast<std::size_t>(ways.sink(static_cast<int>(i)));
    const double left = -sources.SNKFLO[n] * TIMV - arrived[sink];
    if (left < 0) back.push_back({n, sink, -left / arrived[sink]}), water[n] -= left;
    else surplus[n] -= left;
  }

  std::vector<double> room(size);
  for (int n = 0; n < N; ++n)
    if (w.IBOUND[n] != 0) room[n] = w.poreVolume(n, s) * solute.RF[n];
  Links links{s, {}, std::vector<double>(size)};
  for (auto& next : links.next) next.resize(size);
  std::vector<double> net(size);  // evaporates, or comes from storage: it takes no solute along, or brings none
  for (int n = 0; n < N; ++n) {
    if (w.IBOUND[n] == 0) continue;
    net[n] = sources.SRCFLO[n] + sources.SNKFLO[n];
    for (Side side : SIDES) {
      if (!s.has(n, side) || w.IBOUND[n + s.step(side)] == 0) continue;
      const double Q = w.inflow(n, side);
      net[n] += Q;
      if (isHigh(side))
        links.next[axisOf(side)][n] = std::abs(Q) * TIMV + 0.01 * std::min(room[n], room[n + s.step(side)]);
    }
  }
  for (const Water::BoundaryFace& face : w.boundary) {
    if (w.IBOUND[face.cell] == 0) continue;
    net[face.cell] += face.flow;
    links.out[face.cell] += std::max(-face.flow, 0.0) * TIMV;
  }
  for (int n = 0; n < N; ++n) {
    if (w.IBOUND[n] == 0) {
      surplus[n] = 0;
      continue;
    }
    surplus[n] += water[n] - room[n] - TIMV * net[n];
    evaporated[n] += std::max(TIMV * net[n], 0.0) / room[n];
  }

  const std::vector<double> x = solve(links, surplus, room);
  out = links.out;
  for (int n = 0; n < N; ++n) out[n] *= x[n];
  across = links.next;
  for (Axis axis : AXES)
    for (int n = 0; n < N; ++n)
      if (across[axis][n] > 0) across[axis][n] *= x[n] - x[n + s.step(highSide(axis))];
}

void Levelling::moveOn(const Subgrid& s, std::vector<double>& arrived) const {
  const int N = s.nodes();
  for (const Back& b : back) {
    const double mass = b.part * arrived[b.sink];
    arrived[b.sink] -= mass, arrived[b.cell] += mass;
  }
  const std::vector<double> mass(arrived.begin(), arrived.begin() + N);
  const auto carry = [&](int from, int to, double volume) {
    const int source = volume > 0 ? from : to < N ? to : from;
    if (volume == 0 || !(water[source] > 0)) return;
    const double moved = volume * mass[source] / water[source];
    arrived[from] -= moved, arrived[to] += moved;
  };
  for (int n = 0; n < N; ++n) {
    carry(n, N, out[n]);
    for (Axis axis : AXES) carry(n, n + s.step(highSide(axis)), across[axis][n]);
  }
}

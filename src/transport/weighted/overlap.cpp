#include "transport/weighted/overlap.h"

#include <algorithm>
#include <cmath>
#include <vector>

Overlap::Overlap(const Subgrid& subgrid) : inverse(subgrid.cells<double>()) {
  roots.fill(inverse);
  pressure = left = z = way = push = surplus = passing = inverse;
  part = subgrid.cells<int>();
  for (Axis axis : AXES) step[axis] = subgrid.step(highSide(axis));
}

void Overlap::connect(const Subgrid& subgrid, const Water& water, const Cells<int>& ISRCFLAG) {
  for (int n = 0; n < subgrid.nodes(); ++n) part[n] = n;
  const auto first = [&](int n) {
    while (part[n] != n) n = part[n] = part[part[n]];
    return n;
  };
  inverse.fill(0);
  for (int n = 0; n < subgrid.nodes(); ++n)
    for (Axis axis : AXES) {
      const int to = n + (water.flows[n][axis].high > 0 ? step[axis] : 0);
      const double root = roots[axis][n] = ISRCFLAG[to] != 0 ? 0 : std::sqrt(water.exchange(subgrid, n, highSide(axis), 0.01));
      if (root <= 0) continue;
      inverse[n] += root, inverse[n + step[axis]] += root;
      const int a = first(n), b = first(n + step[axis]);
      part[std::max(a, b)] = std::min(a, b);
    }
  for (int n = 0; n < subgrid.nodes(); ++n) part[n] = first(n);
  // A little stays where it is: particles in a part of the grid that no water leaves may weigh too much together.
  for (double& sum : inverse.all()) sum = sum > 0 ? 1 / (1.000001 * sum) : 1;
}

inline double Overlap::fromBefore(const Cells<double>& x, int n) const {
  double sum = 0;
#pragma GCC unroll 3
  for (Axis axis : AXES) sum += roots[axis][n - step[axis]] * x[n - step[axis]];
  return sum;
}

inline double Overlap::fromBehind(const Cells<double>& x, int n) const {
  double sum = 0;
#pragma GCC unroll 3
  for (Axis axis : AXES) sum += roots[axis][n] * x[n + step[axis]];
  return sum;
}

// Conjugate gradients, preconditioned by a sweep forward and one backward.
void Overlap::findPressure(const Cells<double>& surplus, int rounds) {
  const int nodes = pressure.size();
  for (int n = 0; n < nodes; ++n)
    left[n] = surplus[n] - pressure[n] / inverse[n] + fromBefore(pressure, n) + fromBehind(pressure, n);
  double before = 0;
  for (int i = 0; i < rounds; ++i) {
    for (int n = 0; n < nodes; ++n) z[n] = (left[n] + fromBefore(z, n)) * inverse[n];
    double now = 0;
    for (int n = nodes; n-- > 0;) {
      z[n] += fromBehind(z, n) * inverse[n];
      now += left[n] * z[n];
    }
    if (!(now > 0)) return;
    if (i + 1 == rounds) {  // the last step is nearly as good without the best length
      for (int n = 0; n < nodes; ++n) pressure[n] += z[n];
      return;
    }
    const double keeps = i == 0 ? 0 : now / before;
    before = now;
    for (int n = 0; n < nodes; ++n) way[n] = z[n] + keeps * way[n];
    double along = 0;
    for (int n = 0; n < nodes; ++n) {
      push[n] = way[n] / inverse[n] - fromBefore(way, n) - fromBehind(way, n);
      along += way[n] * push[n];
    }
    const double length = now / along;
    for (int n = 0; n < nodes; ++n) pressure[n] += length * way[n], left[n] -= length * push[n];
  }
}

void Overlap::findSurplus(const Cells<double>& SUMWT, const Cells<double>& due) {
  std::vector<std::array<double, 2>> sums(static_cast<std::size_t>(pressure.size()));
  for (int n = 0; n < pressure.size(); ++n) sums[part[n]][0] += SUMWT[n], sums[part[n]][1] += due[n];
  for (int n = 0; n < pressure.size(); ++n) {
    const auto& [weight, all] = sums[part[n]];
    surplus[n] = all > 0 ? SUMWT[n] - weight / all * due[n] : 0;
  }
}

void Overlap::mix(const Cells<double>& due, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
                  const Cells<Real>& highest, const Cells<Real>& reached, Cells<Real>& CONC) {
  findSurplus(SUMWT, due);
  findPressure(surplus, rounds);
  const auto goes = [&](double W, int from, int to) { return reached[from] <= 1.2 * reached[to] || W * CONC[from] <= reached[to] * due[to]; };
  const auto mixCell = [&](int n) {
    double all = SUMWT[n], solute = SUMMASS[n], back = 0, backMass = 0, most = highest[n];
    const auto exchange = [&](double W, int with) {  // below 0 it goes there
      if (W > 0 && goes(W, with, n)) all += W, solute += W * CONC[with], most = std::max<double>(most, CONC[with]);
      if (W < 0 && !goes(-W, n, with)) back -= W, backMass -= W * CONC[with];
    };
#pragma GCC unroll 3
    for (Axis axis : AXES) {
      const int a = n - step[axis], b = n + step[axis];
      exchange(roots[axis][a] * (pressure[a] - pressure[n]), a);
      exchange(roots[axis][n] * (pressure[b] - pressure[n]), b);
    }
    if (all <= 0) return;
    double C = solute / all;
    if (back > 0) C = std::max(C, back < all ? std::min((solute - backMass) / (all - back), most) : most);
    CONC[n] = static_cast<Real>(C);
  };
  if (rounds > 1)  // water that passes through several cells
    for (int n = 0; n < CONC.size(); ++n) mixCell(n);
  for (int n = CONC.size(); n-- > 0;) mixCell(n);
}

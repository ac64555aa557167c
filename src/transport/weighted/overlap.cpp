#include "transport/weighted/overlap.h"

#include <algorithm>
#include <cmath>

Overlap::Overlap(const Subgrid& subgrid) : inverse(subgrid.cells<double>()) {
  roots.fill(inverse);
  pressure = surplus = left = z = way = push = inverse;
  for (Axis axis : AXES) step[axis] = subgrid.step(highSide(axis));
}

void Overlap::connect(const Subgrid& subgrid, const Water& water, const Cells<int>& ISRCFLAG) {
  inverse.fill(0);
  Joined joined(subgrid.nodes());
  for (int n = 0; n < subgrid.nodes(); ++n)
    for (Axis axis : AXES) {
      const int next = n + step[axis], to = water.flows[n][axis].high > 0 ? next : n;
      double& root = roots[axis][n];
      root = ISRCFLAG[to] != 0 ? 0 : std::sqrt(water.exchange(subgrid, n, highSide(axis), 0.003));
      if (root == 0) continue;
      inverse[n] += root, inverse[next] += root;
      joined.join(n, next);
    }
  parts = joined.numbers();
  sums.resize(static_cast<std::size_t>(parts.count));
  // A little stays where it is, for what rounding leaves.
  for (double& sum : inverse.all()) sum = sum > 0 ? 1 / (1.000001 * sum) : 1;
}

// Where all particles of a part weigh too much together, they do so alike.
void Overlap::findSurplus(const Cells<double>& SUMWT, const Cells<double>& due) {
  std::ranges::fill(sums, Sum{});
  for (int n = 0; n < surplus.size(); ++n) sums[parts.of[n]].SUMWT += SUMWT[n], sums[parts.of[n]].due += due[n];
  for (int n = 0; n < surplus.size(); ++n) {
    const Sum& all = sums[parts.of[n]];
    surplus[n] = all.due > 0 ? SUMWT[n] - all.SUMWT / all.due * due[n] : 0;
  }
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
void Overlap::findPressure(int rounds) {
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

void Overlap::mix(const Cells<double>& due, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
                  const Cells<Real>& highest, const Cells<Real>& reached, Cells<Real>& CONC) {
  findSurplus(SUMWT, due);
  findPressure(rounds);
  // What a cell has beyond a face is as mixed as the water in it, where such water can come, or where it is so little that it makes
  // no more than can come. Otherwise it is like the water there; then there is the more in the rest, though not more than in a
  // particle.
  const auto canLie = [&](double W, int of, int in) {
    return reached[of] <= 1.2 * reached[in] || W * CONC[of] <= reached[in] * due[in];
  };
  const auto mixCell = [&](int n) {
    double all = SUMWT[n], solute = SUMMASS[n], beyond = 0, massBeyond = 0, most = highest[n];
    const auto exchange = [&](double W, int with) {  // below 0 it lies there
      if (W > 0 && canLie(W, with, n)) all += W, solute += W * CONC[with], most = std::max<double>(most, CONC[with]);
      if (W < 0 && !canLie(-W, n, with)) beyond -= W, massBeyond -= W * CONC[with];
    };
#pragma GCC unroll 3
    for (Axis axis : AXES) {
      const int a = n - step[axis], b = n + step[axis];
      exchange(roots[axis][a] * (pressure[a] - pressure[n]), a);
      exchange(roots[axis][n] * (pressure[b] - pressure[n]), b);
    }
    if (all <= 0) return;
    double C = solute / all;
    if (beyond > 0) C = std::max(C, beyond < all ? std::min((solute - massBeyond) / (all - beyond), most) : most);
    CONC[n] = static_cast<Real>(C);
  };
  if (rounds > 1)  // water that passes through several cells
    for (int n = 0; n < CONC.size(); ++n) mixCell(n);
  for (int n = CONC.size(); n-- > 0;) mixCell(n);
}

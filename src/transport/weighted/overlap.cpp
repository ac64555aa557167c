#include "transport/weighted/overlap.h"

#include <algorithm>

Overlap::Overlap(const Subgrid& subgrid) : inverse(subgrid.cells<double>()) {
  pressure = rest = least = most = surplus = left = z = way = push = inverse;
}

void Overlap::connect(const LateWater& accounts, const Cells<double>& CELVOL) {
  // A little stays in each cell: where all particles around weigh too much, they do so alike.
  for (int n = 0; n < inverse.size(); ++n) inverse[n] = 1e-4 * CELVOL[n];
  for (Axis axis : AXES)
    for (int n = 0; n < inverse.size(); ++n) {
      inverse[n] += accounts.limit[axis][n], inverse[n + accounts.step[axis]] += accounts.limit[axis][n];
    }
  for (double& sum : inverse.all()) sum = sum > 0 ? 1 / sum : 1;
}

namespace {

// What the cells before n add to its row, and those behind it.
inline double fromBefore(const LateWater& accounts, const Cells<double>& x, int n) {
  double sum = 0;
#pragma GCC unroll 3
  for (Axis axis : AXES) sum += accounts.limit[axis][n - accounts.step[axis]] * x[n - accounts.step[axis]];
  return sum;
}

inline double fromBehind(const LateWater& accounts, const Cells<double>& x, int n) {
  double sum = 0;
#pragma GCC unroll 3
  for (Axis axis : AXES) sum += accounts.limit[axis][n] * x[n + accounts.step[axis]];
  return sum;
}

}  // namespace

// Conjugate gradients, preconditioned by a sweep forward and one backward.
void Overlap::findPressure(const LateWater& accounts, int rounds) {
  const int nodes = pressure.size();
  for (int n = 0; n < nodes; ++n)
    left[n] = surplus[n] - pressure[n] / inverse[n] + fromBefore(accounts, pressure, n) + fromBehind(accounts, pressure, n);
  double before = 0;
  for (int i = 0; i < rounds; ++i) {
    for (int n = 0; n < nodes; ++n) z[n] = (left[n] + fromBefore(accounts, z, n)) * inverse[n];
    double now = 0;
    for (int n = nodes; n-- > 0;) {
      z[n] += fromBehind(accounts, z, n) * inverse[n];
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
      push[n] = way[n] / inverse[n] - fromBefore(accounts, way, n) - fromBehind(accounts, way, n);
      along += way[n] * push[n];
    }
    const double length = now / along;
    for (int n = 0; n < nodes; ++n) pressure[n] += length * way[n], left[n] -= length * push[n];
  }
}

void Overlap::mix(const LateWater& accounts, const Cells<double>& due, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
                  const Cells<Real>& lowest, const Cells<Real>& highest, const Cells<Real>& held, Cells<Real>& CONC) {
  for (int n = 0; n < surplus.size(); ++n) surplus[n] = SUMWT[n] - due[n];
  findPressure(accounts, rounds);
  // Water that lies upstream comes with what the cell there has. What has come downstream too early goes back as it came, as far
  // as the particles allow for that: the rest is in their range, too.
  const auto limitBack = [&](int n, double C) {
    least[n] = std::min(C, C - rest[n] * (highest[n] - C));
    most[n] = std::max(C, C + rest[n] * (C - lowest[n]));
  };
  for (int n = 0; n < CONC.size(); ++n) limitBack(n, CONC[n]);
  const double* const p = pressure.data();
  Real* const C = CONC.data();
  const auto mixCell = [&](int n) {
    if (!held.empty() && held[n] >= 0) return;
    double all = SUMWT[n], solute = SUMMASS[n], back = 0, backMass = 0;
    const double own = C[n];
    const auto exchange = [&](double water, int upstream) {
      const double comes = std::max(water, 0.0), goes = comes - water;
      all += comes, solute += comes * C[upstream];
      back += goes, backMass += goes * std::clamp<double>(C[upstream], least[n], most[n]);
    };
    const auto getBack = [&](double early, int downstream) {
      const double comes = std::max(early, 0.0);
      all += comes, solute += comes * std::clamp(own, least[downstream], most[downstream]);
    };
#pragma GCC unroll 3
    for (Axis axis : AXES) {
      const int a = n - accounts.step[axis], b = n + accounts.step[axis];
      const double fromA = accounts.limit[axis][a] * (p[a] - p[n]), fromB = accounts.limit[axis][n] * (p[b] - p[n]);
      accounts.flows[axis][a] > 0 ? exchange(fromA, a) : getBack(fromA, a);
      accounts.flows[axis][n] < 0 ? exchange(fromB, b) : getBack(fromB, b);
    }
    if (back > 0) {
      if (all <= back) return;
      rest[n] = all / back - 1;
      limitBack(n, solute / all);
      all -= back, solute -= std::clamp(backMass, back * least[n], back * most[n]);
    }
    if (all > std::max(0.1 * due[n], 0.0)) C[n] = static_cast<Real>(solute / all);
  };
  for (int i = 0; i < rounds; ++i)  // water can pass through several cells
    if (i % 2 == 0)
      for (int n = CONC.size(); n-- > 0;) mixCell(n);
    else
      for (int n = 0; n < CONC.size(); ++n) mixCell(n);
}

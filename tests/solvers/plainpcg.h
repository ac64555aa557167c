#pragma once
#include <limits>

#include "solvers/equations.h"
#include "solvers/pcg.h"

// Conjugate gradients as one would write them down, cell by cell in double precision and without any thought of speed.
// The solver must go the same way. Equations stay the same here from one call to the next, and so a search that ITER1 has
// broken off goes on as if there were no calls, unless heads are damped.
class PlainPcg {
 public:
  struct Inner {
    double change = 0, residual = 0;  // largest ones
    int changeCell = -1, residualCell = -1;
  };
  std::vector<Inner> history;                     // of one time step
  double largestResidual = 0, largestChange = 0;  // of the whole step, before its first iteration, too
  int calls = 0;
  bool closed = false;
  std::vector<double> heads;

  PlainPcg(const Equations& equations, const Pcg& settings)
      : e(equations), s(settings), N(static_cast<std::size_t>(e.grid.nodes())) {
    for (int n = 0; n < e.grid.nodes(); ++n) heads.push_back(e.flow.HNEW[n]), all.push_back(e.neighbours(n));
    while (!closed && calls < s.MXITER) call();
  }

 private:
  using Vector = std::vector<double>;
  const Equations& e;
  const Pcg& s;
  const std::size_t N;
  std::vector<std::vector<Equations::Neighbour>> all;
  Vector diagonal, scale, pivot;
  double B = 0;
  Vector p;        // the direction of the search
  double old = 0;  // r·z of the inner iteration before, 0 when the search begins

  bool active(std::size_t n) const { return e.flow.IBOUND[static_cast<int>(n)] > 0; }
  double HCOEF(std::size_t n) const { return e.flow.HCOEF[static_cast<int>(n)]; }

  void call() {
    ++calls;
    const Vector before = heads;
    diagonal.assign(N, 0), scale.assign(N, 1);
    for (std::size_t n = 0; n < N; ++n) {
      diagonal[n] = HCOEF(n);
      for (const auto& m : all[n]) diagonal[n] -= m.conductance;
      if (s.IPRECOND == 2 && e.flow.IBOUND[static_cast<int>(n)] != 0) scale[n] = std::sqrt(-diagonal[n]);
    }
    Vector r(N);
    for (std::size_t n = 0; n < N; ++n) {
      if (!active(n)) continue;
      r[n] = e.flow.RIGHTSIDE[static_cast<int>(n)] - HCOEF(n) * heads[n];
      for (const auto& m : all[n]) r[n] -= m.conductance * (heads[static_cast<std::size_t>(m.cell)] - heads[n]);
      largestResidual = std::max(largestResidual, std::abs(r[n]));
      r[n] /= scale[n];
    }
    s.IPRECOND == 2 ? bound() : factor();

    if (s.DAMPFAC != 1) old = 0;
    p.resize(N);
    for (int k = 1; k <= s.ITER1; ++k) {
      const Vector z = s.IPRECOND == 2 ? polynomial(r) : substitute(r);
      const double sum = dot(z, r);
      for (std::size_t n = 0; n < N; ++n) p[n] = old == 0 ? z[n] : z[n] + sum / old * p[n];
      old = sum;
      const Vector w = product(p);
      const double alpha = sum / dot(p, w);
      Inner i;
      for (std::size_t n = 0; n < N; ++n) {
        if (!active(n)) continue;
        const double change = alpha * p[n];
        heads[n] += change / scale[n];
        r[n] -= alpha * w[n];
        if (std::abs(change) > std::abs(i.change)) i.change = change, i.changeCell = static_cast<int>(n);
        if (std::abs(r[n]) > std::abs(i.residual)) i.residual = r[n], i.residualCell = static_cast<int>(n);
      }
      if (i.changeCell >= 0) i.change *= s.DAMPFAC / scale[static_cast<std::size_t>(i.changeCell)];
      if (i.residualCell >= 0) i.residual *= s.DAMPFAC * scale[static_cast<std::size_t>(i.residualCell)];
      largestChange = std::max(largestChange, std::abs(i.change));
      history.push_back(i);
      if (std::abs(i.change) > s.HCLOSE || std::abs(i.residual) > s.RCLOSE) continue;
      closed = k == 1 || s.MXITER == 1;
      old = 0;
      break;
    }
    if (s.MXITER > 1)
      for (std::size_t n = 0; n < N; ++n) heads[n] = (1 - s.DAMPFAC) * before[n] + s.DAMPFAC * heads[n];
  }

  Vector product(const Vector& x) const {
    Vector w(N);
    for (std::size_t n = 0; n < N; ++n) {
      if (!active(n)) continue;
      w[n] = diagonal[n] * x[n] / (scale[n] * scale[n]);
      for (const auto& m : all[n]) {
        const auto cell = static_cast<std::size_t>(m.cell);
        if (active(cell)) w[n] += m.conductance * x[cell] / (scale[n] * scale[cell]);
      }
    }
    return w;
  }
  double dot(const Vector& a, const Vector& b) const {
    double sum = 0;
    for (std::size_t n = 0; n < N; ++n) sum += a[n] * b[n];
    return sum;
  }

  // Type 1: M = (D + L)·D⁻¹·(D + U), D the pivots
  void factor() {
    for (double f = 0;; f = 1.5 * f + 0.001) {
      pivot.assign(N, 0);
      bool sound = true;
      double first = 0;
      for (std::size_t n = 0; n < N && sound; ++n) {
        if (!active(n)) continue;
        pivot[n] = (1 + f) * diagonal[n];
        for (const auto& m : all[n]) {
          const auto cell = static_cast<std::size_t>(m.cell);
          if (cell > n || pivot[cell] == 0) continue;
          // what the product of the factors couples and the matrix doesn't: the neighbour's other two later neighbours
          double others = 0;
          for (const auto& o : all[cell])
            if (o.cell > m.cell && o.cell != static_cast<int>(n)) others += o.conductance;
          pivot[n] -= m.conductance * m.conductance / pivot[cell];
          if (s.IPRECOND == 1) pivot[n] -= s.RELAXFAC * m.conductance / pivot[cell] * others;
        }
        if (first == 0) first = pivot[n];
        sound = pivot[n] * first > 0;
      }
      if (sound) return;
    }
  }
  Vector substitute(const Vector& r) const {
    Vector z(N);
    for (std::size_t n = 0; n < N; ++n) {
      if (!active(n)) continue;
      z[n] = r[n];
      for (const auto& m : all[n])
        if (const auto cell = static_cast<std::size_t>(m.cell); cell < n) z[n] -= m.conductance * z[cell];
      z[n] /= pivot[n];
    }
    for (std::size_t n = N; n-- > 0;) {
      if (!active(n)) continue;
      for (const auto& m : all[n])
        if (const auto cell = static_cast<std::size_t>(m.cell); cell > n && active(cell))
          z[n] -= m.conductance * z[cell] / pivot[n];
    }
    return z;
  }

  // Type 2: z = (c₃ + A·(c₂ + A·(c₁ + A)))·r
  void bound() {
    B = 2;
    if (s.POLYOPT == 2) return;
    B = 0;
    for (std::size_t n = 0; n < N; ++n) {
      if (!active(n)) continue;
      double sum = 1;
      for (const auto& m : all[n]) sum += m.conductance / (scale[n] * scale[static_cast<std::size_t>(m.cell)]);
      B = std::max(B, sum);
    }
  }
  Vector polynomial(const Vector& r) const {
    Vector z = r;
    for (const double c : {2.25 * B, 1.6875 * B * B, 0.46875 * B * B * B}) {
      z = product(z);
      for (std::size_t n = 0; n < N; ++n) z[n] += c * r[n];
    }
    return z;
  }
};

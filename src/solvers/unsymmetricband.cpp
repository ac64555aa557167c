#include "solvers/unsymmetricband.h"

#include <cmath>
#include <utility>

#include "solvers/wide.h"

void UnsymmetricBand::start(int equations, int width) {
  rows = (equations + 3) / 4 * 4, this->width = width;
  values.assign(static_cast<std::size_t>(rows) * (3 * width + 7) + 1, 0);
  places.resize(static_cast<std::size_t>(rows));
  for (int e = equations; e < rows; ++e) row(e)[e] = 1;
  ends.resize(static_cast<std::size_t>(rows));
  for (int e = 0; e < rows; ++e) ends[e] = std::min(rows, e + width + 1);
}

// Of four columns, which are eliminated by themselves. All other columns follow in one go.
int UnsymmetricBand::choosePivots(int k) {
  constexpr double SMALLEST = 0.1;  // part of the largest coefficient
  const int last = below(k);
  int end = k + 4;
  for (int p = k; p < k + 4; ++p) {
    int best = p;
    double largest = std::abs(row(p)[p]) / SMALLEST;
    for (int i = p + 1; i < last; ++i)
      if (const double size = std::abs(row(i)[p]); size > largest) best = i, largest = size;
    places[p] = best;
    if (best != p) {
      std::swap_ranges(row(p) + k, row(p) + std::max(ends[p], ends[best]), row(best) + k);
      std::swap(ends[p], ends[best]);
    }
    end = std::max(end, ends[p]);
    const double* const u = row(p);
    if (u[p] == 0) continue;
    for (int i = p + 1; i < last; ++i) {
      double* const a = row(i);
      if (a[p] == 0) continue;
      a[p] /= u[p];
      for (int c = p + 1; c < k + 4; ++c) a[c] -= a[p] * u[c];
    }
  }
  return end;
}

ALSO_WIDE void UnsymmetricBand::eliminate() {
  for (int k = 0; k < rows; k += 4) {
    const int end = choosePivots(k), last = below(k);
    double *const u0 = row(k), *const u1 = row(k + 1), *const u2 = row(k + 2), *const u3 = row(k + 3);
    for (int c = k + 4; c < end; ++c) {
      u1[c] -= u1[k] * u0[c];
      u2[c] -= u2[k] * u0[c] + u2[k + 1] * u1[c];
      u3[c] -= u3[k] * u0[c] + u3[k + 1] * u1[c] + u3[k + 2] * u2[c];
    }
    for (int e = k; e < k + 4; ++e) ends[e] = end;
    for (int i = k + 4; i < last; ++i) {
      double* const a = row(i);
      const double w0 = a[k], w1 = a[k + 1], w2 = a[k + 2], w3 = a[k + 3];
      if (w0 == 0 && w1 == 0 && w2 == 0 && w3 == 0) continue;
      ends[i] = std::max(ends[i], end);
#pragma GCC ivdep
      for (int c = k + 4; c < end; ++c) a[c] -= w0 * u0[c] + w1 * u1[c] + w2 * u2[c] + w3 * u3[c];
    }
  }
}

void UnsymmetricBand::solve(double* x) const {
  for (int k = 0; k < rows; k += 4) {
    for (int p = k; p < k + 4; ++p) std::swap(x[p], x[places[p]]);
    for (int i = k + 1; i < below(k); ++i)
      for (int p = k; p < std::min(i, k + 4); ++p) x[i] -= row(i)[p] * x[p];
  }
  for (int e = rows - 1; e >= 0; --e) {
    const double* const u = row(e);
    double sum = x[e];
    for (int c = e + 1; c < ends[e]; ++c) sum -= u[c] * x[c];
    x[e] = u[e] == 0 ? 0 : sum / u[e];
  }
}

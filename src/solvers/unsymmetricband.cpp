#include "solvers/unsymmetricband.h"

#include <cmath>
#include <utility>

#include "solvers/wide.h"

void UnsymmetricBand::start(int equations, int width) {
  size = equations, this->width = width;
  values.assign(static_cast<std::size_t>(size) * (3 * width + 1), 0);
  places.resize(static_cast<std::size_t>(size));
}

ALSO_WIDE void UnsymmetricBand::eliminate() {
  for (int k = 0; k < size; ++k) {
    int best = k;
    for (int i = k + 1; i < below(k); ++i)
      if (std::abs(row(i)[k]) > std::abs(row(best)[k])) best = i;
    places[k] = best;
    double* const u = row(k);
    const int end = beside(k);
    if (best != k) std::swap_ranges(u + k, u + end, row(best) + k);
    if (u[k] == 0) continue;
    for (int i = k + 1; i < below(k); ++i) {
      double* const a = row(i);
      if (a[k] == 0) continue;
      const double w = a[k] /= u[k];
#pragma GCC ivdep
      for (int c = k + 1; c < end; ++c) a[c] -= w * u[c];
    }
  }
}

void UnsymmetricBand::solve(double* x) const {
  for (int k = 0; k < size; ++k) {
    std::swap(x[k], x[places[k]]);
    for (int i = k + 1; i < below(k); ++i) x[i] -= row(i)[k] * x[k];
  }
  for (int k = size - 1; k >= 0; --k) {
    const double* const u = row(k);
    for (int c = k + 1; c < beside(k); ++c) x[k] -= u[c] * x[c];
    x[k] = u[k] == 0 ? 0 : x[k] / u[k];
  }
}

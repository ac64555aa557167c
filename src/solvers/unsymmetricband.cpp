#include "solvers/unsymmetricband.h"

#include <algorithm>

#include "solvers/wide.h"

void UnsymmetricBand::start(int equations, int w) {
  rows = (equations + 3) / 4 * 4;
  width = w;
  reach = w + 3;  // four rows are used together
  values.assign(static_cast<std::size_t>(rows) * (2 * static_cast<std::size_t>(reach) + 1) + 8, 0);
  for (int e = equations; e < rows; ++e) row(e)[e] = 1;
}

// Four pivot rows at a time, so that each number of the matrix is fetched and stored once instead of four times.
ALSO_WIDE void UnsymmetricBand::eliminate() {
  for (int k = 0; k < rows; k += 4) {
    const int end = std::min(rows, k + 4 + width);
    double* const u[4] = {row(k), row(k + 1), row(k + 2), row(k + 3)};
    for (int i = 0; i < 4; ++i) {
      const double pivot = u[i][k + i];
      for (int t = i + 1; t < 4; ++t) {
        const double w = u[t][k + i] == 0 ? 0 : u[t][k + i] / pivot;
        u[t][k + i] = w;
        for (int c = k + i + 1; c < end; ++c) u[t][c] -= w * u[i][c];
      }
    }
    const double *const u0 = u[0], *const u1 = u[1], *const u2 = u[2], *const u3 = u[3];
    for (int t = k + 4; t < end; ++t) {
      double* const a = row(t);
      if (a[k] == 0 && a[k + 1] == 0 && a[k + 2] == 0 && a[k + 3] == 0) continue;
      const double w0 = a[k] / u0[k];
      const double w1 = (a[k + 1] - w0 * u0[k + 1]) / u1[k + 1];
      const double w2 = (a[k + 2] - w0 * u0[k + 2] - w1 * u1[k + 2]) / u2[k + 2];
      const double w3 = (a[k + 3] - w0 * u0[k + 3] - w1 * u1[k + 3] - w2 * u2[k + 3]) / u3[k + 3];
      for (int c = k + 4; c < end; ++c) a[c] -= w0 * u0[c] + w1 * u1[c] + w2 * u2[c] + w3 * u3[c];
      a[k] = w0, a[k + 1] = w1, a[k + 2] = w2, a[k + 3] = w3;
    }
  }
}

ALSO_WIDE void UnsymmetricBand::solve(double* x) const {
  for (int e = 0; e < rows; ++e) {
    const double* const a = row(e);
    double sum = x[e];
    for (int c = std::max(0, e - static_cast<int>(reach)); c < e; ++c) sum -= a[c] * x[c];
    x[e] = sum;
  }
  for (int e = rows - 1; e >= 0; --e) {
    const double* const a = row(e);
    double sum = x[e];
    for (int c = e + 1; c < std::min(rows, e + static_cast<int>(reach) + 1); ++c) sum -= a[c] * x[c];
    x[e] = sum / a[e];
  }
}

#pragma once

// Loops along a row of cells, to be built into the functions of solvers that have versions for wide registers.

// Solves x[j] + factor[j]·x[j−1] = known[j] along a row, with nothing before it; the other way round with step −1,
// where the pointers are to the last cell. As each x needs the one before, the processor would wait in every cell. Four
// cells at a time are therefore expressed by the one before them all: x = known' + factor'·x₀.
template <int step>
[[gnu::always_inline]] inline void solveRow(double* x, const double* known, const double* factor, int count) {
  double x0 = 0;
  int j = 0;
  for (; j + 4 <= count; j += 4, x += 4 * step, known += 4 * step, factor += 4 * step) {
    const double f0 = -factor[0], k0 = known[0];
    const double f1 = -factor[step] * f0, k1 = known[step] - factor[step] * k0;
    const double f2 = -factor[2 * step] * f1, k2 = known[2 * step] - factor[2 * step] * k1;
    const double f3 = -factor[3 * step] * f2, k3 = known[3 * step] - factor[3 * step] * k2;
    x[0] = k0 + f0 * x0;
    x[step] = k1 + f1 * x0;
    x[2 * step] = k2 + f2 * x0;
    x[3 * step] = x0 = k3 + f3 * x0;
  }
  for (; j < count; ++j, x += step, known += step, factor += step) *x = x0 = *known - *factor * x0;
}

// Σ x·y. Four sums are added up in the same order on every machine, so that all get the same number.
[[gnu::always_inline]] inline double sumOfProducts(const double* x, const double* y, int count) {
  double sum[4] = {};
  int j = 0;
  for (; j + 4 <= count; j += 4)
    for (int i = 0; i < 4; ++i) sum[i] += x[j + i] * y[j + i];
  for (; j < count; ++j) sum[0] += x[j] * y[j];
  return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

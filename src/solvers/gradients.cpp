#include "solvers/gradients.h"

#include <algorithm>
#include <cmath>
#include <limits>

// The loops below are laid out for the compiler's vector instructions, which need no more than independent steps. Sums
// and maxima take four turns, always in the same order, so that every machine gets the same numbers.

namespace {

using Peak = Gradients::Peak;

double dot(const double* x, const double* y, int count) {
  double sum[4] = {};
  int j = 0;
  for (; j + 4 <= count; j += 4)
    for (int i = 0; i < 4; ++i) sum[i] += x[j + i] * y[j + i];
  for (; j < count; ++j) sum[0] += x[j] * y[j];
  return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

double largestMagnitude(const double* x, int count) {
  double largest[4] = {};
  int j = 0;
  for (; j + 4 <= count; j += 4)
    for (int i = 0; i < 4; ++i) {
      const double size = std::abs(x[j + i]);
      largest[i] = size > largest[i] ? size : largest[i];
    }
  for (; j < count; ++j) largest[0] = std::max(largest[0], std::abs(x[j]));
  return std::max(std::max(largest[0], largest[1]), std::max(largest[2], largest[3]));
}

// Looks at cells n to n + count − 1 after all cells before them. The cells of a symmetric model can differ by rounding
// errors only; they count as equal, so that the listing names the same one whatever the order of a sum.
void compare(Peak& largest, const Cells<double>& x, int n, int count) {
  constexpr double equal = 1 + 1e-10;
  const double size = largestMagnitude(&x[n], count);
  if (size <= equal * std::abs(largest.value)) return;
  while (equal * std::abs(x[n]) < size) ++n;
  largest = {x[n], n};
}

// Solves x[j] + factor[j]·x[j−1] = known[j] along a row, with nothing before it; the other way round with step −1,
// where the pointers are to the last cell. As each x needs the one before, the processor would wait in every cell. Four
// cells at a time are therefore expressed by the one before them all: x = known' + factor'·x₀.
template <int step>
void solveRow(double* x, const double* known, const double* factor, int count) {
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

}  // namespace

Gradients::Gradients(const Grid& grid)
    : NCOL(grid.NCOL), plane(grid.plane()), nodes(grid.nodes()), r(grid.cells<double>()), p(grid.cells<double>()),
      w(grid.cells<double>()) {}

// Leaves nothing in the matrix that belongs to no-flow cells, and makes a no-flow cell of each variable-head cell
// without any conductance.
void Gradients::findResidual(const Cells<double>& h, Cells<Real>& rightSide, Flow& flow) {
  Cells<int>& IBOUND = flow.IBOUND;
  Cells<Real>&CONDROW = flow.CONDROW, &CONDCOL = flow.CONDCOL, &CONDVERT = flow.CONDVERT, &HCOEF = flow.HCOEF;
  for (int n = NCOL - 1; n < nodes; n += NCOL) CONDROW[n] = 0;
  for (int n = plane; n <= nodes; n += plane) std::fill_n(&CONDCOL[n - NCOL], NCOL, Real(0));
  std::fill_n(&CONDVERT[nodes - plane], plane, Real(0));
  for (int n = 0; n < nodes; ++n) {
    if (IBOUND[n] != 0) continue;
    CONDROW[n] = CONDROW[n - 1] = CONDCOL[n] = CONDCOL[n - NCOL] = CONDVERT[n] = CONDVERT[n - plane] = 0;
    HCOEF[n] = rightSide[n] = 0;
  }

  for (int n = 0; n < nodes; ++n) {
    r[n] = 0;
    if (IBOUND[n] <= 0) continue;
    const double a = CONDROW[n - 1], b = CONDCOL[n - NCOL], c = CONDVERT[n - plane];
    const double d = CONDROW[n], e = CONDCOL[n], f = CONDVERT[n];
    if (a + b + c + d + e + f == 0) {
      IBOUND[n] = 0;
      HCOEF[n] = rightSide[n] = 0;
      continue;
    }
    const double inflow = a * (h[n - 1] - h[n]) + b * (h[n - NCOL] - h[n]) + c * (h[n - plane] - h[n]) +
                          d * (h[n + 1] - h[n]) + e * (h[n + NCOL] - h[n]) + f * (h[n + plane] - h[n]);
    r[n] = rightSide[n] - inflow - HCOEF[n] * h[n];
  }
}

// ---- incomplete Cholesky factor

CholeskyGradients::CholeskyGradients(const Grid& grid, double RELAXFAC)
    : Gradients(grid), RELAXFAC(RELAXFAC), toColumn(grid.cells<Real>()), toRow(grid.cells<Real>()),
      toLayer(grid.cells<Real>()), outside(grid.cells<double>()), PIVOT(grid.cells<double>()) {
  for (std::vector<double>* x : {&Dx, &known, &factors}) x->resize(static_cast<std::size_t>(NCOL));
}

bool CholeskyGradients::start(const Cells<double>& h, Cells<Real>& rightSide, Flow& flow) {
  findResidual(h, rightSide, flow);
  const Cells<int>& IBOUND = flow.IBOUND;
  for (int n = 0; n < nodes; ++n) {
    p[n] = w[n] = outside[n] = 0;
    toColumn[n] = toRow[n] = toLayer[n] = PIVOT[n] = 0;
    if (IBOUND[n] <= 0) continue;
    if (IBOUND[n + 1] > 0) toColumn[n] = flow.CONDROW[n];
    if (IBOUND[n + NCOL] > 0) toRow[n] = flow.CONDCOL[n];
    if (IBOUND[n + plane] > 0) toLayer[n] = flow.CONDVERT[n];
    double given = 0;
    if (IBOUND[n - 1] < 0) given += flow.CONDROW[n - 1];
    if (IBOUND[n + 1] < 0) given += flow.CONDROW[n];
    if (IBOUND[n - NCOL] < 0) given += flow.CONDCOL[n - NCOL];
    if (IBOUND[n + NCOL] < 0) given += flow.CONDCOL[n];
    if (IBOUND[n - plane] < 0) given += flow.CONDVERT[n - plane];
    if (IBOUND[n + plane] < 0) given += flow.CONDVERT[n];
    outside[n] = flow.HCOEF[n] - given;
  }
  for (double raise = 0; raise <= 0.5; raise = 1.5 * raise + 0.001)
    if (factor(raise, flow)) return true;
  return false;
}

// Pivots must all have the same sign and be more than the rounding errors of their parts. In a region without any given
// head the last one isn't, unless the diagonal is raised.
bool CholeskyGradients::factor(double raise, const Flow& flow) {
  const Cells<Real>&CONDROW = flow.CONDROW, &CONDCOL = flow.CONDCOL, &CONDVERT = flow.CONDVERT;
  constexpr double rounding = 100 * std::numeric_limits<double>::epsilon();
  double sign = 0;
  for (int n = 0; n < nodes; ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const int a = n - 1, b = n - NCOL, c = n - plane;
    const double A = toColumn[a], B = toRow[b], C = toLayer[c];
    const double diagonal = outside[n] - (A + B + C + toColumn[n] + toRow[n] + toLayer[n]);
    // Eliminating a neighbour changes the diagonal and couples this cell to the neighbour's two other later neighbours.
    const double fromA = A * (A + RELAXFAC * (0. + CONDCOL[a] + CONDVERT[a]));
    const double fromB = B * (B + RELAXFAC * (0. + CONDROW[b] + CONDVERT[b]));
    const double fromC = C * (C + RELAXFAC * (0. + CONDROW[c] + CONDCOL[c]));
    const double pivot = (1 + raise) * diagonal - fromC * PIVOT[c] - fromB * PIVOT[b] - fromA * PIVOT[a];
    if (sign == 0) sign = std::copysign(1, pivot);
    if (!(pivot * sign > rounding * std::abs(diagonal))) return false;
    PIVOT[n] = 1 / pivot;
  }
  return true;
}

Gradients::Step CholeskyGradients::advance(double alpha, Cells<double>& h) {
  Step step;
  for (int n = 0; n < nodes; n += NCOL) {
    double *hn = &h[n], *rn = &r[n];
    const double *pn = &p[n], *wn = &w[n];
#pragma GCC ivdep
    for (int j = 0; j < NCOL; ++j) {
      hn[j] += alpha * pn[j];
      rn[j] -= alpha * wn[j];
    }
    compare(step.change, p, n, NCOL);
    compare(step.residual, r, n, NCOL);
    step.rz += substituteForward(n);
  }
  step.change.value *= alpha;
  return step;
}

// Solves (D + L)·x = r along a row: D·x = r − L·x. Then r·z = x·D·x, which it returns.
double CholeskyGradients::substituteForward(int n) {
  double *x = &w[n], *rest = Dx.data(), *k = known.data(), *f = factors.data();
  const double *rn = &r[n], *xRow = &w[n - NCOL], *xLayer = &w[n - plane];
  const Real *fromColumn = &toColumn[n - 1], *fromRow = &toRow[n - NCOL], *fromLayer = &toLayer[n - plane];
  const double* d = &PIVOT[n];
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j) {
    const double pivot = d[j];
    rest[j] = rn[j] - fromRow[j] * xRow[j] - fromLayer[j] * xLayer[j];
    k[j] = rest[j] * pivot;
    f[j] = fromColumn[j] * pivot;
  }
  solveRow<1>(x, k, f, NCOL);
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j) rest[j] -= fromColumn[j] * x[j - 1];
  return dot(x, rest, NCOL);
}

// Solves (D + Lᵀ)·z = D·x along a row: z = x − D⁻¹·Lᵀ·z.
void CholeskyGradients::substituteBackward(int n) {
  double *z = &w[n], *k = known.data(), *f = factors.data();
  const double *zRow = &w[n + NCOL], *zLayer = &w[n + plane];
  const Real *column = &toColumn[n], *toNextRow = &toRow[n], *toNextLayer = &toLayer[n];
  const double* d = &PIVOT[n];
#pragma GCC ivdep
  for (int j = NCOL - 1; j >= 0; --j) {
    const double pivot = d[j];
    k[j] = z[j] - (toNextRow[j] * zRow[j] + toNextLayer[j] * zLayer[j]) * pivot;
    f[j] = column[j] * pivot;
  }
  solveRow<-1>(z + NCOL - 1, k + NCOL - 1, f + NCOL - 1, NCOL);
}

double CholeskyGradients::turn(double beta) {
  double pw = 0;
  for (int layer = nodes - plane; layer >= 0; layer -= plane) {
    for (int n = layer + plane - NCOL; n >= layer; n -= NCOL) {
      substituteBackward(n);
      double* pn = &p[n];
      const double* z = &w[n];
#pragma GCC ivdep
      for (int j = NCOL - 1; j >= 0; --j) pn[j] = z[j] + beta * pn[j];
    }
    // A·p needs p in the layer above, too, and takes the place of z, which only this layer has still asked for.
    if (layer + plane < nodes) pw += multiply(layer + plane);
  }
  return pw + multiply(0);
}

// w = A·p in a layer; returns its part of p·w.
double CholeskyGradients::multiply(int layer) {
  double pw = 0;
  for (int n = layer + plane - NCOL; n >= layer; n -= NCOL) {
    double* wn = &w[n];
    const double *x = &p[n], *o = &outside[n];
    const Real *column = &toColumn[n], *nextRow = &toRow[n], *nextLayer = &toLayer[n];
    const Real *lastRow = nextRow - NCOL, *lastLayer = nextLayer - plane;
#pragma GCC ivdep
    for (int j = NCOL - 1; j >= 0; --j)
      wn[j] = o[j] * x[j] + column[j] * (x[j + 1] - x[j]) + column[j - 1] * (x[j - 1] - x[j]) +
              nextRow[j] * (x[j + NCOL] - x[j]) + lastRow[j] * (x[j - NCOL] - x[j]) +
              nextLayer[j] * (x[j + plane] - x[j]) + lastLayer[j] * (x[j - plane] - x[j]);
    pw += dot(wn, x, NCOL);
  }
  return pw;
}

// ---- polynomial of the scaled matrix

PolynomialGradients::PolynomialGradients(const Grid& grid, int POLYOPT)
    : Gradients(grid), POLYOPT(POLYOPT), scale(grid.cells<double>()), toColumn(grid.cells<double>()),
      toRow(grid.cells<double>()), toLayer(grid.cells<double>()), z(grid.cells<double>()) {}

bool PolynomialGradients::start(const Cells<double>& h, Cells<Real>& rightSide, Flow& flow) {
  findResidual(h, rightSide, flow);
  const Cells<int>& IBOUND = flow.IBOUND;
  const Cells<Real>&CONDROW = flow.CONDROW, &CONDCOL = flow.CONDCOL, &CONDVERT = flow.CONDVERT;
  bool sound = true;
  for (int n = 0; n < nodes; ++n) {
    const double sum =
        0. + CONDROW[n - 1] + CONDROW[n] + CONDCOL[n - NCOL] + CONDCOL[n] + CONDVERT[n - plane] + CONDVERT[n];
    const double diagonal = flow.HCOEF[n] - sum;
    if (IBOUND[n] > 0 && !(diagonal < 0)) sound = false;
    scale[n] = diagonal < 0 ? 1 / std::sqrt(-diagonal) : 0;
    r[n] *= scale[n];
    p[n] = w[n] = z[n] = 0;
  }
  double largest = 0;
  for (int n = 0; n < nodes; ++n) {
    toColumn[n] = toRow[n] = toLayer[n] = 0;
    if (IBOUND[n] <= 0) continue;
    const auto coupling = [&](Real conductance, int m) { return conductance * scale[n] * scale[m]; };
    const double column = coupling(CONDROW[n], n + 1), row = coupling(CONDCOL[n], n + NCOL);
    const double layer = coupling(CONDVERT[n], n + plane);
    largest = std::max(largest, 1 + column + row + layer + coupling(CONDROW[n - 1], n - 1) +
                                    coupling(CONDCOL[n - NCOL], n - NCOL) + coupling(CONDVERT[n - plane], n - plane));
    if (IBOUND[n + 1] > 0) toColumn[n] = column;
    if (IBOUND[n + NCOL] > 0) toRow[n] = row;
    if (IBOUND[n + plane] > 0) toLayer[n] = layer;
  }
  BPOLY = POLYOPT == 2 ? 2 : largest;
  return sound;
}

// y = c·r + A·x in a layer
void PolynomialGradients::multiply(int layer, double c, const Cells<double>& from, Cells<double>& to) {
  if (layer < 0 || layer >= nodes) return;
  double* y = &to[layer];
  const double *x = &from[layer], *rn = &r[layer];
  const double *column = &toColumn[layer], *nextRow = &toRow[layer], *nextLayer = &toLayer[layer];
  const double *lastRow = nextRow - NCOL, *lastLayer = nextLayer - plane;
#pragma GCC ivdep
  for (int j = 0; j < plane; ++j)
    y[j] = c * rn[j] - x[j] + column[j] * x[j + 1] + column[j - 1] * x[j - 1] + nextRow[j] * x[j + NCOL] +
           lastRow[j] * x[j - NCOL] + nextLayer[j] * x[j + plane] + lastLayer[j] * x[j - plane];
}

// Each factor of the polynomial follows a layer behind the one before it.
Gradients::Step PolynomialGradients::advance(double alpha, Cells<double>& h) {
  const double c1 = 2.25 * BPOLY, c2 = 1.6875 * BPOLY * BPOLY, c3 = 0.46875 * BPOLY * BPOLY * BPOLY;
  Step step;
  for (int layer = 0; layer < nodes + 3 * plane; layer += plane) {
    if (layer < nodes) {
      double *hn = &h[layer], *rn = &r[layer];
      const double *pn = &p[layer], *wn = &w[layer], *s = &scale[layer];
#pragma GCC ivdep
      for (int j = 0; j < plane; ++j) {
        hn[j] += alpha * pn[j] * s[j];
        rn[j] -= alpha * wn[j];
      }
      compare(step.change, p, layer, plane);
      compare(step.residual, r, layer, plane);
    }
    multiply(layer - plane, c1, r, z);
    multiply(layer - 2 * plane, c2, z, w);
    multiply(layer - 3 * plane, c3, w, z);
    if (layer >= 3 * plane) step.rz += dot(&r[layer - 3 * plane], &z[layer - 3 * plane], plane);
  }
  if (step.change.cell >= 0) step.change.value *= alpha * scale[step.change.cell];
  if (step.residual.cell >= 0) step.residual.value /= scale[step.residual.cell];
  return step;
}

double PolynomialGradients::turn(double beta) {
  double pw = 0;
  for (int layer = nodes - plane; layer >= -plane; layer -= plane) {
    if (layer >= 0) {
      double* pn = &p[layer];
      const double* zn = &z[layer];
#pragma GCC ivdep
      for (int j = plane - 1; j >= 0; --j) pn[j] = zn[j] + beta * pn[j];
    }
    multiply(layer + plane, 0, p, w);
    if (layer + plane < nodes) pw += dot(&p[layer + plane], &w[layer + plane], plane);
  }
  return pw;
}

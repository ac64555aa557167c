#include "solvers/gradients.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "solvers/row.h"
#include "solvers/wide.h"

// The loops below are laid out for the compiler's vector instructions, which need no more than independent steps. Sums
// and maxima take four turns, always in the same order, so that every machine gets the same numbers.

namespace {

ALSO_WIDE double dot(const double* x, const double* y, int count) { return sumOfProducts(x, y, count); }

ALSO_WIDE double largestMagnitude(const double* x, int count) {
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

// Looks at cells n to n + count − 1. The cells of a symmetric model can differ by rounding errors only; they count as
// equal, and the first one is named whatever the order of a sum.
void compare(Largest& largest, const Cells<double>& x, int n, int count) {
  constexpr double equal = 1 + 1e-10;
  const double size = largestMagnitude(&x[n], count), before = std::abs(largest.value);
  if (equal * size < before || (size <= equal * before && n > largest.cell)) return;
  while (equal * std::abs(x[n]) < size) ++n;
  largest = {x[n], n};
}

}  // namespace

Gradients::Gradients(const Grid& grid)
    : Slabs(grid), r(grid.cells<double>()), p(grid.cells<double>()), w(grid.cells<double>()) {}

void Gradients::findResidual(const Cells<double>& h, const Cells<double>& rightSide, const Flow& flow) {
  for (int slab = 0; slab < slabs; ++slab)
    forRows(slab, [&](int first) {
      subtractRow(first, h, rightSide, flow);
      for (int n = first; n < first + NCOL; ++n)
        if (flow.IBOUND[n] <= 0) r[n] = p[n] = 0;
    });
}

// r = b − A·h along a row, whatever its cells are.
ALSO_WIDE void Gradients::subtractRow(int n, const Cells<double>& heads, const Cells<double>& rightSide,
                                      const Flow& flow) {
  double* rn = &r[n];
  const double* h = &heads[n];
  const double *b = &rightSide[n], *own = &flow.HCOEF[n];
  const Real *column = &flow.CONDROW[n], *row = &flow.CONDCOL[n], *layer = &flow.CONDVERT[n];
  const Real *lastRow = row - NCOL, *lastLayer = layer - plane;
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j)
    rn[j] = b[j] - own[j] * h[j] - column[j] * (h[j + 1] - h[j]) - column[j - 1] * (h[j - 1] - h[j]) -
            row[j] * (h[j + NCOL] - h[j]) - lastRow[j] * (h[j - NCOL] - h[j]) - layer[j] * (h[j + plane] - h[j]) -
            lastLayer[j] * (h[j - plane] - h[j]);
}

double Gradients::followLevels(const Flow& flow, const Cells<double>* scale) {
  const auto scaled = [&](int n, double value) { return scale ? (*scale)[n] * value : value; };
  double pw = 0;
  forLevels(flow, [&](int n) { return scaled(n, p[n]); }, [&](const SharedLevel& level, auto cells, double sum) {
    const double rise = sum / level.stiffness;
    for (const auto& [n, conductance] : cells) w[n] += scaled(n, conductance) * rise;
    pw += sum * rise;
  });
  return pw;
}

// ---- incomplete Cholesky factor

CholeskyGradients::CholeskyGradients(const Grid& grid, double RELAXFAC)
    : Gradients(grid), RELAXFAC(RELAXFAC), PIVOT(grid.cells<double>()) {
  for (std::vector<double>* x : {&Dx, &known, &factors}) x->resize(static_cast<std::size_t>(NCOL));
}

bool CholeskyGradients::start(const Cells<double>& h, const Cells<double>& rightSide, Flow& flow) {
  findResidual(h, rightSide, flow);
  given.clear();
  for (int n = 0; n < nodes; ++n)
    if (flow.IBOUND[n] < 0) given.push_back(n);
  return factor(flow);
}

// M doesn't know that cells share a level. It would have each of them held to a fixed one, while a level holds nothing but
// their differences: M is much closer to A when only a small part of that remains.
bool CholeskyGradients::factor(Flow& flow) {
  std::vector<std::pair<int, double>> held;
  for (const auto& [n, C] : flow.members) {
    held.emplace_back(n, flow.HCOEF[n]);
    flow.HCOEF[n] += 0.97 * C;
  }
  bool sound = false;
  for (double raise = 0; raise <= 0.5 && !sound; raise = 1.5 * raise + 0.001) sound = factor(raise, flow);
  for (; !held.empty(); held.pop_back()) flow.HCOEF[held.back().first] = held.back().second;
  return sound;
}

// Pivots must all have the same sign and be more than the rounding errors of their parts. In a region without any given
// head the last one isn't, unless the diagonal is raised.
bool CholeskyGradients::factor(double raise, const Flow& flow) {
  constexpr double rounding = 100 * std::numeric_limits<double>::epsilon();
  double sign = 0;
  bool sound = true;
  const auto factorRow = [&](int first) {
    double last = 0;  // PIVOT of the cell before, which memory would give back too late
    for (int n = first; n < first + NCOL && sound; ++n) {
      if (flow.IBOUND[n] <= 0) {
        last = PIVOT[n] = 0;
        continue;
      }
      const Elimination e(n, *this, RELAXFAC, flow);
      const double pivot =
          (1 + raise) * e.diagonal - e.fromLayer * PIVOT[n - plane] - e.fromRow * PIVOT[n - NCOL] - e.fromColumn * last;
      if (sign == 0) sign = std::copysign(1, pivot);
      sound = pivot * sign > rounding * std::abs(e.diagonal);
      last = PIVOT[n] = 1 / pivot;
    }
  };
  for (int slab = 0; slab < slabs; ++slab) forRows(slab, factorRow);
  return sound;
}

Gradients::Step CholeskyGradients::advance(double alpha, Cells<double>& h, const Flow& flow) {
  Step step;
  for (int slab = 0; slab < slabs; ++slab)
    forRows(slab, [&](int n) {
      move(n, alpha, h);
      compare(step.change, p, n, NCOL);
      compare(step.residual, r, n, NCOL);
      step.rz += substituteForward(n, flow);
    });
  step.change.value *= alpha;
  return step;
}

// Heads and residual of a row.
ALSO_WIDE void CholeskyGradients::move(int n, double alpha, Cells<double>& h) {
  double *hn = &h[n], *rn = &r[n];
  const double *pn = &p[n], *wn = &w[n];
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j) {
    hn[j] += alpha * pn[j];
    rn[j] -= alpha * wn[j];
  }
}

// Solves (D + L)·x = r along a row: D·x = r − L·x. Then r·z = x·D·x, which it returns.
ALSO_WIDE double CholeskyGradients::substituteForward(int n, const Flow& flow) {
  double *x = &w[n], *rest = Dx.data(), *k = known.data(), *f = factors.data();
  const double *rn = &r[n], *xRow = &w[n - NCOL], *xLayer = &w[n - plane], *d = &PIVOT[n];
  const Real *column = &flow.CONDROW[n - 1], *row = &flow.CONDCOL[n - NCOL], *layer = &flow.CONDVERT[n - plane];
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j) {
    const double pivot = d[j];
    rest[j] = rn[j] - row[j] * xRow[j] - layer[j] * xLayer[j];
    k[j] = rest[j] * pivot;
    f[j] = column[j] * pivot;
  }
  solveRow<1>(x, k, f, NCOL);
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j) rest[j] -= column[j] * x[j - 1];
  return dot(x, rest, NCOL);
}

double CholeskyGradients::turn(double beta, const Flow& flow) {
  double pw = 0;
  for (int slab = slabs - 1; slab >= -1; --slab) {
    if (slab >= 0) forRowsBackwards(slab, [&](int n) { substituteBackward(n, beta, flow); });
    // A·p needs p in the slab before, too, and takes the place of z, which only this slab has still asked for.
    if (slab + 1 < slabs) forRowsBackwards(slab + 1, [&](int n) { pw += multiply(n, flow); });
  }
  pw += followLevels(flow);
  for (int n : given) w[n] = 0;  // there is no equation for them
  return pw;
}

// Solves (D + Lᵀ)·z = D·x along a row: z = x − D⁻¹·Lᵀ·z. Then p = z + β·p.
ALSO_WIDE void CholeskyGradients::substituteBackward(int n, double beta, const Flow& flow) {
  double *z = &w[n], *pn = &p[n], *k = known.data(), *f = factors.data();
  const double *zRow = &w[n + NCOL], *zLayer = &w[n + plane], *d = &PIVOT[n];
  const Real *column = &flow.CONDROW[n], *row = &flow.CONDCOL[n], *layer = &flow.CONDVERT[n];
#pragma GCC ivdep
  for (int j = NCOL - 1; j >= 0; --j) {
    const double pivot = d[j];
    k[j] = z[j] - (row[j] * zRow[j] + layer[j] * zLayer[j]) * pivot;
    f[j] = column[j] * pivot;
  }
  solveRow<-1>(z + NCOL - 1, k + NCOL - 1, f + NCOL - 1, NCOL);
#pragma GCC ivdep
  for (int j = NCOL - 1; j >= 0; --j) pn[j] = z[j] + beta * pn[j];
}

// w = A·p along a row; returns its part of p·w.
ALSO_WIDE double CholeskyGradients::multiply(int n, const Flow& flow) {
  double* wn = &w[n];
  const double* x = &p[n];
  const double* own = &flow.HCOEF[n];
  const Real *column = &flow.CONDROW[n], *row = &flow.CONDCOL[n], *layer = &flow.CONDVERT[n];
  const Real *lastRow = row - NCOL, *lastLayer = layer - plane;
#pragma GCC ivdep
  for (int j = NCOL - 1; j >= 0; --j)
    wn[j] = own[j] * x[j] + column[j] * (x[j + 1] - x[j]) + column[j - 1] * (x[j - 1] - x[j]) +
            row[j] * (x[j + NCOL] - x[j]) + lastRow[j] * (x[j - NCOL] - x[j]) +
            layer[j] * (x[j + plane] - x[j]) + lastLayer[j] * (x[j - plane] - x[j]);
  return dot(wn, x, NCOL);
}

// ---- polynomial of the scaled matrix

PolynomialGradients::PolynomialGradients(const Grid& grid, int POLYOPT)
    : Gradients(grid), POLYOPT(POLYOPT), scale(grid.cells<double>()), toColumn(grid.cells<double>()),
      toRow(grid.cells<double>()), toLayer(grid.cells<double>()), z(grid.cells<double>()) {}

bool PolynomialGradients::start(const Cells<double>& h, const Cells<double>& rightSide, Flow& flow) {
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
    w[n] = z[n] = 0;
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

// y = c·r + A·x in a slab
void PolynomialGradients::multiply(int slab, double c, const Cells<double>& from, Cells<double>& to) {
  if (slab >= 0 && slab < slabs) forRows(slab, [&](int n) { multiplyRow(n, c, &from[n], &to[n]); });
}
ALSO_WIDE void PolynomialGradients::multiplyRow(int n, double c, const double* x, double* y) {
  const double *rn = &r[n], *column = &toColumn[n], *row = &toRow[n], *layer = &toLayer[n];
  const double *lastRow = row - NCOL, *lastLayer = layer - plane;
#pragma GCC ivdep
  for (int j = 0; j < NCOL; ++j)
    y[j] = c * rn[j] - x[j] + column[j] * x[j + 1] + column[j - 1] * x[j - 1] + row[j] * x[j + NCOL] +
           lastRow[j] * x[j - NCOL] + layer[j] * x[j + plane] + lastLayer[j] * x[j - plane];
}

// Each factor of the polynomial follows a slab behind the one before it.
Gradients::Step PolynomialGradients::advance(double alpha, Cells<double>& h, const Flow&) {
  const double c1 = 2.25 * BPOLY, c2 = 1.6875 * BPOLY * BPOLY, c3 = 0.46875 * BPOLY * BPOLY * BPOLY;
  Step step;
  for (int slab = 0; slab < slabs + 3; ++slab) {
    if (slab < slabs)
      forRows(slab, [&](int n) {
        double *hn = &h[n], *rn = &r[n];
        const double *pn = &p[n], *wn = &w[n], *s = &scale[n];
#pragma GCC ivdep
        for (int j = 0; j < NCOL; ++j) {
          hn[j] += alpha * pn[j] * s[j];
          rn[j] -= alpha * wn[j];
        }
        compare(step.change, p, n, NCOL);
        compare(step.residual, r, n, NCOL);
      });
    multiply(slab - 1, c1, r, z);
    multiply(slab - 2, c2, z, w);
    multiply(slab - 3, c3, w, z);
    if (slab >= 3) forRows(slab - 3, [&](int n) { step.rz += dot(&r[n], &z[n], NCOL); });
  }
  if (step.change.cell >= 0) step.change.value *= alpha * scale[step.change.cell];
  if (step.residual.cell >= 0) step.residual.value /= scale[step.residual.cell];
  return step;
}

double PolynomialGradients::turn(double beta, const Flow& flow) {
  double pw = 0;
  for (int slab = slabs - 1; slab >= -1; --slab) {
    if (slab >= 0)
      forRowsBackwards(slab, [&](int n) {
        double* pn = &p[n];
        const double* zn = &z[n];
#pragma GCC ivdep
        for (int j = NCOL - 1; j >= 0; --j) pn[j] = zn[j] + beta * pn[j];
      });
    multiply(slab + 1, 0, p, w);
    if (slab + 1 < slabs) forRowsBackwards(slab + 1, [&](int n) { pw += dot(&p[n], &w[n], NCOL); });
  }
  return pw + followLevels(flow, &scale);
}

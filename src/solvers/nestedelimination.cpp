#include "solvers/nestedelimination.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "flow/flowpackage.h"
#include "solvers/wide.h"

void NestedElimination::plan(const Grid& grid, const Cells<int>& wanted) {
  const auto isVariable = [](int status) { return status > 0; };
  if (std::ranges::equal(IBOUND.all(), wanted.all(), {}, isVariable, isVariable)) return;
  IBOUND = wanted;
  NCOL = grid.NCOL, plane = grid.plane();
  step = {stepTo(Face::Right, grid), stepTo(Face::Front, grid), stepTo(Face::Lower, grid)};
  depth.assign(static_cast<std::size_t>(plane), 0);
  for (int n = 0; n < grid.nodes(); ++n) depth[n % plane] += IBOUND[n] > 0;
  cells.clear(), fronts.clear();
  equation = grid.cells<int>(-1);
  cut({0, 0, grid.NCOL, grid.NROW});
  findBorders(grid);
  places.resize(cells.size()), unknowns.resize(cells.size());
}

// Returns the number of fronts that leave something to those to come.
int NestedElimination::cut(Area a) {
  static const int FEW = getenv("FEW") ? atoi(getenv("FEW")) : 24;
  std::vector<int> byColumn(a.columnEnd - a.column), byRow(a.rowEnd - a.row);
  int all = 0;
  for (int i = a.row; i < a.rowEnd; ++i)
    for (int j = a.column; j < a.columnEnd; ++j) {
      const int d = depth[i * NCOL + j];
      byColumn[j - a.column] += d, byRow[i - a.row] += d, all += d;
    }
  if (all <= FEW) return makeFront(a, 0);
  double least = INFINITY;
  Area first = a, line = a, second = a;
  const auto consider = [&](const std::vector<int>& counts, int Area::*begin, int Area::*end) {
    int before = 0;
    for (int n = 0; n < std::ssize(counts); before += counts[n++]) {
      const int after = all - before - counts[n];
      const double cost = double(counts[n]) * std::max(before, after);
      if (before == 0 || after == 0 || cost >= least) continue;
      least = cost;
      first = line = second = a;
      first.*end = line.*begin = a.*begin + n;
      line.*end = second.*begin = a.*begin + n + 1;
    }
  };
  consider(byColumn, &Area::column, &Area::columnEnd);
  consider(byRow, &Area::row, &Area::rowEnd);
  if (least == INFINITY) return makeFront(a, 0);
  const int parts = cut(first);
  return makeFront(line, parts + cut(second));
}

int NestedElimination::makeFront(const Area& a, int parts) {
  const int first = static_cast<int>(cells.size());
  for (int i = a.row; i < a.rowEnd; ++i)
    for (int j = a.column; j < a.columnEnd; ++j)
      for (int n = i * NCOL + j; n < IBOUND.size(); n += plane)
        if (IBOUND[n] > 0) equation[n] = static_cast<int>(cells.size()), cells.push_back(n);
  const int end = static_cast<int>(cells.size());
  if (first == end) return parts;
  fronts.push_back({first, end, parts});
  return 1;
}

void NestedElimination::findBorders(const Grid& grid) {
  borders.clear(), open.clear();
  place.assign(cells.size(), -1);
  std::size_t stored = 0, leaves = 0, mostLeft = 0, largest = 0;
  multiplications = 0;
  for (Front& f : fronts) {
    f.border = borders.size();
    const auto add = [&](int e) {
      if (e < f.end || place[e] == f.first) return;
      place[e] = f.first;
      borders.push_back(e);
    };
    for (int e = f.first; e < f.end; ++e) {
      const int n = cells[e], t = n % plane, j = t % NCOL;
      if (j > 0) add(equation[n - 1]);
      if (j + 1 < NCOL) add(equation[n + 1]);
      if (t >= NCOL) add(equation[n - NCOL]);
      if (t + NCOL < plane) add(equation[n + NCOL]);
    }
    for (; f.parts > 0 && false;) {}
    for (int p = 0; p < f.parts; ++p) {
      const Front& part = *open[open.size() - 1 - p];
      for (int i = 0; i < part.around; ++i) add(borders[part.border + i]);
      leaves -= static_cast<std::size_t>(part.around) * part.around;
    }
    open.resize(open.size() - f.parts);
    std::sort(borders.begin() + f.border, borders.end());
    f.around = static_cast<int>(borders.size() - f.border);
    open.push_back(&f);
    const double own = f.own(), size = f.size(), around = f.around;
    multiplications += (size * size * size - around * around * around) / 3;
    stored += f.own() * (2 * f.size() - f.own());
    leaves += static_cast<std::size_t>(f.around) * f.around;
    mostLeft = std::max(mostLeft, leaves);
    largest = std::max(largest, static_cast<std::size_t>(f.size()) * f.size());
    (void)own;
  }
  matrix.resize(largest), left.resize(mostLeft), values.resize(stored);
  (void)grid;
}

void NestedElimination::assemble(const Front& f, const Cells<double>& own, const FaceCoefficients& ofOther,
                                 const FaceCoefficients& ofFirst) {
  const int size = f.size();
  std::fill_n(matrix.begin(), size * size, 0);
  for (int e = f.first; e < f.end; ++e) place[e] = e - f.first;
  for (int i = 0; i < f.around; ++i) place[borders[f.border + i]] = f.own() + i;
  const auto at = [&](int row, int column) -> double& { return matrix[place[row] * size + place[column]]; };
  for (int e = f.first; e < f.end; ++e) {
    const int n = cells[e];
    at(e, e) = own[n];
    for (int face = 0; face < 3; ++face) {
      const int after = n + step[face], before = n - step[face];
      if (ofOther[face][n] != 0 || ofFirst[face][n] != 0)
        if (const int other = equation[after]; other >= f.first) at(e, other) = ofOther[face][n], at(other, e) = ofFirst[face][n];
      if (ofOther[face][before] != 0 || ofFirst[face][before] != 0)
        if (const int other = equation[before]; other >= f.end) at(e, other) = ofFirst[face][before], at(other, e) = ofOther[face][before];
    }
  }
}

void NestedElimination::takeOver(const Front& f) {
  const int size = f.size();
  for (int p = 0; p < f.parts; ++p) {
    const Front& part = *open.back();
    open.pop_back();
    const int around = part.around;
    std::vector<int> to(around);
    for (int i = 0; i < around; ++i) to[i] = place[borders[part.border + i]];
    left.resize(left.size() - static_cast<std::size_t>(around) * around);
    const double* from = left.data() + left.size();
    for (int i = 0; i < around; ++i, from += around) {
      double* const row = matrix.data() + to[i] * size;
      for (int c = 0; c < around; ++c) row[to[c]] += from[c];
    }
  }
}

namespace {

struct Matrix {
  double* const values;
  const int size;
  double* operator[](int row) const { return values + static_cast<std::ptrdiff_t>(row) * size; }
};

}  // namespace

static int choosePivots(const Matrix& A, int k, int own, int* places, long& bad) {
  const int last = std::min(k + 4, own);
  for (int p = k; p < last; ++p) {
    int best = p;
    double largest = 10 * std::abs(A[p][p]), border = 0;
    for (int i = p + 1; i < own; ++i)
      if (const double size = std::abs(A[i][p]); size > largest) best = i, largest = size;
    for (int i = own; i < A.size; ++i) border = std::max(border, std::abs(A[i][p]));
    places[p] = best;
    if (best != p) std::swap_ranges(A[p], A[p] + A.size, A[best]);
    double& pivot = A[p][p];
    static const double SMALLEST = getenv("SMALLEST") ? atof(getenv("SMALLEST")) : 1e-3;
    if (std::abs(pivot) < SMALLEST * border) ++bad, pivot = border;
    if (pivot == 0) continue;
    for (int i = p + 1; i < A.size; ++i) {
      double* const a = A[i];
      if (a[p] == 0) continue;
      a[p] /= pivot;
      for (int c = p + 1; c < last; ++c) a[c] -= a[p] * A[p][c];
    }
  }
  return last;
}

ALSO_WIDE static void eliminateFront(const Matrix& A, int own, int* places, long& bad) {
  for (int k = 0; k < own; k += 4) {
    const int last = choosePivots(A, k, own, places, bad), n = last - k;
    double* const u[4] = {A[k], A[n > 1 ? k + 1 : k], A[n > 2 ? k + 2 : k], A[n > 3 ? k + 3 : k]};
    for (int r = 1; r < n; ++r)
      for (int s = 0; s < r; ++s) {
        const double w = u[r][k + s];
        for (int c = last; c < A.size; ++c) u[r][c] -= w * u[s][c];
      }
    const double *const u0 = u[0], *const u1 = u[1], *const u2 = u[2], *const u3 = u[3];
    for (int i = last; i < A.size; ++i) {
      double* const a = A[i];
      const double w0 = a[k], w1 = n > 1 ? a[k + 1] : 0, w2 = n > 2 ? a[k + 2] : 0, w3 = n > 3 ? a[k + 3] : 0;
      if (w0 == 0 && w1 == 0 && w2 == 0 && w3 == 0) continue;
#pragma GCC ivdep
      for (int c = last; c < A.size; ++c) a[c] -= w0 * u0[c] + w1 * u1[c] + w2 * u2[c] + w3 * u3[c];
    }
  }
}

void NestedElimination::eliminate(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst) {
  bad = 0;
  open.clear(), left.clear();
  double* kept = values.data();
  for (const Front& f : fronts) {
    assemble(f, own, ofOther, ofFirst);
    takeOver(f);
    const Matrix A{matrix.data(), f.size()};
    eliminateFront(A, f.own(), places.data() + f.first, bad);
    for (int i = 0; i < f.own(); ++i) kept = std::copy_n(A[i], A.size, kept);
    for (int i = f.own(); i < A.size; ++i) {
      kept = std::copy_n(A[i], f.own(), kept);
      left.insert(left.end(), A[i] + f.own(), A[i] + A.size);
    }
    open.push_back(&f);
  }
}

void NestedElimination::solve(const Cells<double>& of, Cells<double>& solution) {
  for (std::size_t e = 0; e < cells.size(); ++e) unknowns[e] = of[cells[e]];
  const double* kept = values.data();
  for (const Front& f : fronts) {
    double* const x = unknowns.data() + f.first;
    const int own = f.own(), size = f.size();
    for (int i = 0; i < own; ++i) std::swap(x[i], x[places[f.first + i]]);
    for (int i = 0; i < own; ++i, kept += size)
      for (int c = 0; c < i; ++c) x[i] -= kept[c] * x[c];
    for (int i = 0; i < f.around; ++i, kept += own) {
      double sum = 0;
      for (int c = 0; c < own; ++c) sum += kept[c] * x[c];
      unknowns[borders[f.border + i]] -= sum;
    }
  }
  for (auto f = fronts.rbegin(); f != fronts.rend(); ++f) {
    double* const x = unknowns.data() + f->first;
    const int own = f->own(), size = f->size();
    kept -= static_cast<std::size_t>(f->around) * own;
    for (int i = own - 1; i >= 0; --i) {
      kept -= size;
      double sum = x[i];
      for (int c = i + 1; c < own; ++c) sum -= kept[c] * x[c];
      for (int c = own; c < size; ++c) sum -= kept[c] * unknowns[borders[f->border + c - own]];
      x[i] = kept[i] == 0 ? 0 : sum / kept[i];
    }
  }
  solution.fill(0);
  for (std::size_t e = 0; e < cells.size(); ++e) solution[cells[e]] = unknowns[e];
}

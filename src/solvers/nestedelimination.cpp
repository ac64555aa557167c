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
  findBorders();
  exchanged.resize(cells.size()), unknowns.resize(cells.size());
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

void NestedElimination::findBorders() {
  borders.clear(), open.clear();
  place.assign(cells.size(), -1);  // the last front that has an equation on its border
  work = 0;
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
    for (int p = 0; p < f.parts; ++p) {
      const Front& part = *open.back();
      open.pop_back();
      for (int i = 0; i < part.around; ++i) add(borders[part.border + i]);
    }
    std::sort(borders.begin() + f.border, borders.end());
    f.around = static_cast<int>(borders.size() - f.border);
    open.push_back(&f);
    const double size = f.size(), around = f.around;
    work += (size * size * size - around * around * around) / 3;
  }
}

void NestedElimination::findPlaces(const Front& f) {
  for (int e = f.first; e < f.end; ++e) place[e] = e - f.first;
  for (int i = 0; i < f.around; ++i) place[borders[f.border + i]] = f.own() + i;
}

void NestedElimination::assemble(const Front& f, const Cells<double>& own, const FaceCoefficients& ofOther,
                                 const FaceCoefficients& ofFirst) {
  const std::size_t size = f.size();
  matrix.assign(size * size, 0);
  const auto at = [&](int row, int column) -> float& { return matrix[place[column] * size + place[row]]; };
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
  struct Run {
    int from, to, length;
  };
  std::vector<Run> runs;
  for (int p = 0; p < f.parts; ++p) {
    const Front& part = *open.back();
    open.pop_back();
    runs.clear();
    for (int i = 0; i < part.around; ++i) {
      const int to = place[borders[part.border + i]];
      if (!runs.empty() && runs.back().to + runs.back().length == to) ++runs.back().length;
      else runs.push_back({i, to, 1});
    }
    left.resize(left.size() - static_cast<std::size_t>(part.around) * part.around);
    const float* from = left.data() + left.size();
    for (const Run& columns : runs)
      for (int c = 0; c < columns.length; ++c, from += part.around) {
        float* const column = matrix.data() + static_cast<std::size_t>(columns.to + c) * f.size();
        for (const Run& rows : runs)
          for (int i = 0; i < rows.length; ++i) column[rows.to + i] += from[rows.from + i];
      }
  }
}

namespace {

struct Matrix {
  float* const values;
  const int size, own;
  float* operator[](int column) const { return values + static_cast<std::ptrdiff_t>(column) * size; }
};

// Brings the largest coefficient that the front has in its rows for an equation to the diagonal.
int exchange(const Matrix& A, int p) {
  constexpr float SMALLEST = 1e-3F;  // part of the largest coefficient on the border
  const auto smaller = [](float a, float b) { return std::abs(a) < std::abs(b); };
  float* const column = A[p];
  const int best = static_cast<int>(std::max_element(column + p, column + A.own, smaller) - column);
  for (int c = 0; c < A.size; ++c) std::swap(A[c][p], A[c][best]);
  const float border = A.own < A.size ? std::abs(*std::max_element(column + A.own, column + A.size, smaller)) : 0;
  if (std::abs(column[p]) < SMALLEST * border) column[p] = border;
  return best;
}

// Of four columns, which are eliminated by themselves. All other columns follow in one go.
ALSO_WIDE void choosePivots(const Matrix& A, int k, int last, int* exchanged) {
  constexpr float LARGEST = 10;  // coefficient that a pivot of 1 eliminates
  for (int p = k; p < last; ++p) {
    float* const l = A[p];
    const float most = LARGEST * std::abs(l[p]);
    int larger = 0;
    for (int i = p + 1; i < A.size; ++i) larger += std::abs(l[i]) > most;
    exchanged[p] = larger > 0 ? exchange(A, p) : p;
    if (l[p] == 0) continue;
    const float inverse = 1 / l[p];
    for (int i = p + 1; i < A.size; ++i) l[i] *= inverse;
    for (int c = p + 1; c < last; ++c) {
      float* const a = A[c];
      const float u = a[p];
      for (int i = p + 1; i < A.size; ++i) a[i] -= u * l[i];
    }
  }
}

ALSO_WIDE void eliminateFront(const Matrix& A, int* exchanged) {
  for (int k = 0; k < A.own; k += 4) {
    const int last = std::min(k + 4, A.own), n = last - k;
    choosePivots(A, k, last, exchanged);
    const float *const l0 = A[k], *const l1 = A[std::min(k + 1, last - 1)], *const l2 = A[std::min(k + 2, last - 1)],
                *const l3 = A[std::min(k + 3, last - 1)];
    for (int c = last; c < A.size; ++c) {
      float* const a = A[c];
      for (int p = k + 1; p < last; ++p)
        for (int i = k; i < p; ++i) a[p] -= A[i][p] * a[i];
      const float u0 = a[k], u1 = n > 1 ? a[k + 1] : 0, u2 = n > 2 ? a[k + 2] : 0, u3 = n > 3 ? a[k + 3] : 0;
      if (u0 == 0 && u1 == 0 && u2 == 0 && u3 == 0) continue;
#pragma GCC ivdep
      for (int i = last; i < A.size; ++i) a[i] -= u0 * l0[i] + u1 * l1[i] + u2 * l2[i] + u3 * l3[i];
    }
  }
}

}  // namespace

void NestedElimination::eliminate(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst) {
  open.clear(), left.clear(), factors.clear();
  for (const Front& f : fronts) {
    findPlaces(f);
    assemble(f, own, ofOther, ofFirst);
    takeOver(f);
    const Matrix A{matrix.data(), f.size(), f.own()};
    eliminateFront(A, exchanged.data() + f.first);
    factors.insert(factors.end(), A[0], A[A.own]);
    for (int c = A.own; c < A.size; ++c) {
      factors.insert(factors.end(), A[c], A[c] + A.own);
      left.insert(left.end(), A[c] + A.own, A[c] + A.size);
    }
    open.push_back(&f);
  }
}

void NestedElimination::solve(const Cells<double>& of, Cells<double>& solution) {
  for (std::size_t e = 0; e < cells.size(); ++e) unknowns[e] = of[cells[e]];
  const float* factor = factors.data();
  for (const Front& f : fronts) {
    float* const x = unknowns.data() + f.first;
    const int own = f.own(), size = f.size();
    around.assign(f.around, 0);
    for (int p = 0; p < own; ++p) std::swap(x[p], x[exchanged[f.first + p]]);
    for (int p = 0; p < own; ++p, factor += size) {
      for (int i = p + 1; i < own; ++i) x[i] -= factor[i] * x[p];
      for (int i = 0; i < f.around; ++i) around[i] += factor[own + i] * x[p];
    }
    for (int i = 0; i < f.around; ++i) unknowns[borders[f.border + i]] -= around[i];
    factor += static_cast<std::size_t>(own) * f.around;
  }
  for (auto f = fronts.rbegin(); f != fronts.rend(); ++f) {
    float* const x = unknowns.data() + f->first;
    const int own = f->own(), size = f->size();
    for (int c = f->around - 1; c >= 0; --c) {
      factor -= own;
      const float other = unknowns[borders[f->border + c]];
      for (int p = 0; p < own; ++p) x[p] -= factor[p] * other;
    }
    for (int p = own - 1; p >= 0; --p) {
      factor -= size;
      x[p] = factor[p] == 0 ? 0 : x[p] / factor[p];
      for (int i = 0; i < p; ++i) x[i] -= factor[i] * x[p];
    }
  }
  solution.fill(0);
  for (std::size_t e = 0; e < cells.size(); ++e) solution[cells[e]] = unknowns[e];
}

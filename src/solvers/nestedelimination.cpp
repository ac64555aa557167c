#include "solvers/nestedelimination.h"

#include <algorithm>
#include <cmath>
#include <limits>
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
  for (int n = 0; n < grid.nodes(); ++n) depth[n % plane] += isVariable(IBOUND[n]);
  equation = grid.cells<int>(-1);
  cells.clear(), fronts.clear();
  cut({0, 0, grid.NCOL, grid.NROW});
  findBorders();
  exchanged.resize(cells.size()), unknowns.resize(cells.size());
}

// A line with few cells is good, and one that leaves halves of the same size.
int NestedElimination::cut(const Area& a) {
  std::vector<int> byColumn(a.columnEnd - a.column), byRow(a.rowEnd - a.row);
  int all = 0;
  for (int i = a.row; i < a.rowEnd; ++i)
    for (int j = a.column; j < a.columnEnd; ++j) {
      const int d = depth[i * NCOL + j];
      byColumn[j - a.column] += d, byRow[i - a.row] += d, all += d;
    }
  double least = std::numeric_limits<double>::infinity();
  Area first = a, line = a, second = a;
  const auto tryLines = [&](const std::vector<int>& counts, int Area::*begin, int Area::*end) {
    for (int n = 0, before = 0; n < std::ssize(counts); before += counts[n++]) {
      const int after = all - before - counts[n];
      const double cost = double(counts[n]) * std::max(before, after);
      if (before == 0 || after == 0 || cost >= least) continue;
      least = cost;
      first = line = second = a;
      first.*end = line.*begin = a.*begin + n;
      line.*end = second.*begin = a.*begin + n + 1;
    }
  };
  tryLines(byColumn, &Area::column, &Area::columnEnd);
  tryLines(byRow, &Area::row, &Area::rowEnd);
  if (std::isinf(least)) return makeFront(a, 0);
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
  place.assign(cells.size(), -1);  // the last front that has it on its border
  multiplications = 0;
  for (Front& f : fronts) {
    f.border = borders.size();
    const auto add = [&](int e) {
      if (e < f.end || place[e] == f.first) return;
      place[e] = f.first;
      borders.push_back(e);
    };
    for (int e = f.first; e < f.end; ++e) {
      const int n = cells[e], t = n % plane;
      if (t % NCOL > 0) add(equation[n - 1]);
      if (t % NCOL < NCOL - 1) add(equation[n + 1]);
      if (t >= NCOL) add(equation[n - NCOL]);
      if (t + NCOL < plane) add(equation[n + NCOL]);
    }
    for (int p = 0; p < f.parts; ++p, open.pop_back())
      for (int i = 0; i < open.back()->around; ++i) add(borders[open.back()->border + i]);
    std::sort(borders.begin() + static_cast<std::ptrdiff_t>(f.border), borders.end());
    f.around = static_cast<int>(borders.size() - f.border);
    open.push_back(&f);
    multiplications += (std::pow(f.size(), 3) - std::pow(f.around, 3)) / 3;
  }
}

void NestedElimination::assemble(const Front& f, const Cells<double>& own, const FaceCoefficients& ofOther,
                                 const FaceCoefficients& ofFirst) {
  for (int e = f.first; e < f.end; ++e) place[e] = e - f.first;
  for (int i = 0; i < f.around; ++i) place[borders[f.border + i]] = f.own() + i;
  const auto size = static_cast<std::size_t>(f.size());
  matrix.assign(size * size, 0);
  const auto set = [&](int row, int column, double value) { matrix[place[column] * size + place[row]] = static_cast<float>(value); };
  for (int e = f.first; e < f.end; ++e) {
    const int n = cells[e];
    set(e, e, own[n]);
    for (int face = 0; face < 3; ++face) {
      const int m = n - step[face];
      if (ofOther[face][n] != 0 || ofFirst[face][n] != 0)
        if (const int other = equation[n + step[face]]; other >= f.first)
          set(e, other, ofOther[face][n]), set(other, e, ofFirst[face][n]);
      if (ofOther[face][m] != 0 || ofFirst[face][m] != 0)
        if (const int other = equation[m]; other >= f.end) set(other, e, ofOther[face][m]), set(e, other, ofFirst[face][m]);
    }
  }
}

// What lies last in `left`.
void NestedElimination::takeOver(const Front& part, int size) {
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
      float* const column = matrix.data() + static_cast<std::size_t>(columns.to + c) * size;
      for (const Run& rows : runs)
        for (int i = 0; i < rows.length; ++i) column[rows.to + i] += from[rows.from + i];
    }
}

namespace {

struct FrontMatrix {
  float* const values;
  const int size, own;
  float* operator[](int column) const { return values + static_cast<std::ptrdiff_t>(column) * size; }
};

// Brings the largest coefficient that own rows have for an equation to the diagonal. Returns where it was.
int findPivot(const FrontMatrix& A, int p) {
  constexpr float SMALLEST = 1e-3F;  // part of the largest one on the border
  const auto isSmaller = [](float a, float b) { return std::abs(a) < std::abs(b); };
  float* const column = A[p];
  const int best = static_cast<int>(std::max_element(column + p, column + A.own, isSmaller) - column);
  for (int c = 0; c < A.size; ++c) std::swap(A[c][p], A[c][best]);
  const float onBorder = A.own < A.size ? std::abs(*std::max_element(column + A.own, column + A.size, isSmaller)) : 0;
  if (std::abs(column[p]) < SMALLEST * onBorder) column[p] = onBorder;
  return best;
}

// Of a few columns, which are eliminated by themselves. All others follow in one go.
ALSO_WIDE void choosePivots(const FrontMatrix& A, int first, int end, int* exchanged) {
  constexpr float LARGEST = 10;  // coefficient that a pivot of 1 eliminates
  for (int p = first; p < end; ++p) {
    float* const l = A[p];
    const float most = LARGEST * std::abs(l[p]);
    int larger = 0;
    for (int i = p + 1; i < A.size; ++i) larger += std::abs(l[i]) > most;
    exchanged[p] = larger > 0 ? findPivot(A, p) : p;
    if (l[p] == 0) continue;
    const float inverse = 1 / l[p];
    for (int i = p + 1; i < A.size; ++i) l[i] *= inverse;
    for (int c = p + 1; c < end; ++c) {
      float* const a = A[c];
      const float u = a[p];
      for (int i = p + 1; i < A.size; ++i) a[i] -= u * l[i];
    }
  }
}

ALSO_WIDE void eliminateOwn(const FrontMatrix& A, int* exchanged) {
  for (int k = 0; k < A.own; k += 4) {
    const int end = std::min(k + 4, A.own), last = end - 1;
    choosePivots(A, k, end, exchanged);
    const float *const l0 = A[k], *const l1 = A[std::min(k + 1, last)], *const l2 = A[std::min(k + 2, last)], *const l3 = A[last];
    for (int c = end; c < A.size; ++c) {
      float* const a = A[c];
      for (int p = k + 1; p < end; ++p)
        for (int i = k; i < p; ++i) a[p] -= A[i][p] * a[i];
      const float u0 = a[k], u1 = k + 1 < end ? a[k + 1] : 0, u2 = k + 2 < end ? a[k + 2] : 0, u3 = k + 3 < end ? a[k + 3] : 0;
      if (u0 == 0 && u1 == 0 && u2 == 0 && u3 == 0) continue;
#pragma GCC ivdep
      for (int i = end; i < A.size; ++i) a[i] -= u0 * l0[i] + u1 * l1[i] + u2 * l2[i] + u3 * l3[i];
    }
  }
}

}  // namespace

void NestedElimination::eliminate(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst) {
  open.clear(), left.clear(), factors.clear();
  for (const Front& f : fronts) {
    assemble(f, own, ofOther, ofFirst);
    for (int p = 0; p < f.parts; ++p, open.pop_back()) takeOver(*open.back(), f.size());
    const FrontMatrix A{matrix.data(), f.size(), f.own()};
    eliminateOwn(A, exchanged.data() + f.first);
    factors.insert(factors.end(), A[0], A[A.own]);
    for (int c = A.own; c < A.size; ++c) {
      factors.insert(factors.end(), A[c], A[c] + A.own);
      left.insert(left.end(), A[c] + A.own, A[c] + A.size);
    }
    open.push_back(&f);
  }
}

void NestedElimination::solve(const Cells<double>& rightSide, Cells<double>& solution) {
  for (std::size_t e = 0; e < cells.size(); ++e) unknowns[e] = static_cast<float>(rightSide[cells[e]]);
  const float* factor = factors.data();
  for (const Front& f : fronts) {
    float* const x = unknowns.data() + f.first;
    onBorder.assign(static_cast<std::size_t>(f.around), 0);
    for (int p = 0; p < f.own(); ++p) std::swap(x[p], x[exchanged[f.first + p]]);
    for (int p = 0; p < f.own(); ++p, factor += f.size()) {
      for (int i = p + 1; i < f.own(); ++i) x[i] -= factor[i] * x[p];
      for (int i = 0; i < f.around; ++i) onBorder[i] += factor[f.own() + i] * x[p];
    }
    for (int i = 0; i < f.around; ++i) unknowns[borders[f.border + i]] -= onBorder[i];
    factor += static_cast<std::ptrdiff_t>(f.own()) * f.around;
  }
  for (auto f = fronts.rbegin(); f != fronts.rend(); ++f) {
    float* const x = unknowns.data() + f->first;
    for (int c = f->around - 1; c >= 0; --c) {
      factor -= f->own();
      const float other = unknowns[borders[f->border + c]];
      for (int p = 0; p < f->own(); ++p) x[p] -= factor[p] * other;
    }
    for (int p = f->own() - 1; p >= 0; --p) {
      factor -= f->size();
      x[p] = factor[p] == 0 ? 0 : x[p] / factor[p];
      for (int i = 0; i < p; ++i) x[i] -= factor[i] * x[p];
    }
  }
  solution.fill(0);
  for (std::size_t e = 0; e < cells.size(); ++e) solution[cells[e]] = unknowns[e];
}

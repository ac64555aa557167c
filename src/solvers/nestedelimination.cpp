/*
 * Solves a sparse system of cells and shared levels directly, in single precision. plan divides
 * the grid into fronts, numbers the equations in the order of their elimination and finds out how
 * much memory that takes; it has to run before solve, and again when the pattern of variable cells
 * or level members changes. solve goes through the fronts in that order: each is assembled, takes
 * over what earlier ones left on a stack, is eliminated and leaves its border block there. At last
 * substitute reads the factors backwards to get the unknowns.
 */
#include "solvers/nestedelimination.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "flow/flowpackage.h"
#include "solvers/wide.h"

namespace {

// Nearly all time goes into a -= l u. The numbers of a tile of a stay in registers all the while.
constexpr int ROWS = 32, COLUMNS = 8;

}  // namespace

void NestedElimination::plan(const Grid& grid, const Flow& flow) {
  const auto isVariable = [](int status) { return status > 0; };
  // Coefficients aren't part of the plan. A status that goes from 1 to 2 changes nothing here, but
  // one that goes from 1 to 0 does, and so do other member cells. Stiffness and conductance are
  // read anew by addLevel.
  if (isPlanned && std::ranges::equal(IBOUND.all(), flow.IBOUND.all(), {}, isVariable, isVariable) &&
      std::ranges::equal(levels, flow.levels, {}, &SharedLevel::end, &SharedLevel::end) &&
      std::ranges::equal(members, flow.members, {}, &SharedLevel::Member::cell, &SharedLevel::Member::cell))
    return;
  isPlanned = false;  // nor will it be if there isn't enough memory
  IBOUND = flow.IBOUND, levels = flow.levels, members = flow.members;
  NCOL = grid.NCOL, plane = grid.plane();
  step = {stepTo(Face::Right, grid), stepTo(Face::Front, grid), stepTo(Face::Lower, grid)};
  depth.assign(static_cast<std::size_t>(plane), 0);
  for (int n = 0; n < grid.nodes(); ++n) depth[n % plane] += isVariable(IBOUND[n]);
  equation = grid.cells<int>(-1);
  cells.clear(), fronts.clear();
  std::vector<Level> found = findLevels();
  // The order matters: cut numbers the equations and shuffles the levels, the sort makes found[i]
  // belong to levels[i] again, which findLinks relies on, and findBorders needs the links.
  cut({0, 0, grid.NCOL, grid.NROW}, found);
  std::ranges::sort(found, {}, &Level::number);
  findLinks(found);
  findBorders();
  unknowns.resize(cells.size());
  isPlanned = true;
}

std::vector<NestedElimination::Level> NestedElimination::findLevels() const {
  std::vector<Level> found;
  auto m = members.begin();
  for (const SharedLevel& level : levels) {
    Area a{NCOL, plane, 0, 0};
    for (const auto end = members.begin() + static_cast<std::ptrdiff_t>(level.end); m < end; ++m) {
      const int row = m->cell % plane / NCOL, column = m->cell % NCOL;
      a = {std::min(a.column, column), std::min(a.row, row), std::max(a.columnEnd, column + 1), std::max(a.rowEnd, row + 1)};
    }
    found.push_back({found.size(), a});
  }
  return found;
}

// A line with few cells is good, and one that leaves halves of the same size.
int NestedElimination::cut(const Area& a, std::span<Level> within) {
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
    // The cost is the number of cells on the line times that on the larger side. With 5 columns, 3
    // rows and one layer, the middle column costs 3·6 = 18 and the middle row 5·5 = 25, so the
    // column becomes the line. An empty line between two parts costs 0. Of equal costs the first
    // stays, columns before rows.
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
  if (std::isinf(least)) return makeFront(a, within, 0);
  const auto isIn = [](const Area& area) {
    return [&area](const Level& level) {
      const Area& b = level.area;
      return b.column >= area.column && b.columnEnd <= area.columnEnd && b.row >= area.row && b.rowEnd <= area.rowEnd;
    };
  };
  // Levels whose cells lie within one half go down with it. The others touch the line or lie on
  // both sides of it, and their equations have to wait until both halves are done.
  const auto beyond = std::stable_partition(within.begin(), within.end(), isIn(first));
  const auto between = std::stable_partition(beyond, within.end(), isIn(second));
  // Both halves have to be numbered before the line, since the numbers are the order of
  // elimination. The second cut is an argument of makeFront and so runs before its body.
  const int parts = cut(first, {within.begin(), beyond});
  return makeFront(line, {between, within.end()}, parts + cut(second, {beyond, between}));
}

int NestedElimination::makeFront(const Area& a, std::span<Level> within, int parts) {
  const int first = static_cast<int>(cells.size());
  for (int i = a.row; i < a.rowEnd; ++i)
    for (int j = a.column; j < a.columnEnd; ++j)
      for (int n = i * NCOL + j; n < IBOUND.size(); n += plane)
        if (IBOUND[n] > 0) equation[n] = static_cast<int>(cells.size()), cells.push_back(n);
  for (Level& level : within) level.equation = static_cast<int>(cells.size()), cells.push_back(-1);
  const int end = static_cast<int>(cells.size());
  // A line without equations makes no front. The fronts of its halves are then passed on as parts
  // of the next line that has some.
  if (first == end) return parts;
  fronts.push_back({first, end, parts});
  return 1;
}

void NestedElimination::findLinks(const std::vector<Level>& found) {
  links.clear();
  std::size_t m = 0;
  for (std::size_t i = 0; i < levels.size(); ++i)
    for (; m < levels[i].end; ++m)
      if (const int e = equation[members[m].cell]; e >= 0) links.push_back({e, found[i].equation, m});
  for (std::size_t i = 0; i < levels.size(); ++i) links.push_back({found[i].equation, found[i].equation, i});
  std::ranges::stable_sort(links, {}, &Link::equation);
}

void NestedElimination::findBorders() {
  borders.clear(), open.clear();
  place.assign(cells.size(), -1);  // the last front that has it on its border
  multiplications = 0;
  auto link = links.begin();
  std::size_t ofFactors = 0, ofMatrix = 0, ofLeft = 0, mostLeft = 0;
  for (Front& f : fronts) {
    f.border = borders.size();
    const auto add = [&](int e) {
      if (e < f.end || place[e] == f.first) return;
      place[e] = f.first;
      borders.push_back(e);
    };
    for (; link != links.end() && link->equation < f.end; ++link) add(link->level);
    for (int e = f.first; e < f.end; ++e) {
      const int n = cells[e], t = n % plane;
      if (n < 0) continue;
      // Without these tests a cell at the edge would find the end of another row as its neighbour.
      // Cells above and below aren't looked up, as they are in the same front.
      if (t % NCOL > 0) add(equation[n - 1]);
      if (t % NCOL < NCOL - 1) add(equation[n + 1]);
      if (t >= NCOL) add(equation[n - NCOL]);
      if (t + NCOL < plane) add(equation[n + NCOL]);
    }
    // What is left to this front is on top of the stack, because both halves come right before
    // their line.
    for (int p = 0; p < f.parts; ++p, open.pop_back()) {
      for (int i = 0; i < open.back()->around; ++i) add(borders[open.back()->border + i]);
      ofLeft -= open.back()->leaves();
    }
    std::sort(borders.begin() + static_cast<std::ptrdiff_t>(f.border), borders.end());
    f.around = static_cast<int>(borders.size() - f.border);
    open.push_back(&f);
    // A full matrix takes about size³/3, and the border's share of that falls to later fronts.
    // With 20 own equations and 10 around, (27000 − 1000)/3 is about 8667.
    multiplications += (std::pow(f.size(), 3) - std::pow(f.around, 3)) / 3;
    const auto size = static_cast<std::size_t>(f.size());
    const auto first = static_cast<std::size_t>(f.own());
    ofFactors += first * (first + 1) / 2 + first * f.around;
    ofMatrix = std::max(ofMatrix, (size + 1 + COLUMNS) * size + ROWS);  // the last tile can reach beyond it
    mostLeft = std::max(mostLeft, ofLeft += f.leaves());
  }
  for (auto [values, size] : {std::pair{&factors, ofFactors}, {&matrix, ofMatrix}, {&left, mostLeft}}) {
    if (values->size() >= size) continue;
    *values = {};  // gives back what it had first
    values->resize(size);
  }
}

void NestedElimination::assemble(const Front& f, const Cells<double>& own, const FaceCoefficients& ofOther,
                                 const FaceCoefficients& ofFirst, const Cells<double>& rightSide) {
  // From here on place is the position in this front. Entries of equations outside it are left
  // over from earlier use and must not be looked up.
  for (int e = f.first; e < f.end; ++e) place[e] = e - f.first;
  for (int i = 0; i < f.around; ++i) place[borders[f.border + i]] = f.own() + i;
  const auto size = static_cast<std::size_t>(f.size());
  std::fill_n(matrix.data(), size * (size + 1), 0.F);
  const auto set = [&](int row, int column, double value) { matrix[place[column] * size + place[row]] = static_cast<float>(value); };
  for (int e = f.first; e < f.end; ++e) {
    const int n = cells[e];
    if (n < 0) continue;
    set(e, e, own[n]);
    matrix[size * size + place[e]] = static_cast<float>(rightSide[n]);
    // A face has its two coefficients at its first cell. Between two own cells they are set from
    // there, so the look back to m takes border equations alone. A neighbour numbered below
    // f.first is already eliminated, and its share comes through takeOver; the −1 of cells without
    // an equation fails the same tests.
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

// A level falls by what the cells take from it, divided by its stiffness.
void NestedElimination::addLevel(const Link& link, const Flow& flow, int size) {
  const auto at = [&](int row, int column) -> float& { return matrix[static_cast<std::size_t>(place[column]) * size + place[row]]; };
  if (link.equation == link.level) {
    // Set in the front that owns the level. On the border of earlier fronts this place starts at
    // 0, or takeOver would count the stiffness again.
    at(link.level, link.level) = static_cast<float>(flow.levels[link.number].stiffness);
    return;
  }
  const auto C = static_cast<float>(flow.members[link.number].conductance);
  at(link.equation, link.level) -= C, at(link.level, link.equation) -= C;
}

void NestedElimination::takeOver(const Front& part, int size) {
  runs.clear();
  for (int i = 0; i < part.around; ++i) {
    const int to = place[borders[part.border + i]];
    if (!runs.empty() && runs.back().to + runs.back().length == to) ++runs.back().length;
    else runs.push_back({i, to, 1});
  }
  // The front that left its numbers last is taken over first, so going back by their count finds
  // where they begin. The columns follow in the order of its border, then its right side, which
  // add(size) puts into the last column.
  const float* from = leftEnd -= part.leaves();
  const auto add = [&](int column) {
    float* const to = matrix.data() + static_cast<std::size_t>(column) * size;
    for (const Run& rows : runs)
      for (int i = 0; i < rows.length; ++i) to[rows.to + i] += from[rows.from + i];
    from += part.around;
  };
  for (const Run& columns : runs)
    for (int c = 0; c < columns.length; ++c) add(columns.to + c);
  add(size);
}

namespace {

struct FrontMatrix {  // the right side is its last column
  float* const values;
  const int size, own;
  float* operator[](int column) const { return values + static_cast<std::ptrdiff_t>(column) * size; }
};

// Brings the largest coefficient that own rows have for an equation to the diagonal.
void findPivot(const FrontMatrix& A, int p) {
  constexpr float SMALLEST = 1e-3F;  // part of the largest one on the border
  const auto isSmaller = [](float a, float b) { return std::abs(a) < std::abs(b); };
  float* const column = A[p];
  const int best = static_cast<int>(std::max_element(column + p, column + A.own, isSmaller) - column);
  // Whole rows change places, with the multipliers found so far and the right side, so that
  // earlier steps still fit. Columns stay, and with them the order of the unknowns. Border rows
  // can't be chosen, since they belong to equations that later fronts complete.
  for (int c = 0; c <= A.size; ++c) std::swap(A[c][p], A[c][best]);
  const float onBorder = A.own < A.size ? std::abs(*std::max_element(column + A.own, column + A.size, isSmaller)) : 0;
  if (std::abs(column[p]) < SMALLEST * onBorder) column[p] = onBorder;
}

// Of the columns from `first` to `end`. Those up to `last` follow.
ALSO_WIDE void choosePivots(const FrontMatrix& A, int first, int end, int last) {
  constexpr float LARGEST = 10;  // coefficient that a pivot of 1 eliminates
  for (int p = first; p < end; ++p) {
    float* const l = A[p];
    const float most = LARGEST * std::abs(l[p]);
    int larger = 0;
    for (int i = p + 1; i < A.size; ++i) larger += std::abs(l[i]) > most;
    // Other rows are looked at when a multiplier would exceed 10. With a pivot of 0, any other
    // number below it is enough for that, so a pivot that is 0 afterwards has nothing to
    // eliminate.
    if (larger > 0) findPivot(A, p);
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

struct Tile {  // begins there in a larger matrix, whose columns are so long
  float* values;
  std::ptrdiff_t length;
};

ALSO_WIDEST void subtractProduct(const Tile& a, const float* l, const Tile& u, int count) {
  float kept[COLUMNS][ROWS];
  for (int c = 0; c < COLUMNS; ++c)
    for (int i = 0; i < ROWS; ++i) kept[c][i] = a.values[c * a.length + i];
  for (int p = 0; p < count; ++p, l += ROWS)
    for (int c = 0; c < COLUMNS; ++c)
      for (int i = 0; i < ROWS; ++i) kept[c][i] -= u.values[c * u.length + p] * l[i];
  for (int c = 0; c < COLUMNS; ++c)
    for (int i = 0; i < ROWS; ++i) a.values[c * a.length + i] = kept[c][i];
}

// Where less than a tile is left of a, others must not change.
void subtractProduct(const Tile& a, int rows, int columns, const float* l, const Tile& u, int count) {
  if (rows >= ROWS && columns >= COLUMNS) return subtractProduct(a, l, u, count);
  rows = std::min(rows, ROWS), columns = std::min(columns, COLUMNS);
  // The product is made on a full tile, and what belongs to a is copied back. Rows of l and
  // columns of u beyond the edge are read all the same, so there has to be memory behind them;
  // findBorders adds it to the matrix.
  float part[COLUMNS * ROWS] = {};
  for (int c = 0; c < columns; ++c) std::copy_n(a.values + c * a.length, rows, part + c * ROWS);
  subtractProduct({part, ROWS}, l, u, count);
  for (int c = 0; c < columns; ++c) std::copy_n(part + c * ROWS, rows, a.values + c * a.length);
}

// Eliminates pivots, whose own rows are done, from rows below them.
void eliminateFrom(const FrontMatrix& A, int pivot, int end, int row, int rowEnd, int column, int columnEnd) {
  constexpr int MOST = 128;
  float l[MOST * ROWS];
  for (; pivot < end; pivot += MOST) {
    const int count = std::min(end - pivot, MOST);
    for (int i = row; i < rowEnd; i += ROWS) {
      for (int p = 0; p < count; ++p) std::copy_n(A[pivot + p] + i, ROWS, l + p * ROWS);
      for (int c = column; c < columnEnd; c += COLUMNS)
        subtractProduct({A[c] + i, A.size}, rowEnd - i, columnEnd - c, l, {A[c] + pivot, A.size}, count);
    }
  }
}

// And from each other's rows, all at once: by the inverse of their triangle.
void eliminateFromPivots(const FrontMatrix& A, int first, int count, int column, int columnEnd) {
  float l[ROWS * ROWS] = {};  // 1 less that
  // Gives l = 1 − L⁻¹ column by column, so that a − l·a is L⁻¹·a. With 2 pivots and a multiplier
  // of 0.5, the numbers 4 and 3 become 4 and 3 − 0.5·4 = 1.
  for (int c = 0; c < count; ++c) {
    float* const x = l + c * ROWS;
    std::copy(A[first + c] + first + c + 1, A[first + c] + first + count, x + c + 1);
    for (int p = c + 1; p < count; ++p)
      for (int i = p + 1; i < count; ++i) x[i] -= A[first + p][first + i] * x[p];
  }
  float u[COLUMNS * ROWS] = {};
  for (int c = column; c < columnEnd; c += COLUMNS) {
    const int columns = std::min(COLUMNS, columnEnd - c);
    for (int n = 0; n < columns; ++n) std::copy_n(A[c + n] + first, count, u + n * ROWS);
    subtractProduct({A[c] + first, A.size}, count, columns, l, {u, ROWS}, count);
  }
}

// What the pivots change in these columns.
void follow(const FrontMatrix& A, int first, int end, int column, int columnEnd) {
  // With pivots 0 to 39, the first 32 are finished and taken from rows 32 to 39, then the other 8
  // are finished. Rows from 40 on get all 40 together, which needs the pivots' own rows to be
  // final.
  for (int p = first; p < end; p += ROWS) {
    const int next = std::min(p + ROWS, end);
    eliminateFromPivots(A, p, next - p, column, columnEnd);
    eliminateFrom(A, p, next, next, end, column, columnEnd);
  }
  eliminateFrom(A, first, end, end, A.size, column, columnEnd);
}

// Half of the columns, and then the others, which have followed.
void eliminateOwn(const FrontMatrix& A, int first, int end) {
  constexpr int FEW = 8;
  if (end - first <= FEW) return choosePivots(A, first, end, end);
  const int middle = first + ((end - first) / 2 + FEW - 1) / FEW * FEW;
  eliminateOwn(A, first, middle);
  // The second half needs this before its pivots can be chosen. Columns from `end` on wait for the
  // caller.
  follow(A, first, middle, middle, end);
  eliminateOwn(A, middle, end);
}

void eliminateOwn(const FrontMatrix& A) {
  if (A.size <= ROWS) return choosePivots(A, 0, A.own, A.size + 1);
  eliminateOwn(A, 0, A.own);
  follow(A, 0, A.own, A.own, A.size + 1);
}

}  // namespace

void NestedElimination::solve(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst,
                              const Cells<double>& rightSide, const Flow& flow, Cells<double>& x) {
  const DenormalsAreZero fast;  // far cells have next to nothing to do with each other
  open.clear();
  leftEnd = left.data();
  float* factor = factors.data();
  auto link = links.begin();
  for (const Front& f : fronts) {
    assemble(f, own, ofOther, ofFirst, rightSide);
    for (; link != links.end() && link->equation < f.end; ++link) addLevel(*link, flow, f.size());
    for (int p = 0; p < f.parts; ++p, open.pop_back()) takeOver(*open.back(), f.size());
    const FrontMatrix A{matrix.data(), f.size(), f.own()};
    eliminateOwn(A);
    // The upper triangle, then the own rows of the border columns. substitute steps back by the
    // same lengths, so the two have to change together.
    for (int c = 0; c < A.size; ++c) factor = std::copy_n(A[c], std::min(c + 1, A.own), factor);
    std::copy_n(A[A.size], A.own, unknowns.data() + f.first);
    // What the parts left is in the matrix by now, so this can write over their place on the
    // stack.
    for (int c = A.own; c <= A.size; ++c) leftEnd = std::copy_n(A[c] + A.own, f.around, leftEnd);
    open.push_back(&f);
  }
  substitute(factor);
  x.fill(0);
  for (std::size_t e = 0; e < cells.size(); ++e)
    if (cells[e] >= 0) x[cells[e]] = unknowns[e];
}

// Back from the last front, behind whose factors this is.
void NestedElimination::substitute(const float* factor) {
  for (auto f = fronts.rbegin(); f != fronts.rend(); ++f) {
    float* const x = unknowns.data() + f->first;
    for (int c = f->around - 1; c >= 0; --c) {
      factor -= f->own();
      // Border equations have higher numbers, and their fronts come earlier in this direction, so
      // their unknowns are final.
      const float other = unknowns[borders[f->border + c]];
      for (int p = 0; p < f->own(); ++p) x[p] -= factor[p] * other;
    }
    for (int p = f->own() - 1; p >= 0; --p) {
      factor -= p + 1;
      // A pivot of 0 means that the equation had nothing left. Its unknown becomes 0 and then
      // changes no other.
      x[p] = factor[p] == 0 ? 0 : x[p] / factor[p];
      for (int i = 0; i < p; ++i) x[i] -= factor[i] * x[p];
    }
  }
}

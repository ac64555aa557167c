#include "transport/dispersion/redblack.h"

#include <algorithm>
#include <cmath>

#include "solvers/row.h"
#include "solvers/wide.h"

namespace {

using Step = std::array<int, 3>;
constexpr Step minus(const Step& a, const Step& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }

// Neighbours along the first axis come first: subgrids of less than three dimensions have the first ones alone.
constexpr std::array<Step, 6> NEIGHBOURS = {{{-1, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0, 0, -1}, {0, 0, 1}}};
// The black cells before a black one that S couples it with, likewise. The first is in the same line.
constexpr std::array<Step, 9> BEFORE = {
    {{-2, 0, 0}, {1, -1, 0}, {-1, -1, 0}, {0, -2, 0}, {0, 1, -1}, {1, 0, -1}, {-1, 0, -1}, {0, -1, -1}, {0, 0, -2}}};
constexpr int COUNTBEFORE[] = {1, 1, 4, 9};  // by the number of axes
int findBefore(const Step& s) { return static_cast<int>(std::ranges::find(BEFORE, s) - BEFORE.begin()); }

// The coefficients of a line with each of its neighbours.
struct Coefficients {
  const double* a;  // those with the first neighbour; those with the next ones follow
  int neighbours;
  int count;  // cells
};

// Along a line, whose neighbours are at x[0], x[1]...:
//   y += sign · Σ a·x
// Four neighbours at a time, so that y isn't fetched and stored for each.
template <int sign>
[[gnu::always_inline]] inline void sum(double* y, const Coefficients& c, const double* const* x) {
  const int n = c.count;
  const double* a = c.a;
  int k = 0;
  for (; k + 4 <= c.neighbours; k += 4, a += 4 * n) {
    const double *x0 = x[k], *x1 = x[k + 1], *x2 = x[k + 2], *x3 = x[k + 3];
#pragma GCC ivdep
    for (int j = 0; j < n; ++j)
      y[j] += sign * ((a[j] * x0[j] + a[j + n] * x1[j]) + (a[j + 2 * n] * x2[j] + a[j + 3 * n] * x3[j]));
  }
  for (; k < c.neighbours; ++k, a += n) {
    const double* xk = x[k];
#pragma GCC ivdep
    for (int j = 0; j < n; ++j) y[j] += sign * a[j] * xk[j];
  }
}
ALSO_WIDE void add(double* y, const Coefficients& c, const double* const* x) { sum<1>(y, c, x); }
ALSO_WIDE void subtract(double* y, const Coefficients& c, const double* const* x) { sum<-1>(y, c, x); }
//   x −= a·y for each x
ALSO_WIDE void subtractFrom(double* const* x, const Coefficients& c, const double* y) {
  const int n = c.count;
  for (int k = 0; k < c.neighbours; ++k) {
    const double* a = c.a + k * n;
    double* xk = x[k];
#pragma GCC ivdep
    for (int j = 0; j < n; ++j) xk[j] -= a[j] * y[j];
  }
}

ALSO_WIDE double dot(const double* x, const double* y, int count) { return sumOfProducts(x, y, count); }
// x += α·u, r −= α·w, w = r. Returns Σ D·r².
ALSO_WIDE double moveLine(double alpha, int count, double* x, double* r, const double* u, double* w, const double* D) {
#pragma GCC ivdep
  for (int j = 0; j < count; ++j) {
    x[j] += alpha * u[j];
    r[j] -= alpha * w[j];
    w[j] = r[j] * D[j];
  }
  const double rr = dot(r, w, count);
  std::copy_n(r, count, w);
  return rr;
}
// u = w + β·u, w = diagonal·u. Returns u·w.
ALSO_WIDE double turnLine(double beta, int count, double* u, double* w, const double* diagonal) {
#pragma GCC ivdep
  for (int j = 0; j < count; ++j) {
    u[j] = w[j] + beta * u[j];
    w[j] = diagonal[j] * u[j];
  }
  return dot(u, w, count);
}

}  // namespace

RedBlackEquations::RedBlackEquations(const Subgrid& subgrid, int IDIREC) {
  constexpr std::array<Axis, 3> orders[] = {{COLUMN, ROW, LAYER}, {COLUMN, LAYER, ROW}, {ROW, COLUMN, LAYER},
                                            {ROW, LAYER, COLUMN}, {LAYER, COLUMN, ROW}, {LAYER, ROW, COLUMN}};
  const std::array<int, 3> size = {subgrid.NSCOL, subgrid.NSROW, subgrid.NSLAY};
  const auto many = [&](Axis axis) { return size[axis] > 1; };
  order = orders[IDIREC - 1];
  std::stable_partition(order.begin(), order.end(), many);
  const auto axes = static_cast<int>(std::ranges::count_if(order, many));
  for (int a = 0; a < 3; ++a) step[a] = subgrid.step(highSide(order[a]));

  length = size[order[0]];
  half = length / 2 + 1 + length % 2;
  plane = half * size[order[1]];
  for (int z = 0; z < size[order[2]]; ++z)
    for (int y = 0; y < size[order[1]]; ++y)
      lines.push_back({y * step[1] + z * step[2], y * half + z * plane, (y + z) % 2, 1 - (y + z) % 2});

  around = 2 * axes;
  before = COUNTBEFORE[axes];
  const int margin = 2 * plane + 1;  // loops look so far beyond the first place and the last
  const auto room = [&](int values) { return Colour(values * margin, size[order[2]] * plane / margin + 1); };
  for (Colour* c : {&redScale, &blackScale, &diagonal, &D, &red, &x, &r, &u, &w}) *c = room(1);
  coupling = room(around);
  L = room(before);
}

// Calls work(cell, place) for the cells of a colour.
template <class Work>
void RedBlackEquations::forCells(int Line::*colour, Work work) const {
  for (const Line& line : lines)
    for (int j = line.*colour, i = line.start; j < length; j += 2, ++i) work(line.cell + j * step[0], i);
}

// How many places one goes to the cell at `s`, when the cells that one starts from begin at `first` in their line.
int RedBlackEquations::away(const Step& s, int first) const {
  return s[2] * plane + s[1] * half + ((first + s[0]) >> 1);
}
// Where the values lie that the cells of a line find at each step.
template <class Values, std::size_t N>
auto RedBlackEquations::find(Values& values, const std::array<Step, N>& steps, const Line& line, int first) const {
  std::array<decltype(&values[0]), N> found;
  for (std::size_t k = 0; k < N; ++k) found[k] = &values[line.start + away(steps[k], first)];
  return found;
}

// Entries of L in the rows of the cells at `s`.
double* RedBlackEquations::entries(const Line& line, const Step& s, int first, int entry) {
  return L.data() + (line.start + s[2] * plane + s[1] * half) * before + entry * half + ((first + s[0]) >> 1);
}

void RedBlackEquations::take(const Cells<double>& all, const std::array<const Cells<Real>*, 3>& principal,
                             double weight) {
  forCells(&Line::red, [&](int n, int i) { redScale[i] = 1 / std::sqrt(all[n]); });
  forCells(&Line::black, [&](int n, int i) { diagonal[i] = all[n]; });
  for (const Line& line : lines)
    for (int k = 0; k < around; ++k) {
      const int a = k / 2, back = k % 2 == 0 ? step[a] : 0;
      const Cells<Real>& D = *principal[order[a]];
      double* c = coupling.data() + line.start * around + k * half;
      for (int j = line.red, i = line.start; j < length; j += 2, ++i, ++c)
        *c = weight * D[line.cell + j * step[0] - back] * redScale[i];
    }
  reduce();
  factor();
  scale();
}

// S: its diagonal in D, what is before that in L. A red cell couples its neighbours with each other.
void RedBlackEquations::reduce() {
  D = diagonal;
  L.fill(0);
  for (const Line& line : lines) {
    const double* c = coupling.data() + line.start * around;
    for (int k = 0; k < around; ++k) {
      double* own = &D[line.start + away(NEIGHBOURS[k], line.red)];
      for (int j = 0; j < half; ++j) own[j] -= c[k * half + j] * c[k * half + j];
      for (int m = 0; m < around; ++m) {
        const int entry = findBefore(minus(NEIGHBOURS[m], NEIGHBOURS[k]));
        if (entry == 9) continue;  // k precedes m
        double* l = entries(line, NEIGHBOURS[k], line.red, entry);
        for (int j = 0; j < half; ++j) l[j] -= c[k * half + j] * c[m * half + j];
      }
    }
  }
}

// L·D⁻¹·Lᵀ, where the diagonal of L is D.
void RedBlackEquations::factor() {
  // Eliminating a cell couples those behind it, p and q, with each other.
  struct Pair {
    int p, q;
    int entry;  // in the row of p; 9 when L has none for them
  };
  std::vector<Pair> pairs;
  for (int p = 0; p < before; ++p)
    for (int q = 0; q < before; ++q) {
      const int entry = findBefore(minus(BEFORE[p], BEFORE[q]));
      const bool coupled = entry < 9 || findBefore(minus(BEFORE[q], BEFORE[p])) < 9;
      if (entry < 9 || (!coupled && p < q)) pairs.push_back({p, q, entry});
    }

  for (const Line& line : lines) {
    std::array<double*, 9> row{}, diagonals{};  // of the cells behind
    for (int p = 0; p < before; ++p) {
      const Step behind = minus({}, BEFORE[p]);
      row[p] = entries(line, behind, line.black, 0);
      diagonals[p] = &D[line.start + away(behind, line.black)];
    }
    for (int j = 0; j < half; ++j) {
      const double pivot = D[line.start + j];
      if (pivot == 0) continue;  // an empty place
      std::array<double, 9> l{};
      for (int p = 0; p < before; ++p) {
        l[p] = row[p][p * half + j];
        diagonals[p][j] -= l[p] * l[p] / pivot;
      }
      for (const Pair& pair : pairs) {
        const double g = l[pair.p] * l[pair.q] / pivot;
        if (g == 0) continue;
        if (pair.entry < 9) row[pair.p][pair.entry * half + j] -= g;
        else diagonals[pair.p][j] -= g, diagonals[pair.q][j] -= g;
      }
    }
  }
}

void RedBlackEquations::scale() {
  forCells(&Line::black, [&](int, int i) {
    blackScale[i] = 1 / std::sqrt(D[i]);
    diagonal[i] /= D[i];
  });
  for (const Line& line : lines) {
    for (int k = 0; k < around; ++k) {
      double* c = coupling.data() + line.start * around + k * half;
      const double* s = &blackScale[line.start + away(NEIGHBOURS[k], line.red)];
      for (int j = 0; j < half; ++j) c[j] *= s[j];
    }
    for (int p = 0; p < before; ++p) {
      double* l = L.data() + line.start * before + p * half;
      const double *own = &blackScale[line.start], *s = own + away(BEFORE[p], line.black);
      for (int j = 0; j < half; ++j) l[j] *= own[j] * s[j];
    }
  }
}

// The red cells of a line as the black ones give them. Returns the sum of their squares.
double RedBlackEquations::findRed(const Line& line, const Colour& black) {
  double* y = &red[line.start];
  std::fill_n(y, half, 0);
  add(y, {coupling.data() + line.start * around, around, half}, find(black, NEIGHBOURS, line, line.red).data());
  return dot(y, y, half);
}

// What they mean to the equations of the black cells.
void RedBlackEquations::subtractRed(const Line& line, Colour& black) const {
  subtractFrom(find(black, NEIGHBOURS, line, line.red).data(), {coupling.data() + line.start * around, around, half},
               &red[line.start]);
}

// x += α·u, r −= α·w, then L·w = r.
RedBlackEquations::Sums RedBlackEquations::advance(double alpha) {
  Sums sums;
  for (const Line& line : lines) {
    const int i = line.start;
    sums.rr += moveLine(alpha, half, &x[i], &r[i], &u[i], &w[i], &D[i]);
    const double* l = L.data() + i * before;
    subtract(&w[i], {l + half, before - 1, half}, &find(w, BEFORE, line, line.black)[1]);
    solveRow<1>(&w[i], &w[i], l, half);
    sums.rz += dot(&w[i], &w[i], half);
  }
  return sums;
}

// Lᵀ·z = w, u = z + β·u, w = S·u. Returns u·w.
double RedBlackEquations::turn(double beta) {
  const int all = static_cast<int>(lines.size());
  const int lag = around == 6 ? plane / half : around / 2 - 1;  // lines to the farthest neighbour
  double uw = 0;
  for (int k = all - 1; k >= -lag; --k) {
    if (k >= 0) {
      const int i = lines[k].start;
      const double* l = L.data() + i * before;
      solveRow<-1>(&w[i + half - 1], &w[i + half - 1], l + half, half);
      subtractFrom(&find(w, BEFORE, lines[k], lines[k].black)[1], {l + half, before - 1, half}, &w[i]);
      uw += turnLine(beta, half, &u[i], &w[i], &diagonal[i]);
    }
    // The red cells of a line need the black ones of all lines around it.
    if (k + lag < all) {
      uw -= findRed(lines[k + lag], u);
      subtractRed(lines[k + lag], w);
    }
  }
  return uw;
}

RedBlackEquations::Outcome RedBlackEquations::solve(const Cells<double>& b, double EPSSLV, int MAXIT,
                                                    Cells<Real>& solution) {
  double norm = 0;
  for (double value : b.all()) norm += value * value;
  // Without the black cells, each red one is its right-hand side.
  forCells(&Line::red, [&](int n, int i) { red[i] = -redScale[i] * b[n]; });
  forCells(&Line::black, [&](int n, int i) { r[i] = blackScale[i] * b[n]; });
  for (const Line& line : lines) subtractRed(line, r);
  for (Colour* c : {&x, &u, &w}) c->fill(0);

  Outcome outcome;
  Sums sums = advance(0);
  for (double last = 0; sums.rr != 0;) {
    if (++outcome.iterations > MAXIT) return outcome;
    outcome.delta = turn(last != 0 ? sums.rz / last : 0);
    if (outcome.delta == 0) return outcome;
    last = sums.rz;
    sums = advance(sums.rz / outcome.delta);
    outcome.residual = std::sqrt(sums.rr / norm);
    if (outcome.residual <= EPSSLV) break;
  }

  for (const Line& line : lines) findRed(line, x);
  forCells(&Line::red, [&](int n, int i) { solution[n] = redScale[i] * (red[i] + redScale[i] * b[n]); });
  forCells(&Line::black, [&](int n, int i) { solution[n] = blackScale[i] * x[i]; });
  return outcome;
}

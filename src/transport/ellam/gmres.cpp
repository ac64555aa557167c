#include "transport/ellam/gmres.h"

#include <algorithm>
#include <cmath>

namespace {

// With the number of places known, a sum stays in a register.
template <int places>
void multiplyRows(const NodeMatrix& A, const Around& around, const NodeValues& x, NodeValues& product) {
  std::array<const double*, places> a, near;
  for (int place = 0; place < places; ++place) {
    a[place] = A[place];
    near[place] = x.data() + around[place].step;
  }
  double* y = product.data();
  const int nodes = x.size();
#pragma GCC ivdep
  for (int n = 0; n < nodes; ++n) {
    double sum = 0;
#pragma GCC unroll 19
    for (int place = 0; place < places; ++place) sum += a[place][n] * near[place][n];
    y[n] = sum;
  }
}

}  // namespace

void NodeMatrix::multiply(const NodeValues& x, NodeValues& product) const {
  switch (around->size()) {
    case 1: return multiplyRows<1>(*this, *around, x, product);
    case 3: return multiplyRows<3>(*this, *around, x, product);
    case 9: return multiplyRows<9>(*this, *around, x, product);
    default: return multiplyRows<19>(*this, *around, x, product);
  }
}

namespace {

double dot(const NodeValues& a, const NodeValues& b) {
  std::array<double, 4> sum{};
  const double *x = a.data(), *y = b.data();
  int n = 0;
  for (; n + 4 <= a.size(); n += 4)
    for (int i = 0; i < 4; ++i) sum[i] += x[n + i] * y[n + i];
  for (; n < a.size(); ++n) sum[0] += x[n] * y[n];
  return sum[0] + sum[1] + (sum[2] + sum[3]);
}

void add(double factor, const NodeValues& from, NodeValues& to) {
  const double* x = from.data();
  double* y = to.data();
#pragma GCC ivdep
  for (int n = 0; n < to.size(); ++n) y[n] += factor * x[n];
}

void scale(NodeValues& v, double factor) {
  for (int n = 0; n < v.size(); ++n) v[n] *= factor;
}

}  // namespace

NodeEquations::NodeEquations(const Subgrid& subgrid, const Around& around)
    : subgrid(subgrid), around(around), inverse(static_cast<std::size_t>(subgrid.nodes())),
      V(static_cast<std::size_t>(MAXL) + 1, NodeValues(subgrid)) {}

void NodeEquations::take(const NodeMatrix& newMatrix) {
  matrix = &newMatrix;
  std::fill(inverse.begin(), inverse.end(), 0.0);
  for (int place = 0; place < around.size(); ++place)
    for (int n = 0; n < subgrid.nodes(); ++n) inverse[n] += newMatrix[place][n];
  for (double& total : inverse) total = 1 / total;

  for (Axis axis : AXES) {
    if (!around.spans(axis)) continue;
    // The coefficients that lie in a plane across the axis count together.
    std::array<std::vector<double>, 3> sums;
    for (auto& sum : sums) sum.resize(inverse.size());
    for (int place = 0; place < around.size(); ++place) {
      std::vector<double>& sum = sums[around[place].d[axis] + 1];
      for (int n = 0; n < subgrid.nodes(); ++n) sum[n] += newMatrix[place][n] * inverse[n];
    }
    auto& [before, pivot, next] = sums;
    const int step = subgrid.step(highSide(axis));
    for (int n = 0; n < subgrid.nodes(); ++n) {
      pivot[n] = 1 / (pivot[n] - (n < step ? 0 : before[n] * next[n - step]));
      next[n] *= pivot[n];
    }
    lines[axis] = {{before.begin(), before.end()}, {pivot.begin(), pivot.end()}, {next.begin(), next.end()}};
  }
}

void NodeEquations::solveLines(NodeValues& v) const {
  double* x = v.data();
  const int N = subgrid.nodes(), NSCOL = subgrid.NSCOL, rows = N / NSCOL;
  for (int n = 0; n < N; ++n) x[n] *= inverse[n];
  if (around.spans(COLUMN)) {
    const Lines& l = lines[COLUMN];
    constexpr int together = 8;  // lines, for each step along one waits for the step before
    for (int first = 0; first < rows; first += together) {
      const int begin = first * NSCOL, end = std::min(first + together, rows) * NSCOL;
      for (int j = 0; j < NSCOL; ++j)
        for (int n = begin + j; n < end; n += NSCOL) x[n] = (x[n] - l.before[n] * x[n - 1]) * l.pivot[n];
      for (int j = NSCOL - 1; j >= 0; --j)
        for (int n = begin + j; n < end; n += NSCOL) x[n] -= l.next[n] * x[n + 1];
    }
  }
  for (Axis axis : {ROW, LAYER}) {
    if (!around.spans(axis)) continue;
    const Lines& l = lines[axis];
    const int step = subgrid.step(highSide(axis));
    for (int first = 0; first < N; first += step)
#pragma GCC ivdep
      for (int n = first; n < first + step; ++n) x[n] = (x[n] - l.before[n] * x[n - step]) * l.pivot[n];
    for (int first = N - step; first >= 0; first -= step)
#pragma GCC ivdep
      for (int n = first; n < first + step; ++n) x[n] -= l.next[n] * x[n + step];
  }
}

NodeEquations::Outcome NodeEquations::SSDGMR(const double* b, double tolerance, int ITMAX, NodeValues& x) {
  std::copy_n(b, x.size(), V[0].data());
  solveLines(V[0]);
  const double reference = std::sqrt(dot(V[0], V[0]));
  if (reference == 0) {
    x = V[0];
    return {};
  }
  const int longest = std::clamp(20'000'000 / x.size(), 10, 640);  // more would take too much memory
  Outcome all;
  while (all.ITER <= ITMAX) {
    NodeValues& rest = V[0];
    matrix->multiply(x, rest);
    for (int n = 0; n < x.size(); ++n) rest[n] = b[n] - rest[n];
    solveLines(rest);
    const double RNORM0 = std::sqrt(dot(rest, rest));
    const Outcome cycle = GMRESCYCLE(RNORM0, reference, tolerance, x);
    all.ITER += cycle.ITER;
    all.ERR = cycle.ERR;
    if (cycle.IERR == 0) return all;
    if (2 * cycle.ERR * reference < RNORM0) continue;
    if (MAXL < longest) {
      MAXL = std::min(2 * MAXL, longest);
      V.resize(static_cast<std::size_t>(MAXL) + 1, NodeValues(subgrid));
    } else if (cycle.IERR == 2) {
      return {2, all.ITER, all.ERR};
    }
  }
  return {1, all.ITER, all.ERR};
}

// Looks for the best x that the directions allow, and adds one direction after the other.
NodeEquations::Outcome NodeEquations::GMRESCYCLE(double RNORM0, double reference, double tolerance, NodeValues& x) {
  if (RNORM0 <= tolerance * reference) return {0, 0, RNORM0 / reference};
  scale(V[0], 1 / RNORM0);

  std::vector<std::vector<double>> HMAT;  // by column
  std::vector<double> c, s;               // Givens rotations
  std::vector<double> g{RNORM0};          // the small system's right-hand side; its last entry is the rest
  int LL = 0;
  double RESEST = RNORM0;
  while (LL < MAXL && RESEST > tolerance * reference) {
    NodeValues& next = V[LL + 1];
    matrix->multiply(V[LL], next);
    solveLines(next);
    std::vector<double>& h = HMAT.emplace_back(LL + 1);
    for (int i = 0; i <= LL; ++i) {
      h[i] = dot(next, V[i]);
      add(-h[i], V[i], next);
    }
    const double size = std::sqrt(dot(next, next));
    if (size > 0) scale(next, 1 / size);
    for (int i = 0; i < LL; ++i) {
      const double old = h[i];
      h[i] = c[i] * old + s[i] * h[i + 1];
      h[i + 1] = c[i] * h[i + 1] - s[i] * old;
    }
    const double length = std::hypot(h[LL], size);
    if (!(length > 0)) return {2, LL, RESEST / reference};
    c.push_back(h[LL] / length);
    s.push_back(size / length);
    h[LL] = length;
    g.push_back(-s[LL] * g[LL]);
    g[LL] *= c[LL];
    RESEST = std::abs(g[++LL]);
  }

  for (int i = LL - 1; i >= 0; --i) {
    for (int j = i + 1; j < LL; ++j) g[i] -= HMAT[j][i] * g[j];
    g[i] /= HMAT[i][i];
  }
  for (int i = 0; i < LL; ++i) add(g[i], V[i], x);
  const bool closer = RESEST < RNORM0;
  return {RESEST <= tolerance * reference ? 0 : closer ? 1 : 2, LL, RESEST / reference};
}

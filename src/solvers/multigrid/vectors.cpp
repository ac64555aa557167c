/*
 * Does the arithmetic on the vectors of a level, and fills, writes and prints them. Updates of one
 * vector by another mostly hand a small function to combine, which checks the sizes and walks
 * through the cells once. Sizes are compared by the number of cells, not by columns, rows and
 * layers.
 */
#include "solvers/multigrid/vectors.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <random>

namespace {

// y(n) = f(y(n), x(n))
template <class F>
bool combine(MGVECTOR& y, const MGVECTOR& x, F f) {
  if (y.size() != x.size() || y.size() == 0) return false;
  double* const to = y.values.data();
  const double* const from = x.values.data();
  // Number n is read before it is written and no other is touched, so y and x can be the same
  // vector, as in MGVECSCALE.
  for (int n = 0; n < y.size(); ++n) to[n] = f(to[n], from[n]);
  return true;
}

template <class T>
void writeBinary(std::ostream& out, const T& value) {
  out.write(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace

bool MGVECZERO(MGVECTOR& y) {
  y.values.fill(0);
  return y.size() > 0;
}
bool MGVECCOPY(MGVECTOR& y, const MGVECTOR& x) {
  return combine(y, x, [](double, double b) { return b; });
}
bool MGVECADD(MGVECTOR& y, const MGVECTOR& x) {
  return combine(y, x, [](double a, double b) { return a + b; });
}
bool MGVECSUB(MGVECTOR& y, const MGVECTOR& x) {
  return combine(y, x, [](double a, double b) { return a - b; });
}
bool MGVECRSUB(MGVECTOR& y, const MGVECTOR& x) {
  return combine(y, x, [](double a, double b) { return b - a; });
}
bool MGVECAXPY(MGVECTOR& y, double f, const MGVECTOR& x) {
  return combine(y, x, [f](double a, double b) { return a + f * b; });
}
bool MGVECXPAY(MGVECTOR& y, double f, const MGVECTOR& x) {
  return combine(y, x, [f](double a, double b) { return f * a + b; });
}
bool MGVECSCALE(MGVECTOR& y, double f) {
  return combine(y, y, [f](double a, double) { return f * a; });
}
bool MGVECMULT(MGVECTOR& y, const MGVECTOR& x, const MGVECTOR& w) {
  if (y.size() != x.size() || y.size() != w.size() || y.size() == 0) return false;
  for (int n = 0; n < y.size(); ++n) y[n] = x[n] * w[n];
  return true;
}

double MGVECDOT(const MGVECTOR& x, const MGVECTOR& y) {
  if (x.size() != y.size()) return 0;
  double sum = 0;
  for (int n = 0; n < x.size(); ++n) sum += x[n] * y[n];
  return sum;
}

double MGVECMAXABS(const MGVECTOR& x) {
  double largest = 0;
  // NaN compares false and is passed over. Of −3 and then 3 the first stays, as it takes a larger
  // size to replace it.
  for (double value : x.values.all())
    if (std::abs(value) > std::abs(largest)) largest = value;
  return largest;
}

double MGVECMAXDIFF(const MGVECTOR& x, const MGVECTOR& y) {
  if (x.size() != y.size()) return 0;
  double largest = 0;
  for (int n = 0; n < x.size(); ++n) largest = std::max(largest, std::abs(x[n] - y[n]));
  return largest;
}

bool MGVECGATHER(MGVECTOR& y, const MGVECTOR& x, std::span<const int> index) {
  if (index.size() != static_cast<std::size_t>(y.size())) return false;
  // The caller has to keep the entries between 1 and the size of x. y has to be another vector,
  // since x is still read while y is written.
  for (int n = 0; n < y.size(); ++n) y[n] = x[index[static_cast<std::size_t>(n)] - 1];
  return true;
}

void MGVECFILL(MGVECTOR& y, double lo, double hi, unsigned seed) {
  std::mt19937 numbers(seed);
  // The remainder runs from 0 to 32767, so both ends can come out: 0 gives lo and 32767 gives hi.
  for (double& value : y.values.all())
    value = seed == 0 ? hi - lo : static_cast<double>(numbers() % 32768) / 32767 * (hi - lo) + lo;
}

void MGVECWRITE(std::ostream& out, const MGVECTOR& x) {
  // Four integers of 4 bytes make a header of 16 bytes; they and the doubles have the byte order
  // of the machine.
  for (std::int32_t n : {x.dims.columns, x.dims.rows, x.dims.layers, x.dims.cells()}) writeBinary(out, n);
  for (double value : x.values.all()) writeBinary(out, value);
  out.flush();
}

void MGVECPRINTGRID(std::ostream& out, const MGVECTOR& x) {
  char text[32];
  for (int n = 0; n < x.size(); ++n) {
    std::snprintf(text, sizeof text, "%8.2e ", x[n]);
    out << text;
    // With 3 columns and 2 rows, lines end after cells 2 and 5, and the blank one follows cell 5.
    if ((n + 1) % x.dims.columns == 0) out << '\n';
    if ((n + 1) % x.dims.plane() == 0) out << '\n';
  }
}

void MGVECPRINTLIST(std::ostream& out, const MGVECTOR& x) {
  char text[48];
  for (int n = 0; n < x.size(); ++n) {
    std::snprintf(text, sizeof text, "%5d %15.5e\n", n, x[n]);
    out << text;
  }
}

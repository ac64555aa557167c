#include "solvers/multigrid/vectors.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <random>

namespace {

// y(n) = f(y(n), x(n))
template <class F>
bool combine(MgVector& y, const MgVector& x, F f) {
  if (y.size() != x.size() || y.size() == 0) return false;
  double* const to = y.values.data();
  const double* const from = x.values.data();
  for (int n = 0; n < y.size(); ++n) to[n] = f(to[n], from[n]);
  return true;
}

template <class T>
void writeBinary(std::ostream& out, const T& value) {
  out.write(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace

void MGVECZERO(MgVector& y) { y.values.fill(0); }
bool MGVECCOPY(MgVector& y, const MgVector& x) {
  return combine(y, x, [](double, double b) { return b; });
}
bool MGVECADD(MgVector& y, const MgVector& x) {
  return combine(y, x, [](double a, double b) { return a + b; });
}
bool MGVECSUB(MgVector& y, const MgVector& x) {
  return combine(y, x, [](double a, double b) { return a - b; });
}
bool MGVECRSUB(MgVector& y, const MgVector& x) {
  return combine(y, x, [](double a, double b) { return b - a; });
}
bool MGVECAXPY(MgVector& y, double f, const MgVector& x) {
  return combine(y, x, [f](double a, double b) { return a + f * b; });
}
bool MGVECXPAY(MgVector& y, double f, const MgVector& x) {
  return combine(y, x, [f](double a, double b) { return f * a + b; });
}
void MGVECSCALE(MgVector& y, double f) {
  for (double& value : y.values.all()) value *= f;
}
bool MGVECMULT(MgVector& y, const MgVector& x, const MgVector& w) {
  if (y.size() != x.size() || y.size() != w.size() || y.size() == 0) return false;
  for (int n = 0; n < y.size(); ++n) y[n] = x[n] * w[n];
  return true;
}

double MGVECDOT(const MgVector& x, const MgVector& y) {
  if (x.size() != y.size()) return 0;
  double sum = 0;
  for (int n = 0; n < x.size(); ++n) sum += x[n] * y[n];
  return sum;
}

double MGVECMAXABS(const MgVector& x) {
  double largest = 0;
  for (double value : x.values.all())
    if (std::abs(value) > std::abs(largest)) largest = value;
  return largest;
}

double MGVECMAXDIFF(const MgVector& x, const MgVector& y) {
  if (x.size() != y.size()) return 0;
  double largest = 0;
  for (int n = 0; n < x.size(); ++n) largest = std::max(largest, std::abs(x[n] - y[n]));
  return largest;
}

bool MGVECGATHER(MgVector& y, const MgVector& x, std::span<const int> index) {
  if (index.size() != static_cast<std::size_t>(y.size())) return false;
  for (int n = 0; n < y.size(); ++n) y[n] = x[index[static_cast<std::size_t>(n)] - 1];
  return true;
}

void MGVECFILL(MgVector& y, double lo, double hi, unsigned seed) {
  std::mt19937 numbers(seed);
  for (double& value : y.values.all())
    value = seed == 0 ? hi - lo : static_cast<double>(numbers() % 32768) / 32767 * (hi - lo) + lo;
}

void MGVECWRITE(std::ostream& out, const MgVector& x) {
  for (std::int32_t n : {x.dims.columns, x.dims.rows, x.dims.layers, x.dims.cells()}) writeBinary(out, n);
  for (double value : x.values.all()) writeBinary(out, value);
  out.flush();
}

void MGVECPRINTGRID(std::ostream& out, const MgVector& x) {
  char text[32];
  for (int n = 0; n < x.size(); ++n) {
    std::snprintf(text, sizeof text, "%8.2e ", x[n]);
    out << text;
    if ((n + 1) % x.dims.columns == 0) out << '\n';
    if ((n + 1) % x.dims.plane() == 0) out << '\n';
  }
}

void MGVECPRINTLIST(std::ostream& out, const MgVector& x) {
  char text[48];
  for (int n = 0; n < x.size(); ++n) {
    std::snprintf(text, sizeof text, "%5d %15.5e\n", n, x[n]);
    out << text;
  }
}

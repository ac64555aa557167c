#include <algorithm>
#include <cmath>
#include <span>

#include "sen/pes.h"

namespace {

// The part of the beta function's integral that lies below x, as a continued fraction.
double incompleteBeta(double a, double b, double x) {
  if (x > (a + 1) / (a + b + 2)) return 1 - incompleteBeta(b, a, 1 - x);
  constexpr double tiny = 1e-300;
  const auto notZero = [](double v) { return std::abs(v) < tiny ? tiny : v; };
  double c = 1, d = 1 / notZero(1 - (a + b) * x / (a + 1)), fraction = d;
  for (int m = 1; m <= 100000; ++m) {
    const double even = m * (b - m) * x / ((a + 2 * m - 1) * (a + 2 * m));
    const double odd = -(a + m) * (a + b + m) * x / ((a + 2 * m) * (a + 2 * m + 1));
    double factor = 1;
    for (const double term : {even, odd}) {
      d = 1 / notZero(1 + term * d);
      c = notZero(1 + term / c);
      factor = c * d;
      fraction *= factor;
    }
    if (std::abs(factor - 1) < 1e-14) break;
  }
  return std::exp(std::lgamma(a + b) - std::lgamma(a) - std::lgamma(b) + a * std::log(x) + b * std::log1p(-x)) *
         fraction / a;
}

constexpr int INFINITE = 32000;

// The value that an F-distributed number exceeds with a probability of 5 percent, as printed tables give it.
double tabulated(int NU1, int NU2) {
  if (NU1 == INFINITE && NU2 == INFINITE) return 1;
  const double n = NU1 == INFINITE ? 1e7 : NU1, m = NU2 == INFINITE ? 1e7 : NU2;
  double low = 0, high = 1000;
  for (int i = 0; i < 60; ++i) {
    const double F = (low + high) / 2;
    (incompleteBeta(m / 2, n / 2, m / (m + n * F)) > 0.05 ? low : high) = F;
  }
  const double digits = NU2 == 1 ? 10 : 100;
  return std::round(low * digits) / digits;
}

constexpr int COLUMNS[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 15, 20, 24, 30, 40, 60, 120, INFINITE};
constexpr int ROWS[] = {30, 40, 60, 120, INFINITE};  // and each number before 30

// Where NU lies between two numbers of degrees of freedom that the table has.
struct Between {
  int before, after;
  double part;
};
Between between(int NU, std::span<const int> table) {
  if (NU >= INFINITE) return {INFINITE, INFINITE, 0};
  const auto after = std::ranges::lower_bound(table, NU);
  if (*after == NU || after == table.begin()) return {NU, NU, 0};
  return {after[-1], *after, double(NU - after[-1]) / (*after - after[-1])};
}

}  // namespace

double SPES1BAS6FSTAT(int NU1, int NU2) {
  const Between column = between(NU1, COLUMNS), row = between(NU2, ROWS);
  const auto inRow = [&](int r) {
    const double value = tabulated(column.before, r);
    return column.part == 0 ? value : value + column.part * (tabulated(column.after, r) - value);
  };
  const double value = inRow(row.before);
  return row.part == 0 ? value : value + row.part * (inRow(row.after) - value);
}

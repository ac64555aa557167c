#pragma once
#include <cmath>
#include <span>
#include <vector>

#include "state/grid.h"
#include "state/real.h"

// Conductance of the face between two neighbouring cells n and m of a layer, by the mean that stands between their
// properties. `width` is that of the face, Ln and Lm are the lengths of the cells across it. T is transmissivity, K
// hydraulic conductivity, b saturated thickness; each has one value per column and row, 0 or less in cells that conduct
// nothing. A factor at or below 0 gives conductance 0. `byFirst` is what the conductance changes with the first cell's value.

// (b − a) / ln(b/a), and the arithmetic mean where both are nearly the same.
inline double logarithmicMean(double a, double b) {
  if (a <= 0 || b <= 0) return 0;
  return b > 1.005 * a || b < 0.995 * a ? (b - a) / std::log(b / a) : (a + b) / 2;
}

inline double logarithmicMeanByFirst(double a, double b) {
  if (a <= 0 || b <= 0) return 0;
  const double ratio = std::log(b / a);
  return b > 1.005 * a || b < 0.995 * a ? ((b - a) / a - ratio) / (ratio * ratio) : 0.5;
}

struct HarmonicMean {
  const double* T;
  double operator()(int n, int m, double width, double Ln, double Lm) const {
    return T[n] > 0 && T[m] > 0 ? 2 * width * T[n] * T[m] / (T[n] * Lm + T[m] * Ln) : 0;
  }
  double byFirst(int n, int m, double width, double Ln, double Lm) const {
    const double sum = T[n] * Lm + T[m] * Ln;
    return sum > 0 ? 2 * width * Ln * (T[m] / sum) * (T[m] / sum) : 0;
  }
};

struct ArithmeticMean {
  const double* T;
  double operator()(int n, int m, double width, double Ln, double Lm) const {
    return T[n] > 0 && T[m] > 0 ? width * (T[n] + T[m]) / (Ln + Lm) : 0;
  }
  double byFirst(int n, int m, double width, double Ln, double Lm) const {
    return T[n] > 0 && T[m] > 0 ? width / (Ln + Lm) : 0;
  }
};

struct LogarithmicMean {
  const double* T;
  double operator()(int n, int m, double width, double Ln, double Lm) const {
    return 2 * width * logarithmicMean(T[n], T[m]) / (Ln + Lm);
  }
  double byFirst(int n, int m, double width, double Ln, double Lm) const {
    return 2 * width * logarithmicMeanByFirst(T[n], T[m]) / (Ln + Lm);
  }
};

// Arithmetic mean of thickness times logarithmic mean of conductivity: exact for a water table over a flat bottom.
struct UnconfinedMean {
  const double* K;
  const double* b;
  double operator()(int n, int m, double width, double Ln, double Lm) const {
    return width * (b[n] + b[m]) * logarithmicMean(K[n], K[m]) / (Ln + Lm);
  }
  double byFirst(int n, int m, double width, double Ln, double Lm) const {  // with the thickness of the first cell
    return width * logarithmicMean(K[n], K[m]) / (Ln + Lm);
  }
};

// The conductances of one layer to the next column; 0 in the last column.
template <class Mean>
void conductAlongRows(Mean mean, const Grid& grid, std::span<Real> CONDROW) {
  const Real* DELR = grid.DELR.data();
  for (int i = 0, n = 0; i < grid.NROW; ++i) {
    const double width = grid.DELC[i + 1];
    for (int j = 0; j < grid.NCOL - 1; ++j, ++n)
      CONDROW[n] = static_cast<Real>(mean(n, n + 1, width, DELR[j], DELR[j + 1]));
    CONDROW[n++] = 0;
  }
}

// The same to the next row, times a factor; 0 in the last row.
template <class Mean>
void conductAlongColumns(Mean mean, double factor, const Grid& grid, std::span<Real> CONDCOL) {
  const Real* DELR = grid.DELR.data();
  int n = 0;
  for (int i = 1; i < grid.NROW; ++i) {
    const double L = grid.DELC[i], next = grid.DELC[i + 1];
    for (int j = 0; j < grid.NCOL; ++j, ++n)
      CONDCOL[n] = static_cast<Real>(factor * mean(n, n + grid.NCOL, DELR[j], L, next));
  }
  for (int j = 0; j < grid.NCOL; ++j, ++n) CONDCOL[n] = 0;
}

// ---- Changes ----

// What a mean makes of changes dX in the first cells of faces, and in the others.
template <class Mean>
auto changeOfFirst(Mean mean, const std::vector<double>& dX) {
  return [mean, &dX](int n, int m, double width, double Ln, double Lm) {
    return dX[n] == 0 ? 0 : mean.byFirst(n, m, width, Ln, Lm) * dX[n];
  };
}
template <class Mean>
auto changeOfOther(Mean mean, const std::vector<double>& dX) {
  return [mean, &dX](int n, int m, double width, double Ln, double Lm) {
    return dX[m] == 0 ? 0 : mean.byFirst(m, n, width, Lm, Ln) * dX[m];
  };
}

// Transmissivities T of a layer that change by dT, and what the harmonic mean makes of that: of the first cell of a face, of
// the other, and of both.
struct ChangingTransmissivity {
  std::vector<double> T, dT;
  explicit ChangingTransmissivity(int plane) : T(static_cast<std::size_t>(plane)), dT(T) {}
  auto first() const { return changeOfFirst(HarmonicMean{T.data()}, dT); }
  auto other() const { return changeOfOther(HarmonicMean{T.data()}, dT); }
  auto whole() const {
    return [byFirst = first(), byOther = other()](int n, int m, double width, double Ln, double Lm) {
      return byFirst(n, m, width, Ln, Lm) + byOther(n, m, width, Ln, Lm);
    };
  }
};

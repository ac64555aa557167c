#include "obs/eigen.h"

#include <cmath>

namespace {

// Turns the symmetric matrix V into one with three diagonals, d and e beside it, by reflections that V then holds.
void UTRIDIAG(SquareMatrix& V, std::vector<double>& d, std::vector<double>& e) {
  const int N = V.size;
  for (int i = N - 1; i > 0; --i) {
    const int l = i - 1;
    double h = 0, scale = 0;
    for (int k = 0; k <= l; ++k) scale += std::abs(V(i, k));
    if (l == 0 || scale == 0) {
      e[i] = V(i, l);
      d[i] = 0;
      continue;
    }
    for (int k = 0; k <= l; ++k) {
      V(i, k) /= scale;
      h += V(i, k) * V(i, k);
    }
    double f = V(i, l);
    const double g = f >= 0 ? -std::sqrt(h) : std::sqrt(h);
    e[i] = scale * g;
    h -= f * g;
    V(i, l) = f - g;
    f = 0;
    for (int j = 0; j <= l; ++j) {
      V(j, i) = V(i, j) / h;
      double sum = 0;
      for (int k = 0; k <= j; ++k) sum += V(j, k) * V(i, k);
      for (int k = j + 1; k <= l; ++k) sum += V(k, j) * V(i, k);
      e[j] = sum / h;
      f += e[j] * V(i, j);
    }
    const double hh = f / (h + h);
    for (int j = 0; j <= l; ++j) {
      const double fj = V(i, j), gj = e[j] -= hh * fj;
      for (int k = 0; k <= j; ++k) V(j, k) -= fj * e[k] + gj * V(i, k);
    }
    d[i] = h;
  }
  d[0] = e[0] = 0;
  for (int i = 0; i < N; ++i) {
    if (d[i] != 0)
      for (int j = 0; j < i; ++j) {
        double g = 0;
        for (int k = 0; k < i; ++k) g += V(i, k) * V(k, j);
        for (int k = 0; k < i; ++k) V(k, j) -= g * V(k, i);
      }
    d[i] = V(i, i);
    V(i, i) = 1;
    for (int j = 0; j < i; ++j) V(j, i) = V(i, j) = 0;
  }
}

// A QL step with an implicit shift on the rows l to m of that matrix.
void shift(std::vector<double>& d, std::vector<double>& e, SquareMatrix& V, int l, int m) {
  double g = (d[l + 1] - d[l]) / (2 * e[l]);
  g = d[m] - d[l] + e[l] / (g + std::copysign(std::hypot(g, 1), g));
  double s = 1, c = 1, p = 0;
  for (int i = m - 1; i >= l; --i) {
    const double f = s * e[i], b = c * e[i], radius = std::hypot(f, g);
    e[i + 1] = radius;
    if (radius == 0) {  // the matrix falls apart here
      d[i + 1] -= p;
      e[m] = 0;
      return;
    }
    s = f / radius;
    c = g / radius;
    g = d[i + 1] - p;
    const double r = (d[i] - g) * s + 2 * c * b;
    p = s * r;
    d[i + 1] = g + p;
    g = c * r - b;
    for (int k = 0; k < V.size; ++k) {
      const double v = V(k, i + 1);
      V(k, i + 1) = s * V(k, i) + c * v;
      V(k, i) = c * V(k, i) - s * v;
    }
  }
  d[l] -= p;
  e[l] = g;
  e[m] = 0;
}

// Eigenvalues of the matrix with the diagonals d and e, and its eigenvectors as columns of V. False when they don't
// come.
bool UTRIDQL(std::vector<double>& d, std::vector<double>& e, SquareMatrix& V) {
  const int N = V.size;
  for (int i = 1; i < N; ++i) e[i - 1] = e[i];
  e[N - 1] = 0;
  const auto negligible = [&](int m) {
    const double beside = std::abs(d[m]) + std::abs(d[m + 1]);
    return std::abs(e[m]) + beside == beside;
  };
  for (int l = 0; l < N; ++l)
    for (int iterations = 0;; ++iterations) {
      int m = l;
      while (m < N - 1 && !negligible(m)) ++m;
      if (m == l) break;
      if (iterations == 30) return false;
      shift(d, e, V, l, m);
    }
  return true;
}

}  // namespace

bool findEigenvectors(SquareMatrix& V, std::vector<double>& d) {
  d.resize(static_cast<std::size_t>(V.size));
  std::vector<double> e(d.size());
  UTRIDIAG(V, d, e);
  return UTRIDQL(d, e, V);
}

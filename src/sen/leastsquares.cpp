#include "sen/leastsquares.h"

int factor(SquareMatrix& A) {
  constexpr double smallestPivot = 1e-13;
  for (int j = 0; j < A.size; ++j) {
    for (int k = 0; k < j; ++k) A(j, j) -= A(j, k) * A(j, k) * A(k, k);
    if (!(A(j, j) > smallestPivot)) return j;
    for (int i = j + 1; i < A.size; ++i) {
      for (int k = 0; k < j; ++k) A(i, j) -= A(i, k) * A(j, k) * A(k, k);
      A(i, j) /= A(j, j);
    }
  }
  return A.size;
}

std::vector<double> solve(const SquareMatrix& L, std::vector<double> x) {
  for (int i = 0; i < L.size; ++i)
    for (int k = 0; k < i; ++k) x[i] -= L(i, k) * x[k];
  for (int i = 0; i < L.size; ++i) x[i] /= L(i, i);
  for (int i = L.size - 1; i >= 0; --i)
    for (int k = i + 1; k < L.size; ++k) x[i] -= L(k, i) * x[k];
  return x;
}

SquareMatrix inverse(const SquareMatrix& factors) {
  SquareMatrix A(factors.size);
  for (int j = 0; j < A.size; ++j) {
    std::vector<double> unit(static_cast<std::size_t>(A.size));
    unit[j] = 1;
    const std::vector<double> column = solve(factors, std::move(unit));
    for (int i = j; i < A.size; ++i) A(i, j) = A(j, i) = column[i];
  }
  return A;
}

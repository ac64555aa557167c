/*
 * Turns variances and covariances of observations into weights and their square roots. Blocks are
 * gathered with add() and hold covariances until invert() replaces them, once, after the last has
 * been added. A single variance is inverted directly; other blocks go through their eigenvalues in
 * UMATSQRT(), which stops the program if a matrix isn't positive definite.
 */
#include "obs/weights.h"

#include <cmath>

#include "obs/eigen.h"
#include "records/stop.h"

namespace {

// Cholesky's decomposition exists. Each row is taken in units of its diagonal: measurements differ by many orders.
bool isPositiveDefinite(const SquareMatrix& A) {
  SquareMatrix L(A.size);
  for (int i = 0; i < A.size; ++i) {
    for (int j = 0; j <= i; ++j) {
      // Variances 4 and 9 with covariance 6 give 6 / 6 = 1; the second diagonal is then 1 - 1 = 0,
      // and the matrix is refused.
      double sum = A(i, j) / std::sqrt(A(i, i) * A(j, j));
      for (int k = 0; k < j; ++k) sum -= L(i, k) * L(j, k);
      if (j < i)
        L(i, j) = sum / L(j, j);
      else if (A(i, i) > 0 && sum > 1e-14)
        L(i, i) = std::sqrt(sum);
      else
        return false;
    }
  }
  return true;
}

// V diag(factors) Vᵀ
SquareMatrix compose(const SquareMatrix& V, const std::vector<double>& factors) {
  SquareMatrix A(V.size);
  for (int i = 0; i < V.size; ++i)
    for (int j = i; j < V.size; ++j) {
      double sum = 0;
      // Eigenvectors are the columns of V.
      for (int k = 0; k < V.size; ++k) sum += V(i, k) * factors[k] * V(j, k);
      A(i, j) = A(j, i) = sum;
    }
  return A;
}

}  // namespace

InverseRoot UMATSQRT(const SquareMatrix& A, std::string_view name, Units& units) {
  SquareMatrix V = A;
  std::vector<double> d(A.size);
  bool good = isPositiveDefinite(A) && findEigenvectors(V, d);
  double logDeterminant = 0;
  std::vector<double> inverse, root;
  for (const double eigenvalue : d) {
    good = good && eigenvalue > 0;
    logDeterminant += std::log(eigenvalue);
    inverse.push_back(1 / eigenvalue);
    // An eigenvalue of 4 gives 0.25 for the inverse and 0.5 for its root.
    root.push_back(1 / std::sqrt(eigenvalue));
  }
  if (!good) {
    units.write(units.GLOBAL,
                "(/,1X,'ERROR: THE ',A,' IS NOT POSITIVE DEFINITE:',/,1X,"
                "'NO VALUES CAN HAVE THESE VARIANCES AND COVARIANCES -- STOP EXECUTION (UMATSQRT)')"_f,
                name);
    USTOP();
  }
  return {compose(V, inverse), compose(V, root), logDeterminant};
}

void WeightMatrix::add(double variance) {
  SquareMatrix one(1);
  one(0, 0) = variance;
  add(one);
}

void WeightMatrix::add(const SquareMatrix& covariance) {
  const int first = size();
  // Each observation notes its block's index, which is the number of blocks before this one is
  // appended.
  places.insert(places.end(), covariance.size, static_cast<int>(blocks.size()));
  blocks.push_back({first, covariance, SquareMatrix()});
}

void WeightMatrix::invert(Units& units) {
  LOGDETWT = 0;
  for (Block& b : blocks) {
    // A single variance that isn't positive goes on to UMATSQRT(), which reports it and stops.
    if (b.WTQ.size == 1 && b.WTQ(0, 0) > 0) {
      const double weight = 1 / b.WTQ(0, 0);
      b.WTQ(0, 0) = weight;
      b.WTQSQRT = SquareMatrix(1);
      b.WTQSQRT(0, 0) = std::sqrt(weight);
      LOGDETWT += std::log(weight);
      continue;
    }
    InverseRoot r = UMATSQRT(b.WTQ, "COVARIANCE MATRIX OF THE OBSERVATIONS", units);
    b.WTQ = std::move(r.inverse);
    b.WTQSQRT = std::move(r.root);
    // Subtracted, as the determinant is that of the covariances, not of the weights.
    LOGDETWT -= r.logDeterminant;
  }
}

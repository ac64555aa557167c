/*
 * Checks the inversion of covariance matrices into weights. UMATSQRT gives the inverse, its square
 * root and the logarithm of the determinant; the tests compare these with known values or multiply
 * them back, and expect a Stop for matrices that are not positive definite. WeightMatrix collects
 * variances or whole matrices with add, and its weights are looked at after invert.
 */
#include "obs/weights.h"

#include <cmath>

#include "files.h"

namespace {

// Needs size times size values, which replace those of the constructor. The matrices made here are
// symmetric, so rows and columns may be swapped.
SquareMatrix matrix(int size, const std::vector<double>& values) {
  SquareMatrix m(size);
  m.values = values;
  return m;
}

void expectMatrix(const SquareMatrix& m, const std::vector<double>& values, double tolerance) {
  // A wrong size ends this helper before the loop can read past the end; the calling test goes on.
  ASSERT_EQ(m.values.size(), values.size());
  for (std::size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(m.values[i], values[i], tolerance) << i;
}

TEST(Weights, InverseAndItsSquareRoot) {
  Files files;
  const InverseRoot r = UMATSQRT(matrix(2, {4, 1, 1, 9}), "MATRIX", files.units);
  // The determinant is 4 * 9 - 1 * 1 = 35, which divides the swapped diagonal and the negated 1.
  expectMatrix(r.inverse, {9. / 35, -1. / 35, -1. / 35, 4. / 35}, 1e-12);
  expectMatrix(r.root, {.5059568, -.0339202, -.0339202, .3363557}, 1e-7);
  EXPECT_NEAR(r.logDeterminant, std::log(35), 1e-12);

  // Second differences, with the sines as their eigenvectors; and one that has the same eigenvalue twice.
  const int N = 12;
  SquareMatrix A(N);
  for (int i = 0; i < N; ++i) {
    A(i, i) = 2;
    if (i > 0) A(i, i - 1) = A(i - 1, i) = -1;
  }
  const InverseRoot s = UMATSQRT(A, "MATRIX", files.units);
  // This matrix has the determinant N + 1, here 13.
  EXPECT_NEAR(s.logDeterminant, std::log(N + 1), 1e-11);
  for (int i = 0; i < N; ++i)
    for (int j = 0; j < N; ++j) {
      double product = 0, square = 0;
      for (int k = 0; k < N; ++k) {
        product += A(i, k) * s.inverse(k, j);
        square += s.root(i, k) * s.root(k, j);
      }
      EXPECT_NEAR(product, i == j, 1e-11);
      EXPECT_NEAR(square, s.inverse(i, j), 1e-11);
    }
  expectMatrix(UMATSQRT(matrix(3, {4, 0, 0, 0, 4, 0, 0, 0, 1}), "MATRIX", files.units).root,
               {.5, 0, 0, 0, .5, 0, 0, 0, 1}, 1e-14);
}

TEST(Weights, RefusesWhatIsNoCovariance) {
  const double NaN = std::nan("");
  // The first matrix has the eigenvalues 3 and -1, the second 2 and 0. NaN compares as false with
  // whatever it meets, so a check for values that are too small would not catch it.
  const struct {
    const char* what;
    std::vector<double> values;
  } cases[] = {{"correlation above 1", {1, 2, 2, 1}},
               {"singular", {1, 1, 1, 1}},
               {"no number", {NaN, 1, 1, 2}},
               {"zeros", {0, 0, 0, 0}}};
  for (const auto& c : cases) {
    Files files;
    EXPECT_THROW(UMATSQRT(matrix(2, c.values), "MATRIX OF A TEST", files.units), Stop) << c.what;
    EXPECT_TRUE(files.lists("THE MATRIX OF A TEST IS NOT POSITIVE DEFINITE")) << files.listing();
  }
}

TEST(Weights, VariancesByThemselvesAndAsAMatrix) {
  Files files;
  WeightMatrix byThemselves, together;
  byThemselves.add(4);
  byThemselves.add(9);
  together.add(matrix(2, {4, 0, 0, 9}));
  for (WeightMatrix* w : {&byThemselves, &together}) {
    w->invert(files.units);
    EXPECT_NEAR(w->WTQ(0, 0), .25, 1e-14);
    EXPECT_NEAR(w->WTQSQRT(1, 1), 1. / 3, 1e-14);
    EXPECT_NEAR(w->WTQ(0, 1), 0, 1e-14);
    // The sign is the opposite of logDeterminant above, as this belongs to the weights: 1/4 * 1/9
    // = 1/36.
    EXPECT_NEAR(w->LOGDETWT, -std::log(36), 1e-13);
  }
}

}  // namespace

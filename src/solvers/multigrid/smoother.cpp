/*
 * Finds a rough correction for the equations of one grid level with two runs through the cells.
 * The inverse pivots have to be there first, from MGMICFACTOR or MGSGSINIT, and both runs divide
 * by them. MGMICSOLVE leaves the result in c, while MGSWEEP also adds it to x.
 */
#include "solvers/multigrid/smoother.h"

#include <algorithm>

#include "solvers/cellequations.h"

bool MGMICFACTOR(MGICFACTOR& smoother, const MGMATRIX& A, double relaxation) {
  const double weight = std::max(relaxation, 0.0);
  const int row = A.dims.columns, layer = A.dims.plane();
  const Cells<Real>&C = A.toColumn, &R = A.toRow, &L = A.toLayer;
  Cells<double>& inverse = smoother.inverse;
  for (int n = 0; n < A.dims.cells(); ++n) {
    const int pc = n - 1, pr = n - row, pl = n - layer;  // previous column, row and layer
    // With couplings of 1, a diagonal of 6 and inverses of 1/6, three previous neighbours take 1/6
    // each at weight 0, which leaves 5.5. At weight 1 they take 1/6·(1 + 2) = 0.5 each, which
    // leaves 4.5.
    const double pivot = A.diagonal(n) - C[pc] * inverse[pc] * (C[pc] + weight * (R[pc] + L[pc])) -
                         R[pr] * inverse[pr] * (R[pr] + weight * (C[pr] + L[pr])) -
                         L[pl] * inverse[pl] * (L[pl] + weight * (C[pl] + R[pl]));
    const bool vanished = CellEquations::vanished(pivot, A.diagonal(n));
    // A vanished pivot isn't a failure: its inverse of 0 takes the cell out of later pivots and
    // makes its c 0 in both runs.
    if (!(pivot > 0) && !vanished) return false;
    inverse[n] = vanished ? 0 : 1 / pivot;
  }
  return true;
}

void MGSGSINIT(MGICFACTOR& smoother, const MGMATRIX& A) {
  for (int n = 0; n < A.dims.cells(); ++n) smoother.inverse[n] = 1 / A.diagonal(n);
}

namespace {

// The two runs: forwards with the right side s(n), then backwards, where use(n, c(n)) gets each result. The neighbour
// that was finished last is added last, so that nothing but it is waited for.
template <class RightSide, class Use>
void substitute(double* c, const double* inverse, const MgRows& A, int size, RightSide s, Use use) {
  for (int n = 0; n < size; ++n)
    c[n] = (s(n) + A.R[n - A.row] * c[n - A.row] + A.L[n - A.layer] * c[n - A.layer]) * inverse[n] +
           A.C[n - 1] * inverse[n] * c[n - 1];
  for (int n = size - 1; n >= 0; --n) {
    c[n] += (A.R[n] * c[n + A.row] + A.L[n] * c[n + A.layer]) * inverse[n] + A.C[n] * inverse[n] * c[n + 1];
    use(n, c[n]);
  }
}

}  // namespace

void MGMICSOLVE(MGVECTOR& c, const MGVECTOR& s, const MGICFACTOR& smoother, const MGMATRIX& A) {
  const double* const from = s.values.data();
  substitute(
      c.values.data(), smoother.inverse.data(), MgRows(A), c.size(), [=](int n) { return from[n]; },
      [](int, double) {});
}

void MGSGSSOLVE(MGVECTOR& c, const MGVECTOR& s, const MGMATRIX& A) {
  MGICFACTOR diagonal(A.dims);
  MGSGSINIT(diagonal, A);
  MGMICSOLVE(c, s, diagonal, A);
}

void MGSWEEP(MGVECTOR& vector, const MGVECTOR& rightSide, MGVECTOR& c, const MGICFACTOR& smoother, const MGMATRIX& A) {
  const MgRows rows(A);
  double* const x = vector.values.data();
  const double* const b = rightSide.values.data();
  // The residuals are taken in the forward run, before the backward run first changes x, so they
  // belong to the old x.
  substitute(
      c.values.data(), smoother.inverse.data(), rows, c.size(), [=](int n) { return b[n] - rows.product(x, n); },
      [=](int n, double change) { x[n] += change; });
}

#pragma once
#include "solvers/multigrid/matrix.h"

// An approximate solution of A·c = s that costs two runs through the cells:
//
//   (Δ − L)·Δ⁻¹·(Δ − U)·c = s      −L and −U couple each cell to the previous and the next neighbours
//
// It removes the errors between neighbours, those that a coarser level can't see. Δ holds the pivots of an incomplete
// Cholesky factor, or the diagonal of A for symmetric Gauss-Seidel iterations.
enum class MgSmoothing { IncompleteCholesky, GaussSeidel };

struct MGICFACTOR {
  Cells<double> inverse;  // 1/Δ

  MGICFACTOR() = default;
  explicit MGICFACTOR(const MGDIMS& dims) : inverse(dims.plane(), dims.layers) {}
};

// The pivots. What the factor leaves out is moved to the diagonal with the weight `relaxation`, 0 for none. False when
// a pivot isn't above 0.
bool MGMICFACTOR(MGICFACTOR& smoother, const MGMATRIX& A, double relaxation);
void MGSGSINIT(MGICFACTOR& smoother, const MGMATRIX& A);  // the diagonal

void MGMICSOLVE(MGVECTOR& c, const MGVECTOR& s, const MGICFACTOR& smoother, const MGMATRIX& A);
void MGSGSSOLVE(MGVECTOR& c, const MGVECTOR& s, const MGMATRIX& A);  // one Gauss-Seidel iteration, there and back

// x = x + c, c being the approximate solution for the residual b − A·x. `c` is room to work in.
void MGSWEEP(MGVECTOR& x, const MGVECTOR& b, MGVECTOR& c, const MGICFACTOR& smoother, const MGMATRIX& A);

#pragma once
#include "solvers/multigrid/matrix.h"

// An approximate solution of A·c = s that costs two runs through the cells:
//
//   (Δ − L)·Δ⁻¹·(Δ − U)·c = s      −L and −U couple each cell to the previous and the next neighbours
//
// It removes the errors between neighbours, those that a coarser level can't see. Δ holds the pivots of an incomplete
// Cholesky factor, or the diagonal of A for symmetric Gauss-Seidel iterations.
enum class MgSmoothing { IncompleteCholesky, GaussSeidel };

struct MgSmoother {
  Cells<double> inverse;  // 1/Δ

  MgSmoother() = default;
  explicit MgSmoother(const MgDims& dims) : inverse(dims.plane(), dims.layers) {}
};

// The pivots. What the factor leaves out is moved to the diagonal with the weight `relaxation`, 0 for none. False when
// a pivot isn't above 0.
bool MGMICFACTOR(MgSmoother& smoother, const MgMatrix& A, double relaxation);
void MGSGSINIT(MgSmoother& smoother, const MgMatrix& A);

void MGMICSOLVE(MgVector& c, const MgVector& s, const MgSmoother& smoother, const MgMatrix& A);

// x = x + c, c being the approximate solution for the residual b − A·x. `c` is room to work in.
void MGSWEEP(MgVector& x, const MgVector& b, MgVector& c, const MgSmoother& smoother, const MgMatrix& A);

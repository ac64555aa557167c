#pragma once
#include "solvers/multigrid/vectors.h"

// Between two neighbouring levels. In a direction in which the coarser grid has fewer cells, each of them covers two of
// the finer grid, the last one only one when their number is odd.

void MGRESTRICT(MGVECTOR& coarse, const MGVECTOR& fine);  // the sum of the cells covered
void MGPROLONG(MGVECTOR& fine, const MGVECTOR& coarse);   // the value of the cell that covers each

// The same for bare arrays, layers and rows. A restriction adds to what the coarse numbers were before.
void MGRESTRICTARRAY(double* coarse, const double* fine, const MGDIMS& fineDims, const MGDIMS& coarseDims);
void MGRESTRICTPLANE(double* coarse, const double* fine, const MGDIMS& fineDims, const MGDIMS& coarseDims);
void MGRESTRICTLINE(double* coarse, const double* fine, int fineColumns, int coarseColumns);
void MGPROLONGARRAY(double* fine, const double* coarse, const MGDIMS& fineDims, const MGDIMS& coarseDims);
void MGPROLONGPLANE(double* fine, const double* coarse, const MGDIMS& fineDims, const MGDIMS& coarseDims);
void MGPROLONGLINE(double* fine, const double* coarse, int fineColumns, int coarseColumns);

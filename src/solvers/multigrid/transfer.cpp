/*
 * Moves numbers between two grid levels, direction by direction: arrays go through planes, and
 * planes through lines. At each step the two sizes of its direction are compared, and the index is
 * halved if they differ, so a level can be coarser in some directions and equal in others.
 */
#include "solvers/multigrid/transfer.h"

void MGRESTRICT(MGVECTOR& coarse, const MGVECTOR& fine) {
  // A restriction adds, so old numbers have to go first. A prolongation overwrites and needs no
  // such step.
  MGVECZERO(coarse);
  MGRESTRICTARRAY(coarse.values.data(), fine.values.data(), fine.dims, coarse.dims);
}

void MGRESTRICTARRAY(double* coarse, const double* fine, const MGDIMS& f, const MGDIMS& c) {
  const bool halved = f.layers != c.layers;
  for (int k = 0; k < f.layers; ++k) MGRESTRICTPLANE(coarse + (k >> halved) * c.plane(), fine + k * f.plane(), f, c);
}

void MGRESTRICTPLANE(double* coarse, const double* fine, const MGDIMS& f, const MGDIMS& c) {
  const bool halved = f.rows != c.rows;
  for (int i = 0; i < f.rows; ++i)
    MGRESTRICTLINE(coarse + (i >> halved) * c.columns, fine + i * f.columns, f.columns, c.columns);
}

void MGRESTRICTLINE(double* coarse, const double* fine, int fineColumns, int coarseColumns) {
  const bool halved = fineColumns != coarseColumns;
  // From 5 columns to 3, j >> 1 gives 0, 0, 1, 1, 2, so the last sum has a single term. With equal
  // counts the shift is 0.
  for (int j = 0; j < fineColumns; ++j) coarse[j >> halved] += fine[j];
}

void MGPROLONG(MGVECTOR& fine, const MGVECTOR& coarse) {
  MGPROLONGARRAY(fine.values.data(), coarse.values.data(), fine.dims, coarse.dims);
}

void MGPROLONGARRAY(double* fine, const double* coarse, const MGDIMS& f, const MGDIMS& c) {
  const bool halved = f.layers != c.layers;
  for (int k = 0; k < f.layers; ++k) MGPROLONGPLANE(fine + k * f.plane(), coarse + (k >> halved) * c.plane(), f, c);
}

void MGPROLONGPLANE(double* fine, const double* coarse, const MGDIMS& f, const MGDIMS& c) {
  const bool halved = f.rows != c.rows;
  for (int i = 0; i < f.rows; ++i)
    MGPROLONGLINE(fine + i * f.columns, coarse + (i >> halved) * c.columns, f.columns, c.columns);
}

void MGPROLONGLINE(double* fine, const double* coarse, int fineColumns, int coarseColumns) {
  const bool halved = fineColumns != coarseColumns;
  for (int j = 0; j < fineColumns; ++j) fine[j] = coarse[j >> halved];
}

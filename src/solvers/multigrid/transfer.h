#pragma once
#include "solvers/multigrid/vectors.h"

// Between two neighbouring levels. In a direction in which the coarser grid has fewer cells, each of them covers two of
// the finer grid, the last one only one when their number is odd.

// Calls act(fine cell, coarse cell) for every fine cell and the coarse one that covers it.
template <class Act>
void forEachCovered(const MgDims& fine, const MgDims& coarse, Act act) {
  const int columnStep = fine.columns != coarse.columns, rowStep = fine.rows != coarse.rows,
            layerStep = fine.layers != coarse.layers;
  int n = 0;
  for (int k = 0; k < fine.layers; ++k)
    for (int i = 0; i < fine.rows; ++i) {
      const int first = ((k >> layerStep) * coarse.rows + (i >> rowStep)) * coarse.columns;
      for (int j = 0; j < fine.columns; ++j, ++n) act(n, first + (j >> columnStep));
    }
}

void MGRESTRICT(MgVector& coarse, const MgVector& fine);  // the sum of the cells covered
void MGPROLONG(MgVector& fine, const MgVector& coarse);   // the value of the cell that covers each

#pragma once
#include <vector>

#include "solvers/multigrid/matrix.h"
#include "solvers/multigrid/smoother.h"

// The directions in which a level has half as many cells as the next finer one.
enum class MgCoarsening { All, ColumnsAndRows, RowsAndLayers, ColumnsAndLayers, None };

// One grid of the hierarchy, with its equations A·x = b.
struct MgLevel {
  MgMatrix A;
  MgSmoother smoother;
  MgVector x, b;
  MgVector work;

  explicit MgLevel(const MgDims& dims) : A(dims), smoother(dims), x(dims), b(dims), work(dims) {}
};

// The same flow problem on grids from coarse to fine. What is hard to see for a cell and its neighbours, because all of
// them are wrong by nearly the same amount, a coarser grid sees well and corrects with less work.
struct MgHierarchy {
  std::vector<MgLevel> levels;  // the coarsest first, the model's own grid last
  MgSmoothing smoothing = MgSmoothing::IncompleteCholesky;

  // A cycle visits every level from the finest down and up again.
  int sweeps = 2;       // of the smoother before and after each visit of a coarser level; 0 for more on coarser levels:
                        // 1 on the finest, 3 on the next, then 7 ...
  int cycles = 2;       // from the finest level, for one call
  int corrections = 2;  // visits of the next coarser level in each visit of a level below the finest

  MgLevel& finest() { return levels.back(); }
  const MgLevel& finest() const { return levels.back(); }
};

// Lays out the levels. They end where a grid has but one direction left: there the solution is exact.
void MGHIERCREATE(MgHierarchy& hierarchy, const MgDims& dims, MgSmoothing smoothing, MgCoarsening coarsening);

// Makes the matrices of all levels from that of the finest one, and their smoothers. False when the finest matrix is
// not one that can be factored, because more flows into some cells the higher their heads are.
bool MGHIERBUILD(MgHierarchy& hierarchy, double relaxation);

// The equations of a coarser grid: conductances between its cells are sums over the faces between them.
void MGCOARSEOP(MgMatrix& coarse, const MgMatrix& fine);

// x of the finest level becomes an approximate solution for its b.
void MGCYCLEAPPLY(MgHierarchy& hierarchy);
void MGCYCLELEVEL(MgHierarchy& hierarchy, std::size_t level);
void MGSMOOTH(MgHierarchy& hierarchy, std::size_t level);  // exact on the coarsest level

#pragma once
#include <vector>

#include "solvers/multigrid/matrix.h"
#include "solvers/multigrid/smoother.h"

// The directions in which a level has half as many cells as the next finer one.
enum class MgCoarsening { All, ColumnsAndRows, RowsAndLayers, ColumnsAndLayers, None };

// One grid of the hierarchy.
struct MgLevel {
  MGMATRIX A;
  MGICFACTOR smoother;
  MGVECTOR work;
  MGVECTOR x, b;  // of the equations A·x = b of a coarser level; the finest one's are the caller's

  explicit MgLevel(const MGDIMS& dims) : A(dims), smoother(dims), work(dims) {}
};

// A cycle visits every level from the finest down and up again.
struct MGCYCLE {
  int sweeps = 2;       // of the smoother before and after each visit of a coarser level; 0 for more on coarser levels:
                        // 1 on the finest, 3 on the next, then 7 ...
  int cycles = 2;       // from the finest level, for one call
  int corrections = 2;  // visits of the next coarser level in each visit of a level below the finest
};

// The same flow problem on grids from coarse to fine. What is hard to see for a cell and its neighbours, because all of
// them are wrong by nearly the same amount, a coarser grid sees well and corrects with less work.
struct MGHIERARCHY {
  std::vector<MgLevel> levels;  // the coarsest first, the model's own grid last
  MgSmoothing smoothing = MgSmoothing::IncompleteCholesky;
  MGCYCLE cycle;

  MgLevel& finest() { return levels.back(); }
  const MgLevel& finest() const { return levels.back(); }
};

// Lays out the levels. They end where a grid has but one direction left: there the solution is exact.
void MGHIERCREATE(MGHIERARCHY& hierarchy, const MGDIMS& dims, MgSmoothing smoothing, MgCoarsening coarsening);

// Makes the matrices of all levels from that of the finest one, and their smoothers. False when the finest matrix is
// not one that can be factored, because more flows into some cells the higher their heads are.
//
// For this the finest matrix brings the conductances between its cells and those whose heads are fixed, although they
// are in `storage` as well: a coarse cell can cover cells of both kinds. They are 0 afterwards.
bool MGHIERBUILD(MGHIERARCHY& hierarchy, double relaxation);

// The equations of a coarser grid: conductances between its cells are sums over the faces between them.
void MGCOARSEOP(MGMATRIX& coarse, const MGMATRIX& fine);

// z becomes an approximate solution of A·z = r on the finest level.
void MGCYCLEAPPLY(MGVECTOR& z, const MGVECTOR& r, MGHIERARCHY& hierarchy);
// One cycle from a level on, for its equations A·x = b; improves x.
void MGCYCLELEVEL(std::size_t level, MGVECTOR& x, const MGVECTOR& b, MGHIERARCHY& hierarchy);
void MGSMOOTH(std::size_t level, MGVECTOR& x, const MGVECTOR& b, MGHIERARCHY& hierarchy);
void MGCOARSESOLVE(MGVECTOR& x, const MGVECTOR& b, const MgLevel& coarsest);

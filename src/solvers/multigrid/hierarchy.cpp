#include "solvers/multigrid/hierarchy.h"

#include <limits>

#include "solvers/multigrid/transfer.h"

void MGHIERCREATE(MGHIERARCHY& hierarchy, const MGDIMS& dims, MgSmoothing smoothing, MgCoarsening coarsening) {
  hierarchy.smoothing = smoothing;
  std::vector<MGDIMS> grids{dims};
  const auto half = [](int& count) { count = (count + 1) / 2; };
  while (coarsening != MgCoarsening::None) {
    MGDIMS next = grids.back();
    if ((next.columns == 1) + (next.rows == 1) + (next.layers == 1) >= 2) break;
    if (coarsening != MgCoarsening::RowsAndLayers) half(next.columns);
    if (coarsening != MgCoarsening::ColumnsAndLayers) half(next.rows);
    if (coarsening != MgCoarsening::ColumnsAndRows) half(next.layers);
    grids.push_back(next);
  }
  hierarchy.levels.clear();
  hierarchy.levels.reserve(grids.size());
  for (auto grid = grids.rbegin(); grid != grids.rend(); ++grid) hierarchy.levels.emplace_back(*grid);
  for (MgLevel& level : hierarchy.levels)
    if (&level != &hierarchy.finest()) level.x = level.b = MGVECTOR(level.A.dims);
}

// The conductances to cells without an equation; `storage` has them, too.
static void cutFixedHeads(MGMATRIX& A) {
  const int row = A.dims.columns, layer = A.dims.plane();
  for (int n = 0; n < A.dims.cells(); ++n) {
    if (!A.active[n + 1]) A.toColumn[n] = 0;
    if (!A.active[n + row]) A.toRow[n] = 0;
    if (!A.active[n + layer]) A.toLayer[n] = 0;
  }
}

bool MGHIERBUILD(MGHIERARCHY& hierarchy, double relaxation) {
  std::vector<MgLevel>& levels = hierarchy.levels;
  for (std::size_t l = levels.size() - 1; l > 0; --l) MGCOARSEOP(levels[l - 1].A, levels[l].A);
  cutFixedHeads(hierarchy.finest().A);
  for (std::size_t l = 0; l < levels.size(); ++l) {
    MgLevel& level = levels[l];
    const bool coarsest = l == 0 && levels.size() > 1;
    if (!coarsest && hierarchy.smoothing == MgSmoothing::GaussSeidel)
      MGSGSINIT(level.smoother, level.A);
    else if (!MGMICFACTOR(level.smoother, level.A, l == 0 ? relaxation : 0))
      return false;
  }
  return true;
}

namespace {

// Adds a row of the finer grid, from its cell n on, to the row from cell m on that covers it. `lastRow` and `lastLayer`
// tell that the next row and layer of the finer grid are another coarse one's.
void MGCOARSECOLS(MGMATRIX& coarse, int m, const MGMATRIX& fine, int n, bool lastRow, bool lastLayer) {
  const int columns = fine.dims.columns;
  const bool halved = columns != coarse.dims.columns;
  for (int j = 0; j < columns; ++j, ++n) {
    if (!fine.active[n]) continue;
    const int c = m + (j >> halved);
    const bool second = halved && j % 2 == 1;
    coarse.storage[c] += fine.storage[n];
    if (second || !halved) coarse.toColumn[c] += fine.toColumn[n];
    // At the right edge of the grid the second of two columns counts for the other directions only beside the first.
    if (second && j + 1 == columns && !fine.active[n - 1]) continue;
    if (lastRow) coarse.toRow[c] += fine.toRow[n];
    if (lastLayer) coarse.toLayer[c] += fine.toLayer[n];
  }
}

void MGCOARSEROWS(MGMATRIX& coarse, int m, const MGMATRIX& fine, int n, bool lastLayer) {
  const bool halved = fine.dims.rows != coarse.dims.rows;
  for (int i = 0; i < fine.dims.rows; ++i)
    MGCOARSECOLS(coarse, m + (i >> halved) * coarse.dims.columns, fine, n + i * fine.dims.columns,
                 !halved || i % 2 == 1, lastLayer);
}

void MGCOARSELAYERS(MGMATRIX& coarse, const MGMATRIX& fine) {
  const bool halved = fine.dims.layers != coarse.dims.layers;
  for (int k = 0; k < fine.dims.layers; ++k)
    MGCOARSEROWS(coarse, (k >> halved) * coarse.dims.plane(), fine, k * fine.dims.plane(), !halved || k % 2 == 1);
}

// A correction is the same everywhere in a coarse cell, which makes it meet with twice the resistance that a smooth one
// would: half of the sums is right wherever a coarse cell covers more than one.
void halve(MGMATRIX& coarse, const MGDIMS& fine) {
  const MGDIMS& c = coarse.dims;
  const auto two = [](int position, int count, int fineCount) {
    return count != fineCount && 2 * position + 1 < fineCount;
  };
  int m = 0;
  for (int k = 0; k < c.layers; ++k)
    for (int i = 0; i < c.rows; ++i)
      for (int j = 0; j < c.columns; ++j, ++m) {
        if (!two(j, c.columns, fine.columns) && !two(i, c.rows, fine.rows) && !two(k, c.layers, fine.layers)) continue;
        coarse.storage[m] *= 0.5;
        coarse.toColumn[m] *= 0.5f, coarse.toRow[m] *= 0.5f, coarse.toLayer[m] *= 0.5f;
      }
}

}  // namespace

void MGCOARSEOP(MGMATRIX& coarse, const MGMATRIX& fine) {
  MGMATZERO(coarse);
  MGCOARSELAYERS(coarse, fine);
  halve(coarse, fine.dims);
  for (int m = 0; m < coarse.dims.cells(); ++m) {
    coarse.active[m] = coarse.diagonal(m) > std::numeric_limits<double>::min();
    if (!coarse.active[m]) coarse.storage[m] = 1;
  }
}

void MGCYCLEAPPLY(MGVECTOR& z, const MGVECTOR& r, MGHIERARCHY& hierarchy) {
  MGVECZERO(z);
  const std::size_t levels = hierarchy.levels.size();
  const int cycles = levels == 1 ? 1 : hierarchy.cycle.cycles;
  for (int i = 0; i < cycles; ++i) MGCYCLELEVEL(levels - 1, z, r, hierarchy);
}

void MGCYCLELEVEL(std::size_t l, MGVECTOR& x, const MGVECTOR& b, MGHIERARCHY& hierarchy) {
  MGSMOOTH(l, x, b, hierarchy);
  if (l == 0) return;
  MgLevel &level = hierarchy.levels[l], &coarse = hierarchy.levels[l - 1];
  const int corrections = l == hierarchy.levels.size() - 1 ? 1 : hierarchy.cycle.corrections;
  for (int i = 0; i < corrections; ++i) {
    MGRESIDUAL(level.work, b, x, level.A);
    MGRESTRICT(coarse.b, level.work);
    MGVECZERO(coarse.x);
    MGCYCLELEVEL(l - 1, coarse.x, coarse.b, hierarchy);
    MGPROLONG(level.work, coarse.x);
    MGVECADD(x, level.work);
    MGSMOOTH(l, x, b, hierarchy);
  }
}

void MGSMOOTH(std::size_t l, MGVECTOR& x, const MGVECTOR& b, MGHIERARCHY& hierarchy) {
  MgLevel& level = hierarchy.levels[l];
  if (l == 0) return MGCOARSESOLVE(x, b, level);
  const std::size_t above = hierarchy.levels.size() - l;  // levels up to the finest, this one included
  const int sweeps = hierarchy.cycle.sweeps > 0 ? hierarchy.cycle.sweeps : (1 << above) - 1;
  for (int i = 0; i < sweeps; ++i) MGSWEEP(x, b, level.work, level.smoother, level.A);
}

void MGCOARSESOLVE(MGVECTOR& x, const MGVECTOR& b, const MgLevel& coarsest) {
  MGMICSOLVE(x, b, coarsest.smoother, coarsest.A);
}

#include "solvers/multigrid/hierarchy.h"

#include <algorithm>
#include <limits>

#include "solvers/multigrid/transfer.h"

void MGHIERCREATE(MgHierarchy& hierarchy, const MgDims& dims, MgSmoothing smoothing, MgCoarsening coarsening) {
  hierarchy.smoothing = smoothing;
  std::vector<MgDims> grids{dims};
  const auto half = [](int& count) { count = (count + 1) / 2; };
  while (coarsening != MgCoarsening::None) {
    MgDims next = grids.back();
    if ((next.columns == 1) + (next.rows == 1) + (next.layers == 1) >= 2) break;
    if (coarsening != MgCoarsening::RowsAndLayers) half(next.columns);
    if (coarsening != MgCoarsening::ColumnsAndLayers) half(next.rows);
    if (coarsening != MgCoarsening::ColumnsAndRows) half(next.layers);
    grids.push_back(next);
  }
  hierarchy.levels.clear();
  hierarchy.levels.reserve(grids.size());
  for (auto grid = grids.rbegin(); grid != grids.rend(); ++grid) hierarchy.levels.emplace_back(*grid);
}

bool MGHIERBUILD(MgHierarchy& hierarchy, double relaxation) {
  std::vector<MgLevel>& levels = hierarchy.levels;
  for (std::size_t l = levels.size() - 1; l > 0; --l) MGCOARSEOP(levels[l - 1].A, levels[l].A);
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

void MGCOARSEOP(MgMatrix& coarse, const MgMatrix& fine) {
  MGMATZERO(coarse);
  const MgDims &f = fine.dims, &c = coarse.dims;
  const bool columns = f.columns != c.columns, rows = f.rows != c.rows, layers = f.layers != c.layers;  // halved
  // A cell's second neighbour in a halved direction, or its only one, lies beyond the coarse cell.
  const auto beyond = [](bool halved, int position) { return !halved || position % 2 == 1; };
  int n = 0;
  for (int k = 0; k < f.layers; ++k)
    for (int i = 0; i < f.rows; ++i)
      for (int j = 0; j < f.columns; ++j, ++n) {
        if (!fine.active[n]) continue;
        const int m = ((layers ? k / 2 : k) * c.rows + (rows ? i / 2 : i)) * c.columns + (columns ? j / 2 : j);
        coarse.storage[m] += fine.storage[n];
        if (beyond(columns, j)) coarse.toColumn[m] += fine.toColumn[n];
        if (beyond(rows, i)) coarse.toRow[m] += fine.toRow[n];
        if (beyond(layers, k)) coarse.toLayer[m] += fine.toLayer[n];
      }

  // A correction is the same everywhere in a coarse cell, which makes it meet with twice the resistance that a smooth
  // one would: half of the sums is right wherever a coarse cell covers more than one.
  const auto two = [](bool halved, int position, int fineCount) { return halved && 2 * position + 1 < fineCount; };
  int m = 0;
  for (int k = 0; k < c.layers; ++k)
    for (int i = 0; i < c.rows; ++i)
      for (int j = 0; j < c.columns; ++j, ++m) {
        if (!two(columns, j, f.columns) && !two(rows, i, f.rows) && !two(layers, k, f.layers)) continue;
        coarse.storage[m] *= 0.5;
        coarse.toColumn[m] *= 0.5f, coarse.toRow[m] *= 0.5f, coarse.toLayer[m] *= 0.5f;
      }
  for (m = 0; m < c.cells(); ++m) {
    coarse.active[m] = coarse.diagonal(m) > std::numeric_limits<double>::min();
    if (!coarse.active[m]) coarse.storage[m] = 1;
  }
}

void MGCYCLEAPPLY(MgHierarchy& hierarchy) {
  MGVECZERO(hierarchy.finest().x);
  const int cycles = hierarchy.levels.size() == 1 ? 1 : hierarchy.cycles;
  for (int i = 0; i < cycles; ++i) MGCYCLELEVEL(hierarchy, hierarchy.levels.size() - 1);
}

void MGCYCLELEVEL(MgHierarchy& hierarchy, std::size_t l) {
  MGSMOOTH(hierarchy, l);
  if (l == 0) return;
  MgLevel &fine = hierarchy.levels[l], &coarse = hierarchy.levels[l - 1];
  const int corrections = l == hierarchy.levels.size() - 1 ? 1 : hierarchy.corrections;
  for (int i = 0; i < corrections; ++i) {
    MGRESIDUAL(fine.work, fine.b, fine.x, fine.A);
    MGRESTRICT(coarse.b, fine.work);
    MGVECZERO(coarse.x);
    MGCYCLELEVEL(hierarchy, l - 1);
    MGPROLONG(fine.work, coarse.x);
    MGVECADD(fine.x, fine.work);
    MGSMOOTH(hierarchy, l);
  }
}

void MGSMOOTH(MgHierarchy& hierarchy, std::size_t l) {
  MgLevel& level = hierarchy.levels[l];
  if (l == 0) {
    MGMICSOLVE(level.x, level.b, level.smoother, level.A);
    return;
  }
  const std::size_t above = hierarchy.levels.size() - l;  // levels up to the finest, this one included
  const int sweeps = hierarchy.sweeps > 0 ? hierarchy.sweeps : (1 << above) - 1;
  for (int i = 0; i < sweeps; ++i) MGSWEEP(level.x, level.b, level.work, level.smoother, level.A);
}

#pragma once
#include <algorithm>

#include "state/grid.h"

// Conjugate gradients take the grid slab by slab. A slab is a few rows next to each other, in all layers: small enough to stay
// in the cache until its neighbour is done, and with long enough runs of cells for memory to be read ahead.
struct Slabs {
  const int NCOL, NROW, plane, nodes;
  const int depth;  // rows of a slab
  const int slabs;

  // `times` as much is kept of each cell as for a single equation.
  explicit Slabs(const Grid& grid, int times = 1)
      : NCOL(grid.NCOL), NROW(grid.NROW), plane(grid.plane()), nodes(grid.nodes()),
        depth(std::clamp(4096 / NCOL / times, 1, NROW)), slabs((NROW + depth - 1) / depth) {}

  template <class Work>
  void forRows(int slab, Work work) const {  // calls work(first cell) for each row of each layer
    const int first = slab * depth, end = std::min(first + depth, NROW);
    for (int layer = 0; layer < nodes; layer += plane)
      for (int i = first; i < end; ++i) work(layer + i * NCOL);
  }
  template <class Work>
  void forRowsBackwards(int slab, Work work) const {
    const int first = slab * depth, end = std::min(first + depth, NROW);
    for (int layer = nodes - plane; layer >= 0; layer -= plane)
      for (int i = end; i-- > first;) work(layer + i * NCOL);
  }
};

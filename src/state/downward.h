#pragma once
#include "state/cells.h"
#include "state/grid.h"

// The first cell from `cell` downward whose IBOUND isn't 0. Where there is none it is one outside of the grid, with an IBOUND
// of 0.
inline int firstActive(int cell, const Grid& grid, const Cells<int>& IBOUND) {
  while (cell < grid.nodes() && IBOUND[cell] == 0) cell += grid.plane();
  return cell;
}

#pragma once
#include <cstdint>
#include <vector>

#include "state/cells.h"
#include "state/grid.h"
#include "state/real.h"
#include "state/sides.h"

// The block of the flow grid in which solute moves. It has its own numbers for cells, from 0 in the order of the
// grid's: all arrays of transport are indexed by them, and `inGrid` leads back to the arrays of the flow model.
struct Subgrid {
  int SGCOL1 = 0, SGCOL2 = 0;  // first and last column, row and layer, in the numbers of the flow grid
  int SGROW1 = 0, SGROW2 = 0;
  int SGLAY1 = 0, SGLAY2 = 0;
  int NSCOL = 0, NSROW = 0, NSLAY = 0;  // columns, rows, layers

  Numbered<Real> DELR, DELC;  // widths of its columns and of its rows. Particles need cells of one size, ELLAM doesn't.
  std::vector<int> inGrid;    // by cell: its number in the flow grid

  Subgrid() = default;
  Subgrid(const Place& first, const Place& last, const Grid& grid);
  Subgrid& layOut(const Grid& grid);  // makes the tables above, once the widths of the grid are known

  int nodes() const { return NSCOL * NSROW * NSLAY; }
  int plane() const { return NSCOL * NSROW; }
  int NSDIM() const;  // directions with more than one cell, 1 to 3: a single cell counts as a line

  double cdel() const { return DELR[1]; }  // width of every column, and of every row, where all are the same
  double rdel() const { return DELC[1]; }
  double areaOf(int cell) const { return double{DELR[cell % NSCOL + 1]} * DELC[cell / NSCOL % NSROW + 1]; }

  // Cells by name. A place has the numbers of the flow grid, `own` those that count from the corner of the subgrid.
  int cell(const Place& p) const;  // -1 outside of the subgrid
  Place own(int cell) const { return {cell / plane() + 1, cell / NSCOL % NSROW + 1, cell % NSCOL + 1}; }
  Place place(int cell) const {
    const Place p = own(cell);
    return {p.layer + SGLAY1 - 1, p.row + SGROW1 - 1, p.column + SGCOL1 - 1};
  }

  // Neighbours.
  int step(Side side) const {  // from a cell to the one at that side
    const int n = axisOf(side) == COLUMN ? 1 : axisOf(side) == ROW ? NSCOL : plane();
    return isHigh(side) ? n : -n;
  }
  bool has(int cell, Side side) const { return inside[cell] >> static_cast<int>(side) & 1; }  // one at that side
  bool opensTo(Side side) const { return open >> static_cast<int>(side) & 1; }  // the flow grid goes on over there
  bool SGABOVE() const { return opensTo(Side::Upper); }
  bool SGBELOW() const { return opensTo(Side::Lower); }
  bool opensLaterally() const { return (open & 0b1111) != 0; }
  bool SGSMALLER() const { return open != 0; }
  int NCBDYARR() const { return (opensLaterally() ? NSLAY : 0) + SGABOVE() + SGBELOW(); }  // values of C' that it takes

  template <class T>
  Cells<T> cells(T value = {}) const {
    return Cells<T>(plane(), NSLAY, value);
  }

 private:
  std::vector<std::uint8_t> inside;  // by cell, a bit for each side
  std::uint8_t open = 0;
};

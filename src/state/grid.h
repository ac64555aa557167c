#pragma once
#include <span>
#include <vector>

#include "state/cells.h"
#include "state/real.h"

// A cell as users name it, each number counted from 1.
struct Place {
  int layer, row, column;
};

// The block-centred grid: its size, the widths of columns and rows, the elevations of layers and confining beds.
// Constant once the discretization file is read. Lengths are in the model's length unit.
struct Grid {
  int NCOL = 0, NROW = 0, NLAY = 0;  // columns, rows, layers
  Numbered<Real> DELR;               // width of each column, measured along a row
  Numbered<Real> DELC;               // width of each row, measured along a column
  int NCBED = 0;                     // confining beds that stand between layers without being layers themselves
  Numbered<int> CBEDFLAG;            // by layer: number of the confining bed below it, 0 for none
  Numbered<int> BOTINDEX;            // by layer: plane of BOTELEV with the layer's bottom
  std::vector<Real> BOTELEV;         // planes 0 to NBOT: the top of layer 1, then each bottom from top to bottom

  int NBOT() const { return NLAY + NCBED; }  // bottoms
  int plane() const { return NCOL * NROW; }  // cells in a layer
  int nodes() const { return NCOL * NROW * NLAY; }
  int cell(int column, int row, int layer) const { return ((layer - 1) * NROW + row - 1) * NCOL + column - 1; }
  int cell(const Place& p) const { return cell(p.column, p.row, p.layer); }
  Place place(int cell) const { return {cell / plane() + 1, cell / NCOL % NROW + 1, cell % NCOL + 1}; }
  int layerOf(int cell) const { return cell / plane() + 1; }
  bool has(int column, int row, int layer) const {
    return column >= 1 && column <= NCOL && row >= 1 && row <= NROW && layer >= 1 && layer <= NLAY;
  }

  // One layer's elevations, one value per column and row.
  std::span<const Real> top(int k) const { return elevation(BOTINDEX[k] - 1); }
  std::span<const Real> bottom(int k) const { return elevation(BOTINDEX[k]); }
  std::span<const Real> bedBottom(int k) const { return elevation(BOTINDEX[k] + 1); }  // only below a layer with a bed
  Real topOf(int cell) const { return top(layerOf(cell))[static_cast<std::size_t>(cell % plane())]; }
  Real bottomOf(int cell) const { return bottom(layerOf(cell))[static_cast<std::size_t>(cell % plane())]; }

  double areaOf(int cell) const {
    return double{DELR[cell % NCOL + 1]} * DELC[cell / NCOL % NROW + 1];
  }

  template <class T>
  Cells<T> cells(T value = {}) const { return Cells<T>(plane(), NLAY, value); }

 private:
  std::span<const Real> elevation(int p) const {
    const auto n = static_cast<std::size_t>(plane());
    return std::span<const Real>(BOTELEV).subspan(static_cast<std::size_t>(p) * n, n);
  }
};

// Turns what is given per unit of area into values by cell, in one plane.
inline void multiplyByArea(std::span<Real> A, const Grid& grid) {
  for (int i = 1, t = 0; i <= grid.NROW; ++i)
    for (int j = 1; j <= grid.NCOL; ++j, ++t) A[t] = double{A[t]} * grid.DELR[j] * grid.DELC[i];
}

#pragma once
#include <array>

#include "flow/flowpackage.h"
#include "state/flow.h"
#include "state/grid.h"

// Horizontal anisotropy whose direction varies from cell to cell.
//
// Transmissivity is a tensor then, and what flows through a face depends on the heads around its two corners. The matrix of
// the flow equation has no place for that: CONDROW and CONDCOL hold the part that follows from the two cells of a face, and
// what is missing is added to the right-hand side from the heads of the last iteration.
struct Lvda {
  explicit Lvda(const Grid& grid);

  int IN = 0, NPLVDA = 0;
  Cells<Real> LVDAANGLE;  // degrees from the direction of increasing column towards that of increasing row

  // Of a cell: conductance along the row, along the column, and the transmissivity that couples them.
  struct Tensor {
    double xx = 0, xy = 0, yy = 0;
    bool operator==(const Tensor&) const = default;
  };
  std::vector<Tensor> LVDATENS;
  // Factors of the heads of four neighbours in what flows into a cell: next column; previous column and next row; next row;
  // next column and next row. Those of the other four are the factors that their cells have for this one.
  std::vector<std::array<double, 4>> LVDACOEF;
};

// Through the faces to the previous and next column and to the previous and next row; positive towards higher numbers.
struct FaceFlows { double west = 0, east = 0, north = 0, south = 0; };
FaceFlows SGWF1HUF2LVDA1FLOW(const Lvda& lvda, int cell, const Grid& grid, const Cells<double>& heads);

// The tensors of a layer, from its transmissivities along rows and columns; then the factors that follow from them.
void SGWF1HUF2LVDA1TK(Lvda& lvda, int layer, std::span<const double> T1, std::span<const double> T2, const Grid& grid);
void SGWF1HUF2LVDA1CD(Lvda& lvda, int layer, const Grid& grid);
// CONDROW and CONDCOL of a layer, and the rest of the flow on the right-hand side.
void SGWF1HUF2FMH(const Lvda& lvda, int layer, const Grid& grid, Flow& flow);
// That rest alone, for any heads.
void addCrossFlows(const Lvda& lvda, int layer, const Grid& grid, const Cells<double>& heads, const Flow& flow,
                   Cells<double>& rightSide);

// The tensor of a cell whose transmissivities are T1 and T2 along axes that are turned by an angle in degrees. `ratio` is that
// of its width, DELC, to its length, DELR.
Lvda::Tensor tensorOf(double T1, double T2, double angle, double ratio);
// What flows through the faces of a cell changes when the tensors become LVDADTENS.
FaceFlows SGWF1HUF2LVDA1DF(const Lvda& lvda, const std::vector<Lvda::Tensor>& LVDADTENS, int cell, const Grid& grid,
                           const Cells<double>& heads);

#include "flow/lvda.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using Tensor = Lvda::Tensor;

// A cell with its eight neighbours, three to a row: 4 is the cell itself.
struct Neighbourhood {
  std::array<int, 9> cell;  // -1 for a missing one
  Neighbourhood(int n, const std::vector<Tensor>& tensors, const Grid& grid) {
    const auto [layer, row, column] = grid.place(n);
    for (int i = -1, m = 0; i <= 1; ++i)
      for (int j = -1; j <= 1; ++j, ++m) {
        cell[m] = grid.has(column + j, row + i, layer) ? n + i * grid.NCOL + j : -1;
        if (cell[m] >= 0 && tensors[cell[m]].xx == 0) cell[m] = -1;  // nothing conducts there
      }
  }
};

// Around a corner lie four cells: 1 with the lower column and row, 2 the next column, 3 opposite to 1, 4 the next row. The
// heads u12, u23, u34, u41 at the middles of the faces between them are such that what flows out of a cell through its half
// of a face flows into the next. `weights` gives each as a sum over the heads of the cells.
using Weights = std::array<std::array<double, 4>, 4>;  // by face, then by cell

Weights solveCorner(const std::array<Tensor, 4>& a) {
  double M[4][8] = {
      {a[0].xx + a[1].xx, -a[1].xy, 0, a[0].xy, a[0].xx + a[0].xy, a[1].xx - a[1].xy, 0, 0},
      {-a[1].xy, a[1].yy + a[2].yy, a[2].xy, 0, 0, a[1].yy - a[1].xy, a[2].xy + a[2].yy, 0},
      {0, a[2].xy, a[2].xx + a[3].xx, -a[3].xy, 0, 0, a[2].xx + a[2].xy, a[3].xx - a[3].xy},
      {a[0].xy, 0, -a[3].xy, a[0].yy + a[3].yy, a[0].xy + a[0].yy, 0, 0, a[3].yy - a[3].xy}};
  for (int p = 0; p < 4; ++p)  // the matrix is that of an energy: no pivot is needed
    for (int r = 0; r < 4; ++r) {
      if (r == p) continue;
      const double f = M[r][p] / M[p][p];
      for (int c = p; c < 8; ++c) M[r][c] -= f * M[p][c];
    }
  Weights weights;
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c) weights[r][c] = M[r][4 + c] / M[r][r];
  return weights;
}

// What flows through the faces of a cell, as sums over the heads of the neighbourhood.
struct FaceWeights {
  std::array<double, 9> west{}, east{}, north{}, south{};
};

FaceWeights facesOf(int n, const std::vector<Tensor>& tensors, const Grid& grid) {
  FaceWeights faces;
  const Neighbourhood around(n, tensors, grid);
  const Tensor own = tensors[n];
  if (own.xx == 0) return faces;
  for (const int dy : {-1, 1})
    for (const int dx : {-1, 1}) {
      // The corner's cells as places in the neighbourhood.
      const int low = 4 + (dx < 0 ? -1 : 0) + (dy < 0 ? -3 : 0);
      const std::array<int, 4> place{low, low + 1, low + 4, low + 3};
      std::array<Tensor, 4> a;
      for (int c = 0; c < 4; ++c) {
        const int cell = around.cell[place[c]];
        a[c] = cell >= 0 ? tensors[cell] : Tensor{own.xx / 1e8, own.xy / 1e8, own.yy / 1e8};
      }
      const Weights u = solveCorner(a);
      const auto& columnFace = u[dy > 0 ? 0 : 2];  // u12 or u34
      const auto& rowFace = u[dx > 0 ? 3 : 1];     // u41 or u23
      auto& alongRow = dx > 0 ? faces.east : faces.west;
      auto& alongColumn = dy > 0 ? faces.south : faces.north;
      const auto add = [&](int to, double x, double y) {  // x and y: part in the gradients along row and column
        const int where = around.cell[to] >= 0 ? to : 4;  // a missing cell has the head of the cell itself
        alongRow[where] -= own.xx * dx * x + own.xy * dy * y;
        alongColumn[where] -= own.xy * dx * x + own.yy * dy * y;
      };
      for (int c = 0; c < 4; ++c) add(place[c], columnFace[c], rowFace[c]);
      add(4, -1, -1);
    }
  // Nothing flows to a missing cell.
  if (around.cell[3] < 0) faces.west.fill(0);
  if (around.cell[5] < 0) faces.east.fill(0);
  if (around.cell[1] < 0) faces.north.fill(0);
  if (around.cell[7] < 0) faces.south.fill(0);
  return faces;
}

double harmonic(double a, double b) { return a > 0 && b > 0 ? 2 * a * b / (a + b) : 0; }

}  // namespace

Lvda::Lvda(const Grid& grid) : LVDAANGLE(grid.cells<Real>()), LVDATENS(grid.nodes()), LVDACOEF(grid.nodes()) {}

Tensor tensorOf(double T1, double T2, double angle, double ratio) {
  const double m = (T1 + T2) / 2, d = (T1 - T2) / 2, phi = 2 * std::numbers::pi * angle / 180;  // twice the angle
  return {(m + d * std::cos(phi)) * ratio, d * std::sin(phi), (m - d * std::cos(phi)) / ratio};
}

void SGWF1HUF2LVDA1TK(Lvda& lvda, int layer, std::span<const double> T1, std::span<const double> T2, const Grid& grid) {
  for (int t = 0, n = grid.cell(1, 1, layer); t < grid.plane(); ++t, ++n) {
    const Place at = grid.place(n);
    lvda.LVDATENS[n] = tensorOf(T1[t], T2[t], lvda.LVDAANGLE[n], double{grid.DELC[at.row]} / grid.DELR[at.column]);
  }
}

void SGWF1HUF2LVDA1CD(Lvda& lvda, int layer, const Grid& grid) {
  for (int t = 0, n = grid.cell(1, 1, layer); t < grid.plane(); ++t, ++n) {
    const FaceWeights f = facesOf(n, lvda.LVDATENS, grid);
    const auto into = [&](int m) { return f.west[m] - f.east[m] + f.north[m] - f.south[m]; };
    lvda.LVDACOEF[n] = {into(5), into(6), into(7), into(8)};
  }
}

namespace {

FaceFlows flowsWith(const std::vector<Tensor>& tensors, int cell, const Grid& grid, const Cells<double>& heads) {
  const FaceWeights f = facesOf(cell, tensors, grid);
  const Neighbourhood around(cell, tensors, grid);
  FaceFlows q;
  for (int m = 0; m < 9; ++m) {
    if (around.cell[m] < 0) continue;
    const double h = heads[around.cell[m]] - heads[cell];  // the weights of a face add up to 0
    q.west += f.west[m] * h;
    q.east += f.east[m] * h;
    q.north += f.north[m] * h;
    q.south += f.south[m] * h;
  }
  return q;
}

}  // namespace

FaceFlows SGWF1HUF2LVDA1FLOW(const Lvda& lvda, int cell, const Grid& grid, const Cells<double>& heads) {
  return flowsWith(lvda.LVDATENS, cell, grid, heads);
}

FaceFlows SGWF1HUF2LVDA1DF(const Lvda& lvda, const std::vector<Tensor>& LVDADTENS, int cell, const Grid& grid,
                           const Cells<double>& heads) {
  const Neighbourhood around(cell, lvda.LVDATENS, grid);
  const auto same = [&](int n) { return n < 0 || lvda.LVDATENS[n] == LVDADTENS[n]; };
  if (std::ranges::all_of(around.cell, same)) return {};
  const FaceFlows q = flowsWith(lvda.LVDATENS, cell, grid, heads), p = flowsWith(LVDADTENS, cell, grid, heads);
  return {p.west - q.west, p.east - q.east, p.north - q.north, p.south - q.south};
}

void SGWF1HUF2FMH(const Lvda& lvda, int layer, const Grid& grid, Flow& flow) {
  const int NCOL = grid.NCOL;
  const auto& a = lvda.LVDATENS;
  for (int i = 1, n = grid.cell(1, 1, layer); i <= grid.NROW; ++i)
    for (int j = 1; j <= NCOL; ++j, ++n) {
      flow.CONDROW[n] = j < NCOL ? harmonic(a[n].xx, a[n + 1].xx) : 0;
      flow.CONDCOL[n] = i < grid.NROW ? harmonic(a[n].yy, a[n + NCOL].yy) : 0;
    }
  addCrossFlows(lvda, layer, grid, flow.HNEW, flow, flow.RIGHTSIDE);
}

// What flows into each cell from its neighbours, less what the matrix knows of it.
void addCrossFlows(const Lvda& lvda, int layer, const Grid& grid, const Cells<double>& h, const Flow& flow,
                   Cells<double>& rightSide) {
  const int NCOL = grid.NCOL;
  const auto& C = lvda.LVDACOEF;
  for (int i = 1, n = grid.cell(1, 1, layer); i <= grid.NROW; ++i)
    for (int j = 1; j <= NCOL; ++j, ++n) {
      double rest = 0;
      const auto pair = [&](int m, double missing) {
        const double Q = missing * (h[m] - h[n]);
        rest += Q;
        rightSide[m] += Q;
      };
      if (j < NCOL) pair(n + 1, C[n][0] - flow.CONDROW[n]);
      if (i < grid.NROW && j > 1) pair(n + NCOL - 1, C[n][1]);
      if (i < grid.NROW) pair(n + NCOL, C[n][2] - flow.CONDCOL[n]);
      if (i < grid.NROW && j < NCOL) pair(n + NCOL + 1, C[n][3]);
      rightSide[n] -= rest;
    }
}

#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "solvers/solver.h"

// The equations for the changes that the unknown still needs, cell by cell:
//
//   diagonal(n) · x[n] + Σ conductance(n, m) · x[m] = residual(n)
//
// over those neighbours m that have variable heads, too.
struct CellEquations {
  const SolveRequest& request;
  const Flow& flow;
  const Grid& grid;
  const int row = grid.NCOL, layer = grid.plane();  // from a cell to the next row and layer

  double diagonal(int n) const {
    return double{flow.HCOEF[n]} - flow.CONDROW[n - 1] - flow.CONDROW[n] - flow.CONDCOL[n - row] - flow.CONDCOL[n] -
           flow.CONDVERT[n - layer] - flow.CONDVERT[n];
  }
  double residual(int n) const {
    const Cells<double>& x = request.unknown;
    const double h = x[n];
    return request.rightSide[n] - flow.HCOEF[n] * h - flow.CONDROW[n - 1] * (x[n - 1] - h) -
           flow.CONDROW[n] * (x[n + 1] - h) - flow.CONDCOL[n - row] * (x[n - row] - h) -
           flow.CONDCOL[n] * (x[n + row] - h) - flow.CONDVERT[n - layer] * (x[n - layer] - h) -
           flow.CONDVERT[n] * (x[n + layer] - h);
  }

  // Cells that are connected with each other but with nothing else, and store no water, have no definite heads: any
  // level fits, as long as no water enters or leaves. Elimination comes to an equation without coefficients there, or
  // rather to one whose coefficient and right side are rounding errors. That cell keeps its head, and the others
  // follow.
  static bool vanished(double coefficient, double diagonal) {
    return std::abs(coefficient) <= 1e-12 * std::abs(diagonal);
  }
  double negligibleFlow() const {
    constexpr double ROUNDING = std::max(1e-12, 10. * std::numeric_limits<Real>::epsilon());  // of what packages have brought
    double largest = 0;
    for (int n = 0; n < grid.nodes(); ++n)
      if (flow.IBOUND[n] > 0)
        largest = std::max(largest, ROUNDING * std::abs(request.rightSide[n]) + 1e-12 * std::abs(diagonal(n) * request.unknown[n]));
    return largest;
  }
};

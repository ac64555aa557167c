#pragma once
#include <array>

#include "flow/flowpackage.h"
#include "solvers/nestedelimination.h"

// Equations of the cells with variable heads whose matrix isn't symmetric. Each has coefficients of the cell itself and of its
// neighbours; both that a face brings are kept at its first cell, as conductances are. Levels that cells share follow them.
//
// On small grids they are eliminated. On others, biconjugate gradients, which are stabilised by a step along the steepest way after each,
// come first. These know the matrix nearly: by a factor of it that leaves out whatever would need more coefficients. In thin water on
// slopes the cells' own coefficients are small, and such steps can lead nowhere: then there is elimination, unless the grid is very large.
class UnsymmetricEquations {
 public:
  using FaceCoefficients = NestedElimination::FaceCoefficients;

  explicit UnsymmetricEquations(const Grid& grid);
  static bool canEliminate(const Grid& grid);  // less than a second each time, and 300 MB
  void clear();

  Cells<double> own;         // coefficients of the cell in its own equation
  FaceCoefficients ofOther;  // of a face's other cell in the equation of the first
  FaceCoefficients ofFirst;  // and of the first in that of the other
  Cells<double> rightSide;
  Cells<double> x;

  // Finds x to a part `tolerance` of the right side, or as well as so many steps can. Returns how many it took, or would have
  // taken in the time. A step takes some 50 ns a cell.
  int solve(double tolerance, int steps, const Flow& flow);

 private:
  int eliminate(double enough, int steps, int each, const Flow& flow);
  int approach(double enough, int steps, const Flow& flow);
  void factor(const Flow& flow);
  void approximate(const Cells<double>& of, Cells<double>& solution) const;
  void multiply(const Cells<double>& by, const Flow& flow, Cells<double>& product) const;

  const Grid& grid;
  const int nodes;
  const std::array<int, 3> step;  // by Face, to the other cell
  Cells<double> rest;             // of the right side, that x doesn't explain
  NestedElimination whole;
  Cells<double> pivot;            // inverse, on larger grids
  bool wasInVain = false;         // to look for x step by step, the last time
};

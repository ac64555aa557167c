#pragma once
#include <array>

#include "flow/flowpackage.h"
#include "solvers/unsymmetricband.h"

// Equations of the cells with variable heads whose matrix isn't symmetric. Each has coefficients of the cell itself and of its
// neighbours; both that a face brings are kept at its first cell, as conductances are. Levels that cells share follow them.
//
// Biconjugate gradients, which are stabilised by a step along the steepest way after each, solve them. On small grids they know
// all of the matrix but for shared levels, and are there in a step. On others they know it nearly: by a factor of it that leaves
// out whatever would need more coefficients.
class UnsymmetricEquations {
 public:
  using FaceCoefficients = std::array<Cells<double>, 3>;  // by Face

  explicit UnsymmetricEquations(const Grid& grid);
  void clear();

  Cells<double> own;         // coefficients of the cell in its own equation
  FaceCoefficients ofOther;  // of a face's other cell in the equation of the first
  FaceCoefficients ofFirst;  // and of the first in that of the other
  Cells<double> rightSide;
  Cells<double> x;

  // Finds x to a part `tolerance` of the right side, or as well as so many steps can. Returns how many it took.
  int solve(double tolerance, int steps, const Flow& flow);

  // Multiplications that elimination needs on a grid. Beyond the largest number the matrix is known nearly.
  static double eliminationWork(const Grid& grid);
  static constexpr double MOST_WORK = 4e8;

 private:
  void eliminate(const Flow& flow);
  void factor(const Flow& flow);
  void approximate(const Cells<double>& of, Cells<double>& solution) const;
  void multiply(const Cells<double>& by, const Flow& flow, Cells<double>& product) const;

  const int nodes;
  const std::array<int, 3> step;  // by Face, to the other cell
  std::vector<int> order;         // cells, along the longest side of the grid last: empty when elimination is too much work
  std::vector<int> equation;      // of a cell in the band, or −1
  UnsymmetricBand band;
  mutable std::vector<double> inBand;
  Cells<double> pivot;            // inverse
  Cells<double> rest, shadow, way, turned, wayProduct, turnedProduct;
};

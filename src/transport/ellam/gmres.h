#pragma once
#include <array>
#include <vector>

#include "transport/ellam/nodes.h"

// Solves the equations of all nodes together: GMRES, which begins anew after a few steps.
//
// It gets there soon because there is a near solution that costs little. Along each axis alone a node has two neighbours,
// and such equations are solved line by line. Where all cells are alike, what they hold is the product of the three, and
// the near solution is the solution.
class NodeEquations {
 public:
  NodeEquations(const Subgrid& subgrid, const Around& around);

  void take(const NodeMatrix& matrix);  // which must stay as it is

  struct Outcome {
    int IERR = 0;    // 0 solved, 1 not in so many steps, 2 it comes no closer
    int ITER = 0;
    double ERR = 0;  // what is left, relative to the right-hand side
  };
  Outcome SSDGMR(const double* b, double tolerance, int ITMAX, NodeValues& x);  // from a first guess x

 private:
  Outcome GMRESCYCLE(double RNORM0, double reference, double tolerance, NodeValues& x);
  void solveLines(NodeValues& v) const;

  // Steps until it begins anew. When that gets too slow, as after moves in which solute spreads far, it takes more of them.
  int MAXL = 10;

  const Subgrid& subgrid;
  const Around& around;
  const NodeMatrix* matrix = nullptr;
  struct Lines {
    std::vector<float> before, pivot, next;  // a near solution needs no more digits
  };
  std::array<Lines, 3> lines;
  std::vector<double> inverse;  // of the sum of the coefficients of each equation
  std::vector<NodeValues> V;  // orthogonal directions; the first one of a cycle is what is left to solve
};

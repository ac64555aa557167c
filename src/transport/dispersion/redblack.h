#pragma once
#include <array>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/state/subgrid.h"

// Equations between the cells of the subgrid and their neighbours,
//
//   diagonal(n) · x(n) − Σ coupling(n, m) · x(m) = b(n).
//
// Cells are red and black like the fields of a chessboard. The neighbours of a red cell are all black, so its equation
// gives it by them, and equations S·x = r remain for the black cells alone. Conjugate gradients solve these with the
// help of an incomplete factor: S ≈ L·Lᵀ, where L has entries only where S has. What would fall on other places is
// taken from the diagonal.
class RedBlackEquations {
 public:
  // IDIREC chooses the order of the cells, 1 to 6: which axis varies fastest, next and slowest.
  RedBlackEquations(const Subgrid& subgrid, int IDIREC);

  // The coupling of cell n and the next one along an axis is weight · (*principal[axis])[n].
  void take(const Cells<double>& diagonal, const std::array<const Cells<Real>*, 3>& principal, double weight);

  struct Outcome {
    int iterations = 0;
    double residual = 0;  // over that of x = 0
    double delta = 1;     // 0 when the equations have no definite solution
  };
  // Ends when the residual is EPSSLV or below, or after MAXIT iterations.
  Outcome solve(const Cells<double>& b, double EPSSLV, int MAXIT, Cells<Real>& x);

 private:
  // Cells lie in lines along the axis that varies fastest. The values of a colour have half a line for each, with an
  // empty place at its end. So neighbours are equally far apart all along a line, and no loop needs a list of them. The
  // coefficients of a line lie together, half a line for each neighbour, and are 0 where there is none.
  using Colour = Cells<double>;
  struct Line {
    int cell;        // number of its first cell
    int start;       // place of its cells in the values of a colour
    int red, black;  // where in the line the first cell of that colour is: 0 or 1
  };
  std::vector<Line> lines;
  std::array<Axis, 3> order{};  // the fastest first; axes with a single cell come last
  std::array<int, 3> step{};    // from a cell to the next one along them
  int length = 0;               // cells in a line
  int half = 0, plane = 0;      // places from a line to the next one, and to the next layer of lines
  int around = 0;               // a red cell has so many neighbours
  int before = 0;               // S couples a black cell with so many others that precede it

  // Both sides and the unknown are scaled, so that the diagonal of the red cells and that of L are 1.
  Colour redScale, blackScale;
  Colour coupling;  // of red cells with their neighbours
  Colour diagonal;  // of the black cells
  Colour L;         // what it has before its diagonal
  Colour D;         // of S ≈ L·D·Lᵀ without the scale, by which residuals are measured

  Colour red;         // cells as the black ones give them
  Colour x, r, u, w;  // black cells: solution, residual, direction; its preconditioned residual, then S·u

  template <class Work>
  void forCells(int Line::*colour, Work work) const;
  using Step = std::array<int, 3>;  // along the axes in their order
  int away(const Step& s, int first) const;
  template <class Values, std::size_t N>
  auto find(Values& values, const std::array<Step, N>& steps, const Line& line, int first) const;
  double* entries(const Line& line, const Step& s, int first, int entry);

  void reduce();
  void factor();
  void scale();
  double findRed(const Line& line, const Colour& black);
  void subtractRed(const Line& line, Colour& black) const;
  struct Sums {
    double rr = 0, rz = 0;  // r·r without the scale, r·M⁻¹·r
  };
  Sums advance(double alpha);
  double turn(double beta);
};

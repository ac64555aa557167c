#pragma once
#include <array>
#include <cstddef>
#include <vector>

#include "state/cells.h"
#include "state/grid.h"

// The exact elimination of equations that couple each cell with its neighbours. A band's work grows with the square of its width; here the
// plan view is cut in halves by a line of cells, and these again and again. Halves know nothing of each other, so each is eliminated by
// itself, and the line after them. The cells of a column stay together.
//
// What is eliminated together is a front: a small full matrix of its own equations and of those around it, its border, that are still to
// come. These take over what it leaves to them.
//
// Numbers have 4 bytes, for half the time and memory. Who wants more digits solves again for what is missing, and adds that.
class NestedElimination {
 public:
  using FaceCoefficients = std::array<Cells<double>, 3>;  // by Face

  // For the cells with variable heads.
  void plan(const Grid& grid, const Cells<int>& IBOUND);
  double work() const { return multiplications; }

  // `ofOther` has the coefficient of a face's other cell in the equation of the first, `ofFirst` that of the first in the other's.
  //
  // A cell's own coefficient can be next to nothing. Then rows of its front change places, so that no pivot is much smaller than what
  // it eliminates. Where the front has none for it, it gets one, and that is missing in the solution, too.
  void eliminate(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst);
  void solve(const Cells<double>& rightSide, Cells<double>& x);  // 0 where no coefficient is left

 private:
  struct Area {
    int column, row, columnEnd, rowEnd;
  };
  struct Front {
    int first, end;          // its own equations
    int parts;               // fronts before it that leave something to it
    std::size_t border = 0;  // where that begins in `borders`
    int around = 0;          // equations on it
    int own() const { return end - first; }
    int size() const { return own() + around; }
    std::size_t leaves() const { return static_cast<std::size_t>(around) * around; }  // coefficients
  };
  struct Run {  // of equations that follow each other in two fronts
    int from, to, length;
  };

  int cut(const Area& area);  // these two return how many fronts leave something to those to come
  int makeFront(const Area& area, int parts);
  void findBorders();
  void assemble(const Front& front, const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst);
  void takeOver(const Front& part, int size);

  int NCOL = 0, plane = 0;
  std::array<int, 3> step{};       // by Face, to the other cell
  Cells<int> IBOUND;               // that it is planned for
  std::vector<int> depth;          // by column and row: cells
  std::vector<int> cells;          // by equation
  Cells<int> equation;             // by cell, -1 for others
  std::vector<Front> fronts;
  std::vector<int> borders;        // equations, front by front
  double multiplications = 0;

  std::vector<int> place;          // by equation: in the present front
  Zeros<float> matrix;             // of that, column by column
  std::vector<const Front*> open;  // fronts that have left something to those to come
  Zeros<float> left;               // that, front by front
  float* leftEnd = nullptr;        // so far
  std::vector<Run> runs;
  Zeros<float> factors;            // front by front
  std::vector<int> exchanged;      // by equation: the row of its front that it has changed places with
  std::vector<float> unknowns;     // by equation
  std::vector<float> onBorder;     // of a front
};

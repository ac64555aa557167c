#pragma once
#include <array>
#include <cstddef>
#include <vector>

#include "state/cells.h"
#include "state/grid.h"

// The exact elimination of equations that couple each cell with its neighbours. The work grows slower than with a band: the plan view is
// cut in halves by a line of cells, and these again, until little is left. Halves know nothing of each other. So each is eliminated by
// itself, and the line at last.
//
// What is eliminated together, a piece or a line, is a front: a small full matrix of its own equations and of those around it, its border,
// that are still to come. They take over what the front leaves to them.
//
// Its numbers have 4 bytes, which takes half the time and memory: who asks for more digits solves for what is left, and adds it.
class NestedElimination {
 public:
  using FaceCoefficients = std::array<Cells<double>, 3>;  // by Face

  // Plans the work for the cells with variable heads.
  void plan(const Grid& grid, const Cells<int>& IBOUND);

  // `ofOther` has what a face's other cell counts in the equation of the first, `ofFirst` the reverse.
  //
  // A cell's own coefficient can be next to nothing: then rows of a front change places. Where none of them has enough for a cell,
  // it gets some: that, too, is left to who solves.
  void eliminate(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst);
  void solve(const Cells<double>& of, Cells<double>& x);  // 0 where no coefficient is left

  double work = 0;
  std::size_t stored() const { return factors.size(); }
  long bad = 0;

 private:
  struct Front {
    int first, end;          // its own equations
    int parts;               // fronts before it that leave it something
    std::size_t border = 0;  // where it begins in `borders`
    int around = 0;          // equations in it
    int own() const { return end - first; }
    int size() const { return own() + around; }
  };
  struct Area {
    int column, row, columnEnd, rowEnd;
  };

  int cut(Area area);
  int makeFront(const Area& area, int parts);
  void findBorders();
  void findPlaces(const Front& front);
  void assemble(const Front& front, const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst);
  void takeOver(const Front& front);

  int NCOL = 0, plane = 0;
  std::array<int, 3> step{};       // by Face, to the other cell
  Cells<int> IBOUND;               // that it is planned for
  std::vector<int> depth;          // cells in a column of the plan view
  std::vector<int> cells;          // by equation
  Cells<int> equation;             // by cell; -1 for others
  std::vector<Front> fronts;
  std::vector<int> borders;        // equations, front by front
  std::vector<const Front*> open;  // fronts that have left something

  std::vector<int> place;          // in the front, by equation
  std::vector<float> matrix;       // of the front, column by column
  std::vector<float> left;         // what fronts have left, one after the other
  std::vector<float> factors;      // of all fronts
  std::vector<int> exchanged;      // by equation: the row of its front that has changed places with it
  std::vector<float> unknowns;     // by equation
  std::vector<float> around;       // those on the border
};

#pragma once
#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "state/cells.h"
#include "state/flow.h"
#include "state/grid.h"

// The exact elimination of equations that couple each cell with its neighbours. A band's work grows with the square of its width; here the
// plan view is cut in halves by a line of cells, and these again and again. Halves know nothing of each other, so each is eliminated by
// itself, and the line after them. The cells of a column stay together. A level that cells share has an equation, too: it belongs to the
// line that cuts through its cells.
//
// What is eliminated together is a front: a small full matrix of its own equations and of those around it, its border, that are still to
// come. These take over what it leaves to them.
//
// Numbers have 4 bytes, for half the time and memory, and what has led to the right side isn't kept, for half of that again. Who wants more
// digits solves again for what is missing.
class NestedElimination {
 public:
  using FaceCoefficients = std::array<Cells<double>, 3>;  // by Face

  // For the cells with variable heads, and the levels.
  void plan(const Grid& grid, const Flow& flow);
  double work() const { return multiplications; }  // of a solution

  // `ofOther` has the coefficient of a face's other cell in the equation of the first, `ofFirst` that of the first in the other's.
  //
  // A cell's own coefficient can be next to nothing. Then rows of its front change places, so that no pivot is much smaller than what
  // it eliminates. Where the front has none for it, it gets one, and that is missing in the solution, too.
  //
  // The solution is 0 where no coefficient is left.
  void solve(const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst, const Cells<double>& rightSide,
             const Flow& flow, Cells<double>& x);

 private:
  struct Area {
    int column, row, columnEnd, rowEnd;
  };
  struct Level {
    std::size_t number;
    Area area;
    int equation = 0;
  };
  struct Link {  // of a cell with a level, or of a level with itself
    int equation, level;  // that of the level
    std::size_t number;   // of the member, or of the level
  };
  struct Front {
    int first, end;          // its own equations
    int parts;               // fronts before it that leave something to it
    std::size_t border = 0;  // where that begins in `borders`
    int around = 0;          // equations on it
    int own() const { return end - first; }
    int size() const { return own() + around; }
    std::size_t leaves() const { return static_cast<std::size_t>(around) * (around + 1); }  // numbers
  };
  struct Run {  // of equations that follow each other in two fronts
    int from, to, length;
  };

  std::vector<Level> findLevels() const;
  int cut(const Area& area, std::span<Level> within);  // these two return how many fronts leave something to those to come
  int makeFront(const Area& area, std::span<Level> within, int parts);
  void findLinks(const std::vector<Level>& found);
  void findBorders();
  void assemble(const Front& front, const Cells<double>& own, const FaceCoefficients& ofOther, const FaceCoefficients& ofFirst,
                const Cells<double>& rightSide);
  void addLevel(const Link& link, const Flow& flow, int size);
  void takeOver(const Front& part, int size);
  void substitute(const float* factorsEnd);

  bool isPlanned = false;
  int NCOL = 0, plane = 0;
  std::array<int, 3> step{};       // by Face, to the other cell
  Cells<int> IBOUND;               // that it is planned for, with these two
  std::vector<SharedLevel> levels;
  std::vector<SharedLevel::Member> members;
  std::vector<int> depth;          // by column and row: cells
  std::vector<int> cells;          // by equation, -1 for a level
  Cells<int> equation;             // by cell, -1 for others
  std::vector<Link> links;         // by equation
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
  std::vector<float> unknowns;     // by equation
};

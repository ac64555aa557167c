#pragma once
#include <vector>

#include "flow/flowpackage.h"

// How high the water table has to stand on a slope, so that each cell passes on what it gets.
//
// An outer iteration solves its equations with the thickness of water that the heads before it have left. On slopes the flows
// come out right, but not the heads: a cell that is too thick passes its water with too little gradient, and heads uphill come
// out below the bottoms of their cells, as if these were dry. So the flows are kept, and the heads found anew, in the way that
// the backwater curve of a river is found: from the lowest cell upwards, in each the head with which it passes on what the
// solver has let it pass, while its lower neighbours stand at their new heads. Thickness and gradient belong together then.
//
// Where water runs down a slope in a thin film, the ground says how it parts between the lower neighbours. The solver sees the
// thickness instead, and would find the way there in a hundred iterations. So the water is passed once more, from the highest
// cell downwards, along the new heads, and these are found again for it.
//
// This concerns the lowest cells of columns, in layers with a water table, where the head falls by a good part of the thickness
// from a cell to the next. Where nothing changes any more, heads stay as the solver has left them. With an arithmetic
// mean a thin cell above a thick one can pass on more than it gets, whatever its head: often there is none to find.
//
// The arrays stay for the next iteration. Memory is taken for steep cells alone, and for one layer at a time.
class Slopes {
 public:
  void findHeads(const FlowPackage& package, const Cells<double>& before, Flow& flow);
  class Layer;

 private:
  struct Cell {
    double solved;    // head, as the solver has it
    double more;      // water from above that the solver didn't know of
    double K;         // conductivity
    double was, now;  // transmissivity that the solver had, and that of the new head
  };
  static constexpr unsigned char KNOWN = 5, UNKNOWN = 6;
  Zeros<Cell> cells;
  std::vector<unsigned char> waiting;  // for so many lower neighbors; KNOWN and UNKNOWN cells wait for none
  std::vector<int> steep, order;       // the steep cells, by number, and each after its lower neighbors
  std::vector<int> ready;
};

// Whether there are any such slopes. A solver that needs many iterations for the same equations has to be given them then: what
// flows half-way is nothing to keep.
bool hasSlopes(const FlowPackage& package, Flow& flow);

// Where a steady time step begins with a column whose cells are all dry, nothing would take its rain any more, though that may
// be but a poor guess of the heads. So it fills up to the land first: cells that belong dry run dry again.
void fillDryColumns(const FlowPackage& package, Flow& flow);

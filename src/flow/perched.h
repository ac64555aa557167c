#pragma once
#include <vector>

#include "flow/flowpackage.h"

// Water that stands in a layer and seeps down into one that has a water table of its own.
//
// How much seeps down hardly depends on how high the water stands: a higher column has a longer way. But an outer iteration
// solves its equations with the resistance that the heads before it have left, so that more seeps down as the head rises. The
// thickness of the water then changes from one iteration to the next only as what comes in stands to what seeps down: by a
// percent or less, for hundreds of iterations, until the cell is full or dry, or its water finds another way out.
//
// So once the heads have had their chance, the part of the seepage that doesn't follow the head keeps its rate while the solver
// works.
class PerchedWater {
 public:
  void hold(const FlowPackage& package, Flow& flow);     // once the equations are made
  void release(const FlowPackage& package, Flow& flow);  // once they are solved
  bool atRest() const { return change <= 1e-3 * largest; }  // what was held still is what seeps down

 private:
  struct Seepage {
    int cell;  // the upper one
    Real conductance;
    double thickness, held;  // of the water before; the rate that is kept
  };
  std::vector<Seepage> all;
  double change = 0, largest = 0;  // of seepage
};

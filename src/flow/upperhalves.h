#pragma once
#include <vector>

#include "state/flow.h"

class FlowPackage;

// Whether the upper half of a cell resists water that comes down into it.
//
// Water has to pass the upper half of a full cell. Where it falls on a water table, that half resists nothing. So the inflow
// leaps when the head passes the top of the cell. One that gets too much below its top and too little above it has no head
// that suits either: its solution goes to and fro, until the heads are searched for (see driver/headsearch.h).
class UpperHalves {
 public:
  // While the equation is made: which cells are full, once others have gone dry and become wet.
  void classify(const FlowPackage& package, const Flow& flow);
  double share(int cell) const { return above.empty() || above[cell] >= 0 ? 1 : least; }  // of the upper half that resists

  // Once it is solved: it has what flows down for the heads before. True when that still holds, and in a step's last iteration: this
  // alone keeps none from its end.
  bool atRest(const FlowPackage& package, const Flow& flow) const;

 private:
  double least = 0;
  std::vector<double> above;  // head above the top when the equation was made; empty where only the first layer has a water table
};

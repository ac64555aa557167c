#pragma once
#include <vector>

#include "state/flow.h"
#include "state/grid.h"

class FlowPackage;

// Water from above passes the upper half of a full cell; when it falls on a water table, that half resists nothing. So the
// flow leaps when the head passes the cell's top, and there may be no head that suits either. Then the head stays at the
// top, and the half resists as much as the water balance asks for: a share of it between 0 and 1.
class UpperHalves {
 public:
  // Share of the upper half of cell t of a layer that resists water from above.
  double share(int layer, int t) const {
    return layer < static_cast<int>(halves.size()) && !halves[layer].empty() ? halves[layer][t].share : 1;
  }
  bool isShared(int layer, int t) const { return share(layer, t) > 0 && share(layer, t) < 1; }
  // Once in an iteration, before vertical conductances are made.
  void follow(const FlowPackage& package, const Flow& flow);

 private:
  struct Half {
    float share = 1;
    float change = 0;       // of the share, in the last iteration
    float above = 0;        // head above the top, before that change
    float fall = 0, weight = 0;  // what changes of the share did to the head: their sums, of which old ones fade away
  };
  std::vector<std::vector<Half>> halves;  // by layer; empty in confined layers and in the first
};

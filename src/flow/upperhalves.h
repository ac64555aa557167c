#pragma once
#include <vector>

#include "state/flow.h"

struct FlowPackage;

// How much the upper half of a cell resists water that comes down into it.
//
// Water has to pass the upper half of a full cell. Where it falls on a water table, that half resists nothing. So the inflow
// leaps when the head passes the top of the cell: one that gets too much below its top and too little above it has no head
// that suits either. It belongs at its top, and its upper half resists as much as lets in what the cell passes on: a share
// between 0 and 1.
//
// A head that crosses the top and comes back gives such a cell away. From then on a spring holds it there, a flow that grows
// steeply with the distance from the top. What the spring takes away or brings is what comes from above too much or too
// little, whatever the neighbours answer, and the share follows from it until the spring has nothing to do. A cell that
// still wants water when its upper half resists nothing is let go, and so is one that has too much when all of it resists.
class UpperHalves {
 public:
  // ---- In every iteration, while the equation is made ----
  // Once cells have gone dry and become wet: which of them are full, have a water table, or are held.
  void follow(const FlowPackage& package, const Flow& flow);
  double share(int cell) const { return halves.empty() ? 1 : halves[cell].share; }
  // The same of a cell that is held: the water has passed `before` already, and the whole half resists `half`; both times area.
  double share(int cell, double before, double half);
  bool holds(int cell) const { return !halves.empty() && halves[cell].spring > 0; }
  // Once all conductances are known.
  void addSprings(const FlowPackage& package, Flow& flow);

  // ---- Once it is solved ----
  // Learns what held cells need. True when the water that comes down is what the equation had.
  bool atRest(const FlowPackage& package, const Flow& flow);

 private:
  struct Half {
    double above = 0;    // head above the top when the equation was made
    float share = 1;
    float spring = 0;    // flow per unit of distance from the top; 0 when the cell isn't held
    float need = 0;      // inflow from above that would leave nothing to the spring
    float wanted = 0;    // resistance on the way from above that lets it in, times area
    bool crossed = false;  // the top, in this time step
  };
  std::vector<Half> halves;  // by cell; empty when no layer below the first has a water table
};

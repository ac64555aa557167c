#pragma once
#include <algorithm>
#include <map>
#include <vector>

#include "state/flow.h"

class FlowPackage;

// How much the upper half of a cell resists water that comes down into it.
//
// Water has to pass the upper half of a full cell. Where it falls on a water table, that half resists nothing. So the inflow
// leaps when the head passes the top of the cell: one that gets too much below its top and too little above it has no head
// that suits either. It belongs at its top, and its upper half resists as much as lets in what the cell passes on: a share
// between 0 and 1.
//
// A head that crosses the top and comes back gives such a cell away. From then on a spring holds it there, a flow that grows
// steeply with the distance from the top. What the spring takes away or brings is what comes from above too much or too
// little, whatever the neighbours answer; the share follows from it, until the spring has nothing to do. A cell that still
// wants water when its upper half resists nothing is let go, and so is one that has too much when all of it resists.
class UpperHalves {
 public:
  // ---- While the equation is made ----
  // Once cells have gone dry and become wet: which of them are full, have a water table, or are held.
  void classify(const FlowPackage& package, const Flow& flow);
  // What the upper half resists, `half` at the most, to water that has passed `before` on its way: resistances of a unit of
  // area.
  double resistance(int cell, double before, double half) {
    if (halves.empty()) return half;
    Half& x = halves[cell];
    if (!x.held) return x.share * half;
    const double share = std::clamp((springs.at(cell).wanted - before) / half, 0., 1.);
    x.share = static_cast<float>(share);
    return share * half;
  }
  double share(int cell) const { return halves.empty() ? 1 : halves[cell].share; }
  bool holds(int cell) const { return !halves.empty() && halves[cell].held; }
  // Once all conductances are known.
  void addSprings(const FlowPackage& package, Flow& flow);

  // ---- Once it is solved ----
  void learn(const FlowPackage& package, const Flow& flow);
  // The equation has what flows down for the heads before. True when that still holds, and in a step's last iteration: this
  // alone keeps none from its end.
  bool atRest(const FlowPackage& package, const Flow& flow) const;

 private:
  // After heads have been approached with all turns eased: cells that are nearly full get what flows to them now.
  void takeOver(const FlowPackage& package, const Flow& flow);

  struct Half {
    double above = 0;      // head above the top when the equation was made
    float share = 1;
    bool crossed = false;  // the top, in this time step
    bool held = false;
  };
  struct Spring {
    double stiffness = 0;  // flow per unit of distance from the top
    double wanted = 0;     // resistance on the way from above, of a unit of area, that lets in what the cell needs
    bool letGo = false;    // before the next iteration
    double need = 0;       // inflow that would have left nothing to it in the last solution
  };
  std::vector<Half> halves;       // by cell; empty until the first iteration, and where only the first layer has a water table
  std::map<int, Spring> springs;  // by cell; of those that were let go as well, should they have to be held again
};

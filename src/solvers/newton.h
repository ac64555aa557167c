#pragma once
#include "flow/derivatives.h"
#include "solvers/unsymmetric.h"

// Newton's way to the heads of a time step, for when outer iterations don't get there.
//
// An iteration solves its equations with the conductances that the heads before have left. Where those follow the heads
// steeply, as in thin water, it shoots past its aim each time, or creeps. A Newton step has in its equations what the
// conductances change, too. Near the right heads it takes a few steps to them.
//
// Far from them a step can lead anywhere. Then all cells get storage, as if time went by: as little as keeps every head from
// changing by more than the height of its cell. And no cell loses all its water at once: its neighbours are to see it sink.
//
// The lowest cells of columns never lose all of it: the outer iterations that follow decide whether they are dry. Thin water there, below
// a high table, draws the more the deeper it gets. The slope of its balance would lead it away from that, so it goes the other way.
//
// With an equation whose turns are eased (see easing.h), steps lead to the heads from anywhere. They go on to such a turn, not
// beyond it, and a head that turns back goes half as far at the most. So where the way is long, heads may want to go much farther than
// their cells are high at first: kept from that by storage, a large grid would take hundreds of steps. On slopes a thin cell may take in
// more as it fills: steps that know that find no way past the point where it has enough, so after some of them others leave it out.
class Newton {
 public:
  // Who has solved equations in `effort` steps altogether is tired. Each reads the grid about four times. What was begun is
  // finished, with as many again at the most. The first heads may want to go `reach` times as far as their cells are high.
  Newton(const Grid& grid, long effort, double reach = 1) : grid(grid), equations(grid), effort(effort), reserve(effort), reach(reach) {}

  // Moves the heads for which the flow equation was made. Returns the largest change.
  double step(const FlowPackage& package, const ConductanceChanges& changes, Flow& flow);
  // The same for their sensitivities to a parameter. Their equation has the same matrix, and is exact after a step.
  double step(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow, Cells<double>& SNEW);
  double imbalance = 0;  // of all cells together, at the heads that the last step began with
  double inflow(int cell) const { return equations.rightSide[cell]; }  // what comes into it beyond what leaves, there
  long left() const { return effort; }
  bool isTired() const { return effort <= 0; }  // it has cost so much that it won't lead there

 private:
  void differentiate(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow,
                     const Cells<double>& balanced);
  void findChanges(const FlowPackage& package, const Flow& flow);
  double move(const FlowPackage& package, Flow& flow);
  double stopAtTurns(double head, int cell, int layer, const Flow& flow) const;

  const Grid& grid;
  UnsymmetricEquations equations;  // for the changes of the heads; what comes into the cells is on the right side
  long effort;                     // steps that may still be taken to solve them
  const long reserve;              // and those to finish what was begun
  const double reach;
  double storage = 0;              // of the last step, per unit of area and time
  int steps = 0;
  std::vector<float> last;         // change of each head, while turns are eased
};

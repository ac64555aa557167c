#pragma once
#include "flow/derivatives.h"
#include "solvers/unsymmetric.h"

// Newton steps to the heads of a time step.
//
// An iteration solves its equations with the conductances that the heads before have left. Where those follow the heads
// steeply, as in thin water, it shoots past its aim each time, or creeps. A Newton step has in its equations what the
// conductances change, too. Near the right heads it takes a few steps to them.
//
// Far from them the equation has turns (see easing.h). Steps go on to such a turn, not beyond it, and no cell loses nearly all its water at
// once. A head that turns back goes half as far at the most, and then no farther than it came, unless it is the water table of the first layer:
// else it could leap for ever over the few metres in which plants drink more the higher it stands.
//
// On slopes a thin cell may take in more as it fills. Steps that know that are exact near the heads. But they also lead to heads that wouldn't
// last, like a ball on top of a hill. Those that go `oneWay` take it that more water never lets more in: they go where water would go in time.
class Newton {
 public:
  // `effort` is the number of steps that may be taken to solve equations, in all Newton steps together. Each reads the grid about four times.
  // What was begun is finished, with as many again at the most.
  Newton(const Grid& grid, long effort) : grid(grid), equations(grid), effort(effort), reserve(effort) {}

  // Moves the heads for which the flow equation was made. Returns the largest change.
  double step(const FlowPackage& package, const ConductanceChanges& changes, bool oneWay, Flow& flow);
  // The same for their sensitivities to a parameter. Their equation has the same matrix, and is exact after a step.
  double step(const FlowPackage& package, const ConductanceChanges& changes, const Flow& flow, Cells<double>& SNEW);
  long left() const { return effort; }
  bool isTired() const { return effort <= 0; }  // it has cost so much that it won't get there

 private:
  void differentiate(const FlowPackage& package, const ConductanceChanges& changes, bool oneWay, const Flow& flow,
                     const Cells<double>& balanced);
  double move(const FlowPackage& package, Flow& flow);
  double stopAtTurns(double head, double old, int cell, int layer) const;

  const Grid& grid;
  UnsymmetricEquations equations;  // for the changes of the heads; what comes into the cells is on the right side
  long effort;                     // steps that may still be taken to solve them
  const long reserve;              // and those to finish what was begun
  std::vector<float> last;         // change of each head
  std::vector<char> turned;        // back then
};

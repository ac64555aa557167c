#pragma once
#include "records/units.h"
#include "solvers/multigrid/conjugategradients.h"
#include "solvers/multigrid/hierarchy.h"
#include "transport/ellam/nodes.h"
#include "transport/state/water.h"

// Water is tracked from points, so what comes to a cell in a move is never quite what belongs there. The rest moves on to
// the cells around, and takes its solute along: uniform water stays uniform, and no solute gets lost.
//
// So much moves on from a cell to the next one as their pressures differ, and the more easily, the more water passes there
// anyway. That is the equation of ground water, and its solver finds the pressures.
class Levelling {
 public:
  explicit Levelling(const Subgrid& subgrid);

  // How much too much water comes to each cell in the first move of a flow time step, and how much more in each further one.
  void plan(const Subgrid& subgrid, const Water& water, double TIMV, const NodeValues& room, const NodeValues& surplus,
            const NodeValues& more, Units& units);

  // What has arrived at the nodes and beyond the subgrid, solute and the water that brought it. A cell passes on what has come to it from
  // those of higher pressure, too: in a long move that can be all that it gets.
  void moveOn(const Subgrid& subgrid, std::vector<double> water, std::vector<double>& solute) const;
  void toNextMove();

 private:
  void order();
  void solve(const NodeValues& surplus, MGVECTOR& x, Units& units);

  MGHIERARCHY hierarchy;
  MGPCG gradients;
  MGVECTOR pressure, rises, b;
  std::vector<int> downhill;  // active cells, those of high pressure first
  std::vector<double> out;  // how easily water leaves the subgrid, where the pressure is 0
};

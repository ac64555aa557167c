#pragma once
#include <array>
#include <vector>

#include "transport/ellam/nodes.h"
#include "transport/state/water.h"

// Water is followed from points, so what comes to a cell in a move is never quite what belongs there. The rest moves on to
// the cells around, and takes its solute along: uniform water stays uniform, and no solute gets lost.
class Levelling {
 public:
  // How much too much water comes to each cell in the first move of a flow time step, and how much more in each further one.
  void plan(const Subgrid& subgrid, const Water& water, double TIMV, const NodeValues& room, std::vector<double> surplus,
            std::vector<double> more);

  // What has arrived at the nodes and beyond the subgrid, solute and the water that brought it.
  void moveOn(const Subgrid& subgrid, const std::vector<double>& water, std::vector<double>& solute) const;
  void toNextMove();

 private:
  // Water moves on from cell to cell, and out of the subgrid: the more easily, the more passes there anyway.
  struct Links {
    std::array<std::vector<double>, 3> next;  // with the next cell along each axis
    std::vector<double> out;

    template <class Visit>
    void forEach(const Subgrid& subgrid, Visit visit) const;
    void drain(const Subgrid& subgrid, const std::vector<double>& pressure, std::vector<double>& rest) const;
  } links;
  void solve(const Subgrid& subgrid, const NodeValues& room, std::vector<double> surplus, std::vector<double>& pressure) const;

  // So much moves on through a link as the pressures of its two cells differ; beyond the subgrid there is none.
  std::vector<double> pressure, rises;
};

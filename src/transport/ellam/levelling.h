#pragma once
#include <array>
#include <vector>

#include "transport/ellam/track.h"
#include "transport/state/moves.h"

// Water is followed from points, so what comes to a cell in a move is never quite what it has room for. The rest moves on
// to the cells around, and takes its solute along: uniform water stays uniform, and no solute gets lost.
class Levelling {
 public:
  // `arrived` is all that comes to the nodes, beyond the subgrid and to the sinks where concentrations are 1.
  void plan(const Subgrid& subgrid, const Water& water, const Solute& solute, const Sources& sources, const Moves& moves,
            const Ways& ways, const std::vector<double>& arrived);
  // The solute that comes to the same places in a move.
  void moveOn(const Subgrid& subgrid, std::vector<double>& arrived) const;

  double thickened(int cell) const { return evaporated[cell]; }  // by evaporation in a move

 private:
  std::vector<double> water;                  // that comes to each node
  std::array<std::vector<double>, 3> across;  // what moves on to the next cell along each axis,
  std::vector<double> out;                    // and out of the subgrid
  std::vector<double> evaporated;
  struct Back {
    int cell;
    std::size_t sink;
    double part;  // of what the sink has taken on the way: more than it takes at all
  };
  std::vector<Back> back;
};

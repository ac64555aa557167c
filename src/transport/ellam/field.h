#pragma once
#include <span>
#include <vector>

#include "transport/ellam/nodes.h"
#include "transport/state/water.h"

// Concentrations within a cell, from those of its node and of the nodes around it. Each cell has a lattice: its node, and the
// middles of its faces, edges and corners. At a point of it the concentration lies between those of the nodes around it, and
// from point to point it changes linearly. Then all of it is shifted until its mean is the concentration of the node: so a
// cell holds just what that says, however wide the cells beside it are.
//
// Toward cells without water and beyond the outermost nodes concentrations stay the same. Where water comes into the
// subgrid they go on changing toward the boundary as they do behind the node.
class Field {
 public:
  struct Weight {
    int point, node;  // places around the node of the cell: half a cell away, and a whole one
    double w;
  };

  Field(const Subgrid& subgrid, const Water& water, const Around& around);

  // How much each node counts at the points of a cell's lattice, before the shift. Good until the next call.
  std::span<const Weight> weights(int cell);
  // How much each of them then counts in the shift.
  const std::vector<double>& shift() const { return shifts; }

 private:
  double width(int cell, Axis axis) const;
  bool comesIn(int cell, Side side) const {
    return subgrid.opensTo(side) && !subgrid.has(cell, side) && water.inflow(cell, side) > 0;
  }
  void extend(int cell, int point, std::array<int, 3> d, double factor);
  void interpolate(int cell, int point, const std::array<int, 3>& d, double factor);

  const Subgrid& subgrid;
  const Water& water;
  const Around& around;
  std::vector<double> part;  // of the cell that a point of the lattice stands for
  std::vector<Weight> found;
  std::vector<double> shifts;
};

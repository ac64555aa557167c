#pragma once
#include "transport/ellam/nodes.h"
#include "transport/state/water.h"

// Concentrations within the cells. Each has that of its node as its mean, so a cell holds just what that says. Along each axis
// they change steadily from one face to the other.
struct Field {
  NodeValues C;
  std::array<NodeValues, 3> rises;  // by so much

  explicit Field(const Subgrid& subgrid) : C(subgrid), rises{C, C, C} {}
  // From the nodes on both sides of each cell. At its faces no concentration is beyond that of the next node: a front makes no
  // waves.
  void findRises(const Subgrid& subgrid, const Water& water);
};

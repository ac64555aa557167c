#pragma once
#include <span>
#include <vector>

#include "transport/ellam/nodes.h"
#include "transport/state/solute.h"
#include "transport/state/water.h"

// Concentrations between the nodes. Each cell has a lattice: its node, and the middles of its faces, edges and corners.
// At a point of it the concentration lies between those of the nodes around it, and from point to point it changes
// linearly. Beyond the outermost nodes of the subgrid it stays the same, and so it does toward cells without water.
class Field {
 public:
  struct Weight {
    int point, node;  // places around the node of the cell: half a cell away, and a whole one
    double w;
  };

  Field(const Subgrid& subgrid, const Water& water, const Around& around)
      : subgrid(subgrid), water(water), around(around) {}

  // How much each node counts at the points of a cell's lattice. Good until the next call.
  std::span<const Weight> weights(int cell);

 private:
  double width(int cell, Axis axis) const;
  void keepMean();

  const Subgrid& subgrid;
  const Water& water;
  const Around& around;
  std::vector<Weight> found;
  std::vector<double> mean;  // by node
};

// Two cells meet at a face: the part of their common width that is the first one's.
inline double shareOf(double width, double other) { return width == 0 || other == 0 ? 0.5 : width / (width + other); }

// ELLCOEF: how much solute, dissolved and sorbed, each cell holds for a unit of concentration at the nodes around it.
void ELLNODEMASS(const Subgrid& subgrid, const Water& water, const Solute& solute, const Around& around,
                 NodeMatrix& ELLCOEF);

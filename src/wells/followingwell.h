#pragma once
#include <functional>

#include "state/followinglevel.h"
#include "wells/wellflow.h"

// What the conductance of a node depends on can change a little.
struct NodeChange {
  Conductivities part;  // of each conductivity of its cell, by which it grows
  double height = 0;    // part by which the water in the cell gets higher
  double flow = 0;      // part by which the flow of the node grows

  Horizontal apply(Horizontal transmissivity) const {
    const double more = 1 + height;
    return {transmissivity.alongRow * more * (1 + part.alongRow), transmissivity.alongColumn * more * (1 + part.alongColumn)};
  }
};

// What the level of a well answers to small changes, once a time step is solved: conductance(i, change) is that of its node i.
// A well whose discharge is known whatever the heads are has no faces.
FollowingLevel followingLevel(const WellFlow& well, std::span<const WellNode> nodes, const FlowPackage& aquifer,
                              const Flow& flow, const std::function<double(int, const NodeChange&)>& conductance);

#pragma once
#include <vector>

#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Cells that can help each other out with water.
//
// At the first level these are the cells in blocks of two by two by two, at the next ones they are in blocks twice as long and
// wide. Water must flow between them, and more than a trickle: clay keeps what is above it apart from what is below.
class Pools {
 public:
  void connect(const Subgrid& subgrid, const Water& water);

  int levels() const { return static_cast<int>(within.size()); }
  int count(int level) const { return counts[level]; }
  // Where a pool of the level before belongs. For the first level each cell is one.
  int poolOf(int level, int pool) const { return within[level][pool]; }

 private:
  std::vector<std::vector<int>> within;
  std::vector<int> counts;
};

#pragma once
#include <array>
#include <vector>

#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Cells that can help each other out with water.
//
// At the first level these are the cells in blocks of two by two by two, at the next ones they are in blocks twice as long and
// wide. Much of their water must flow from one to the other: clay keeps what is above it apart from what is below. In the course of
// time a trickle counts, too, as soon as it has brought as much water as a cell holds.
class Pools {
 public:
  explicit Pools(const Subgrid& subgrid);
  // From now on, for the time that they stay so.
  void connect(const Subgrid& subgrid, const Water& water, const Cells<double>& CELVOL, double stay);

  int levels() const { return static_cast<int>(within.size()); }
  int count(int level) const { return counts[level]; }
  // Where a pool of the level before belongs. For the first level each cell is one.
  int poolOf(int level, int pool) const { return within[level][pool]; }

 private:
  std::array<Cells<double>, 3> passed;  // volume of water since the start, to the next cell by Axis
  std::vector<std::vector<int>> within;
  std::vector<int> counts;
};

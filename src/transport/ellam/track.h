#pragma once
#include "transport/particles/track.h"
#include "transport/state/moves.h"
#include "transport/state/solute.h"

// A point that water takes along. It stands for the water around it, a part of the cell where it set out. Positions in a
// cell go from 0 to 1.
struct TrackedPoint {
  int cell;
  std::array<double, 3> at;
  // The part grows and shrinks along each axis, as the water before it and behind it gets on faster or slower. In cells,
  // relative to the start.
  std::array<double, 3> size{1, 1, 1};

  // Once it has left the subgrid: the side of its last cell where it did, its speed there, and how far it has come since,
  // in cells like that one.
  bool left = false;
  Side side{};
  double speed = 0, beyond = 0;
};

// The nodes that get the solute of a point, each with its part. What left the subgrid has the number behind the last
// node. All parts together are 1.
struct Shares {
  struct Share {
    int node;
    double part;
  };
  std::array<Share, 28> list;
  int count = 0;

  void add(int node, double part) { list[count++] = {node, part}; }
  const Share* begin() const { return list.data(); }
  const Share* end() const { return list.data() + count; }
};

// The ways of the water in a flow time step.
class Ways {
 public:
  Ways(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
       const Solute& solute);

  // Takes a point on for the time T. It stays in the water: a face that leads nowhere stops it, whatever flow a package
  // has placed there.
  void ELLMOVE(TrackedPoint& point, double T) const;

  // Who gets its solute: the cells in which the water around it lies. Some of that has crossed a face before the point
  // does, or comes behind it. So slow water brings solute to the next cell, too, and out of the subgrid.
  Shares evaltf(const TrackedPoint& point) const;

 private:
  struct Cell {
    double S = 0;             // rate of solute, in cells/time, for a unit of flow through a face
    std::uint8_t leads = 0;   // a bit for each side where there is another cell with water,
    std::uint8_t leaves = 0;  // or where water leaves the subgrid
  };
  static bool has(std::uint8_t sides, Side side) { return sides >> static_cast<int>(side) & 1; }

  const Subgrid& subgrid;
  const Water& water;
  const double THR;
  const std::array<double, 3> half;  // of the part for which a point stands at the start, in cells
  std::vector<Cell> cells;
};

#pragma once
#include <vector>

#include "records/units.h"
#include "transport/particles/track.h"
#include "transport/state/solute.h"
#include "transport/state/sources.h"

// A point that water takes along. It stands for the water around it, a part of the cell where it set out. Positions in a
// cell go from 0 to 1.
struct TrackedPoint {
  int cell;
  std::array<double, 3> at;
  // How long the part is along each axis, in cells. It grows and shrinks, as the water before it and behind it gets on
  // faster or slower.
  std::array<double, 3> size;
  double since = 0;  // how long it has been in its cell

  // Once it has left the subgrid: the side of its last cell where it did, its speed there, and how far it has come since,
  // in cells like that one.
  bool left = false;
  Side side{};
  double speed = 0, beyond = 0;
};

// Who has the solute of a point at the end, each with a part of it; all parts are 1 together. They are numbered: the nodes,
// then all that lies beyond the subgrid, then the sinks that it passed.
class Shares {
 public:
  struct Share {
    int to;
    double part;
  };

  void clear() { list.clear(), passed = 0, left = 1; }
  void takeOnTheWay(int sink, double part) {  // of what is left
    list.resize(passed);
    list.push_back({sink, part * left});
    ++passed;
    left *= 1 - part;
  }
  void arrive() { list.resize(passed); }  // others may have been there a moment ago
  void add(int to, double part) { list.push_back({to, part * left}); }

  auto begin() const { return list.begin(); }
  auto end() const { return list.end(); }

 private:
  std::vector<Share> list;
  std::size_t passed = 0;
  double left = 1;
};

// The ways of the water in a flow time step.
class Ways {
 public:
  Ways(const Subgrid& subgrid, const Water& water, const Sources& sources, const Solute& solute, Units& units);

  // What a time does to all points of a cell that stay in it. Most do in slow water, and this is faster than to look for their faces.
  struct Still {
    std::array<double, 3> shift, stretch;
    bool takes(TrackedPoint& point) const {  // false when it may come to a face: then nothing has changed
      std::array<double, 3> at;
      for (Axis axis : AXES) at[axis] = shift[axis] + stretch[axis] * point.at[axis];
      if (std::ranges::any_of(at, [](double x) { return x < 0 || x > 1; })) return false;
      point.at = at;
      for (Axis axis : AXES) point.size[axis] *= stretch[axis];
      return true;
    }
  };
  Still still(int cell, double T) const;

  // Takes a point on for the time T. It stays in the water: a face that leads nowhere stops it, whatever flow a package
  // has placed there. A sink takes water from its whole cell, and from a point that passes some of its solute with it.
  void ELLMOVE(TrackedPoint& point, double T, Shares& shares) const;

  // Who gets its solute: the cells in which the water around it lies. Some of that crosses a face before the point does,
  // and some behind it. So slow water brings solute to the next cell, too, and out of the subgrid.
  void evaltf(const TrackedPoint& point, Shares& shares) const;

  const std::vector<int>& sinks() const { return sinkCells; }
  int beyond() const { return subgrid.nodes(); }               // the number of what is beyond the subgrid,
  int sink(int i) const { return subgrid.nodes() + 1 + i; }    // and that of a sink
  int places() const { return sink(static_cast<int>(sinkCells.size())); }  // all of them

 private:
  struct Cell {
    double S = 0;             // rate of solute, in cells/time, for a unit of flow through a face
    double taken = 0;         // part of the solute that sinks take from all of the cell, 1/time
    int sink = -1;            // its number
    std::uint8_t leads = 0;   // a bit for each side where there is another cell with water,
    std::uint8_t leaves = 0;  // or where water leaves the subgrid
  };
  static bool has(std::uint8_t sides, Side side) { return sides >> static_cast<int>(side) & 1; }
  void addSink(int cell, double Q);
  void cross(Side side, TrackedPoint& point) const;

  const Subgrid& subgrid;
  const Water& water;
  Units& units;
  std::vector<Cell> cells;
  std::vector<int> sinkCells;
};

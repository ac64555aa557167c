#pragma once
#include <optional>
#include <vector>

#include "state/cells.h"
#include "state/sides.h"

// One number for each conductivity of a cell that a package may ask its flow package for.
struct Conductivities {
  double alongRow = 0, alongColumn = 0, vertical = 0;
  double fromAbove = 0;  // from what lies on the cell to its middle, through the confining bed in between if there is one
  bool operator==(const Conductivities&) const = default;
};
inline double operator*(const Conductivities& a, const Conductivities& b) {
  return a.alongRow * b.alongRow + a.alongColumn * b.alongColumn + a.vertical * b.vertical + a.fromAbove * b.fromAbove;
}

// A water level that is found out besides the heads, that of a lake or of a well: what it answers to small changes around the
// heads that were found, and what the cells around it get then.
struct FollowingLevel {
  struct Face {
    int cell;
    std::optional<Side> side{};      // through which it comes; none when it comes to all of the cell, as from a well
    double byLevel = 0;              // what the cell gets more for each unit that the level rises, length²/time
    int lake = 0;                    // 0 for a well, which has no past
    double byOldLevel = 0;           // and for each unit that the lake stood higher at the start of the time step
    double byHead = 0;               // what it gets less for each unit that its own head rises
    double inMatrix = 0;             // so much of that the flow equation's matrix has
    Conductivities byConductivity{}; // what it gets more while one of them grows, for each part that it grows by, length³/time
  };
  std::vector<Face> faces{};
  double stiffness = 0;   // what the body of water loses more for each unit that its level rises; infinite when it stays
  struct Lake {
    int number;
    bool stays = false;     // at its sill, and only brings what runs over that
    double byOldLevel = 0;  // what it has more for each unit that it stood higher at the start of the time step
  };
  std::vector<Lake> lakes{};  // that stand at this level; none for a well
  struct Outlet { int segment; double byLevel; };
  std::vector<Outlet> outlets{};  // streams that begin in a lake

  // With the parameter at hand:
  double own = 0;      // what the level changes while all heads and streams stay
  double streams = 0;  // what streams bring more, length³/time

  // What it changes when the heads change by s.
  double change(const Cells<double>& s) const {
    double gain = streams;
    for (const Face& f : faces) gain += f.byHead * s[f.cell];
    return own + gain / stiffness;
  }
};

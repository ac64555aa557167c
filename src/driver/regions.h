#pragma once
#include <vector>

#include "state/flow.h"
#include "state/grid.h"

// In steady state something must hold the heads of every region, that is of all cells that are connected: a given head, or a
// river, a drain or a lake that answers to them. Often nothing does so at first, since rivers and drains are out of touch with
// the heads that the iterations begin with, or since cells that have gone dry cut a region off. Its equations have no solution
// then, or one far above the land, and what comes back from there ends in any state.
struct Regions {
  int active = -1;         // cells with variable heads when regions were looked at last: they stay as long as that does,
  std::size_t levels = 0;  // and what holds them as long as so many levels follow the heads
  int above = 0;           // how far above the land water is to rise next, in depths of the region
};

// A cell that a well takes water from, until the level in the well is at its limit.
struct LimitedCell {
  int cell;
  double limit;
};

// Regions that nothing holds fill up to the land when more comes in than goes out: there all are in touch. When less comes
// in, wells with a limit get there and hold the region; without any, the cells that water is taken from run dry. Tells
// whether heads have moved: then the equations are to be made anew. With `above` they are to be looked at again: nothing
// answers even there, as in a confined aquifer whose drains stand above its top.
// Without `eachTime` they are looked at only when cells have fallen dry or become wet.
bool moveUnheld(Regions& regions, bool eachTime, const std::vector<LimitedCell>& limits, const Grid& grid, Flow& flow);

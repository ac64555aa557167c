#pragma once
#include <cstdint>
#include <map>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"

// In steady state something must hold the heads of every region, that is of all cells that are connected: a given head, or a
// river, a drain or a lake that answers to them. Often nothing does so at first, since rivers and drains are out of touch with
// the heads that the iterations begin with, or since cells that have gone dry cut a region off. Its equations have no solution
// then, or one far above the land, and what comes back from there ends in any state.
struct Regions {
  std::uint64_t active = 0;  // tells the cells with variable heads when regions were looked at last: they stay as long as that does,
  std::size_t levels = 0;    // and so many levels follow the heads. They are held
  std::vector<int> holders;  // as long as something answers in these cells: one of each region, or -1 when none tells
  int above = 0;             // how far above the land water is to rise next, in depths of the region
  struct Sealed {
    std::size_t cells;
    double inflow;
  };
  std::map<int, Sealed> sealed;  // what has become no-flow cells, by the first one of each region
};

// Regions that nothing holds fill up to the land when more comes in than goes out: there all are in touch. When less comes
// in, the cells that water is taken from run dry. Tells whether heads have moved: then the equations are to be made anew. With
// `above` they are to be looked at again: nothing answers even there, as in a confined aquifer whose drains stand above its top.
//
// Where they still get more than they lose, and no dry cell beside them can become wet, they have no steady state: they become
// no-flow cells, as long as there are others.
//
// Regions are looked at when cells have fallen dry or become wet, and when nothing answers any more.
bool moveUnheld(Regions& regions, const FlowPackage& package, Flow& flow);
// At the end of the time step: a search for the heads may have found outlets after all.
void tellSealed(const Regions& regions, const Grid& grid, const Flow& flow, Units& units);

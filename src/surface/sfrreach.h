#pragma once
#include "surface/sfr.h"

// The water balance of a reach, for the head below it.

struct Below {
  double h = 0;
  bool leaks = false;         // not into no-flow and constant-head cells
  bool unsaturated = false;   // ground whose water is tracked lies between the bed and the water table
  double capacity = 0;        // of it: the most that it takes up, length³/time
  double before = 0;          // what it got in the last time step
  double unchanged = 0;       // a difference that is none: it would only make more waves
};
// What lies below a reach; finds its ground cell first.
Below lookBelow(Sfr::Reach& reach, const Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow);

// Shares out what the reach gets while its stage, width and conductance are as they are. Evaporation comes first, then
// what is taken out of the stream, then leakage. Returns the leakage, and how it depends on the head.
Inflow shareWater(Sfr::Reach& reach, const Sfr::Segment& segment, const Below& below);

// A trickle answers to the head as fast as one likes, but not for long: the equation has the leakage at most so many times
// steeper than through the present bed. Heads would come to rest far from where they belong.
constexpr double mostSteepness = 10;

// The same once the reach has its depth, for heads near the present one: the depth follows them, and the leakage the depth.
Inflow follow(Sfr::Reach& reach, const Sfr::Segment& segment, const Below& below, const Sfr& sfr);
// Shares out the water when the heads are found: the cell below has got what its equation says.
void shareWaterAtLast(Sfr::Reach& reach, const Sfr::Segment& segment, const Below& below);

// Gives the reach the depth of water that carries the mean of its inflow and its outflow.
struct Search { bool closed = true; double step = 0, previous = 0; };  // and the last two steps when it doesn't close
Search findStage(Sfr::Reach& reach, const Sfr::Segment& segment, const Below& below, const Sfr& sfr);

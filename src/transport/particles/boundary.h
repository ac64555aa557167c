#pragma once
#include "transport/state/sources.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Water that enters a cell across the boundary of the subgrid, where the flow grid goes on.
//
// When hardly any other water comes into the cell, and hardly any stays or vanishes there, it drives the particles before
// it, and new ones follow with its concentration: a front that enters stays sharp. Else its solute mixes with that of the
// cell as a source's does, and new particles only keep the cell from running empty.
struct BoundaryWater {
  double Q = 0, mass = 0;  // length³/time, and its solute
  bool alone = false;      // it drives the particles
};

inline BoundaryWater boundaryWater(int cell, const Subgrid& subgrid, const Water& water, const Sources& sources) {
  BoundaryWater b;
  double others = sources.SRCFLO[cell], goesOn = 0;
  for (Side side : SIDES) {
    const double Q = water.inflow(cell, side);
    if (Q <= 0) {
      goesOn -= Q;
      continue;
    }
    if (subgrid.has(cell, side)) others += Q;
    else if (subgrid.opensTo(side)) {
      b.Q += Q;
      b.mass += Q * sources.CPRIME(cell, side, subgrid);
    }
  }
  b.alone = others < 0.1 * b.Q && goesOn > 0.9 * b.Q;
  return b;
}

#pragma once
#include "flow/flowpackage.h"
#include "obs/observations.h"
#include "state/flow.h"

// Heads measured in wells. A well stands anywhere in its cell, so the simulated head is interpolated between the cells
// around it; between layers it is a mean of given proportions, and in time it lies between two steps.

// `obs` is missing when the run has no observation process.
void OBS1BAS6HAL(int IN, Observations* obs, Space& space, Units& units);
void OBS1BAS6HRP(Observations& obs, const Grid& grid, const Time& time, Units& units);

// Before the first of these: heads beside cells that never have water are found without them.
void leaveOutLand(const Observations& obs, const FlowPackage& package, const Flow& flow, SimulatedValues& simulated,
                  Units& units);
// What the heads at the end of a time step have in the observations; step 0 is the start of the simulation.
void OBS1BAS6HFM(const Observations& obs, int step, const Grid& grid, const Flow& flow, SimulatedValues& simulated,
                 Units& units);

// The neighbours that can serve: they lie in the grid, and aren't dry.
struct Neighbours {
  bool inColumn, inRow, diagonal;
};
HeadWeights SOBS1BAS6HINTERP(const HeadObservation& o, const Neighbours& there, const Grid& grid);

// The mean of a value by cell at the place of an observation: of heads, or of what heads change with a parameter.
template <class Values>
double valueAt(const HeadObservation& o, const HeadWeights& w, const Values& values, const Grid& grid) {
  double sum = 0;
  for (const HeadObservation::Part& part : o.layers) {
    const int n = grid.cell(o.column, o.row, part.layer);
    const int column = w.HOBCOLDIR, row = w.HOBROWDIR * grid.NCOL;
    sum += part.proportion * (w.cell * values[n] + w.byColumn * values[n + column] + w.byRow * values[n + row] +
                              w.diagonal * values[n + column + row]);
  }
  return sum;
}

#pragma once
#include <vector>

#include "flow/derivatives.h"
#include "flow/flowpackage.h"

// The flow equation as a continuous function of the heads, so that Newton steps find their way (see driver/headsearch.h).
//
// Three things leap in it. A cell that gets full lets its upper half resist at once to what comes from above. A cell that runs dry leaves
// the equation. And what wells, drains, plants and, unless the mean is harmonic, deep water downhill take is the same until then. Here the upper
// half begins to resist while the head goes the last bit up to the top; no cell falls dry, but keeps a film; and what is taken from it fades out
// with its last water. The heads that follow are those of the packages but for rounding, with films in cells that belong dry.
struct Easing {
  double upstream = 0;  // part of the water between two cells of a layer whose depth is that of the higher one alone
  double delay = 0;     // storage of a unit of area that keeps heads from going far in a step
  Cells<Real> fullRow, fullColumn;  // conductances of full cells
  Cells<Real> CONDVERT;             // conductances to the next layer before they were eased
  std::vector<char> leftOut;        // columns of cells whose equations nobody needs for now; empty when there are none
  std::vector<int> overdrawn;       // cells that don't give all that packages want from them
  bool isLeftOut(int column) const { return !leftOut.empty() && leftOut[column]; }
};

// What decides about heads as they decide about it may leap, but not while `upstream` counts.
inline bool leaps(const Flow& flow) { return !flow.easing || flow.easing->upstream == 0; }

// While the equation is made, as long as `flow.easing` is there: once conductances are known.
void easeConductances(const FlowPackage& package, Flow& flow);
// What they change with the heads, when `changes` has that of the package's own.
void easeChanges(const FlowPackage& package, const Flow& flow, ConductanceChanges& changes);
// Once all packages have added to the equation: what they take, and the storage of a steady state.
void easeEquation(const FlowPackage& package, const Time& time, Flow& flow);

// The head stays at the top of its cell: as much water comes from above as that asks for.
bool isBetween(const FlowPackage& package, int cell, const Flow& flow);

// Films that only pass on their water to a water table below fall dry, but for those that stay. Tells whether there were any.
bool dryFilms(const FlowPackage& package, const std::vector<char>& stays, Flow& flow);

// No cell keeps less water than that, as a part of its height. What flows from such a film is water that never came: it must be next to nothing.
constexpr double THINNEST_EASED = 1e-12;
// Where water is thinner than that part of its cell's height, less and less leaves it. Thinner films would balance within the rounding of heads.
constexpr double EASED_THIN = 1e-3;
// So far below its top the upper half of a cell begins to resist, as a part of its height.
constexpr double EASED_TURN = 1e-6;
// Of what the upper half of a full cell resists, it resists so much above a water table, too: a film conducts without bounds otherwise.
constexpr double EASED_LEFT = 3e-5;

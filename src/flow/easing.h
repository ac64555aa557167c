#pragma once
#include "flow/derivatives.h"
#include "flow/flowpackage.h"

// The flow equation with its sudden turns drawn out, so that Newton steps find their way to the heads from anywhere.
//
// A cell that gets full lets its upper half resist at once to what comes from above; one that drains gives all its water to a
// water table below, however thin it is; and on slopes the thinner of two cells tells what flows between them. Heads that are far
// off leap to and fro between such states, and cells fall dry that belong wet. So the heads are found with all that eased first,
// and then again with less and less of it (see driver/steadyheads.h). In the end nothing is left of it but rounding.
struct Easing {
  double part = 1;      // of what the upper half of a cell resists when it is full, it resists above a water table, too
  double upstream = 1;  // part of the water between two cells of a layer whose depth is that of the higher one alone
  Cells<Real> fullRow, fullColumn;  // conductances of full cells
  Cells<Real> CONDVERT;             // conductances to the next layer before they were eased
};

// While the equation is made, as long as `flow.easing` is there: once conductances are known.
void easeConductances(const FlowPackage& package, Flow& flow);
// What they change with the heads, when `changes` has that of the package's own.
void easeChanges(const FlowPackage& package, const Flow& flow, ConductanceChanges& changes);

// Cells whose water is but a film, above a water table, fall dry: one that eased flow leaves to them, or one that outer iterations take
// for none. Those `spared` are asked later. Tells whether there were any.
bool dryFilms(const FlowPackage& package, const std::vector<char>& spared, Flow& flow);

// A cell keeps so much water while it is approached, as a part of its height. Where that isn't enough, more is taken from it than
// can come, and it falls dry.
constexpr double THINNEST_EASED = 1e-10;

// How far above its top a cell is full at last, as a part of its height.
double easedRise(const Easing& easing);

#pragma once
#include "flow/flowpackage.h"

// Water in the lowest cells of columns, which has nowhere to go but along its layer.
//
// An outer iteration solves its equations with the thickness of water that the heads before it have left. A cell on a slope that is
// too thick passes its water with too little gradient, and heads uphill come out below the bottoms of their cells, as if these were
// dry. So no such cell loses more than a part of its water at once: its neighbours see it sink, and one that belongs dry is so soon.

// Whether any would lose more. A solver that needs many iterations for the same equations has to be given them then: what flows
// half-way says little of the heads.
bool sinksTooFast(const FlowPackage& package, const Cells<double>& before, const Flow& flow);
void sinkSlowly(const FlowPackage& package, const Cells<double>& before, Flow& flow);

// Where a steady time step begins with a column whose cells are all dry, nothing would take its rain any more, though that may
// be but a poor guess of the heads. So it fills up to the land first: cells that belong dry run dry again.
void fillDryColumns(const FlowPackage& package, Flow& flow);

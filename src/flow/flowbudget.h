#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// What the water did in a time step, as far as the layer flow package knows: the same for all of them.

// Adds the term STORAGE: water released from storage is an inflow.
void storageBudget(const FlowPackage& package, const Grid& grid, const Time& time, const Flow& flow,
                   const BudgetSaving& saving, Budget& budget, Units& units);

// Adds the term CONSTANT HEAD: what constant-head cells give to and take from their neighbours. `heading` takes name,
// period, step of a printed list; `line` takes layer, row, column, rate.
void constantHeadBudget(const FlowPackage& package, const Format& heading, const Format& line, const Grid& grid,
                        const Time& time, const Flow& flow, const BudgetSaving& saving, Budget& budget, Units& units);

// Flow through every face in one direction, 1 to the next column, 2 to the next row, 3 to the next layer: saved, and
// left in BUFF. Does nothing when flows aren't saved in this step.
void faceFlows(const FlowPackage& package, int face, const Grid& grid, const Time& time, const Flow& flow,
               const BudgetSaving& saving, Budget& budget, Units& units);

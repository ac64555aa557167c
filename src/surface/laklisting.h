#pragma once
#include "surface/lak.h"

// The budgets of the lakes in the listing: of this time step, and since the start.
void printBudgets(const Lak& lak, const Time& time, Units& units);
// Tells which lakes are dry, and which parts of the others.
void reportDryLakes(const Lak& lak, const Grid& grid, const Flow& flow, Units& units);

#pragma once
#include "records/units.h"
#include "state/grid.h"
#include "util/parameters.h"

// Zone and multiplier arrays, from which array parameters build the arrays of a model. They are read once and echoed to
// GLOBAL. ZONE and MULT are the units of their files, 0 for none.
void SGLO1BAS6ZONEMULTAL(int ZONE, int MULT, Parameters& parameters, Units& units);  // reads how many there are
void SGLO1BAS6ZONEMULTRP(int ZONE, int MULT, const Grid& grid, Parameters& parameters, Units& units);

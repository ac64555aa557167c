#pragma once
#include "surface/sfr.h"

// The table of all reaches at the end of a time step, on unit IOUT.
void printReaches(const Sfr& sfr, const Grid& grid, const Time& time, int IOUT, Units& units);
// The budget of the unsaturated ground.
void SGWF1SFR2UZOT(const Sfr& sfr, const Time& time, Units& units);

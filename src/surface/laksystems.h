#pragma once
#include "surface/lak.h"

// Moves the water that stands above the sills between connected lakes, at the end of a transient time step, and lists
// what changed.
void connectLakes(Lak& lak, const Time& time, Units& units);

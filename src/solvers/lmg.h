#pragma once
#include "records/units.h"

// The file type LMG stands for an algebraic multigrid solver that this program doesn't have: says so and stops.
[[noreturn]] void LMGAL(Units& units);

#pragma once
#include "surface/lakbalance.h"

// Moves the water that stands above the sills between connected lakes, at the end of a transient time step, and lists
// what changed.
void connectLakes(Lak& lak, const Time& time, Units& units);

// The same for the stages that connected lakes, the center lake first, have each by itself in a steady state: what one has too
// much runs over the sill to the other.
void levelOut(const std::vector<int>& lakes, const std::vector<LakeBalance>& balances, Lak& lak,
              std::vector<StageSearch>& found);

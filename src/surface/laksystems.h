#pragma once
#include "surface/lakbalance.h"

// The stages that connected lakes, the center lake first, have each by itself become those that they have together: what one
// has too much runs over the sill to the other.
void levelOut(const std::vector<int>& lakes, const std::vector<LakeBalance>& balances, Lak& lak,
              std::vector<StageSearch>& found);

// At the end of a transient time step the heads have moved a little, and the lakes with them: levels out what that has left
// above the sills, and lists what the lakes have by themselves and what they got from each other.
void connectLakes(Lak& lak, const Time& time, Units& units);

#pragma once
#include <string>
#include <string_view>

#include "wells/mnw2.h"

// What the MNW2 file holds in its first stress period and in others alike.

// Reads the definitions of all wells.
void defineWells(Mnw2& mnw2, const FlowPackage& aquifer, const Flow& flow, Units& units);

std::string wellName(const std::string& typed);  // as it is compared: upper case, 20 characters
Mnw2::HeadLimit readHeadLimit(int IN, std::string_view title, Units& units);

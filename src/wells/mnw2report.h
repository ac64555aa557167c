#pragma once
#include "wells/mnw2.h"

// Tables of MNW2 wells, which stand in the listing and in the files of MNWI.

std::string nodeHeading(bool transport);
void writeNodes(int UNIT, const Mnw2& mnw2, const Mnw2::Well& w, bool transport, const FlowPackage& aquifer,
                const Time& time, const Flow& flow, Units& units);

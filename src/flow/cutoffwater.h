#pragma once
#include "flow/flowpackage.h"

// A dry cell conducts nothing. So water that stands in the layer above it can't seep down to a water table below, as it
// would if one layer took the place of the two. Tells where that is, for the heads of now.
void tellCutOffWater(const FlowPackage& package, const Flow& flow, Units& units);

#pragma once
#include "surface/lak.h"

// Where lakes touch the aquifer.

// Reads which lake covers which cell, and the leakance of the lakebed, and finds all interfaces.
void readInterfaces(Lak& lak, const Grid& grid, const Flow& flow, Units& units);
// Gives the interfaces the conductance of the lakebed and of the aquifer behind it, up to the middle of the cell.
void findConductances(Lak& lak, const FlowPackage& flowPackage, Units& units);

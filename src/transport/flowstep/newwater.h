#pragma once
#include <vector>

#include "records/units.h"
#include "transport/transport.h"

// Cells whose water isn't that of the time step before.

// These have water for the first time: it has the concentration of what flows in.
void startWettedCells(std::vector<int> cells, const Subgrid& subgrid, const Water& water, const Sources& sources,
                      Solute& solute);

// A new steady state has its water table elsewhere at once, though no water has flowed there. Cells keep their solute, and so
// it is thinned or thickened.
void warnOfNewVolumes(std::string_view whose, Units& units);

#pragma once
#include <functional>

#include "records/units.h"
#include "state/grid.h"
#include "transport/transport.h"

// Solute runs down the streams at once. In every reach it mixes with what ground water, runoff and rain bring; what
// evaporates leaves it behind. `lakeConcentration` tells that of a lake, by its number, in which a segment begins.
void routeSolute(Sfr& sfr, const std::function<double(int)>& lakeConcentration, const Grid& grid,
                 const Transport& transport);

// The table of all reaches.
void printStreams(const Sfr& sfr, const Grid& grid, Units& units);

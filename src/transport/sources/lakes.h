#pragma once
#include "records/units.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// The water of a lake is mixed as a whole. What leaves it in a move has the mean concentration that the lake has meanwhile,
// even where more water runs through than it holds.

// At the start of a move: finds that concentration.
void releaseFromLakes(const Grid& grid, const Time& time, Transport& transport);

// At its end: lakes get what has come, streams carry it on from one to the next.
void QSL1LAKSFR(const Grid& grid, const Time& time, Transport& transport, Units& units);

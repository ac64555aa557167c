#pragma once
#include "records/units.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// The water of a lake is mixed as a whole. In a move it leaves with the concentration that the lake has at its start.
// Small ponds can be flushed by more water than they hold: then that would be wrong by far, and it leaves with the
// concentration of all the water that passes.

// At the start of a move: finds that concentration.
void releaseFromLakes(const Grid& grid, const Time& time, Transport& transport);

// At its end: lakes get what has come, streams carry it on from one to the next.
void QSL1LAKSFR(const Grid& grid, const Time& time, Transport& transport, Units& units);

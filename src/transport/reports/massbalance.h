#pragma once
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// The solute budget of weighted particles as a table: a line after each move, on MBRP the totals, on MBIT also every
// term.
void QSL1MBRPOT(const Time& time, const Transport& transport, Units& units);

#pragma once
#include "records/units.h"
#include "state/space.h"
#include "transport/transport.h"

// MNWO names wells of the MNW2 package. Each has a file with a record for each move: its water, the concentration in the
// well, and more if MNWOflag asks for it.

void QSL1MNWODF(int IN, TransportOptions& options, Units& units);
// Counts the room for wells through several layers.
void QSL1MNWOAL(const Transport& transport, Space& space, Units& units);
void QSL1MNWORP(Transport& transport, Units& units);

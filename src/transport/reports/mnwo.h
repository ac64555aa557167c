#pragma once
#include "records/units.h"
#include "state/space.h"
#include "transport/transport.h"

// MNWO names wells of the MNW2 package. Each has a file with a record for each move: its water, the concentration in the
// well, and more if MNWOflag asks for it.

void QSL1MNWODF(int IN, TransportOptions& options, Units& units);
// The room for wells through several layers, and for those that are observed.
void QSL1MNW1AL(const Mnw1& mnw1, Space& space, Units& units);
void QSL1MNW2AL(const Mnw2& mnw2, Space& space, Units& units);
void QSL1MNWOAL(const Mnw2& mnw2, const TransportOptions& options, Space& space, Units& units);
void QSL1MNWORP(Transport& transport, Units& units);

#pragma once
#include "records/units.h"
#include "transport/transport.h"

// Where in a cell its particles begin: one of the standard patterns, or as the main input says.
void makePattern(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, Particles& particles,
                 Units& units);

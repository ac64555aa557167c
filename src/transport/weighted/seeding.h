#pragma once
#include "records/units.h"
#include "state/grid.h"
#include "transport/transport.h"

// Where weighted particles come from.

// How many each cell starts with, when the IPDL or IPDA file is listed. NPMAX and MXVACANT follow from it.
void readDensities(const Grid& grid, Qsl& qsl, Units& units);

// Gives a cell without particles those that it starts with, all with the same concentration. They share the weight.
void ADDPTS(int cell, double CONC, double weight, const TransportOptions& options, Particles& particles, Units& units);
// Gives a cell one more particle, in its middle.
void addParticle(int cell, double CONC, double weight, const TransportOptions& options, Particles& particles,
                 Units& units);
// Every particle that a move creates comes into the table here. A full one stops the run.
void append(const Particle& particle, const TransportOptions& options, Particles& particles, Units& units);

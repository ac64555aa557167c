#pragma once
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// Called in the first time step of transport and of each later steady-state period, when the thickness of the cells is
// known. The first call notes the solute that is there, makes the particles that carry it, and begins the particle
// files.
void QSL1PTSTART(const Time& time, Transport& transport, Units& units);

// Places the pattern anew in every active cell. All particles take the concentration of their cell.
void SMOC5GEN(const Subgrid& subgrid, const TransportOptions& options, const Water& water, Solute& solute,
              Particles& particles, Units& units);

// Cells that get water: it has the solute of what flows in, and of the rock.
void startWettedCells(Transport& transport);
// Cells that have fallen dry: their particles go, the water that falls takes its solute along, and the rock keeps what clings to it.
void emptyDriedCells(const Time& time, Transport& transport);

// Writes all particles to PRTA and PRTB, whichever is listed.
void writeParticles(const Time& time, const Transport& transport, Units& units);

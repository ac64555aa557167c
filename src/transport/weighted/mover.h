#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "transport/transport.h"

// The steps of a move with weighted particles, in their order.

// Takes every particle along with the water, and gives and takes the water of sources and sinks. CONC and CAVG follow.
void MOVEWT(const Flow& flow, Transport& transport, Units& units);

// The dispersion coefficients for this move: as they are, or a copy without cells that have no particles, or hardly any
// weight. These take no part in dispersion.
Dispersion& presentCells(Transport& transport);

// Brings DCONC into the cells and the particles.
void PTWT1CONC(Transport& transport);

// Cells with a constant concentration (CCBD): what their particles gain and lose comes from outside.
void holdConcentrations(Transport& transport);

// When too many cells have lost all their particles, they get new ones. The run stops where that can't be done.
void refillCells(Transport& transport, Units& units);

// CONC was that of the particles of a cell. It becomes that of the water in it.
void mixOverlap(Transport& transport);

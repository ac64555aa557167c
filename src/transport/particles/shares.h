#pragma once
#include "transport/state/particles.h"
#include "transport/state/solute.h"
#include "transport/state/subgrid.h"

// Whose water particles stand for, with MOC and MOCIMP.
//
// Water flows all the time, but particles cross a face one by one: now a cell has more of them than its water, now fewer. What they have
// too much is water of the cells around, to which the flow should have taken it, or from which it has come too soon. So the water of a cell
// is that of its own particles and of some around it, and its concentration is the mean of them all: then concentrations times water are
// the solute that particles carry. In a large plume that is so without sharing, since too many here balance too few there.

// Once in a flow time step.
void prepareSharing(const Subgrid& subgrid, Particles& particles);

// Finds Particles::late. `lacks` has what the particles of each cell don't have of its water. Returns what all stand for in each cell.
struct WaterAndSolute { Cells<double> WT, MASS; };
WaterAndSolute shareWater(const Subgrid& subgrid, Cells<double> lacks, Particles& particles);

// Of the water of each cell and of its solute these parts are taken: all particles that stand for it lose as much.
void takeShares(const Subgrid& subgrid, const Cells<Particles::Account>& parts, Particles& particles);

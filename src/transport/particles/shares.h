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

// Only these parts of the water of a cell and of its solute are left: all particles that stand for it lose as much. Returns how much it was.
// They stood for so much when water was shared, 0 where a cell has none of its own. Since then sinks around have taken some of theirs.
double keepPart(int cell, double stood, double ofWater, double ofSolute, const Subgrid& subgrid, Particles& particles);

#pragma once
#include "records/units.h"
#include "transport/dispersion/implicit.h"
#include "transport/transport.h"

// The steps of a move in which particles take part, in their order.

// Once in a flow time step, for whatever moves particles: what Particles hold of each cell.
void prepareCells(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Dk* dk, const Solute& solute, Particles& particles);

// Takes every particle along with the water. CONC and CAVG follow.
void MOVE(Transport& transport, Units& units);

// How sources, sinks and evapotranspiration change the concentrations: in DCONC with explicit dispersion, in the
// equations with the implicit one.
void SMOC5SRC(const TransportOptions& options, const Sources& sources, const Moves& moves, Particles& particles, Solute& solute,
              SoluteBudget& budget);
void SMOCIMPSRC(const Subgrid& subgrid, const TransportOptions& options, const Sources& sources, const Moves& moves,
                const Particles& particles, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget);

// Brings DCONC into the cells and the particles.
void SMOC5CONC(const TransportOptions& options, const Water& water, const Sources& sources, const Moves& moves, Solute& solute,
               Particles& particles);

// The mean concentration of what sinks have taken from a cell in a move.
double takenBySinks(int cell, const TransportOptions& options, const Solute& solute, const Particles& particles);

#pragma once
#include "records/units.h"
#include "transport/dispersion/implicit.h"
#include "transport/transport.h"

// Simple reactions: the DK file.
Dk QSL1DKDF(int IN, Real& DECAY, Units& units);
void QSL1DKRP(int IN, const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dk& dk,
              Cells<Real>& RF, Units& units);

// Zero-order growth and loss in a move, and their terms of the budget. First-order decay is up to the particles. Weighted ones, if these
// are given, have it where they are.
void QSL1DKMOC(const Subgrid& subgrid, const Water& water, const Moves& moves, const Dk& dk,
               const WeightedParticles* w, Solute& solute, SoluteBudget& budget);
void QSL1DKMOCIMP(const Subgrid& subgrid, const Water& water, const Moves& moves, const Dk& dk,
                  const WeightedParticles* w, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget);

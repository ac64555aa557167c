#pragma once
#include "records/units.h"
#include "state/time.h"
#include "transport/dispersion/implicit.h"
#include "transport/transport.h"

// Double porosity: the DP file.
Dp QSL1DP6DF(int IN, Units& units);
void QSL1DP6RP(int IN, const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dp& dp,
               Units& units);
void QSL1DPMASS0(const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dp& dp,
                 SoluteBudget& budget);
// In each flow time step: pores that the water table leaves keep their solute until it comes back.
void shiftPores(const Subgrid& subgrid, const Water& water, Dp& dp, SoluteBudget& budget);

// Exchange with the immobile pores and reactions in them, over a move. With implicit dispersion one part goes into the
// equations, the other follows their solution.
void QSL1DPMOC(const Subgrid& subgrid, const Water& water, const Moves& moves, Dp& dp,
               const WeightedParticles* w, Solute& solute, SoluteBudget& budget);
void QSL1DPMOCIMP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Dp& dp, const WeightedParticles* w, const Solute& solute, ImplicitDispersion& implicit);
void MOCIMPDPCOR(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                 const WeightedParticles* w, const Solute& solute, Dp& dp, SoluteBudget& budget);

// Prints and saves the immobile concentrations when they are due.
void QSL1DP6OT(const Time& time, const Transport& transport, Units& units);

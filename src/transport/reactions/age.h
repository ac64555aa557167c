#pragma once
#include "records/units.h"
#include "transport/state/budget.h"
#include "transport/state/moves.h"
#include "transport/state/options.h"
#include "transport/state/particles.h"
#include "transport/state/solute.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// The AGE option: the concentration of water is its age.
void QSL1AGEDF(int IN, TransportOptions& options, Units& units);
// Water that enters in the course of a move grows older for half of it, on average.
inline double agedOnEntry(const TransportOptions& options, const Moves& moves) {
  return options.AGER ? *options.AGER * moves.TIMV / 2 : 0;
}
// All water grows older by `increment`, at the start of a move.
void QSL1AGEMOC(double increment, const Subgrid& subgrid, const Water& water, Solute& solute, Particles& particles,
                SoluteBudget& budget);
void QSL1AGEMOCWT(double increment, const Water& water, Solute& solute, Particles& particles,
                  SoluteBudget& budget);  // weighted particles

#pragma once
#include "transport/state/dispersion.h"
#include "transport/state/moves.h"
#include "transport/state/options.h"
#include "transport/state/solute.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Dispersion and diffusion over a move, from the mean concentrations CAVG. No cell gives more solute than it has.
void SMOC5DSP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
              Dispersion& dispersion, Solute& solute);

// The same for weighted particles, which may weigh more or less than their cell holds. Light ones change so fast that
// the move may have to be divided.
void disperseWeights(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                     const Cells<double>& CELVOL, const Cells<double>& SUMWT, Dispersion& dispersion, Solute& solute);

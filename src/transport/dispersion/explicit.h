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

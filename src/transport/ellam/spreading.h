#pragma once
#include "transport/ellam/nodes.h"
#include "transport/state/dispersion.h"

// Adds to each node's equation what leaves its cell by dispersion in a move, as the concentrations at its end have it.
void ELLDSP27(const Subgrid& subgrid, const Dispersion& dispersion, double TIMV,
              const Around& around, NodeMatrix& system);

#pragma once
#include <array>

#include "transport/state/solute.h"
#include "transport/state/sources.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Finds Solute::possible: which concentrations are possible in a move. These are what cells and particles have, and what comes from
// sources and across the boundary of the subgrid. Sources, fluxes and particles all keep to it.
void findPossible(const Subgrid& subgrid, const Water& water, const Sources& sources, Solute& solute);

// Beside a sharp front fluxes can take more out of a cell than it has, and bring it more than there is anywhere. Then those
// that do so count in part. `C` has the concentrations with all fluxes, and follows; `change` is what a unit of flux changes in
// a cell. Its neighbours miss what they no longer get, so they are looked at again.
void limitFluxes(const Subgrid& subgrid, const Range& possible, const Cells<double>& change,
                 std::array<Cells<double>, 3>& flux, Cells<double>& C);

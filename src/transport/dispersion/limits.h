#pragma once
#include <array>

#include "transport/state/subgrid.h"

// The range that fluxes may not take a concentration out of.
struct Bounds {
  double least, most;
};

// Beside a sharp front fluxes can take more out of a cell than it has, and bring it more than there is anywhere. Then those
// that do so count in part. `C` has the concentrations with all fluxes, and follows; `change` is what a unit of flux changes in
// a cell. Its neighbours miss what they no longer get, so they are looked at again.
void limitFluxes(const Subgrid& subgrid, const Bounds& bounds, const Cells<double>& change,
                 std::array<Cells<double>, 3>& flux, Cells<double>& C);

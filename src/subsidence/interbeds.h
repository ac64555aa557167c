#pragma once
#include <optional>

#include "flow/flowpackage.h"
#include "state/inflow.h"

// Interbeds of clay that give water as soon as the head falls. They do so elastically, with the storage coefficient SE, down
// to the lowest head that they have borne; below that they are crushed, and yield SV for good. What is released between two
// heads, as an inflow of the cell; coefficients are those of a time step, length²/time.
inline Inflow releasedByInterbeds(double SE, double SV, double HC, double HOLD, double h) {
  return {.rate = SE * (HOLD - HC), .slope = h < HC ? SV : SE, .level = HC};
}

// The head that interbeds of a cell bear: none where there is never water, and that of the bottom while the cell is dry.
inline std::optional<double> headOfInterbeds(int cell, const FlowPackage& package, const Flow& flow) {
  if (flow.IBOUND[cell] != 0) return flow.HNEW[cell];
  if (package.canBecomeWet(cell)) return package.grid.bottomOf(cell);
  return {};
}

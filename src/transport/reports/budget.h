#pragma once
#include <functional>
#include <optional>

#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// The concentration with which water has left a cell in this move.
double leavingConcentration(int cell, Leaves leaves, const Transport& transport);

// Adds what entered, left and decayed in a move, and finds the mass that is stored now.
void QSL1BDMOC(Transport& transport);

// What came and left with the water of packages and constant heads, and came across the boundary of the subgrid; `leaving` tells the
// concentration of a sink.
void accountSources(Transport& transport, const std::function<double(const SourceTerm&)>& leaving);

// The whole account of the subgrid.
struct Balance {
  double in = 0, out = 0;
  double stored = 0;    // how much more there is than at the start
  double initial = 0;   // what there was then
  double residual = 0;  // what doesn't add up

  // The same in percent: of what has passed, and of what was there. Nothing where that is no measure.
  std::optional<double> ofFlux, ofInitial;
  bool fluxIsIn = false;  // the flux that counts is the one that came in
  bool tiny = false;      // what has changed is lost in the rounding of what there is
};
Balance balanceOf(const Transport& transport);

// At the end of a run: a budget that is off by more than a tenth is told in the listing and on the screen.
void warnOfBudget(const Transport& transport, Units& units);

// The budget in the listing of transport.
void QSL1BDOT(const Transport& transport, const Time& time, Units& units);

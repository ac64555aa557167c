#pragma once
#include <vector>

#include "records/units.h"
#include "transport/transport.h"

// Cells whose water isn't that of the time step before.

// Cells that have fallen dry give their water to those below, with its solute.
void addFallenWater(const FlowPackage& flowPackage, const Time& time, const Flow& flow, Transport& transport);
// It leaves them at once: take(cell, volume, the one it falls to, below 0 for none) returns how much solute they had in so much water.
template <class Take>
void takeFallenWater(Transport& t, const Time& time, Take take) {
  const auto fall = [&](SourceTerm& s) {
    const double volume = s.flow * time.DELT, mass = take(s.from, volume, s.cell);
    t.budget[s.term].out -= mass;
    s.concentration = mass / volume;
  };
  for (SourceTerm& s : t.sources.terms)
    if (s.term == SoluteTerm::DriedCells) fall(s);
  for (SourceTerm& s : t.sources.fallsOut) fall(s);
}

// These have water for the first time: it has the concentration of what flows in.
void startWettedCells(std::vector<int> cells, const Subgrid& subgrid, const Water& water, const Sources& sources,
                      Solute& solute);

// A new steady state has its water table elsewhere at once, though no water has flowed there. Cells keep their solute, and so
// it is thinned or thickened.
void warnOfNewVolumes(std::string_view whose, Units& units);

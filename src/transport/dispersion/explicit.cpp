#include "transport/dispersion/explicit.h"

#include <algorithm>
#include <cmath>

#include "transport/dispersion/fluxes.h"

void SMOC5DSP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
              Dispersion& dispersion, Solute& solute) {
  Cells<double>& LIM = dispersion.LIM;
  if (LIM.empty()) LIM = subgrid.cells<double>();
  principalFluxes(subgrid, solute.CAVG, dispersion);
  if (!options.NODISP) addCrossFluxes(subgrid, options, water, solute.CAVG, dispersion);

  // Calls change(cell, how its concentration changes) when part(cell, neighbour) of each flux passes.
  const auto forCells = [&](auto part, auto change) {
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      double mass = 0;
      for (Axis axis : AXES) {
        const Cells<double>& flux = dispersion.flux[axis];
        const int next = subgrid.step(highSide(axis));
        mass += part(n, n + next) * flux[n] - part(n, n - next) * flux[n - next];
      }
      change(n, mass * moves.TIMV / (water.POROS[n] * double{solute.RF[n]} * water.THCK[n]));
    }
  };
  const auto all = [](int, int) { return 1; };
  const auto bearable = [&](int n, int m) { return std::min(LIM[n], LIM[m]); };
  const auto apply = [&](int n, double change) { solute.DCONC[n] += change; };

  // A cell that would end below 0 limits the fluxes through its faces. A second look sees what comes to it when all
  // cells have done so.
  bool limited = false;
  const auto limit = [&](int n, double change) {
    const double C = solute.CONC[n];
    if (C + change >= 0) return;
    LIM[n] = C > 0 ? std::abs(C / change) : 0;
    limited = true;
  };
  LIM.fill(1);
  forCells(all, limit);
  if (!limited) return forCells(all, apply);
  forCells(bearable, limit);
  forCells(bearable, apply);
}

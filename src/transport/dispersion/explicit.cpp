#include "transport/dispersion/explicit.h"

#include <algorithm>
#include <cmath>

#include "transport/dispersion/fluxes.h"

namespace {

// Calls apply(cell, how its concentration changes). `capacity` of a cell is its water, counted RF times, for each area
// of the map; cells with none are left out.
template <class Capacity, class Apply>
void spread(const Subgrid& subgrid, const TransportOptions& options, const Water& water, double TIMV,
            const Cells<Real>& CAVG, const Cells<Real>& CONC, Capacity capacity, Dispersion& dispersion, Apply apply) {
  Cells<double>& LIM = dispersion.LIM;
  if (LIM.empty()) LIM = subgrid.cells<double>();
  principalFluxes(subgrid, CAVG, dispersion);
  if (!options.NODISP) addCrossFluxes(subgrid, options, water, CAVG, dispersion);

  // Calls change(cell, how its concentration changes) when part(cell, neighbour) of each flux passes.
  const auto forCells = [&](auto part, auto change) {
    for (int n = 0; n < subgrid.nodes(); ++n) {
      const double holds = capacity(n);
      if (holds == 0) continue;
      double mass = 0;
      for (Axis axis : AXES) {
        const Cells<double>& flux = dispersion.flux[axis];
        const int next = subgrid.step(highSide(axis));
        mass += part(n, n + next) * flux[n] - part(n, n - next) * flux[n - next];
      }
      change(n, mass * TIMV / holds);
    }
  };
  const auto all = [](int, int) { return 1; };
  const auto bearable = [&](int n, int m) { return std::min(LIM[n], LIM[m]); };

  // A cell that would end below 0 limits the fluxes through its faces. A second look sees what comes to it when all
  // cells have done so.
  bool limited = false;
  const auto limit = [&](int n, double change) {
    const double C = CONC[n];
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

}  // namespace

void SMOC5DSP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
              Dispersion& dispersion, Solute& solute) {
  const auto capacity = [&](int n) {
    return water.IBOUND[n] == 0 ? 0 : water.POROS[n] * double{solute.RF[n]} * water.THCK[n];
  };
  spread(subgrid, options, water, moves.TIMV, solute.CAVG, solute.CONC, capacity, dispersion,
         [&](int n, double change) { solute.DCONC[n] += change; });
}

void disperseWeights(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                     const Cells<double>& CELVOL, const Cells<double>& SUMWT, Dispersion& dispersion, Solute& solute) {
  const double area = subgrid.cdel() * subgrid.rdel();
  const auto takesPart = [&](int n) {
    return water.IBOUND[n] != 0 && SUMWT[n] > 0 && (dispersion.absent.empty() || !dispersion.absent[n]);
  };
  double most = 1;  // of its weight that passes the faces of a cell
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (takesPart(n)) most = std::max(most, dispersion.throughFaces(n, subgrid) * moves.TIMV * area / SUMWT[n]);
  const int steps = static_cast<int>(std::ceil(std::min(most, 1000.0)));
  Cells<Real> CAVG = solute.CAVG, CONC = solute.CONC;
  for (int i = 0; i < steps; ++i) {
    spread(subgrid, options, water, moves.TIMV / steps, CAVG, CONC,
           [&](int n) { return takesPart(n) ? SUMWT[n] / area : 0; }, dispersion, [&](int n, double change) {
             solute.DCONC[n] += change * SUMWT[n] / CELVOL[n];
             CAVG[n] += change;
             CONC[n] += change;
           });
  }
}

#include "transport/dispersion/explicit.h"

#include <algorithm>
#include <cmath>

#include "transport/dispersion/fluxes.h"
#include "transport/dispersion/limits.h"

namespace {

// Calls apply(cell, how its concentration changes). `capacity` of a cell is its water, counted RF times, for each area
// of the map; cells with none are left out.
template <class Capacity, class Apply>
void spread(const Subgrid& subgrid, const TransportOptions& options, const Water& water, double TIMV,
            const Range& possible, const Cells<Real>& CAVG, const Cells<Real>& CONC, Capacity capacity, Dispersion& dispersion,
            Apply apply) {
  Cells<double> &change = dispersion.change, &after = dispersion.after;
  if (change.empty()) change = after = subgrid.cells<double>();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double holds = capacity(n);
    change[n] = holds == 0 ? 0 : TIMV / holds;
    after[n] = CONC[n];
  }
  principalFluxes(subgrid, CAVG, dispersion);
  addFluxes(subgrid, dispersion.flux, [&](int n) { return change[n]; }, after);
  if (!options.NODISP) {  // these are the first to give way
    crossFluxes(subgrid, options, water, CAVG, dispersion);
    addFluxes(subgrid, dispersion.crossFlux, [&](int n) { return change[n]; }, after);
    limitFluxes(subgrid, possible, change, dispersion.crossFlux, after);
  }
  limitFluxes(subgrid, possible, change, dispersion.flux, after);
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (change[n] != 0) apply(n, after[n] - CONC[n]);
}

}  // namespace

void SMOC5DSP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
              Dispersion& dispersion, Solute& solute) {
  const auto capacity = [&](int n) {
    return water.IBOUND[n] == 0 ? 0 : water.POROS[n] * double{solute.RF[n]} * water.THCK[n];
  };
  spread(subgrid, options, water, moves.TIMV, solute.possible, solute.CAVG, solute.CONC, capacity, dispersion,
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
    spread(subgrid, options, water, moves.TIMV / steps, solute.possible, CAVG, CONC,
           [&](int n) { return takesPart(n) ? SUMWT[n] / area : 0; }, dispersion, [&](int n, double change) {
             solute.DCONC[n] += change * SUMWT[n] / CELVOL[n];
             CAVG[n] += change;
             CONC[n] += change;
           });
  }
}

#pragma once
#include "transport/state/dispersion.h"
#include "transport/state/options.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// What the concentrations C drive through the faces between cells. Coefficients are 0 where a cell is missing, so no loop
// asks for the edge.

// By the difference of the two cells: Dispersion::flux.
template <class T>
void principalFluxes(const Subgrid& subgrid, const Cells<T>& C, Dispersion& dispersion) {
  for (Axis axis : AXES) {
    const int next = subgrid.step(highSide(axis));
    const Cells<Real>& D = dispersion.DISP[axis][axis];
    Cells<double>& flux = dispersion.flux[axis];
    if (flux.empty()) flux = subgrid.cells<double>();
    for (int n = 0; n < subgrid.nodes(); ++n) flux[n] = D[n] * (double{C[n + next]} - C[n]);
  }
}

// By gradients along the other two axes, which count on both sides of a face: Dispersion::crossFlux.
template <class T>
void crossFluxes(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Cells<T>& C,
                 Dispersion& dispersion) {
  const Cells<Real>& b = water.THCK;
  const int layer = subgrid.step(Side::Lower);
  const bool all = dispersion.absent.empty(), barred = dispersion.barriers(), explicitly = options.QSLMETHOD() == 1;
  const auto beside = [&](int n, int step) -> double { return C[all || !dispersion.absent[n + step] ? n + step : n]; };
  Cells<double>& downward = dispersion.downward;
  if (downward.empty()) downward = subgrid.cells<double>();
  for (int n = layer; n < subgrid.nodes() - layer; ++n)
    downward[n] = (beside(n, layer) - C[n]) / (double{b[n + layer]} + b[n]) +
                  (double{C[n]} - beside(n, -layer)) / (double{b[n]} + b[n - layer]);
  for (Axis axis : AXES) {
    Cells<double>& flux = dispersion.crossFlux[axis];
    if (flux.empty()) flux = subgrid.cells<double>();
    else flux.fill(0);
    for (Axis along : AXES) {
      if (along == axis) continue;
      const Cells<Real>& D = dispersion.DISP[axis][along];
      const int next = subgrid.step(highSide(axis)), step = subgrid.step(highSide(along));
      for (int n = 0; n < subgrid.nodes(); ++n) {
        if (D[n] == 0) continue;
        const int m = n + next;
        if (along == LAYER) {
          flux[n] += D[n] * (downward[n] + downward[m]);
          continue;
        }
        // A gradient doesn't reach across a barrier: there it is that of one side alone.
        int up = step, down = -step;
        if (barred) {
          const Cells<char>& barrier = dispersion.IHFB[along];
          if (barrier[n] || barrier[m]) up = 0;
          if (barrier[n - step] || barrier[m - step]) down = 0;
        }
        const double w = up != 0 && down != 0 ? 1 : 2;
        const double dn = beside(n, up) - beside(n, down), dm = beside(m, up) - beside(m, down);
        if (axis != LAYER) flux[n] += w * D[n] * (dn + dm);
        else flux[n] += w * D[n] * (b[m] * dn + b[n] * dm) / (explicitly ? double{b[n]} + b[m] : 1);
      }
    }
  }
}

// Adds what fluxes bring to each cell n, a unit of flux change(n).
template <class Change>
void addFluxes(const Subgrid& subgrid, const std::array<Cells<double>, 3>& flux, Change change, Cells<double>& sum) {
  for (Axis axis : AXES) {
    const Cells<double>& f = flux[axis];
    const int next = subgrid.step(highSide(axis));
    for (int n = 0; n < subgrid.nodes(); ++n) sum[n] += change(n) * (f[n] - f[n - next]);
  }
}

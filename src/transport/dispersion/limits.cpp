#include "transport/dispersion/limits.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

void findPossible(const Subgrid& subgrid, const Water& water, const Sources& sources, Solute& solute) {
  Range& range = solute.possible = {};
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    range.add(solute.CONC[n]), range.add(solute.CONCOLD[n]);
    if (sources.SRCFLO[n] > 0) range.add(sources.SRCMASS[n] / sources.SRCFLO[n]);
  }
  for (const Water::BoundaryFace& face : water.boundary)
    if (water.inflow(face.cell, face.side) > 0) range.add(sources.CPRIME(face.cell, face.side, subgrid));
}

void limitFluxes(const Subgrid& subgrid, const Range& possible, const Cells<double>& change,
                 std::array<Cells<double>, 3>& flux, Cells<double>& C) {
  double little = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) little = std::max(little, 1e-12 * std::abs(C[n]));
  const auto outside = [&](int n) {
    const double by = C[n] - possible.nearest(C[n]);
    return std::abs(by) > little ? by : 0;
  };
  std::vector<int> look, again;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (change[n] != 0 && outside(n) != 0) look.push_back(n);

  for (int round = 0; round < 100 && !look.empty(); ++round) {
    again.clear();
    for (int n : look) {
      const double by = outside(n);
      const auto forFaces = [&](auto visit) {  // through which C gets beyond the bounds
        for (Axis axis : AXES) {
          const int next = subgrid.step(highSide(axis));
          if (flux[axis][n] * by > 0) visit(flux[axis][n], n + next);
          if (flux[axis][n - next] * by < 0) visit(flux[axis][n - next], n - next);
        }
      };
      double all = 0;
      forFaces([&](double f, int) { all += std::abs(f); });
      if (by == 0 || all == 0) continue;
      const double part = std::min(1.0, std::abs(by) / (all * change[n]));
      forFaces([&](double& f, int neighbour) {
        const double less = std::copysign(part * f, by);
        f *= 1 - part;
        C[n] -= less * change[n];
        C[neighbour] += less * change[neighbour];
        if (outside(neighbour) != 0) again.push_back(neighbour);
      });
    }
    std::swap(look, again);
  }
}

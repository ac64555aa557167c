#include "transport/flowstep/newwater.h"

#include <algorithm>
#include <utility>

void addFallenWater(const FlowPackage& flowPackage, const Time& time, const Flow& flow, Transport& t) {
  if (flow.falling.empty()) return;
  const Subgrid& subgrid = t.subgrid;
  const auto isDry = [&](int n) { return flow.IBOUND[subgrid.inGrid[n]] == 0; };
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const int cell = subgrid.inGrid[n];
    if (!isDry(n) || flow.falling[cell] == 0) continue;
    int wet = n;
    while (isDry(wet) && subgrid.has(wet, Side::Lower)) wet += subgrid.plane();
    const double Q = flowPackage.fromStorage(cell, time, flow);
    if (isDry(wet)) {
      if (Q > 0) t.sources.fallsOut.push_back({.term = SoluteTerm::SubgridBoundary, .cell = -1, .flow = Q, .from = n});
      continue;
    }
    if (Q > 0)
      t.sources.add({.term = SoluteTerm::DriedCells, .cell = wet, .flow = Q, .concentration = t.solute.CONC[n], .from = n});
    const double above = flow.falling[cell - flowPackage.grid.plane()];
    if (above > 0 && !subgrid.has(n, Side::Upper))
      t.sources.add({SoluteTerm::SubgridBoundary, wet, above, t.sources.CPRIME(n, Side::Upper, subgrid)});
  }
}

void startWettedCells(std::vector<int> cells, const Subgrid& subgrid, const Water& water, const Sources& sources,
                      Solute& solute) {
  Cells<double> comesIn = subgrid.cells<double>(), brings = comesIn;  // from beyond the subgrid
  for (const Water::BoundaryFace& face : water.boundary)
    if (face.flow > 0) comesIn[face.cell] += face.flow, brings[face.cell] += face.flow * sources.CPRIME(face.cell, face.side, subgrid);
  while (!cells.empty()) {  // in ascending order; each round knows more of the neighbours
    std::vector<int> left;
    std::vector<std::pair<int, double>> known;
    for (int n : cells) {
      double Q = sources.SRCFLO[n] + comesIn[n], mass = sources.SRCMASS[n] + brings[n];
      for (Side side : SIDES) {
        const int next = n + subgrid.step(side);
        const double comes = water.inflow(n, side);
        if (comes <= 0 || !subgrid.has(n, side) || std::ranges::binary_search(cells, next)) continue;
        Q += comes, mass += comes * solute.CONC[next];
      }
      if (Q > 0) known.emplace_back(n, mass / Q);
      else left.push_back(n);
    }
    if (known.empty())
      for (int n : std::exchange(left, {})) known.emplace_back(n, 0);
    for (const auto& [n, C] : known) solute.CONC[n] = solute.CONCOLD[n] = static_cast<Real>(C);
    cells = left;
  }
}

void warnOfNewVolumes(std::string_view whose, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT, "***WARNING***");
  units.writeFree(IOUT, "CHANGE IN VOLUME DUE TO NEW SS STRESSES BUT SOLUTE MASS UNCHANGED: ");
  units.writeFree(IOUT, whose, "CONCENTRATIONS MAY BE AFFECTED");
}

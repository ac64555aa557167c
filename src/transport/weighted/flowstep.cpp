#include "transport/weighted/flowstep.h"

#include <algorithm>

#include "transport/weighted/volumes.h"
#include "transport/weighted/weighted.h"

namespace {

void measureCells(const Transport& t, Cells<double>& CELVOL) {
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    CELVOL[n] = t.water.IBOUND[n] == 0 ? 0 : t.water.poreVolume(n, t.subgrid) * t.solute.RF[n];
}

// Sums by cell of what crosses the boundary of the subgrid.
void QSL1SGBSRC(const Subgrid& subgrid, const Water& water, const Sources& sources, WeightedParticles& w) {
  for (Cells<double>* sum : {&w.BDYSRC, &w.BDYSNK, &w.BDYMAS}) sum->fill(0);
  w.outside.fill(0);
  for (const Water::BoundaryFace& face : water.boundary) {
    if (water.IBOUND[face.cell] == 0 || face.flow == 0) continue;
    w.outside[face.cell] |= static_cast<std::uint8_t>(1 << static_cast<int>(face.side));
    (face.flow > 0 ? w.BDYSRC : w.BDYSNK)[face.cell] += face.flow;
    if (face.flow > 0) w.BDYMAS[face.cell] += face.flow * sources.CPRIME(face.cell, face.side, subgrid);
  }
}

void sumWells(const Sources& sources, Cells<double>& SNKMNW) {
  SNKMNW.fill(0);
  for (const SourceTerm& s : sources.terms)
    if (s.leaves == Leaves::AsBefore && s.flow < 0) SNKMNW[s.cell] += s.flow;
}

// ---- Strong sources ----

// Water that leaves a cell for others.
double outflow(int n, const Grid& grid, const Water& water) {
  const int cells[] = {grid.NCOL, grid.NROW, grid.NLAY};
  double SUMQOT = 0;
  for (Side side : SIDES)
    if (cells[axisOf(side)] > 1) SUMQOT += std::max(-water.inflow(n, side), 0.0);
  return SUMQOT;
}

bool isStrong(int n, const Grid& grid, const Transport& t, Units& units) {
  const WeightedParticles& w = *t.weighted;
  const Sources& s = t.sources;
  const double SRCNET = s.SRCFLO[n] + w.BDYSRC[n] + s.SNKFLO[n] + s.ETFLOW[n];
  if (SRCNET <= 0) return false;
  const double SUMQOT = outflow(n, grid, t.water);
  if (SUMQOT <= 0) {
    const Place p = t.subgrid.own(n);
    const int IOUT = units.IOUTQSL;
    units.writeFree(IOUT, "***WARNING***: SUMQOT <= 0, SRCNET > 0 AT:", p.column, p.row, p.layer);
    units.writeFree(IOUT, "SUMQOT,SRCNET", SUMQOT, SRCNET);
    units.writeFree(IOUT, "SRCFLO,BDYSRC,SNKFLO", s.SRCFLO[n], w.BDYSRC[n], s.SNKFLO[n]);
    units.writeFree(IOUT, "CHECK ACCURACY OF FLOW SOLUTION ");
    return false;
  }
  const bool keepsVolume = t.options.ISRCFIX > 0 && !w.IVBAL.empty() && w.IVBAL[n] != 0;
  return SRCNET > t.options.GENCRIT * SUMQOT || keepsVolume;
}

void findStrongSources(const Grid& grid, Transport& t, Units& units) {
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    t.particles.ISRCFLAG[n] = t.water.IBOUND[n] != 0 && isStrong(n, grid, t, units);
    t.weighted->keepsVolume[n] = t.particles.ISRCFLAG[n] != 0 && t.options.ISRCFIX > 0;
  }
}

void tell(const Transport& t, Units& units) {
  const WeightedParticles& w = *t.weighted;
  int number = 0, NPCELLMAX = 0;
  double volume = 0;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    number += t.particles.ISRCFLAG[n];
    volume += w.CELVOL[n];
    if (w.keepsVolume[n]) NPCELLMAX = std::max(NPCELLMAX, t.particles.NPCELL[n]);
  }
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT, "Number of strong source cells=", number);
  units.writeFree(IOUT);
  units.writeFree(IOUT, "Npcellmax=", 2 * NPCELLMAX + 20);
  units.writeFree(IOUT);
  units.writeFree(IOUT, "Cum. cell vol = ", volume);
}

}  // namespace

void PTWT1INIT(Transport& t, Units& units) {
  WeightedParticles& w = *t.weighted;
  measureCells(t, w.CELVOL);
  w.SUMWT.fill(0);
  t.particles.SUMMASS.fill(0);
  double sum = 0;
  for (Particle& particle : t.particles.table) {
    const int n = particle.cell;
    particle.PTWT = w.CELVOL[n] / t.particles.NPCELL[n];
    w.SUMWT[n] += particle.PTWT;
    t.particles.SUMMASS[n] += particle.PTWT * particle.PCONC;
    sum += particle.PTWT;
  }
  w.NPCELL0 = t.particles.NPCELL;
  w.NPLAST = t.particles.NP();
  w.IBOUNDOLD = t.water.IBOUND;
  w.places = RandomNumbers(t.options.ISEEDPT);
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT);
  units.writeFree(IOUT, "Cum. ptwt at initialization = ", sum);
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (w.CELVOL[n] == 0 || w.SUMWT[n] >= 0.95 * w.CELVOL[n]) continue;
    const Place p = t.subgrid.own(n);
    units.writeFree(IOUT, "init PTWTs/CELVOL= ", w.SUMWT[n] / w.CELVOL[n], " (too low)");
    units.writeFree(IOUT, "CHECK PTS IN CELL ", p.column, p.row, p.layer);
  }
}

void PTWT1SRC(const FlowPackage& flowPackage, const Time& time, Transport& t, Units& units) {
  WeightedParticles& w = *t.weighted;
  const Cells<double> before = w.CELVOL;
  measureCells(t, w.CELVOL);
  QSL1SGBSRC(t.subgrid, t.water, t.sources, w);
  sumWells(t.sources, w.SNKMNW);
  findStrongSources(flowPackage.grid, t, units);
  for (int n = 0; n < t.subgrid.nodes(); ++n) w.stored[n] = time.steady() ? 0 : (w.CELVOL[n] - before[n]) / t.solute.RF[n];
  settleDriedCells(t, units);
  const bool firstPeriod = time.KPER == t.options.IPERQSL;
  if (!time.steady() || time.KSTP == 1) tell(t, units);
  if (!firstPeriod && time.steady() && time.KSTP == 1) PTWT1SSUP(flowPackage, before, t, units);
  if (!time.steady()) shiftRock(before, t, units);
  letWaterFall(time, t);
  w.accounts.connect(t.subgrid, t.water, w.CELVOL, w.NPCELL0, w.keepsVolume, time);
  w.overlap.connect(w.accounts, w.CELVOL);
  if (!firstPeriod || time.KSTP > 1) PTWT1IPD(time, t, units);
  w.IBOUNDOLD = t.water.IBOUND;
}

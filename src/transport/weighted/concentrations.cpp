// Concentrations of cells and particles at the end of a move.

#include "transport/weighted/mover.h"
#include "transport/weighted/weightedmove.h"

Dispersion& presentCells(Transport& t) {
  Cells<char> absent = t.subgrid.cells<char>();
  bool any = false;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const bool light = t.weighted->SUMWT[n] < 0.25 * t.weighted->CELVOL[n];
    absent[n] = t.water.IBOUND[n] != 0 && (t.particles.NPCELL[n] == 0 || light);
    any |= absent[n] != 0;
  }
  if (!any) return t.dispersion;
  Dispersion& present = t.weighted->dispersion;
  present = t.dispersion;
  for (Axis axis : AXES) {
    const int back = t.subgrid.step(lowSide(axis));
    for (Cells<Real>& D : present.DISP[axis]) {
      if (D.empty()) continue;
      for (int n = 0; n < t.subgrid.nodes(); ++n)
        if (absent[n]) D[n] = D[n + back] = 0;
    }
  }
  present.absent = std::move(absent);
  return present;
}

void PTWT1CONC(Transport& t) {
  const Subgrid& subgrid = t.subgrid;
  Solute& s = t.solute;
  WeightedParticles& w = *t.weighted;
  std::vector<Range::Change> changes(static_cast<std::size_t>(subgrid.nodes()));
  bool any = false;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double mass = s.DCONC[n] * w.CELVOL[n];
    if (mass == 0 || w.SUMWT[n] <= 0) continue;
    any = true;
    Range range = s.possible;
    range.add(w.lowest[n]), range.add(w.highest[n]), range.add(s.CONC[n] + mass / w.SUMWT[n]);
    changes[n] = range.follow(s.CONC[n], s.CONC[n] + mass / w.SUMWT[n]);
    t.particles.SUMMASS[n] += mass;
    w.lowest[n] = changes[n](w.lowest[n]), w.highest[n] = changes[n](w.highest[n]);
  }

  if (any)
    for (Particle& particle : t.particles.table)
      if (!particle.vacant()) particle.PCONC = changes[particle.cell](particle.PCONC);
  holdConcentrations(t);
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (t.water.IBOUND[n] != 0) s.CONC[n] = w.SUMWT[n] > 0 ? t.particles.SUMMASS[n] / w.SUMWT[n] : double{s.CONCOLD[n]};
}

void holdConcentrations(Transport& t) {
  const WeightedParticles& w = *t.weighted;
  if (w.CCBDCONC.empty()) return;
  Cells<double> mass = t.subgrid.cells<double>();
  for (Particle& particle : t.particles.table) {
    if (particle.vacant() || !w.isHeld(particle.cell)) continue;
    const Real CONC = w.CCBDCONC[particle.cell];
    mass[particle.cell] += particle.PTWT * (double{CONC} - particle.PCONC);
    particle.PCONC = CONC;
  }
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    t.particles.SUMMASS[n] += mass[n];
    t.budget[SoluteTerm::ConstantConcentration].add(mass[n]);
  }
}

void mixOverlap(Transport& t) {
  WeightedParticles& w = *t.weighted;
  const double ahead = t.moves.ahead();
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    w.dues[n] = w.due(n, ahead);
    if (t.water.IBOUND[n] == 0) continue;
    const Real least = std::min(t.solute.CONC[n], static_cast<Real>(t.solute.possible.least));
    if (w.lowest[n] < least && !w.isHeld(n)) w.lowest[n] = least;  // cross terms take a bit too much from some particles
    const double unknown = w.SUMWT[n] - w.dues[n] - w.accounts.lateOut(n);
    if (!w.accounts.passOn(n, unknown)) w.WTDEFIC[n] -= unknown, w.dues[n] += unknown;  // sinks take it
  }
  const int rounds = t.moves.last() ? 10 : 1;  // results are read at the end of flow time steps, above all
  w.overlap.mix(w.accounts, w.dues, rounds, w.SUMWT, t.particles.SUMMASS, w.lowest, w.highest, w.CCBDCONC, t.solute.CONC);
}

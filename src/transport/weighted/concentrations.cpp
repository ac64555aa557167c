// Concentrations of cells and particles at the end of a move.

#include "transport/weighted/mover.h"
#include "transport/weighted/weightedmove.h"

namespace {

// Every cell of the block of 27 around this one, itself left out. Inactive cells don't count.
template <class Visit>
void forNeighbourhood(int n, const Subgrid& subgrid, const Water& water, Visit visit) {
  const auto from = [&](Axis axis) { return subgrid.has(n, lowSide(axis)) ? -1 : 0; };
  const auto to = [&](Axis axis) { return subgrid.has(n, highSide(axis)) ? 1 : 0; };
  for (int k = from(LAYER); k <= to(LAYER); ++k)
    for (int i = from(ROW); i <= to(ROW); ++i)
      for (int j = from(COLUMN); j <= to(COLUMN); ++j) {
        const int m = n + k * subgrid.plane() + i * subgrid.NSCOL + j;
        if (m != n && water.IBOUND[m] != 0) visit(m);
      }
}

// What the particles of a cell get when it changes: each has factor · C + term.
struct Adjustment {
  double factor = 1, term = 0;
  double operator()(double C) const { return factor * C + term; }
};

// All particles together change by `change`. Where that is possible none of them leaves the range of concentrations
// around: particles at its end stay there, the others move toward it.
Adjustment adjustmentFor(double change, double CONC, double CMIN, double CMAX) {
  if (change > 0) {
    const double e = CONC + change - CMAX;
    if (e == 0) return {0, CMAX};
    const double G = e < 0 ? -(CONC * change + change * change) / e : 0;
    if (G <= 0) return {1, change};
    const double part = (CONC + change) / (CONC + change + G);  // to the last digits, however large G is
    return {part, (change + G) * part};
  }
  if (CONC <= 0) return {1, change};
  if (const double F = change / (CONC - CMIN); CONC > CMIN && F >= -1) return {1 + F, -CMIN * F};
  if (const double F = change / CONC; F >= -1) return {1 + F, 0};
  return {1, change};
}

}  // namespace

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
  std::vector<Adjustment> adjustments(static_cast<std::size_t>(subgrid.nodes()));
  bool changes = false;
  const bool grows = t.dk && t.dk->grows();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double mass = s.DCONC[n] * w.CELVOL[n] + w.waiting[n];
    w.waiting[n] = w.SUMWT[n] > 0 ? 0 : mass;
    if (mass == 0 || w.SUMWT[n] <= 0) continue;
    changes = true;
    double CMIN = std::min(s.CONC[n], s.CAVG[n]), CMAX = std::max(s.CONC[n], s.CAVG[n]);
    bool first = true;
    forNeighbourhood(n, subgrid, t.water, [&](int m) {
      if (first) CMIN = CMAX = s.CONC[m];
      first = false;
      CMIN = std::min<double>({CMIN, s.CONC[m], s.CAVG[m]});
      CMAX = std::max<double>({CMAX, s.CONC[m], s.CAVG[m]});
    });
    const double end = s.CONC[n] + mass / w.SUMWT[n];
    if (end >= CMAX && !grows) CMAX = std::max<double>(w.highest[n], end);  // cross terms have brought more than there is around
    adjustments[n] = adjustmentFor(mass / w.SUMWT[n], s.CONC[n], CMIN, CMAX);
    t.particles.SUMMASS[n] += mass;
    w.lowest[n] = adjustments[n](w.lowest[n]), w.highest[n] = adjustments[n](w.highest[n]);
  }

  if (changes)
    for (Particle& particle : t.particles.table)
      if (!particle.vacant()) particle.PCONC = adjustments[particle.cell](particle.PCONC);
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
    const Real least = std::min(t.solute.CONC[n], static_cast<Real>(t.solute.least));
    if (w.lowest[n] < least && !w.isHeld(n)) w.lowest[n] = least;  // cross terms take a bit too much from some particles
    const double unknown = w.SUMWT[n] - w.dues[n] - w.accounts.lateOut(n);
    if (!w.accounts.passOn(n, unknown)) w.WTDEFIC[n] -= unknown, w.dues[n] += unknown;  // sinks take it
  }
  const int rounds = t.moves.last() ? 10 : 1;  // results are read at the end of flow time steps, above all
  w.overlap.mix(w.accounts, w.dues, rounds, w.SUMWT, t.particles.SUMMASS, w.lowest, w.highest, w.CCBDCONC, t.solute.CONC);
}

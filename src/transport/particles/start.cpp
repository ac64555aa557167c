#include "transport/particles/start.h"

#include <algorithm>

#include "transport/flowstep/newwater.h"
#include "transport/particles/shares.h"
#include "transport/state/schedule.h"

namespace {

void placeInCell(int cell, double volume, Real CONC, const TransportOptions& options, Particles& particles,
                 Units& units) {
  const int n = particles.startsWith(cell);
  particles.NPCELL[cell] = n;
  particles.S[cell] = volume > 0 ? 1 / volume : 0;
  particles.SUMWT[cell] = volume, particles.SUMMASS[cell] = volume * CONC;
  if (particles.NP() + n > options.NPMAX) {
    units.write(units.IOUTQSL, "(/,' TOTAL NUMBER OF PARTICLES GENERATED =',I10)"_f, options.NPMAX + 1);
    units.writeFree(units.IOUTQSL, " ** ERROR ** -- NPMAX EXCEEDED, STOPPING");
    units.writeFree(units.IOUTQSL, "       INCREASE NPMAX AND RERUN");
    USTOP();
  }
  for (int i = 0; i < n; ++i)
    particles.table.push_back({cell, i, CONC, particles.startingPlace(cell, i), volume / n});
}

void noteWhatIsThere(const Subgrid& subgrid, const Water& water, const Solute& solute, SoluteBudget& budget) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double mass = solute.CONC[n] * water.poreVolume(n, subgrid);
    budget.dissolved.initial += mass;
    if (solute.RFFLAG) budget.sorbed.initial += (solute.RF[n] - 1) * mass;
  }
}

// The layer coordinate that files show: within the water of a cell, when the user wants it so.
double shownLayer(const Particle& particle, double PNEWL, const Transport& transport) {
  if (particle.vacant() || transport.options.IPRTFM <= 0) return PNEWL;
  const double SATFRAC = transport.water.SATFRAC[particle.cell];
  return SATFRAC > 0.001 ? PNEWL + (1 - particle.at[LAYER]) * (1 - SATFRAC) : PNEWL;
}

}  // namespace

void SMOC5GEN(const Subgrid& subgrid, const TransportOptions& options, const Water& water, Solute& solute,
              Particles& particles, Units& units) {
  particles.table.clear();
  std::ranges::fill(particles.changes, Particles::Change{});
  particles.IVACANT.clear();
  if (!particles.densities) {
    // Room for those to come, too: memory that nobody writes to takes none.
    const std::size_t most = 2 * static_cast<std::size_t>(subgrid.nodes()) * (particles.pattern.size() - 1);
    particles.table.reserve(std::min(most, static_cast<std::size_t>(options.NPMAX)));
  }
  int NACTIV = 0, dry = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] != 0) {
      placeInCell(n, water.poreVolume(n, subgrid) * solute.RF[n], solute.CONC[n], options, particles, units);
      ++NACTIV;
      continue;
    }
    particles.NPCELL[n] = 0;
    if (options.PTWTFLAG() || solute.CONC[n] == options.CONCINACT) continue;
    solute.CONC[n] = options.CONCINACT;
    ++dry;
  }
  if (dry > 0) units.write(units.IOUTQSL, "(' *** WARNING *** ',I8,' TRANSPORT CELLS ARE DRY')"_f, dry);
  particles.NZCRIT = static_cast<int>(NACTIV * double{options.FZERO});
  units.write(units.IOUTQSL, "(/,' TOTAL NUMBER OF PARTICLES GENERATED =',I10,/,"
                             "' TOTAL NUMBER OF ACTIVE NODES (NACTIV) =',I10,/,"
                             "' MAX. NUMBER OF CELLS THAT CAN BE VOID OF PARTICLES (NZCRIT) = ',I6,/,"
                             "5X,'(IF NZCRIT EXCEEDED, PARTICLES ARE REGENERATED)')"_f,
              particles.NP(), NACTIV, particles.NZCRIT);
}

void QSL1PTSTART(const Time& time, Transport& transport, Units& units) {
  const TransportOptions& options = transport.options;
  if (!options.particles()) {
    units.write(units.IOUTQSL, "(/,' PARTICLES NOT USED WITH ELLAM ',/,' METHOD; NO PARTICLE OUTPUT.',/)"_f);
    return;
  }
  if (time.KPER != options.IPERQSL) return;
  noteWhatIsThere(transport.subgrid, transport.water, transport.solute, transport.budget);
  const Cells<Real> CONC = transport.solute.CONC;
  SMOC5GEN(transport.subgrid, options, transport.water, transport.solute, transport.particles, units);
  transport.solute.CONC = CONC;  // the water of cells that have just fallen dry has theirs: see emptyDriedCells
  writeParticles(time, transport, units);
}

// In a transient time step rock comes into the water, or leaves it, with all that clings to it. All particles that stand for the water do
// their part, as with sinks.
static void shiftRock(Transport& t, Cells<Particles::Account>& taken) {
  if (!t.solute.RFFLAG) return;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0 || t.particles.S[n] == 0) continue;
    const double RF = t.solute.RF[n], before = 1 / t.particles.S[n], C = t.solute.CONC[n];
    const double rock = (t.water.poreVolume(n, t.subgrid) * RF - before) * (1 - 1 / RF), all = before + rock;
    if (rock < 0) t.budget.leaveOnRock(n, -rock, -rock * C);
    const double finds = rock > 0 ? t.budget.takeFromRock(n, rock, C) - rock * C : 0;
    taken[n] = {-rock / before, -rock / before};
    t.particles.owed[n] = all / before * t.particles.owed[n] + finds;
    t.solute.CONC[n] += finds / all;
  }
}

void startWettedCells(Transport& t) {
  std::vector<int> cells;
  for (int n = 0; n < static_cast<int>(t.particles.exchange.size()); ++n)
    if (t.water.IBOUND[n] != 0 && t.particles.S[n] == 0 && t.solute.CONC[n] == t.options.CONCINACT) cells.push_back(n);
  startWettedCells(cells, t.subgrid, t.water, t.sources, t.solute);
  for (int n : cells) {
    const double RF = t.solute.RF[n], V = t.water.poreVolume(n, t.subgrid), C = t.solute.CONC[n];
    if (RF > 1) t.solute.CONC[n] = t.solute.CONCOLD[n] = (V * C + t.budget.takeFromRock(n, (RF - 1) * V, C)) / (RF * V);
  }
}

void emptyDriedCells(const Time& time, Transport& t) {
  const bool first = t.particles.exchange.empty();
  std::vector<int> emptied;
  Cells<Particles::Account> taken = t.subgrid.cells<Particles::Account>();
  takeFallenWater(t, time, [&](int n, double volume, int) {
    const double mass = volume * t.solute.CONC[n];
    if (first) t.budget.find(mass, 1);  // it had no particles yet
    emptied.push_back(n);
    taken[n] = {1, 1}, t.particles.owed[n] = 0;
    if (t.particles.S[n] == 0) return mass;
    const double room = (1 - 1 / t.solute.RF[n]) / t.particles.S[n];
    t.budget.leaveOnRock(n, room, room * t.solute.CONC[n]);
    return mass;
  });
  if (!time.steady()) shiftRock(t, taken);
  takeShares(t.subgrid, taken, t.particles);
  for (const SourceTerm& s : t.sources.terms) {  // what is left to particles of an emptied cell is water of others
    if (s.term != SoluteTerm::DriedCells || first) continue;
    Particles::Account& inside = t.particles.exchange[s.cell].inside;
    inside.WT += t.particles.SUMWT[s.from], inside.MASS += t.particles.SUMMASS[s.from];
  }
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (t.water.IBOUND[n] == 0) t.particles.S[n] = 0;
  for (int n = 0; n < t.subgrid.nodes() && first; ++n)
    if (t.water.IBOUND[n] == 0) t.solute.CONC[n] = t.options.CONCINACT;
  t.particles.vacateCells(emptied);
  for (int n : emptied) t.solute.CONC[n] = t.options.CONCINACT;
}

void writeParticles(const Time& time, const Transport& transport, Units& units) {
  const Moves& moves = transport.moves;
  const int NPNTPL = transport.options.NPNTPL;
  if (!transport.options.particles()) return;
  if (moves.IMOV > 0 && (NPNTPL < -2 || !due(NPNTPL, moves, time))) return;
  const int PRTA = transport.files.unit("PRTA"), PRTB = transport.files.unit("PRTB");
  if (PRTA <= 0 && PRTB <= 0) return;

  std::vector<Real> values;
  values.reserve(4 * transport.particles.table.size());
  for (const Particle& particle : transport.particles.table) {
    const Coordinates c = coordinates(particle, transport.subgrid);
    const double C = particle.vacant() ? 0 : transport.particles.concentration(particle);
    for (double value : {c.PNEWC, c.PNEWR, shownLayer(particle, c.PNEWL, transport), C})
      values.push_back(static_cast<Real>(value));
  }
  const int NP = transport.particles.NP();
  if (PRTA > 0) {
    units.write(PRTA, "(4I10,1P,2E12.4)"_f, time.KPER, time.KSTP, moves.IMOV, NP, moves.TIMV, moves.SUMTCH);
    if (NP > 0) units.write(PRTA, "(1P,4E12.4)"_f, std::span<const Real>(values));
  }
  if (PRTB > 0) {
    units.writeBinary(PRTB, moves.IMOV, NP, static_cast<Real>(moves.TIMV), static_cast<Real>(moves.SUMTCH));
    units.writeBinary(PRTB, std::span<const Real>(values));
  }
}

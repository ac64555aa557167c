#include "transport/particles/mover.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "transport/dispersion/limits.h"
#include "transport/particles/exchange.h"
#include "transport/particles/shares.h"
#include "transport/particles/start.h"
#include "transport/particles/track.h"
#include "transport/reactions/age.h"

namespace {

// Finds Particles::whole. Bilinear interpolation has nothing like it.
void findWholeMoves(const TransportOptions& options, const Water& water, const Moves& moves, Particles& particles) {
  if (options.INTRPL == 2) return;
  particles.whole.resize(static_cast<std::size_t>(particles.S.size()));
  for (int n = 0; n < particles.S.size(); ++n) {
    Particles::WholeMove& m = particles.whole[n] = {};
    if (water.IBOUND[n] == 0) continue;
    double farthest = 0;
    for (Axis axis : AXES) {
      const Through& q = water.flows[n][axis];
      const double T = particles.S[n] * moves.TIMV, A = (q.high - q.low) * T;
      m.stretch[axis] = std::exp(A);
      m.shift[axis] = q.low * T * (A == 0 ? 1 : std::expm1(A) / A);
      farthest = std::max({farthest, std::abs(q.low) * T, std::abs(q.high) * T});
    }
    m.margin = 2e-4 * (1 + farthest);  // twice the way that counts as crossed
  }
}

// One move of all particles.
//
// A particle stands for the water of its cell that was its share when it began: where it comes into a thinner or a less
// porous cell, it counts the more. Where water enters or leaves, so do particles: a source makes one each time that it has
// brought as much, and a sink takes some of those in its cell. The others then stand for all the water that is left.
class Advection {
 public:
  Advection(Transport& t, Units& units)
      : files(t.files), subgrid(t.subgrid), options(t.options), water(t.water), sources(t.sources), moves(t.moves), solute(t.solute),
        particles(t.particles), units(units), tracker(subgrid, options, water, moves, particles) {}

  void carryAll() {
    if (tryCarryAll("(/,5X,' ***   NOTE   ***',10X,'# Particles = NPMAX -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                    "'REGENERATING PARTICLES',/)"_f))
      return;
    SMOC5GEN(subgrid, options, water, solute, particles, units);
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (water.IBOUND[n] != 0) particles.changes[n].weighs = waterAfter(moves.IMOV - 1, n) * particles.S[n];
    particles.NPCELL.fill(0);
    for (Particles::Exchange& e : particles.exchange) e.inside = e.entered = {};
    particles.owed.fill(0);
    if (!tryCarryAll("(/,5X,' *** ERROR ***',10X,'NPMAX EXCEEDED -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                     "'MUST INCREASE NPMAX')"_f))
      USTOP();
  }

  // Returns how many cells with variable head have no particles.
  int averageCells() {
    Cells<double> lacks = subgrid.cells<double>();
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      if (particles.exchanges[n]) lacks[n] = exchangeWater(n, particles.exchange[n]);
      lacks[n] += waterNow(n) - particles.SUMWT[n];
    }
    stand = shareWater(subgrid, lacks, particles);
    taken = subgrid.cells<Particles::Account>();
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      Particles::Account all{stand.WT[n], stand.MASS[n] + particles.owed[n]};
      if (particles.exchanges[n]) all.WT += particles.exchange[n].entered.WT, all.MASS += particles.exchange[n].entered.MASS;
      if (all.WT > 0) solute.CONC[n] = solute.possible.nearest(all.MASS / all.WT);
      if (particles.exchanges[n]) takeWater(n, all.WT, particles.exchange[n]);
      if (particles.NPCELL[n] == 0 && water.IBOUND[n] > 0) empty.push_back(n);
      solute.CAVG[n] = (double{solute.CONC[n]} + solute.CONCOLD[n]) / 2;
    }
    return static_cast<int>(empty.size());
  }

  // The water of a cell after a move: that at the end of the flow time step without what storage still gains until then.
  double waterAfter(int move, int n) const {
    const double atEnd = 1 / particles.S[n], nearlyDry = 1e-3 * atEnd;
    return std::max(atEnd - particles.gains[n] * (moves.NMOV - move), nearlyDry);
  }
  double waterNow(int n) const { return waterAfter(moves.IMOV, n); }

  // Particles take the water that has come, or has lost its own. Returns how much more water than at the end of the move they should
  // have until sinks take theirs.
  double exchangeWater(int n, Particles::Exchange& e) {
    if (particles.SUMWT[n] + e.inside.WT > 0) {
      const Particles::Account a = std::exchange(e.inside, {});
      particles.SUMWT[n] > 0 ? particles.give(n, a.WT, a.MASS, solute.possible) : fill(n, a.WT, a.MASS / a.WT);
    }
    return e.leaves - e.entered.WT;
  }

  // Sinks take their water from `all` that particles stand for. What evaporates leaves its solute to the rest.
  void takeWater(int n, double all, Particles::Exchange& e) {
    if (e.leaves > 0) {
      const double carried = (1 - e.evaporates) * e.leaves, left = std::max(all - e.leaves, waterNow(n) / 2);
      const double ofWater = left / (left + e.leaves), ofSolute = left / (left + carried);
      taken[n] = {1 - ofWater, 1 - ofSolute};
      stand.WT[n] *= ofWater, particles.owed[n] *= ofSolute;
      e.entered.WT *= ofWater, e.entered.MASS *= ofSolute;
      solute.CONC[n] *= ofSolute / ofWater;
      solute.possible.add(solute.CONC[n]);
    }
    e.takes = solute.CONC[n];
  }

  // Particles lose what sinks have taken. With `fills` the water of empty cells has particles of its own from now on.
  void takeAll(bool fills) {
    if (!fills) empty.clear();
    for (int n : empty) taken[n] = {1, 1}, particles.owed[n] = 0;
    takeShares(subgrid, taken, particles);
    for (int n : empty) fill(n, stand.WT[n] > 0 ? stand.WT[n] : waterNow(n), solute.CONC[n]);
  }

 private:
  // False when the table is full; `fullText` then tells so.
  bool tryCarryAll(const Format& fullText) {
    particles.SUMMASS.fill(0);
    findPossible(subgrid, water, sources, solute);
    particles.SUMWT.fill(0);
    particles.unlisted = 0;
    const int NP = particles.NP();
    Range carried = solute.possible;  // a copy is faster, and this loop takes half of the time
    for (int ip = 0; ip < NP; ++ip)
      if (!particles.table[ip].vacant()) carry(ip, carried);
    solute.possible = carried;
    std::ranges::fill(particles.changes, Particles::Change{});
    for (int n = 0; n < subgrid.nodes() && particles.decays; ++n) {
      if (water.IBOUND[n] == 0) continue;
      particles.decaying[n] = particles.SUMMASS[n] / particles.REMAINS[n] + particles.owed[n];
      particles.owed[n] *= particles.REMAINS[n];
    }
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (particles.exchanges[n] && particles.exchange[n].comes > 0) {
        Particles::Exchange& e = particles.exchange[n];
        e.replaces = leavesForSources(n);
        e.inside.add(e.begins, e.replaces);
        e.entered.add(e.boundary.WT, agedOnEntry(options, moves));
        e.entered.MASS += std::sqrt(particles.REMAINS[n]) * e.boundary.MASS;
      }
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (!particles.exchanges[n] || bring(n)) continue;
      units.write(units.IOUTQSL, fullText, moves.IMOV, particles.NP());
      return false;
    }
    fillVacancies(NP);
    return true;
  }

  void carry(int ip, Range& carried) {
    Particle& particle = particles.table[ip];
    const Particles::Change& change = particles.changes[particle.cell];
    particle.PCONC = static_cast<Real>(change.C(particle.PCONC));
    particle.PTWT *= change.weighs;
    bool stays = tracker.stays(particle.cell, particle.at);
    if (!stays && water.IBOUND[particle.cell] == 0) return;  // it waits until there is water again
    if (particles.decays) particle.PCONC *= std::sqrt(particles.REMAINS[particle.cell]);
    if (!stays) stays = travel(ip, particle, moves.TIMV);
    const int n = particle.cell;
    if (particles.decays) particle.PCONC *= std::sqrt(particles.REMAINS[n]);
    carried.add(particle.PCONC);
    count(n, particle);
    if (stays && !particles.losesParticles[n]) return;
    Particles::Exchange& e = particles.exchange[n];
    if (stays && (e.taken += e.goes) < 1) return;
    if (stays) e.taken -= 1;
    discount(particle);
    particles.vacate(ip);
  }

  // It has gone with the water of a sink, which has its weight.
  void discount(const Particle& particle) {
    const int n = particle.cell;
    if (--particles.NPCELL[n] == 0) particles.SUMWT[n] = particles.SUMMASS[n] = 0;  // without the rounding
    else particles.SUMWT[n] -= particle.PTWT, particles.SUMMASS[n] -= particle.PTWT * particle.PCONC;
    particles.exchange[n].inside.add(particle.PTWT, particle.PCONC);
  }

  // For the time `left`. False when it doesn't end in a cell with water: it has left the one where it is now, or the subgrid.
  bool travel(int ip, Particle& particle, double left) {
    for (int crossed = 0; crossed < 1'000'000; ++crossed) {
      const auto side = tracker.advance(particle.cell, particle.at, left);
      if (!side) return true;
      if (!subgrid.has(particle.cell, *side)) return false;
      if (water.IBOUND[particle.cell + subgrid.step(*side)] == 0) {
        if (!files.has("BFLX"))
          units.writeFree(units.IOUTQSL, "***WARNING*** PARTICLE ENTERED INACTIVE CELL; WILL BE REMOVED");
        return false;
      }
      particle.cell += subgrid.step(*side);
      if (left <= 0) return true;
    }
    const Place p = subgrid.place(particle.cell);
    units.write(units.IOUTQSL, "(/,' *** ERROR *** PARTICLE',I8,' DOES NOT COME TO THE END OF ITS MOVE: LAYER',I4,"
                               "' ROW',I5,' COLUMN',I5)"_f, ip + 1, p.layer, p.row, p.column);
    USTOP();
  }

  void count(int cell, const Particle& particle) {
    particles.SUMMASS[cell] += particle.PTWT * particle.PCONC;
    particles.SUMWT[cell] += particle.PTWT;
    ++particles.NPCELL[cell];
  }

  // Brings the new particles of a cell. False when the table is full.
  bool bring(int n) {
    Particles::Exchange& e = particles.exchange[n];
    const double before = std::floor(e.born), born = std::floor(e.born += e.comes) - before;
    if (born == 0) return true;
    // They take what has entered, and the rest of their water from the others.
    const double take = born * particles.weighs(n), part = std::min(take / e.entered.WT, 1.0);
    Particles::Account all{part * e.entered.WT, part * e.entered.MASS};
    e.entered.WT -= all.WT, e.entered.MASS -= all.MASS;
    const double rest = take - all.WT;
    all.add(rest, e.replaces), e.inside.add(-rest, e.replaces);
    const NewWater w = newWater(n, subgrid, water, sources);
    for (double number = before + 1; number <= e.born; ++number) {
      if (!append(n, placeOf(number, n, w, water), all.MASS / all.WT)) return false;
      Particle& particle = particles.table.back();
      const double left = (e.born - number) / e.comes;  // part of the move
      const bool stays = travel(particles.NP() - 1, particle, left * moves.TIMV);
      count(particle.cell, particle);
      if (stays) continue;
      discount(particle);
      particles.table.pop_back();
    }
    return true;
  }

  // The concentration of what leaves a cell for the water of sources: that of the cell, and once more comes than it holds, also theirs. New
  // particles begin with it, for they may leave in the same move. What they lack stays here (changeBySources), and there is room for it.
  double leavesForSources(int n) const {
    const Particles::Exchange& e = particles.exchange[n];
    const double before = particles.REMAINS[n] * solute.CONC[n], comes = e.begins + e.boundary.WT + e.replaced;
    const double goesOn = comes - 1 / particles.S[n], there = particles.SUMWT[n];
    if (goesOn <= 0) return before;
    const double brings = std::sqrt(particles.REMAINS[n]) * ((sources.SRCMASS[n] + e.mixedIn) * moves.TIMV + e.boundary.MASS);
    return (there * before + goesOn * brings / comes) / (there + goesOn);
  }

  void fill(int n, double volume, double C) {
    particles.SUMWT[n] = volume, particles.SUMMASS[n] = volume * C;
    particles.NPCELL[n] = particles.startsWith(n);
    for (int i = 0; i < particles.startsWith(n); ++i) {
      if (!append(n, particles.startingPlace(n, i), C)) return;
      particles.table.back().PTWT = volume / particles.startsWith(n);
    }
  }

  bool append(int cell, const std::array<double, 3>& at, double PCONC) {
    if (particles.NP() == options.NPMAX) return false;
    particles.table.push_back({cell, Particle::AWAY, static_cast<Real>(PCONC), at, particles.weighs(cell)});
    return true;
  }

  void fillVacancies(int NP) {
    for (int& place : particles.IVACANT) {
      if (particles.NP() == NP) return;
      if (place < 0) continue;
      particles.table[place] = particles.table.back();
      particles.table.pop_back();
      place = -1;
    }
  }

  const QslFiles& files;
  const Subgrid& subgrid;
  const TransportOptions& options;
  const Water& water;
  const Sources& sources;
  const Moves& moves;
  Solute& solute;
  Particles& particles;
  Units& units;
  const Tracker tracker;
  WaterAndSolute stand;  // what particles stand for in each cell
  Cells<Particles::Account> taken;  // the parts of it that sinks take
  std::vector<int> empty;  // cells without particles
};

void tellRegeneration(const Subgrid& subgrid, const Particles& particles, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,5X,'*** FZERO EXCEEDED  ---  REGENERATING PARTICLES ***',/)"_f);
  units.write(IOUT, "(/,2X,'NUMBER OF PARTICLES PER CELL',/)"_f);
  for (int k = 1; k <= subgrid.NSLAY; ++k) {
    units.write(IOUT, "(/,' FOR SUBGRID LAYER (KS) =',I6,/)"_f, k);
    const std::span<const int> layer = particles.NPCELL.layer(k);
    for (int i = 0; i < subgrid.NSROW; ++i)
      units.write(IOUT, "(5X,30I4)"_f, layer.subspan(i * subgrid.NSCOL, subgrid.NSCOL));
  }
}

// The water of sources takes the place of other water in its cell. New particles began with the concentration of what left for them
// (Exchange::replaces), and get that of their source now. Calls change(cell, solute that comes beyond theirs, water that sinks take
// instead). Where water across the boundary of the subgrid drives the particles, they have brought its solute.
template <class Change>
void changeBySources(const TransportOptions& options, const Sources& sources, const Moves& moves, const Solute& solute,
                     const Particles& particles, SoluteBudget& budget, Change change) {
  for (int n = 0; n < particles.S.size(); ++n) {
    if (!particles.exchanges[n]) continue;
    const Particles::Exchange& e = particles.exchange[n];
    const double A = std::sqrt(particles.REMAINS[n]);  // new solute decays for half of the move, on average
    const double brings = (sources.SRCMASS[n] + e.mixedIn) * moves.TIMV;
    budget.SRCTERMDECAY += (A - 1) * (brings + e.boundary.MASS);
    budget.SRCTERMAGE += agedOnEntry(options, moves) * e.boundary.WT;
    if (brings != 0 || e.begins + e.replaced != 0) change(n, A * brings - e.begins * (options.AGER ? double{solute.CAVG[n]} : e.replaces), e.replaced);
  }
}

}  // namespace

void prepareCells(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Dk* dk, const Solute& solute, Particles& particles) {
  const bool varies = options.DECAY == 0 && dk != nullptr && dk->decays();
  const double everywhere = std::exp(-options.DECAY * moves.TIMV), area = subgrid.cdel() * subgrid.rdel();
  particles.decays = false;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    particles.S[n] = 1 / (area * water.THCK[n] * water.POROS[n] * solute.RF[n]);
    particles.REMAINS[n] = varies ? std::exp(-dk->rate(n, solute.RF[n]) * moves.TIMV) : everywhere;
    particles.decays |= particles.REMAINS[n] != 1;
  }
  findWholeMoves(options, water, moves, particles);
}

void MOVE(Transport& t, Units& units) {
  Particles& particles = t.particles;
  if (t.moves.IMOV == 1) {
    prepareCells(t.subgrid, t.options, t.water, t.moves, t.dk ? &*t.dk : nullptr, t.solute, particles);
    findExchange(t.subgrid, t.options, t.water, t.sources, t.moves, particles);
  }
  Advection advection(t, units);
  advection.carryAll();
  units.write(units.IOUTQSL, "(2X,'NP',7X,'=',I9,' AT START OF MOVE',10X,'IMOV     =',I13)"_f, particles.NP(), t.moves.IMOV);

  const int empty = advection.averageCells();
  if (empty > 0) units.write(units.IOUTQSL, "(/,5X,'NUMBER OF CELLS WITH ZERO PARTICLES  =',I6)"_f, empty);
  if (empty > particles.NZCRIT) tellRegeneration(t.subgrid, particles, units);
  advection.takeAll(empty > particles.NZCRIT);
}

void SMOC5SRC(const TransportOptions& options, const Sources& sources, const Moves& moves, Particles& particles, Solute& solute,
              SoluteBudget& budget) {
  const double aged = agedOnEntry(options, moves);  // with the implicit method new concentrations see to that
  changeBySources(options, sources, moves, solute, particles, budget, [&](int n, double comes, double replaced) {
    const Particles::Exchange& e = particles.exchange[n];
    const double all = e.begins + replaced;
    budget.SRCTERMAGE += aged * all;
    Range possible = solute.possible;
    possible.add((sources.SRCMASS[n] + e.mixedIn) * moves.TIMV / all);  // some of the new water may have evaporated
    const double after = solute.CONC[n] + (comes + aged * all - solute.CAVG[n] * replaced) * particles.S[n];
    solute.DCONC[n] += possible.nearest(after) - solute.CONC[n];
    particles.owed[n] += (after - possible.nearest(after)) / particles.S[n];
  });
}

void SMOCIMPSRC(const Subgrid& subgrid, const TransportOptions& options, const Sources& sources, const Moves& moves,
                const Particles& particles, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget) {
  implicit.IMPEXPL.fill(0);
  changeBySources(options, sources, moves, solute, particles, budget, [&](int n, double comes, double replaced) {
    const double aged = agedOnEntry(options, moves) * particles.exchange[n].begins;  // the equations see to the rest
    budget.SRCTERMAGE += aged;
    implicit.IMPEXPL[n] = (comes + aged - replaced * solute.CAVG[n]) / subgrid.areaOf(n);
    if (implicit.isNew) implicit.IMPDIAG[n] += options.FDTMTH * replaced / subgrid.areaOf(n);
  });
}

double takenBySinks(int n, const TransportOptions& options, const Solute& solute, const Particles& particles) {
  const Particles::Exchange& e = particles.exchange[n];
  const double replaced = solute.CAVG[n] + (options.method == Method::MOCIMP ? options.FDTMTH * solute.DCONC[n] : 0);
  return e.carried * e.takes + (1 - e.carried) * replaced;
}

void SMOC5CONC(const TransportOptions& options, const Water& water, const Sources& sources, const Moves& moves, Solute& solute,
               Particles& particles) {
  for (int n = 0; n < solute.CONC.size(); ++n)
    if (water.IBOUND[n] != 0) solute.possible.add(solute.CONC[n] += solute.DCONC[n]);  // reactions add to it
  for (int n = 0; n < solute.CONC.size(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    // Particles change as the water of their cell does, though they may stand for less, or for up to twice as much. The difference is owed.
    const double alike = std::min(particles.SUMWT[n], 2 / particles.S[n]) * solute.DCONC[n];
    double& owed = particles.owed[n];
    if (!options.AGER) owed += solute.DCONC[n] / particles.S[n] - alike;
    constexpr double paid = 0.3;  // in a move: all at once would be as uneven as the particles, but those of a mixed cell are alike
    const double pays = particles.mixes(n) ? owed : paid * owed;
    owed -= pays;
    particles.give(n, 0, alike + pays, solute.possible);
  }
  for (const SourceTerm& s : sources.terms)  // boreholes take what was there before, and particles have lost what the cell has now
    if (s.leaves == Leaves::AsBefore && s.flow < 0)
      particles.owed[s.cell] += s.flow * moves.TIMV * (solute.CONCOLD[s.cell] - takenBySinks(s.cell, options, solute, particles));
}

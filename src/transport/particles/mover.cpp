#include "transport/particles/mover.h"

#include <algorithm>
#include <cmath>

#include "transport/dispersion/limits.h"
#include "transport/particles/exchange.h"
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

namespace {

// One move of all particles.
//
// A particle stands for the water of its cell that was its share when it began: where it comes into a thinner or a less
// porous cell, it counts the more. Where water enters or leaves, so do particles: a source makes one each time that it has
// brought as much, and a sink takes some of those in its cell. The others then stand for all the water that is left.
class Advection {
 public:
  Advection(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, const Water& water,
            const Sources& sources, const Moves& moves, Solute& solute, Particles& particles, Units& units)
      : files(files), subgrid(subgrid), options(options), water(water), sources(sources), moves(moves), solute(solute),
        particles(particles), units(units), tracker(subgrid, options, water, moves, particles) {}

  void carryAll() {
    if (tryCarryAll("(/,5X,' ***   NOTE   ***',10X,'# Particles = NPMAX -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                    "'REGENERATING PARTICLES',/)"_f))
      return;
    SMOC5GEN(subgrid, options, water, solute, particles, units);
    particles.NPCELL.fill(0);
    for (Particles::Exchange& e : particles.exchange) e.goneWT = e.goneMASS = e.owesWT = e.owesMASS = 0;
    if (!tryCarryAll("(/,5X,' *** ERROR ***',10X,'NPMAX EXCEEDED -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                     "'MUST INCREASE NPMAX')"_f))
      USTOP();
  }

  // Returns how many cells with variable head have no particles.
  int averageCells() {
    int empty = 0;
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (water.IBOUND[n] != 0 && particles.exchange[n].levels > 0) level(n, particles.exchange[n]);
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      if (particles.SUMWT[n] > 0) solute.CONC[n] = particles.SUMMASS[n] / particles.SUMWT[n];
      if (particles.SUMWT[n] > 0 && particles.exchanges[n]) takeWater(n, particles.exchange[n]);
      if (particles.NPCELL[n] == 0 && water.IBOUND[n] > 0) ++empty;
      solute.CAVG[n] = (double{solute.CONC[n]} + solute.CONCOLD[n]) / 2;
    }
    return empty;
  }

  // The water of a cell at the end of this move: that at the end of the flow time step without what storage still gains until then.
  double waterNow(int n) const {
    const double atEnd = 1 / particles.S[n], nearlyDry = 1e-3 * atEnd;
    return std::max(atEnd - particles.exchange[n].gains * (moves.NMOV - moves.IMOV), nearlyDry);
  }

  // Takes water that the particles of a cell lack from those of the cells where its water comes from, and gives back what they have too
  // much. Its solute goes along; but plants leave theirs behind, and that stays.
  void level(int n, const Particles::Exchange& e) {
    const double lacks = e.levels * (waterNow(n) + e.leaves - particles.SUMWT[n]);
    const auto mean = [&](int cell) { return particles.SUMMASS[cell] / particles.SUMWT[cell]; };
    double comes = 0;
    for (Side side : SIDES) comes += std::max(water.inflow(n, side), 0.0);
    for (Side side : SIDES) {
      const double Q = water.inflow(n, side);
      const int from = n + subgrid.step(side);
      if (Q <= 0 || !subgrid.has(n, side) || particles.NPCELL[from] == 0) continue;
      const double spare = std::max(particles.SUMWT[from] - waterNow(from) / 2, 0.0);  // half of its water stays
      const double WT = std::min(lacks * Q / comes, spare);
      double C = mean(from);
      if (WT < 0 && (e.evaporates == 0 || std::abs(mean(n)) < std::abs(C))) C = mean(n);
      addWater(n, WT, C), addWater(from, -WT, C);
    }
  }

  void addWater(int n, double WT, double C) {  // to what the particles of a cell stand for
    particles.exchanges[n] = true;
    particles.SUMWT[n] += WT, particles.SUMMASS[n] += WT * C;
    particles.exchange[n].goneWT += WT, particles.exchange[n].goneMASS += WT * C;  // they have it only from takeWater on
  }

  // A sink takes nearly as much in each move, though particles come in bursts. If it took the more the more of them there are, the
  // water of those that come evenly would count too much in the mean of all moves.
  //
  // What evaporates leaves its solute to the rest.
  void takeWater(int n, Particles::Exchange& e) {
    const double holds = waterNow(n), all = particles.SUMWT[n], follows = 0.1 * e.leaves / (holds + e.leaves);
    const double wants = e.leaves + follows * (all - holds - e.leaves);
    const double carried = std::clamp((1 - e.evaporates) * wants, 0.0, std::max(all - 0.25 * holds, 0.0)), left = all - carried;
    const double rest = left - std::min(e.evaporates * e.leaves, 0.75 * left);
    e.takes = solute.CONC[n];
    e.owe(carried - (1 - e.evaporates) * e.leaves, e.takes);
    solute.CONC[n] *= left / rest;
    solute.possible.add(solute.CONC[n]);

    const bool isEmpty = particles.NPCELL[n] == 0;
    if (isEmpty) fill(n, rest);
    if (!isEmpty) {
      const double stays = all - e.goneWT;
      e.weighs = rest / stays;
      e.mean = (particles.SUMMASS[n] - e.goneMASS) / stays;
      particles.SUMWT[n] = rest;
    }
    e.goneWT = e.goneMASS = 0;
  }

  // In a sink there are few particles, and where the water stands still. Once it gives water, its cell begins anew. No solute
  // moves by that: the water there is mixed.
  void renew(const std::vector<int>& turned) {
    if (turned.empty()) return;
    particles.vacateCells(turned);
    std::erase_if(particles.table, [](const Particle& p) { return p.vacant(); });  // room for the new ones
    particles.IVACANT.clear();
    for (int n : turned) fill(n, particles.SUMWT[n]);
  }

  void fillEmptyCells() {
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (water.IBOUND[n] > 0 && particles.NPCELL[n] == 0) fill(n, 1 / particles.S[n]);
  }

 private:
  // False when the table is full; `fullText` then tells so.
  bool tryCarryAll(const Format& fullText) {
    particles.SUMMASS.fill(0);
    particles.carriedOut = 0;
    findPossible(subgrid, water, sources, solute);
    particles.SUMWT.fill(0);
    particles.unlisted = 0;
    const int NP = particles.NP();
    Range carried = solute.possible;  // a copy is faster, and this loop takes half of the time
    for (int ip = 0; ip < NP; ++ip)
      if (!particles.table[ip].vacant()) carry(ip, carried);
    solute.possible = carried;
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (particles.exchanges[n]) particles.exchange[n].replaces = meanOfMove(n);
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
    bool stays = tracker.stays(particle.cell, particle.at);
    if (!stays) {
      if (water.IBOUND[particle.cell] == 0) return;  // it waits until there is water again
      stays = travel(ip, particle, moves.TIMV);
      if (particle.cell < 0) return particles.leave(ip);
    }
    const int n = particle.cell;
    if (particles.decays) particle.PCONC *= particles.REMAINS[n];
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
    Particles::Exchange& e = particles.exchange[particle.cell];
    --particles.NPCELL[particle.cell];
    e.goneWT += particle.PTWT;
    e.goneMASS += particle.PTWT * particle.PCONC;
  }

  // For the time `left`. False when it doesn't end in a cell with water: it has left the one where it is now, or the subgrid.
  bool travel(int ip, Particle& particle, double left) const {
    for (int crossed = 0; crossed < 1'000'000; ++crossed) {
      const auto side = tracker.advance(particle.cell, particle.at, left);
      if (!side) return true;
      if (!subgrid.has(particle.cell, *side)) {
        if (subgrid.opensTo(*side)) particle.cell = -1;
        return false;
      }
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
    double number = std::floor(e.born) + 1;
    e.born += e.comes;
    if (number > e.born) return true;
    const NewWater w = newWater(n, subgrid, water, sources);
    const Places places(n, w, water);
    const double decayed = std::sqrt(particles.REMAINS[n]);
    const double PCONC = e.boundary.alone ? decayed * e.boundary.mass / e.boundary.Q + agedOnEntry(options, moves) : e.replaces;
    for (; number <= e.born; ++number) {
      if (!append(n, places.at(number), PCONC)) return false;
      Particle& particle = particles.table.back();
      e.owe(-particle.PTWT, PCONC);
      const double part = (e.born - number) / e.comes;  // of the move is left for it
      const bool stays = travel(particles.NP() - 1, particle, part * moves.TIMV);
      if (particle.cell < 0) particles.carriedOut += particle.PTWT * particle.PCONC;
      else solute.possible.add(particle.PCONC), count(particle.cell, particle);
      if (stays) continue;
      if (particle.cell >= 0) discount(particle);
      particles.table.pop_back();
    }
    return true;
  }

  // The mean concentration of a source's cell in the course of a move, with which its water leaves. What the source puts in
  // place of that must have the same one (changeBySources), or solute is lost or made. The implicit method also counts a
  // part of the change in this move, which is much like that in the last one.
  double meanOfMove(int n) const {
    const double before = solute.CONC[n], there = particles.SUMWT[n];
    const double comes = particles.exchange[n].comes / (particles.S[n] * particles.startsWith(n));
    const double after = (particles.SUMMASS[n] + particles.REMAINS[n] * before * comes) / (there + comes);
    const double C = (before + after) / 2;
    return options.method == Method::MOCIMP ? solute.possible.nearest(C + options.FDTMTH * solute.DCONC[n]) : C;
  }

  void fill(int n, double volume) {
    if (volume <= 0) volume = 1 / particles.S[n];
    particles.exchange[n].weighs = 1, particles.exchange[n].mean = solute.CONC[n];
    particles.SUMWT[n] = volume;
    particles.NPCELL[n] = particles.startsWith(n);
    for (int i = 0; i < particles.startsWith(n); ++i) {
      if (!append(n, particles.startingPlace(n, i), solute.CONC[n])) return;
      particles.table.back().PTWT = volume / particles.startsWith(n);
    }
  }

  bool append(int cell, const std::array<double, 3>& at, double PCONC) {
    if (particles.NP() == options.NPMAX) return false;
    const double PTWT = 1 / (particles.S[cell] * particles.startsWith(cell));
    particles.table.push_back({cell, Particle::AWAY, static_cast<Real>(PCONC), at, PTWT});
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

// The water of sources takes the place of other water in its cell. Calls change(cell, solute that comes, flow that is replaced, its
// concentration). Where water across the boundary of the subgrid drives the particles, they have brought its solute.
template <class Change>
void changeBySources(const TransportOptions& options, const Sources& sources, const Moves& moves, const Solute& solute,
                     const Particles& particles, SoluteBudget& budget, Change change) {
  for (int n = 0; n < solute.CONC.size(); ++n) {
    if (!particles.exchanges[n]) continue;
    const Particles::Exchange& e = particles.exchange[n];
    const double A = std::sqrt(particles.REMAINS[n]);  // new solute decays for half of the move, on average
    const double SRCMASS = sources.SRCMASS[n] + (e.boundary.alone ? 0 : e.boundary.mass);
    budget.SRCTERMDECAY += (A - 1) * (sources.SRCMASS[n] + e.boundary.mass) * moves.TIMV;
    if (e.boundary.alone) budget.SRCTERMAGE += agedOnEntry(options, moves) * e.boundary.Q * moves.TIMV;
    if (SRCMASS == 0 && e.replaced == 0) continue;
    double C = std::abs(solute.CAVG[n]) < 1e-20 ? 0 : double{solute.CAVG[n]};
    if (A <= 0.9 && e.comes > 0 && solute.CONCOLD[n] > 0 && solute.CONC[n] > 0)
      C = std::sqrt(double{solute.CONCOLD[n]} * solute.CONC[n]);
    change(n, A * SRCMASS, e.replaced, C);
  }
}

}  // namespace

void MOVE(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, const Water& water,
          const Sources& sources, const Moves& moves, const Dk* dk, Solute& solute, Particles& particles,
          Units& units) {
  if (moves.IMOV == 1) prepareCells(subgrid, options, water, moves, dk, solute, particles);
  Advection advection(files, subgrid, options, water, sources, moves, solute, particles, units);
  if (moves.IMOV == 1) advection.renew(findExchange(subgrid, options, water, sources, moves, particles));
  advection.carryAll();
  units.write(units.IOUTQSL, "(2X,'NP',7X,'=',I9,' AT START OF MOVE',10X,'IMOV     =',I13)"_f, particles.NP(),
              moves.IMOV);

  const int empty = advection.averageCells();
  if (empty > 0) units.write(units.IOUTQSL, "(/,5X,'NUMBER OF CELLS WITH ZERO PARTICLES  =',I6)"_f, empty);
  if (empty <= particles.NZCRIT) return;
  tellRegeneration(subgrid, particles, units);
  advection.fillEmptyCells();
}

void SMOC5SRC(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Sources& sources,
              const Moves& moves, const Particles& particles, Solute& solute, SoluteBudget& budget) {
  const double aged = agedOnEntry(options, moves);  // with the implicit method new concentrations see to that
  changeBySources(options, sources, moves, solute, particles, budget, [&](int n, double comes, double replaced, double C) {
    budget.SRCTERMAGE += aged * replaced * moves.TIMV;
    const double change = (comes + (aged - C) * replaced) * moves.TIMV / (water.poreVolume(n, subgrid) * solute.RF[n]);
    Range possible = solute.possible;
    possible.add(comes / replaced);  // some of the new water may have evaporated
    solute.DCONC[n] += possible.nearest(solute.CONC[n] + change) - solute.CONC[n];
  });
}

void SMOCIMPSRC(const Subgrid& subgrid, const TransportOptions& options, const Sources& sources, const Moves& moves,
                const Particles& particles, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget) {
  implicit.IMPEXPL.fill(0);
  changeBySources(options, sources, moves, solute, particles, budget, [&](int n, double comes, double replaced, double C) {
    const double TIMV = moves.TIMV / subgrid.areaOf(n);
    implicit.IMPEXPL[n] = (comes - replaced * C) * TIMV;
    if (implicit.isNew) implicit.IMPDIAG[n] += options.FDTMTH * TIMV * replaced;
  });
}

namespace {

// What the particles of a cell get beside the change of its concentration, as solute, so that none is lost or made.
//
// What has spread from cell to cell is solute: they share it, however much water they stand for. Sources change all of this water
// alike; what is too much or too little by that is owed, and paid the sooner the faster new water comes.
double findExtra(const TransportOptions& options, const Solute& solute, const Particles& particles, int n, double stands,
                 Particles::Exchange& e) {
  const double holds = 1 / particles.S[n], C = solute.CONC[n], shared = (holds - stands) * particles.spread[n];
  if (!particles.exchanges[n] || e.boundary.alone || options.AGER) {
    e.owesWT = e.owesMASS = 0;
    return shared;
  }
  const double renewed = e.comes / particles.startsWith(n);  // part of the cell's water, in a move
  const double replaced = solute.CAVG[n] + (options.method == Method::MOCIMP ? options.FDTMTH * solute.DCONC[n] : 0);
  e.owe(renewed * holds, replaced);
  e.owesMASS += (holds - stands) * (solute.DCONC[n] - particles.spread[n]);
  const double pays = std::min(3 * renewed, 1.0) * (e.owesMASS - e.owesWT * C);  // all at once would be as uneven as the particles
  const double gets = stands * (solute.possible.nearest(C + (shared + pays) / stands) - C);
  e.owesMASS -= gets - shared;
  return gets;
}

}  // namespace

void SMOC5CONC(const TransportOptions& options, const Water& water, Solute& solute, Particles& particles) {
  for (int n = 0; n < solute.CONC.size(); ++n)
    if (water.IBOUND[n] != 0) solute.possible.add(solute.CONC[n] += solute.DCONC[n]);  // reactions add to it
  struct Change {
    Range::Change solute;
    double weighs = 1;
  };
  std::vector<Change> changes(particles.exchange.size());
  for (int n = 0; n < solute.CONC.size(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    Particles::Exchange& e = particles.exchange[n];
    const double stands = particles.SUMWT[n] > 0 ? particles.SUMWT[n] : 1 / particles.S[n], C = solute.CONC[n];
    const double after = solute.possible.nearest(C + findExtra(options, solute, particles, n, stands, e) / stands);
    changes[n].solute = solute.possible.follow(particles.exchanges[n] ? e.mean : C - solute.DCONC[n], after);
    if (!particles.exchanges[n]) continue;
    changes[n].weighs = e.weighs;
    if (e.mixes) changes[n].solute = {0, after};
  }
  for (Particle& particle : particles.table) {
    if (particle.vacant()) continue;
    const Change& change = changes[particle.cell];
    particle.PCONC = change.solute(particle.PCONC);
    particle.PTWT *= change.weighs;
  }
}

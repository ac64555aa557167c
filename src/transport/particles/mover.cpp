#include "transport/particles/mover.h"

#include <algorithm>
#include <cmath>

#include "transport/particles/boundary.h"
#include "transport/particles/start.h"
#include "transport/particles/track.h"
#include "transport/reactions/age.h"

void prepareCells(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Dk* dk, const Solute& solute, Particles& particles) {
  const bool varies = options.DECAY == 0 && dk != nullptr && dk->decays();
  const double everywhere = std::exp(-options.DECAY * moves.TIMV), area = subgrid.cdel() * subgrid.rdel();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    particles.S[n] = 1 / (area * water.THCK[n] * water.POROS[n] * solute.RF[n]);
    particles.REMAINS[n] = varies ? std::exp(-dk->rate(n, solute.RF[n]) * moves.TIMV) : everywhere;
  }
}

namespace {

// One move of all particles.
//
// Where water enters or leaves, so do particles. A source makes as many as its water stands for; one that leaves a
// constant head, or a cell into which water comes across the boundary of the subgrid, is replaced by another; one that
// enters a sink takes the place of one that the sink has swallowed. Among the sinks only constant heads and those that
// the user has marked are worth it; the others just dilute (SMOC5SRC).
//
// A particle counts by the water of its cell that it stood for when it began: where it comes into a thinner or a less
// porous cell, it brings the more.
class Advection {
 public:
  Advection(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, const Water& water,
            const Sources& sources, const Moves& moves, Solute& solute, Particles& particles, Units& units)
      : files(files), subgrid(subgrid), options(options), water(water), sources(sources), moves(moves), solute(solute),
        particles(particles), units(units), tracker(subgrid, options, water, moves, particles.S),
        SUMWT(subgrid.cells<double>()) {}

  // When a well that has pumped, or a constant head that has taken water, begins to give some, the particles there have
  // gathered where the water stood still, or come from elsewhere, and are never replaced. So the cell begins anew. No
  // solute moves by that: all particles there have the concentration of the cell.
  void renewSources() {
    Cells<char> begins = subgrid.cells<char>();
    for (int n = 0; n < subgrid.nodes(); ++n) {
      const bool gives = water.IBOUND[n] != 0 && createsAndRemoves(n) && sources.SRCFLO[n] > 0 && !swallows(n);
      begins[n] = gives && !particles.settled[n];
      particles.settled[n] = gives;
    }
    if (std::ranges::count(begins.all(), 1) == 0) return;

    particles.unlisted = 0;
    for (int ip = 0; ip < particles.NP(); ++ip)
      if (!particles.table[ip].vacant() && begins[particles.table[ip].cell]) particles.vacate(ip);
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (!begins[n]) continue;
      particles.NPOLD[n] = particles.startsWith(n);
      for (int i = 0; i < particles.NPOLD[n]; ++i)
        if (!append(n, i, true, solute.CONC[n])) return;
    }
  }

  void carryAll() {
    if (tryCarryAll("(/,5X,' ***   NOTE   ***',10X,'# Particles = NPMAX -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                    "'REGENERATING PARTICLES',/)"_f))
      return;
    SMOC5GEN(subgrid, options, water, solute, particles, units);
    std::swap(particles.NPOLD, particles.NPCELL);
    particles.NPCELL.fill(0);
    if (!tryCarryAll("(/,5X,' *** ERROR ***',10X,'NPMAX EXCEEDED -- IMOV=',I4,2X,'PT. NO.=',I8,5X,"
                     "'MUST INCREASE NPMAX')"_f))
      USTOP();
  }

  // Returns how many cells with variable head have no particles.
  int averageCells() {
    int empty = 0;
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] == 0) continue;
      if (particles.NPCELL[n] > 0) solute.CONC[n] = particles.SUMMASS[n] / SUMWT[n];
      else if (water.IBOUND[n] > 0) ++empty;
      solute.CAVG[n] = (double{solute.CONC[n]} + solute.CONCOLD[n]) / 2;
    }
    return empty;
  }

 private:
  // False when the table is full; `fullText` then tells so.
  bool tryCarryAll(const Format& fullText) {
    particles.SUMMASS.fill(0);
    SUMWT.fill(0);
    particles.unlisted = 0;
    const int NP = particles.NP();  // particles that are created on the way wait for the next move
    for (int ip = 0; ip < NP; ++ip) {
      if (particles.table[ip].vacant() || carry(ip)) continue;
      units.write(units.IOUTQSL, fullText, moves.IMOV, ip + 1);
      return false;
    }
    if (!bringFromSources()) {
      units.write(units.IOUTQSL, fullText, moves.IMOV, NP);
      return false;
    }
    fillVacancies(NP);
    return true;
  }

  // Each time that its water has filled a part of the cell, a source makes a pattern of particles for that. Where water
  // goes by sinks that take none along, the cell is full at last and gets no more. False when the table is full.
  bool bringFromSources() {
    constexpr double part = 0.5;
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (water.IBOUND[n] <= 0 || sources.SRCFLO[n] <= 0 || swallows(n)) continue;
      const double rate = sources.SRCFLO[n] * particles.S[n] / part;
      const double before = std::floor(rate * (moves.SUMTCH - moves.TIMV) + 0.5);
      const double times = std::floor(rate * moves.SUMTCH + 0.5) - before;
      if (times < 1 || SUMWT[n] * particles.S[n] >= 1.5) continue;
      for (int i = 0; i < particles.startsWith(n); ++i) {
        if (!append(n, i, true, solute.CONC[n])) return false;
        particles.table.back().PTWT *= times * part;
        count(n, particles.REMAINS[n] * solute.CONC[n], 1, particles.table.back().PTWT);
      }
    }
    return true;
  }

  // False when the table is full.
  bool carry(int ip) {
    Particle& old = particles.table[ip];
    const int from = old.cell;
    if (water.IBOUND[from] == 0) return true;  // it waits until there is water again
    if (tracker.stays(from, old.at)) {
      old.PCONC *= particles.REMAINS[from];
      count(from, old.PCONC, 1, old.PTWT);
      return true;
    }

    Particle particle = old;
    std::array<int, 3> moved{};
    if (!travel(ip, particle, moved)) {
      particles.vacate(ip);
      return water.IBOUND[particle.cell] == 0 || replaceAtBoundary(from, moved, particle);
    }
    const int to = particle.cell;
    particle.PCONC *= particles.REMAINS[to];
    count(to, particle.PCONC, 1, particle.PTWT);
    particles.table[ip] = particle;
    if (to == from) return true;
    particles.table[ip].atHome = false;
    if (!replace(from, moved, particle)) return false;
    if (createsAndRemoves(to) && swallows(to) && particles.NPOLD[to] >= 1) {
      count(to, -solute.CONC[to], -1, particle.PTWT);
      --particles.NPOLD[to];
      particles.vacate(ip);
    }
    return true;
  }

  // False when it doesn't end in a cell with water. `moved` gets the columns, rows and layers that it has crossed.
  bool travel(int ip, Particle& particle, std::array<int, 3>& moved) const {
    double left = moves.TIMV;
    for (int crossed = 0; crossed < 1'000'000; ++crossed) {
      const auto side = tracker.advance(particle.cell, particle.at, left);
      if (!side) return true;
      moved[axisOf(*side)] += isHigh(*side) ? 1 : -1;
      if (!subgrid.has(particle.cell, *side)) return false;
      particle.cell += subgrid.step(*side);
      if (water.IBOUND[particle.cell] == 0) {
        if (!files.has("BFLX"))
          units.writeFree(units.IOUTQSL, "***WARNING*** PARTICLE ENTERED INACTIVE CELL; WILL BE REMOVED");
        return false;
      }
      if (left <= 0) return true;
    }
    const Place p = subgrid.place(particle.cell);
    units.write(units.IOUTQSL, "(/,' *** ERROR *** PARTICLE',I8,' DOES NOT COME TO THE END OF ITS MOVE: LAYER',I4,"
                               "' ROW',I5,' COLUMN',I5)"_f, ip + 1, p.layer, p.row, p.column);
    USTOP();
  }

  bool createsAndRemoves(int cell) const { return water.IBOUND[cell] < 0 || particles.ISRCFLAG[cell] != 0; }
  // Water vanishes inside the cell, whether rain falls there or not. Where a sink takes it through a face, it takes
  // particles along by itself.
  bool swallows(int cell) const {
    double inflow = 0;
    for (const Through& q : water.flows[cell]) inflow += q.low - q.high;
    return sources.SNKFLO[cell] < 0 && inflow > -0.5 * sources.SNKFLO[cell];
  }
  void count(int cell, double PCONC, int number, double PTWT) {
    particles.SUMMASS[cell] += PTWT * PCONC;
    SUMWT[cell] += number * PTWT;
    particles.NPCELL[cell] += number;
  }

  // After `gone` has left the cell `from`. It still knows whether it had been at home there.
  bool replace(int from, const std::array<int, 3>& moved, const Particle& gone) {
    if (!createsAndRemoves(from)) return replaceAtBoundary(from, moved, gone);
    const Real CONC = solute.CONC[from];
    if (swallows(from)) {
      count(from, CONC * particles.REMAINS[from], 1, gone.PTWT);
      if (particles.NPOLD[from] > 0) --particles.NPOLD[from];
      if (!append(from, static_cast<int>(particles.pattern.size()) - 1, false, CONC)) return false;
      particles.table.back().PTWT = gone.PTWT;
      return true;
    }
    if (water.IBOUND[from] < 0 && sources.SRCFLO[from] > 0)
      return !gone.atHome || append(from, gone.IPTPND, true, CONC);
    return replaceAtBoundary(from, moved, gone);
  }

  bool replaceAtBoundary(int from, const std::array<int, 3>& moved, const Particle& gone) {
    if (!subgrid.atBoundary(from)) return true;
    const BoundaryWater inflow = boundaryWater(from, subgrid, water, sources);
    if (inflow.Q == 0) return true;
    if (particles.NPOLD[from] >= static_cast<int>(particles.pattern.size())) return true;  // it has more than at first
    const double REMAINS = particles.REMAINS[from];
    const double PCONC = inflow.alone ? std::sqrt(REMAINS) * inflow.mass / inflow.Q + agedOnEntry(options, moves)
                                      : REMAINS * solute.CONC[from];
    if (!append(from, gone.IPTPND, true, PCONC)) return false;
    count(from, PCONC, 1, particles.table.back().PTWT);
    // It has come in as far as the other one has gone on.
    const Axis axis = axisOf(inflow.main);
    if (isHigh(inflow.main) ? moved[axis] < 0 : moved[axis] > 0) particles.table.back().at[axis] = gone.at[axis];
    return true;
  }

  bool append(int cell, int IPTPND, bool atHome, double PCONC) {
    if (particles.NP() == options.NPMAX) return false;
    const double PTWT = 1 / (particles.S[cell] * particles.startsWith(cell));
    particles.table.push_back({cell, IPTPND, atHome, static_cast<Real>(PCONC), particles.pattern[IPTPND].at(), PTWT});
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
  Cells<double> SUMWT;  // what the particles of each cell stand for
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

// What sources, sinks and evapotranspiration do to the solute of a cell in a unit of time. Calls change(cell, mass,
// flow): a sink takes water as it is in the cell, a source mixes with it, evapotranspiration leaves solute behind. Water
// across the boundary of the subgrid is a source where particles don't bring its solute.
template <class Change>
void changeBySources(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     const Sources& sources, const Moves& moves, const Solute& solute, SoluteBudget& budget,
                     Change change) {
  const double A = std::exp(-0.5 * options.DECAY * moves.TIMV);  // for half of the move, on average
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double ET = sources.ETFLOW[n], SNKFLO = sources.SNKFLO[n];
    double SRCFLO = sources.SRCFLO[n], SRCMASS = sources.SRCMASS[n];
    if (water.IBOUND[n] != 0 && subgrid.atBoundary(n)) {
      const BoundaryWater inflow = boundaryWater(n, subgrid, water, sources);
      if (inflow.alone) {  // particles have brought it
        budget.SRCTERMDECAY += (A - 1) * inflow.mass * moves.TIMV;
        budget.SRCTERMAGE += agedOnEntry(options, moves) * inflow.Q * moves.TIMV;
      } else {
        SRCFLO += inflow.Q, SRCMASS += inflow.mass;
      }
    }
    if (water.IBOUND[n] == 0 || (SRCFLO == 0 && SNKFLO == 0 && ET == 0)) continue;
    const double CAVG = std::abs(solute.CAVG[n]) < 1e-20 ? 0 : double{solute.CAVG[n]};
    const double net = SRCFLO + SNKFLO + ET;
    double C = CAVG;
    if (A <= 0.9 && net > 0 && solute.CONCOLD[n] > 0 && solute.CONC[n] > 0)
      C = std::sqrt(double{solute.CONCOLD[n]} * solute.CONC[n]);
    const double comes = A * SRCMASS, goes = SNKFLO + (options.AGER ? ET : 0);
    budget.SRCTERMDECAY += (comes - SRCMASS) * moves.TIMV;
    change(n, comes + goes * CAVG - net * C, SRCFLO + (options.AGER ? 0 : ET));
  }
}

}  // namespace

void MOVE(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, const Water& water,
          const Sources& sources, const Moves& moves, const Dk* dk, Solute& solute, Particles& particles,
          Units& units) {
  prepareCells(subgrid, options, water, moves, dk, solute, particles);
  Advection advection(files, subgrid, options, water, sources, moves, solute, particles, units);
  if (moves.IMOV == 1) advection.renewSources();
  advection.carryAll();
  units.write(units.IOUTQSL, "(2X,'NP',7X,'=',I9,' AT START OF MOVE',10X,'IMOV     =',I13)"_f, particles.NP(),
              moves.IMOV);

  const int empty = advection.averageCells();
  if (empty > 0) units.write(units.IOUTQSL, "(/,5X,'NUMBER OF CELLS WITH ZERO PARTICLES  =',I6)"_f, empty);
  if (empty <= particles.NZCRIT) return;
  tellRegeneration(subgrid, particles, units);
  SMOC5GEN(subgrid, options, water, solute, particles, units);
}

void SMOC5SRC(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Sources& sources,
              const Moves& moves, Solute& solute, SoluteBudget& budget) {
  const double aged = agedOnEntry(options, moves);  // with the implicit method new concentrations see to that
  changeBySources(subgrid, options, water, sources, moves, solute, budget, [&](int n, double mass, double dilution) {
    budget.SRCTERMAGE += aged * dilution * moves.TIMV;
    solute.DCONC[n] += (mass + aged * dilution) * moves.TIMV / (water.poreVolume(n, subgrid) * solute.RF[n]);
  });
}

void SMOCIMPSRC(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Sources& sources,
                const Moves& moves, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget) {
  implicit.IMPEXPL.fill(0);
  changeBySources(subgrid, options, water, sources, moves, solute, budget, [&](int n, double mass, double dilution) {
    const double TIMV = moves.TIMV / subgrid.areaOf(n);
    implicit.IMPEXPL[n] = mass * TIMV;
    if (implicit.isNew) implicit.IMPDIAG[n] += options.FDTMTH * TIMV * std::max(dilution, 0.0);
  });
}

void SMOC5CONC(const Water& water, Solute& solute, Particles& particles) {
  // A cell that loses solute takes the same part from each of its particles: none of them gets below 0.
  Cells<double>& keeps = particles.SUMMASS;  // the sums of this move have been used
  for (int n = 0; n < keeps.size(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double before = solute.CONC[n], after = before + solute.DCONC[n];
    keeps[n] = before > 0 && solute.DCONC[n] < 0 && after > 0 ? after / before : 0;
    solute.CONC[n] = after;
  }
  for (Particle& particle : particles.table) {
    if (particle.vacant()) continue;
    const int n = particle.cell;
    if (water.IBOUND[n] < 1 || particles.ISRCFLAG[n] != 0) particle.PCONC = solute.CONC[n];
    else if (keeps[n] > 0) particle.PCONC *= keeps[n];
    else particle.PCONC += solute.DCONC[n];
  }
}

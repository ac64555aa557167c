#include "transport/weighted/volumes.h"

#include <algorithm>
#include <utility>

#include "transport/flowstep/newwater.h"
#include "transport/weighted/seeding.h"
#include "transport/weighted/weighted.h"

namespace {

// Water that cells hand over, taken from all their particles alike.
class Donors {
 public:
  explicit Donors(Transport& t) : t(t), claimed(t.subgrid.cells<double>()) {}

  double left(int cell) const { return t.weighted->SUMWT[cell] - claimed[cell]; }
  // Returns the solute that comes with it.
  double claim(int cell, double weight) {
    if (weight <= 0) return 0;
    claimed[cell] += weight;
    any = true;
    return weight / t.weighted->SUMWT[cell] * t.particles.SUMMASS[cell];
  }
  void handOver() {
    if (!any) return;
    for (Particle& particle : t.particles.table)
      if (!particle.vacant() && claimed[particle.cell] > 0)
        particle.PTWT *= 1 - claimed[particle.cell] / t.weighted->SUMWT[particle.cell];
    for (int n = 0; n < t.subgrid.nodes(); ++n) {
      if (claimed[n] <= 0) continue;
      t.particles.SUMMASS[n] *= 1 - claimed[n] / t.weighted->SUMWT[n];
      t.weighted->SUMWT[n] -= claimed[n];
    }
  }

 private:
  Transport& t;
  Cells<double> claimed;
  bool any = false;
};

}  // namespace

void PTWT1SSUP(const FlowPackage& flowPackage, const Cells<double>& before, Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL;
  WeightedParticles& w = *t.weighted;
  Cells<double> change = t.subgrid.cells<double>();
  bool any = false;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const bool follows = flowPackage.LAYFLOWTYPE(flowPackage.grid.layerOf(t.subgrid.inGrid[n]));
    if (t.water.IBOUND[n] == 0 || w.IBOUNDOLD[n] == 0 || !follows) continue;
    change[n] = w.CELVOL[n] - before[n];
    any |= change[n] != 0;
  }
  if (!any) return;
  warnOfNewVolumes("PARTICLE ", units);

  // Water that comes is shared by number, water that goes by weight: no particle gives more than it has.
  for (Particle& particle : t.particles.table) {
    if (particle.vacant() || change[particle.cell] == 0) continue;
    const int n = particle.cell;
    const double mass = particle.PTWT * particle.PCONC;
    if (change[n] > 0) particle.PTWT += change[n] / t.particles.NPCELL[n];
    else if (w.SUMWT[n] > 0) particle.PTWT *= std::max(1 + change[n] / w.SUMWT[n], 1e-3);
    if (particle.PTWT > 0) particle.PCONC = mass / particle.PTWT;
  }
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (change[n] == 0) continue;
    if (t.particles.NPCELL[n] > 0) {
      w.SUMWT[n] = change[n] > 0 ? w.SUMWT[n] + change[n] : w.SUMWT[n] * std::max(1 + change[n] / w.SUMWT[n], 1e-3);
    } else if (change[n] > 0) {
      ADDPTS(n, 0, change[n], t.options, t.particles, units);
      w.SUMWT[n] += change[n];
    } else {
      const Place p = t.subgrid.own(n);
      units.writeFree(IOUT, "***WARNING*** NPCELL = 0 AT: ", p.column, p.row, p.layer);
      units.writeFree(IOUT, "DECREASE IN CELL VOLUME DUE TO NEW STEADY STRESS NOT ACCOUNTED FOR; "
                            "FLUID VOLUME NOT CONSERVED");
    }
  }
}

void settleDriedCells(Transport& t, Units& units) {
  WeightedParticles& w = *t.weighted;
  Particles& particles = t.particles;
  std::vector<CellBalance> cells;
  for (int dry = 0; dry < t.subgrid.nodes(); ++dry) {
    if (t.water.IBOUND[dry] != 0 || w.IBOUNDOLD[dry] == 0) continue;
    w.WTDEFIC[dry] = w.MNWDEFIC[dry] = w.rockLacks[dry] = 0;
    if (cells.empty()) {
      cells.resize(static_cast<std::size_t>(t.subgrid.nodes()));
      for (int n = 0; n < t.subgrid.nodes(); ++n) cells[n].SUMWT = w.SUMWT[n], cells[n].SUMMASS = particles.SUMMASS[n];
    }
    for (Side side : SIDES) {
      if (!t.subgrid.has(dry, side)) continue;
      const double late = w.accounts.at(dry, side);
      const int next = dry + t.subgrid.step(side), from = late > 0 ? dry : next, to = late > 0 ? next : dry;
      const double weight = std::min(std::abs(late), 0.9 * cells[from].SUMWT);
      if (weight <= 0) continue;
      const double mass = cells[from].take(weight, cells[from].share);
      if (particles.NPCELL[to] > 0) {
        cells[to].give(weight, mass, particles.NPCELL[to], cells[to].share);
      } else {
        addParticle(to, mass / weight, weight, t.options, particles, units);
        cells[to].add(weight, mass);
      }
      w.accounts.carry(dry, side, std::copysign(weight, late));  // the next one may be dry, too
    }
  }
  if (cells.empty()) return;
  for (Particle& particle : particles.table)
    if (!particle.vacant()) cells[particle.cell].share.applyTo(particle);
  for (int n = 0; n < t.subgrid.nodes(); ++n) w.SUMWT[n] = cells[n].SUMWT, particles.SUMMASS[n] = cells[n].SUMMASS;
}

void letWaterFall(const Time& time, Transport& t) {
  WeightedParticles& w = *t.weighted;
  Donors donors(t);
  std::vector<int> emptied;
  takeFallenWater(t, time, [&](int n, double volume, int below) {
    if (w.SUMWT[n] <= 0) {  // solute begins with this step
      const double mass = volume * t.solute.CONC[n];
      t.budget.find(mass, 1);
      return mass;
    }
    if (volume < (1 - 1e-6) * w.SUMWT[n]) return donors.claim(n, volume);
    emptied.push_back(n);
    // What its particles lack lies below already.
    return t.particles.SUMMASS[n] + (below < 0 ? 0 : donors.claim(below, std::min(volume - w.SUMWT[n], donors.left(below) / 2)));
  });
  donors.handOver();
  t.particles.vacateCells(emptied);
  for (int n : emptied) w.SUMWT[n] = t.particles.SUMMASS[n] = t.particles.NPCELL[n] = 0;
}

void shiftRock(const Cells<double>& before, Transport& t, Units& units) {
  if (!t.solute.RFFLAG) return;
  WeightedParticles& w = *t.weighted;
  std::vector<Share> shares(static_cast<std::size_t>(t.subgrid.nodes()));
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (w.IBOUNDOLD[n] == 0) continue;
    const double RF = t.solute.RF[n], C = w.SUMWT[n] > 0 ? t.particles.SUMMASS[n] / w.SUMWT[n] : double{t.solute.CONC[n]};
    double rock = (w.CELVOL[n] - before[n]) * (1 - 1 / RF) - std::exchange(w.rockLacks[n], 0);
    double mass = 0;
    if (w.SUMWT[n] <= 0 && rock > 0) {
      mass = t.budget.takeFromRock(n, rock, C);
      addParticle(n, mass / rock, rock, t.options, t.particles, units);
      w.SUMWT[n] = rock, t.particles.SUMMASS[n] = mass;
      continue;
    }
    if (w.SUMWT[n] <= 0) {
      w.rockLacks[n] = -rock;
      continue;
    }
    if (rock < 0) {
      const double most = w.SUMWT[n] * (1 - 1 / RF), kept = std::min(-rock, most);
      if (t.water.IBOUND[n] != 0) w.rockLacks[n] = -rock - kept;
      rock = -kept, mass = -kept * C;
      t.budget.leaveOnRock(n, kept, -mass);
    } else if (rock > 0) {
      mass = t.budget.takeFromRock(n, rock, C);
    }
    Share& share = shares[n];
    share.keepsWT = 1 + rock / w.SUMWT[n];
    if (rock < 0) share.keepsMASS = share.keepsWT;
    else share.each = mass / w.SUMWT[n];
    w.SUMWT[n] += rock;
    t.particles.SUMMASS[n] += mass;
  }
  for (Particle& particle : t.particles.table)
    if (!particle.vacant() && !shares[particle.cell].changesNothing()) shares[particle.cell].applyTo(particle);
}

void PTWT1IPD(const Time& time, Transport& t, Units& units) {
  WeightedParticles& w = *t.weighted;
  const auto isRewetted = [&](int n) { return t.water.IBOUND[n] > 0 && w.IBOUNDOLD[n] == 0; };
  std::vector<int> wetted;
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (isRewetted(n)) wetted.push_back(n);
  if (wetted.empty()) return;
  t.sources.sumSolute();
  startWettedCells(wetted, t.subgrid, t.water, t.sources, t.solute);
  Donors donors(t);
  for (int n : wetted) {
    // Water comes from below and from the side; what rains in has its own solute.
    std::array<double, 6> inflow{};
    double Q = 0;
    for (Side side : SIDES) {
      const int neighbour = n + t.subgrid.step(side);
      if (side == Side::Upper || !t.subgrid.has(n, side) || isRewetted(neighbour)) continue;
      if (t.water.IBOUND[neighbour] != 0) Q += inflow[static_cast<int>(side)] = std::max(t.water.inflow(n, side), 0.0);
    }
    double taken = 0, mass = 0;
    for (Side side : SIDES) {
      const double share = inflow[static_cast<int>(side)];
      const int neighbour = n + t.subgrid.step(side);
      if (share <= 0) continue;
      const double weight = std::min(share / Q * w.CELVOL[n] / t.solute.RF[n], donors.left(neighbour) / 2);
      mass += donors.claim(neighbour, weight);
      w.accounts.carry(n, side, -weight);
      taken += weight;
    }
    const double RF = t.solute.RF[n], rock = w.CELVOL[n] * (1 - 1 / RF), weight = time.steady() ? w.CELVOL[n] : taken + rock;
    double CONC = taken > 0 ? mass / taken : double{t.solute.CONC[n]};
    if (time.steady()) t.budget.find((weight - taken) * CONC, RF);
    else if (weight > 0) CONC = (taken * CONC + t.budget.takeFromRock(n, rock, CONC)) / weight;
    t.solute.CONC[n] = t.solute.CAVG[n] = CONC;
    if (weight <= 0) continue;
    ADDPTS(n, CONC, weight, t.options, t.particles, units);
    w.SUMWT[n] = weight;
    t.particles.SUMMASS[n] = weight * CONC;
  }
  donors.handOver();
}

void PTWT1CREATE(Transport& t, Units& units) {
  WeightedParticles& w = *t.weighted;
  if (t.options.NPMAX < t.particles.NP() + w.emptyCells) {
    units.write(units.IOUTQSL, "(/,5X,'*** TOO MANY PARTICLES WOULD NEED TO BE CREATED: ***',/)"_f);
    units.write(units.IOUTQSL, "(/,5X,'*** SIMULATION TERMINATED ***',/)"_f);
    USTOP("TOO MANY PARTICLES WOULD NEED TO BE CREATED");
  }
  struct EmptyCell {
    int cell;
    Side most{};        // from which most water comes
    double weight = 0;  // that it wants
  };
  std::vector<EmptyCell> empty;
  Cells<double> asked = t.subgrid.cells<double>();  // of each cell, by all that it feeds
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0 || t.particles.NPCELL[n] != 0) continue;
    EmptyCell e{n};
    double comes = 0;
    for (Side side : SIDES)
      if (const double volume = t.moves.TIMV * t.water.inflow(n, side); volume > comes) comes = volume, e.most = side;
    if (comes <= 0)  // it drains, and its particles have left too early: most lies there
      for (Side side : SIDES)
        if (t.subgrid.has(n, side) && -w.accounts.at(n, side) > comes) comes = -w.accounts.at(n, side), e.most = side;
    const int donor = n + t.subgrid.step(e.most);
    if (comes <= 0 || !t.subgrid.has(n, e.most) || !(w.SUMWT[donor] > 0)) continue;
    e.weight = std::min({w.CELVOL[n] / 2, comes, w.SUMWT[donor] / 2});
    asked[donor] += e.weight;
    empty.push_back(e);
  }
  Donors donors(t);
  for (const EmptyCell& e : empty) {
    const int donor = e.cell + t.subgrid.step(e.most);
    const double weight = e.weight * std::min(1.0, w.SUMWT[donor] / asked[donor]);
    const double mass = donors.claim(donor, weight);
    w.accounts.carry(e.cell, e.most, -weight);
    std::array<double, 3> at{0.5, 0.5, 0.5};
    at[axisOf(e.most)] = isHigh(e.most) ? 0.999 : 0.001;
    append({e.cell, Particle::AWAY, static_cast<Real>(mass / weight), at, weight}, t.options, t.particles, units);
    t.particles.NPCELL[e.cell] = 1;
    w.SUMWT[e.cell] = weight;
    t.particles.SUMMASS[e.cell] = mass;
    t.solute.CONC[e.cell] = w.lowest[e.cell] = w.highest[e.cell] = static_cast<Real>(mass / weight);
    --w.emptyCells;
  }
  donors.handOver();
}

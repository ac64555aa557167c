// How the water of sources comes to the particles of their cells, and how strong sources keep their volume.

#include "transport/weighted/seeding.h"
#include "transport/weighted/weightedmove.h"

Side WeightedMove::drawSide(const std::array<double, 6>& flows, double sum) {
  const double r = w.faces.next() * sum;
  double passed = 0;
  Side drawn{};
  for (Side side : SIDES) {
    const double Q = flows[static_cast<int>(side)];
    if (Q <= 0) continue;
    passed += Q;
    drawn = side;
    if (passed > r) break;
  }
  return drawn;
}

void WeightedMove::addOne(int cell, double weight, double mass) {
  addParticle(cell, mass / weight, weight, options, particles, units);
  cells[cell].add(weight, mass);
}

void WeightedMove::placeReturned() {
  for (int n : returned) {
    CellBalance& c = cells[n];
    if (particles.NPCELL[n] != 0) continue;
    addOne(n, c.RECVWT, c.RECVMASS);
    c.RECVWT = c.RECVMASS = 0;
  }
}

// It goes to the particles that replace others, or else to all. An empty cell gets new ones.
void WeightedMove::addSourceWater() {
  for (int ip = NP0; ip < replaced; ++ip) {
    Particle& particle = particles.table[ip];
    const CellBalance& c = cells[particle.cell];
    if (c.SRCWT <= 0) continue;
    particle.PTWT = c.SRCWT / c.NPNEW;
    particle.PCONC = c.SRCMASS / c.SRCWT;
  }
  for (int n : fed) {
    CellBalance& c = cells[n];
    if (c.NPNEW == 0 && particles.NPCELL[n] > 0) {
      giveTo(n, c.SRCWT, c.SRCMASS, c.share);
      continue;
    }
    if (c.NPNEW == 0) ADDPTS(n, c.SRCMASS / c.SRCWT, c.SRCWT, options, particles, units);
    c.add(c.SRCWT, c.SRCMASS);
  }
}

// Particles of a strong source rarely leave it as its water flows. New ones carry across what is late, and the others give it a part of
// their weight. A new one grows in the next moves, until it is worth while.
void WeightedMove::replaceOutflow() {
  constexpr double close = 1e-4, enough = 0.05;  // of a cell
  newcomers = particles.NP();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (!w.keepsVolume[n]) continue;
    CellBalance& c = cells[n];
    for (Side side : SIDES) {
      const int to = n + subgrid.step(side);
      if (!subgrid.has(n, side) || water.inflow(n, side) >= 0 || w.keepsVolume[to]) continue;
      const double weight = std::min(w.accounts.at(n, side), 0.9 * c.SUMWT);
      if (weight <= 0) continue;
      const double mass = c.take(weight, c.share);
      Particle particle{to, GROWS, static_cast<Real>(mass / weight), {}, weight};
      for (double& x : particle.at) x = close + 0.99 * w.faces.next();
      particle.at[axisOf(side)] = isHigh(side) ? close : 1 - close;
      cells[to].add(weight, mass);
      w.accounts.carry(n, side, weight);
      if (growing[to] >= 0 && particles.table[growing[to]].PTWT < enough * w.CELVOL[to]) {
        Particle& other = particles.table[growing[to]];
        const double all = other.PTWT + weight, part = weight / all;
        for (Axis axis : AXES) other.at[axis] += part * (particle.at[axis] - other.at[axis]);
        other.PCONC = (1 - part) * other.PCONC + part * particle.PCONC;
        other.PTWT = all;
        continue;
      }
      growing[to] = particles.NP();
      append(particle, options, particles, units);
      ++particles.NPCELL[to];
    }
  }
}

void WeightedMove::spreadReturned() {
  for (int n : returned)
    if (const CellBalance& c = cells[n]; c.RECVWT > 0) giveTo(n, c.RECVWT, c.RECVMASS, cells[n].lastShare);
}

// Water of strong sources mixes, unless it comes across the boundary of the subgrid.
void WeightedMove::mixStrongSources() {
  for (int n : fed) {
    CellBalance& c = cells[n];
    const int NPCELL = particles.NPCELL[n];
    if (particles.ISRCFLAG[n] == 0 || NPCELL < 2 || c.SRCWT <= 2 * w.BDYSRC[n] * TIMV) continue;
    c.lastShare = {0, 0, c.SUMWT / NPCELL, c.SUMMASS / NPCELL};
  }
}

// What sinks take from the particles.
#include "transport/weighted/weightedmove.h"

void WeightedMove::takeSinks() {
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (water.IBOUND[n] != 0) takeFrom(n);
}

// Particles that have left the subgrid have taken their water along: sinks get the rest, or something comes back. What
// a cell hasn't got is owed to the next move. Evaporation leaves solute behind, and some water with it; where a cell
// lacks water it takes the less, or a few light particles would get the solute of all.
void WeightedMove::takeFrom(int n) {
  CellBalance& c = cells[n];
  const double ET = -std::min(sources.ETFLOW[n], 0.0) * TIMV;
  const double inside = -w.carryingSinks(n, sources, options) * TIMV;
  const double across = -w.BDYSNK[n] * TIMV;
  double clean = options.AGER ? 0 : ET, wanted = inside + across - c.WTLEFT;
  double& WTDEFIC = w.WTDEFIC[n];
  if (const double all = inside + across + clean; all > 0) {
    const double owed = -std::exchange(WTDEFIC, 0);
    wanted += (inside + across) / all * owed, clean += clean / all * owed;
  }

  if (wanted < 0) {
    const double back = std::min(-wanted, c.WTLEFT), mass = back > 0 ? back / c.WTLEFT * c.MASLEFT : 0;
    c.WTLEFT -= back;
    c.MASLEFT -= mass;
    giveTo(n, back, mass, c.lastShare);
    wanted = 0;
  }
  const double taken = std::min(wanted, c.SUMWT), mass = c.take(taken, c.lastShare);
  const double evaporated = std::min(clean * std::min(c.SUMWT / w.CELVOL[n], 1.0), 0.99 * c.SUMWT);
  if (evaporated > 0) {
    const double stays = 1 - evaporated / c.SUMWT;
    c.lastShare.keep(stays, 1);
    c.SUMWT -= evaporated, c.least /= stays, c.most /= stays;
  }
  WTDEFIC -= wanted - taken + clean - evaporated;
  if (inside > 0 || across > 0 || c.WTLEFT > 0) bookSinks(n, inside, across, mass);
}

// The solute that has gone from a cell, with particles and from those that have stayed, is divided between its sinks
// and the boundary of the subgrid as the water is.
void WeightedMove::bookSinks(int n, double inside, double across, double taken) {
  const CellBalance& c = cells[n];
  const double acrossByParticles = inside > 0 ? std::min(c.WTLEFT, across) : c.WTLEFT;
  const double part = c.WTLEFT > 0 ? acrossByParticles / c.WTLEFT : 0;
  const double stillAcross = std::max(across - acrossByParticles, 0.0);
  const double stillInside = std::max(inside - (c.WTLEFT - acrossByParticles), 0.0);
  const double all = stillAcross + stillInside, rest = all > 0 ? stillAcross / all : inside > 0 ? 0 : 1;
  w.SNKMASBDY[n] = -(part * c.MASLEFT + rest * taken);
  w.SNKMASINT[n] = -((1 - part) * c.MASLEFT + (1 - rest) * taken);
}

// Each particle gets what the steps so far have written down for its cell. At the end of the move those that weigh next
// to nothing go.
void WeightedMove::shareOut(bool atEnd) {
  std::vector<Share> shares;
  shares.reserve(cells.size());
  for (const CellBalance& c : cells) shares.push_back(c.share.then(c.lastShare));
  for (int ip = 0; ip < particles.NP(); ++ip) {
    Particle& particle = particles.table[ip];
    if (particle.vacant()) continue;
    const int n = particle.cell;
    const Share& share = ip < newcomers ? shares[n] : cells[n].lastShare;
    if (!share.changesNothing()) share.applyTo(particle);
    const double few = options.REMCRIT * w.CELVOL[n];
    if (!atEnd || particle.PTWT >= few) continue;
    if (particle.PTWT > 1e-7 * few) {
      if (isCrowded(n)) light.push_back(ip);
      continue;
    }
    CellBalance& c = cells[n];
    const double mass = particle.PTWT * particle.PCONC;
    c.SUMWT -= particle.PTWT, c.SUMMASS -= mass;
    (w.carryingSinks(n, sources, options) < 0 ? w.SNKMASINT : w.SNKMASBDY)[n] -= mass;
    --particles.NPCELL[n];
    particles.vacate(ip);
  }
  for (CellBalance& c : cells) c.share = c.lastShare = {};
  newcomers = particles.NP();
}

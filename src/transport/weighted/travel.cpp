// The way of weighted particles, and those that take their place.

#include "transport/weighted/seeding.h"
#include "transport/weighted/weightedmove.h"

void WeightedMove::travelAll() {
  particles.SUMMASS.fill(0);
  for (int ip = 0; ip < NP0; ++ip)
    if (!particles.table[ip].vacant()) carry(ip);
  replaced = particles.NP();
}

void WeightedMove::carry(int ip) {
  Particle& old = particles.table[ip];
  const int from = old.cell;
  if (tracker.stays(from, old.at)) {
    if (!ahead.empty()) old.PTWT *= ahead[from];
    decay(old, from);
    return count(ip, old);
  }
  Particle particle = old;
  if (!ahead.empty()) particle.PTWT *= ahead[from];
  if (water.IBOUND[from] == 0) {
    cells[from].DRYWT += particle.PTWT;
    cells[from].DRYMASS += particle.PTWT * particle.PCONC;
    ++stranded;
    return particles.vacate(ip);
  }
  int last = from;
  switch (travel(ip, particle, last)) {
    case Fate::Arrives: return arrive(ip, from, particle);
    case Fate::Returns:  // its water does, and a strong source goes on with another one
      giveBack(from, particle);
      if (particles.ISRCFLAG[from] != 0 && particle.IPTPND > Particle::AWAY) replace(from, particle.IPTPND);
      break;
    case Fate::Leaves: {
      // It counts for the sinks of the cell that it comes from, if there are any.
      const bool sinks = sources.SNKFLO[from] < 0 || w.BDYSNK[from] < 0;
      if (!sinks) bookWay(particle.PTWT);
      CellBalance& c = cells[sinks ? from : last];
      c.WTLEFT += particle.PTWT;
      c.MASLEFT += particle.PTWT * particle.PCONC;
    }
  }
  particles.vacate(ip);
}

// `last` gets the cell from which it leaves the subgrid.
WeightedMove::Fate WeightedMove::travel(int ip, Particle& particle, int& last) {
  const bool fixed = w.keepsVolume[particle.cell];
  double left = TIMV;
  way.clear();
  for (int crossed = 0; crossed < 1'000'000; ++crossed) {
    const auto side = tracker.advance(particle.cell, particle.at, left);
    if (!side) return Fate::Arrives;
    if (!subgrid.has(particle.cell, *side)) {
      last = particle.cell;
      return !fixed && w.leadsOut(particle.cell, *side) ? Fate::Leaves : Fate::Returns;
    }
    const int next = particle.cell + subgrid.step(*side);
    if (water.IBOUND[next] == 0) return Fate::Returns;  // a package takes water through this face: it does so later
    if (w.accounts.isTrickle(particle.cell, *side)) {  // it stays, and water goes on without it
      particle.at[axisOf(*side)] = isHigh(*side) ? 0.98 : 0.02;
      if (left <= 0) return Fate::Arrives;
      continue;
    }
    way.push_back({particle.cell, *side});
    particle.cell = next;
    if (left <= 0) return Fate::Arrives;
  }
  const Place p = subgrid.place(particle.cell);
  units.write(units.IOUTQSL, "(/,' *** ERROR *** PARTICLE',I8,' DOES NOT COME TO THE END OF ITS MOVE: LAYER',I4,"
                             "' ROW',I5,' COLUMN',I5)"_f, ip + 1, p.layer, p.row, p.column);
  USTOP(" PARTICLE ERROR IN MOVE");
}

// Over the whole move, at the rate of the cell where it ends.
void WeightedMove::decay(Particle& particle, int cell) {
  if (!decays) return;
  const double before = particle.PCONC;
  particle.PCONC = before * particles.REMAINS[cell];
  cells[cell].decayed += particle.PTWT * (before - particle.PCONC);
}

void WeightedMove::giveBack(int cell, Particle particle) {
  if (particle.PTWT <= 0) return;
  decay(particle, cell);
  if (cells[cell].RECVWT == 0) returned.push_back(cell);
  cells[cell].RECVWT += particle.PTWT;
  cells[cell].RECVMASS += particle.PTWT * particle.PCONC;
}

void WeightedMove::arrive(int ip, int from, Particle particle) {
  const int to = particle.cell;
  bookWay(particle.PTWT);
  decay(particle, to);
  count(ip, particle);
  const int IPTPND = particle.IPTPND;
  if (to != from) particle.IPTPND = Particle::AWAY;
  particles.table[ip] = particle;
  if (to == from || particles.ISRCFLAG[from] == 0) return;
  if (IPTPND > Particle::AWAY) replace(from, IPTPND);
}

// Another particle begins where one has left a strong source. It has no weight yet.
void WeightedMove::replace(int from, int IPTPND) {
  Particle particle{from, IPTPND, 0, particles.startingPlace(from, IPTPND)};
  if (options.IRAND >= 1) {
    for (double& x : particle.at) {
      do x = w.places.next();
      while (x < 1e-5 || x > 0.9999);
    }
  }
  pullToBoundary(particle);
  append(particle, options, particles, units);
  ++cells[from].NPNEW;
  ++particles.NPCELL[from];
}

// Water that comes through a face from no other cell fills a part of this one, beginning there. What rises inside the cell,
// from a well say, is everywhere.
void WeightedMove::pullToBoundary(Particle& particle) {
  const int n = particle.cell;
  std::array<double, 6> inflow{};
  double sum = 0;
  for (Side side : SIDES) {
    const bool outside = !subgrid.has(n, side) || water.IBOUND[n + subgrid.step(side)] == 0;
    if (outside) sum += inflow[static_cast<int>(side)] = std::max(water.inflow(n, side), 0.0);
  }
  if (sum == 0) return;
  const double all = sources.SRCFLO[n] + w.BDYSRC[n];
  if (sum < 0.99 * all && w.faces.next() * all > sum) return;
  constexpr double close = 1e-4;
  const Side side = drawSide(inflow, sum);
  const double filled = std::min(TIMV * inflow[static_cast<int>(side)] / w.CELVOL[n], 1 - close);
  double& x = particle.at[axisOf(side)];
  x = isHigh(side) ? 1 - close - (1 - close - x) * filled : close + (x - close) * filled;
}

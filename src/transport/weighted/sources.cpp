// How the water of sources comes to the particles of their cells, and how strong sources keep their volume.
#include <cmath>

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

// Particles are few, so those that cross the faces of a strong source in a move rarely weigh what the flows say.
void WeightedMove::balanceStrongSources() {
  planCrossings();
  returnExcess();
  fillInflow();
}

// A cell that lacks water keeps it back until it is full; what it has too much leaves as soon as there is a way out.
void WeightedMove::planCrossings() {
  for (std::size_t i = 0; i < crossed.size(); ++i) {
    const StrongSource& s = w.strong[i];
    if (s.SSVOUT == 0) continue;
    double& lacks = w.SSDEFIC[s.cell];
    crossed[i].out = std::max(s.SSVOUT * TIMV - lacks, 0.0);
    lacks -= s.SSVOUT * TIMV - crossed[i].out;
  }
}

// Too much has crossed: particles give a part of their weight back. What has entered returns to the cell that it comes from, with the
// solute that it has brought.
void WeightedMove::returnExcess() {
  for (const Crossing& c : crossings) {
    const Crossed& all = crossed[c.source];
    Particle& particle = particles.table[c.ip];
    const Step& first = c.way.front();
    const double part = all.WTOUT > all.out ? 1 - all.out / all.WTOUT : 0;
    const double excess = c.out ? part * particle.PTWT : std::clamp(-w.accounts.at(first.cell, first.side), 0.0, particle.PTWT);
    if (excess == 0) continue;
    const double mass = excess * particle.PCONC;
    particle.PTWT -= excess;
    cells[particle.cell].SUMWT -= excess;
    cells[particle.cell].SUMMASS -= mass;
    for (const Step& step : c.way) w.accounts.carry(step.cell, step.side, -excess);
    takeBack(first.cell, excess, mass);
  }
}

// Too little has entered: the cells that it comes from give the rest.
void WeightedMove::fillInflow() {
  const auto forDonors = [&](auto visit) {  // visit(cell of a strong source, side of the donor, wanted weight)
    for (const StrongSource& s : w.strong)
      for (Side side : SIDES)
        if (const double missing = -w.accounts.at(s.cell, side); s.in[static_cast<int>(side)] > 0 && missing > 0)
          visit(s.cell, side, missing);
  };
  std::vector<std::pair<int, double>> asked;  // a strong source has a few donors
  forDonors([&](int source, Side side, double wanted) { asked.emplace_back(source + subgrid.step(side), wanted); });
  if (asked.empty()) return;
  std::ranges::stable_sort(asked, {}, &std::pair<int, double>::first);
  std::vector<std::pair<int, double>> sums;
  for (const auto& [donor, wanted] : asked) {
    if (sums.empty() || sums.back().first != donor) sums.emplace_back(donor, 0);
    sums.back().second += wanted;
  }
  const auto part = [&](int donor) {  // of what is asked that it can give
    const double all = std::ranges::lower_bound(sums, donor, {}, &std::pair<int, double>::first)->second;
    return std::min(1.0, cells[donor].SUMWT / all);
  };
  forDonors([&](int source, Side side, double wanted) {
    const int donor = source + subgrid.step(side);
    const CellBalance& d = cells[donor];
    const double weight = d.SUMWT > 0 ? wanted * part(donor) : 0;
    w.SSDEFIC[source] += wanted - weight;
    if (weight == 0) return;
    w.accounts.carry(source, side, -weight);
    takeBack(source, weight, weight / d.SUMWT * d.SUMMASS);
  });
  for (const auto& [donor, wanted] : sums)
    cells[donor].take(std::min(wanted, cells[donor].SUMWT), cells[donor].share);
}

void WeightedMove::takeBack(int cell, double weight, double mass) {
  if (weight <= 0) return;
  if (cells[cell].RECVWT == 0) returned.push_back(cell);
  cells[cell].RECVWT += weight;
  cells[cell].RECVMASS += mass;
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
    if (c.NPNEW > 0) c.add(c.SRCWT, c.SRCMASS);
    else if (particles.NPCELL[n] > 0) giveTo(n, c.SRCWT, c.SRCMASS, c.share);
    else fillEmptySource(n);
  }
}

void WeightedMove::fillEmptySource(int n) {
  CellBalance& c = cells[n];
  ADDPTS(n, c.SRCMASS / c.SRCWT, c.SRCWT, options, particles, units);
  c.add(c.SRCWT, c.SRCMASS);
}

// Too little has left a strong source. All its particles give a part of their weight, and new ones carry it across the faces where
// water is late. So are they.
void WeightedMove::replaceOutflow() {
  newcomers = particles.NP();
  constexpr double close = 1e-4;
  for (std::size_t i = 0; i < crossed.size(); ++i) {
    const StrongSource& s = w.strong[i];
    CellBalance& c = cells[s.cell];
    const double wanted = std::max(crossed[i].out - crossed[i].WTOUT, 0.0);
    const double missing = wanted > 0.05 * w.CELVOL[s.cell] ? std::min(wanted, c.SUMWT) : 0;  // no particle for next to nothing
    w.SSDEFIC[s.cell] -= wanted - missing;
    if (missing <= 0) continue;
    const double mass = c.take(missing, c.share), C = mass / missing;
    std::array<double, 6> parts{};
    for (Side side : SIDES)
      if (s.out[static_cast<int>(side)] > 0) parts[static_cast<int>(side)] = std::max(w.accounts.at(s.cell, side), 0.0);
    double most = *std::ranges::max_element(parts), sum = 0;
    if (most == 0) parts = s.out, most = *std::ranges::max_element(parts);
    for (double& part : parts) sum += part = part > 0.1 * most ? part : 0;  // no particle for next to nothing
    for (Side side : SIDES) {
      const double weight = missing * parts[static_cast<int>(side)] / sum;
      if (weight == 0) continue;
      const int to = s.cell + subgrid.step(side);
      const double way = TIMV * s.out[static_cast<int>(side)] / w.CELVOL[to] / 2;  // that the water has gone on average
      Particle particle{to, Particle::AWAY, static_cast<Real>(C), {}, weight};
      for (Axis axis : AXES)
        if (axis != axisOf(side)) particle.at[axis] = close + 0.99 * w.faces.next();
      particle.at[axisOf(side)] = isHigh(side) ? std::clamp(way, close, 1 - close) : std::clamp(1 - way, close, 1 - close);
      append(particle, options, particles, units);
      ++particles.NPCELL[to];
      cells[to].add(weight, weight * C);
      w.accounts.carry(s.cell, side, weight);
    }
  }
}

void WeightedMove::spreadReturned() {
  for (int n : returned)
    if (const CellBalance& c = cells[n]; c.RECVWT > 0) giveTo(n, c.RECVWT, c.RECVMASS, cells[n].lateShare);
}

// Water of strong sources mixes, unless it comes across the boundary of the subgrid.
void WeightedMove::mixStrongSources() {
  for (int n : fed) {
    CellBalance& c = cells[n];
    const int NPCELL = particles.NPCELL[n];
    if (particles.ISRCFLAG[n] == 0 || NPCELL < 2 || c.SRCWT <= 2 * w.BDYSRC[n] * TIMV) continue;
    c.lateShare = {0, 0, c.SUMWT / NPCELL, c.SUMMASS / NPCELL};
  }
}

#include "transport/particles/exchange.h"

#include <algorithm>
#include <cmath>

#include "transport/particles/shares.h"

NewWater newWater(int n, const Subgrid& subgrid, const Water& water, const Sources& sources) {
  NewWater w{.inside = sources.SRCFLO[n] + sources.SNKFLO[n] + sources.ETFLOW[n]};
  for (Side side : SIDES) {
    if (subgrid.has(n, side) && water.IBOUND[n + subgrid.step(side)] != 0) continue;
    const double Q = water.inflow(n, side);
    w.through[static_cast<int>(side)] = std::max(Q, 0.0);
    if (!subgrid.has(n, side) && subgrid.opensTo(side)) {
      w.goesOn += std::max(-Q, 0.0);
      continue;
    }
    w.inside -= Q;  // sources and sinks count it, too
    w.leaves += std::max(-Q, 0.0);
  }
  w.leaves += std::max(-w.inside, 0.0);
  return w;
}

// Where in its cell a particle begins that takes as long to leave as the water does on average, wherever in the cell that comes.
// `in` flows in through the face at 0, and `out` leaves at 1.
static double meanStart(double in, double out) {
  if (out - in < 1e-3 * out) return 0.5;
  const double sum = out * std::log(out) - (in > 0 ? in * std::log(in) : 0);
  return (std::exp(sum / (out - in) - 1) - in) / (out - in);
}

std::array<double, 3> placeOf(double number, int cell, const NewWater& w, const Water& water) {
  constexpr double g = 1.2207440846057596;  // g⁴ = g + 1: multiples of its powers fill a cell evenly
  constexpr double steps[] = {1 / g, 1 / (g * g), 1 / (g * g * g), 0.3027756377319946}, close = 1e-4;
  const auto part = [&](int i) { return std::fmod(0.5 + number * steps[i], 1); };
  std::array<double, 3> place{part(COLUMN), part(ROW), part(LAYER)};
  // Where all leave through the same face, they do so one after the other.
  constexpr double nearlyAll = 0.99;  // the rest seeps away
  double out = 0;
  for (Side side : SIDES) out += std::max(-water.inflow(cell, side), 0.0);
  for (Side side : SIDES) {
    const double Q = -water.inflow(cell, side);
    if (Q <= nearlyAll * out || Q <= 0) continue;
    const double start = meanStart(std::max(water.inflow(cell, isHigh(side) ? lowSide(axisOf(side)) : highSide(axisOf(side))), 0.0), Q);
    place[axisOf(side)] = isHigh(side) ? start : 1 - start;
  }
  double drawn = part(3) * w.all();
  for (Side side : SIDES) {
    const double Q = w.through[static_cast<int>(side)];
    if (drawn < Q) {
      place[axisOf(side)] = isHigh(side);
      break;
    }
    drawn -= Q;
  }
  for (double& x : place) x = std::clamp(x, close, 1 - close);
  return place;
}

void findExchange(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Sources& sources, const Moves& moves,
                  Particles& particles) {
  // Cells take turns: if all had to wait as long for their first particle, little water would bring no solute anywhere.
  for (int n = static_cast<int>(particles.exchange.size()); n < subgrid.nodes(); ++n)
    particles.exchange.emplace_back().born = std::fmod(0.5 + n * 0.6180339887498949, 1);
  for (int n = 0; n < subgrid.nodes(); ++n) {
    particles.exchanges[n] = particles.losesParticles[n] = false;
    for (Axis axis : AXES) {
      const bool goesOn = subgrid.has(n, highSide(axis)) && water.IBOUND[n] != 0 && water.IBOUND[n + subgrid.step(highSide(axis))] != 0;
      particles.passes[axis][n] = goesOn ? static_cast<Real>(std::abs(water.flows[n][axis].high)) : 0;
    }
    if (water.IBOUND[n] == 0) continue;
    const NewWater w = newWater(n, subgrid, water, sources);
    Particles::Exchange& e = particles.exchange[n];
    Particles::Account crosses;
    double flowsIn = 0, flowsOut = 0, gains = w.inside;
    for (Side side : SIDES) {
      const double Q = water.inflow(n, side);
      gains += Q, flowsOut += std::max(-Q, 0.0);
      if (Q <= 0 || (!subgrid.has(n, side) && !subgrid.opensTo(side))) continue;
      flowsIn += Q;
      if (!subgrid.has(n, side)) crosses.add(Q, sources.CPRIME(n, side, subgrid));
    }
    const double cells = particles.S[n] * moves.TIMV;
    const double clean = options.AGER ? 0 : -sources.ETFLOW[n], carries = -sources.SNKFLO[n] - sources.ETFLOW[n] - clean;
    e.carried = clean + carries > 0 ? w.leaves / (clean + carries) : 0;
    const double comesIn = flowsIn + sources.SRCFLO[n];
    const double drives = crosses.WT > 0 ? crosses.WT / comesIn * std::min(flowsOut / comesIn, 1.0) : 0;
    e.boundary = {drives * crosses.WT * moves.TIMV, drives * crosses.MASS * moves.TIMV};
    e.mixedIn = (1 - drives) * crosses.MASS;
    const double mixed = w.all() - drives * crosses.WT, dries = e.carried * clean;
    const double passing = std::min(dries, mixed);  // comes and evaporates again: no solute has less water, and no particle moves
    e.begins = (mixed - passing) * moves.TIMV;
    e.replaced = (1 - e.carried) * carries * moves.TIMV;
    e.comes = (e.begins + e.boundary.WT) / particles.weighs(n);
    const double leaves = w.leaves + w.goesOn - passing;
    e.goes = std::max(-w.inside - passing, 0.0) * cells / (1 + leaves * cells);
    e.leaves = leaves * moves.TIMV;
    particles.gains[n] = gains * moves.TIMV;
    e.evaporates = leaves > 0 ? (dries - passing) / leaves : 0;
    e.mixes = water.IBOUND[n] < 0 || particles.ISRCFLAG[n] != 0 || sources.SRCFLO[n] > flowsIn;
    particles.losesParticles[n] = e.goes > 0;
    particles.exchanges[n] = e.mixes || e.leaves > 0 || e.comes > 0 || sources.SRCFLO[n] > 0;
  }
  prepareSharing(subgrid, particles);
}

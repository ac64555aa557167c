// Water that sources bring in a move, and water that is taken before particles travel.
#include <cmath>

#include "transport/reactions/age.h"
#include "transport/weighted/weightedmove.h"

// Solute that enters in the course of the move decays for half of it, on average (QSL1DKAD). Water from across the
// boundary grows older; what comes inside a cell mixes with all of its water, and leaves with the new age.
void WeightedMove::bringSourceWater() {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double Q = sources.SRCFLO[n] + w.BDYSRC[n];
    if (Q <= 0 || water.IBOUND[n] == 0) continue;
    const double mass = (sources.SRCMASS[n] + w.BDYMAS[n]) * TIMV, stays = std::sqrt(particles.REMAINS[n]);
    const double aged = agedOnEntry(options, t.moves) * w.BDYSRC[n] * TIMV;
    cells[n].SRCWT = Q * TIMV;
    fed.push_back(n);
    cells[n].SRCMASS = mass * stays + aged;
    t.budget.SRCTERMAGE += aged;
    t.budget.SRCTERMDECAY += mass * (stays - 1);
  }
}

// Returns the solute that goes with the water. No cell gives more than it has.
double WeightedMove::takeAhead(int cell, double weight) {
  if (ahead.empty()) ahead.assign(static_cast<std::size_t>(subgrid.nodes()), 1);
  const double part = weight / w.SUMWT[cell], mass = part * particles.SUMMASS[cell];
  ahead[cell] *= 1 - part;
  w.SUMWT[cell] -= weight;
  particles.SUMMASS[cell] -= mass;
  return mass;
}

void WeightedMove::takeForWells() {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (w.SNKMNW[n] == 0) continue;
    const double wanted = -w.SNKMNW[n] * TIMV - w.MNWDEFIC[n];
    const double taken = std::min(wanted, w.SUMWT[n]);
    if (taken > 0) w.SNKMASMNW[n] = -takeAhead(n, taken);
    w.MNWDEFIC[n] = taken - wanted;
  }
}

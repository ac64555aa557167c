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

// No cell gives more than it has.
void WeightedMove::takeForWells() {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (w.SNKMNW[n] == 0) continue;
    const double wanted = -w.SNKMNW[n] * TIMV - w.MNWDEFIC[n];
    const double taken = std::min(wanted, w.SUMWT[n]);
    w.MNWDEFIC[n] = taken - wanted;
    if (taken <= 0) continue;
    if (ahead.empty()) ahead.assign(static_cast<std::size_t>(subgrid.nodes()), 1);
    const double part = taken / w.SUMWT[n];
    ahead[n] = 1 - part;
    w.SUMWT[n] -= taken;
    w.SNKMASMNW[n] = -part * particles.SUMMASS[n];
    particles.SUMMASS[n] += w.SNKMASMNW[n];
  }
}

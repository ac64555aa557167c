// Cells that hold far too much water, and others far too little.
#include "transport/weighted/weightedmove.h"

namespace {

struct Uneven {
  int cell, pool;
  double surplus;  // below 0 it lacks water
};

// All uneven cells of a pool.
struct Account {
  double surplus = 0, missing = 0;
  double given = 0, mass = 0;
};

}  // namespace

// Particles are few. Of those that leave an injection well, two may go to one outlet and none to the next one, move after
// move: there they would pile up, and here they would be missing. So what cells have beyond a third too much goes to those that
// lack more than half. The farther it has to go, the more it takes. Rows of particles that cross a face make less of a difference,
// and go on as they are.
void WeightedMove::levelOut() {
  double farther = 1;
  const auto allowed = [&](int n, double surplus) { return farther * w.CELVOL[n] / (surplus > 0 ? 3 : 2); };
  const double ahead = t.moves.ahead();
  std::vector<Uneven> uneven;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double surplus = cells[n].SUMWT - w.due(n, ahead);
    if (std::abs(surplus) > allowed(n, surplus) && water.IBOUND[n] != 0) uneven.push_back({n, n, surplus});
  }
  for (int level = 0; level < w.pools.levels(); ++level, farther *= 1.1) {
    const auto beyond = [&](const Uneven& u) { return std::abs(u.surplus) - allowed(u.cell, u.surplus); };
    std::erase_if(uneven, [&](const Uneven& u) { return beyond(u) <= 0; });
    if (uneven.empty()) return;

    for (Uneven& u : uneven) u.pool = w.pools.poolOf(level, u.pool);
    std::vector<Account> accounts(static_cast<std::size_t>(w.pools.count(level)));
    for (const Uneven& u : uneven) (u.surplus > 0 ? accounts[u.pool].surplus : accounts[u.pool].missing) += beyond(u);
    for (Uneven& u : uneven) {
      Account& a = accounts[u.pool];
      if (u.surplus < 0 || a.missing == 0) continue;
      const double gives = beyond(u) * std::min(1.0, a.missing / a.surplus);
      a.given += gives;
      a.mass += cells[u.cell].take(gives, cells[u.cell].lateShare);
      u.surplus -= gives;
    }
    for (Uneven& u : uneven) {
      const Account& a = accounts[u.pool];
      if (u.surplus > 0 || a.given == 0) continue;
      const double part = beyond(u) / a.missing, gets = part * a.given;
      if (particles.NPCELL[u.cell] > 0) giveTo(u.cell, gets, part * a.mass, cells[u.cell].lateShare);
      else addOne(u.cell, gets, part * a.mass);
      u.surplus += gets;
    }
  }
}

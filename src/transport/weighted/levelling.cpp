// Cells that hold far too much water, and others far too little.
#include <bit>

#include "transport/weighted/weightedmove.h"

namespace {

struct Uneven {
  int cell, pool;
  bool clean;      // no solute comes there
  double surplus;  // below 0 it lacks water
};

// All uneven cells of a pool.
struct Account {
  double surplus = 0, missing = 0;
  double given = 0, mass = 0;
};

}  // namespace

// Where solute is, and where water takes it from there. A thousandth of the highest concentration is none.
void WeightedMove::findReached() {
  if (t.moves.IMOV == 1) w.reached.fill(0);
  const auto C = [&](int n) { return cells[n].SUMWT > 0 ? cells[n].SUMMASS / cells[n].SUMWT : double{t.solute.CONCOLD[n]}; };
  double most = 0;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (water.IBOUND[n] != 0) most = std::max(most, C(n));
  std::vector<int> next;
  const auto reach = [&](int n) {
    if (w.reached[n] == 0 && water.IBOUND[n] != 0) w.reached[n] = 1, next.push_back(n);
  };
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (w.reached[n] != 0 || C(n) <= 1e-3 * most) continue;
    reach(n);
    while (!next.empty()) {
      const int from = next.back();
      next.pop_back();
      const double trickle = 1e-4 * water.passing(from);
      for (Side side : SIDES)
        if (subgrid.has(from, side) && -water.inflow(from, side) > trickle) reach(from + subgrid.step(side));
    }
  }
}

// What a cell will have too much when sinks have got their water.
double WeightedMove::surplusOf(int n) const {
  const double Q = w.carryingSinks(n, sources, options) + w.BDYSNK[n] + (options.AGER ? 0 : std::min(sources.ETFLOW[n], 0.0));
  const double SUMWT = cells[n].SUMWT;  // it can't give more
  return std::min(SUMWT, SUMWT + Q * TIMV + cells[n].WTLEFT - w.due(n, t.moves.ahead()));
}

// Particles are few. Of those that leave an injection well, two may go to one outlet and none to the next one, move after
// move: there they would pile up, and here they would be missing. So what cells have beyond a third too much goes to those that
// lack more than half. The farther it has to go, the more it takes. Rows of particles that cross a face make less of a difference,
// and go on as they are. But where a sink owes more than its cell holds, all help that have too much.
void WeightedMove::levelOut() {
  const int IMOV = t.moves.IMOV;
  if (std::has_single_bit(static_cast<unsigned>(IMOV)))
    w.pools.connect(subgrid, water, w.CELVOL, std::min(IMOV, t.moves.NMOV + 1 - IMOV) * TIMV);
  level(1. / 3, 0.5);
  bool owes = false, floods = false;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double surplus = surplusOf(n);
    if (std::abs(surplus) > 2 * w.CELVOL[n] && water.IBOUND[n] != 0) (surplus > 0 ? floods : owes) = true;
  }
  if (owes) level(0, 1);
  if (floods) level(1, 0);
}

// Both are parts of what a cell holds.
void WeightedMove::level(double tooMuch, double tooLittle) {
  double farther = 1;
  const auto allowed = [&](int n, double surplus) { return farther * w.CELVOL[n] * (surplus > 0 ? tooMuch : tooLittle); };
  std::vector<Uneven> uneven;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double surplus = surplusOf(n);
    if (std::abs(surplus) > allowed(n, surplus) && water.IBOUND[n] != 0) uneven.push_back({n, n, w.reached[n] == 0, surplus});
  }
  for (int level = 0; level < w.pools.levels(); ++level, farther *= 1.1) {
    const auto beyond = [&](const Uneven& u) { return std::abs(u.surplus) - allowed(u.cell, u.surplus); };
    std::erase_if(uneven, [&](const Uneven& u) { return beyond(u) <= 0; });
    if (uneven.empty()) return;

    for (Uneven& u : uneven) u.pool = w.pools.poolOf(level, u.pool);
    for (const bool clean : {true, false}) {  // clean cells take clean water alone
      const auto takes = [&](const Uneven& u) { return u.surplus < 0 && u.clean == clean && beyond(u) > 0; };
      const auto gives = [&](const Uneven& u) { return u.surplus > 0 && u.clean >= clean && beyond(u) > 0; };
      std::vector<Account> accounts(static_cast<std::size_t>(w.pools.count(level)));
      for (const Uneven& u : uneven) {
        if (takes(u)) accounts[u.pool].missing += beyond(u);
        if (gives(u)) accounts[u.pool].surplus += beyond(u);
      }
      for (Uneven& u : uneven) {
        Account& a = accounts[u.pool];
        if (a.missing == 0 || !gives(u)) continue;
        const double W = beyond(u) * std::min(1.0, a.missing / a.surplus);
        a.given += W;
        a.mass += cells[u.cell].take(W, cells[u.cell].lateShare);
        u.surplus -= W;
      }
      for (Uneven& u : uneven) {
        const Account& a = accounts[u.pool];
        if (a.given == 0 || !takes(u)) continue;
        const double part = beyond(u) / a.missing, W = part * a.given;
        if (particles.NPCELL[u.cell] > 0) giveTo(u.cell, W, part * a.mass, cells[u.cell].lateShare);
        else addOne(u.cell, W, part * a.mass);
        u.surplus += W;
      }
    }
  }
}

// Cells that hold far too much water, and others far too little.
#include <bit>

#include "transport/weighted/weightedmove.h"

namespace {

struct Uneven {
  int cell, pool;
  double surplus;  // below 0 it lacks water
  double part;     // of it, that is to be exchanged
  double C;
};

}  // namespace

// Classes of concentrations, four to an octave. Below a thousandth of the highest one they count as none.
constexpr int CLASSES = 40;

// The highest concentration that water can bring to a cell, from now or from the start of the move.
void WeightedMove::findReached() {
  const auto C = [&](int n) { return cells[n].SUMWT > 0 ? cells[n].SUMMASS / cells[n].SUMWT : double{t.solute.CONCOLD[n]}; };
  double most = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double stays = 1 / (1 + water.passing(n) * TIMV / w.CELVOL[n]);
    w.lately[n] = std::max(C(n), stays * std::max<double>(w.lately[n], t.solute.CONCOLD[n]));
    most = std::max<double>(most, w.lately[n]);
  }
  std::array<std::vector<int>, CLASSES> next;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (water.IBOUND[n] != 0 && w.lately[n] > 1e-3 * most)
      next[std::min(static_cast<int>(4 * std::log2(most / w.lately[n])), CLASSES - 1)].push_back(n);
  w.reached.fill(0);
  std::vector<int> on;
  for (const std::vector<int>& cells : next)
    for (const int start : cells) {
      if (w.reached[start] != 0) continue;
      const Real highest = w.reached[start] = static_cast<Real>(w.lately[start]);
      on.push_back(start);
      while (!on.empty()) {
        const int from = on.back();
        on.pop_back();
        const double trickle = 1e-4 * water.passing(from);
        for (Side side : SIDES) {
          const int to = from + subgrid.step(side);
          if (!subgrid.has(from, side) || w.reached[to] != 0 || water.IBOUND[to] == 0 || -water.inflow(from, side) <= trickle) continue;
          w.reached[to] = highest;
          on.push_back(to);
        }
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

// Both are parts of what a cell holds. Water goes where its concentration is most like that of the cell, and never where such
// water can't come.
void WeightedMove::level(double tooMuch, double tooLittle) {
  double farther = 1;
  const auto allowed = [&](int n, double surplus) { return farther * w.CELVOL[n] * (surplus > 0 ? tooMuch : tooLittle); };
  std::vector<Uneven> uneven;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double surplus = surplusOf(n);
    if (std::abs(surplus) > allowed(n, surplus) && water.IBOUND[n] != 0) uneven.push_back({n, n, surplus, 0, cells[n].SUMWT > 0 ? cells[n].SUMMASS / cells[n].SUMWT : t.solute.CONCOLD[n]});
  }
  std::ranges::sort(uneven, {}, &Uneven::C);
  std::vector<std::array<double, 2>> sums;
  std::vector<int> order;
  for (int level = 0; level < w.pools.levels(); ++level, farther *= 1.1) {
    const auto beyond = [&](const Uneven& u) { return std::max(std::abs(u.surplus) - allowed(u.cell, u.surplus), 0.0); };
    std::erase_if(uneven, [&](const Uneven& u) { return beyond(u) <= 0; });
    if (uneven.empty()) return;
    sums.assign(static_cast<std::size_t>(w.pools.count(level)), {});
    for (Uneven& u : uneven) {
      u.pool = w.pools.poolOf(level, u.pool);
      sums[u.pool][u.surplus > 0] += beyond(u);
    }
    std::vector<Uneven*> givers, takers;
    for (Uneven& u : uneven) {
      const auto& [missing, surplus] = sums[u.pool];
      u.part = beyond(u) * std::min(missing, surplus) / (u.surplus > 0 ? surplus : missing);
      if (u.part > 0) (u.surplus > 0 ? givers : takers).push_back(&u);
    }
    std::ranges::stable_sort(givers, {}, [](const Uneven* u) { return u->pool; });
    std::ranges::stable_sort(takers, {}, [](const Uneven* u) { return u->pool; });
    for (std::size_t i = 0, j = 0; i < givers.size() && j < takers.size();) {
      Uneven &from = *givers[i], &to = *takers[j];
      if (from.pool != to.pool) {
        ++(from.pool < to.pool ? i : j);
        continue;
      }
      const double W = std::min(from.part, to.part);
      if (from.C <= 1.2 * w.reached[to.cell] || from.C <= 0) {
        const double mass = cells[from.cell].take(W, cells[from.cell].lateShare);
        if (particles.NPCELL[to.cell] > 0) giveTo(to.cell, W, mass, cells[to.cell].lateShare);
        else addOne(to.cell, W, mass);
        from.surplus -= W, to.surplus += W;
      }
      from.part -= W, to.part -= W;
      if (from.part <= 1e-9 * w.CELVOL[from.cell]) ++i;
      if (to.part <= 1e-9 * w.CELVOL[to.cell]) ++j;
    }
  }
}

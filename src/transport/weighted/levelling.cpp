// Cells that hold far too much water, and others far too little.
#include <bit>

#include "transport/weighted/weightedmove.h"

// Without particles a cell has what it had.
double WeightedMove::meanOf(int n) const {
  return cells[n].SUMWT > 0 ? cells[n].SUMMASS / cells[n].SUMWT : double{t.solute.CONCOLD[n]};
}

// Where solute is, and where water takes it from there. What has just left a cell counts in part: the particles of a plume leave
// in rows, and its edge doesn't jump.
void WeightedMove::findReached() {
  double most = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double before = std::max<double>(w.lately[n], t.solute.CONCOLD[n]);
    double& C = w.lately[n];
    C = meanOf(n);
    if (C < before) C = std::max(C, before / (1 + water.passing(n) * TIMV / w.CELVOL[n]));
    most = std::max(most, C);
  }
  const double trace = 1e-3 * most;  // such a concentration can be anywhere
  // From the highest concentrations down, four steps to an octave.
  std::array<std::vector<int>, 40> starts;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (water.IBOUND[n] != 0 && w.lately[n] > trace)
      starts[static_cast<std::size_t>(4 * std::log2(most / w.lately[n]))].push_back(n);
  w.reached.fill(0);
  std::vector<int> next;
  const auto reach = [&](int n, Real C) {
    if (w.reached[n] == 0 && water.IBOUND[n] != 0) w.reached[n] = C, next.push_back(n);
  };
  for (const std::vector<int>& alike : starts)
    for (const int start : alike) {
      reach(start, static_cast<Real>(w.lately[start]));
      while (!next.empty()) {
        const int from = next.back();
        next.pop_back();
        for (Side side : SIDES)
          if (w.onward[from] >> static_cast<int>(side) & 1) reach(from + subgrid.step(side), w.reached[from]);
      }
    }
  for (Real& C : w.reached.all()) C = std::max(C, static_cast<Real>(trace));
}

// What a cell will have too much when sinks have got their water.
double WeightedMove::surplusOf(int n) const {
  const double Q = w.carryingSinks(n, sources, options) + w.BDYSNK[n] + (options.AGER ? 0 : std::min(sources.ETFLOW[n], 0.0));
  const double SUMWT = cells[n].SUMWT;  // it can't give more
  return std::min(SUMWT, SUMWT + Q * TIMV + cells[n].WTLEFT - w.due(n, t.moves.ahead()));
}

// Particles are few. Of those that leave an injection well, two may go to one outlet and none to the next one, move after
// move: there they would pile up, and here they would be missing. So what cells have beyond a third too much goes to those that
// lack more than half. Rows of particles that cross a face make less of a difference, and go on as they are. But where a cell has
// more than two others could hold, all take it that lack some, and where one owes so much, all give.
void WeightedMove::levelOut() {
  const int IMOV = t.moves.IMOV;
  if (std::has_single_bit(static_cast<unsigned>(IMOV)))
    w.pools.connect(subgrid, water, w.CELVOL, std::min(IMOV, t.moves.NMOV + 1 - IMOV) * TIMV);
  for (int n = 0; n < subgrid.nodes(); ++n) w.surplus[n] = water.IBOUND[n] != 0 ? surplusOf(n) : 0;
  exchange(1. / 3, 0.5);
  bool owes = false, floods = false;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    owes |= w.surplus[n] < -2 * w.CELVOL[n];
    floods |= w.surplus[n] > 2 * w.CELVOL[n];
  }
  if (owes) exchange(0, 1);
  if (floods) exchange(1, 0);
}

// Between those that have more than `tooMuch` too much, and those that lack more than `tooLittle`, as parts of what they hold. The
// nearest come first; the farther water has to go, the more it takes.
void WeightedMove::exchange(double tooMuch, double tooLittle) {
  double farther = 1;
  const auto beyond = [&](int n) {
    const double surplus = w.surplus[n];
    return std::abs(surplus) - farther * w.CELVOL[n] * (surplus > 0 ? tooMuch : tooLittle);
  };
  std::vector<Uneven> uneven;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (w.surplus[n] != 0 && beyond(n) > 0)
      uneven.push_back({n, n, meanOf(n)});
  std::ranges::stable_sort(uneven, {}, &Uneven::C);
  for (int level = 0; level < w.pools.levels(); ++level, farther *= 1.1) {
    std::erase_if(uneven, [&](const Uneven& u) { return beyond(u.cell) <= 0; });
    if (uneven.empty()) return;
    struct Sum {
      double surplus = 0, missing = 0;
    };
    std::vector<Sum> sums(static_cast<std::size_t>(w.pools.count(level)));
    for (Uneven& u : uneven) {
      u.pool = w.pools.poolOf(level, u.pool);
      (w.surplus[u.cell] > 0 ? sums[u.pool].surplus : sums[u.pool].missing) += beyond(u.cell);
    }
    std::vector<Uneven> givers, takers;
    for (Uneven u : uneven) {
      const auto& [surplus, missing] = sums[u.pool];
      const bool gives = w.surplus[u.cell] > 0;
      u.part = beyond(u.cell) * std::min(1.0, gives ? missing / surplus : surplus / missing);
      if (u.part > 0) (gives ? givers : takers).push_back(u);
    }
    match(givers, takers);
  }
}

// In each pool the lowest concentrations go to those that have the lowest. Nobody gets what the water couldn't bring.
void WeightedMove::match(std::vector<Uneven>& givers, std::vector<Uneven>& takers) {
  for (auto* list : {&givers, &takers}) std::ranges::stable_sort(*list, {}, &Uneven::pool);
  for (auto from = givers.begin(), to = takers.begin(); from != givers.end() && to != takers.end();) {
    if (from->pool != to->pool) {
      ++(from->pool < to->pool ? from : to);
      continue;
    }
    if (from->C > 1.2 * w.reached[to->cell]) {  // nor does it get any of the others, which have more
      ++to;
      continue;
    }
    const double W = std::min(from->part, to->part);
    CellBalance& gives = cells[from->cell];
    const double mass = gives.take(W, gives.lateShare);
    if (particles.NPCELL[to->cell] > 0) giveTo(to->cell, W, mass, cells[to->cell].lateShare);
    else addOne(to->cell, W, mass);
    w.surplus[from->cell] -= W, w.surplus[to->cell] += W;
    from->part -= W, to->part -= W;
    const bool given = from->part <= 0;
    if (to->part <= 0) ++to;
    if (given) ++from;
  }
}

#include "driver/headsearch.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "flow/easing.h"
#include "flow/flowterms.h"
#include "flow/wetting.h"
#include "stress/hfb.h"
#include "stress/rch.h"

HeadSearch::HeadSearch(Run& r)
    : r(r), p(*r.pass), grid(r.grid), solver(*r.solvers.front()), steady(p.time.steady()), HCLOSE(r.solvers.back()->HCLOSE),
      next(solver.solvesEachTime() ? 15 : 60) {
  constexpr long MOST_WORK = 2'400'000'000;  // cells in steps that solve equations: two minutes
  p.flow.easing = nullptr, p.easing.reset();
  if (!UnsymmetricEquations::canEliminate(grid) || p.flow.MXITER == 1) return;
  left = std::min(r.pes ? 3000L : 30'000L, MOST_WORK / grid.nodes());  // estimated values that lead nowhere are soon given up
  searchesAll = grid.nodes() < 30'000;  // that takes no time there
  IBOUND = p.flow.IBOUND;
  const bool isFirst = p.time.stepCount == 1;  // starting heads say where it is dry
  for (int n = 0; n < grid.nodes(); ++n) {
    const bool isDry = IBOUND[n] == 0 || (isFirst && IBOUND[n] > 0 && p.flow.HOLD[n] <= grid.bottomOf(n));
    if (!isDry || !hasTable(n)) continue;
    if (p.flowPackage->canBecomeWet(n)) IBOUND[n] = WAS_DRY;
    else if (!steady) IBOUND[n] = 0;
  }
}

// ---- When it is needed ----

// How much smaller the changes have become in the last few iterations tells how small they will be after three times as many, or at the end
// of the step with a solver that goes to the heads step by step. Who closes by then needs no search. On large grids a search of all cells
// takes as long as many iterations: it waits for most heads to come to rest.
bool HeadSearch::isDue(const Cells<double>& before) {
  constexpr double BEYOND_ALL = 1e7;  // nothing holds heads that go so far: soon they are no numbers any more
  const int KOUTER = p.flow.KOUTER;
  const double change = std::abs(solver.lastChange().value), last = std::exchange(lastChanges[KOUTER % WINDOW], change);
  if (!canHelp()) return false;
  if (change > BEYOND_ALL) return true;
  if (KOUTER < next) return false;
  const double windows = solver.solvesEachTime() ? 3 : std::max(3., double(solver.MXITER - KOUTER) / WINDOW);
  if (change * std::pow(change / last, windows) <= solver.HCLOSE) return false;
  if (KOUTER < 15 + grid.nodes() / 10'000 && !findMoving(before)) return false;
  next = 2 * KOUTER;
  return true;
}

bool HeadSearch::isInDryColumn(int n) const {
  if (p.noFlow[n]) return false;
  for (n %= grid.plane(); n < grid.nodes(); n += grid.plane())
    if (p.flow.IBOUND[n] != 0) return false;
  return true;
}

// From now on the equation is continuous. At first all cells are full, to see what they conduct then, and whether all have an outlet in steady
// state: those without it are taken out.
void HeadSearch::ease(const MakeEquations& holdRegions) {
  Flow& flow = p.flow;
  if (!p.easing) {
    const Heads before = heads();
    for (int n = 0; n < grid.nodes(); ++n)
      if (IBOUND[n] > 0) flow.putBack(n, grid.topOf(n % grid.plane()));
    holdRegions();
    for (int n = 0; n < grid.nodes(); ++n)
      if (flow.IBOUND[n] == 0) IBOUND[n] = 0;
    p.easing = std::make_unique<Easing>();
    p.easing->fullRow = flow.CONDROW, p.easing->fullColumn = flow.CONDCOL;
    goBack(before);
  }
  flow.easing = p.easing.get();
}

// When this cell is dry, no other one gets its rain. Most cells stay dry then, so a film waits in it for rain that may come later.
bool HeadSearch::catchesRain(int n) const {
  const int spot = n % grid.plane();
  return p.rch && !p.noFlow[n] && p.rch->OPTION != 3 && p.rch->cell(spot, grid, p.flow.IBOUND) == n && (!steady || p.rch->RECH[spot] > 0);
}

// Dry cells get a film, while all other water stays where it is. Some would keep it, or pass on what comes from above. Cells that can become
// wet, and were dry before, have a rule of their own.
//
// Wells, lakes and streams keep what they found for the last equations, and their budget goes on from there. So these are made once more for
// the heads that they had been made for, `last`.
std::vector<int> HeadSearch::findThoseThatBelongWet(Cells<double> last, const MakeEquations& makeEquations) {
  struct Trial {
    Flow& flow;
    Flow before = flow;
    ~Trial() { flow = std::move(before); }
  };
  Flow& flow = p.flow;
  const auto findDry = [&] {
    std::vector<int> cells;
    for (int n = 0; n < grid.nodes(); ++n) {
      if (flow.IBOUND[n] != 0 || IBOUND[n] <= 0 || (!overdrawn.empty() && overdrawn[n])) continue;
      const bool waits = (steady ? p.flowPackage->canBecomeWet(n) : followsRule(n)) && !p.flowPackage->isReached(n, flow);
      if (!waits || isInDryColumn(n) || (steady && catchesRain(n))) cells.push_back(n);
    }
    return cells;
  };
  if (findDry().empty()) return {};
  const Trial trial{flow};
  ease(makeEquations);
  const std::vector<int> dry = findDry();  // that have an outlet
  std::vector<int> belong;
  for (const int n : dry) {  // the less water, the less flows off to the sides
    const double thin = nextWet(n, grid, flow) < grid.nodes() ? EASED_THIN : 1e-3 * EASED_THIN;
    flow.putBack(n, headOf(thin, n));
  }
  makeEquations();
  for (const int n : dry) {
    const int above = n - grid.plane();
    const Alone water = alone(n);
    const bool passes = trial.before.IBOUND[above] != 0 && p.flowPackage->flowThrough(Face::Lower, above, flow) > water.rounding;
    if (water.inflow > water.rounding || passes || catchesRain(n)) belong.push_back(n);
  }
  flow.IBOUND = trial.before.IBOUND, flow.HNEW = std::move(last);
  makeEquations();
  return belong;
}

bool HeadSearch::isWrong(const Cells<double>& before, const MakeEquations& makeEquations) {
  if ((found && rests.empty()) || IBOUND.all().empty()) return false;
  try {
    std::vector<int> cells = findThoseThatBelongWet(before, makeEquations);
    std::erase_if(cells, [&](int n) { return found && isSearched(n); });
    const bool helps = canHelp() && p.flow.KOUTER < p.flow.MXITER;
    if (!helps) tellCells(cells, "THE WATER AROUND THEM SHOULD MAKE THEM WET");
    return helps && !cells.empty();
  } catch (const std::bad_alloc&) {  // the run can do without
    return false;
  }
}

// ---- Where heads still move ----

// Marks the columns of cells that rest. Those whose heads move are searched with what lies around them, and are so until the time step ends.
// Where one swings by metres, others follow it by centimetres: they needn't be searched. Tells whether few move.
bool HeadSearch::findMoving(const Cells<double>& before, const std::vector<int>& belongWet) {
  constexpr int AROUND = 3;
  const Flow& flow = p.flow;
  if (searchesAll) return false;
  double least = HCLOSE;
  const auto way = [&](int n) { return std::abs(flow.HNEW[n] - before[n]); };
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0) least = std::max(least, 1e-3 * way(n));
  std::vector<char> others(static_cast<std::size_t>(grid.plane()), true);
  const auto add = [&](int n) {
    const int t = n % grid.plane(), row = t / grid.NCOL, column = t % grid.NCOL;
    for (int i = std::max(row - AROUND, 0); i <= std::min(row + AROUND, grid.NROW - 1); ++i)
      for (int j = std::max(column - AROUND, 0); j <= std::min(column + AROUND, grid.NCOL - 1); ++j) others[i * grid.NCOL + j] = false;
  };
  for (int n = 0; n < grid.nodes(); ++n)
    if (IBOUND[n] > 0 && way(n) > least) add(n);
  std::ranges::for_each(belongWet, add);
  const auto count = std::ranges::count(others, false);
  if (count == 0 || count > grid.plane() / 10) return false;
  for (std::size_t t = 0; t < rests.size(); ++t) others[t] &= rests[t];
  rests = std::move(others);
  return true;
}

// ---- Newton steps ----

// A transient step begins with the water that it has. A steady one begins with full ground: what is too much runs off in a few steps, but rain
// takes long to fill what is empty. All cells get water.
void HeadSearch::start() {
  Flow& flow = p.flow;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (IBOUND[n] == 0 && flow.IBOUND[n] > 0) flow.takeOut(n, flow.HNOFLO);
    if (IBOUND[n] <= 0 || overdrawn[n]) continue;
    const double h = steady ? grid.topOf(n % grid.plane()) : flow.HOLD[n];
    flow.putBack(n, hasTable(n) ? std::max(h, headOf(FILM, n)) : h);
  }
}

HeadSearch::Alone HeadSearch::alone(int n) const {
  const Flow& flow = p.flow;
  const int row = grid.NCOL, layer = grid.plane();
  const double h = flow.HNEW[n];
  Alone a{flow.HCOEF[n] * h - flow.RIGHTSIDE[n], -flow.HCOEF[n], 0};
  const auto from = [&](int m, double C) {
    if (C != 0) a.own += C, a.inflow += C * (flow.HNEW[m] - h);
  };
  from(n - 1, flow.CONDROW[n - 1]), from(n + 1, flow.CONDROW[n]);
  from(n - row, flow.CONDCOL[n - row]), from(n + row, flow.CONDCOL[n]);
  from(n - layer, flow.CONDVERT[n - layer]), from(n + layer, flow.CONDVERT[n]);
  const double b = h - grid.bottomOf(n);
  const bool isFilm = b > 0 && b < EASED_THIN * (grid.topOf(n) - grid.bottomOf(n));  // the last digit of its head is much of what seeps from it
  const double seeps = isFilm ? std::max(0., p.flowPackage->flowThrough(Face::Lower, n, flow)) / b : 0;
  a.rounding = std::numeric_limits<double>::epsilon() * std::abs(h) * (10 * a.own + seeps);
  return a;
}

bool HeadSearch::hasWater(int n) const {
  return p.flow.HNEW[n] >= headOf(10 * THINNEST_EASED, n) || !hasTable(n);
}

double HeadSearch::neverCame(int n) const {
  double Q = 0;
  for (const Face face : FACES) {
    const int last = n - stepTo(face, grid), next = n + stepTo(face, grid);
    const Cells<Real>& C = conductances(face, p.flow);
    if (C[last] != 0 && !hasWater(last)) Q += std::max(0., p.flowPackage->flowThrough(face, last, p.flow));
    if (C[n] != 0 && !hasWater(next)) Q += std::max(0., -p.flowPackage->flowThrough(face, n, p.flow));
  }
  return Q;
}

bool HeadSearch::isEmpty(int n) const {
  if (hasWater(n)) return false;
  const Alone water = alone(n);
  return water.inflow < water.rounding + neverCame(n);
}

// Small steps don't tell that the heads are balanced: the user's solver, which knows less of them, would go farther. One that looks at
// residuals takes one of RCLOSE for as much as a way of HCLOSE.
double HeadSearch::farthestAlone(double RCLOSE) const {
  const double stiffest = RCLOSE > 0 ? RCLOSE / HCLOSE : INFINITY;
  double farthest = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (p.flow.IBOUND[n] <= 0 || !isSearched(n)) continue;
    const auto [inflow, own, rounding] = alone(n);
    if (std::abs(inflow) <= rounding) continue;
    const double off = inflow > 0 ? inflow - neverCame(n) : hasWater(n) ? -inflow : 0;
    if (off > rounding) farthest = std::max(farthest, off / std::min(own, stiffest));
  }
  return farthest;
}

// Moves the heads for which the equations were made, but for cells that are empty: what they lack can't come from those below. Returns the
// largest change.
double HeadSearch::step(Newton& newton, ConductanceChanges& changes, bool oneWay) {
  Flow& flow = p.flow;
  changes.byHead.clear(), changes.byOtherHead.clear();
  p.flowPackage->conductancesByHead(flow, changes.byHead, changes.byOtherHead);
  easeChanges(*p.flowPackage, flow, changes);
  if (p.hfb) differentiateBarriersByHead(*p.hfb, *p.flowPackage, flow, changes);
  const Cells<int> all = flow.IBOUND;
  for (int n = 0; n < grid.nodes(); ++n)
    if (all[n] > 0 && (!isSearched(n) || isEmpty(n))) flow.IBOUND[n] = -1;  // their heads are given
  const double change = newton.step(*p.flowPackage, changes, oneWay, flow);
  flow.IBOUND = all;
  return change;
}

// Takes so many steps at the most. Where some of one kind don't get much nearer, those of the other kind follow. Heads that aren't found stay
// where they were.
bool HeadSearch::balance(const MakeEquations& makeEquations, int most) {
  constexpr int TURN = 6;
  Flow& flow = p.flow;
  const double least = rounding(flow.HNEW);
  const Heads before = heads();
  Newton newton(grid, left);
  ConductanceChanges changes(grid);
  bool isBalanced = false, oneWay = false;
  double first = 0;
  flow.easing->leftOut = rests;  // until all equations are made again
  makeEquations();
  for (int n = 1; n <= most && !isBalanced && !newton.isTired(); ++n) {
    const double change = step(newton, changes, oneWay);
    makeEquations();
    const double RCLOSE = change > 10 * least ? r.solvers.back()->RCLOSE : 0;  // else the heads of films have no digits left for it
    const double off = std::max(change, 2 * farthestAlone(RCLOSE));
    isBalanced = off <= std::max(HCLOSE, 30 * least);
    if (n % TURN == 1) first = off;
    if (n % TURN == 0 && off > 0.1 * first) oneWay = !oneWay;
  }
  left = newton.left();
  if (!isBalanced) goBack(before);
  return isBalanced;
}

// What is at rest is what a long time leads to. Cells get storage: so much that no head goes much farther in a step than a fifth of the way to the
// bottom of its cell. As heads come to rest it fades out. Where they creep for long, whether they are near is tried less and less often.
bool HeadSearch::waitLong(const MakeEquations& makeEquations) {
  constexpr int MOST = 400;
  constexpr double FARTHEST = 0.2;
  Flow& flow = p.flow;
  const Heads before = heads();
  double& delay = flow.easing->delay;
  const auto heightOf = [&](int n) { return std::max<double>(grid.topOf(n), flow.HNEW[n]) - grid.bottomOf(n) + 1e-3; };
  makeEquations();
  double largest = 0;  // storage that keeps every head from changing by more than its cell's height
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0 && hasTable(n)) largest = std::max(largest, std::abs(alone(n).inflow) / grid.areaOf(n) / heightOf(n));
  const double least = 1e-7 * largest;
  delay = largest;
  for (int n = 0, next = 0; n < MOST && left > 0; next = 2 * n, delay = least) {
    makeEquations();
    {
      Newton newton(grid, left);
      ConductanceChanges changes(grid);
      for (; n < MOST && (n <= next || delay > least) && !newton.isTired(); ++n) {
        const Cells<double> HNEW = flow.HNEW;
        step(newton, changes, true);
        double way = 0;
        for (int m = 0; m < grid.nodes(); ++m)
          if (flow.IBOUND[m] > 0 && hasTable(m)) way = std::max(way, std::abs(flow.HNEW[m] - HNEW[m]) / heightOf(m));
        delay = std::max(least, delay * std::clamp(way / FARTHEST, 0.3, 4.));
        makeEquations();
      }
      left = newton.left();
    }
    delay = 0;
    if (balance(makeEquations, FAR)) return true;
  }
  delay = 0;
  goBack(before);
  return false;
}

bool HeadSearch::findFromAnywhere(const MakeEquations& makeEquations) {
  Easing& easing = *p.easing;
  start();
  easing.upstream = 1;
  do {
    if (!balance(makeEquations, 2 * FAR) && !waitLong(makeEquations)) return false;
  } while (dryOverdrawn());

  // The means of the packages come back bit by bit, as long as the heads can be followed. The last hundredth changes little, and comes at once.
  // Where that becomes slow, time may lead to others sooner, or past the few cells that turn over there.
  constexpr double LITTLE = 0.01;
  double known = 1, part = 0.1;  // the least `upstream` with heads, and what of it to try next
  for (const double slow : {0.7, 0.97}) {
    while (known > LITTLE && part < slow && left > 0) {
      easing.upstream = part * known;
      if (balance(makeEquations) || (part > 0.7 && waitLong(makeEquations))) known = easing.upstream, part = std::min(part, 0.5);
      else part = std::sqrt(part);
    }
    easing.upstream = 0;
    if ((known <= LITTLE && balance(makeEquations)) || waitLong(makeEquations)) return true;
    easing.upstream = known;
  }
  makeEquations();  // those of the last try were for other heads
  return known <= LITTLE;  // more would change what the heads are
}

// ---- Dry cells ----

// Cells from which more is taken than comes in. The highest falls dry first, since the next one then gets its rain. In a transient step the last
// one of a column keeps its film: rain may come back, and would be lost.
bool HeadSearch::dryOverdrawn() {
  Flow& flow = p.flow;
  std::vector<int> cells = flow.easing->overdrawn;
  for (int n = 0; n < grid.nodes(); ++n) {
    const bool keepsFilm = !steady && (flow.IBOUND[n + grid.plane()] == 0 || catchesRain(n));
    if (flow.IBOUND[n] > 0 && isEmpty(n) && !keepsFilm && flow.IBOUND[n - grid.plane()] == 0) cells.push_back(n);
  }
  std::erase_if(cells, [&](int n) { return !isSearched(n); });
  for (const int n : cells) flow.takeOut(n, p.flowPackage->HDRY), overdrawn[n] = true;
  return !cells.empty();
}

// Where water would come back into a film that fell dry, or nothing is balanced without it, it stays. Where a well stops with its cell, the
// water around it may rise far: that takes time. Tells whether all is drained.
bool HeadSearch::drain(const MakeEquations& makeEquations) {
  Flow& flow = p.flow;
  while (left > 0) {
    const Heads before = heads();
    bool anyDries = dryOverdrawn();
    for (int n = grid.nodes() - 1; n >= 0; --n)  // each is reached from below
      if (flow.IBOUND[n] > 0 && followsRule(n) && isSearched(n) && !stays[n] && !p.flowPackage->isReached(n, flow))
        flow.takeOut(n, p.flowPackage->HDRY), anyDries = true;
    anyDries |= dryFilms(*p.flowPackage, stays, flow);
    if (!anyDries) return true;
    const bool isBalanced = balance(makeEquations);
    bool anyStays = false;
    const auto stay = [&](int n) {
      if (flow.IBOUND[n] == 0 && before.IBOUND[n] > 0 && !overdrawn[n] && !stays[n]) stays[n] = anyStays = true;
    };
    if (isBalanced) std::ranges::for_each(findThoseThatBelongWet(flow.HNEW, makeEquations), stay);
    else for (int n = 0; n < grid.nodes(); ++n) stay(n);
    if (anyStays) goBack(before), makeEquations();
    else if (!isBalanced && (!rests.empty() || !findFromAnywhere(makeEquations))) return false;
  }
  return false;
}

// ---- All of it ----

void HeadSearch::giveUp() {
  found = false;
  p.flow.easing = nullptr;
}

void HeadSearch::find(const Cells<double>& last, const MakeEquations& makeEquations, const MakeEquations& holdRegions) {
  Flow& flow = p.flow;
  const Heads before = heads();
  try {
    ease(holdRegions);
    flow.easing->upstream = 0;
    const std::vector<int> belongWet = searchesAll ? std::vector<int>() : findThoseThatBelongWet(flow.HNEW, makeEquations);
    found = false;
    overdrawn.assign(static_cast<std::size_t>(grid.nodes()), false), stays = overdrawn;
    next = std::max(next, 2 * flow.KOUTER);
    if (findMoving(last, belongWet)) {
      next = flow.KOUTER + 15;
      for (const int n : belongWet) flow.putBack(n, headOf(FILM, n));
      found = balance(makeEquations) && drain(makeEquations);
    }
    if (!found) {
      rests.clear(), searchesAll = true;
      overdrawn.assign(overdrawn.size(), false), stays = overdrawn;
      if (!steady) start(), found = balance(makeEquations) || waitLong(makeEquations);
      found = (found || findFromAnywhere(makeEquations)) && drain(makeEquations);
    }
  } catch (const std::bad_alloc&) {  // the run can do without
    found = false;
  }
  if (found) tellConversions(before.IBOUND);
  else giveUp(), goBack(before), left = 0;  // from here on the next one would find no more
  handOver(makeEquations);
}

// The user's solver gets all equations. What cells without water lack is next to nothing, and so are the lost digits of films, but they would
// move heads.
void HeadSearch::handOver(const MakeEquations& makeEquations) {
  if (p.easing) p.easing->leftOut.clear();
  makeEquations();
  for (int n = 0; found && n < grid.nodes(); ++n) {
    if (p.flow.IBOUND[n] <= 0) continue;
    const Alone water = alone(n);
    if (std::abs(water.inflow) <= water.rounding || isEmpty(n)) p.flow.RIGHTSIDE[n] += water.inflow;
  }
}

void HeadSearch::keep(const Cells<double>& balanced) {
  for (int n = 0; found && n < grid.nodes(); ++n) {
    if (p.flow.IBOUND[n] <= 0) continue;
    if (isSearched(n)) p.flow.HNEW[n] = balanced[n];
    if (!hasWater(n)) p.flow.HNEW[n] = headOf(THINNEST_EASED, n);
  }
}

void HeadSearch::follow(const Cells<double>& before, const MakeEquations& makeEquations) {
  if (!canHelp()) return;
  if (!rests.empty() && p.flow.KOUTER >= next) searchesAll = true, rests.clear(), next = 2 * p.flow.KOUTER;
  if (!rests.empty()) findMoving(before);
  if (!balance(makeEquations) || !drain(makeEquations)) giveUp();  // it was no state to stay in
  handOver(makeEquations);
}

void HeadSearch::tellConversions(const Cells<int>& before) {
  if (p.easing->upstream > 0)
    r.units.warn(r.units.LIST, "('NO HEADS WERE FOUND THAT FIT THE MEANS BETWEEN CELLS ALONE:',F7.4,' PERCENT OF THE WATER FLOW AS THE DEPTH',/,"
                               "' OF THE HIGHER ONE LETS THEM')"_f, 100 * p.easing->upstream);
  for (int k = 1; k <= grid.NLAY; ++k) {
    Conversions conversions(*p.flowPackage, k, p.time, p.flow, r.units);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if ((before[n] == 0) != (p.flow.IBOUND[n] == 0)) conversions.add(before[n] == 0 ? "WET" : "DRY", n);
    conversions.print();
  }
  std::vector<int> cells;
  for (int n = 0; n < grid.nodes(); ++n)
    if (overdrawn[n] && p.flowPackage->canBecomeWet(n)) cells.push_back(n);
  tellCells(cells, "MORE IS TAKEN FROM THEM THAN COMES IN");
}

void HeadSearch::tellCells(const std::vector<int>& cells, std::string_view why) const {
  if (cells.empty()) return;
  const Place at = grid.place(cells.front());
  r.units.warn(r.units.LIST, "(I8,' CELLS STAY DRY IN THIS TIME STEP: ',A,/,' THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6)"_f,
               cells.size(), why, at.layer, at.row, at.column);
}

#include <cmath>
#include <iomanip>
#include <sstream>

#include "surface/lakbalance.h"
#include "surface/laksystems.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

// ---- Stage ----

void move(Lake& lake, const StageSearch& s, const LakeBalance& balance) {
  lake.step = s.solution == StageSearch::Within ? s.stage - lake.LAKSTAGE : 0;
  lake.LAKSTAGE = s.stage;
  const bool ranDry = s.solution == StageSearch::Below && balance.lower == lake.LAKBOTTOM;
  lake.outOfBounds = s.solution != StageSearch::Within && !ranDry;
}

// A dry lake gives what it gets.
void shareOut(Lake& lake, double fromStreams, const Lak& lak, const Sfr* sfr, const Time& time) {
  lake.share = 1;
  if (time.steady()) lake.supply = INFINITY;
  if (!lake.isDry()) return;
  Lak::Flows rates = waterAt(lake.LAKSTAGE, lake, lak.weight(time), lak).rates;
  rates.fromStreams = fromStreams;
  rates.fromLakes = lake.spilled;
  rates.toStreams = outflowAt(lake.LAKSTAGE, lake, sfr, time.steady()).flow;
  if (time.steady()) lake.supply = rates.received();
  lake.share = ration(rates, time.steady() ? 0 : lake.LAKVOLOLD / time.DELT);
}

// ---- Levels that follow the heads ----

// Adds what the level of a lake does to that which it has in common with others.
void join(const Lake& lake, const Lak& lak, const Sfr* sfr, const Time& time, const Flow& flow, Lak::Level& level) {
  const double weight = lak.weight(time), pressing = weightedStage(lake.LAKSTAGE, lake, weight);
  const LakeBalance balance(lake, lak, sfr, time);
  level.stiffness += balance.at(lake.LAKSTAGE).slope;
  level.floor = std::max(level.floor, balance.lower);
  for (const int n : lake.interfaces) {
    const Interface& f = lak.interfaces[n];
    if (f.C == 0 || flow.IBOUND[f.ground] <= 0 || (f.isBed() ? lake.LAKSTAGE : pressing) <= f.bottom) continue;
    const double C = seepage(f, lake.LAKSTAGE, lake, weight, lak).slope;
    if (C <= 0) continue;
    level.faces.push_back({n, C});
    level.floor = std::max(level.floor, f.bottom);
  }
}

bool follows(const Lake& lake) {
  return lake.exists() && !lake.isDry() && lake.share == 1 && !lake.outOfBounds;
}

// The highest of the sills below the level that lakes have in common with the center lake.
double highestSill(int center, const Lak& lak) {
  double highest = -INFINITY;
  for (const Lak::System& system : lak.systems)
    for (const Lak::System::Sublake& s : system.sublakes)
      if (system.center == center && lak.lakes[s.lake].level == center) highest = std::max<double>(highest, s.LAKSILL);
  return highest;
}

void shareLevels(Lak& lak, const Sfr* sfr, const Time& time, Flow& flow) {
  lak.levels.clear();
  for (int n = 1; n <= lak.NLAKES; ++n) {
    Lak::Level level;
    bool all = true;
    for (int m = 1; m <= lak.NLAKES; ++m) {
      if (lak.lakes[m].level != n) continue;
      all &= follows(lak.lakes[m]);
      level.lakes.push_back(m);
    }
    if (!all) continue;
    for (const int m : level.lakes) join(lak.lakes[m], lak, sfr, time, flow, level);
    if (level.faces.empty() || !(level.stiffness > 0)) continue;
    for (const auto& [face, C] : level.faces) flow.members.push_back({lak.interfaces[face].ground, C});
    const double weight = lak.weight(time), stage = lak.lakes[level.lakes.front()].LAKSTAGE;
    level.floor = std::min(std::max(level.floor, highestSill(n, lak)), stage);
    flow.levels.push_back({flow.members.size(), level.stiffness / weight, weight * (stage - level.floor)});
    lak.levels.push_back(std::move(level));
  }
}

// ---- Streams that begin in a lake ----

// Calls work(segment, supply) for the streams that begin in a lake. They get what they ask for one after another.
template <class Streams, class Work>
void forOutlets(const Lake& lake, Streams* sfr, Work work) {
  double supply = lake.supply;
  for (const int n : lake.LAKSEGOUT) {
    auto& s = sfr->segments[n];
    work(s, supply);
    supply -= std::clamp<double>(s.QINFLOW, 0, supply);
  }
}

// Streams are routed before the lakes: what these have now reaches them in the next iteration.
void keep(Lake& lake, Sfr* sfr) {
  lake.left = lake.LAKSTAGE;
  forOutlets(lake, sfr, [&](Sfr::Segment& s, double supply) {
    s.LAKSTAGEOUT = overflow(lake, s, *sfr);
    s.lakeSupply = supply;
  });
}

}  // namespace

void GWF1LAK3AD(Lak& lak, Sfr* sfr, const Time& time) {
  for (Lake& lake : lak.lakes) {
    if (lake.exists()) lake.LAKSTAGE = std::max(lake.LAKSTAGE, lake.LAKBOTTOM);
    lake.LAKSTGOLD = lake.LAKSTAGE;
    lake.LAKVOL = lake.LAKVOLOLD = volumeAt(lake.LAKSTAGE, lake, lak);
    lake.outOfBounds = false, lake.violations = 0;
    lake.step = 0;
    lake.supply = !lake.exists() ? 0 : time.steady() ? INFINITY : lake.LAKVOLOLD / time.DELT;
    keep(lake, sfr);
  }
}

namespace {

// The stages of connected lakes are found together.
std::vector<int> lakesWith(int number, const Lak& lak) {
  const auto exists = [&](int n) { return lak.lakes[n].exists(); };
  for (const Lak::System& system : lak.systems) {
    std::vector<int> all = {system.center};
    for (const Lak::System::Sublake& s : system.sublakes) all.push_back(s.lake);
    if (std::ranges::count(all, number) > 0 && std::ranges::all_of(all, exists)) return all;
  }
  return {number};
}

void solveStages(const std::vector<int>& numbers, Lak& lak, const Sfr* sfr, const Time& time) {
  std::vector<LakeBalance> balances;
  std::vector<StageSearch> found;
  for (const int n : numbers) {
    Lake& lake = lak.lakes[n];
    lake.level = n, lake.spilled = 0;
    balances.emplace_back(lake, lak, sfr, time);
    found.push_back(findStage(balances.back(), lake.LAKSTAGE, lak.NSSITR, lak.SSCNCR));
  }
  if (numbers.size() > 1) levelOut(numbers, balances, lak, found);
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    Lake& lake = lak.lakes[numbers[i]];
    move(lake, found[i], balances[i]);
    shareOut(lake, balances[i].fromStreams, lak, sfr, time);
    lake.search = found[i];
  }
}

}  // namespace

void GWF1LAK3FM(Lak& lak, const Sfr* sfr, const Grid& grid, const Time& time, Flow& flow) {
  if (lak.interfaces.empty()) return;
  lookAtAquifer(lak, grid, flow);
  for (Lake& lake : lak.lakes) lake.LAKSTAGE = lake.left, lake.search = {};
  for (int n = 1; n <= lak.NLAKES; ++n)
    if (lak.lakes[n].exists() && lak.lakes[n].search.passes == 0)
      solveStages(lakesWith(n, lak), lak, sfr, time);
  for (const Interface& f : lak.interfaces) {
    if (f.C == 0 || flow.IBOUND[f.ground] <= 0) continue;
    const Lake& lake = lak.lakes[f.lake];
    Inflow q = seepage(f, lake.LAKSTAGE, lake, lak.weight(time), lak);
    if (lake.share < 1 && q.at(f.h) > 0) q = {.rate = q.at(f.h) * lake.share};
    addInflow(q, f.ground, flow);
  }
  shareLevels(lak, sfr, time, flow);
}

namespace {

// The heads may not be right yet: the lake stays at its bound, and they get another chance.
void countViolations(Lake& lake, Units& units) {
  lake.violations = lake.outOfBounds ? lake.violations + 1 : 0;
  if (lake.outOfBounds && lake.violations <= lake.mostViolations)
    units.write(units.LIST, "(/,1X,'ERROR -- COMPUTED STAGE EXCEEDS SPECIFIED MAXIMUM OR MINIMUM ',F10.2)"_f, lake.LAKSTAGE);
}

void reportSearches(const Lak& lak, int KOUTER, Units& units) {
  const int IOUT = units.LIST;
  int passes = 0;
  bool closed = true;
  for (int n = 1; n <= lak.NLAKES; ++n) {
    if (!lak.lakes[n].exists()) continue;
    const StageSearch& s = lak.lakes[n].search;
    passes = std::max(passes, s.passes);
    closed &= s.closed;
    if (!s.closed)
      units.write(IOUT, "(1X,'ITERATION ',I4,2X,'LAKE ',I4,2X,'NEW STAGE ',1PE14.8,'  DID NOT CONVERGE-- PREVIOUS "
                        "INTERNAL ITERATION STAGE  ',1PE14.8)"_f,
                  KOUTER, n, s.stage, s.previous);
  }
  if (closed) units.write(IOUT, "(1X,'ALL LAKES CONVERGED AFTER ',I3,2X,'ITERATIONS')"_f, passes);
}

}  // namespace

void learn(Lak& lak, Sfr* sfr) {
  if (lak.interfaces.empty()) return;
  for (Lake& lake : lak.lakes) keep(lake, sfr);
}

void tellStages(Lak& lak, int KOUTER, Units& units) {
  if (lak.interfaces.empty()) return;
  for (Lake& lake : lak.lakes) countViolations(lake, units);
  reportSearches(lak, KOUTER, units);
}

void followLast(Lak& lak, const Flow& flow) {
  for (const Lak::Level& level : lak.levels) {
    double gain = 0;
    for (const auto& [face, C] : level.faces) gain += C * (flow.HNEW[lak.interfaces[face].ground] - lak.interfaces[face].h);
    for (const int n : level.lakes) {
      double& stage = lak.lakes[n].LAKSTAGE;
      stage = std::max(stage + gain / level.stiffness, level.floor);
    }
  }
}

// ---- Do lakes, streams and aquifer agree? ----

namespace {

// The first stream that doesn't carry what runs out of the lake yet, at a stage that is as good as the present one.
const Sfr::Segment* firstBehind(const Lake& lake, const Sfr* sfr, double closure) {
  const Sfr::Segment* first = nullptr;
  forOutlets(lake, sfr, [&](const Sfr::Segment& s, double supply) {
    const double taken = s.reaches.front().inflow, flow = overflow(lake, s, *sfr);
    const bool agrees = s.LAKSPECOUT > 0 ? taken <= 1.001 * supply
                                         : std::abs(taken - flow) <= lakeOutflow(*sfr, s, lake.LAKSTAGE + closure).flow - flow;
    if (!first && !agrees) first = &s;
  });
  return first;
}

}  // namespace

bool lakesAtRest(const Lak& lak, const Sfr* sfr, double HCLOSE) {
  const double closure = std::max<double>(lak.SSCNCR, HCLOSE);
  return std::ranges::all_of(lak.lakes, [&](const Lake& lake) {
    return !lake.exists() || (!lake.outOfBounds && std::abs(lake.step) <= closure && !firstBehind(lake, sfr, closure));
  });
}

bool isBeyondBounds(const Lak& lak) {
  return std::ranges::any_of(lak.lakes, [](const Lake& lake) { return lake.violations >= Lake::mostViolations; });
}

void tellBeyondBounds(const Lak& lak, Units& units) {
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Lake& lake = lak.lakes[n];
    if (lake.violations < Lake::mostViolations) continue;
    units.write(units.LIST, "(/,1X,'LAKE',I3,3X,'STAGE REPEATEDLY EXCEEDS ITS BOUNDS--STOPPING EXECUTION',/,1X,'IT ',A,' EVEN AT',G13.6)"_f, n,
                lake.search.solution == StageSearch::Above ? "GETS MORE WATER THAN IT LOSES" : "LOSES MORE WATER THAN IT GETS", lake.LAKSTAGE);
  }
}

std::string whatIsOpen(const Lak& lak, const Sfr* sfr, double HCLOSE) {
  const double closure = std::max<double>(lak.SSCNCR, HCLOSE);
  std::ostringstream text;
  int farthest = 1;
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Lake& lake = lak.lakes[n];
    if (lake.outOfBounds && lake.search.solution == StageSearch::Above)
      text << "Lake " << n << " gets more water than it loses, even at " << lake.LAKSTAGE << ", the highest stage that it may have.\n";
    else if (lake.outOfBounds)
      text << "Lake " << n << " loses more water than it gets, even at " << lake.LAKSTAGE
           << ", the lowest stage that it may have. To let it fall dry, allow all down to its bottom.\n";
    if (std::abs(lake.step) > std::abs(lak.lakes[farthest].step)) farthest = n;
  }
  text << std::setprecision(4);
  if (const double left = std::abs(lak.lakes[farthest].step); text.str().empty() && left > closure)
    text << "Lakes, streams and aquifer don't agree yet: lake " << farthest << " had " << left
         << " to go. That can take many iterations.\n";
  for (int n = 1; n <= lak.NLAKES && text.str().empty(); ++n)
    if (const Sfr::Segment* s = firstBehind(lak.lakes[n], sfr, closure))
      text << "Lakes and streams don't agree yet: " << overflow(lak.lakes[n], *s, *sfr) << " run out of lake " << n
           << ", and segment " << s->NSEG << " got " << s->reaches.front().inflow << ".\n";
  return text.str();
}

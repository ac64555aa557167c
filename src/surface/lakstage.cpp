#include <cmath>
#include <iomanip>
#include <limits>
#include <sstream>

#include "surface/lakwater.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

// ---- Streams ----

// What runs out at a stage. Streams that get a specified flow take no more. A steady-state lake that can't give all of it
// is dry, and remains so while less comes than they ask for.
LakeOutflow outflowAt(double stage, const Lake& lake, const Sfr* sfr, bool steady) {
  LakeOutflow sum;
  for (const int n : lake.LAKSEGOUT) {
    const Sfr::Segment& s = sfr->segments[n];
    const double specified = steady ? double{s.QINFLOW} : s.LAKSPECOUT;
    const LakeOutflow out = specified > 0 ? LakeOutflow{.flow = specified} : lakeOutflow(*sfr, s, stage);
    sum.flow += out.flow, sum.slope += out.slope;
  }
  return sum;
}

namespace {

double inflowOfStreams(const Lake& lake, const Sfr* sfr) {
  double sum = 0;
  for (const int n : lake.LAKSEGIN) sum += sfr->segments[n].outflow;
  return sum;
}

// The water that specified flows can take, one segment after another.
void offer(double supply, const Lake& lake, Sfr& sfr) {
  for (const int n : lake.LAKSEGOUT) {
    Sfr::Segment& s = sfr.segments[n];
    s.lakeSupply = supply;
    supply -= std::clamp<double>(s.QINFLOW, 0, supply);
  }
}

// ---- Stage ----

// What leaves a lake and stays in it beyond what it gets, and how that rises with the stage.
struct Excess { double flow = 0, slope = 0; };

struct Search {
  double stage = 0, previous = 0;
  int passes = 0;
  bool closed = false;
  enum { Within, Below, Above } solution = Within;  // of the balance: between the bounds or beyond them
};

// Newton's method between two bounds, which come closer to each other. The upper one can be infinite.
template <class F>
Search findStage(F excess, double stage, double lower, double upper, int NSSITR, double SSCNCR) {
  Search s{.stage = std::max(std::min(stage, upper), lower)};
  double lo = lower, hi = upper, step = INFINITY;
  bool loKnown = false, hiKnown = false;
  while (s.passes < NSSITR && !s.closed) {
    ++s.passes;
    const Excess x = excess(s.stage);
    const bool rises = x.flow < 0;
    if (x.flow != 0 && s.stage == (rises ? upper : lower)) s.solution = rises ? Search::Above : Search::Below;
    s.closed = x.flow == 0 || s.solution != Search::Within;
    if (s.closed) break;
    if (rises) lo = s.stage, loKnown = true;
    else hi = s.stage, hiKnown = true;

    double next = s.stage - x.flow / x.slope;
    const bool narrow = loKnown && hiKnown, slow = narrow && std::abs(next - s.stage) > 0.5 * step;
    if (!(x.slope > 0 && next >= lo && next <= hi) || slow)
      next = narrow ? (lo + hi) / 2 : rises ? std::min(2 * s.stage - lower + 1, upper) : lower;
    step = std::abs(next - s.stage);
    s.previous = s.stage;
    s.stage = next;
    s.closed = step <= SSCNCR || step == 0;
  }
  return s;
}

// The heads may not be right yet: the lake stays at its bound, and they get another chance.
void warnOutOfBounds(Lake& lake, Units& units) {
  if (++lake.violations > lake.mostViolations) return;
  units.write(units.LIST, "(/,1X,'ERROR -- COMPUTED STAGE EXCEEDS SPECIFIED MAXIMUM OR MINIMUM ',F10.2)"_f,
              lake.LAKSTAGE);
}

// Lake and aquifer follow each other, in steps that can be a small part of the way they have to go. Two steps tell how
// far that is, provided that the heads have come to rest after each: some solvers need many iterations for that.
void follow(Lake& lake, double stage, double lower, double upper) {
  constexpr double noise = 4 * std::numeric_limits<Real>::epsilon();  // of heads, whose equations are stored as Reals
  Lak::Approach& a = lake.approach;
  const double distance = stage - lake.LAKSTAGE, change = distance - a.seen;
  if (std::abs(distance) <= noise * std::abs(stage)) return void(a = {});
  a.seen = distance;
  if (!a.patient && a.reach > 1 && std::abs(distance) > std::abs(a.distance)) a.patient = true, a.step = 0;
  if (a.patient && std::abs(change) > 0.1 * std::abs(distance)) return;

  const double reach = a.step != 0 ? a.step / (a.distance - distance) : 1;
  a.reach = reach > 1 ? std::min(reach, 10 * a.reach) : 1;
  const double next = std::max(std::min(lake.LAKSTAGE + a.reach * distance, upper), lower);
  a.distance = distance;
  a.step = next - lake.LAKSTAGE;
  lake.LAKSTAGE = next;
}

Search solveStage(Lake& lake, const Lak& lak, Sfr* sfr, const Time& time, bool levelsFollow, Units& units) {
  const bool steady = time.steady();
  const double weight = lak.weight(time), fromStreams = inflowOfStreams(lake, sfr);
  const auto excess = [&](double stage) {
    const LakeWater w = waterAt(stage, lake, weight, lak);
    const LakeOutflow out = outflowAt(stage, lake, sfr, steady);
    Excess x{.flow = out.flow - fromStreams - w.rates.gain(), .slope = out.slope - w.slope};
    if (steady) return x;
    x.flow += (w.volume - lake.LAKVOLOLD) / time.DELT;
    x.slope += w.area / time.DELT;
    return x;
  };
  const double lower = steady ? std::max(lake.LAKSSMIN, lake.LAKBOTTOM) : lake.LAKBOTTOM;
  const double upper = steady ? std::max(lake.LAKSSMAX, lower) : INFINITY;
  const Search s = findStage(excess, lake.LAKSTAGE, lower, upper, lak.NSSITR, lak.SSCNCR);
  if (s.solution == Search::Within && levelsFollow) {
    lake.approach = {.step = s.stage - lake.LAKSTAGE};
    lake.LAKSTAGE = s.stage;
  } else if (s.solution == Search::Within) {
    follow(lake, s.stage, lower, upper);
  } else {
    lake.LAKSTAGE = s.stage;
    lake.approach = {};
  }
  const bool ranDry = s.solution == Search::Below && lower == lake.LAKBOTTOM;
  if (s.solution == Search::Within || ranDry) lake.violations = 0;
  else warnOutOfBounds(lake, units);
  lake.share = 1;
  double supply = INFINITY;  // of a steady lake
  if (lake.isDry()) {
    Lak::Flows rates = waterAt(lake.LAKSTAGE, lake, weight, lak).rates;
    rates.fromStreams = fromStreams;
    rates.toStreams = outflowAt(lake.LAKSTAGE, lake, sfr, steady).flow;
    supply = rates.received();
    lake.share = ration(rates, steady ? 0 : lake.LAKVOLOLD / time.DELT);
  }
  if (steady && sfr) offer(supply, lake, *sfr);
  return s;
}

void reportSearches(const std::vector<Search>& searches, int KOUTER, Units& units) {
  const int IOUT = units.LIST;
  int passes = 0;
  bool closed = true;
  for (const Search& s : searches) {
    passes = std::max(passes, s.passes);
    closed &= s.closed;
    if (!s.closed)
      units.write(IOUT, "(1X,'ITERATION ',I4,2X,'LAKE ',I4,2X,'NEW STAGE ',1PE14.8,'  DID NOT CONVERGE-- PREVIOUS "
                        "INTERNAL ITERATION STAGE  ',1PE14.8)"_f,
                  KOUTER, &s - searches.data() + 1, s.stage, s.previous);
  }
  if (closed) units.write(IOUT, "(1X,'ALL LAKES CONVERGED AFTER ',I3,2X,'ITERATIONS')"_f, passes);
}

// Streams are routed before the lakes: what runs over the outlets now reaches them in the next iteration.
void overflow(const Lake& lake, Sfr& sfr) {
  for (const int n : lake.LAKSEGOUT) {
    Sfr::Segment& s = sfr.segments[n];
    s.LAKSTAGEOUT = lake.exists() ? lakeOutflow(sfr, s, lake.LAKSTAGE).flow : 0;
  }
}

// The stage follows the heads around the lake at once, where the solver can let it.
void shareLevel(const Lake& lake, const Lak& lak, const Sfr* sfr, const Time& time, Flow& flow) {
  if (!flow.levelsFollow || flow.KOUTER > 12 || lake.isDry() || lake.share < 1 || lake.violations > 0) return;
  const double weight = lak.weight(time), pressing = weightedStage(lake.LAKSTAGE, lake, weight);
  const LakeWater w = waterAt(lake.LAKSTAGE, lake, weight, lak);
  const double stiffness = outflowAt(lake.LAKSTAGE, lake, sfr, time.steady()).slope - w.slope +
                           (time.steady() ? 0 : w.area / time.DELT);
  const std::size_t first = flow.members.size();
  for (const int n : lake.interfaces) {
    const Interface& f = lak.interfaces[n];
    if (f.C == 0 || flow.IBOUND[f.ground] <= 0 || (f.isBed() ? lake.LAKSTAGE : pressing) <= f.bottom) continue;
    const double C = seepage(f, lake.LAKSTAGE, lake, weight, lak).slope;
    if (C > 0) flow.members.push_back({f.ground, C});
  }
  if (flow.members.size() > first) flow.levels.push_back({flow.members.size(), stiffness / weight});
}

}  // namespace

void GWF1LAK3AD(Lak& lak, Sfr* sfr, const Time& time) {
  for (Lake& lake : lak.lakes) {
    if (lake.exists()) lake.LAKSTAGE = std::max(lake.LAKSTAGE, lake.LAKBOTTOM);
    lake.LAKSTGOLD = lake.LAKSTAGE;
    lake.LAKVOL = lake.LAKVOLOLD = volumeAt(lake.LAKSTAGE, lake, lak);
    lake.violations = 0;
    lake.approach = {};
    if (!sfr) continue;
    offer(!lake.exists() ? 0 : time.steady() ? INFINITY : lake.LAKVOLOLD / time.DELT, lake, *sfr);
    overflow(lake, *sfr);
  }
}

void GWF1LAK3FM(Lak& lak, Sfr* sfr, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  if (lak.interfaces.empty()) return;
  lookAtAquifer(lak, grid, flow);
  std::vector<Search> searches;
  for (int n = 1; n <= lak.NLAKES; ++n) {
    Lake& lake = lak.lakes[n];
    searches.push_back(lake.exists() ? solveStage(lake, lak, sfr, time, flow.levelsFollow && flow.KOUTER <= 12, units) : Search{.closed = true});
    if (sfr) overflow(lake, *sfr);
  }
  reportSearches(searches, flow.KOUTER, units);
  for (const Interface& f : lak.interfaces) {
    if (f.C == 0 || flow.IBOUND[f.ground] <= 0) continue;
    const Lake& lake = lak.lakes[f.lake];
    Inflow q = seepage(f, lake.LAKSTAGE, lake, lak.weight(time), lak);
    if (lake.share < 1 && q.at(f.h) > 0) q = {.rate = q.at(f.h) * lake.share};
    addInflow(q, f.ground, flow);
  }
  for (const Lake& lake : lak.lakes)
    if (lake.exists()) shareLevel(lake, lak, sfr, time, flow);
}

// ---- Do lakes, streams and aquifer agree? ----

namespace {

// A stream carries what runs out of the lake at a stage that is as good as the present one.
bool isFollowed(const Sfr::Segment& s, const Lake& lake, const Sfr& sfr, double closure) {
  const double taken = s.reaches.front().inflow;
  if (s.LAKSPECOUT > 0) return taken <= 1.001 * s.lakeSupply;
  return std::abs(taken - s.LAKSTAGEOUT) <= lakeOutflow(sfr, s, lake.LAKSTAGE + closure).flow - s.LAKSTAGEOUT;
}

}  // namespace

bool lakesAtRest(const Lak& lak, const Sfr* sfr, double HCLOSE) {
  const double closure = std::max<double>(lak.SSCNCR, HCLOSE);
  return std::ranges::all_of(lak.lakes, [&](const Lake& lake) {
    const auto follows = [&](int n) { return isFollowed(sfr->segments[n], lake, *sfr, closure); };
    return !lake.exists() || (lake.violations == 0 && lake.approach.left() <= closure &&
                              std::ranges::all_of(lake.LAKSEGOUT, follows));
  });
}

bool isBeyondBounds(const Lak& lak) {
  return std::ranges::any_of(lak.lakes, [](const Lake& lake) { return lake.violations >= Lake::mostViolations; });
}

void requireBounds(const Lak& lak, Units& units) {
  for (int n = 1; n <= lak.NLAKES; ++n) {
    if (lak.lakes[n].violations < Lake::mostViolations) continue;
    units.write(units.LIST, "(1X,'LAKE',I3,3X,'STAGE REPEATEDLY EXCEEDS ITS BOUNDS--STOPPING EXECUTION')"_f, n);
    USTOP();
  }
}

std::string whatIsOpen(const Lak& lak) {
  int farthest = 1;
  for (int n = 1; n <= lak.NLAKES; ++n)
    if (lak.lakes[n].approach.left() > lak.lakes[farthest].approach.left()) farthest = n;
  std::ostringstream text;
  text << std::setprecision(3) << "Lakes, streams and aquifer don't agree yet: lake " << farthest << " had "
       << lak.lakes[farthest].approach.left() << " to go. That can take many iterations.\n";
  return text.str();
}

#include "surface/lakbalance.h"

#include <cmath>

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

double overflow(const Lake& lake, const Sfr::Segment& outlet, const Sfr& sfr) {
  return lake.exists() ? lakeOutflow(sfr, outlet, lake.LAKSTAGE).flow : 0;
}

namespace {

// Streams are routed before the lakes. What runs out of those further up now comes down all the same, as far as can be told.
double surge(int segment, const Lak& lak, const Sfr& sfr) {
  const Sfr::Segment& s = sfr.segments[segment];
  if (s.SEGDIVFROM < 0) return s.LAKSPECOUT > 0 ? 0 : overflow(lak.lakes[-s.SEGDIVFROM], s, sfr) - s.reaches.front().inflow;
  double sum = 0;
  if (s.SEGDIVFROM == 0)
    for (const int t : s.tributaries) sum += surge(t, lak, sfr);
  return sum;
}

double inflowOfStreams(const Lake& lake, const Lak& lak, const Sfr* sfr) {
  double sum = 0;
  for (const int n : lake.LAKSEGIN) sum += std::max(sfr->segments[n].outflow + surge(n, lak, *sfr), 0.);
  return sum;
}

}  // namespace

// ---- Balance ----

LakeBalance::LakeBalance(const Lake& lake, const Lak& lak, const Sfr* sfr, const Time& time)
    : fromStreams(inflowOfStreams(lake, lak, sfr)), lower(lake.LAKBOTTOM), upper(INFINITY), lake(lake), lak(lak), sfr(sfr),
      time(time) {
  if (!time.steady()) return;
  lower = std::max(lake.LAKSSMIN, lake.LAKBOTTOM);
  upper = std::max(lake.LAKSSMAX, lower);
}

LakeBalance::Excess LakeBalance::at(double stage) const {
  const LakeWater w = waterAt(stage, lake, lak.weight(time), lak);
  const LakeOutflow out = outflowAt(stage, lake, sfr, time.steady());
  Excess x{.flow = out.flow - fromStreams - w.rates.gain(), .slope = out.slope - w.slope};
  if (time.steady()) return x;
  x.flow += (w.volume - lake.LAKVOLOLD) / time.DELT;
  x.slope += w.area / time.DELT;
  return x;
}

// Newton's method between two bounds, which come closer to each other. The upper one can be infinite.
StageSearch findStage(const LakeBalance& balance, double stage, int NSSITR, double SSCNCR) {
  const double lower = balance.lower, upper = balance.upper;
  StageSearch s{.stage = std::max(std::min(stage, upper), lower)};
  double lo = lower, hi = upper, step = INFINITY;
  bool loKnown = false, hiKnown = false;
  while (s.passes < NSSITR && !s.closed) {
    ++s.passes;
    const LakeBalance::Excess x = balance.at(s.stage);
    const bool rises = x.flow < 0;
    if (x.flow != 0 && s.stage == (rises ? upper : lower)) s.solution = rises ? StageSearch::Above : StageSearch::Below;
    s.closed = x.flow == 0 || s.solution != StageSearch::Within;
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

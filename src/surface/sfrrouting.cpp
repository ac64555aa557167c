#include "surface/sfrrouting.h"

#include "flow/easing.h"
#include "surface/sfrground.h"
#include "surface/sfrreach.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

double inflowOf(Sfr& sfr, Segment& s) {
  if (s.SEGDIVFROM > 0) return s.diverted;
  if (s.SEGDIVFROM < 0) {
    s.LAKSPECOUT = std::max(std::min<double>(s.QINFLOW, s.lakeSupply), 0.);
    return s.LAKSPECOUT > 0 ? s.LAKSPECOUT : s.LAKSTAGEOUT;
  }
  double sum = 0;
  for (const int t : s.tributaries) sum += sfr.segments[t].outflow;
  return std::max(sum + s.QINFLOW, 0.);
}

double divertedFlow(const Segment& s, double Q) {
  const double wanted = std::max<double>(s.QINFLOW, 0);
  switch (s.IPRIOR) {
    case -1: return s.refused ? 0 : std::min(wanted, Q);  // all or nothing
    case -2: return wanted * Q;                           // a part
    case -3: return std::max(Q - wanted, 0.);             // what is above the wanted flow, which stays
    default: return std::min(wanted, Q);                  // what there is
  }
}

namespace {

// Recharge of a water table at h. A higher one would meet the water above it, too. The cell must keep some of its own
// storage for the heads to come to rest.
Inflow meetingWater(double recharge, const std::vector<Reach::Subcell>& subcells, const Reach& r, double h, double DELT,
                    const Flow& flow) {
  double met = 0;
  for (const Reach::Subcell& c : subcells) met += (c.waves.front().theta - r.soil.THRES) * c.width * r.length;
  const double most = std::max(-0.9 * flow.HCOEF[r.ground], 0.);
  return {.rate = recharge / DELT, .slope = -std::min(met / DELT, most), .level = h};
}

void keep(Sfr& sfr) {
  for (Reach& r : sfr.reaches) r.left = {r.stage, r.root};
  for (Segment& s : sfr.segments) s.left = {s.diverted, s.outflow};
}

}  // namespace

void GWF1SFR2AD(Sfr& sfr) {
  for (Reach& r : sfr.reaches) r.drying.times = 0;
  for (Segment& s : sfr.segments) s.refused = false, s.refusal = {};
  keep(sfr);
}

void GWF1SFR2FM(Sfr& sfr, const Grid& grid, const Time& time, Flow& flow) {
  for (Segment& s : sfr.segments) s.diverted = s.left.diverted, s.outflow = s.left.outflow;
  sfr.unclosed.clear();
  std::vector<Reach::Subcell> subcells;  // a copy: the water in the ground moves on when the heads are found
  const auto work = [&](Reach& r, const Segment& s) {
    const Below below = lookBelow(r, sfr, grid, time, flow);
    r.stage = r.left.stage, r.root = r.left.root;
    const Search search = findStage(r, s, below, sfr);
    if (!search.closed) sfr.unclosed.push_back({r.segment, r.number, search.step, search.previous});
    r.lost = follow(r, s, below, sfr);
    if (!below.leaks) return;
    const bool sinks = below.unsaturated && !time.steady();
    if (!sinks) addInflow(r.lost, r.ground, flow);
    if (r.subcells.empty() || time.steady()) return;
    subcells = r.subcells;
    const double recharge = SGWF1SFR2UZCELL(subcells, r, sinks ? r.leakage : 0, below.h, time.DELT, sfr.NTRAILWAVES);
    addInflow(meetingWater(recharge, subcells, r, below.h, time.DELT, flow), r.ground, flow);
  };
  route(sfr, work, decide<Segment>);
}

void learn(Sfr& sfr, const Flow& flow, Units& units) {
  for (const Sfr::Unclosed& u : sfr.unclosed)
    units.write(units.LIST, "(/,/,5X,'*** WARNING *** SFR FAILED TO CONVERGE FOR SEGMENT ',I6,' REACH NO. ',I6,"
                            "' AQUILEX ITERATION IS ',I6,' LAST ITERATION ',G20.10,' PREVIOUS ITERATION ',G20.10)"_f,
                u.segment, u.number, flow.KOUTER, u.step, u.previous);
  for (Reach& r : sfr.reaches) r.drying.learn(r.stage <= r.top, leaps(flow));
  for (Segment& s : sfr.segments) s.refusal.learn(s.refused);
  keep(sfr);
}

// ---- Small changes ----

std::vector<FollowingReach> followingReaches(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow) {
  std::vector<FollowingReach> all;
  const Real DLEAK = std::exchange(sfr.DLEAK, sfr.DLEAK / 1e6F);  // differences are taken of what comes out
  for (Reach& r : sfr.reaches) {
    const Segment& s = sfr.segments[r.segment];
    const Below below = lookBelow(r, sfr, grid, time, flow);
    const auto route = [&](double Q, double h) {
      Reach changed = r;
      changed.inflow = Q;
      Below b = below;
      b.h = h;
      findStage(changed, s, b, sfr);
      shareWater(changed, s, b);
      return std::pair(changed.leakage, changed.outflow);
    };
    FollowingReach f;
    const double Q = r.inflow, dQ = 1e-5 * std::max({Q, r.outflow, 1e-6}), low = std::max(Q - dQ, 0.), dh = 1e-6;
    const auto [leakageOfMore, outflowOfMore] = route(Q + dQ, below.h);
    const auto [leakageOfLess, outflowOfLess] = route(low, below.h);
    f.leakageByInflow = (leakageOfMore - leakageOfLess) / (Q + dQ - low);
    f.outflowByInflow = (outflowOfMore - outflowOfLess) / (Q + dQ - low);
    if (below.leaks && !(below.unsaturated && !time.steady())) {  // else it takes its time to the water table
      const auto [leakageAbove, outflowAbove] = route(Q, below.h + dh);
      const auto [leakageBelow, outflowBelow] = route(Q, below.h - dh);
      f.cell = r.ground;
      f.leakageByHead = (leakageAbove - leakageBelow) / (2 * dh);
      f.outflowByHead = (outflowAbove - outflowBelow) / (2 * dh);
      f.inMatrix = r.lost.slope;
    }
    all.push_back(f);
  }
  sfr.DLEAK = DLEAK;
  return all;
}

Numbered<double> followDownstream(const Sfr& sfr, std::span<FollowingReach> reaches, std::span<const double> below,
                                  const Numbered<double>& fromLakes) {
  Numbered<double> outflow(sfr.NSS), diverted(sfr.NSS);
  for (const int n : sfr.order) {
    const Segment& s = sfr.segments[n];
    double Q = s.SEGDIVFROM > 0 ? diverted[n] : fromLakes[n];
    if (s.SEGDIVFROM == 0)
      for (const int t : s.tributaries) Q += outflow[t];
    for (const Reach& r : s.reaches) {
      const std::ptrdiff_t i = &r - sfr.reaches.data();
      Q = reaches[i].follow(Q, below[i]);
    }
    double carried = s.reaches.back().outflow;
    for (const int d : s.diversions) {
      const Segment& to = sfr.segments[d];
      const double dQ = 1e-3 * std::max(carried, 1e-6);
      diverted[d] = Q * (divertedFlow(to, carried + dQ) - divertedFlow(to, carried - dQ)) / (2 * dQ);
      Q -= diverted[d];
      carried -= to.diverted;
    }
    outflow[n] = Q;
  }
  return outflow;
}

#include "surface/sfrrouting.h"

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

namespace {

// What a diversion takes out of the flow Q.
double divertedFlow(const Segment& s, double Q) {
  const double wanted = std::max<double>(s.QINFLOW, 0);
  switch (s.IPRIOR) {
    case -1: return wanted <= Q ? wanted : 0;  // all or nothing
    case -2: return wanted * Q;                // a part
    case -3: return std::max(Q - wanted, 0.);  // what is above the wanted flow, which stays
    default: return std::min(wanted, Q);       // what there is
  }
}

}  // namespace

void divert(Sfr& sfr, Segment& from) {
  for (const int n : from.diversions) {
    Segment& to = sfr.segments[n];
    to.diverted = divertedFlow(to, from.outflow);
    from.outflow -= to.diverted;
  }
}

namespace {

void warnUnclosed(const Reach& r, const Search& s, int KOUTER, Units& units) {
  units.write(units.LIST, "(/,/,5X,'*** WARNING *** SFR FAILED TO CONVERGE FOR SEGMENT ',I6,' REACH NO. ',I6,"
                          "' AQUILEX ITERATION IS ',I6,' LAST ITERATION ',G20.10,' PREVIOUS ITERATION ',G20.10)"_f,
              r.segment, r.number, KOUTER, s.step, s.previous);
}

// Recharge of a water table at h. A higher one would meet the water above it, too. The cell must keep some of its own
// storage for the heads to come to rest.
Inflow meetingWater(double recharge, const std::vector<Reach::Subcell>& subcells, const Reach& r, double h, double DELT,
                    const Flow& flow) {
  double met = 0;
  for (const Reach::Subcell& c : subcells) met += (c.waves.front().theta - r.soil.THRES) * c.width * r.length;
  const double most = std::max(-0.9 * flow.HCOEF[r.ground], 0.);
  return {.rate = recharge / DELT, .slope = -std::min(met / DELT, most), .level = h};
}

}  // namespace

void GWF1SFR2FM(Sfr& sfr, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  std::vector<Reach::Subcell> subcells;  // a copy: the water in the ground moves on when the heads are found
  route(sfr, [&](Reach& r, const Segment& s) {
    const Below below = lookBelow(r, sfr, grid, time, flow);
    const Search search = findStage(r, s, below, sfr);
    if (!search.closed) warnUnclosed(r, search, flow.KOUTER, units);
    const Inflow lost = shareWater(r, s, below);
    if (!below.leaks) return;
    const bool sinks = below.unsaturated && !time.steady();
    if (!sinks) addInflow(lost, r.ground, flow);
    if (r.subcells.empty() || time.steady()) return;
    subcells = r.subcells;
    const double recharge = SGWF1SFR2UZCELL(subcells, r, sinks ? r.leakage : 0, below.h, time.DELT, sfr.NTRAILWAVES);
    addInflow(meetingWater(recharge, subcells, r, below.h, time.DELT, flow), r.ground, flow);
  });
}

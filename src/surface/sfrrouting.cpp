#include "surface/sfrrouting.h"

#include "surface/sfrground.h"
#include "surface/sfrreach.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

double inflowOf(Sfr& sfr, Segment& s) {
  if (s.SEGDIVFROM > 0) return s.diverted;
  if (s.SEGDIVFROM < 0) {
    s.LAKSPECOUT = std::clamp(double{s.QINFLOW}, 0., s.lakeSupply);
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

}  // namespace

void GWF1SFR2FM(Sfr& sfr, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  std::vector<Reach::Subcell> subcells;  // a copy: the water in the ground moves on when the heads are found
  route(sfr, [&](Reach& r, const Segment& s) {
    const Below below = lookBelow(r, sfr, grid, time, flow);
    const Search search = findStage(r, s, below, sfr);
    if (!search.closed) warnUnclosed(r, search, flow.KOUTER, units);
    Inflow lost = shareWater(r, s, below);
    if (!below.leaks) return;
    if (!r.subcells.empty() && !time.steady()) {
      subcells = r.subcells;
      const double sinking = below.unsaturated ? r.leakage : 0;
      if (below.unsaturated) lost = {};
      lost.rate += SGWF1SFR2UZCELL(subcells, r, sinking, below.h, time.DELT, sfr.NTRAILWAVES) / time.DELT;
    }
    addInflow(lost, r.ground, flow);
  });
}

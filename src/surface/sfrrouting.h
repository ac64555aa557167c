#pragma once
#include "state/followingreach.h"
#include "surface/sfr.h"

// What enters a segment at its upper end.
double inflowOf(Sfr& sfr, Sfr::Segment& segment);
// What a diversion takes out of the flow Q.
double divertedFlow(const Sfr::Segment& diversion, double Q);

// Lets the water run down all segments. work(reach, segment) finds the outflow of a reach from its inflow. Diversions at the
// lower end of a segment are served one after another; decide(diversion, tooMuch) refuses those that want all or nothing.
template <class Work, class Decide>
void route(Sfr& sfr, Work work, Decide decide) {
  for (const int n : sfr.order) {
    Sfr::Segment& s = sfr.segments[n];
    double Q = inflowOf(sfr, s);
    for (Sfr::Reach& r : s.reaches) {
      r.inflow = Q;
      work(r, s);
      Q = r.outflow;
    }
    s.outflow = Q;
    for (const int d : s.diversions) {
      Sfr::Segment& to = sfr.segments[d];
      if (to.IPRIOR == -1) decide(to, to.QINFLOW > s.outflow);
      to.diverted = divertedFlow(to, s.outflow);
      s.outflow -= to.diverted;
    }
  }
}

// What the reaches answer to small changes, once a time step is solved.
std::vector<FollowingReach> followingReaches(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow);
// Lets changes run down the streams: those of the heads below the reaches, and by segment those of what comes from lakes.
// Returns the change of every segment's outflow.
Numbered<double> followDownstream(const Sfr& sfr, std::span<FollowingReach> reaches, std::span<const double> below,
                                  const Numbered<double>& fromLakes);

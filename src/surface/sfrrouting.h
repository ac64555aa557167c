#pragma once
#include "state/followingreach.h"
#include "surface/sfr.h"

// What enters a segment at its upper end.
double inflowOf(Sfr& sfr, Sfr::Segment& segment);
// Serves the diversions at its lower end, one after another.
void divert(Sfr& sfr, Sfr::Segment& segment);

// Lets the water run down all segments. work(reach, segment) finds the outflow of a reach from its inflow.
template <class Work>
void route(Sfr& sfr, Work work) {
  for (const int n : sfr.order) {
    Sfr::Segment& s = sfr.segments[n];
    double Q = inflowOf(sfr, s);
    for (Sfr::Reach& r : s.reaches) {
      r.inflow = Q;
      work(r, s);
      Q = r.outflow;
    }
    s.outflow = Q;
    divert(sfr, s);
  }
}

// What the reaches answer to small changes, once a time step is solved.
std::vector<FollowingReach> followingReaches(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow);
// Lets changes run down the streams: those of the heads below the reaches, and by segment those of what comes from lakes. Returns
// the change of every segment's outflow.
Numbered<double> followDownstream(const Sfr& sfr, std::span<FollowingReach> reaches, std::span<const double> below,
                                  const Numbered<double>& fromLakes);

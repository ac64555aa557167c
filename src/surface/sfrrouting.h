#pragma once
#include "state/followinglevel.h"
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
// Lets what the heads change run down the streams, from lake to lake: s has the sensitivity of every head.
void followHeads(const Sfr& sfr, const std::vector<FollowingReach>& reaches, std::vector<FollowingLevel>& levels,
                 const std::vector<double>& outflowByStage, const std::vector<double>& below,
                 const Cells<double>& s, Cells<Real>& rightSide);

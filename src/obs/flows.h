#pragma once
#include "flow/flowpackage.h"
#include "obs/observations.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ghb.h"
#include "stress/riv.h"
#include "stress/str.h"

// Gains and losses of water that were measured along groups of boundary cells: how much a reach of river gained, or
// what drains gave. A flow out of the aquifer is negative; of constant-head cells it is what they give to their
// neighbours.

// `obs` is missing when the run has no observation process.
void readFlowCounts(BoundaryKind boundary, int IN, Observations* obs, Space& space, Units& units);
// `isOpen`: the package of these boundaries is in use.
void readFlows(FlowFile& file, bool isOpen, Observations& obs, const Grid& grid, const Time& time, Units& units);

// Adds what the flows of a time step have in the observations. Each call looks after the groups of its boundary.
struct FlowStep {
  const Observations& obs;
  const Grid& grid;
  const Time& time;
  const Flow& flow;
  SimulatedValues& simulated;
  Units& units;
};
void OBS1DRN6FM(const Drn& drn, const FlowStep& now);
void OBS1RIV6FM(const Riv& riv, const FlowStep& now);
void OBS1GHB6FM(const Ghb& ghb, const FlowStep& now);
void OBS1STR6FM(const Str& str, const FlowStep& now);
void OBS1BAS6FFM(const FlowPackage& package, const FlowStep& now);
void OBS1DRT1FM(const Drt& drt, const FlowStep& now);

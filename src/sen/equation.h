#pragma once
#include "flow/derivatives.h"
#include "sen/sen.h"
#include "state/time.h"

// The sensitivity equation of a time step: the flow equation, differentiated with respect to a parameter at the heads that
// were found. It has the same matrix. On its right-hand side stands
//
//   what flows change with the parameter while all heads stay: made once for each parameter
//   what conductances and flows change with the heads where the matrix doesn't have it: made anew in every iteration
//
// Both have the sign of Flow::RIGHTSIDE: what a cell gains is subtracted.

// What holds for all parameters of a time step.
void differentiateByHeads(const FlowPackage& flowPackage, const Time& time, const Flow& flow, HeadSensitivities& s);

// The flow between cells, by what the parameter changes of their conductances.
void addConductanceChanges(const FaceValues& byParameter, const FlowPackage& flowPackage, const Flow& flow,
                           Cells<double>& rightSide);
void addCrossFlowChanges(const FaceValues& crossFlows, const Grid& grid, const Flow& flow, Cells<double>& rightSide);
// What is released from storage because the heads at the start of the time step changed: SNEW has their sensitivities.
void addOldStorage(const HeadSensitivities& s, const Grid& grid, const Flow& flow, Cells<double>& rightSide);

// What follows the heads, of which SNEW has the present sensitivities.
void addHeadChanges(const HeadSensitivities& s, const FlowPackage& flowPackage, const Flow& flow, Cells<double>& rightSide);

// The budget of the equation. Its discrepancy is kept for the end of the pass.
void SEN1BAS6BD(const Sen& sen, int IP, const Grid& grid, const Time& time, const Flow& flow, HeadSensitivities& s,
                Units& units);

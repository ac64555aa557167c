#pragma once
#include "sen/pes.h"

// The normal equations of the weighted least-squares problem: which change of the parameters would bring simulated and
// observed values together, if the model were linear.

// Fills LSQMAT (its lower triangle) and GRADVEC. b has the values of all listed parameters in regression space.
void formNormalEquations(Pes& pes, const Sen& sen, const Observations& obs, const SimulatedValues& simulated,
                         const std::vector<double>& b, int ITERPE);

// Scales LSQMAT and solves for PARCHG. Sets `singular` when parameters can't be told apart.
void solveNormalEquations(Pes& pes, Units& units);

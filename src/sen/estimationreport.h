#pragma once
#include "sen/pes.h"

// What an estimation tells while it runs, and at its end.

// Starting values, on the screen.
void SPES1BAS6STARTPR(const Pes& pes, const Sen& sen, const Parameters& parameters, Units& units);

// After each simulation: has the sum of squared weighted residuals come to rest? Then the regression has converged; or
// it goes on with second derivatives.
void testSumOfSquares(Pes& pes, Units& units);

// Parameters about which the observations tell nothing: an estimation stops with them.
void checkComposite(const std::vector<double>& composite, const Sen& sen, const Parameters& parameters, bool estimating,
                    Units& units);
void printSums(const Pes& pes, const Sen& sen, const Parameters& parameters, int ITERPE, Units& units);

// The heads of a time step did not converge, with values that may have been far from good ones.
void SPES1BAS6SETWARN(const Pes& pes, int ITERP, const Time& time, const Grid& grid, const Flow& flow, Units& units);

// The solver failed with a set of values that stands for the edge of their confidence region.
void SPES1BAS6SETERR(const Sen& sen, const Parameters& parameters, int set, Units& units);

// At the end of the regression. `SSUNIT` is the data set of sums, which gets the standard error; 0 without one.
struct FinalPass {
  const Observations& obs;
  const SimulatedValues& simulated;
  const Residuals& residuals;
  int ITERPE;
};
void PES1BAS6OT(Pes& pes, const Sen& sen, const FinalPass& final, int SSUNIT, const Parameters& parameters,
                Units& units);

// How the regression ended, and whether its last simulation can be trusted.
void SPES1BAS6PR(const Pes& pes, bool allConverged, Units& units);

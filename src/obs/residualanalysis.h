#pragma once
#include "obs/residuals.h"

// Are the weighted residuals random, and have they a normal distribution? Where they aren't, the model or the weights
// are wrong, and what statistics say about the parameters can't be relied on.

// The test of runs: residuals that keep their sign for long along the list share a cause.
void SOBS1BAS6RUNS(const Residuals& all, int IOUT, Units& units);

// The weighted residuals in their order, each with the value that a normal distribution would have there: a data set.
void SOBS1BAS6UN(const Observations& obs, const Residuals& all, int unit, Units& units);

// All of this at the end of the run, for the last simulation.
void OBS1BAS6ORDRES(const Observations& obs, const Residuals& all, Units& units);

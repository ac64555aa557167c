#pragma once
#include <array>
#include <vector>

#include "obs/observations.h"

// How far the model is from what was measured: residuals (observed less simulated values), each multiplied by the
// square root of its weight so that all can be compared, and their statistics.

// The kinds of observations in the order of the list. Flows are those of BoundaryKind.
constexpr int OBSERVATIONKINDS = 8;
constexpr int HEADS = 0, PATHS = OBSERVATIONKINDS - 1;
constexpr int kindOf(BoundaryKind boundary) { return 1 + static_cast<int>(boundary); }

// Sums of squared weighted residuals, of which estimation keeps a history.
struct SumsOfSquares {
  std::array<double, OBSERVATIONKINDS> kinds{};
  double observations = 0;  // all of them
  double withPrior = 0;     // and prior information on parameters
};

// All weighted residuals, in the order of the list.
struct Residuals {
  std::vector<int> OBSUSED;      // the observations that take part
  std::vector<double> weighted;  // the residual of each
  double sum = 0;
  int notNegative = 0, negative = 0;
  int runs = 1;  // of residuals with the same sign
  double previous = 0;
  SumsOfSquares SSWR;
};

// The weighted residual of any observation that isn't omitted.
double weightedResidual(const Observations& obs, const SimulatedValues& simulated, int k);

// Prints tables of residuals with their statistics and writes the data sets when `print` is set; otherwise only the
// sums.
Residuals SOBS1BAS6OH(const Observations& obs, const SimulatedValues& simulated, bool print, Units& units);

// The same at the end of a simulation, with the total on the screen.
Residuals OBS1BAS6OT(const Observations& obs, const SimulatedValues& simulated, bool print, Units& units);

// The sums of all passes of an estimation: a data set.
void OBS1BAS6PR1(const Observations& obs, std::span<const SumsOfSquares> history, Units& units);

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

  // Observations that don't count, since their cells are dry, and what they would add at the least. The better a simulation
  // fits without them, the worse it may be.
  int omitted = 0;
  double ofOmitted = 0;
};

// What is known of parameters from elsewhere stands behind the observations: how far the parameters are from it, as those
// who estimate them tell. Values are those of logarithms where parameters are estimated so.
struct PriorResidual {
  std::string name;
  int PLOTSYM = 0;
  double measured = 0, calculated = 0;
  double root = 0;  // of its weight
  bool isLogarithm = false;
  // With their weights:
  double weightedMeasured = 0, weightedCalculated = 0, weighted = 0;
};
struct PriorResiduals {
  std::vector<PriorResidual> equations;   // of independent pieces of information
  std::vector<PriorResidual> correlated;  // of those with covariances
  std::size_t size() const { return equations.size() + correlated.size(); }
  const PriorResidual& operator[](std::size_t i) const {
    return i < equations.size() ? equations[i] : correlated[i - equations.size()];
  }
};

// All weighted residuals, in the order of the list.
struct Residuals {
  PriorResiduals prior;
  std::vector<int> OBSUSED;      // those that take part: observations, and behind them prior information
  std::vector<double> weighted;  // the residual of each
  double sum = 0;
  int notNegative = 0, negative = 0;
  int runs = 1;  // of residuals with the same sign
  double previous = 0;
  SumsOfSquares SSWR;

  std::string_view nameOf(int k, const Observations& obs) const {
    return k < obs.ND() ? obs.list[k].OBSNAM : prior[static_cast<std::size_t>(k - obs.ND())].name;
  }
  int symbolOf(int k, const Observations& obs) const {
    return k < obs.ND() ? obs.list[k].PLOTSYM : prior[static_cast<std::size_t>(k - obs.ND())].PLOTSYM;
  }
};

// The weighted residual of any observation that isn't omitted.
double weightedResidual(const Observations& obs, const SimulatedValues& simulated, int k);

// Prints tables of residuals with their statistics and writes the data sets when `print` is set; otherwise only the
// sums.
Residuals SOBS1BAS6OH(const Observations& obs, const SimulatedValues& simulated, const PriorResiduals& prior, bool print,
                      Units& units);

// The same at the end of a simulation, with the total on the screen unless it is to be left alone.
Residuals OBS1BAS6OT(const Observations& obs, const SimulatedValues& simulated, const PriorResiduals& prior, bool print,
                     bool screen, Units& units);

// The sums of all passes of an estimation: a data set, whose unit it returns for more to be added; 0 without one.
int OBS1BAS6PR1(const Observations& obs, bool hasPrior, std::span<const SumsOfSquares> history, Units& units);

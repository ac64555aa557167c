#pragma once
#include <map>
#include <string_view>

#include "driver/output.h"
#include "driver/run.h"

// What has been told in this pass of dry cells that keep water from flowing: only what is worse is news.
struct ToldCells {
  struct Lost {
    std::size_t cells = 0;
    double part = 0;  // of all water that the package would bring
  };
  std::map<std::string_view, Lost> lost;  // by package
  std::size_t above = 0, around = 0;      // cells that cut off the water there
};

// The phases of a run, in their order. Each is a list of plain calls, package after package; the order differs from phase
// to phase, and each order is meant: it is that of the listing and of the budget table.

// Simulates the model as often as the run needs it: once, or until its parameters fit what was measured.
void runPasses(Run& run);
// Simulates the model once, from the first stress period to the last. ITERP counts the passes from 1.
void runPass(Run& run, int ITERP);

void define(Run& run);         // define.cpp: what is read once for a name file and holds for all passes
void preparePass(Run& run);    // pass.cpp: cell status, starting heads, and the packages' data that hold for all periods
void preparePeriod(Run& run);  // period.cpp: length of the steps, and the stresses of the period that begins
void advance(Run& run);        // step.cpp: what changes with time alone
StepResult solveHeads(Run& run);  // step.cpp: the flow equation, formulated and solved until the heads are at rest
void accountFlows(Run& run);   // budget.cpp: where the water of this time step came from and went to
void readGages(Run& run, double TIME);  // the same file: a line of each gage, and what wells through several layers show.
void showWells(Run& run);               // When the run has solutes, both come after these have moved.
void tellDryCells(const Run& run, ToldCells& told);  // drycells.cpp: what they keep from flowing, after a stress period
void writeLinks(Run& run);     // links.cpp: what other programs are told of the step
void showResults(Run& run, const StepResult& result);  // results.cpp: heads, the budget, and what packages show

// observations.cpp: what was measured is read once; every pass begins with no simulated value and gathers them step by step.
void countObservations(Run& run);
void readObservations(Run& run);
void readPathsInUnits(Run& run);  // once the hydrogeologic units are known
void startObservations(Run& run);
void startDataSets(Run& run);  // once, before the first results: those of an earlier run would be taken for its own
void observe(Run& run);
void observeSensitivities(Run& run, int IP);  // once the heads' sensitivities to parameter IP are known, from 0
// Their tables and data sets; returns how much the observations tell about each parameter.
std::vector<double> showObservationSensitivities(Run& run, int ITERPE);
void judgeObservations(Run& run);  // once, after the last pass

// estimation.cpp: what a pass asks of an estimation.
struct PriorResiduals;
bool estimates(const Run& run);  // the run looks for the best values of parameters
void startEstimation(Run& run);
PriorResiduals priorResiduals(const Run& run);
bool showsResiduals(const Run& run);       // at the end of the present pass
void requireObservations(const Run& run);  // there must be more of them than parameters, though cells go dry
void explainFailure(Run& run);             // of the solver, when the values of the parameters may be the reason
bool goesOnUnconverged(Run& run);          // heads that didn't converge end the run, unless other values are to follow
void requireEstimates(Run& run);           // once all results are written: stops a run that hasn't found what it sought

// sensitivities.cpp: what the heads of each time step change with the value of every parameter that is asked for.
void startSensitivities(Run& run);
void solveSensitivities(Run& run);
// What less comes into cells from outside, with the value of a parameter of a boundary package, while all heads stay. False when
// no package has parameters of that type.
bool changeBoundaries(const Run& run, const Parameters::Parameter& parameter, Cells<double>& rightSide);

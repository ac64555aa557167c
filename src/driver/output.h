#pragma once
#include "driver/basic.h"
#include "driver/outputcontrol.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// The results of a time step.

void UPROGRESS(std::string_view solving, std::string_view what, Units& units);  // what the program begins to solve

// How its flow solution came out.
struct StepResult {
  bool converged = false;
  bool equationPresent = true;  // false when all heads and right-hand sides were 0
};

// Heads, drawdowns, cell status, the budget table and the time summary, as output control wants them.
void GWF1BAS6OT(const StepResult& result, const Basic& basic, const Grid& grid, const Time& time, Flow& flow,
                OutputControl& oc, const Budget& budget, Units& units);
void SGWF1BAS6BUDGETOT(const Budget& budget, const Time& time, int IOUT, Units& units);
void SGWF1BAS6TIMEOT(const Time& time, int IOUT, Units& units);
// Warns when the budget of some time step doesn't add up.
void compareBudget(Budget& budget, const Time& time);                                // after every time step
void warnOfBudget(const Budget& budget, const Grid& grid, int IOUT, Units& units);  // after the last one
// Stops the run when times or water volumes have outgrown their type: they go on into all later steps.
void requireFinite(const Budget& budget, const Time& time, int IOUT, Units& units);

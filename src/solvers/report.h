#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "records/units.h"
#include "solvers/largest.h"
#include "solvers/solver.h"
#include "state/grid.h"
#include "state/time.h"

// What the solvers report alike. All of it goes to the listing; the reasons of a failure go to the error file, too.

// Does the table of changes follow the number of iterations? A step that didn't close always gets it, others when they
// are the last of their stress period or their number is a multiple of IPRTINT.
bool tableWanted(const Solver& solver, int IQUIET, bool closed, const Time& time);

// How many iterations a time step took: text is " ITERATIONS FOR TIME STEP" or a solver's own word for them.
void reportIterations(int count, std::string_view text, const Time& time, Units& units);

// A sentence on a flow solution that didn't close: where the heads still changed, or where the water balance was off.
std::string whatIsOpen(const Solver& solver, const Grid& grid);

// The settings that SIP and SOR have in common; `interval` names the last one.
void reportSettings(const Solver& solver, double ACCEL, std::string_view interval, Units& units);

// What SIP and SOR report.
void reportStep(const std::vector<Largest>& changes, const Solver& solver, int IQUIET, bool closed, const Grid& grid,
                const Time& time, Units& units);

// Ends an outer iteration of SIP or SOR: keeps its largest change in the history of the time step, tells whether the
// unknown has closed, and reports when the step is over.
Solved endIteration(const Largest& change, std::vector<Largest>& changes, const Solver& solver,
                    const SolveRequest& request, const Grid& grid, const Time& time, Units& units);

// Why the equations can't be solved. The run stops after it.
template <class... T>
Solved reportFailure(Units& units, const Format& f, const T&... items) {
  units.write(units.LIST, f, items...);
  units.write(Units::ERRUNIT, f, items...);
  units.ERRFLAG = 1;
  return Solved::Failed;
}

// A cell whose equation has lost the head it is to be solved for.
Solved reportZeroPivot(std::string_view solver, int cell, const Grid& grid, Units& units);

// A cell whose change or residual is infinite or no number at all. The first cell that has such a head or coefficient
// is to blame, if there is any.
Solved reportNotFinite(int cell, const SolveRequest& request, const Flow& flow, const Grid& grid, Units& units);

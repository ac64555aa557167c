#pragma once
#include <array>
#include <functional>

#include "driver/run.h"
#include "solvers/newton.h"
#include "solvers/solver.h"

// What helps a time step whose outer iterations don't get to the heads: Newton steps. Most models come to rest by themselves, and
// such steps cost much time and memory. So where they are more than a moment's work, the solver's own work limits them.
long affordableSteps(const Run& r);  // to solve Newton's equations

// Tells when the outer iterations don't get to the heads: after so many of them, and each time twice as many have passed. Who
// seems to close soon gets the iterations for it; on large grids a solver that approaches the heads step by step gets all.
class Patience {
 public:
  explicit Patience(const Run& r) : r(r), solver(*r.solvers.front()), next(solver.solvesEachTime() ? 15 : 60) {}
  bool ends(int KOUTER);

 private:
  static constexpr int WINDOW = 5;
  const Run& r;
  const Solver& solver;
  int next;
  std::array<double, WINDOW> changes{};
};

// Takes a step from the heads for which the equations were made, with all that conductances change there. Returns the largest change.
double takeStep(Newton& newton, ConductanceChanges& changes, Run& r);

// Looks for the heads in Newton's way. The iterations that follow see whether they are the right ones. Where it doesn't get there, they
// go on from the heads that were closest to a balance. `makeEquations` does so for the heads as they are.
void approachHeads(Run& r, const std::function<void()>& makeEquations);

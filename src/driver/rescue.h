#pragma once
#include <functional>
#include <vector>

#include "driver/run.h"
#include "solvers/solver.h"

// What helps a time step whose outer iterations don't get to the heads: Newton steps. Most models come to rest by themselves, and
// such steps cost much time and memory. So they are taken late, and as many as what the solver has done until then is worth.

// Tells when the outer iterations don't get to the heads. Once that was so, they get as many again as there were until then.
class Patience {
 public:
  explicit Patience(const Solver& solver) : solver(solver), next(approaches() ? 60 : 15) {}
  bool ends(int KOUTER);  // before that iteration

 private:
  bool approaches() const { return solver.iterationsToSolve() > 1; }  // step by step
  bool closesBefore(int KOUTER) const;  // if the changes go on to become smaller as they did
  const Solver& solver;
  int next;
  std::vector<double> changes;  // by outer iteration
};

// Looks for the heads in Newton's way. The iterations that follow see whether they are the right ones. Where it leads further
// away from a balance, they go on from where they were. `makeEquations` does so for the heads as they are.
void approachHeads(Run& r, const std::function<void()>& makeEquations);

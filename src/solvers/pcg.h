#pragma once
#include <memory>
#include <vector>

#include "solvers/gradients.h"
#include "solvers/report.h"
#include "solvers/solver.h"
#include "state/space.h"

// Preconditioned conjugate gradients. A call takes up to ITER1 inner iterations on the equations as they stand. Heads
// have closed when the very first of them changes next to nothing: only then do the equations, which may follow the
// heads, still hold for them. With MXITER 1 the equations are never made anew, and any inner iteration may close.
//
// What a call has learned of the matrix isn't lost: while the equations hardly change, the next one goes on with its search.
struct Pcg : Solver {
  int ITER1 = 1;        // inner iterations of a call at the most
  int IPRECOND = 1;     // 1 incomplete Cholesky factor, 2 polynomial
  double RELAXFAC = 1;  // weight of what the incomplete factor leaves out
  int POLYOPT = 2;      // 2: the largest eigenvalue is taken for 2; any other value: a bound is computed in every call
  double DAMPFAC = 1;   // share of the head change of a call that is applied

  struct Inner {
    Largest change, residual;  // both times DAMPFAC
    bool first;                // the first one of its call
  };
  std::vector<Inner> history;  // the inner iterations of this time step; NINNER is their number

  // Once the settings above are complete.
  void prepare(const Grid& grid);
  Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) override;
  void report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const override;
  bool followsLevels() const override { return true; }
  Largest lastChange() const override { return decidingIteration().change; }
  Largest lastResidual() const override { return decidingIteration().residual; }
  Inner decidingIteration() const;  // the latest one that could have closed the heads

  std::unique_ptr<Gradients> gradients;
  Cells<double> HSAVE;  // heads at the start of the call; only kept for damping
  // A search that ITER1 has ended before it closed: r·z of its last inner iteration, and of the one that would have followed.
  struct BrokenOff { double rz = 0, next = 0; } brokenOff;
};

std::unique_ptr<Pcg> PCG2AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units);
void PCG2RP(Pcg& pcg, const Grid& grid, bool FREEFLAG, Units& units);

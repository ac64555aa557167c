#pragma once
#include <span>
#include <vector>

#include "solvers/slabs.h"
#include "state/cells.h"
#include "state/flow.h"

// Conjugate gradients for several right-hand sides of the same matrix, with its incomplete Cholesky factor (see gradients.h).
// Matrix and factor are read once for all of them, and their numbers lie side by side in a register. Shared levels don't
// follow.
class ManyGradients : Slabs {
 public:
  static constexpr int LANES = 4;
  struct System {
    Cells<double>& unknown;
    const Cells<double>& rightSide;
    double HCLOSE, RCLOSE;
  };
  static bool worthwhile();  // not without wide registers

  ManyGradients(const Grid& grid, double RELAXFAC);
  // Improves the unknowns of up to LANES systems until they have closed. One that can't be solved so stays as it is.
  void solve(std::span<const System> systems, int iterations, const Flow& flow);

 private:
  using Lanes = double __attribute__((vector_size(LANES * sizeof(double))));
  using Stored = double __attribute__((vector_size(LANES * sizeof(double)), aligned(sizeof(double)), may_alias));
  struct Sums { Lanes rz{}, change{}, residual{}; };

  void factor(const Flow& flow);
  void findResiduals(std::span<const System> systems, const Flow& flow);
  // Along the row that begins with cell n, as the routines of CholeskyGradients:
  void advance(int n, const Lanes& alpha, const Flow& flow, Sums& sums);
  void substituteBackward(int n, const Lanes& beta, const Flow& flow);
  void multiply(int n, const Flow& flow, Lanes& pw);

  const double RELAXFAC;
  Cells<double> PIVOT;  // 1/D, 0 in cells that aren't solved for
  // A plane of zeros lies before the first layer and after the last one, as in Cells.
  std::vector<double> memory[4];
  Stored *h, *r, *p, *w;
};

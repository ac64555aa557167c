#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "solvers/band.h"
#include "solvers/fingerprint.h"
#include "solvers/report.h"
#include "solvers/solver.h"
#include "state/space.h"

// The direct solver. Cells whose column, row and layer add up to an odd number are the upper part of the equations:
// their neighbours are all in the lower part, so each can be eliminated by itself. What remains of the lower part is a
// band matrix.
//
// Both parts are numbered diagonal by diagonal, a diagonal being all cells with the same sum. The band is then about as
// wide as the smallest cross-section of the grid has cells.
//
// The factor is kept for as long as the matrix stays the same, whatever the reason why it might have changed.
struct De4 : Solver {
  int ITERMAX = 1;   // iterations at the most; 1 for a linear problem
  int IFREQ = 1;     // 3 when conductances follow the heads: iterations are outer ones then
  double ACCEL = 1;  // every change is multiplied by it
  long MXUP = 0, MXLOW = 0, MXBW = 0;  // equations of both parts and width of the band that the user allows

  Cells<int> EQORDER;  // equation of every cell, from 1, the upper part first; 0 for cells without one
  int NUPPER = 0, NLOWER = 0;
  int NBAND = 0;                      // the width last written to the listing
  Band LOWERMAT;                      // the lower part, eliminated
  std::vector<double> D4VEC;          // its right sides, then its solution
  Cells<double> change;               // the residual of each cell, then the change that ends it
  std::optional<Fingerprint> matrix;  // of the matrix in LOWERMAT
  std::vector<Largest> changes;       // by iteration of this time step

  int ITERINT() const { return IFREQ == 3 ? 1 : ITERMAX; }  // iterations of a call, all with the same equations

  void prepare(const Grid& grid);  // makes room, that of the matrix aside
  Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) override;
  void report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const override;
  Largest lastChange() const override { return latest(changes); }
};

std::unique_ptr<De4> DE45AL(int IN, const Grid& grid, Space& space, Units& units);
void DE45RP(De4& de4, Units& units);

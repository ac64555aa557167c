#pragma once
#include <algorithm>
#include <memory>
#include <vector>

#include "solvers/report.h"
#include "solvers/solver.h"
#include "state/space.h"

// The strongly implicit procedure. One outer iteration factors the matrix into a lower and an upper triangle that
// couple a cell to no more neighbours than the matrix itself does, solves with them for the residual and adds the
// result to the heads. The product of such triangles couples some cells too much; that is made up for on the diagonal,
// with a weight that differs from iteration to iteration, and rows and layers are taken in alternating directions, so
// that each kind of error has its turn.
struct Sip : Solver {
  int NITERPARM = 0;           // number of weights, used in turn
  std::vector<double> ITPARM;  // the weights: 0 first, then nearer and nearer to 1
  double ACCEL = 1;            // every change is multiplied by it
  int ISEEDCALC = 0;           // not 0: the weights are still to be made from the conductances of the first solve

  // Upper triangle: coupling to the next column, row and layer of the sweep. The pivots are small differences of these:
  // with 4 bytes nothing would be left of them where layers are thin.
  Cells<double> UCOL, UROW, ULAY;
  Cells<double> VRES;            // residual behind the lower triangle, then the change of the head
  Cells<double> otherVRES;       // the same for an unknown that isn't the head; empty until there is one
  std::vector<Largest> changes;  // by outer iteration of this time step

  void prepare(const Grid& grid);  // makes room
  Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) override;
  void report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const override;
  Largest lastChange() const override { return latest(changes); }
  const Cells<double>* lastHeadChange() const override { return &VRES; }
};

std::unique_ptr<Sip> SIP5AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units);
void SIP5RP(Sip& sip, bool FREEFLAG, Units& units);

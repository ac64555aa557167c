#pragma once
#include <algorithm>
#include <cmath>

#include "records/units.h"
#include "solvers/largest.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// One call of a solver: improve the unknown in every cell with IBOUND above 0.
//
// The unknown is HNEW for the flow equation. Sensitivity equations have the same matrix, another right-hand side,
// another unknown and closure criteria of their own. They count their iterations themselves, and leave no trace in the
// flow solution that follows.
struct SolveRequest {
  Cells<double>& unknown;
  Cells<double>& rightSide;
  int KOUTER;     // outer iteration of this solution, from 1
  double HCLOSE;  // largest change of the unknown that counts as closed
  double RCLOSE;  // largest residual that does; only some solvers look at it
  int IQUIET;     // 0 full reports, 1 iteration counts, 2 nothing, 3 the table of changes when the step didn't close
};

enum class Solved { Closed, Open, Failed };  // Failed: the equations can't be solved; the listing says why

// Leaves nothing in the matrix that belongs to no-flow cells, and makes a no-flow cell of each variable-head cell without any
// coefficient, such as one between dry neighbours: nothing says how high its water stands. One that stands alone but has
// storage, say, still has a head of its own. Who passes `units` has flows that are left out told. Tells whether
// there were any: what fell there may come to a cell below in the next equations.
bool takeOutLoneCells(const Grid& grid, Flow& flow, Units* units);

// By so much numbers can change that are rounded anew in every iteration. Nobody can ask them to come closer.
template <class T>
inline double rounding(const Cells<T>& values) {
  double largest = 0;
  for (int n = 0; n < values.size(); ++n) largest = std::max<double>(largest, std::abs(values[n]));
  return 1e-13 * largest;
}

struct Solver {
  int IN = 0;         // unit of the input file
  int MXITER = 0;     // outer iterations of a time step at the most
  int IPRTINT = 999;  // time steps between two tables of changes

  // The user's settings for the flow equation. Others that ask the solver for a solution give their own.
  double HCLOSE = 0;  // largest change of the heads that counts as closed, length
  double RCLOSE = 0;  // largest residual that does, length³/time
  int IQUIET = 0;     // see SolveRequest

  virtual ~Solver() = default;

  // Makes one outer iteration, on equations that takeOutLoneCells has seen.
  virtual Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) = 0;

  // Tells the listing about a time step that is over: how many iterations it took, and the largest changes. `solve` does so
  // itself when the unknown has closed; who may need more iterations all the same asks it for nothing, and reports at the end.
  virtual void report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const = 0;

  // Whether an outer iteration solves its equations, if only roughly, or is but a step on the way there.
  virtual bool solvesEachTime() const { return true; }

  // Whether the levels that cells share follow their heads while the equations are solved.
  virtual bool followsLevels() const { return false; }

  // The largest change of the last iteration, and the largest residual where the solver looks at it: what there is to
  // tell about a solution that didn't close. `whatIsOpen` puts it into words.
  virtual Largest lastChange() const = 0;
  virtual Largest lastResidual() const { return {}; }

  // Change of the head in every cell in the last outer iteration of a flow solution; nullptr when the solver doesn't
  // keep it.
  virtual const Cells<double>* lastHeadChange() const { return nullptr; }
};

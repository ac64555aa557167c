#pragma once
#include <algorithm>
#include <cstddef>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "state/cells.h"
#include "state/grid.h"
#include "state/real.h"

// A water level that cells have in common, as those do that a well is open to. HCOEF and RIGHTSIDE bring
// conductance · (level − head) into each of them, with the level that belongs to the last heads. It follows the heads: by
// the sum of conductance · change over its cells, divided by its stiffness. It can fall no farther than to its floor.
struct SharedLevel {
  struct Member {
    int cell;
    double conductance;
  };
  std::size_t end;  // of its cells in Flow::members, where those of the next level begin
  double stiffness;
  double aboveFloor = std::numeric_limits<double>::infinity();
};

struct Easing;

// Heads, and the flow equation that every cell n with IBOUND above 0 must meet:
//
//   Σ over its six neighbours m of conductance(n, m) · (HNEW[m] − HNEW[n]) + HCOEF[n] · HNEW[n] = RIGHTSIDE[n]
//
// What comes into a cell from outside is added with addInflow (see inflow.h). A conductance is kept at the first cell of
// a pair. CONDROW of the last column, CONDCOL of the last row, CONDVERT of the last layer and all conductances to no-flow
// cells are 0.
struct Flow {
  Cells<int> IBOUND;       // below 0 constant head, 0 no flow (or dry), above 0 variable head
  Cells<double> HNEW;      // head of the present iteration
  Cells<Real> HOLD;        // head at the start of the time step
  Cells<Real> STRT;        // starting head, from which drawdown is counted
  Cells<Real> CONDROW;     // conductance to the next column (along the row), length²/time
  Cells<Real> CONDCOL;     // conductance to the next row (along the column)
  Cells<Real> CONDVERT;    // conductance to the next layer
  Cells<double> HCOEF;     // factor of the cell's own head. Its product with that head and RIGHTSIDE are large, and nearly the same
  Cells<double> RIGHTSIDE; // where heads are far above 0: with 4 bytes their difference would be rounded away
  Cells<Real> falling;     // water of cells that fell dry in this time step, where it passes the lower faces of dry cells, length³/time;
                           // empty when there is none
  struct {
    int cells = 0, first = 0;
    double rate = 0;
  } stranded;              // what such cells had where none below could take it
  std::vector<SharedLevel> levels;
  std::vector<SharedLevel::Member> members;  // cells of the levels, one level after another
  Easing* easing = nullptr;   // while heads are approached from afar: see flow/easing.h
  Real HNOFLO = 0;         // head shown in cells that were no-flow cells from the start
  bool CHTOCHFLAG = false;    // flows between neighbouring constant-head cells are accounted for, too
  int KOUTER = 0;             // outer iteration of the time step, from 1
  int MXITER = 0;             // the largest number of them: with 1 these equations are the last ones

  // A cell that is dry, or out of the model, shows a head that means nothing.
  void takeOut(int cell, double shown) { IBOUND[cell] = 0, HNEW[cell] = shown; }
  void putBack(int cell, double head) { IBOUND[cell] = 1, HNEW[cell] = head; }

  bool anyVariableHead() const {
    return std::ranges::any_of(IBOUND.all(), [](int status) { return status > 0; });
  }

  Flow() = default;
  explicit Flow(const Grid& g)
      : IBOUND(g.cells<int>()), HNEW(g.cells<double>()), HOLD(g.cells<Real>()), STRT(g.cells<Real>()),
        CONDROW(g.cells<Real>()), CONDCOL(g.cells<Real>()), CONDVERT(g.cells<Real>()), HCOEF(g.cells<double>()),
        RIGHTSIDE(g.cells<double>()) {}
};

// Calls work(level, its cells, the sum that it follows) when the heads of its cells change by change(cell).
template <class AnyFlow, class Change, class Work>
void forLevels(AnyFlow& flow, Change change, Work work) {
  std::size_t first = 0;
  for (auto& level : flow.levels) {
    const std::span cells = std::span(std::as_const(flow.members)).subspan(first, level.end - first);
    double sum = 0;
    for (const auto& [n, conductance] : cells) sum += conductance * change(n);
    work(level, cells, sum);
    first = level.end;
  }
}

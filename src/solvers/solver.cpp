#include "solvers/solver.h"

namespace {

bool hasCoefficient(int n, const Grid& grid, const Flow& flow) {
  return flow.CONDROW[n] != 0 || flow.CONDCOL[n] != 0 || flow.CONDVERT[n] != 0 || flow.CONDROW[n - 1] != 0 ||
         flow.CONDCOL[n - grid.NCOL] != 0 || flow.CONDVERT[n - grid.plane()] != 0 || flow.HCOEF[n] != 0;
}

void clear(int n, const Grid& grid, Flow& flow) {
  const auto clear = [](auto& x) {
    if (x != 0) x = 0;  // memory that nobody wrote to takes no room
  };
  clear(flow.CONDROW[n]), clear(flow.CONDROW[n - 1]), clear(flow.CONDCOL[n]), clear(flow.CONDCOL[n - grid.NCOL]);
  clear(flow.CONDVERT[n]), clear(flow.CONDVERT[n - grid.plane()]), clear(flow.HCOEF[n]), clear(flow.RIGHTSIDE[n]);
}

}  // namespace

bool takeOutLoneCells(const Grid& grid, Flow& flow, Units* units) {
  bool leavesOut = false;
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] == 0) clear(n, grid, flow);
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0 || hasCoefficient(n, grid, flow)) continue;
    leavesOut |= flow.RIGHTSIDE[n] != 0;
    if (units && flow.RIGHTSIDE[n] != 0) {
      const Place at = grid.place(n);
      units->warn(units->LIST,
                 "('CELL (',I3,',',I5,',',I5,') HAS A FLOW FROM OUTSIDE, BUT NEITHER NEIGHBORS',/,"
                 "' NOR STORAGE: IT BECOMES A NO-FLOW CELL, AND THE FLOW IS LEFT OUT')"_f,
                 at.layer, at.row, at.column);
    }
    flow.takeOut(n, flow.HNOFLO);
    flow.RIGHTSIDE[n] = 0;
  }
  return leavesOut;
}

#include "flow/cutoffwater.h"

void tellCutOffWater(const FlowPackage& package, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  const auto isDry = [&](int n) { return flow.IBOUND[n] == 0 && flow.HNEW[n] == package.HDRY && package.HDRY != flow.HNOFLO; };
  int count = 0, first = 0;
  for (int t = 0; t < grid.plane(); ++t)
    for (int n = t + grid.plane(); n < grid.nodes(); n += grid.plane()) {
      if (!isDry(n) || flow.IBOUND[n - grid.plane()] == 0) continue;
      int below = n;
      while (below < grid.nodes() && isDry(below)) below += grid.plane();
      if (below >= grid.nodes() || flow.IBOUND[below] == 0) continue;
      if (count == 0 || n < first) first = n;
      ++count;
    }
  if (count == 0) return;
  const Place at = grid.place(first);
  units.warn(units.LIST, "('DRY CELLS THAT CUT OFF THE WATER ABOVE THEM FROM THAT BELOW:',I8,'. THE FIRST IS IN LAYER',I4,"
                         "', ROW',I6,', COLUMN',I6,/,' ONE LAYER IN PLACE OF TWO LETS IT PASS')"_f,
             count, at.layer, at.row, at.column);
}

#include "flow/cutoffwater.h"

void CutOffWater::tell(const FlowPackage& package, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  const int layer = grid.plane();
  const auto isDry = [&](int n) { return flow.IBOUND[n] == 0 && flow.HNEW[n] == package.HDRY && package.HDRY != flow.HNOFLO; };
  Cells above, below;
  for (int t = 0; t < layer; ++t)
    for (int n = t; n < grid.nodes(); n += layer) {
      if (!isDry(n)) continue;
      int next = n;
      while (next < grid.nodes() && isDry(next)) next += layer;
      if (next >= grid.nodes() || flow.IBOUND[next] == 0) continue;
      if (n >= layer && flow.IBOUND[n - layer] != 0) above.add(n);
      const double rise = flow.HNEW[next] - grid.bottomOf(n), height = grid.topOf(n) - grid.bottomOf(n);
      if (next == n + layer && !package.canBecomeWet(n) && rise > height / 10) below.add(n);
    }
  const auto tellMore = [&](const Cells& cells, int& most, std::string_view what, std::string_view remedy) {
    if (cells.count <= most) return;
    most = cells.count;
    const Place at = grid.place(cells.first);
    units.warn(units.LIST, "(A,':',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6,/,1X,A)"_f, what, cells.count,
               at.layer, at.row, at.column, remedy);
  };
  tellMore(above, mostAbove, "DRY CELLS THAT CUT OFF THE WATER ABOVE THEM FROM THAT BELOW", "ONE LAYER IN PLACE OF TWO LETS IT PASS");
  tellMore(below, mostBelow, "DRY CELLS INTO WHICH WATER FROM BELOW WOULD RISE", "A WETTABLE LAYER LETS IT IN");
}

void CutOffWater::Cells::add(int n) {
  if (count == 0 || n < first) first = n;
  ++count;
}

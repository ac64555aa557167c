#include "flow/flowterms.h"

void limitLeakage(const FlowPackage& package, Flow& flow) {
  const Grid& grid = package.grid;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.headLimitedByTop(k)) continue;
    const Real* TOP = grid.top(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const int above = n - grid.plane();
      if (flow.HNEW[n] >= TOP[t]) continue;
      const double excess = flow.CONDVERT[above] * (TOP[t] - flow.HNEW[n]);
      if (flow.IBOUND[n] > 0) flow.RIGHTSIDE[n] += excess;
      if (flow.IBOUND[above] > 0) flow.RIGHTSIDE[above] -= excess;
    }
  }
}

#include "flow/flowterms.h"

void addStorage(const FlowPackage& package, const Grid& grid, const Time& time, Flow& flow) {
  if (time.steady()) return;
  const double RATE = 1.0 / time.DELT;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const int* IBOUND = flow.IBOUND.layer(k).data();
    const double* HNEW = flow.HNEW.layer(k).data();
    const Real* HOLD = flow.HOLD.layer(k).data();
    Real* HCOEF = flow.HCOEF.layer(k).data();
    Real* RIGHTSIDE = flow.RIGHTSIDE.layer(k).data();
    const Real* S1 = package.primaryStorage(k).data();

    if (!package.headLimitedByTop(k)) {
      for (int n = 0; n < grid.plane(); ++n) {
        if (IBOUND[n] <= 0) continue;
        const double RHO = S1[n] * RATE;
        HCOEF[n] -= RHO;
        RIGHTSIDE[n] -= RHO * HOLD[n];
      }
      continue;
    }
    const Real* S2 = package.secondaryStorage(k).data();
    const Real* TOP = grid.top(k).data();
    for (int n = 0; n < grid.plane(); ++n) {
      if (IBOUND[n] <= 0) continue;
      const double SOLD = RATE * (HOLD[n] > TOP[n] ? S1[n] : S2[n]);
      const double SNEW = RATE * (HNEW[n] > TOP[n] ? S1[n] : S2[n]);
      HCOEF[n] -= SNEW;
      RIGHTSIDE[n] -= SOLD * (HOLD[n] - TOP[n]) + SNEW * TOP[n];
    }
  }
}

void limitLeakage(const FlowPackage& package, const Grid& grid, Flow& flow) {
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

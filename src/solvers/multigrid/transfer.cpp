#include "solvers/multigrid/transfer.h"

void MGRESTRICT(MgVector& coarse, const MgVector& fine) {
  MGVECZERO(coarse);
  forEachCovered(fine.dims, coarse.dims, [&](int n, int m) { coarse[m] += fine[n]; });
}

void MGPROLONG(MgVector& fine, const MgVector& coarse) {
  forEachCovered(fine.dims, coarse.dims, [&](int n, int m) { fine[n] = coarse[m]; });
}

#include "solvers/newton.h"

#include <gtest/gtest.h>

#include "flow/aquifer.h"
#include "flow/easing.h"

// Gravel, 1 thick, on silt, and a brook beside it. The head in the silt rests a hair's breadth below its top: lower down, the silt would take in
// far more than the brook brings, and above, far less. Of the brook's 11.9 · 0.07 = 0.83 the silt takes 80 · 0.01 = 0.80. Plants want 0.1 where
// the gravel has water, and less from its last thousandth: they get 0.03, and 0.3 thousandths are left.
TEST(Newton, FindsHeadsJustBelowATop) {
  Aquifer a(2, 1, {1.5, 0.5, -29.5});
  a.readLpf("0 -999 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 170\nCONSTANT 10\nCONSTANT 1\nCONSTANT .1\n");
  Easing easing;
  a.flow.easing = &easing;
  a.flow.IBOUND[1] = -1, a.flow.IBOUND[3] = 0;
  a.flow.HNEW.fill(1.5);
  a.formulate(1);
  easing.fullRow = a.flow.CONDROW, easing.fullColumn = a.flow.CONDCOL, easing.upstream = 1;
  a.flow.HNEW.fill(0.6), a.flow.HNEW[1] = 0.57;
  Newton newton(a.grid, 10000);
  double change = INFINITY;
  for (int step = 1; step <= 20; ++step) {
    a.formulate(2);
    addInflow({.rate = -0.1, .slope = 7, .level = 0.5}, 0, a.flow);
    addInflow({.slope = 80, .level = 0.49}, 2, a.flow);
    easeEquation(*a.lpf, a.time, a.flow);
    ConductanceChanges changes(a.grid);
    a.lpf->conductancesByHead(a.flow, changes.byHead, changes.byOtherHead);
    easeChanges(*a.lpf, a.flow, changes);
    change = newton.step(*a.lpf, changes, a.flow);
  }
  EXPECT_LT(change, 1e-8);
  EXPECT_NEAR(a.flow.HNEW[0], 0.5003, 2e-5);
  EXPECT_NEAR(a.flow.HNEW[2], 0.5, 1e-5);
}

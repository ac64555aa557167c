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
  a.flow.IBOUND[1] = -1, a.flow.IBOUND[3] = 0;
  a.flow.HNEW.fill(1.5);
  a.formulate(1);
  Easing easing;
  easing.fullRow = a.flow.CONDROW, easing.fullColumn = a.flow.CONDCOL, easing.upstream = 1;
  a.flow.easing = &easing;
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
    change = newton.step(*a.lpf, changes, false, a.flow);
  }
  EXPECT_LT(change, 1e-8);
  EXPECT_NEAR(a.flow.HNEW[0], 0.5003, 2e-5);
  EXPECT_NEAR(a.flow.HNEW[2], 0.5, 30 * EASED_TURN);
}

// Two full cells get 16 m³ a day each from below. Plants above them take nothing up to 22 m, and 50 m³ from 24 m on. Between these levels alone
// they balance it, and heads leap over them at first: full cells store little.
TEST(Newton, HeadsDoNotLeapToAndFro) {
  Aquifer a(2, 1, {20, 0});
  a.makeTransient();
  a.readLpf("0 -999 0\n1\n0\n1\n0\n0\nCONSTANT 5\nCONSTANT 1\nCONSTANT 1E-6\nCONSTANT .1\n");
  a.flow.HOLD.fill(21), a.flow.HNEW.fill(21);
  Newton newton(a.grid, 1000);
  ConductanceChanges changes(a.grid);
  for (int n = 1; n <= 40; ++n) {
    a.formulate(n);
    for (const int cell : {0, 1}) {
      const double h = a.flow.HNEW[cell];
      addInflow({.rate = 16}, cell, a.flow);
      addInflow(h <= 22 ? Inflow{} : h >= 24 ? Inflow{.rate = -50} : Inflow{.slope = 25, .level = 22}, cell, a.flow);
    }
    changes.byHead.clear(), changes.byOtherHead.clear();
    a.lpf->conductancesByHead(a.flow, changes.byHead, changes.byOtherHead);
    newton.step(*a.lpf, changes, false, a.flow);
  }
  const double S = 1e-6 * 20 * 1e4;  // for a day
  for (const int cell : {0, 1}) EXPECT_NEAR(a.flow.HNEW[cell], (16 + S * 21 + 25 * 22) / (S + 25), 1e-6);
}

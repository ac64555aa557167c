#include "solvers/newton.h"

#include "flow/aquifer.h"

// Two full cells get 16 m³ a day each from below. Plants above them take nothing up to 22 m, and 50 m³ from 24 m on. Between these levels alone
// they balance it, and heads leap over them at first: full cells store little.
TEST(Newton, HeadsDoNotLeapToAndFro) {
  Aquifer a(2, 1, {20, 0});
  a.makeTransient();
  a.readLpf("0 -999 0\n1\n0\n1\n0\n0\nCONSTANT 5\nCONSTANT 1\nCONSTANT 1E-6\nCONSTANT .1\n");
  a.flow.HOLD.fill(21), a.flow.HNEW.fill(21);
  Newton newton(a.grid, 1000, true);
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
    newton.step(*a.lpf, changes, a.flow);
  }
  const double S = 1e-6 * 20 * 1e4;  // for a day
  for (const int cell : {0, 1}) EXPECT_NEAR(a.flow.HNEW[cell], (16 + S * 21 + 25 * 22) / (S + 25), 1e-6);
}

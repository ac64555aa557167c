#include "transport/ellam/ellam.h"

#include <gtest/gtest.h>

#include "block.h"
#include "transport/ellam/gmres.h"
#include "transport/ellam/spreading.h"

// A gradient from row to row drives solute from column to column. Beside a barrier the gradient is that of one side, and
// where it is the same on both sides nothing changes; uniform solute stays where it is.
TEST(Ellam, GradientsBesideABarrier) {
  Block b(4, 5, 1, Method::ELLAM);
  const Subgrid& s = b.transport.subgrid;
  Dispersion& d = b.transport.dispersion;
  for (auto& coefficients : d.DISP)
    for (Cells<Real>& c : coefficients) c = s.cells<Real>();
  const int n = s.cell({1, 3, 2});
  d.DISP[COLUMN][ROW][n] = 0.5;
  const Around around(s);
  for (const int barriers : {0, 1, 2, 3}) {  // before the row of the face, behind it
    for (auto& IHFB : d.IHFB) IHFB = s.cells<char>();
    if (barriers & 1) d.IHFB[ROW][n + 1 - s.NSCOL] = 1;
    if (barriers & 2) d.IHFB[ROW][n] = 1;
    NodeMatrix leaving(around, s.nodes());
    ELLDSP27(s, d, 2, around, leaving);
    NodeValues even(s), slope(s), flux(s);
    for (int m = 0; m < s.nodes(); ++m) even[m] = 7, slope[m] = 3 * s.own(m).row;
    leaving.multiply(even, flux);
    for (int m = 0; m < s.nodes(); ++m) EXPECT_EQ(flux[m], 0) << barriers;
    leaving.multiply(slope, flux);
    const double passes = barriers == 3 ? 0 : 2 * 0.5 * 2 * (3 * 2);  // TIMV · DISPCR · both cells · two rows apart
    EXPECT_EQ(flux[n], -passes) << barriers;
    EXPECT_EQ(flux[n + 1], passes) << barriers;
  }
}

// Where conductivity depends on the direction, water can flow in a circle, and then a long move never ends.
TEST(Ellam, StopsWhereWaterFlowsInACircle) {
  Block b(2, 2, 1, Method::ELLAM);
  const Subgrid& s = b.transport.subgrid;
  auto& flows = b.transport.water.flows;
  const int corners[] = {s.cell({1, 1, 1}), s.cell({1, 1, 2}), s.cell({1, 2, 2}), s.cell({1, 2, 1})};
  flows[corners[0]][COLUMN].high = flows[corners[1]][COLUMN].low = 1;
  flows[corners[1]][ROW].high = flows[corners[2]][ROW].low = 1;
  flows[corners[3]][COLUMN].high = flows[corners[2]][COLUMN].low = -1;
  flows[corners[0]][ROW].high = flows[corners[3]][ROW].low = -1;
  const Ways ways(s, b.transport.water, b.transport.sources, b.transport.solute, b.units);
  const auto follow = [&](double T) {
    TrackedPoint point{.cell = corners[0], .at = {0.5, 0.5, 0.5}, .size = {1, 1, 1}};
    Shares shares;
    ways.ELLMOVE(point, T, shares);
  };
  EXPECT_NO_THROW(follow(10));
  EXPECT_THROW(follow(1e9), Stop);
  EXPECT_TRUE(b.lists("WATER DOES NOT COME TO THE END OF ITS MOVE: LAYER   1 ROW"));
}

// In a long move solute spreads far, and obliquely. Then the equations take many steps.
TEST(Ellam, SolvesWhereSoluteSpreadsFar) {
  Block b(20, 20, 1, Method::ELLAM);
  const Subgrid& s = b.transport.subgrid;
  Dispersion& d = b.transport.dispersion;
  for (auto& coefficients : d.DISP)
    for (Cells<Real>& c : coefficients) c = s.cells<Real>();
  for (int n = 0; n < s.nodes(); ++n) {
    const Place at = s.own(n);
    if (at.column < s.NSCOL) d.DISP[COLUMN][COLUMN][n] = 1;
    if (at.row < s.NSROW) d.DISP[ROW][ROW][n] = 1;
    if (at.column < s.NSCOL && at.row > 1 && at.row < s.NSROW) d.DISP[COLUMN][ROW][n] = 0.2;
    if (at.row < s.NSROW && at.column > 1 && at.column < s.NSCOL) d.DISP[ROW][COLUMN][n] = 0.2;
  }
  const Around around(s);
  NodeMatrix A(around, s.nodes());
  ELLDSP27(s, d, 1e4, around, A);
  NodeValues right(s), brought(s), found(s);
  for (int n = 0; n < s.nodes(); ++n) {
    A[around.middle()][n] += 1;
    right[n] = 1 + n % 7;
  }
  A.multiply(right, brought);
  NodeEquations equations(s, around);
  equations.take(A);
  EXPECT_EQ(equations.SSDGMR(brought.data(), 1e-13, 10'000, found).IERR, 0);
  for (int n = 0; n < s.nodes(); ++n) EXPECT_NEAR(found[n], right[n], 1e-3) << n;  // little holds them in place
}

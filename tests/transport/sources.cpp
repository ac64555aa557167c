/*
 * Checks how water that flow packages add or remove becomes sources, sinks and face flows of
 * transport. Wells, evapotranspiration and drains are first read and budgeted by the flow model,
 * which leaves their water in the budget; transport then takes it from there. Constant heads come
 * from the flow package instead. The tests compare flows and solute mass by subgrid cell. Water
 * that leaves has a negative sign in the sinks, and a face flow is positive from the low side to
 * the high side.
 */
#include "block.h"
#include "flow/plainflow.h"
#include "state/budget.h"
#include "state/space.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/riv.h"
#include "stress/wel.h"
#include "transport/sources/packages.h"
#include "util/parameters.h"

// What packages read and find in the flow model, and then bring to transport.
struct Packages : testing::Test {
  Space space;
  Parameters parameters;
  Budget budget;

  // The order matters: the package is allocated, reads its wells and writes its flows to the
  // budget before transport takes them. The last entry of the budget is that of the wells just
  // computed, also when a test calls this more than once.
  void bring(Block& b, const std::string& input) {
    const auto wel = GWF1WEL6AL(b.files.input(11, input), true, space, b.units);
    GWF1WEL6RPSS(*wel, b.grid, b.flow.IBOUND, parameters, b.units);
    GWF1WEL6BD(*wel, b.grid, b.time, b.flow, budget, b.units);
    QSL1WEL6BD(budget.water.back(), b.grid, b.time, b.flow, b.transport, b.units);
  }
};

// Of a cell in the middle, the neighbours to the left and at the back are inactive. A well takes 40 there. The cell is 3
// long from the back to the front, and 1 wide.
TEST_F(Packages, WaterTakesTheFacesThatTheUserNames) {
  // 1, 4 and 6 put all the water on the left, back or top face. 2 names a face towards an active
  // cell, so it gives a warning and no face flow. Negative values share the water among the
  // no-flow sides by area: the left face is 3 long and the back one 1, so 40 splits into 30 and
  // 10.
  const struct { const char* IFACE; double left, back, top; const char* warning; } cases[] = {
      {"0", 0, 0, 0, ""},
      {"1", -40, 0, 0, ""},
      {"2", 0, 0, 0, "IFACE VALUE FOR     WELL   1 NOT ON NO-FLOW BOUNDARY"},
      {"4", 0, -40, 0, ""},
      {"6", 0, 0, -40, ""},
      {"7", 0, 0, 0, ""},
      {"-1", -30, -10, 0, ""},
      {"-4", -30, -10, 0, ""}};
  for (const auto& c : cases) {
    Block b(3, 3, 1);
    const int middle = 4;
    // Cells run along columns first: 3 is to the left of 4, and 1 is behind it.
    b.flow.IBOUND[middle - 1] = b.flow.IBOUND[middle - 3] = 0;
    b.transport.subgrid.DELC = Numbered<Real>(3, 3);
    bring(b, std::string("1 0 CBC AUX IFACE\n1\n1 2 2 -40 ") + c.IFACE + "\n");
    const auto& q = b.transport.water.flows[middle];
    EXPECT_EQ(q[COLUMN].low, c.left) << c.IFACE;
    EXPECT_EQ(q[ROW].low, c.back) << c.IFACE;
    EXPECT_EQ(q[LAYER].low, c.top) << c.IFACE;
    EXPECT_EQ(b.lists("***WARNING***"), *c.warning != 0) << c.IFACE;
    EXPECT_TRUE(b.lists(c.warning));
    // The cell loses its 40 whatever face is named, even when none takes it.
    EXPECT_EQ(b.transport.sources.SNKFLO[middle], -40);
  }
}

TEST_F(Packages, WaterThatComesNeedsAConcentration) {
  const struct { const char* input; const char* message; } cases[] = {
      {"1 0 CBC\n1\n1 1 1 5.\n", "ERROR:     1 SOURCE WELL NODES WITHIN SUBGRID, BUT NO CONCENTRATION DATA, STOPPING"},
      {"1 0 AUX CONC\n1\n1 1 1 5. 2.\n", "ERROR, CBCALLOCATE OPTION MUST BE SPECIFIED IN WELL INPUT DATA"}};
  for (const auto& c : cases) {
    Block b(2, 1, 1);
    EXPECT_THROW(bring(b, c.input), Stop);
    EXPECT_TRUE(b.lists(c.message)) << b.files.listing();
  }
  // The subgrid is the first cell alone, so the well that brings water lies outside of it.
  Block b(2, 1, 1, {1, 1, 1}, {1, 1, 1});
  EXPECT_NO_THROW(bring(b, "2 0 CBC\n2\n1 1 1 -5.\n1 1 2 5.\n"));  // it leaves, or it comes elsewhere
  EXPECT_EQ(b.transport.sources.terms.size(), 1);
}

TEST_F(Packages, WellsAreShownWithTheirSolute) {
  // The subgrid holds columns 2 and 3. The first well is outside and not shown, the second sits in
  // a constant head and is only counted in the warning, and the third brings 5 * 2 = 10.
  Block b(3, 1, 1, {1, 1, 2}, {1, 1, 3});
  b.flow.IBOUND[1] = -1;
  bring(b, "3 0 CBC AUX CONC\n3\n1 1 1 5. 2.\n1 1 2 5. 2.\n1 1 3 5. 2.\n");
  EXPECT_TRUE(b.lists("\n  WELL NO.  LAYER    ROW   COLUMN    VOL/T    SOURCE CONC    MASS/T\n"
                      " --------------------------------------------------------------------\n"
                      "      3       1       1       3    5.0000E+00  2.0000E+00  1.0000E+01\n"))
      << b.files.listing();
  EXPECT_TRUE(b.lists(" WARNING:     1 WELL NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)"));
  // Index 1 is column 3 of the grid, the second cell of the subgrid.
  EXPECT_EQ(b.transport.sources.SRCMASS[1], 10);
}

// EVT takes 1 from the top, ETS 2: solute stays where it was.
TEST_F(Packages, BothKindsOfEvapotranspirationAddUp) {
  Block b(1, 1, 2, {2, 1, 1}, {2, 1, 1});
  // With the upper layer inactive, EVT takes its water from layer 2, the one cell of the subgrid.
  // ETS names that layer in its last array.
  b.flow.IBOUND[0] = 0;
  const auto evt = GWF1EVT6AL(b.files.input(11, "3 0\n1 1 1\nCONSTANT -9\nCONSTANT 1\nCONSTANT 1\n"), true, b.grid,
                              space, b.units);
  GWF1EVT6RPSS(*evt, b.grid, parameters, b.flow.IBOUND, b.units);
  GWF1EVT6BD(*evt, b.grid, b.time, b.flow, budget, b.units);
  const auto ets = GWF1ETS1ALP(b.files.input(12, "2 0 0 1\n1 1 1 1\nCONSTANT -9\nCONSTANT 2\nCONSTANT 1\nCONSTANT 2\n"),
                               true, b.grid, space, b.units);
  GWF1ETS1RPSS(*ets, b.grid, parameters, b.flow.IBOUND, b.units);
  GWF1ETS1BD(*ets, b.grid, b.time, b.flow, budget, b.units);
  b.transport.options.IEVTTP = 1;
  // Each package has left its own entry in the budget; both must add to the same cell, -1 - 2 =
  // -3.
  for (const OutsideWater& water : budget.water) takeWater(water, b.grid, b.time, b.flow, b.transport, b.units);
  EXPECT_EQ(b.transport.sources.ETFLOW[0], -3);
  EXPECT_EQ(b.transport.water.flows[0][LAYER].low, -3);
  for (const SourceTerm& term : b.transport.sources.terms) EXPECT_EQ(term.leaves, Leaves::Clean);
}

// Each drain takes 10 and gives 3 back: to the next cell, to one outside of the subgrid, to none, and into the subgrid
// from outside of it.
TEST_F(Packages, DrainsReturnSolute) {
  Block b(5, 1, 1, {1, 1, 1}, {1, 1, 4});
  // A head of 10 over a drain at 0 with conductance 1 gives 10, of which the fraction 0.3 returns.
  for (int n = 0; n < 5; ++n) b.flow.HNEW[n] = 10;
  b.transport.solute.CONC.fill(2);
  const auto drt = GWF1DRT1AL(b.files.input(11, "4 0 0 0 CBC RETURNFLOW\n4\n"
                                                "1 1 1 0. 1. 1 1 2 0.3\n1 1 2 0. 1. 1 1 5 0.3\n1 1 3 0. 1. 0\n"
                                                "1 1 5 0. 1. 1 1 4 0.3\n"),
                              true, space, b.units);
  GWF1DRT1RPSS(*drt, b.grid, parameters, b.units);
  GWF1DRT1BD(*drt, b.grid, b.time, b.flow, budget, b.units);
  QSL1DRT1BD(budget.water.back(), b.grid, b.time, b.flow, b.transport, b.units);
  const Sources& s = b.transport.sources;
  // Only the first drain returns water to a cell from within the subgrid: 3 at the drained cell's
  // concentration of 2 makes 6. Water from outside reaches cell 3 in the flow model, but it adds
  // no source here and is told in the listing instead.
  for (int n = 0; n < 4; ++n) {
    EXPECT_EQ(s.SNKFLO[n], n < 3 ? -10 : 0) << n;
    EXPECT_EQ(s.SRCFLO[n], n == 1 ? 3 : 0) << n;
    EXPECT_EQ(s.SRCMASS[n], n == 1 ? 6 : 0) << n;
  }
  EXPECT_TRUE(b.lists("1 DRAINS OUTSIDE SUBGRID RETURN WATER INTO IT"));
}

// A constant head in the second of three layers gives 6 to the aquifer.
TEST(ConstantHeads, WaterTakesTheFacesThatTheUserNames) {
  // The sides are inactive and the cell below is active; under tells whether the one above is
  // active too. So -1 splits 6 between two sides, -2 among the sides and the top, and -3 gives it
  // all to the top if that is a no-flow face. -4 finds no such face below. A positive number
  // counts the faces listed by cell.
  const struct { int NCHNDS; bool under; double top, bottom, left; } cases[] = {
      {0, false, 0, 0, 0}, {-1, false, 0, 0, 3},  {-2, false, 2, 0, 2},
      {-3, false, 6, 0, 0}, {-3, true, 0, 0, 0}, {-4, false, 0, 0, 0}, {1, false, 6, 0, 0}};
  for (const auto& c : cases) {
    Block b(3, 1, 3, {1, 1, 2}, {3, 1, 2});
    PlainFlow flowPackage(b.grid);
    const int cell = b.grid.cell(2, 1, 2);
    for (int n : {cell - 1, cell + 1}) b.flow.IBOUND[n] = 0;
    // One layer has three cells, so this is the cell above.
    b.flow.IBOUND[cell - 3] = c.under;
    b.flow.IBOUND[cell] = -1;
    flowPackage.constantHeads = {{cell, 6}};
    Transport& t = b.transport;
    t.sources.FHCONC.fill(2);
    t.options.NCHNDS = c.NCHNDS;
    if (c.NCHNDS > 0) t.sources.headFaces = {{1, 6}};
    // Only this call sees the flow package, so it must come before the flows are put on faces.
    QSL1SRCINIT(flowPackage, t);
    QSL1CHBFLX(b.grid, b.flow, t, b.units);
    // The mass is 6 * 2, whether or not a face takes the water.
    EXPECT_EQ(t.sources.SRCMASS[1], 12);
    EXPECT_NEAR(t.water.flows[1][LAYER].low, c.top, 1e-12) << c.NCHNDS;
    // Water that enters through the high face counts as negative, hence the change of sign.
    EXPECT_NEAR(-t.water.flows[1][LAYER].high, c.bottom, 1e-12) << c.NCHNDS;
    EXPECT_NEAR(t.water.flows[1][COLUMN].low, c.left, 1e-12) << c.NCHNDS;
  }
}

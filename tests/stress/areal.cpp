/*
 * Runs the recharge, evapotranspiration and reservoir packages on small grids whose cells have an
 * area of 10, and compares what they add to the flow equations with what they report to the
 * budget. A test hands input text to a Land, creates a package from it, reads a stress period, and
 * then formulates and accounts. For each cell, HCOEF · head − RIGHTSIDE must equal the flow in the
 * budget, positive where water enters the cell. Reservoirs also need GWF1RES1AD after reading,
 * because it sets the stage that the flows depend on. Faulty input must throw Stop and leave its
 * message in the listing.
 */
#include <cmath>
#include <functional>

#include "fixedrecords.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/strip.h"
#include "util/budgetrecords.h"

namespace {

// The packages that act on the map, and one name for what all of them do.
struct Land : Strip {
  using Strip::Strip;
  // Takes the newest entry of the budget, so it must follow the account() of the package in
  // question. The result has one value for every cell of the grid, layer after layer, with 0 where
  // the package brings nothing.
  std::vector<Real> flows() {  // that the last package has brought
    const Cells<Real> sum = sumByCell(budget.water.back().flows, grid);
    return {sum.all().begin(), sum.all().end()};
  }

  std::unique_ptr<Rch> rch() { return GWF1RCH6AL(11, true, grid, space, units); }
  std::unique_ptr<Evt> evt() { return GWF1EVT6AL(11, true, grid, space, units); }
  std::unique_ptr<Ets> ets() { return GWF1ETS1ALP(11, true, grid, space, units); }
  std::unique_ptr<Res> res() { return GWF1RES1AL(11, grid, space, units); }
  // Overloads on the package type let the generic lambdas of the tests drive any of the four
  // packages with the same calls.
  void read(Rch& rch) { GWF1RCH6RPLL(rch, grid, parameters, flow.IBOUND, units); }
  void read(Evt& evt) { GWF1EVT6RPSS(evt, grid, parameters, flow.IBOUND, units); }
  void read(Ets& ets) { GWF1ETS1RPSS(ets, grid, parameters, flow.IBOUND, units); }
  // Reservoirs take the time instead of the parameters: their arrays come with the first period
  // only, their stages with each one.
  void read(Res& res) { GWF1RES1RPSS(res, grid, time, flow.IBOUND, units); }
  void account(Rch& rch) { GWF1RCH6BD(rch, grid, time, flow, budget, units); }
  void account(Evt& evt) { GWF1EVT6BD(evt, grid, time, flow, budget, units); }
  void account(Ets& ets) { GWF1ETS1BD(ets, grid, time, flow, budget, units); }
  void account(Res& res) { GWF1RES1BD(res, grid, time, flow, budget, units); }
  void formulate(Rch& rch) { GWF1RCH6FM(rch, grid, flow); }
  void formulate(Evt& evt) { GWF1EVT6FM(evt, grid, flow); }
  void formulate(Ets& ets) { GWF1ETS1FM(ets, grid, flow); }
  void formulate(Res& res) { GWF1RES1FM(res, grid, flow); }
};

// One layer number per spot, read only under option 2. The 0 at the third spot means no layer;
// reservoirs accept it there only because that spot lies outside the reservoir.
const std::string layers = "INTERNAL 1 (FREE) -1\n2 3 0 2 1\n";

}  // namespace

// The status of the cells below five spots, from the top down, and the layer that gets water there: 0 where none does.
TEST(ArealPackages, OneCellOfEachSpot) {
  // One row per spot, one column per layer. Above 0 is an active cell, 0 none, and below 0 a cell
  // of fixed head, which takes no water from these packages.
  const int status[][3] = {{1, 1, 1}, {0, 1, 1}, {-1, 1, 1}, {0, -1, 1}, {0, 0, 0}};
  // Option 1 takes the top layer, 2 the given layer, and 3 the uppermost cell whose status isn't
  // 0. A fixed head stops that search: spot 4 has {0, -1, 1} and gets nothing, though layer 3 is
  // active. Recharge then reports layer 1 for it, the other packages layer 2, which is why there
  // are two lists.
  const struct { int option; std::vector<int> reached, IRCH, IEVT; } cases[] = {
      {1, {1, 0, 0, 0, 0}, {1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}},
      {2, {2, 3, 0, 0, 0}, {2, 3, 0, 2, 1}, {2, 3, 0, 2, 1}},
      {3, {1, 2, 0, 0, 0}, {1, 2, 1, 1, 1}, {1, 2, 1, 2, 1}},
  };
  for (const auto& c : cases) {
    const std::string option = std::to_string(c.option), given = c.option == 2 ? layers : "";
    // The statuses change only after the read, so the packages must look at IBOUND again when they
    // formulate and account. Layers count from 1 and cells from 0: layer 3 of the second spot is
    // cell 2 · 5 + 1 = 11.
    const auto check = [&](Land& s, auto& package, const std::vector<int>& LAYER, Real flow, const char* type) {
      s.read(package);
      std::vector<Real> expected(15);
      for (int spot = 0; spot < 5; ++spot) {
        for (int k = 0; k < 3; ++k) s.flow.IBOUND[k * 5 + spot] = status[spot][k];
        if (c.reached[spot] > 0) expected[(c.reached[spot] - 1) * 5 + spot] = flow;
      }
      s.formulate(package);
      s.account(package);
      EXPECT_EQ(s.flows(), expected) << type << " " << option;
      // Here the whole flow stands on the right side, with its sign turned: 30 into a cell lowers
      // RIGHTSIDE by 30.
      for (int n = 0; n < 15; ++n) EXPECT_EQ(-s.flow.RIGHTSIDE[n], expected[n]) << type << " " << option;
      EXPECT_EQ(layersOf(s.budget.water.back(), s.grid), LAYER) << type << " " << option;
    };
    Land rain(5, 3, option + " 0\n0 0\nCONSTANT 3\n" + given);
    check(rain, *rain.rch(), c.IRCH, 30, "RCH");
    Land plants(5, 3, option + " 0\n0 0 0 0\nCONSTANT -1\nCONSTANT 3\nCONSTANT 1\n" + given);
    check(plants, *plants.evt(), c.IEVT, -30, "EVT");
    // The segmented package refuses option 3, as MistakesStopTheRun shows.
    if (c.option < 3) {
      Land curve(5, 3, option + " 0 0 1\n0 0 0 0\nCONSTANT -1\nCONSTANT 3\nCONSTANT 1\n" + given);
      check(curve, *curve.ets(), c.IEVT, -30, "ETS");
    }
    // Cells can change once the reservoir has its place; spot 3, which has no layer, is no part of it.
    Land lake(5, 3, fixedRecord({"1", "0", option, "0", "0"}) + "INTERNAL 1 (FREE) -1\n1 1 7 1 1\n" + given +
                         "CONSTANT 1\nCONSTANT 1\nCONSTANT 1\n" + fixedRecord({"3.", "3."}));
    const auto res = lake.res();
    lake.read(*res);
    // The check below doesn't advance, so the stage of 3 set here has to last through the second
    // read.
    GWF1RES1AD(*res, lake.grid, lake.time, lake.units);
    // From the second period on, a read takes no arrays but only the start and end stage, so one
    // record is enough.
    lake.time.KPER = 2;
    lake.files.input(11, fixedRecord({"3.", "3."}));
    check(lake, *res, c.IEVT, 30, "RES");
  }
}

// Surface 10, extinction depth 4, largest rate 1 · 10. The equation of a cell must find the rate that the budget finds.
TEST(ArealPackages, EvapotranspirationByDepth) {
  const std::vector<double> heads{11, 10, 9.5, 9, 8.5, 8, 7, 6, 5};
  // The points are fractions of the extinction depth and of the largest rate. On the first curve,
  // head 8.5 is 1.5 deep, or 0.375 of 4. That is halfway between 0.25 and 0.5, so the rate is
  // halfway between 0.5 and 0.2: 0.35, a flow of -3.5. The point of the second curve lies on the
  // straight line, so it must give the same as the third, which has none.
  const struct { std::string segments, flags, points; std::vector<double> fractions; } curves[] = {
      {"3", "0 0 0 0 0", "CONSTANT 0.25\nCONSTANT 0.5\nCONSTANT 0.5\nCONSTANT 0.2\n",
       {1, 1, .75, .5, .35, .2, .1, 0, 0}},
      {"2", "0 0 0 0 0", "CONSTANT 0.5\nCONSTANT 0.5\n", {1, 1, .875, .75, .625, .5, .25, 0, 0}},
      {"1", "0 0 0", "", {1, 1, .875, .75, .625, .5, .25, 0, 0}},
  };
  const auto check = [&](Land& s, auto& package, const std::vector<double>& fractions) {
    for (int n = 0; n < 9; ++n) s.flow.HNEW[n] = heads[n];
    s.read(package);
    s.formulate(package);
    s.account(package);
    double total = 0;
    const std::vector<Real> flows = s.flows();
    for (int n = 0; n < 9; ++n) {
      EXPECT_NEAR(flows[n], -10 * fractions[n], 1e-12) << heads[n];
      EXPECT_NEAR(s.flow.HCOEF[n] * heads[n] - s.flow.RIGHTSIDE[n], -10 * fractions[n], 1e-12) << heads[n];
      total += 10 * fractions[n];
    }
    EXPECT_EQ(s.budget.BUDVAL[0].rateIn, 0);
    EXPECT_NEAR(s.budget.BUDVAL[0].rateOut, total, 1e-12);
  };
  for (const auto& c : curves) {
    Land s(9, 1, "1 0 0 " + c.segments + "\n" + c.flags + "\nCONSTANT 10\nCONSTANT 1\nCONSTANT 4\n" + c.points);
    check(s, *s.ets(), c.fractions);
  }
  // Plain evapotranspiration falls in a straight line with depth, like the curve of a single
  // segment.
  Land s(9, 1, "1 0\n0 0 0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 4\n");
  check(s, *s.evt(), curves[2].fractions);
}

// Stage 3 above land at 1, 2.5, 3 and 1; beds 1 thick with a conductivity of 0.4: conductance 4. Below the bottom of
// the bed the leakage doesn't grow any more.
TEST(ArealPackages, ReservoirsLeakWhereTheyStandAboveTheLand) {
  Land s(4, 1, fixedRecord({"1", "0", "1", "1", "2"}) + "CONSTANT 1\nINTERNAL 1 (FREE) -1\n1 2.5 3 1\nCONSTANT 0.4\n"
                    "CONSTANT 1\n" + fixedRecord({"1.", "5."}));
  const auto res = s.res();
  s.read(*res);
  s.time.NSTEP[1] = 2;  // half of the period is over
  GWF1RES1AD(*res, s.grid, s.time, s.units);
  EXPECT_EQ(res->RSVSTAGE[1], 3);
  // The last head lies below the bottom of the bed at 1 - 1 = 0, so the flow is 4 · (3 - 0) = 12
  // and not 4 · 10. The second head is above the stage, and water returns to the reservoir: 4 · (3
  // - 9) = -24.
  const double heads[] = {2, 9, 2, -7}, flows[] = {4, -24, 0, 12};
  for (int n = 0; n < 4; ++n) s.flow.HNEW[n] = heads[n];
  s.formulate(*res);
  s.account(*res);
  for (int n = 0; n < 4; ++n) {
    EXPECT_NEAR(s.flows()[n], flows[n], 1e-12);
    EXPECT_NEAR(s.flow.HCOEF[n] * heads[n] - s.flow.RIGHTSIDE[n], flows[n], 1e-12);
  }
  EXPECT_NEAR(s.budget.BUDVAL[0].rateIn, 16, 1e-12);
  EXPECT_NEAR(s.budget.BUDVAL[0].rateOut, 24, 1e-12);
  // At 3 the first spots hold 10 · 2, 10 · 0.5 and 10 · 2. The table rises in two steps from 1 to 3.
  EXPECT_TRUE(s.lists(" STAGE-VOLUME TABLE FOR RESERVOIR 1\n"
                      "      STAGE       VOLUME         AREA\n"
                      "   ------------------------------------\n"
                      " 1.0000               0.0           0.0\n"
                      " 2.0000        20.000        20.000\n"
                      " 3.0000        45.000        30.000\n"
                      "\n"))
      << s.files.listing();
  EXPECT_TRUE(s.lists(" RESERVOIR CONDITIONS FOR STRESS PERIOD   1, STEP   1 TIME   0.0000\n"
                      "  RESERVOIR   HEAD         AREA        VOLUME\n"
                      "  ----------------------------------------------\n"
                      "       1     3.0000      30.000      45.000\n"))
      << s.files.listing();
}

// Each reservoir has its own record with the stages at the start and the end of the period, and
// goes from one to the other in a straight line: 12.5 and 6.5 after the first of four steps.
TEST(ArealPackages, ReservoirStagesInTime) {
  Land s(2, 1, fixedRecord({"2", "0", "1", "0", "0"}) + "INTERNAL 1 (FREE) -1\n1 2\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n" +
                    fixedRecord({"10.", "20."}) + fixedRecord({"7.", "5."}));
  const auto res = s.res();
  s.read(*res);
  s.time.NSTEP[1] = 4;
  for (const int step : {1, 2, 3, 4}) {
    s.time.KSTP = step;
    GWF1RES1AD(*res, s.grid, s.time, s.units);
    EXPECT_EQ(res->RSVSTAGE[1], 10 + 2.5 * step);
    EXPECT_NEAR(res->RSVSTAGE[2], 7 - 0.5 * step, 1e-12);
  }
  // With no time to divide, the end stage holds at once: 20 in step 1 of 4, where a period with a
  // length would give 12.5.
  s.time.PERLEN[1] = 0, s.time.KSTP = 1;  // a steady-state period without a length
  GWF1RES1AD(*res, s.grid, s.time, s.units);
  EXPECT_EQ(res->RSVSTAGE[1], 20);
}

// The stage falls from 2 to -1 in three steps, or in six, and so on. After two thirds of them it is as high as the land:
// the reservoir is empty, though the numbers leave a hair of water.
TEST(ArealPackages, ReservoirsThatRunEmpty) {
  Land s(1, 1, fixedRecord({"1", "0", "1", "0", "0"}) + "CONSTANT 1\nCONSTANT 0\nCONSTANT 1\nCONSTANT 1\n" +
                    fixedRecord({"2.", "-1."}));
  const auto res = s.res();
  s.read(*res);
  for (int third = 1; third <= 100; ++third) {
    s.time.NSTEP[1] = 3 * third;
    // The step before, the step itself and the step after. Just before, the stage is still 1 /
    // third, at the least 0.01, and must leak; whatever is taken for empty has to be smaller than
    // that.
    for (s.time.KSTP = 2 * third - 1; s.time.KSTP <= 2 * third + 1; ++s.time.KSTP) {
      GWF1RES1AD(*res, s.grid, s.time, s.units);
      s.account(*res);
      EXPECT_EQ(s.flows()[0] > 0, s.time.KSTP < 2 * third) << third;
    }
  }
}

// Flags below 0 keep what there was, and don't multiply it by the area again. At the start that is 0.
TEST(ArealPackages, ReuseArrays) {
  // The first read finds only negative flags, the second brings 3 · 10 = 30 and layer 2, and the
  // third keeps both; multiplying again would give 300.
  Land rain(2, 3, "2 0\n-1 -1\n0 0\nCONSTANT 3\nCONSTANT 2\n-1 -1\n");
  const auto rch = rain.rch();
  for (const Real expected : {0, 30, 30}) {
    rain.read(*rch);
    EXPECT_EQ(rch->RECH, std::vector<Real>(2, expected));
    EXPECT_EQ(rch->LAYER, std::vector<int>(2, expected > 0 ? 2 : 0));
  }
  EXPECT_TRUE(rain.lists("\n REUSING RECH FROM LAST STRESS PERIOD\n\n REUSING IRCH FROM LAST STRESS PERIOD\n"));

  // The fourth flag is for the layers, which option 1 doesn't need, so the 9 calls for no array.
  Land plants(2, 1, "1 0 0 2\n0 0 0 9 0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 4\nCONSTANT .5\nCONSTANT .2\n"
                     "-1 -1 -1 -1 -1\n");
  const auto ets = plants.ets();
  plants.read(*ets);
  plants.read(*ets);
  // Head 8 is half the extinction depth below the surface, where 0.2 of 1 · 10 is left, also after
  // the second read.
  EXPECT_EQ(inflow(*ets, 1, 8).at(8), -2);
  for (const char* names : {"ETSS", "ETSR", "ETSX", "PXDP AND PETM"})
    EXPECT_TRUE(plants.lists("\n REUSING " + std::string(names) + " FROM LAST STRESS PERIOD\n")) << names;
}

TEST(ArealPackages, CountTheirArrays) {
  // All four packages read from the same input, so they must be created in the order of its
  // records.
  Land s(4, 2, "3 0\n1 0\n2 0 0 3\n" + fixedRecord({"2", "0", "1", "0", "0"}));
  s.rch();
  s.evt();
  s.ets();
  s.res();
  // Three segments have two inner points with two numbers each, so that package needs 3 + 4 = 7
  // arrays of 4 spots, which makes 28.
  EXPECT_EQ(s.space.RX, 4 + 12 + 28 + 18);
  // The layers are counted under every option, and reservoirs have a second map that tells which
  // one a spot belongs to.
  EXPECT_EQ(s.space.IR, 4 + 4 + 4 + 8);
}

// A calculated multiplier array has 0/0 in columns 1 and 2. The cell of column 1 takes no rain.
TEST(ArealPackages, RatesMustBeFiniteWhereTheyAreUsed) {
  Land s(3, 1, "PARAMETER 1\n1 0\nR RCH 1 1\nM ALL\n1\nR\n1\nR\n");
  s.parameters.MULTARRAY.resize(1);
  s.parameters.MULTARRAY[1] = {"M", {NAN, NAN, 1}};
  const auto rch = s.rch();
  GWF1RCH6RPPA(*rch, s.grid, 1, s.parameters, s.units);
  // No active cell uses the two bad rates yet, so the first read must pass. Once the second cell
  // is active, the same rates stop the run.
  s.flow.IBOUND[0] = -1, s.flow.IBOUND[1] = 0;
  s.read(*rch);
  s.flow.IBOUND[1] = 1;
  EXPECT_THROW(s.read(*rch), Stop);
  EXPECT_TRUE(s.lists("\n RECH IS NOT A FINITE NUMBER IN ROW     1, COLUMN     2, WHERE AN ACTIVE CELL USES IT\n"));
}

TEST(ArealPackages, MistakesStopTheRun) {
  const auto rch = [](Land& s) {
    const auto rch = s.rch();
    GWF1RCH6RPPA(*rch, s.grid, 1, s.parameters, s.units);
    s.read(*rch);
  };
  const auto evt = [](Land& s) { s.read(*s.evt()); };
  const auto ets = [](Land& s) { s.read(*s.ets()); };
  const auto res = [](Land& s) {
    // This takes column 1 out of the reservoir. A map of "1 0" then leaves no active cell at all,
    // and the mistakes in layer and bed thickness are reported for column 2.
    s.flow.IBOUND[0] = 0;
    s.read(*s.res());
  };
  const std::string lake = fixedRecord({"1", "0", "2", "0", "0"});
  const struct { std::function<void(Land&)> run; std::string input, message; } cases[] = {
      {rch, "4 0\n", " ILLEGAL RECHARGE OPTION CODE (NRCHOP =     4) -- SIMULATION ABORTING\n"},
      {rch, "2 0\n0 0\nCONSTANT 1\nCONSTANT 3\n", " IRCH IS     3 IN ROW    1, COLUMN    1; THE GRID HAS   2 LAYERS\n"},
      {rch, "PARAMETER 1\n1 0\nR EVT 1 1\nNONE ALL\n", " Parameter type must be RCH\n"},
      {rch, "PARAMETER 1\n1 0\nR RCH 1 1\nNONE ALL\n0\n",
       " ERROR: When parameters are defined for the RCH Package, at least one parameter\n"
       " must be specified each stress period -- STOP EXECUTION (GWF1RCH6RPLL)\n"},
      {evt, "0 0\n", " ILLEGAL ET OPTION CODE. SIMULATION ABORTING\n"},
      {evt, "2 0\n-1 -1 -1 0\nCONSTANT -1\n", " IEVT IS    -1 IN ROW    1, COLUMN    1"},
      {ets, "3 0 0 1\n", " ILLEGAL ET OPTION CODE. SIMULATION ABORTING\n"},
      {ets, "1 0 0 0\n",
       " ERROR: EVAPOTRANSPIRATION RATE FUNCTION MUST CONTAIN AT\n"
       " LEAST ONE SEGMENT -- STOP EXECUTION (GWF1ETS1ALP)\n"},
      {res, fixedRecord({"0", "0", "1", "0", "0"}), " ABORTING, NUMBER OF RESERVOIRS LESS THAN 1...\n"},
      {res, fixedRecord({"1", "0", "4", "0", "0"}), " ILLEGAL OPTION CODE. SIMULATION ABORTING\n"},
      {res, lake + "INTERNAL 1 (FREE) -1\n1 0\n", " NO ACTIVE CELLS FOUND FOR RESERVOIR  1.  ABORTING...\n"},
      {res, lake + "CONSTANT 1\nCONSTANT 0\n", " RSVLAYER IS     0 IN ROW    1, COLUMN    2"},
      {res, lake + "CONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n",
       " THE THICKNESS OF A RESERVOIR BED MUST BE ABOVE 0: IN ROW    1, COLUMN    2"},
  };
  for (const auto& c : cases) {
    Land s(2, 2, c.input);
    EXPECT_THROW(c.run(s), Stop) << c.input;
    EXPECT_TRUE(s.lists(c.message)) << c.input << s.files.listing();
  }
}

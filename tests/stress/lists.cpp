/*
 * Feeds short input texts to the boundary packages for wells, drains, rivers, general heads and
 * given heads, and compares the equations, budgets, listings and stops that come of them. An input
 * goes into a row of three cells, which also holds the flow arrays, parameters, budget and listing
 * that a package works on. A package is first allocated from its first record, then reads its
 * parameters, if it has some, and then a stress period. These steps read on in the same input, so
 * their order has to be that of the records. Formulating and budgeting come after that, from the
 * heads and IBOUND that a test has set.
 */
#include <functional>
#include <map>

#include "stress/chd.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ghb.h"
#include "stress/riv.h"
#include "stress/strip.h"
#include "stress/wel.h"

namespace {

// Entries name layer 1, row 1 and columns 1 to 3, which are indices 0 to 2 in the flow arrays.
struct Row : Strip {
  explicit Row(const std::string& input) : Strip(3, 1, input) {}
};

// A cell and what one entry adds to its equation, and to the flow into it.
struct Case {
  // The text of an entry behind its layer, row and column, in the order in which the package reads
  // it.
  const char *package, *values;
  double head;
  int IBOUND;
  // Flow counts as positive into the cell, so it has to equal HCOEF · head − RIGHTSIDE.
  double HCOEF, RIGHTSIDE, flow;
};

// A template, since the packages have data and functions of different types; what it returns hides
// them behind one signature. The functions are captured by value, so the result can outlive this
// call.
template <class AL, class RPSS, class FM, class BD>
std::function<void(const Case&)> check(AL define, RPSS readPeriod, FM formulate, BD account) {
  return [=](const Case& c) {
    // Room for one entry and one entry in the period, in column 2. That is why index 1 is set and
    // looked at below.
    Row m("1 0\n1\n1 1 2 " + std::string(c.values) + "\n");
    m.flow.HNEW[1] = c.head;
    m.flow.IBOUND[1] = c.IBOUND;
    const auto package = define(11, true, m.space, m.units);
    readPeriod(*package, m.grid, m.parameters, m.units);
    formulate(*package, m.flow);
    account(*package, m.grid, m.time, m.flow, m.budget, m.units);
    const std::string what = std::string(c.package) + " " + c.values + " at " + std::to_string(c.head);
    // Exact comparison works because the numbers of the cases and their products have exact binary
    // forms.
    EXPECT_EQ(m.flow.HCOEF[1], c.HCOEF) << what;
    EXPECT_EQ(m.flow.RIGHTSIDE[1], c.RIGHTSIDE) << what;
    EXPECT_EQ(m.budget.water.back().flows[0].flow, c.flow) << what;
    // The total has to agree with the flow saved for the single entry, whichever of the two rates
    // it was added to.
    EXPECT_EQ(m.budget.BUDVAL[0].rateIn - m.budget.BUDVAL[0].rateOut, c.flow) << what;
  };
}

}  // namespace

// What the equation of a cell takes for the inflow is HCOEF · h − RIGHTSIDE; the budget must find the same.
TEST(ListPackages, FollowTheHeadOnOneSideOfALevel) {
  // The well package also takes an IBOUND array when it reads, so this brings it to the signature
  // of the others. It gets an array of its own here: the IBOUND of a case acts on formulating and
  // budgeting alone.
  const auto readWells = [](Wel& wel, const Grid& grid, Parameters& parameters, Units& units) {
    GWF1WEL6RPSS(wel, grid, grid.cells<int>(), parameters, units);
  };
  // The keys have to match the package names of the cases: another name would make an empty
  // function, which throws when called.
  std::map<std::string, std::function<void(const Case&)>> packages = {
      {"WEL", check(GWF1WEL6AL, readWells, GWF1WEL6FM, GWF1WEL6BD)},
      {"DRN", check(GWF1DRN6AL, GWF1DRN6RPSS, GWF1DRN6FM, GWF1DRN6BD)},
      {"RIV", check(GWF1RIV6AL, GWF1RIV6RPSS, GWF1RIV6FM, GWF1RIV6BD)},
      {"GHB", check(GWF1GHB6AL, GWF1GHB6RPSS, GWF1GHB6FM, GWF1GHB6BD)},
      {"DRT", check(GWF1DRT1AL, GWF1DRT1RPSS, GWF1DRT1FM, GWF1DRT1BD)},
  };
  // The river with stage 10, conductance 2 and bottom 4 gains 2 · (10 − 4.5) = 11 at a head of
  // 4.5, and −2 · 4.5 + 20 is the same. From the bottom downwards the inflow stays 2 · (10 − 4) =
  // 12, so HCOEF is 0 and RIGHTSIDE −12. A head just at the level of a drain or at the river
  // bottom belongs to the side without HCOEF.
  for (const Case& c : {
           // The type of the list is deduced from this element; the bare braces of the others
           // could not give it.
           Case{"WEL", "-5.", 10, 1, 0, 5, -5},
           {"DRN", "10. 2.", 10.5, 1, -2, -20, -1},
           {"DRN", "10. 2.", 10, 1, 0, 0, 0},
           {"DRN", "10. 2.", 9, 1, 0, 0, 0},
           {"DRT", "10. 2.", 10.5, 1, -2, -20, -1},
           {"DRT", "10. 2.", 10, 1, 0, 0, 0},
           {"RIV", "10. 2. 4.", 12, 1, -2, -20, -4},
           {"RIV", "10. 2. 4.", 4.5, 1, -2, -20, 11},
           {"RIV", "10. 2. 4.", 4, 1, 0, -12, 12},
           {"RIV", "10. 2. 4.", -20, 1, 0, -12, 12},
           {"RIV", "3. 2. 4.", -20, 1, 0, 2, -2},  // a stage below the bottom
           {"GHB", "10. 2.", 12, 1, -2, -20, -4},
           {"GHB", "10. 2.", 10, 1, -2, -20, 0},
       })
    packages[c.package](c);
  // Nothing reaches a cell whose head isn't variable.
  for (const int IBOUND : {0, -1})
    for (const auto& [name, check] : packages) check({name.c_str(), "10. 2. 4.", 20, IBOUND, 0, 0, 0});
}

// Of every package the numbers that its list takes: those of an entry times the entries in force and of parameters.
TEST(ListPackages, FirstRecord) {
  const auto wel = [](Row& m) { GWF1WEL6AL(11, true, m.space, m.units); };
  // Layer, row, column, elevation and conductance, five names and one number for the flow make 11.
  const auto drn = [](Row& m) { EXPECT_EQ(GWF1DRN6AL(11, true, m.space, m.units)->AUXNAMES.size(), 5u); };
  // The unknown word ends the options, so the NOPRINT behind it has no effect.
  const auto chd = [](Row& m) { EXPECT_FALSE(GWF1CHD6AL(11, true, m.space, m.units)->NOPRINT); };
  const auto drt = [](Row& m) { GWF1DRT1AL(11, true, m.space, m.units); };
  // A well has 4 numbers of its own, one for IFACE and one for CBC, times 10 + 3 entries. A drain
  // with a return has 5 + 4, and with A and CBC 12, as CBC then takes two.
  const struct { std::function<void(Row&)> define; const char* input; long numbers; } cases[] = {
      {wel, "# wells\nPARAMETER 1 3\n10 0 AUX IFACE CBC\n", 6 * 13},
      {drn, "10 0 aux a AUX b auxiliary c AUX d AUX e AUX f cbcallocate\n", 11 * 10},  // five names are kept
      {chd, "10 AUX A CBC NOPRINT\n", 6 * 10},                                         // CBC is no option here
      {drt, "10 0 1 3 CBC\n", 6 * 13},
      {drt, "10 0 1 3 RETURNFLOW\n", 9 * 13},
      {drt, "10 0 1 3 RETURNFLOW AUX A CBC\n", 12 * 13},
  };
  for (const auto& c : cases) {
    Row m(c.input);
    c.define(m);
    EXPECT_EQ(m.space.RX, c.numbers) << c.input;
  }
  Row m("0 0\n");
  // Without room for wells there is no package, so a caller has to expect a null pointer.
  EXPECT_EQ(GWF1WEL6AL(11, true, m.space, m.units), nullptr);
  EXPECT_TRUE(m.lists("\n Deactivating the Well Package because MXACTW=0\n"));
}

TEST(ListPackages, MistakesStopTheRun) {
  // Allocating and reading are one step here, as a case may stop in either. The temporary package
  // lives until the end of the whole expression.
  const auto wel = [](Row& m) {
    GWF1WEL6RPSS(*GWF1WEL6AL(11, true, m.space, m.units), m.grid, m.flow.IBOUND, m.parameters, m.units);
  };
  const auto drt = [](Row& m) {
    GWF1DRT1RPSS(*GWF1DRT1AL(11, true, m.space, m.units), m.grid, m.parameters, m.units);
  };
  const auto chd = [](Row& m) {
    // This has to come before reading, which is where the package looks at IBOUND.
    m.flow.IBOUND[1] = 0;
    GWF1CHD6RPSS(*GWF1CHD6AL(11, true, m.space, m.units), m.grid, m.parameters, m.flow.IBOUND, m.units);
  };
  const struct { std::function<void(Row&)> run; std::string input, message; } cases[] = {
      {wel, "-1 0\n", "ERROR: MXACTW OF THE WEL PACKAGE CANNOT BE         -1"},
      {wel, "2 0\n3\n", "THE NUMBER OF ACTIVE WELLS (     3) IS GREATER THAN MXACTW(     2)"},
      {chd, "1\n1\n1 1 2 5. 5.\n", "CELL (  1,    1,    2) IS NO FLOW (IBOUND=0)"},
      {drt, "2 0 -1 0\n", "ERROR: THE DRT PACKAGE CANNOT HAVE    -1 PARAMETERS"},
      {drt, "2 0 0 0\n1\n2 1 4 5. 1.\n", "ERROR: Layer number is outside of the grid\n  ERROR: Column number"},
      {drt, "2 0 0 0 RETURNFLOW\n1\n1 1 1 5. 1. -1 1 1 0.5\n", "ERROR: Layer number is outside of the grid"},
      {drt, "2 0 0 0 RETURNFLOW\n1\n1 1 1 5. 1. 1 1 4 0.5\n", "ERROR: Column number is outside of the grid"},
      {drt, "2 0 0 0 RETURNFLOW\n1\n1 1 1 5. 1. 1 1 1 1.5\n", "ERROR: Proportion must be between 0.0 and 1.0"},
  };
  for (const auto& c : cases) {
    Row m(c.input);
    EXPECT_THROW(c.run(m), Stop) << c.input;
    EXPECT_TRUE(m.lists(c.message)) << c.input << m.files.listing();
  }
}

// One line for all of them in each stress period. A well without a rate would bring nothing anyway.
TEST(ListPackages, WellsInNoFlowCells) {
  // Wells 3 and 4 count, well 2 has no rate: hence 2 wells, the first of them number 3. The −1
  // lets the second period use the same wells again.
  Row m("4 0\n4\n1 1 1 5.\n1 1 2 0.\n1 1 2 -7.\n1 1 3 5.\n-1\n");
  m.flow.IBOUND[1] = m.flow.IBOUND[2] = 0;
  const auto wel = GWF1WEL6AL(11, true, m.space, m.units);
  GWF1WEL6RPSS(*wel, m.grid, m.flow.IBOUND, m.parameters, m.units);
  EXPECT_TRUE(m.lists("\n ***WARNING***  NUMBER OF WELLS IN NO-FLOW OR DRY CELLS:     2. THE FIRST IS WELL     3"
                      " IN LAYER   1, ROW     1, COLUMN     2\n")) << m.files.listing();
  // A cell of constant head, with IBOUND below 0, is not a no-flow cell, so the second period has
  // nothing to warn of.
  m.flow.IBOUND[2] = 1, m.flow.IBOUND[1] = -1;
  GWF1WEL6RPSS(*wel, m.grid, m.flow.IBOUND, m.parameters, m.units);
  const std::string listing = m.files.listing();
  // The first and the last find are the same place, so the word stands there just once.
  EXPECT_EQ(listing.find("WARNING"), listing.rfind("WARNING"));
}

// With a unit below 0 the flows are printed, for a drain with a return cell both of them.
TEST(ListPackages, FlowsInTheListing) {
  // Drain 2 takes 2 · (5 − 6) = −2, and half of it, 1, returns to column 3. Drain 1 lies in a cell
  // of constant head and gets no line, while drain 3 gets one with a rate of 0. NOPRINT doesn't
  // keep the flows out of the listing.
  Row m("3 -1 0 0 RETURNFLOW NOPRINT\n3\n1 1 1 9 1 0\n1 1 2 5. 2. 1 1 3 .5\n1 1 3 5 1 1 1 1 .5\n");
  m.flow.HNEW[1] = 6;
  m.flow.IBOUND[0] = -1;
  const auto drt = GWF1DRT1AL(11, true, m.space, m.units);
  GWF1DRT1RPSS(*drt, m.grid, m.parameters, m.units);
  m.budget.saving.ICBCFL = 1;
  // The budget finds the flows from the heads by itself; nothing was formulated before.
  GWF1DRT1BD(*drt, m.grid, m.time, m.flow, m.budget, m.units);
  EXPECT_TRUE(m.lists("\n      3 DRAIN-RETURN CELLS\n\n"
                      "     DRAINS (DRT)   PERIOD    1   STEP   1\n"
                      " DRAIN      2   LAYER   1   ROW     1   COL     2   RATE    -2.00000\n"
                      " DRAIN      2 RETURN:  LAYER   1   ROW     1   COL     3   RATE     1.00000\n"
                      " DRAIN      3   LAYER   1   ROW     1   COL     3   RATE     0.00000\n"))
      << m.files.listing();
}

// The entries of a parameter follow those of the period, with their numbers and the parameter's value in them.
TEST(ListPackages, ActivatedParametersInTheListing) {
  // P has the value 3 and one entry with a factor of 2, so its conductance is 2 · 3 = 6. The
  // period has one entry of its own, which makes that of P number 2.
  const std::string input = "P DRN 3 1\n1 1 2 5 2\n1 1\n1 1 1 4 1\nP\n";
  Row drains("PARAMETER 1 1\n2 0\n" + input);
  const auto drn = GWF1DRN6AL(11, true, drains.space, drains.units);
  // The definition of P precedes the period in the input and has to be read first, or the period
  // could not find it.
  GWF1DRN6RPPA(*drn, drains.grid, 1, drains.parameters, drains.units);
  GWF1DRN6RPSS(*drn, drains.grid, drains.parameters, drains.units);
  EXPECT_TRUE(drains.lists("\n Parameter:  P\n DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  CONDUCTANCE\n " +
                           std::string(64, '-') + "\n      2      1      1      2       5.000           6.000\n"))
      << drains.files.listing();

  // The same records with the other type in place of DRN, at position 2. This package takes the
  // numbers of parameters and of their entries from its first record instead of a PARAMETER line.
  Row returns("2 0 1 1\n" + std::string(input).replace(2, 3, "DRT"));
  const auto drt = GWF1DRT1AL(11, true, returns.space, returns.units);
  GWF1DRT1RPPA(*drt, returns.grid, 1, returns.parameters, returns.units);
  GWF1DRT1RPSS(*drt, returns.grid, returns.parameters, returns.units);
  EXPECT_TRUE(returns.lists("\n Parameter:  P\n\n DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  CONDUCTANCE\n " +
                            std::string(66, '-') + "\n      2      1      1      2       5.000           6.000\n"))
      << returns.files.listing();
}

#include "stress/fhb.h"

#include "stress/strip.h"

namespace {

// Three cells, and the steps in which a package reads and follows its series.
struct Row : Strip {
  explicit Row(const std::string& input) : Strip(3, 1, input) {}
  std::unique_ptr<Fhb> read() {
    auto fhb = GWF1FHB1AL(11, time, space, units);
    if (fhb) GWF1FHB1RP(*fhb, grid, flow.IBOUND, units);
    return fhb;
  }
  void advance(Fhb& fhb, double from, double to) {
    time.KPER = 2, time.PERLEN[1] = from, time.PERLEN[2] = to - from;
    GWF1FHB1AD(fhb, time, flow);
  }
};

}  // namespace

// The same series as a flow, which is a mean over the step, and as a head, which is taken at its end.
TEST(SpecifiedInTime, Series) {
  const struct { std::string times, values; double from, to, flow, head; } cases[] = {
      {"0 2 5 6", "0 10 -5 -5", 0, 1, 2.5, 5},
      {"0 2 5 6", "0 10 -5 -5", 1, 4, 35 / 6., 0},  // 7.5 + 10: one line from 5 to 10, one from 10 to 0
      {"0 2 5 6", "0 10 -5 -5", 4, 6, -3.75, -5},
      {"0 2 5 6", "0 10 -5 -5", 0, 6, 12.5 / 6, -5},
      {"0 10", "0 10", 10, 20, 15, 20},  // the last line goes on
      {"0", "7", 10, 20, 7, 7},
      // A jump: a step that ends there has not seen it yet, even when its end was rounded up.
      {"0 2 2 5", "0 0 10 10", 0, 2, 0, 0},
      {"0 2 2 5", "0 0 10 10", 1, 2.0000000000000004, 0, 0},
      {"0 2 2 5", "0 0 10 10", 2, 5, 10, 10},
      {"0 2 2 5", "0 0 10 10", 0, 5, 6, 10},
      // A short surge, over at once in a long step, comes in whole: 2^20 · 2^-10 in 2^10.
      {"0 1 1.0009765625 1.001953125 2000", "0 0 1048576 0 0", 1, 1025, 1, 0},
      // At the start or the end of the series there is no line before or after the jump.
      {"0 0 5", "7 3 3", 0, 5, 3, 3},
      {"0 0 5", "7 3 3", 0, 0, 3, 3},
      {"0 5 5", "0 10 3", 0, 5, 5, 10},
      {"0 5 5", "0 10 3", 5, 10, 3, 3},
      {"0 5 5", "0 10 3", 0, 10, 4, 3},
      {"0 5 5", "0 10 3", 7, 9, 3, 3},
  };
  for (const auto& c : cases) {
    const std::string n = std::to_string(1 + std::count(c.times.begin(), c.times.end(), ' '));
    Row row(n + " 1 1 0 0 0 0\n11 1. 0\n" + c.times + "\n" +
            "11 1. 0\n1 1 2 0 " + c.values + "\n11 1. 0\n1 1 3 0 " + c.values + "\n");
    const auto fhb = row.read();
    row.advance(*fhb, c.from, c.to);
    GWF1FHB1FM(*fhb, row.flow);
    const std::string what = c.times + ": " + c.values + " to " + std::to_string(c.to);
    EXPECT_NEAR(fhb->flows.cells[0].value, c.flow, 1e-14) << what;
    EXPECT_EQ(row.flow.RIGHTSIDE[1], -fhb->flows.cells[0].value) << what;
    EXPECT_NEAR(row.flow.HNEW[2], c.head, 1e-14) << what;
    EXPECT_EQ(row.flow.HOLD[2], row.flow.HNEW[2]) << what;
    EXPECT_EQ(row.flow.IBOUND[2], -1);
  }
}

// When all periods are steady state, the flag in the first record decides whether time counts.
TEST(SpecifiedInTime, SteadyState) {
  const struct { int SSFLAG1, SSFLAG2, IFHBSTEADY; double flow; } cases[] = {
      {1, 1, 0, 1}, {1, 1, 1, 3}, {0, 0, 0, 3}, {1, 0, 0, 3}, {0, 0, 1, 3}};
  for (const auto& c : cases) {
    Row row("2 1 0 " + std::to_string(c.IFHBSTEADY) + " 0 0 0\n11 1. 0\n0 4\n11 1. 0\n1 1 2 0 1 5\n");
    row.time.SSFLAG = Numbered<int>(2);
    row.time.SSFLAG[1] = c.SSFLAG1, row.time.SSFLAG[2] = c.SSFLAG2;
    const auto fhb = row.read();
    row.advance(*fhb, 0, 4);
    EXPECT_EQ(fhb->flows.cells[0].value, c.flow) << c.SSFLAG1 << c.SSFLAG2 << c.IFHBSTEADY;
  }
}

// Values from another file, multiplied; auxiliary variables at the start, in the middle and at the end of a step; and
// what the listing shows of all that.
TEST(SpecifiedInTime, BlocksAndAuxiliaryVariables) {
  Row row("2 2 1 0 -1 2 1\nconcentration 0.\ntemperature_of_water 0.5\nCONC 1.\n"
          "11 10. 1\n0 1\n"
          "12 2. 1\n11 1. 1\n3 5\n4 6\n11 1. 0\n10 20\n30 40\n"
          "11 1. 1\n1 1 3 9 7 8\n11 100. 0\n1 2\n");
  row.files.input(12, "1 1 1 5\n0.5\n1.5\n1 1 2 6 2 2\n");
  row.flow.IBOUND[1] = 0;
  const auto fhb = row.read();
  row.advance(*fhb, 0, 10);
  EXPECT_EQ(fhb->flows.cells[0].value, 2);
  EXPECT_EQ(fhb->flows.cells[1].value, 4);
  ASSERT_EQ(fhb->flows.AUX.size(), 2u);
  EXPECT_EQ(fhb->flows.AUX[0].name, "CONCENTRATION");
  EXPECT_EQ(fhb->flows.AUX[0].now, (std::vector<Real>{3, 4}));
  EXPECT_EQ(fhb->flows.AUX[1].name, "TEMPERATURE_OF_W");
  EXPECT_EQ(fhb->flows.AUX[1].now, (std::vector<Real>{15, 35}));
  EXPECT_EQ(fhb->heads.AUX[0].now, std::vector<Real>{200});
  row.budget.saving.ICBCFL = 1;
  GWF1FHB1BD(*fhb, row.grid, row.time, row.flow, row.budget, row.units);
  EXPECT_EQ(row.space.RX, 2 * 3 * 2 + 4 * 2 + 2 * 2 * 1 + 1 + 2);
  EXPECT_EQ(row.space.IR, 4 * 2 + 4 * 1);
  const std::string listing = row.files.listing();
  for (const std::string text :
       {"  2 AUXILIARY VARIABLES FOR SPECIFIED-FLOW CELLS WILL\n   BE DEFINED BY FHB FOR USE BY OTHER PACKAGES.\n"
        "        NAME      WEIGHTING FACTOR\n --------------------------------\n CONCENTRATION          0.00\n",
        "     2 TIMES FOR SPECIFYING FLOWS AND HEADS:\n                       1           2\n"
        "                 ------------------------\n                    0.000       10.00\n",
        " CELL INDICIES AND SPECIFIED-FLOW RATES WILL BE READ ON UNIT  12. RATES WILL\n BE MULTIPLIED BY   2.000    .\n"
        " LAYER  ROW  COL IAUX              FLOW RATES\n -------------------------------------------\n"
        "    1    1    1    5   1.000       3.000\n    1    1    2    6   4.000       4.000\n",
        " CONCENTRATION   FOR SPECIFIED-FLOW CELLS WILL BE READ ON UNIT  11.\n",
        "0 SPECIFIED FLOWS   PERIOD  2   STEP  1 SEQ NO   1   LAYER  1   ROW    1   COL   1   RATE   2.000000\n"})
    EXPECT_NE(listing.find(text), std::string::npos) << text << "\n---\n" << listing;
  EXPECT_EQ(listing.find("SEQ NO   2"), std::string::npos);  // its cell has no flow
}

// A concentration that jumps with the flow belongs to the same time steps, whether it is taken at their start or end.
TEST(SpecifiedInTime, AuxiliaryVariablesThatJump) {
  Row row("4 1 0 0 0 2 0\nCONC 0.\nHEAT 1.\n11 1 0\n0 10 10 20\n11 1 0\n1 1 1 0 7 7 8 8\n11 1 0\n1 1 5 5\n"
          "11 1 0\n1 1 5 5\n");
  const auto fhb = row.read();
  for (const double end : {10, 20}) {
    row.advance(*fhb, end - 10, end);
    for (const Fhb::Auxiliary& a : fhb->flows.AUX) EXPECT_EQ(a.now[0], end == 10 ? 1 : 5) << a.name << end;
    EXPECT_EQ(fhb->flows.cells[0].value, end == 10 ? 7 : 8);
  }
}

TEST(SpecifiedInTime, FlowsIntoNoFlowCellsAreTold) {
  Row row("1 3 0 0 0 0 0\n11 1. 0\n0\n11 1. 0\n1 1 1 0 5\n1 1 2 0 5\n1 1 3 0 5\n");
  row.flow.IBOUND[1] = row.flow.IBOUND[2] = 0;
  row.read();
  EXPECT_NE(row.files.listing().find("***WARNING***  NUMBER OF SPECIFIED FLOWS IN NO-FLOW OR DRY CELLS:     2. THE FIRST IS FLOW"
                                     "     2 IN LAYER   1, ROW     1, COLUMN     2\n"), std::string::npos) << row.files.listing();
}

TEST(SpecifiedInTime, MistakesStopTheRun) {
  const std::string start = "1 1 1 0 0 0 0\n11 1 0\n0\n";
  const struct { std::string input, message; } cases[] = {
      {"0 1 0 0 0 0 0\n", "SIMULATION ABORTING.  NOT ENOUGH TIMES SPECIFIED FOR FHB1 PACKAGE."},
      {"1 1 0 0 0 6 0\n", "ABORTING. A MAXIMUM OF 5 AUXILIARY VARIABLES CAN BE DEFINED BY FHB."},
      {"1 1 0 0 0 1 0\nCONC 1.01\n", "Aborting. Weights for Auxiliary variables cannot"},
      {"2 1 0 0 0 0 0\n11 1 0\n1 2\n", "STARTING TIME FOR SPECIFIED FLOWS AND HEADS MUST BE ZERO. ABORTING."},
      {"3 1 0 0 0 0 0\n11 1 0\n0 2 1\n", "TIMES FOR SPECIFIED FLOWS MUST INCREASE.  ABORTING."},
      {start + "11 1 0\n2 1 1 0 5\n", "Layer number in list is outside of the grid"},
      {start + "11 1 0\n1 1 1 0 5\n11 1 0\n1 1 4 0 5\n", "Column number in list is outside of the grid"},
  };
  for (const auto& c : cases) {
    Row row(c.input);
    EXPECT_THROW(row.read(), Stop) << c.input;
    EXPECT_TRUE(row.lists(c.message)) << c.input << row.files.listing();
  }
  Row none("3 0 0 0 0 0 0\n");
  EXPECT_EQ(none.read(), nullptr);
  EXPECT_TRUE(none.lists(" SPECIFIED FLOW AND HEAD BOUNDARY OPTION CANCELLED.\n"));
}

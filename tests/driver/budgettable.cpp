#include "driver/output.h"
#include "files.h"

namespace {

Time firstStep() {
  Time time;
  time.KPER = 2, time.KSTP = 3;
  return time;
}

TEST(BudgetTable, Layout) {
  Files files;
  Budget budget;
  budget.add("         STORAGE", {0, 100}, 2);
  budget.add("   CONSTANT HEAD", {123456, 0.05}, 2);
  SGWF1BAS6BUDGETOT(budget, firstStep(), 10, files.units);
  EXPECT_EQ(files.listing(),
            "1\n"
            "  VOLUMETRIC BUDGET FOR ENTIRE MODEL AT END OF TIME STEP  3 IN STRESS PERIOD   2\n"
            "  ------------------------------------------------------------------------------\n"
            "\n"
            "     CUMULATIVE VOLUMES      L**3       RATES FOR THIS TIME STEP      L**3/T\n"
            "     ------------------                 ------------------------\n"
            "\n"
            "           IN:                                      IN:\n"
            "           ---                                      ---\n"
            "             STORAGE =           0.0000               STORAGE =           0.0000\n"
            "       CONSTANT HEAD =      246912.0000         CONSTANT HEAD =      123456.0000\n"
            "\n"
            "            TOTAL IN =      246912.0000              TOTAL IN =      123456.0000\n"
            "\n"
            "          OUT:                                     OUT:\n"
            "          ----                                     ----\n"
            "             STORAGE =         200.0000               STORAGE =         100.0000\n"
            "       CONSTANT HEAD =           0.1000         CONSTANT HEAD =       5.0000E-02\n"
            "\n"
            "           TOTAL OUT =         200.1000             TOTAL OUT =         100.0500\n"
            "\n"
            "            IN - OUT =      246711.9000              IN - OUT =      123355.9500\n"
            "\n"
            " PERCENT DISCREPANCY =         199.68     PERCENT DISCREPANCY =         199.68\n"
            "\n\n\n");
}

// Differences keep one column for their sign, so their plain form ends one decade earlier than that of the terms.
TEST(BudgetTable, NumbersBeyondThePlainRangeHaveAnExponent) {
  struct Case {
    double in, out;
    const char *totalIn, *difference;
  };
  const Case cases[] = {
      {1E12, 1E12, "       1.0000E+12", "           0.0000"},
      {1, 1.05, "           1.0000", "      -5.0000E-02"},
      {5E10, 0, " 50000000000.0000", " 50000000000.0000"},
      {2E11, 0, "200000000000.0000", "       2.0000E+11"},
      {0, 3, "           0.0000", "          -3.0000"},
      {0, 0, "           0.0000", "           0.0000"},
  };
  for (const Case& c : cases) {
    Files files;
    Budget budget;
    budget.add("           WELLS", {c.in, c.out}, 1);
    SGWF1BAS6BUDGETOT(budget, firstStep(), 10, files.units);
    EXPECT_NE(files.listing().find(std::string("TOTAL IN =") + c.totalIn), std::string::npos) << files.listing();
    EXPECT_NE(files.listing().find(std::string("IN - OUT =") + c.difference), std::string::npos) << files.listing();
  }
}

// The step that is told has lost most water; a step in which hardly anything flows counts for nothing.
TEST(BudgetTable, StepsThatDoNotAddUp) {
  const struct {
    const char* name;
    std::vector<Rates> steps;
    const char* told;
  } cases[] = {
      {"all is well", {{100, 99.5}, {100, 100}}, ""},
      {"next to nothing", {{100, 100}, {0.004, 0.008}}, ""},
      {"at rest", {{7e-13, 1.4e-10}}, ""},
      {"the second",
       {{100, 98.5}, {100, 110}, {10, 5}},
       "TIME STEP   2 OF STRESS PERIOD    2, WHERE IN - OUT IS   -9.52 PERCENT"}};
  Grid grid;
  grid.DELR = Numbered<Real>(1, 100), grid.DELC = Numbered<Real>(1, 100);
  for (const auto& c : cases) {
    Files files;
    Budget budget;
    Time time = firstStep();
    time.KSTP = 1;
    for (const Rates& rates : c.steps) {
      budget.startStep({});
      budget.add("           WELLS", rates, 1);
      compareBudget(budget, time);
      ++time.KSTP;
    }
    warnOfBudget(budget, grid, 10, files.units);
    if (*c.told) EXPECT_TRUE(files.lists(c.told)) << files.listing();
    else EXPECT_EQ(files.listing(), "") << c.name;
  }
}

TEST(BudgetTable, NothingWithoutTerms) {
  Files files;
  SGWF1BAS6BUDGETOT(Budget(), firstStep(), 10, files.units);
  EXPECT_EQ(files.listing(), "");
}

TEST(TimeSummary, InModelUnits) {
  Files files;
  Time time = firstStep();
  time.DELT = 0.5, time.PERTIME = 1.5, time.TOTIM = 12;
  SGWF1BAS6TIMEOT(time, 10, files.units);
  EXPECT_EQ(files.listing(),
            "\n\n\n"
            "          TIME SUMMARY AT END OF TIME STEP   3 IN STRESS PERIOD    2\n"
            "                          TIME STEP LENGTH =   0.500000\n"
            "                        STRESS PERIOD TIME =    1.50000\n"
            "                     TOTAL SIMULATION TIME =    12.0000\n");
}

TEST(TimeSummary, InUnitsOfTime) {
  Files files;
  Time time = firstStep();
  time.ITIMEUNIT = 5;
  time.DELT = 0.1, time.PERTIME = 0.1, time.TOTIM = 1;
  SGWF1BAS6TIMEOT(time, 10, files.units);
  EXPECT_EQ(files.listing(),
            "\n\n\n"
            "          TIME SUMMARY AT END OF TIME STEP   3 IN STRESS PERIOD    2\n"
            "                    SECONDS     MINUTES      HOURS       DAYS        YEARS\n"
            "                    -----------------------------------------------------------\n"
            "   TIME STEP LENGTH 3.15576E+06  52596.      876.60      36.525     0.10000\n"
            " STRESS PERIOD TIME 3.15576E+06  52596.      876.60      36.525     0.10000\n"
            "         TOTAL TIME 3.15576E+07 5.25960E+05  8766.0      365.25      1.0000\n");
}

}  // namespace

#include "flow/flowbudget.h"

#include "aquifer.h"
#include "savedfiles.h"

// Three columns with heads of 10, 8 and 5, the first two of them constant; every conductance is 50.
TEST(FlowBudget, ConstantHeads) {
  struct Case {
    bool CHTOCHFLAG;
    double first, second, between;  // what the two cells give, and the flow from one to the other
  };
  for (const Case& c : {Case{false, 0, 150, 0}, {true, 100, 50, 100}}) {
    Aquifer a(3, 1, {10, 0});
    a.flow.IBOUND[0] = a.flow.IBOUND[1] = -1;
    a.flow.HNEW[0] = 10, a.flow.HNEW[1] = 8, a.flow.HNEW[2] = 5;
    a.flow.CHTOCHFLAG = c.CHTOCHFLAG;
    a.readLpf("51 0. 0\n0\n0\n1.\n0\n0\nCONSTANT 5.\nCONSTANT 5.\n");
    a.units.open(51, a.files.path("flows"), Form::Binary, Status::Replace, Action::ReadWrite);

    Budget budget;
    budget.startStep({2, false});
    storageBudget(*a.lpf, a.time, a.flow, budget, a.units);
    constantHeadBudget(*a.lpf, a.time, a.flow, budget, a.units);
    saveFaceFlows(*a.lpf, a.time, a.flow, budget, a.units);
    ASSERT_EQ(budget.BUDCOUNT, 2u);
    EXPECT_EQ(budget.BUDVAL[0].BUDNAM, "         STORAGE");
    EXPECT_EQ(budget.BUDVAL[1].BUDNAM, "   CONSTANT HEAD");
    EXPECT_EQ(budget.BUDVAL[1].rateIn, 150);  // what passes between constant heads is no matter of the model
    EXPECT_EQ(budget.BUDVAL[1].rateOut, 0);

    a.units.close(51);
    const auto records = readFlows(a.files.path("flows"), 8);
    ASSERT_EQ(records.size(), 2u);  // no storage in a steady state, no faces to other rows or layers
    ASSERT_EQ(records[0].entries.size(), 2u);
    EXPECT_EQ(records[0].values, (std::vector<double>{c.first, c.second, 0}));
    EXPECT_EQ(records[1].text, "FLOW RIGHT FACE");
    EXPECT_EQ(records[1].values, (std::vector<double>{c.between, 150, 0}));
  }
}

// A negative unit prints the list instead.
TEST(FlowBudget, PrintedConstantHeads) {
  Aquifer a(2, 1, {10, 0});
  a.flow.IBOUND[0] = -1;
  a.flow.HNEW[0] = 10, a.flow.HNEW[1] = 12;
  a.readLpf("-1 0. 0\n0\n0\n1.\n0\n0\nCONSTANT 5.\nCONSTANT 5.\n");
  Budget budget;
  constantHeadBudget(*a.lpf, a.time, a.flow, budget, a.units);
  const std::string before = a.files.listing();
  budget.saving.ICBCFL = 1;
  constantHeadBudget(*a.lpf, a.time, a.flow, budget, a.units);
  EXPECT_EQ(a.files.listing().substr(before.size()),
            "\n    CONSTANT HEAD   PERIOD    1   STEP   1\n"
            " LAYER   1   ROW     1   COL     1   RATE    -100.000\n");
  EXPECT_EQ(budget.BUDVAL[1].rateOut, 100);
}

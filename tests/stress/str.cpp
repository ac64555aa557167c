#include "stress/str.h"

#include <cmath>

#include "flow/easing.h"
#include "streamrecords.h"
#include "stress/strip.h"

namespace {

// A row of 9 cells, and the steps in which a stream is read and routed.
struct Valley : Strip {
  std::unique_ptr<Str> str;
  int notices = 0;

  explicit Valley(const std::string& input, double head = 0) : Strip(9, 1, input) { flow.HNEW.fill(head); }
  void define() {
    str = GWF1STR6AL(11, space, units);
    GWF1STR6RPPA(*str, grid, 1, parameters, units);
  }
  void readPeriod() {
    GWF1STR6RPSS(*str, grid, parameters, units);
    GWF1STR6AD(*str);
  }
  void formulate() {
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    GWF1STR6FM(*str, flow);
    learn(*str, flow);
  }
  void account(const BudgetSaving& saving = {}) {
    budget.startStep(saving);
    GWF1STR6BD(*str, grid, time, flow, budget, notices, units);
  }

  std::vector<Real> of(Real StreamReach::* field) const {
    std::vector<Real> values;
    for (const StreamReach& r : str->active) values.push_back(r.*field);
    return values;
  }
};

// A reach of row 1, by default with a conductance of 1, a stage of 5 and a bed from 3 to 4.
std::string reach(int column, int segment, int number, const std::string& flow,
                  const Bed& bed = {"5.", "1.", "3.", "4."}) {
  return streamReach(1, column, segment, number, flow, bed);
}

// The first record: MXACTS NSTRSEG NSTRTRIB ISTRDIV ISTRSTAGE, the constant, and the units.
const auto first = fixedRecord;

// Without leakage, in a wide channel whose stage is calculated.
const Bed tight{"5.", "0.", "3.", "4."};
const std::string calculated = first({"2", "1", "0", "0", "1", "1."}), channel = first({"10.", "0.001", "0.03"});

using Values = std::vector<Real>;

}  // namespace

// Conductance 1, stage 5, bed from 3 to 4. What a reach adds to the equation of its cell, HCOEF · h − RIGHTSIDE, is its
// leakage.
TEST(Streams, LoseWhatTheyCarryAtMost) {
  const struct { double head; std::string flow; int IBOUND; Values outflow, leakage; double HCOEF; } cases[] = {
      {2, "10.", 1, {8, 6, 4}, {2, 2, 2}, 0},            // heads below the bed
      {2, "3.", 1, {1, 0, 0}, {2, 1, 0}, 0},             // it runs dry in the second reach
      {4.5, "10.", 1, {9.5, 9, 8.5}, {0.5, 0.5, 0.5}, -1},
      {7, "10.", 1, {12, 14, 16}, {-2, -2, -2}, -1},     // it gains
      {7, "0.", 1, {3, 5, 7}, {-3, -2, -2}, -1},         // a dry reach takes water above the top of its bed
      {4, "0.", 1, {0, 0, 0}, {0, 0, 0}, 0},
      {2, "10.", 0, {10, 10, 10}, {0, 0, 0}, 0},
      {2, "10.", -1, {10, 10, 10}, {0, 0, 0}, 0},
  };
  for (const auto& c : cases) {
    Valley v(first({"3", "1", "0", "0", "0"}) + first({"3"}) + reach(1, 1, 1, c.flow) + reach(2, 1, 2, "0.") +
                 reach(3, 1, 3, "0."), c.head);
    v.flow.IBOUND.fill(c.IBOUND);
    v.define();
    v.readPeriod();
    v.formulate();
    const std::string what = c.flow + " over heads of " + std::to_string(c.head);
    EXPECT_EQ(v.of(&StreamReach::outflow), c.outflow) << what;
    for (int n = 0; n < 3; ++n) {
      EXPECT_EQ(v.flow.HCOEF[n], c.HCOEF) << what;
      EXPECT_EQ(v.flow.HCOEF[n] * c.head - v.flow.RIGHTSIDE[n], c.leakage[static_cast<std::size_t>(n)]) << what;
    }
    v.account();
    EXPECT_EQ(v.of(&StreamReach::leakage), c.leakage) << what;
    const double sum = c.leakage[0] + c.leakage[1] + c.leakage[2];
    EXPECT_EQ(v.budget.BUDVAL[0].rateIn, std::max(sum, 0.)) << what;
    EXPECT_EQ(v.budget.BUDVAL[0].rateOut, std::max(-sum, 0.)) << what;
  }
}

// A reach that loses just what it carries would lose less to a higher head.
TEST(Streams, LoseAllOfIt) {
  Valley v(first({"1", "1"}) + first({"1"}) + reach(1, 1, 1, "1."), 4);
  v.define();
  v.readPeriod();
  v.formulate();
  EXPECT_EQ(v.flow.HCOEF[0], -1);
  EXPECT_EQ(v.flow.RIGHTSIDE[0], -5);
}

// A stress period may have no streams: the first one, or one behind others.
TEST(Streams, PeriodsWithoutReaches) {
  Valley v(first({"1", "1"}) + first({"0"}) + first({"1"}) + reach(1, 1, 1, "1.") + first({"0"}));
  v.define();
  for (const int reaches : {0, 1, 0}) {
    v.readPeriod();
    v.formulate();
    v.account();
    EXPECT_EQ(v.budget.BUDVAL[0].rateIn, reaches);
  }
}

// Segments without leakage, one reach each but the first, which has two. The last one takes what segment 1 brings to
// its end, the others are diverted there.
TEST(Streams, DiversionsLoseNoWater) {
  const struct { std::vector<std::string> flows; Values inflow; double left; } cases[] = {
      {{"10.", "4.", "-1."}, {10, 10, 4, 6}, 6},
      {{"10.", "4.", "8.", "-1."}, {10, 10, 4, 0, 6}, 6},           // the second one finds too little
      {{"10.", "8.", "4.", "2.", "-1."}, {10, 10, 8, 0, 2, 0}, 0},  // and one after it still gets its share
      {{"10.", "-4.", "-1."}, {10, 10, 0, 10}, 10},
      {{"3.", "4.", "-1."}, {3, 3, 0, 3}, 3},
      {{"10.", "10.", "-1."}, {10, 10, 10, 0}, 0},
  };
  for (const auto& c : cases) {
    const int N = static_cast<int>(c.flows.size());
    std::string input = first({"9", std::to_string(N), "1", "1"}) + first({std::to_string(N + 1)}) +
                        reach(1, 1, 1, c.flows[0], tight) + reach(2, 1, 2, "99.", tight);
    for (int s = 2; s <= N; ++s) input += reach(s + 1, s, 1, c.flows[static_cast<std::size_t>(s) - 1], tight);
    for (int s = 1; s <= N; ++s) input += fixedColumns(5, {s == N ? "1" : "0"}) + "\n";
    for (int s = 1; s <= N; ++s) input += first({s == 1 || s == N ? "0" : "1"});
    Valley v(input);
    v.define();
    v.readPeriod();
    v.formulate();
    EXPECT_EQ(v.of(&StreamReach::inflow), c.inflow) << input;
    v.account();
    EXPECT_EQ(v.of(&StreamReach::inflow), c.inflow) << input;
    EXPECT_EQ(v.str->active[1].outflow, c.left) << input;
  }
}

// 0.1 and 0.2 are all of 0.3, though 0.3 - 0.1 is a hair less than 0.2: so it is with a quarter of such splits. And
// where the last water is lost or taken, the stream is dry, though the numbers leave a hair of it.
TEST(Streams, RoundingIsNoWater) {
  Valley split(first({"4", "4", "1", "1"}) + first({"4"}) + reach(1, 1, 1, "0.3", tight) +
               reach(2, 2, 1, "0.1", tight) + reach(3, 3, 1, "0.2", tight) + reach(4, 4, 1, "-1.", tight) +
               "    0\n    0\n    0\n    1\n" + first({"0"}) + first({"1"}) + first({"1"}) + first({"0"}));
  split.define();
  split.readPeriod();
  for (int a = 1; a <= 40; ++a)
    for (int b = 1; b <= 40; ++b) {
      std::vector<StreamReach>& reaches = split.str->active;
      reaches[0].flow = (a + b) / 10., reaches[1].flow = a / 10., reaches[2].flow = b / 10.;
      split.formulate();
      EXPECT_EQ(reaches[1].inflow, a / 10.);
      EXPECT_NEAR(reaches[2].inflow, b / 10., 1e-14);
      EXPECT_EQ(reaches[3].inflow, 0) << a << " " << b;
    }
  // Eight reaches lose 0.1 each; the ninth, in a cell with a head of 4.5, takes water in above its top of 4.
  std::string input = first({"9", "1"}) + first({"9"});
  for (int n = 1; n <= 9; ++n) input += reach(n, 1, n, "0.8", {"5.", "0.05", "3.", "4."});
  Valley v(input);
  v.flow.HNEW[8] = 4.5;
  v.define();
  v.readPeriod();
  v.formulate();
  EXPECT_EQ(v.of(&StreamReach::leakage).back(), -0.025);
}

// Heads of 2 and 4 in turn leave 3 and 5 to the diversion into segment 2, which wants 4. In the end it stays without
// water until the next time step; the one into segment 3, which only swings with it, gets its 2.5 then.
TEST(Streams, DiversionsDontSwingForEver) {
  Valley v(first({"4", "4", "1", "1"}) + first({"4"}) + reach(1, 1, 1, "7.", {"6.", "1.", "0.", "1."}) +
           reach(2, 2, 1, "4.", tight) + reach(3, 3, 1, "2.5", tight) + reach(4, 4, 1, "-1.", tight) +
           "    0\n    0\n    0\n    1\n" + first({"0"}) + first({"1"}) + first({"4"}) + first({"0"}));
  v.define();
  v.readPeriod();
  const auto iterate = [&](int count) {
    std::string served;
    GWF1STR6AD(*v.str);
    for (int n = 1; n <= count; ++n) {
      v.flow.HNEW[0] = n % 2 == 1 ? 2 : 4;
      v.formulate();
      for (int k : {1, 2})
        if (v.str->active[k].inflow > 0) served += std::to_string(k + 1);
      served += ' ';
    }
    return served;
  };
  EXPECT_EQ(iterate(12), "3 2 3 2 3 2 3 3 3 3 3 3 ");
  v.account();
  EXPECT_EQ(v.of(&StreamReach::inflow), (Values{7, 0, 2.5, 5}));
  EXPECT_EQ(v.notices, 1);
  EXPECT_TRUE(v.lists(" ***NOTICE***  THE DIVERSION INTO STREAM SEGMENT     2 FINDS ENOUGH WATER AND TOO LITTLE"));
  EXPECT_EQ(iterate(2), "3 2 ");
  v.flow.HNEW[0] = 2.999;  // the heads have moved a little since the last iteration
  v.account();
  EXPECT_NEAR(v.str->active[1].inflow, 3.999, 1e-12);
  EXPECT_EQ(v.notices, 1);
}

// Heads of 4.5 and 2 in turn leave 0.5 and nothing to the second reach. In the end its stage falls with its flow: it no longer leaps from the
// top of the bed at 4 up to 5 as soon as it is wet. A search for the heads would find none otherwise.
TEST(Streams, DryWithoutALeapWhileHeadsAreSearched) {
  Valley v(first({"2", "1"}) + first({"2"}) + reach(1, 1, 1, "1.") + reach(2, 1, 2, "1."), 4.8);
  v.define();
  v.readPeriod();
  Easing easing;
  v.flow.easing = &easing;
  Values leakage;
  for (int n = 0; n < 9; ++n) {
    v.flow.HNEW[0] = n % 2 == 0 ? 4.5 : 2;
    v.formulate();
    if (n % 8 == 0) leakage.push_back(v.str->active[1].leakage);
  }
  EXPECT_NEAR(leakage[0], 0.2, 1e-6);
  EXPECT_NEAR(leakage[1], -0.3, 1e-6);
}

// Segments can stand in any order, share a tributary, or be diverted from one that isn't there in this period.
TEST(Streams, Networks) {
  const struct { std::vector<std::string> flows; std::string tributaries; std::vector<std::string> sources;
                 Values inflow; bool shared; } cases[] = {
      {{"-1.", "10.", "4."}, "    2    3\n    0    0\n    0    0\n", {"0", "0", "2"}, {10, 10, 4}, false},
      {{"4.", "-1.", "10."}, "    0    0\n    3    0\n    0    0\n", {"3", "0", "0"}, {4, 6, 10}, false},
      {{"10.", "-1.", "-1."}, "    0    0\n    1    0\n    1    0\n", {"0", "0", "0"}, {10, 10, 10}, true},
      {{"10.", "-1.", "4."}, "    0    0\n    4    1\n    0    0\n", {"0", "0", "4"}, {10, 10, 4}, false},
  };
  for (const auto& c : cases) {
    std::string input = first({"3", "4", "2", "1"}) + first({"3"});
    for (int s = 1; s <= 3; ++s) input += reach(s, s, 1, c.flows[static_cast<std::size_t>(s) - 1], tight);
    input += c.tributaries + "    0    0\n";
    for (const std::string& source : c.sources) input += first({source});
    Valley v(input + first({"0"}));
    v.define();
    v.readPeriod();
    v.formulate();
    EXPECT_EQ(v.of(&StreamReach::inflow), c.inflow) << input;
    EXPECT_EQ(v.lists("STREAM SEGMENT     1 IS A TRIBUTARY MORE THAN ONCE"), c.shared) << input;
  }
}

// Manning's equation: a flow of 5 in a channel 10 wide with a slope of 0.001 and a roughness of 0.03 is 0.6392265 deep.
TEST(Streams, StageFromFlow) {
  Valley v(calculated + first({"2"}) + reach(1, 1, 1, "5.", tight) + reach(2, 1, 2, "0.", {"0.", "0.", "2.", "3."}) +
           channel + channel + first({"-1"}) + first({"1"}) + reach(1, 1, 1, "0.") + channel);
  v.define();
  v.readPeriod();
  v.formulate();
  EXPECT_NEAR(v.str->active[0].stage, 4.6392265, 1e-7);
  EXPECT_NEAR(v.str->active[1].stage, 3.6392265, 1e-7);
  v.readPeriod();  // the same stream: flows and stages stay
  EXPECT_EQ(v.str->active[1].outflow, 5);
  v.readPeriod();  // a dry one
  v.formulate();
  EXPECT_EQ(v.str->active[0].stage, 4);
}

// The stage above a diversion takes into account what that got in the last iteration. Until the next one the equation stays.
TEST(Streams, GiveTheSameEquationAgain) {
  Valley v(first({"2", "2", "1", "1", "1", "1."}) + first({"2"}) + reach(1, 1, 1, "5.") + reach(2, 2, 1, "2.", tight) + channel +
           channel + "    0\n    0\n" + first({"0"}) + first({"1"}), 3.5);
  v.define();
  v.readPeriod();
  const auto equation = [&] {
    v.flow.HCOEF.fill(0), v.flow.RIGHTSIDE.fill(0);
    GWF1STR6FM(*v.str, v.flow);
    return std::pair(v.flow.HCOEF[0], v.flow.RIGHTSIDE[0]);
  };
  const auto now = equation();
  EXPECT_EQ(equation(), now);
  learn(*v.str, v.flow);
  EXPECT_NE(equation(), now);
}

// Two parameters, one with two instances. Their values multiply the conductances as given, in every period anew.
TEST(Streams, Parameters) {
  Valley v("# streams\nPARAMETER 2 5\n" + first({"4", "2", "1"}) +
           "UPPER STR 3. 2 INSTANCES 2\nDRY\n" + reach(1, 1, 1, "1.") + reach(2, 1, 2, "0.") +
           "WET\n" + reach(1, 1, 1, "100.") + reach(2, 1, 2, "0.") +
           "LOWER STR 0.5 1\n" + reach(3, 2, 1, "-1.") +
           first({"2"}) + "UPPER WET\nLOWER\n    0\n    1\n" +
           first({"0"}) +
           first({"1", "1"}) + "upper wet\n    0\n    0\n");
  v.define();
  EXPECT_EQ(v.space.RX, 11 * 9 + 2);
  EXPECT_EQ(v.space.IR, 5 * 9 + 2 * 1 + 2 * 2);
  v.readPeriod();
  v.formulate();
  EXPECT_EQ(v.of(&StreamReach::conductance), (Values{3, 3, 0.5}));
  EXPECT_EQ(v.of(&StreamReach::inflow), (Values{100, 94, 88}));  // stage 5 over a bottom of 3
  v.readPeriod();
  EXPECT_TRUE(v.str->active.empty());
  v.formulate();
  v.account({.ICBCFL = 1});
  EXPECT_EQ(v.budget.BUDVAL.at(0).rateIn, 0);
  v.readPeriod();
  EXPECT_EQ(v.of(&StreamReach::conductance), (Values{3, 3}));
  EXPECT_EQ(v.parameters.find("LOWER")->PARINST, 0);
}

TEST(Streams, MistakesStopTheRun) {
  // One segment with up to 2 reaches; two segments, with a reach each.
  const std::string one = first({"2", "1"}), two = first({"9", "2", "2", "1"});
  const std::string none = "    0    0\n", zero = first({"0"});
  const auto pair = [&](const std::string& flow1, const std::string& flow2) {
    return two + first({"2"}) + reach(1, 1, 1, flow1) + reach(2, 2, 1, flow2);
  };
  const struct { std::string input, message; } cases[] = {
      {one + first({"3"}), "THE NUMBER OF ACTIVE STREAM CELLS (     3) IS GREATER THAN MXACTS(     2)"},
      {"PARAMETER 1 3\n" + one + "P STR 1. 3\n" + reach(1, 1, 1, "1.") + reach(2, 1, 2, "1.") + reach(3, 1, 3, "1.") +
           first({"1"}) + "P\n",
       "THE NUMBER OF ACTIVE STREAM CELLS (     3) IS GREATER THAN MXACTS(     2)"},
      {one + first({"1"}) + reach(10, 1, 1, "1."), "Column number in list is outside of the grid"},
      {one + first({"1"}) + reach(1, 2, 1, "1."), "STREAM SEGMENT     2 IS NOT AMONG THE     1 STREAM SEGMENTS"},
      {one + first({"1"}) + reach(1, 1, 2, "1."), "STREAM SEGMENT     1 DOES NOT BEGIN WITH REACH 1"},
      {two + first({"2"}) + reach(1, 1, 1, "1.") + reach(2, 2, 2, "1."), "SEGMENT     2 DOES NOT BEGIN WITH REACH 1"},
      {two + first({"3"}) + reach(1, 1, 1, "1.") + reach(2, 2, 1, "1.") + reach(3, 1, 1, "1."),
       "STREAM SEGMENT     1 IS LISTED TWICE"},
      {two + first({"1"}) + reach(1, 1, 1, "1.") + "    3    0\n", "TRIBUTARY SEGMENT     3 IS NOT AMONG THE"},
      {two + first({"1"}) + reach(1, 1, 1, "1.") + none + none + zero + first({"-1"}),
       "UPSTREAM SEGMENT    -1 IS NOT AMONG THE"},
      {pair("-1.", "1.") + "    2    0\n" + none + zero + first({"1"}),
       "SEGMENT     1 GETS WATER THAT RUNS IN A CIRCLE"},
      {calculated + first({"1"}) + reach(1, 1, 1, "1.") + first({"0.", "0.1", "0.1"}),
       "WIDTH AND SLOPE OF A STREAM MUST BE ABOVE 0"},
      {calculated + first({"1"}) + reach(1, 1, 1, "1.") + first({"1.", "0.", "0.1"}),
       "WIDTH AND SLOPE OF A STREAM MUST BE ABOVE 0"},
      {first({"2", "1", "0", "0", "1", "0."}), "THE CONSTANT FOR STREAM STAGES MUST BE ABOVE 0"},
  };
  for (const auto& c : cases) {
    Valley v(c.input);
    EXPECT_THROW({ v.define(); v.readPeriod(); }, Stop) << c.input;
    EXPECT_TRUE(v.lists(c.message)) << c.input << v.files.listing();
  }
}

// What the listing shows of the input, and the table of reaches in the budget.
TEST(Streams, Listing) {
  Valley v(first({"2", "2", "1", "1", "1", "1.", "-1", "0"}) + first({"2"}) + reach(1, 1, 1, "5.", tight) +
           reach(2, 2, 1, "-1.", tight) + channel + channel + "    0\n    1\n" + first({"0"}) + first({"0"}));
  v.define();
  v.readPeriod();
  v.formulate();
  v.account({.ICBCFL = 2});
  const std::string listing = v.files.listing();
  for (const std::string text :
       {" MAXIMUM OF      2 ACTIVE STREAM NODES AT ONE TIME\n NUMBER OF STREAM SEGMENTS IS      2\n"
        " NUMBER OF STREAM TRIBUTARIES IS      1\n DIVERSIONS FROM STREAMS HAVE BEEN SPECIFIED\n"
        " STREAM STAGES WILL BE CALCULATED USING A CONSTANT OF     1.0000\n",
        "       1      1      1        1        1         5.000       5.000      0.000            3.000        4.000\n",
        "\n       1      1      1        1        1          10.00           0.1000E-02      0.3000E-01\n",
        "\n                        2                        1\n",
        "\n               1         1         1         1         1      5.000000       0.000000       5.000000"
        "           4.64\n"})
    EXPECT_NE(listing.find(text), std::string::npos) << text << "\n---\n" << listing;
  Valley feetAndDays(first({"1", "1", "0", "0", "1", "128390.4"}));
  feetAndDays.define();
  EXPECT_TRUE(feetAndDays.lists("A CONSTANT OF 128390.4000\n"));
}

/*
 * Tests stream routing on a row of nine cells: the input is written as text, the steps are run on
 * it, and flows, leakage, beds and messages in the listing are compared with known numbers or with
 * balances that must hold. Valley keeps grid, aquifer and streams together and wraps the steps in
 * the order they need: definition, reading of a stress period, formulation, budget. Tests that
 * want only the result call run(); others take the steps singly, to repeat the formulation, to
 * alter a segment in between or to go on to the next period. Formulation starts from what the last
 * pass left in the streams, so several tests reach one inflow from different earlier ones and
 * demand the same leakage. DeepValley adds a low water table and transient periods, for the water
 * stored between bed and water table.
 */
#include "surface/sfr.h"

#include <cmath>

#include "flow/plainflow.h"
#include "stress/strip.h"

namespace {

// A row of cells from 0 to 20, and the steps in which streams are read and routed.
struct Valley : Strip {
  // Built once Strip has set the size of the grid, but before the constructor below has filled in
  // the elevations.
  PlainFlow aquifer{grid};
  // Empty until define() has run. The other steps dereference it, so define() comes first.
  std::unique_ptr<Sfr> sfr;

  // The head is the same in all cells. At the default of 0 it is far below beds that lie near 10,
  // so their leakage doesn't depend on it.
  explicit Valley(const std::string& input, double head = 0, int layers = 1) : Strip(9, layers, input) {
    // Plane 0 is the top of the grid at 20, and plane k the bottom of layer k: 0 for the first
    // layer, -20 for the second.
    for (int k = 0; k <= layers; ++k)
      for (int n = 0; n < grid.plane(); ++n) grid.BOTELEV.push_back(20 - 20 * k);
    grid.BOTINDEX = Numbered<int>(layers);
    for (int k = 1; k <= layers; ++k) grid.BOTINDEX[k] = k;
    flow.HNEW.fill(head);
    // Both stress periods are steady; DeepValley makes them transient. A step has a length of 1,
    // so volumes and rates are the same numbers until a test changes DELT.
    time.NPER = 2, time.SSFLAG = Numbered<int>(2, 1), time.DELT = 1;
  }
  // Reads what holds for the whole run: the sizes, the reaches and any parameters. Bad input
  // throws Stop here or in readPeriod(), depending on where it stands in the text.
  void define() {
    sfr = GWF1SFR2AL(11, false, false, space, units);
    GWF1SFR2RPPA(*sfr, aquifer, false, time, 1, flow, parameters, units);
  }
  // Reads the segments of the period that time.KPER names and gets the streams ready for the step.
  // For a second period, set KPER first and don't repeat define().
  void readPeriod() {
    GWF1SFR2RPSS(*sfr, grid, time, flow, parameters, units);
    GWF1SFR2AD(*sfr);
  }
  // One pass of the solver without a solver: the heads stay as they are. HCOEF and RIGHTSIDE are
  // cleared first, so that they hold the terms of this pass alone and can be compared with the
  // leakage. What learn() keeps is where the next pass begins.
  void formulate() {
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    GWF1SFR2FM(*sfr, grid, time, flow);
    learn(*sfr, flow, units);
  }
  // Closes the step with its budget, from the flows of the last formulate(). Volumes add up from
  // call to call, so it is called once a step.
  void account(const BudgetSaving& saving = {}) {
    int NOTICECOUNT = 0;
    budget.startStep(saving);
    GWF1SFR2BD(*sfr, false, grid, time, flow, budget, NOTICECOUNT, units);
  }
  // A single pass is enough where the flow doesn't depend on later segments; water that runs in a
  // circle needs more.
  void run() { define(), readPeriod(), formulate(), account(); }
};

// A segment whose depth and width are given, on a bed that falls from 10.1 to 9.9 and lets no water through.
std::string segment(int NSEG, int SEGOUTTO, const std::string& source, const std::string& QINFLOW,
                    const std::string& K = "0") {
  // `source` can hold two numbers: the segment that the water comes from and, for a diversion, its
  // priority, as in "1 -2". With depth, width and thickness all 1 and the default K of 0, a
  // segment passes on just what it gets.
  return std::to_string(NSEG) + " 0 " + std::to_string(SEGOUTTO) + " " + source + " " + QINFLOW + " 0 0 0\n" + K +
         " 1 10.1 1 1\n" + K + " 1 9.9 1 1\n";
}

}  // namespace

// Segment 1 carries 10; segment 2 is diverted from it, segment 3 gets what is left.
TEST(StreamflowRouting, DividesWater) {
  // With 10 on offer, priority 0 takes what there is, so a request for 12 gets 10. Priority -1
  // takes all or nothing: 12 gets 0. Priority -2 reads a fraction, .25 · 10 = 2.5. Priority -3
  // takes what exceeds the request, 10 - 4 = 6. A negative request takes nothing.
  const struct { int IPRIOR; const char* request; double diverted, left; } cases[] = {
      {0, "4", 4, 6},  {0, "12", 10, 0},     {-1, "4", 4, 6}, {-1, "12", 0, 10},
      {-2, ".25", 2.5, 7.5}, {-3, "4", 6, 4}, {-3, "12", 0, 10}, {0, "-4", 0, 10},
  };
  for (const auto& c : cases) {
    Valley v("3 3 0 0 1 1e-6 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n1 1 3 3 1 2\n3 0 0\n" + segment(1, 3, "0", "10") +
             segment(2, 0, "1 " + std::to_string(c.IPRIOR), c.request) + segment(3, 0, "0", "0"));
    // The beds let nothing through, so the outflow of the only reach of a segment is what the
    // segment received.
    v.run();
    EXPECT_NEAR(v.sfr->reaches[1].outflow, c.diverted, 1e-6) << c.IPRIOR << c.request;
    EXPECT_NEAR(v.sfr->reaches[2].outflow, c.left, 1e-6) << c.IPRIOR << c.request;
  }
}

// Whatever a reach gets and loses, its balance holds, it gives no more than it has, and the equation of its cell gets
// the leakage. Beds from 9 to 10.
TEST(StreamflowRouting, BalanceOfEveryReach) {
  // One for each ICALC from 0 to 4, which is the first number. The number of the segment is put
  // before it later, and FLOWS gives way to the four rates, which don't stand at the same place in
  // all of them.
  const std::string channels[] = {
      "0 0 0 FLOWS\n1e-3 1 10.05 5 1\n1e-3 1 9.95 5 1\n",
      "1 0 0 FLOWS .03\n1e-3 1 10.05 5\n1e-3 1 9.95 5\n",
      "2 0 0 FLOWS .03 .03\n1e-3 1 10.05\n1e-3 1 9.95\n0 1 2 3 4 5 6 7\n4 2 1 0 0 1 2 4\n",
      "3 0 0 FLOWS .5 .4 3 .3\n1e-3 1 10.05\n1e-3 1 9.95\n",
      "4 0 0 3 FLOWS\n1e-3 1 10.05\n1e-3 1 9.95\n.1 1 20\n.1 .5 2\n1 3 6\n",
  };
  // inflow, runoff, evaporation, precipitation
  const std::string flows[] = {"5 0 0 0",   ".01 0 0 0",  "0 0 0 0",      "0 2 0 0",     "5 -2 0 0",      "1 -2 0 0",
                               "5 0 .1 0",  ".01 0 .1 0", "0 0 .1 0",     "0 0 0 .1",    "0 0 .05 .1",    "0 -3 .1 .05",
                               "2 -1 .1 0", "2 1 .1 .1",  "0 1 .02 .001", "0 -.1 0 .01", "1e-9 0 1e-9 0", "1e6 0 0 0"};
  for (std::string channel : channels) {
    const std::size_t at = channel.find("FLOWS");
    // The tops of the two reaches are at 10.025 and 9.975, halfway along each. The heads lie below
    // the bed, inside it, between the two tops, and above both.
    for (const std::string& flow : flows)
      for (const double head : {5., 9.5, 9.999, 10.4, 12.}) {
        // A copy, since replace() changes the string and `channel` is needed again for the next
        // head.
        std::string text = channel;
        Valley v("2 1 0 0 1 1e-8 0 0\n1 1 1 1 1 50\n1 1 2 1 2 50\n1 1 0\n1 " + text.replace(at, 5, flow), head);
        v.define();
        v.readPeriod();
        // The passes repeat at a fixed head, so the later ones begin with a depth already found;
        // the balance has to hold then, too.
        for (int n = 0; n < 3; ++n) v.formulate();
        v.account();
        for (const Sfr::Reach& r : v.sfr->reaches) {
          // Negative runoff is water taken out and negative leakage is a gain from the ground.
          // Only the positive part of the one and the gain of the other count as supply; their
          // opposites count as use below. The tolerances grow with the inflow, because one case
          // carries 1e6.
          const double scale = 1 + r.inflow,
                       supply = r.inflow + r.precipitation + std::max(r.runoff, 0.) + std::max(-r.leakage, 0.);
          const std::string what = channel.substr(0, 1) + " " + flow + " " + std::to_string(head);
          EXPECT_NEAR(r.inflow + r.runoff + r.precipitation - r.evaporation - r.leakage, r.outflow, 1e-12 * scale)
              << what;
          EXPECT_GE(r.outflow, -1e-12 * scale) << what;
          EXPECT_LE(r.evaporation + std::max(r.leakage, 0.) + std::max(-r.runoff, 0.), supply + 1e-12 * scale) << what;
          // HCOEF · h - RIGHTSIDE is what the cell receives, so it must equal the leakage at the
          // head for which it was formulated.
          EXPECT_NEAR(v.flow.HCOEF[r.cell] * head - v.flow.RIGHTSIDE[r.cell], r.leakage, 1e-10 * scale) << what;
          // The factor of Manning's equation is the root of the slope here, because the constant
          // in the input is 1.
          const double K = std::sqrt(r.slope),
                       carried = waterAt(r.stage - r.top, v.sfr->segments[1].channel, K, r.WIDTH).flow;
          const double taken = std::max(-r.runoff, 0.);  // at the lower end
          // The depth belongs to the mean of the flows at both ends. What is taken out leaves at
          // the lower end, so the flow there is outflow + taken before that. A given depth (ICALC
          // 0) and a dry bed don't follow from the flow and are left out.
          EXPECT_NEAR(channel[0] == '0' || r.stage == r.top ? 0 : carried - (r.inflow + r.outflow + taken) / 2, 0, 1e-5 * scale)
              << what;
          if (head == 12 && flow == "0 0 0 0") { EXPECT_GT(r.outflow, 0) << what; }  // ground water fills a dry bed
        }
        // None of these inputs may need mending, or the flows tested would not be those written
        // above.
        EXPECT_FALSE(v.lists("WARNING")) << v.files.listing();
      }
  }
}

// The search for the depth begins with that of the last time, however little it was.
TEST(StreamflowRouting, FillsABedThatWasNearlyDry) {
  // ICALC 1, 3 and 4, each with an inflow of 1e-12, which leaves a depth close to zero as the
  // start of the next search.
  for (const std::string channel : {"1 1 0 0 1e-12 0 0 0 .03\n1e-3 1 10.05 5\n1e-3 1 9.95 5\n",
                                    "1 3 0 0 1e-12 0 0 0 .5 .4 3 .3\n1e-3 1 10.05\n1e-3 1 9.95\n",
                                    "1 4 0 0 3 1e-12 0 0 0\n1e-3 1 10.05\n1e-3 1 9.95\n.1 1 20\n.1 .5 2\n1 3 6\n"}) {
    Valley v("1 1 0 0 1 1e-4 0 0\n1 1 1 1 1 50\n1 1 0\n" + channel);
    v.run();
    Sfr::Segment& s = v.sfr->segments[1];
    // Set in the segment itself and not read again, so the streams keep what they learned from the
    // trickle. A new Valley would begin afresh and test nothing.
    s.QINFLOW = 5;
    v.formulate();
    const Sfr::Reach& r = s.reaches.front();
    // One pass has to bring the depth from almost nothing to that of a flow near 5. The mean of
    // both ends is compared, as the depth is that of the middle of the reach.
    const double carried = waterAt(r.stage - r.top, s.channel, std::sqrt(r.slope), r.WIDTH).flow;
    EXPECT_NEAR(carried, (r.inflow + r.outflow) / 2, 0.01) << channel;
  }
}

// A ditch that loses much to the ground loses the same, whatever flowed before. In the equation of the cell its leakage follows
// the head as it really does: the depth and the width follow, too. Beds from 9 to 10.
TEST(StreamflowRouting, LeakageFollowsTheHead) {
  const std::string channels[] = {"1 0 0 FLOW 0 0 0 .03\n.5 1 10.05 5\n.5 1 9.95 5\n",
                                  "2 0 0 FLOW 0 0 0 .03 .03\n.5 1 10.05\n.5 1 9.95\n0 1 2 3 4 5 6 7\n4 2 1 0 0 1 2 4\n",
                                  "3 0 0 FLOW 0 0 0 .5 .4 3 .3\n.5 1 10.05\n.5 1 9.95\n",
                                  "4 0 0 3 FLOW 0 0 0\n.5 1 10.05\n.5 1 9.95\n.1 1 20\n.1 .5 2\n1 3 6\n"};
  for (std::string channel : channels) {
    channel.replace(channel.find("FLOW"), 4, "9");
    // Runs the ditch with `before`, then with 9 on the same streams, and returns the leakage of
    // the second pass. The slope gets the opposite sign of HCOEF: it is how much the leakage grows
    // when the head falls by 1.
    const auto leakage = [&](double before, double head, double& slope) {
      Valley v("1 1 0 0 1 1e-7 0 0\n1 1 1 1 1 50\n1 0 0\n1 " + channel, head);
      v.define(), v.readPeriod();
      // Replaces the inflow of 9 from the text in both passes.
      for (const double inflow : {before, 9.}) v.sfr->segments[1].QINFLOW = inflow, v.formulate();
      slope = -v.flow.HCOEF[0];
      return v.sfr->reaches[0].leakage;
    };
    for (const double head : {10.02, 10.3, 11., 14.}) {
      double slope, unused;
      const double L = leakage(1e-6, head, slope), rise = 1e-3;
      for (const double before : {0., 1., 1e4}) EXPECT_NEAR(leakage(before, head, unused), L, 2e-7) << channel << head;
      // A central difference over heads 1e-3 apart on either side. If HCOEF held the conductance
      // of the bed alone, it would miss the change of depth and width, and the two would differ.
      const double seen = (leakage(1, head - rise, unused) - leakage(1, head + rise, unused)) / (2 * rise);
      EXPECT_NEAR(slope, seen, 1e-3 * (1 + seen)) << channel << head;
    }
  }
}

// The leakage of a brook is the same in all units of time, and whatever flowed before. A part in a million matters to the heads.
TEST(StreamflowRouting, LeakageIsExactInAllUnits) {
  // `day` is the length of a day in the unit of time: 1 for days, 86400 for seconds. The result is
  // turned back into a rate per day, so all runs can be compared.
  const auto leakage = [](double day, double before) {
    // std::to_string writes six decimals, too few for a small rate. So the number is written in
    // millionths: .2 a day is 2.314815E-6 a second, where plain text would say 0.000002.
    const auto rate = [&](double perDay) { return std::to_string(perDay * 1e6 / day) + "E-6 "; };
    Valley v("1 1 0 0 " + rate(86400) + "1e-4 0 0\n1 1 1 1 1 500\n1 0 0\n1 2 0 0 " + rate(800) + "0 0 0 .03 .05\n" + rate(.2) +
             "1 10.05\n" + rate(.2) + "1 9.95\n0 1 2 3 4 5 6 7\n3 1 .8 0 .1 .9 1.1 3\n");
    v.define(), v.readPeriod();
    for (const double inflow : {before, 800.}) v.sfr->segments[1].QINFLOW = inflow / day, v.formulate();
    return v.sfr->reaches[0].leakage * day;
  };
  // The reference is in days and has the final inflow from the start. It must be large, or a
  // relative tolerance would prove little.
  const double L = leakage(1, 800);
  EXPECT_GT(L, 100);
  for (const double day : {1., 86400.})
    for (const double before : {1., 1e4}) EXPECT_NEAR(leakage(day, before), L, 1e-6 * L) << day << " " << before;
}

// Ground water comes into a brook whose bed is sharp at the bottom. It is the same whatever is taken out of the brook, down to the
// last drop.
TEST(StreamflowRouting, TakingWaterLeavesTheGainAsItIs) {
  // Set by the first pass of the loop, in which nothing is taken, so 0 has to stay the first of
  // the amounts.
  double gain = 0;
  for (const double taken : {0., .5, 1e3}) {
    // The amount goes in as negative runoff. The head of 11 is 1 above the middle of the bed, so
    // the brook lives on ground water alone.
    Valley v("1 1 0 0 1 1e-6 0 0\n1 1 1 1 1 500\n1 0 0\n1 2 0 0 0 " + std::to_string(-taken) +
                 " 0 0 .03 .05\n.02 1 10.05\n.02 1 9.95\n0 1 2 3 4 5 6 7\n3 2 1 0 .1 1 2 3\n", 11);
    v.run();
    const Sfr::Reach& r = v.sfr->reaches[0];
    if (taken == 0) gain = -r.leakage;
    EXPECT_GT(gain, 1);
    EXPECT_NEAR(-r.leakage, gain, 1e-5) << taken;
    // The 1e3 is more than the gain, so the brook gives up what it has and ends at zero, not
    // below.
    EXPECT_NEAR(r.outflow, std::max(gain - taken, 0.), 1e-5) << taken;
  }
}

// All that a ditch gets from the ground and from the rain evaporates. The gain still answers to the head as the bed lets it
// through: 125 a meter.
TEST(StreamflowRouting, AGainThatEvaporatesFollowsTheHead) {
  // At a head of 11 and an empty bed at 10 the gain is 125 · 1 and the rain .1 · 50 · 5 = 25.
  // Evaporation could take 1 · 250, so nothing is left at any of these heads.
  for (double head = 10.05; head < 11; head += .01) {
    Valley v("1 1 0 0 1 1e-6 0 0\n1 1 1 1 1 50\n1 0 0\n1 1 0 0 0 0 1 .1 .03\n.5 1 10.05 5\n.5 1 9.95 5\n", head);
    v.run();
    EXPECT_NEAR(v.sfr->reaches[0].outflow, 0, 1e-12) << head;
    // K · length · width / thickness = .5 · 50 · 5 / 1. Were the coefficient to drop to zero
    // because the water evaporates, the cell would not feel its own loss.
    EXPECT_NEAR(-v.flow.HCOEF[0], 125, 1e-9) << head;
  }
}

// Segments can have any numbers: water that runs from 3 to 2 to 1, and back from there into 3.
TEST(StreamflowRouting, FollowsTheWater) {
  const std::string list = "3 3 0 0 1 1e-6 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n1 1 3 3 1 2\n3 0 0\n";
  Valley down(list + segment(1, 0, "0", "1") + segment(2, 1, "0", "2") + segment(3, 2, "0", "4"));
  down.run();
  // 4 from segment 3, 2 from segment 2 and 1 of its own. The number comes out after one pass only
  // if the segments are routed from 3 down to 1.
  EXPECT_NEAR(down.sfr->reaches[0].outflow, 7, 1e-12);
  EXPECT_TRUE(down.lists("STREAM SEGMENT     3 FLOWS INTO SEGMENT     2: WATER SHOULD RUN TO HIGHER NUMBERS"));

  // Segment 3 takes half of what segment 1 carries. If that is d, segment 1 carries d + 2 + 1, so
  // d = (d + 3) / 2 = 3, and 3 is left.
  Valley circle(list + segment(1, 0, "0", "1") + segment(2, 1, "0", "2") + segment(3, 2, "1 -2", ".5"));
  circle.define(), circle.readPeriod();
  // Each time round halves what is missing from the 3, so it takes some 42 rounds to come within
  // 1e-12.
  for (int n = 0; n < 60; ++n) circle.formulate();
  circle.account();
  EXPECT_NEAR(circle.sfr->segments[1].outflow, 3, 1e-12);
  EXPECT_NEAR(circle.sfr->segments[3].diverted, 3, 1e-12);

  // Segment 2 is diverted from 3 and asks for 1, so the 4 of segment 1 can't enter it. Its outflow
  // is 1, not 5.
  Valley lost(list + segment(1, 2, "0", "4") + segment(2, 0, "3 0", "1") + segment(3, 9, "0", "2"));
  lost.run();
  EXPECT_TRUE(
      lost.lists("STREAM SEGMENT     1 FLOWS INTO SEGMENT     2, WHICH IS A DIVERSION: ITS WATER LEAVES THE STREAMS"));
  EXPECT_TRUE(
      lost.lists("STREAM SEGMENT     3 FLOWS INTO SEGMENT     9, WHICH DOES NOT EXIST: ITS WATER LEAVES THE STREAMS"));
  EXPECT_NEAR(lost.sfr->reaches[1].outflow, 1, 1e-12);
}

// A segment that begins in a lake takes what it asks for, as far as the lake has that; or what runs over the outlet.
TEST(StreamflowRouting, BeginsInALake) {
  // A source of -2 means lake 2. The segment asks for 4; its bed falls from 11 to 9 over a length
  // of 200, a slope of 0.01, and lets nothing through.
  Valley v("1 1 0 0 1 1e-6 0 0\n1 1 1 1 1 200\n1 0 0\n1 1 0 -2 4 0 0 0 .1\n0 1 11 10\n0 1 9 10\n");
  v.define(), v.readPeriod();
  Sfr::Segment& s = v.sfr->segments[1];
  // With a supply, the inflow is the smaller of the request and the supply, and the overflow of 7
  // doesn't count: 4 out of 9, 3 out of 3. With a supply of 0 the overflow is the inflow.
  const struct { double supply, overflow, inflow; } cases[] = {{9, 7, 4}, {3, 7, 3}, {0, 7, 7}, {INFINITY, 0, 4}};
  for (const auto& c : cases) {
    s.lakeSupply = c.supply, s.LAKSTAGEOUT = c.overflow;
    v.formulate();
    EXPECT_EQ(v.sfr->reaches[0].inflow, c.inflow);
  }
  // A stage of 10 is below the outlet at 11.
  EXPECT_EQ(lakeOutflow(*v.sfr, s, 10).flow, 0);
  // Manning's equation gives 10 · .1 / .1 · 1^(5/3) = 10. Its derivative with respect to the depth
  // is 5/3 of that.
  const LakeOutflow out = lakeOutflow(*v.sfr, s, 12);  // 1 above the outlet, with a slope of 0.01
  EXPECT_NEAR(out.flow, 10, 1e-6);
  EXPECT_NEAR(out.slope, 10 * 5. / 3, 1e-5);
  // The segment names lake 2, so two lakes are enough and one is not.
  EXPECT_NO_THROW(requireLakes(*v.sfr, 2, v.units));
  EXPECT_THROW(requireLakes(*v.sfr, 1, v.units), Stop);
}

// Beds are interpolated between the ends of a segment. Those of diversions can be given as depths below the land.
TEST(StreamflowRouting, LaysTheBed) {
  const std::string list = "3 2 0 0 1 1e-6 0 0\n1 1 1 1 1 10\n1 1 2 1 2 30\n1 1 3 2 1 10\n2 FLAG 0\n1 0 0 0 1 0 0 0\n"
                           "0 1 100 1 1\n0 1 96 1 1\n2 0 0 1 0 1 0 0 0\n0 1 2 1 1\n0 1 3 1 1\n";
  // The number's sign and its size say different things: 2 silences the listing, -2 gives depths
  // but leaves it on, and 0 means elevations.
  for (const std::string flag : {"0", "2", "-2"}) {
    std::string text = list;
    Valley v(text.replace(text.find("FLAG"), 4, flag));
    v.run();
    const std::vector<Sfr::Reach>& r = v.sfr->reaches;
    // Beds are taken in the middle of a reach. Segment 1 falls from 100 to 96 over 10 + 30, a
    // slope of 0.1, so the middles at 5 and 25 lie at 99.5 and 97.5.
    EXPECT_NEAR(r[0].top, 99.5, 1e-5);
    EXPECT_NEAR(r[1].top, 97.5, 1e-5);
    EXPECT_NEAR(r[1].slope, 0.1, 1e-6);
    // The mean of 2 and 3 is 2.5, as an elevation or as a depth below 20.
    EXPECT_NEAR(r[2].top, flag == "0" ? 2.5 : 17.5, 1e-6);  // the land is at 20
    EXPECT_EQ(v.lists("INPUT DATA FOR EACH STREAM SEGMENT"), flag != "2");
  }
}

// The first active cell below a reach gets its leakage; a constant-head cell, and a column without active cells, get
// none.
TEST(StreamflowRouting, FindsTheAquifer) {
  // The reach is in column 2 of the top layer, which is cell 1; cell 10 lies below it. Bed top 10
  // and depth 1 give a stage of 11, the bottom of the bed is at 9, and the leakage is .5 · 2 · 1 ·
  // (11 - 9) = 2.
  const std::string text = "1 1 0 0 1 1e-6 0 0\n1 1 2 1 1 2\n1 0 0\n" + segment(1, 0, "0", "9", ".5");
  const struct { int first, second, ground; double leakage; } cases[] = {
      {1, 1, 1, 2}, {0, 1, 10, 2}, {0, -1, 10, 0}, {-1, 1, 1, 0}, {0, 0, 1, 0}};
  for (const auto& c : cases) {
    Valley v(text, 0, 2);
    // The flags of the upper and the lower cell. The search passes over inactive cells but stops
    // at a constant head, even if an active cell lies below. If it finds nothing, `ground` stays
    // the cell of the reach.
    v.flow.IBOUND[1] = c.first, v.flow.IBOUND[10] = c.second;
    v.run();
    EXPECT_EQ(v.sfr->reaches[0].ground, c.ground);
    EXPECT_NEAR(v.sfr->reaches[0].leakage, c.leakage, 1e-6);
    // The head is below the bed, so the leakage doesn't depend on it and stands in RIGHTSIDE
    // alone, with the opposite sign.
    EXPECT_NEAR(-v.flow.RIGHTSIDE[c.ground], c.leakage, 1e-6);
    EXPECT_NEAR(v.sfr->reaches[0].outflow, 9 - c.leakage, 1e-6);
  }
}

// What stops a run, and what it says then.
TEST(StreamflowRouting, RefusesInput) {
  // Texts go only as far as the reading gets before it stops. `one` is valid up to the first
  // segment, so what follows it is the cause.
  const std::string reach = "1 1 1 1 1 10\n", one = "1 1 0 0 1 1e-6 0 0\n" + reach + "1 0 0\n",
                    bed = "1 1 9 5\n1 1 8 5\n";
  const std::string section = "1 1 9\n1 1 8\n", table = "1 4 0 0 3 0 0 0 0\n" + section;
  // Points of a cross section are counted through both lines: the -2 is the third Z after eight X,
  // hence point 11.
  const struct { std::string text, message;
  } cases[] = {
      {"-1 1 0 0 1 1 0 0 6\n", "ISFROPT MUST BE 0 TO 5"},
      {"-1 1 1 0 1 1 0 0 1\n", "ALTERNATE SFR2 OPTIONS DO NOT SUPPORT PARAMETERS"},
      {"-1 1 0 0 1 1 0 0 3 2 1 9\n", "NTRAILWAVES OF 3 OR MORE"},
      {"1 2 0 0 1 1 0 0\n" + reach, "SEGMENT     2 OF     2 HAS NO REACHES"},
      {"2 2 0 0 1 1 0 0\n" + reach + "1 1 1 3 1 10\n", "SEGMENT MUST BE GREATER THAN 0 AND LESS THAN NSS"},
      {"2 3 0 0 1 1 0 0\n" + reach + "1 1 1 3 1 10\n", "SEGMENTS MUST BE IN ORDER FROM 1 THROUGH NSS"},
      {"1 1 0 0 1 1 0 0\n1 1 1 1 2 10\n", "EACH SEGMENT MUST START WITH REACH 1, AND"},
      {"1 1 0 0 1 1 0 0\n1 2 1 1 1 10\n", "Row number in list is outside of the grid"},
      {"-1 1 0 0 1 1 0 0 1\n1 1 1 1 1 10 9 0 1 1\n",
       "SLOPE IS SPECIFIED LESS THAN OR EQUAL TO ZERO FOR SEGMENT       1 REACH"},
      {"1 1 0 0 1 1 0 0\n" + reach + "-1 0 0\n", "STREAM SEGMENTS MUST BE DEFINED FOR FIRST STRESS PERIOD"},
      {"1 1 0 0 1 1 0 0\n" + reach + "2 0 0\n", "CANNOT SPECIFY MORE THAN NSS STREAM SEGMENTS"},
      {one + "2 0 0 0 1 0 0 0\n", "SEGMENT NUMBER (NSEG) OUT OF RANGE:      2"},
      {one + "1 5 0 0 1 0 0 0\n", "READING ENTRY      1 OF ITEM 6A"},
      {one + "1 1 0 0 1 0 0 0 .03\n1 1 8 5\n1 1 9 5\n", "SLOPE MUST BE POSITIVE WHEN ICALC IS  1"},
      {one + "1 1 0 0 1 0 0 0 0\n" + bed, "ROUGHNESS COEFFICIENT WHEN ICALC = 1 IS LESS THAN OR EQUAL TO ZERO"},
      {one + "1 2 0 0 1 0 0 0 1 0\n" + section + "0 1 2 3 4 5 6 7\n2 2 2 0 0 2 2 2\n", "FOR BANK WHEN ICALC =2"},
      {one + "1 2 0 0 1 0 0 0 1 1\n" + section + ".5 1 2 3 4 5 6 7\n2 2 2 0 0 2 2 2\n", "DOES NOT BEGIN WITH ZERO"},
      {one + "1 2 0 0 1 0 0 0 1 1\n" + section + "0 1 2 3 4 5 6 7\n2 2 -2 0 0 2 2 2\n",
       "Z DISTANCE FOR POINT    11 INPUT"},
      {one + "1 3 0 0 1 0 0 0 1 0 1 1\n" + section, "SEGMENT     1 NEEDS CDPTH"},
      {one + "1 4 0 0 1 0 0 0 0\n" + section, "IS LESS THAN TWO"},
      {one + "1 4 0 0 51 0 0 0 0\n" + section, "MORE THAN MAXIMUM NUMBER OF 50 POINTS"},
      {one + table + "1 2 2\n1 2 3\n1 2 3\n", "SPECIFIED FLOW VALUE OF   2.00E+00 IN LOCATION     3"},
      {one + table + "1 2 3\n0 1 1\n1 2 3\n", "SPECIFIED DEPTH VALUE OF   1.00E+00 IN LOCATION     3"},
  };
  for (const auto& c : cases) {
    Valley v(c.text);
    // The exception alone doesn't tell which check stopped the run, so the message is tested as
    // well.
    EXPECT_THROW(v.run(), Stop) << c.text;
    EXPECT_TRUE(v.lists(c.message)) << c.message << "\n" << v.files.listing();
  }
}

// What is mended with a warning.
TEST(StreamflowRouting, MendsInput) {
  // DLEAK is 0 here, so each text that begins with this brings that warning along with its own.
  const std::string one = "1 1 0 0 1 0 0 0\n1 1 1 1 1 10\n1 0 0\n";
  // A text can stand twice, once for each of the messages it causes. The last case gets 3 from
  // segment 1 and -4 of its own, which would leave -1.
  const struct { std::string text, message;
  } cases[] = {
      {one + "1 0 0 0 1 0 0 0\n1 0 9 5 1\n1 0 8 5 1\n", "DLEAK ASSIGNED A VALUE OF 0.0001"},
      {one + "1 0 0 0 1 0 0 0\n1 0 9 5 1\n1 0 8 5 1\n", "IT HAS BEEN RESET TO 1.0"},
      {one + "1 0 0 0 1 0 0 0\n1 1 8 5 1\n1 1 8 5 1\n",
       "EQUAL TO OR LOWER THAN DOWNSTREAM ELEVATION FOR SEGMENT No.      1"},
      {one + "1 4 0 0 2 1 0 0 0\n1 1 9\n1 1 8\n1 2\n0 1\n2 1\n", "FIRST DEPTH VALUE IN TABLE"},
      {one + "1 4 0 0 2 1 0 0 0\n1 1 9\n1 1 8\n1 2\n0 1\n2 1\n",
       "FOR MOST CHANNELS, WIDTH NORMALLY INCREASES WITH FLOW"},
      {"2 2 0 0 1 1 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n2 0 0\n" + segment(1, 0, "0", "9") + segment(2, 0, "1 -2", "1.5"),
       "ASSUME NO DIVERSION OF FLOW"},
      {"2 2 0 0 1 1 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n2 0 0\n" + segment(1, 0, "0", "9") + segment(2, 0, "1 5", "1.5"),
       "CODE WILL ASSUME IPRIOR = 0"},
      {"2 2 0 0 1 1 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n2 0 0\n" + segment(1, 2, "0", "3") + segment(2, 0, "0", "-4"),
       "STREAM SEGMENT No.      2 WAS NEGATIVE; FLOWIN RE-SET = 0.0"},
  };
  for (const auto& c : cases) {
    Valley v(c.text);
    ASSERT_NO_THROW(v.run()) << c.text << v.files.listing();
    EXPECT_TRUE(v.lists(c.message)) << c.message << "\n" << v.files.listing();
  }
  // No reaches, or a parameter without room for its segments: the package is turned off by
  // returning null, and the run goes on.
  for (const char* text : {"0 1 0 0 1 1 0 0\n", "1 1 1 0 1 1 0 0\n"}) {
    Valley off(text);
    EXPECT_EQ(GWF1SFR2AL(11, false, false, off.space, off.units), nullptr);
    EXPECT_TRUE(off.lists("SFR PACKAGE BEING TURNED OFF"));
  }
}

// A parameter describes both segments; its instances are a wet and a dry season. Its value multiplies the conductivity.
TEST(StreamflowRouting, Parameters) {
  // Room for 4 segments is needed: 2 in each of 2 instances. The text ends before the first stress
  // period, so periods can be added to it.
  const std::string first = "2 2 1 4 1 1e-6 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\nBrook SFR 3 2 INSTANCES 2\nwet\n" +
                            segment(1, 2, "0", "9", "1") + segment(2, 0, "0", "0", "1") + "dry\n" +
                            segment(1, 2, "0", "5", ".5") + segment(2, 0, "0", "0", ".5");
  // The names are written in other cases than in the definition and must be found all the same.
  Valley v(first + "0 0 0 1\nBROOK Wet\n-1 0 0 1\nbrook dry\n");
  v.run();
  // The value of the parameter times the K of the instance: 3 · 1 in the wet season, 3 · .5 in the
  // dry one.
  EXPECT_NEAR(v.sfr->reaches[0].K, 3, 1e-6);
  EXPECT_NEAR(v.sfr->reaches[1].inflow, 0, 1e-6);  // 9, less than the leakage of 3 · 2 · (1 + 1)
  v.time.KPER = 2;
  v.readPeriod(), v.formulate(), v.account();
  EXPECT_NEAR(v.sfr->reaches[0].K, 1.5, 1e-6);
  EXPECT_NEAR(v.sfr->reaches[0].inflow, 5, 1e-6);

  const struct { const char *period, *message; } cases[] = {
      {"0 0 0 2\nbrook wet\nbrook dry\n", "HAS ALREADY BEEN ACTIVATED THIS STRESS PERIOD"},
      {"0 0 0 1\nriver wet\n", "Parameter for SFR Package has not been defined"},
      {"0 0 0 1\nbrook cold\n", "file specifies undefined instance"},
      {"0 0 0 1\n\n", "Blank parameter name"},
  };
  for (const auto& c : cases) {
    Valley wrong(first + c.period);
    EXPECT_THROW(wrong.run(), Stop) << c.period;
    EXPECT_TRUE(wrong.lists(c.message)) << wrong.files.listing();
  }
}

// ---- Unsaturated ground ----

namespace {

// Two reaches of 50 on beds from 9 to 10, above a water table at 4. ISFROPT decides which of these lines are read.
std::string deepStream(int ISFROPT, int ICALC, const std::string& soil = " .30 .10 3.5") {
  // Options 3 and 5 read the saturated conductivity from the input; for 2 and 4 it comes from the
  // aquifer.
  const std::string option = std::to_string(ISFROPT), K = ISFROPT == 3 || ISFROPT == 5 ? " 1." : "";
  std::string text = "-2 1 0 0 1 1e-8 -1 0 " + option + " 10 4 20\n";
  for (const char* reach : {"1 1 1 1 1 50", "1 1 2 1 2 50"})
    text += reach + (ISFROPT <= 3 ? " 10 .01 1 .001" + soil + K : "") + "\n";
  // Up to option 3 the bed and the soil stand with the reaches, from 4 on with the two ends of the
  // segment. ICALC 1 adds a width to each end, ICALC 2 a cross section after them.
  text += "1 0 0\n1 " + std::to_string(ICALC) + " 0 0 5 0 0 0" + (ICALC == 1 ? " .03" : " .03 .03") + "\n";
  for (const char* top : {"10.5", "9.5"}) {
    std::string end = ISFROPT >= 4 ? ".001 1 " + std::string(top) : "";
    if (ICALC == 1) end += " 5";
    if (ISFROPT >= 4) end += soil + K;
    // With ICALC 2 and an option up to 3 nothing is left to say about the ends, and an empty line
    // would be read as data.
    if (!end.empty()) text += end + "\n";
  }
  return text + (ICALC == 2 ? "0 1 2 3 4 5 6 7\n4 2 1 0 0 1 2 4\n" : "");
}

// The water table is at 4, below the beds. Unsaturated flow needs transient periods, a convertible
// aquifer and its specific yield; tests of refusals take one of the latter away after
// construction.
struct DeepValley : Valley {
  explicit DeepValley(const std::string& input) : Valley(input, 4) {
    time.SSFLAG = Numbered<int>(2, 0);
    aquifer.convertible = true, aquifer.SY = 0.2, aquifer.KV = 1;
  }
};

}  // namespace

// Each option is run with a single width and with a cross section that is divided into parts.
// After one step the wetting front hasn't reached the water table, so all leakage is found in
// storage and the cell gets nothing.
TEST(StreamflowRouting, DescribesUnsaturatedGround) {
  for (const int ISFROPT : {2, 3, 4, 5})
    for (const int ICALC : {1, 2}) {
      DeepValley v(deepStream(ISFROPT, ICALC));
      v.run();
      const Sfr::Reach& r = v.sfr->reaches[0];
      EXPECT_EQ(r.subcells.size(), ICALC == 1 ? 1u : 4u);
      // Saturated .30 less the specific yield of 0.2.
      EXPECT_NEAR(r.soil.THRES, 0.1, 1e-6);  // what is left when the specific yield has drained
      EXPECT_NEAR(r.soil.KS, 1, 1e-6);
      EXPECT_GT(r.leakage, 0);
      EXPECT_NEAR(r.storageChange, r.leakage, 1e-9) << ISFROPT << ICALC;
      EXPECT_EQ(v.flow.RIGHTSIDE[0], 0);
      // The profile must hold the same water as the reach says it stores. Each of its 20 slices
      // has a thickness of (bottom - 4) / 20, and only water above the residual content counts.
      const std::vector<WaterContent> contents = waterContents(r);
      ASSERT_EQ(contents.size(), 20u);
      EXPECT_NEAR(contents.back().depth, r.bottom() - 4, 1e-9);
      double stored = 0, width = 0;
      for (const Sfr::Reach::Subcell& c : r.subcells) width += c.width;
      for (const WaterContent& w : contents)
        stored += (w.theta - r.soil.THRES) * (r.bottom() - 4) / 20 * width * r.length;
      EXPECT_NEAR(stored, r.storage(), 1e-9);
    }
}

// A river that stays as it is fills the ground. Then all that it loses reaches the water table, and counts in the budget.
TEST(StreamflowRouting, SteadyRiverAboveDryGround) {
  DeepValley v(deepStream(3, 1));
  v.define(), v.readPeriod();
  // Long steps, so that the front reaches the water table within the nine of them.
  v.time.DELT = 100;
  for (int step = 0; step < 9; ++step) v.formulate(), v.account();
  const Sfr::Reach &a = v.sfr->reaches[0], &b = v.sfr->reaches[1];
  EXPECT_GT(a.leakage, 0);
  EXPECT_NEAR(a.recharge, a.leakage, 1e-9);
  // Nine steps of 100 are 900. The water on its way down is infiltration less recharge, which the
  // last line compares with the storage.
  EXPECT_NEAR(v.sfr->volumes.infiltration, 900 * (a.leakage + b.leakage), 1e-6);
  EXPECT_NEAR(v.sfr->volumes.infiltration - v.sfr->volumes.recharge, v.sfr->volumes.storage, 1e-6);
}

// Each case alters the aquifer or the soil before run(). A yield of 0 makes the residual content
// equal to the saturated .3, which leaves no room for water to move.
TEST(StreamflowRouting, RefusesUnsaturatedGround) {
  const auto confined = [](PlainFlow& a) { a.convertible = false; };
  const auto noYield = [](PlainFlow& a) { a.SY = {}; };
  const auto noK = [](PlainFlow& a) { a.KV = {}; };
  const auto wet = [](PlainFlow& a) { a.SY = 0; };
  const auto same = [](PlainFlow&) {};
  const struct { int ISFROPT; const char* soil; void (*change)(PlainFlow&); const char* message; } cases[] = {
      {2, " .3 .1 3.5", confined, "LAYTYP MUST BE GREATER THAN ZERO WHEN ISFROPT IS 2 OR 4"},
      {4, " .3 .1 3.5", noK, "NO VERTICAL CONDUCTIVITIES"},
      {3, " .3 .1 3.5", noYield, "NEEDS A SPECIFIC YIELD"},
      {5, " .3 .1 3.5", noYield, "NEEDS A SPECIFIC YIELD"},
      {3, " .3 .3 3.5", wet, "RESIDUAL WATER CONTENT IS EQUAL OR GREATER THAN SATURATED WATER CONTENT"},
      {5, " .3 .4 3.5", same, "INITIAL WATER CONTENT IS GREATER THAN SATURATED WATER CONTENT"},
      {5, " .3 .2 0", same, "BROOKS-COREY EXPONENT OF 1 OR MORE"},
  };
  for (const auto& c : cases) {
    DeepValley v(deepStream(c.ISFROPT, 1, c.soil));
    c.change(v.aquifer);
    EXPECT_THROW(v.run(), Stop) << c.message;
    EXPECT_TRUE(v.lists(c.message)) << v.files.listing();
  }
  // An initial content of .05 is below the residual .30 - .2 = .1. It is raised with a message,
  // and the run goes on.
  DeepValley dry(deepStream(3, 1, " .3 .05 3.5"));
  dry.run();
  EXPECT_TRUE(dry.lists("INITIAL WATER CONTENT RESET TO RESIDUAL OF  0.10000E+00")) << dry.files.listing();

  // The division of the unsaturated ground depends on ICALC, one part or several, so a second
  // period can't change it while water is stored there.
  DeepValley changed(deepStream(3, 1) + "1 0 0\n1 2 0 0 5 0 0 0 .03 .03\n");
  changed.run();
  changed.time.KPER = 2;
  EXPECT_THROW(changed.readPeriod(), Stop);
  EXPECT_TRUE(changed.lists("ICALC CHANGED IN STRESS PERIOD:      2 FROM      1 TO      2"));
}

#include <gtest/gtest.h>

#include <regex>

#include "models/programs.h"
#include "streamrecords.h"

// Streamflow routing in whole models.

namespace {

// What the table of reaches says of one of them.
struct Row {
  double inflow, leakage, outflow, runoff, precipitation, evaporation, stage, depth, width, conductance, last;
};
std::vector<Row> reachRows(const Model& m) {
  const std::string listing = m.read("reaches.txt");
  std::vector<Row> rows;
  std::istringstream in(listing.substr(std::min(listing.rfind("STREAM LISTING"), listing.size())));
  std::string line;
  for (int n = 0; n < 5; ++n) std::getline(in, line);
  while (std::getline(in, line) && line.size() > 50) {
    std::istringstream values(line.substr(28));
    Row r;
    values >> r.inflow >> r.leakage >> r.outflow >> r.runoff >> r.precipitation >> r.evaporation >> r.stage >>
        r.depth >> r.width >> r.conductance >> r.last;
    rows.push_back(r);
  }
  return rows;
}

// Three cells, each 100 wide.
Model threeCells(const std::string& name) {
  Model m(name);
  m.package("DIS", "1 1 3 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT -10\n1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 9\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", "200 50 1\n1e-12 1e-12 1 0 0 1 1\n")
      .saveAll();
  return m;
}

// One reach in the middle of them. It has the conductance 0.1 to a bed from 8 to 10, and Manning's equation gives it a
// depth of flow^0.6. GHB ties the middle cell to a head.
Model pond(const std::string& ghb, const std::string& sfr) {
  Model m = threeCells("stream-reach");
  m.package("GHB", "1 51\n1\n1 1 2 " + ghb + " 1\n")
      .package("SFR", "1 1 0 0 1.0 1.0E-6 51 60\n1 1 2 1 1 100.0\n1 0 0\n" + sfr)
      .entry("DATA 60 reaches.txt REPLACE");
  return m;
}
const std::string ends = "2.0E-4 2.0 10.005\n2.0E-4 2.0 9.995\n";

}  // namespace

// The reach solved by hand, in the four ways that describe the same channel.
TEST(StreamflowRouting, ReachByHand) {
  const struct { const char *ghb, *inflow; double leakage, outflow, head; } cases[] = {
      {"8.8", "1.1", 0.2, 0.9, 9},
      {"0", "1.15", 0.3, 0.85, 0.3},
      {"0", "0.05", 0.05, 0, 0.05},
      {"0", "0.15", 0.15, 0, 0.15},  // the depth equation without this limit has a root
  };
  for (const auto& c : cases)
    for (int ICALC : {1, 3, 4}) {
      std::string text = "1 " + std::to_string(ICALC) + " 0 0 ";
      if (ICALC == 4) text += "3 ";
      text += std::string(c.inflow) + " 0 0 0";
      if (ICALC == 1) text += " 0.1\n2.0E-4 2.0 10.005 10.0\n2.0E-4 2.0 9.995 10.0\n";
      if (ICALC == 3) text += " 1.0 0.6 10.0 0.0\n" + ends;
      if (ICALC == 4) text += "\n" + ends + ".1 1 10\n.2511886 1 3.981072\n10 10 10\n";
      Model m = pond(c.ghb, text);
      ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
      EXPECT_NEAR(m.total("STREAM LEAKAGE"), c.leakage, 2e-6) << c.inflow << " " << ICALC;
      EXPECT_NEAR(m.heads().at(1), c.head, 2e-6) << c.inflow << " " << ICALC;
      const Row r = reachRows(m).at(0);
      EXPECT_NEAR(r.outflow, c.outflow, 1e-5);
      EXPECT_NEAR(r.depth, c.outflow > 0 ? 1 : 0, 1e-3);
      EXPECT_LT(m.worstBalance(), 1e-9);
    }
}

// Ground water comes into a dry brook over the whole width of its table: 0.1 from a head that is 1 higher than the stage. That
// lies 0.1256 above the bed, half the depth of the first point.
TEST(StreamflowRouting, BrookWithATableDrainsTheGround) {
  Model m = pond("11.225594", "1 4 0 0 3 0 0 0 0\n" + ends + ".1 1 10\n.2511886 1 3.981072\n10 10 10\n");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(m.heads().at(1), 11.125594, 1e-5);
  EXPECT_NEAR(reachRows(m).at(0).outflow, 0.1, 1e-5);
}

// A spring feeds a brook that gets wider as it carries more. Below a head of 0.00075 above its bed all of the water evaporates,
// whatever the width; slightly above it the brook takes as much as comes: there the heads come to rest.
TEST(StreamflowRouting, BrookThatBarelyRuns) {
  for (const Program& program : programs) {
    Model m("barely-a-brook");
    m.package("DIS", "1 1 1 1 0 0\n0\nCONSTANT 500\nCONSTANT 500\nCONSTANT 2\nCONSTANT -10\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 1\n")
        .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", "100 50 1\n1e-5 1e-3 1 0 0 1 1\n")
        .package("GHB", "1 51\n1\n1 1 1 .3 1\n")
        .package("SFR", "1 1 0 0 86400. 1e-7 51 60\n1 1 1 1 1 500.\n1 0 0\n1 3 0 0 0. 0. .003 0. .00036 .6 1.1 .2\n"
                        "2. .5 .01\n2. .5 -.01\n")
        .entry("DATA 60 reaches.txt REPLACE")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
    EXPECT_NEAR(m.heads().at(0), .00075, 5e-5) << program.name;
  }
}

// Rain on a dry bed, 1 a day, feeds a spring that runs into this bed: wet it is a tenth as wide. Then the spring would run dry, and begin anew.
// Instead the water of the spring takes the place of rain: 20 (h − 9.99) = 1 − 20 (h − 10).
TEST(StreamflowRouting, SpringThatLivesOnRainInADryBed) {
  for (const Program& program : programs) {
    Model m("spring-and-dry-bed");
    m.package("DIS", "1 1 1 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 9\n")
        .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", "100 50 1\n" + program.closure)
        .package("GHB", "1 51\n1\n1 1 1 9.99 20\n")
        .package("SFR", "2 2 0 0 1 1e-6 51 0\n1 1 1 1 1 100\n1 1 1 2 1 100\n2 0 0\n1 3 2 0 0 0 0 0 1e-6 .5 1 0\n.2 1 10.01\n.2 1 9.99\n"
                        "2 3 0 0 0 0 0 .001 1e-6 .5 1 0\n.2 1 12.01\n.2 1 11.99\n")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
    EXPECT_NEAR(m.heads().at(0), 10.02, 1e-5) << program.name;
    EXPECT_LT(m.worstBalance(), program.balance) << program.name;
  }
}

// A bed leaks 1 into a water table in the second layer. What it would leak with water in the dry cell above isn't in the budget.
TEST(StreamflowRouting, BedOverADryCell) {
  Model m("bed-over-a-dry-cell");
  m.package("DIS", "2 1 1 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT -10\n1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 6\nCONSTANT 6\n")
      .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "100 50 1\n1e-8 1e-8 1 0 0 1 1\n")
      .package("GHB", "1 51\n1\n2 1 1 5 1\n")
      .package("SFR", "1 1 0 0 1 1e-6 51 0\n1 1 1 1 1 100\n1 0 0\n1 0 0 0 10 0 0 0\n.005 .5 7 1 .5\n.005 .5 7 1 .5\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(m.heads().at(1), 6, 1e-6);
  EXPECT_NEAR(m.total("STREAM LEAKAGE"), 1, 1e-6);
}

// Streams take part in a run with sensitivities, but give none themselves, and only simple channels can be there.
TEST(StreamflowRouting, SensitivitiesWithStreams) {
  const std::string wide = "1 1 0 0 1.1 0 0 0 0.1\n2.0E-4 2.0 10.005 10.0\n2.0E-4 2.0 9.995 10.0\n",
                    powers = "1 3 0 0 1.1 0 0 0 1.0 0.6 10.0 0.0\n" + ends;
  const struct { std::string segment; int ISENS; std::string refusal; } cases[] = {
      {wide, 0, ""},
      {wide, 1, "does not support calculation of\n sensitivities for parameters defined in the SFR Package"},
      {powers, 0, "Sensitivity Process when ICALC for any segment has a value other than 0 or 1"}};
  for (const auto& c : cases) {
    Model m = threeCells("stream-sensitivities");
    m.package("GHB", "PARAMETER 1 1\n1 51\nSPRING GHB 1. 1\n1 1 2 8.8 1\n0 1\nSPRING\n")
        .package("SFR", "1 1 1 1 1.0 1.0E-6 51 0\n1 1 2 1 1 100.0\nBED SFR 1. 1\n" + c.segment + "0 1 0 1\nBED\n")
        .package("SEN", "2 0 0 2\n1 0 61 0\nSPRING 1 0 1. 0 1 1E-20\nBED " + std::to_string(c.ISENS) +
                            " 0 1. 0 1 1E-20\n")
        .entry("DATA 61 sensitivities.txt REPLACE");
    EXPECT_EQ(m.run(), c.refusal.empty() ? 0 : 1) << m.screen << m.listing();
    EXPECT_TRUE(m.lists(c.refusal)) << m.listing();
  }
}

// A stream over a valley whose head falls from 22 to 12: it is fed by the aquifer first, and then loses water, at last
// to a water table below its bed. Other packages can describe the same water.
namespace {

Model valley(const std::string& name, const Program& program) {
  Model m("valley-" + name);
  m.package("DIS", "1 1 8 2 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 40\nCONSTANT 0\n1 1 1 SS\n30 3 1.2 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 6*1 -1\n-999\nINTERNAL 1 (FREE) -1\n22 6*15 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-4\n")
      .package("PCG", "200 50 1\n" + program.closure)
      .saveAll();
  return m;
}
constexpr double top(int column) { return 19.5 - 0.5 * column; }

// By reach: length, top, slope, thickness and conductivity of the bed.
std::string reaches(const char* options) {
  std::string text = std::string("-6 1 0 0 86400. 1e-9 51 0 ") + options + "\n";
  for (int n = 2; n <= 7; ++n)
    text += "1 1 " + std::to_string(n) + " 1 " + std::to_string(n - 1) + " 100. " + std::to_string(top(n)) +
            " .005 .5 .02\n";
  return text;
}

void expectSameFlows(const Model& a, const Model& b, const char* termA, const char* termB, const Program& program) {
  const std::vector<Saved> x = a.flowRecords(), y = b.flowRecords();
  for (std::size_t n = 0; n < std::min(x.size(), y.size()); ++n) {
    EXPECT_EQ(x[n].text == termA, y[n].text == termB);
    for (std::size_t k = 0; k < x[n].values.size(); ++k)
      EXPECT_NEAR(x[n].values[k], y[n].values[k], 200 * program.balance)
          << program.name << " " << x[n].text << " " << k;
  }
  EXPECT_EQ(x.size(), y.size());
}

}  // namespace

TEST(StreamflowRouting, GivenStagesAreARiver) {
  for (const Program& program : programs) {
    Model stream = valley("given", program), river = valley("river", program);
    stream.package("SFR", reaches("1") + "1 0 0\n1 0 0 0 1e4 0 0 0\n2. 1.\n2. 1.\n-1 0 0\n");
    std::string list;
    for (int n = 2; n <= 7; ++n)  // conductance 100 · 2 · 0.02 / 0.5
      list +=
          "1 1 " + std::to_string(n) + " " + std::to_string(top(n) + 1) + " 8. " + std::to_string(top(n) - 0.5) + "\n";
    river.package("RIV", "6 51\n6\n" + list + "-1\n");
    for (Model* m : {&stream, &river}) {
      ASSERT_EQ(m->run(program.name), 0) << m->screen << m->listing();
      EXPECT_LT(m->worstBalance(), program.balance);
    }
    expectSameFlows(stream, river, "STREAM LEAKAGE", "RIVER LEAKAGE", program);
    const std::vector<double> leakage = stream.flowRecords().back().values;
    EXPECT_LT(leakage.at(1), 0);
    EXPECT_NEAR(leakage.at(6), 8 * 1.5, 1e-3);
  }
}

TEST(StreamflowRouting, CalculatedStagesAreThoseOfStr) {
  for (const Program& program : programs) {
    Model stream = valley("calculated", program), other = valley("str", program);
    stream.package("SFR",
                   reaches("1") + "1 0 0\n1 1 0 0 5000. 0 0 0 .03\n2.\n2.\n1 0 0\n1 1 0 0 20. 0 0 0 .03\n2.\n2.\n");
    std::string list, channel;
    for (int n = 2; n <= 7; ++n) {
      list += streamReach(1, n, 1, n - 1, "FLOW", {"0.", "8.", std::to_string(top(n) - 0.5), std::to_string(top(n))});
      channel += fixedRecord({"2.", "0.005", "0.03"});
    }
    const auto period = [&](const std::string& flow) {
      std::string text = list;
      for (std::size_t at; (at = text.find("FLOW")) != std::string::npos;) text.replace(at, 4, flow);
      return fixedRecord({"6", "0", "0"}) + text + channel;
    };
    other.package("STR", fixedRecord({"6", "1", "0", "0", "1", "86400.", "51", "0"}) + period("5000") + period(" 20."));
    for (Model* m : {&stream, &other}) {
      ASSERT_EQ(m->run(program.name), 0) << m->screen << m->listing();
      EXPECT_LT(m->worstBalance(), program.balance);
    }
    expectSameFlows(stream, other, "STREAM LEAKAGE", "STREAM LEAKAGE", program);
  }
}

// ---- Unsaturated ground ----

// In steady state it passes on whatever it gets, as long as it conducts better than the bed. The transient period that
// follows begins with the water that it holds then.
TEST(StreamflowRouting, UnsaturatedGroundInSteadyState) {
  for (const Program& program : programs)
    for (const int ICALC : {1, 2}) {
      const std::string rough = ICALC == 1 ? " .03" : " .03 .03";
      const std::string section = "0. 0. 0. 0. 2. 2. 2. 2.\n3. 2. 1. 0. 0. 1. 2. 3.\n";
      const std::string segment = "1 " + std::to_string(ICALC) + " 0 0 5000. 0 0 0" + rough + "\n";
      const std::string shape = ICALC == 1 ? "2.\n2.\n" : section;
      Model dry = valley("unsaturated", program), wet = valley("saturated", program);
      wet.package("SFR", reaches("1") + "1 0 0\n" + segment + shape + "-1 0 0\n");
      std::string beds = reaches("3 10 4 20");
      for (std::size_t at = 0; (at = beds.find(".5 .02\n", at)) != std::string::npos; at += 7)
        beds.insert(at + 6, " .3 .1 3.5 0.1");
      dry.package("SFR", beds + "1 0 0\n" + segment + shape + "1 0 0\n" + segment);
      for (Model* m : {&wet, &dry}) {
        ASSERT_EQ(m->run(program.name), 0) << m->screen << m->listing();
        EXPECT_LT(m->worstBalance(), program.balance);
      }
      const std::vector<Saved> a = wet.headRecords(), b = dry.headRecords();
      for (std::size_t step : {0u, 3u})
        for (std::size_t n = 0; n < 8; ++n)
          EXPECT_NEAR(a.at(step).values[n], b.at(step).values[n], step == 0 ? 200 * program.balance : 0.05)
              << ICALC << n;
    }
}

// A river that is as wide as its cells. The higher the water table rises, the more water it meets: the heads must come to
// rest all the same.
TEST(StreamflowRouting, WideRiverOverDryGround) {
  Model m("wide-river");
  m.package("DIS", "1 1 5 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n60 20 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 3*1 -1\n-999\nINTERNAL 1 (FREE) -1\n4*4 4.5\n")
      .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\nCONSTANT .25\n")
      .package("PCG", "30 50 1\n" + programs[0].closure)
      .package("SFR", "-3 1 0 0 86400. 1e-6 51 0 3 10 1 20\n1 1 2 1 1 100. 10. .01 1.0 .1 .30 .05 3.5 .1\n"
                      "1 1 3 1 2 100. 9.9 .01 1.0 .1 .30 .05 3.5 .1\n1 1 4 1 3 100. 9.8 .01 1.0 .1 .30 .05 3.5 .1\n"
                      "1 0 0\n1 1 0 0 1e6 0. 0. 0. .03\n90.\n90.\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_GT(m.heads().at(2), 8.9);  // it has reached the bed
  EXPECT_LT(m.worstBalance(), 1e-7);
}

// A stream that comes to dry ground: its water arrives as a front, and goes on arriving after the stream has gone. The
// numbers are those of the kinematic wave, to which .007 are added that the rising water table meets.
TEST(StreamflowRouting, FrontBelowAStream) {
  Model m("front-below-a-stream");
  m.package("DIS", "1 1 3 2 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n10 10 1 TR\n90 90 1 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 4\n")
      .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 0\nCONSTANT .25\n")
      .package("PCG", "200 50 1\n" + programs[0].closure)
      .package("GHB", "1 51\n1\n1 1 2 4 1e6\n-1\n")
      .package("SFR", "-1 1 0 0 86400. 1e-6 51 0 3 10 1 20\n1 1 2 1 1 100. 10. .01 1.0 .05 .30 .05 3.5 1.0\n"
                      "1 1 0\n1 1 0 0 1000050. 0. 0. 0. .0864\n10.\n10.\n1 1 0\n1 1 0 0 0. 0. 0. 0. .0864\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  std::vector<double> recharge;
  double volume = 0;
  for (const Saved& s : m.flowRecords())
    if (s.text == "STREAM LEAKAGE") recharge.push_back(s.values.at(1)), volume += s.values.at(1);
  ASSERT_EQ(recharge.size(), 100u);
  for (std::size_t step = 0; step < 6; ++step) EXPECT_EQ(recharge[step], 0);
  EXPECT_NEAR(recharge[6], 52.566, 0.01);
  EXPECT_NEAR(recharge[9], 100, 0.01);
  const double left = 1000 * 0.25 * std::pow(0.25 / (3.5 * 90), 1 / 2.5) * std::pow(5, 1.4) * 2.5 / 3.5;
  EXPECT_NEAR(1000 - volume, left, 0.03 * left);
  EXPECT_LT(m.worstBalance(), 1e-6);
}

// After a small flood the ground keeps its water, and nothing flows any more: a budget without flows has no discrepancy.
TEST(StreamflowRouting, GroundAtRestBelowADryStream) {
  Model m = Model::example("wadi");
  m.file("wadi.sfr", std::regex_replace(m.read("wadi.sfr"), std::regex("200000\\."), "1000."));
  ASSERT_EQ(m.command("wadi.nam"), 0) << m.screen;
  const std::string listing = m.read("wadi.lst");
  EXPECT_NE(listing.find("STREAM LOSS =         3000.0000"), std::string::npos);
  EXPECT_FALSE(std::regex_search(listing, std::regex("DISCREPANCY = +-?200")));
}

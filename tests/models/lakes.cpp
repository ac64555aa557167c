#include <gtest/gtest.h>

#include <regex>

#include "models/programs.h"

// Lakes in whole models: with the aquifer, with streams, and through the seasons.

namespace {

// The numbers of a gage's file, record by record. Fields have 12 columns, the third one is a blank wider.
std::vector<std::vector<double>> gageRecords(const Model& m, const std::string& name) {
  std::vector<std::vector<double>> all;
  std::istringstream in(m.read(name));
  for (std::string line; std::getline(in, line);) {
    if (line.find('"') != std::string::npos) continue;
    all.push_back({std::stod(line.substr(4, 12)), std::stod(line.substr(16, 12))});
    for (std::size_t at = 29; at + 12 <= line.size(); at += 12) all.back().push_back(std::stod(line.substr(at, 12)));
  }
  return all;
}
double stage(const Model& m, std::size_t record) { return gageRecords(m, "lake.txt").at(record).at(1); }

// A lake of one cell, with its bed at 10. Below it lies a cell that a conductance of 1 leads to; GHB holds its head.
// `lak` goes on behind the number of lakes.
Model pond(const std::string& name, const Program& program, const std::string& times, const std::string& ghb,
           const std::string& lak) {
  const std::string storage = times.find("TR") != std::string::npos ? "CONSTANT 0\n" : "";
  Model m(name + "-" + program.name);
  m.package("DIS", "2 3 3 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" + times + "\n")
      .package("BAS6", "FREE\nCONSTANT 0\nCONSTANT 1\n-999\nCONSTANT 11\nCONSTANT 11\n")
      .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .1\n" + storage +
                          "CONSTANT 1\nCONSTANT .1\n" + storage)
      .package("PCG", "200 50 1\n" + program.closure)
      .package("GHB", "1 51\n1\n2 2 2 " + ghb + " 1e6\n")
      .saveAll(true);
  if (!lak.empty()) m.package("LAK", "1 51\n" + lak).package("GAGE", "1\n-1 -31 3\n").entry("DATA 31 lake.txt REPLACE");
  return m;
}
std::string cell(const std::string& leakance, const std::string& rates) {
  return "1 1 0\nINTERNAL 1 (FREE) -1\n0 0 0\n0 1 0\n0 0 0\nCONSTANT 0\nCONSTANT " + leakance + "\nCONSTANT 0\n0\n" +
         rates + "\n";
}

}  // namespace

// The difference between lake and aquifer falls by the same factor in every time step.
TEST(Lakes, FallTowardsTheAquifer) {
  for (const Program& program : programs) {
    for (const double theta : {1., .5}) {
      Model m = pond("falling-pond", program, "30 3 1 TR", "11", std::to_string(theta) + "\n13.0\n" + cell(".02", "0 0 0 0"));
      ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      const double factor = theta == 1 ? 1 / 1.1 : .95 / 1.05;
      for (std::size_t n = 0; n <= 3; ++n) {
        const std::vector<double> record = gageRecords(m, "lake.txt").at(n);
        EXPECT_NEAR(record[1], 11 + 2 * std::pow(factor, static_cast<double>(n)), 2e-5);
        EXPECT_NEAR(record[2], 100 * (record[1] - 10), 1e-2);
      }
      EXPECT_NEAR(m.heads().at(4), stage(m, 3), 1e-4);  // the lake's cell shows its stage
      EXPECT_LT(m.worstBalance(), program.name == "simulator" ? 1e-8 : 1) << theta;  // GHB is stiff for 4-byte reals
    }
    Model rain = pond("falling-pond", program, "30 3 1 TR", "11", "1\n13.0\n" + cell("0", ".01 0 0 0"));
    ASSERT_EQ(rain.run(program.name), 0) << rain.screen;
    for (std::size_t n = 0; n <= 3; ++n) EXPECT_NEAR(stage(rain, n), 13 + .1 * static_cast<double>(n), 1e-5);
  }
}

// In steady state a runoff of 1 raises the lake to 1 above the aquifer, or above its own bed when the water table is
// deeper. The length of the stress period doesn't matter, nor where the stage starts. A river does the same to the
// aquifer.
TEST(Lakes, StandStill) {
  for (const Program& program : programs)
    for (const char* times : {"1 1 1 SS", "0 1 1 SS"})
      for (const char* start : {"13", "10"})
        for (const bool deep : {false, true}) {
          const std::string ghb = deep ? "2" : "11";
          Model m =
              pond("still-pond", program, times, ghb, "1 0 0\n" + std::string(start) + " 10 20\n" + cell(".02", "0 0 1 0"));
          ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
          EXPECT_NEAR(stage(m, 1), deep ? 11 : 12, 1e-4);
          Model river = pond("river-as-pond", program, times, ghb, "");
          river.package("RIV", "1 51\n1\n2 2 2 " + std::string(deep ? "11" : "12") + " 1 10\n");
          ASSERT_EQ(river.run(program.name), 0) << river.screen;
          EXPECT_NEAR(m.heads().at(13), river.heads().at(13), 1e-5);
          EXPECT_NEAR(m.total("LAKE  SEEPAGE"), 1, 1e-4);
        }
  const struct { const char *bounds, *told; } cases[] = {{"10 11.50", "Lake 1 gets more water than it loses, even at 11.5, the highest"},
                                                         {"13 20.00", "Lake 1 loses more water than it gets, even at 13, the lowest"},
                                                         {"0 0", "Lake 1 gets more water than it loses, even at 10, the highest"}};
  for (const auto& [bounds, told] : cases) {  // none of them has room for 12
    Model full =
        pond("still-pond", programs[0], "1 1 1 SS", "11", "1 0 0\n11 " + std::string(bounds) + "\n" + cell(".02", "0 0 1 0"));
    EXPECT_EQ(full.run(), 1) << bounds;
    EXPECT_TRUE(full.lists("COMPUTED STAGE EXCEEDS SPECIFIED MAXIMUM OR MINIMUM")) << bounds;
    EXPECT_TRUE(full.lists("LAKE  1   STAGE REPEATEDLY EXCEEDS ITS BOUNDS--STOPPING EXECUTION")) << bounds;
    EXPECT_NE(full.screen.find(told), std::string::npos) << full.screen;
    EXPECT_TRUE(full.lists("HYDROLOGIC BUDGET SUMMARIES")) << bounds;  // how much it is
  }
}

// No cell below this lake has water. That matters once there is some in the lake.
TEST(Lakes, MayBeDryAboveDryGround) {
  for (const bool isDry : {true, false}) {
    Model m = pond("dry-ground", programs[0], "1 1 1 TR", "11", "1\n" + std::string(isDry ? "10" : "11") + "\n" + cell(".02", "0 .01 0 0"));
    m.file("bas6.txt", "FREE\nCONSTANT 0\nINTERNAL 1 (FREE) -1\n1 1 1\n1 0 1\n1 1 1\n-999\nCONSTANT 11\nCONSTANT 11\n");
    m.file("ghb.txt", "1 51\n1\n2 1 1 11 1\n");
    EXPECT_EQ(m.run(), isDry ? 0 : 1) << m.screen;
    EXPECT_EQ(m.lists("NO AQUIFER UNDER LAKE CELL"), !isDry);
  }
}

// In a model of one layer the lake has shores alone: four of them, each 11 high.
TEST(Lakes, HaveShoresInOneLayer) {
  Model m("lake-in-one-layer");
  m.package("DIS", "1 3 3 1 0 0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1\n1 0 1\n1 1 1\n-999\nCONSTANT 11\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "200 50 1\n" + programs[0].closure)
      .package("GHB", "4 51\n4\n1 1 2 11 1e6\n1 2 1 11 1e6\n1 2 3 11 1e6\n1 3 2 11 1e6\n")
      .package("LAK", "1 51\n1 0 0\n13 0 20\n1 1 0\nINTERNAL 1 (FREE) -1\n0 0 0\n0 1 0\n0 0 0\nCONSTANT .2\n0\n0 0 1 0\n")
      .package("GAGE", "1\n-1 31\n")
      .entry("DATA 31 lake.txt REPLACE")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(stage(m, 1), 11 + 1 / 44., 1e-5);
  EXPECT_LT(m.worstBalance(), 1e-8);
}

// A lake between two canals, at 24 and 16, through ground that conducts 4/3 to each of them. A runoff of 8 raises it from
// 20 to 23. The lakebed conducts much better than the ground does, so lake and aquifer follow each other in small steps:
// no solver may take that for the end of the way. In tight ground these are tiny.
TEST(Lakes, AgreeWithTheAquifer) {
  const struct { const char *type, *input, *K = ".4", *runoff = "8"; } solvers[] = {
      {"PCG", "9 50 1\n1e-4 1e-2 1 0 0 1 1\n"},
      {"SIP", "300 5\n1 1e-5 1 0 0\n"},
      {"SOR", "900\n1.5 1e-5 0\n"},
      {"DE4", "50 0 0 0\n3 0 1 1e-4 0\n"},
      {"SIP", "300 5\n1 1e-3 1 0 0\n", ".0001", ".002"},
      {"SOR", "900\n1.5 1e-3 0\n", ".0001", ".002"},
      {"DE4", "50 0 0 0\n3 0 1 1e-3 0\n", ".0001", ".002"}};
  for (const char* times : {"1 1 1 SS", "1e12 1 1 TR"})
    for (const auto& solver : solvers) {
      const std::string storage = times[0] == '1' && times[1] == 'e' ? "CONSTANT 1e-9\n" : "";
      Model m("lake-between-canals");
      m.package("DIS", "2 1 11 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nCONSTANT 10\nCONSTANT 0\n" +
                           std::string(times) + "\n")
          .package("BAS6",
                   "FREE\nCONSTANT 0\nINTERNAL 1 (FREE) -1\n-1 9*1 -1\n-999\nCONSTANT 20\nINTERNAL 1 (FREE) -1\n"
                   "24 9*12 16\n")
          .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\n" + storage +
                              "CONSTANT " + solver.K + "\nCONSTANT 1\n" + storage)
          .package(solver.type, solver.input)
          .package("LAK",
                   "1 51\n1 " + std::string(storage.empty() ? "0 0\n27 10 30\n" : "\n27\n") +
                       "1 1 0\nINTERNAL 1 (FREE) -1\n3*0 5*1 3*0\nCONSTANT 0\nCONSTANT 1\nCONSTANT 0\n0\n0 0 " + solver.runoff + " 0\n")
          .package("GAGE", "1\n-1 31\n")
          .entry("DATA 31 lake.txt REPLACE")
          .saveAll();
      ASSERT_EQ(m.run(), 0) << solver.type << m.screen << m.listing();
      EXPECT_NEAR(stage(m, 1), 23, 0.01) << solver.type << solver.K << times;
    }
}

// What lies behind a lake has no other outlet: its rain of 5 runs through the lake to a canal.
TEST(Lakes, HoldTheGroundBehindThem) {
  for (const char* solver : {"PCG 200 50 1\n1e-6 1e-6 1 2 0 1 1\n", "SIP 900 5\n1 1e-6 1 0 0\n", "SOR 900\n1.5 1e-6 0\n", "DE4 50 0 0 0\n3 0 1 1e-6 0\n"}) {
    Model m("ground-behind-a-lake");
    m.package("DIS", "1 1 5 1 0 0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 0 1 1\n-999\nCONSTANT 20\n")
        .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("RCH", "1 51\n1\nCONSTANT .025\n")
        .package(std::string(solver, 3), solver + 4)
        .package("LAK", "1 51\n1 0 0\n20 0 90\n1 1 0\nINTERNAL 1 (FREE) -1\n0 0 1 0 0\nCONSTANT .2\n0\n0 0 0 0\n")
        .package("GAGE", "1\n-1 31\n")
        .entry("DATA 31 lake.txt REPLACE")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver << m.screen << m.listing();
    // Between cells the ground conducts 10, and so do shore and half a cell.
    EXPECT_NEAR(stage(m, 1), 20 + 7.5 / 10 + 5. / 10, 1e-4) << solver;
    EXPECT_NEAR(m.heads().at(3), stage(m, 1) + 5. / 10, 1e-4) << solver;
    EXPECT_NEAR(m.heads().at(4), m.heads().at(3) + 2.5 / 10, 1e-4) << solver;
  }
}

// Two ponds above cells that stand at 11. The first one is reached through a conductance of 1, the second one through 0.4. One
// of them gets a runoff, and what it has too much runs over the sill: in steady state, and in a time step that is as good as one.
TEST(Lakes, SpillOverTheirSills) {
  const struct { const char *runoff, *sill; double first, second; } cases[] = {
      {"2.8", "12", 13, 13},       // both stand above the sill
      {"2", "12.5", 12.5, 12.25},  // 0.5 runs over it
      {"2", "14", 13, 11},         // none does
  };
  for (const Program& program : programs)
    for (const bool steady : {true, false})
      for (const char* system : {"2 1 2", "2 2 1"})
        for (const auto& c : cases) {
          Model m("connected-ponds");
          m.package("DIS", "2 1 3 2 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" +
                               std::string(steady ? "1 1 1 SS" : "1e7 1 1 TR") + "\n5 1 1 TR\n")
              .package("BAS6", "FREE\nCONSTANT 0\nINTERNAL 1 (FREE) -1\n1 0 1\n-999\nCONSTANT 11\nCONSTANT 11\n")
              .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT 0\n")
              .package("PCG", "50 50 1\n" + program.closure)
              .package("GHB", "2 51\n2\n2 1 1 11 1e4\n2 1 3 11 1e4\n-1\n")
              .package("LAK", "2 51\n" + std::string(steady ? "1 0 0\n11.2 10 20\n11.2 10 20\n" : "1\n11.2\n11.2\n") +
                                  "1 1 0\nINTERNAL 1 (FREE) -1\n1 0 2\nCONSTANT 0\nINTERNAL 1. (FREE) -1\n.02 0 .005\nCONSTANT 0\n1\n" +
                                  system + "\n" + c.sill + "\n0 0 " + c.runoff + " 0\n0 0 0 0\n-1 -1 0\n")
              .package("GAGE", "2\n-1 -31 1\n-2 -32 1\n")
              .entry("DATA 31 lake.txt REPLACE")
              .entry("DATA 32 second.txt REPLACE")
              .saveAll();
          ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
          for (const std::size_t step : {1u, 2u}) {  // and nothing changes when time goes on
            EXPECT_NEAR(stage(m, step), c.first, 1e-3) << steady << system << c.sill << step;
            EXPECT_NEAR(gageRecords(m, "second.txt").at(step).at(1), c.second, 1e-3) << steady << system << c.sill << step;
          }
          EXPECT_LT(m.worstBalance(), program.name == "simulator" ? 1e-6 : 1e-2);
        }
}

// The sun takes all that comes to a lake, which lies at 48 between two canals at 50. Water comes to the cell below it through
// conductances of 10 each, and up to the lakebed through one of 180. If that could give all that the sun asks for, it would be dry.
TEST(Lakes, FallDryBeforeTheAquifer) {
  for (const Program& program : programs) {
    Model m("lake-below-the-sun");
    m.package("DIS", "2 1 3 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 52\nCONSTANT 48\nCONSTANT 38\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 0\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 50\nCONSTANT 50\n")
        .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e9\n")
        .package("PCG", "50 50 1\n" + program.closure)
        .package("LAK", "1 51\n-1 100 1e-4 0\n50 48 60\n1 1 0\nINTERNAL 1 (FREE) -1\n0 1 0\nCONSTANT 0\nCONSTANT .018\nCONSTANT 0\n0\n"
                        "0 .03 0 0\n")
        .package("GAGE", "1\n-1 31\n")
        .entry("DATA 31 lake.txt REPLACE")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
    EXPECT_NEAR(m.heads().at(4), 48.2, 1e-3);
    EXPECT_NEAR(stage(m, 1), 48, 1e-5);
    EXPECT_NEAR(m.total("LAKE  SEEPAGE"), -36, 1e-1);
  }
}

// ---- Lakes and streams ----

namespace {

// A pond without seepage, with a stream that ends in it and one that begins in it, at 11. In Manning's equation the
// depth there is flow^0.6.
Model millpond(const std::string& times, const std::string& stages, const std::string& inflow,
               const std::string& release, const std::string& rates = "0 0 0 0") {
  Model m = pond("millpond", programs[0], times, "11", stages + cell("0", rates));
  m.package("SFR", "2 2 0 0 1.0 1e-8 51 60\n2 1 1 1 1 10\n2 3 3 2 1 10\n2 0 0\n1 0 -1 0 " + inflow +
                       " 0 0 0\n0 1 14 1 1\n0 1 13 1 1\n2 1 0 -1 " + release +
                       " 0 0 0 .1\n0 1 11 1\n0 1 10.9 1\n")
      .entry("DATA 60 reaches.txt REPLACE");
  return m;
}

}  // namespace

// What comes in runs out at a stage of 12, where the streams know of it as soon as the run is over. When the second
// stream asks for 0.4 instead, it gets that until the pond is empty.
TEST(Lakes, FeedStreams) {
  for (const char* start : {"13", "10"}) {
    Model m = millpond("1 1 1 SS", "1 0 0\n" + std::string(start) + " 10 20\n", "1.0", "0");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_NEAR(stage(m, 1), 12, 1e-5);
    EXPECT_NEAR(m.flowRecords().back().entries.at(0).value, 0, 1e-12);
    const std::string reaches = m.read("reaches.txt");
    EXPECT_NE(reaches.find("2     1    1.0000E+00  0.0000E+00   1.0000E+00"), std::string::npos) << reaches;
  }
  // It can't give more than comes in, from above and from the user.
  for (const char* brought : {"-.19", "-.07", "-.01"}) {
    Model dry = millpond("1 1 1 SS", "1 0 0\n13 10 20\n", "3.48", "4.48", "0 0 0 " + std::string(brought));
    ASSERT_EQ(dry.run(), 0) << dry.screen << dry.listing();
    EXPECT_NEAR(stage(dry, 1), 10, 1e-7);
  }
  Model m = millpond("900 9 1 TR", "1\n13\n", "0", "0.4");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  for (std::size_t n = 1; n <= 9; ++n)
    EXPECT_NEAR(stage(m, n), std::max(13 - .4 * static_cast<double>(n), 10.), 1e-5);
  EXPECT_TRUE(m.lists("RATE HAS BEEN DECREASED TO   2.0000000E-01"));
  EXPECT_TRUE(m.lists("LAKE  1 HAS JUST GONE DRY") && m.lists("LAKE  1 IS DRY"));

  // A dry pond in steady state gives what it gets; one that has gone by the next stress period gives nothing.
  Model poor = millpond("1 1 1 SS", "1 0 0\n10 10 20\n", "0.3", "0.4");
  ASSERT_EQ(poor.run(), 0) << poor.screen << poor.listing();
  EXPECT_EQ(stage(poor, 1), 10);
  EXPECT_NE(poor.read("reaches.txt").find("2     1    3.0000E-01"), std::string::npos) << poor.read("reaches.txt");
  Model gone = millpond("1 1 1 TR", "1\n13\n", "0", "0");
  for (const char* name : {"dis.txt", "ghb.txt", "sfr.txt", "lak.txt"}) {
    std::string text = gone.read(name);
    if (name[0] == 'd') text = std::regex_replace(text, std::regex("2 3 3 1 0 0"), "2 3 3 2 0 0") + "1 1 1 TR\n";
    else text += name[0] == 'l' ? "0 0 0\n" : "-1 0 0\n";
    gone.file(name, text);
  }
  ASSERT_EQ(gone.run(), 0) << gone.screen << gone.listing();
  const std::string reaches = gone.read("reaches.txt");
  EXPECT_NE(reaches.find("2     1    0.0000E+00", reaches.rfind("STREAM LISTING")), std::string::npos) << reaches;

  Model wrong = millpond("1 1 1 TR", "1\n13\n", "0", "0");
  wrong.file("sfr.txt", std::regex_replace(wrong.read("sfr.txt"), std::regex(" 0 -1 0 "), " 0 -2 0 "));
  EXPECT_EQ(wrong.run(), 1);
  EXPECT_TRUE(wrong.lists("STREAM SEGMENT     1 IS JOINED WITH LAKE          2, BUT THERE ARE     1 LAKES"));
  Model deep = millpond("1 1 1 TR", "1\n13\n", "0", "0");
  deep.file("sfr.txt", std::regex_replace(deep.read("sfr.txt"), std::regex("0 1 11 1\n0 1 10.9"), "0 1 9.9 1\n0 1 9.8"));
  EXPECT_EQ(deep.run(), 1);
  EXPECT_TRUE(deep.lists("BOTTOM ELEVATION OF LAKE     1 IS      10.00 AND IS ABOVE OUTLET ELEVATION OF       9.90"));
}

// A stream sinks into dry ground, reaches a lake with a shelf all the same, and leaves it again. Through rain and
// drought no water is lost, neither in the cells nor in the lake.
TEST(Lakes, LoseNoWater) {
  Model m("lake-below-a-flood");
  std::string reaches;
  for (int n = 1; n <= 3; ++n)
    reaches += "1 1 " + std::to_string(n) + " 1 " + std::to_string(n) + " 100. " + std::to_string(24.2 - .2 * n) +
               " .002 1. .2 .3 .1 3.5 .5\n";
  for (int n = 1; n <= 2; ++n)
    reaches += "1 1 " + std::to_string(n + 7) + " 2 " + std::to_string(n) + " 100. " + std::to_string(18.2 - .2 * n) +
               " .002 1. .2 .3 .1 3.5 .5\n";
  m.package("DIS",
            "2 1 10 4 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nINTERNAL 1 (FREE) -1\n"
            "3*10 17 15 15 17.5 3*10\nCONSTANT 0\n20 20 1 TR\n60 10 1 TR\n300 10 1.2 TR\n90 9 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n3*1 4*0 3*1\nCONSTANT 1\n-999\nCONSTANT 14\nCONSTANT 14\n")
      .package("LPF",
               "51 -888 0\n1 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 5\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .2\n"
               "CONSTANT 5\nCONSTANT 1\nCONSTANT 1e-5\n")
      .package("PCG", "200 50 1\n" + programs[0].closure)
      .package("GHB", "1 51\n1\n2 1 10 13 50\n-1\n-1\n-1\n")
      .package("RCH", "3 51\n0\nCONSTANT .001\n0\nCONSTANT 0\n-1\n0\nCONSTANT .002\n")
      .package("SFR", "-5 2 0 0 86400. 1e-7 51 0 3 10 1 20\n" + reaches +
                          "2 0 1\n1 1 -1 0 30000. 0 .001 0 .03\n5.\n5.\n2 1 0 -1 0. 0 .001 0 .03\n5.\n5.\n"
                          "2 0 1\n1 1 -1 0 2000. 0 .005 0 .03\n2 1 0 -1 0. 0 .005 0 .03\n"
                          "2 0 1\n1 1 -1 0 0. 0 .005 0 .03\n2 1 0 -1 0. 0 .005 0 .03\n"
                          "2 0 1\n1 1 -1 0 9000. 0 .001 0 .03\n2 1 0 -1 0. 0 .001 0 .03\n")
      .package("LAK",
               "1 51\n.7\n17.2\n1 1 0\nINTERNAL 1 (FREE) -1\n3*0 4*1 3*0\nCONSTANT 0\nCONSTANT .01\nCONSTANT .01\n0\n"
               ".003 .001 -.1 0\n-1 1 0\n0 .005 0 100\n-1 1 0\n0 .008 0 300\n-1 1 0\n.004 .001 50 0\n")
      .package("GAGE", "1\n-1 -31 1\n")
      .entry("DATA 31 lake.txt REPLACE")
      .saveAll(true);
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_LT(m.worstBalance(), 1e-5);

  const std::vector<std::vector<double>> records = gageRecords(m, "lake.txt");
  ASSERT_EQ(records.size(), 50u);
  double lowest = 100, highest = 0;
  for (std::size_t n = 1; n < records.size(); ++n) {
    const std::vector<double>& r = records[n];  // rain, evaporation, runoff, seepage in and out, streams, withdrawal
    const double DELT = r[0] - records[n - 1][0], runoff = r[5] < 0 ? -r[5] * .003 * 4e4 : r[5];
    const double gain = r[3] - r[4] + (runoff + r[6] - r[7] - r[10]) * DELT + r[8] - r[9];
    EXPECT_NEAR(r[2] - records[n - 1][2], gain, 2e-5 * (r[2] + records[n - 1][2] + r[8] + r[9])) << n;
    lowest = std::min(lowest, r[1]), highest = std::max(highest, r[1]);
  }
  EXPECT_EQ(lowest, 15);  // it was dry
  EXPECT_GT(highest, 18);  // and has run over
  for (const Saved& s : m.flowRecords())
    if (s.text == "LAKE  SEEPAGE") { ASSERT_EQ(s.entries.size(), 6u); EXPECT_EQ(s.auxNames.at(0), "IFACE"); }
}

// The lake of the guide stands at 53.3 in its steady state. With too few iterations the screen tells what is open.
TEST(Lakes, WhatIsOpen) {
  const struct { const char *bounds, *text; } cases[] = {
      {"47. 60.", "don't agree yet: lake 1 had "}, {"47. 48.", "Lake 1 gets more water than it loses, even at 48, the highest"}};
  for (const auto& c : cases) {
    Model m = Model::example("lake");
    const std::string lak = m.read("lake.lak"), pcg = m.read("lake.pcg");
    m.file("lake.lak", std::regex_replace(lak, std::regex("47\\. 60\\."), c.bounds));
    m.file("lake.pcg", std::regex_replace(pcg, std::regex("^100 "), "3 "));
    EXPECT_EQ(m.command("lake.nam"), 1);
    EXPECT_NE(m.screen.find(c.text), std::string::npos) << m.screen;
  }
}

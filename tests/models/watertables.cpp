#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <sstream>

#include "models/programs.h"

// Water tables that have no state to rest in by the plain rules, or find it only by swinging.

namespace {

const char* const solvers[][2] = {{"PCG", "100 30 1\n1e-5 1e-3 1 0 0 1 1\n"}, {"SIP", "100 5\n1 1e-5 1 0 0\n"},
                                  {"SOR", "100\n1 1e-5 0\n"}, {"DE4", "100 0 0 0\n3 0 1 1e-5 0\n"}};

// Rain of 10 a day falls on each of two cells. 10 a day is what the cell below passes on to a lake of 8 when it is just
// full, with a head of 10. Below that it would get 20 from above, and more than 10 would not come in against all of its
// upper half. So the head stays at the top, 10 go in, and the lake at 16 keeps the upper cell at 16.
TEST(WaterTables, ACellThatBelongsAtItsTop) {
  const char* const properties[][2] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1\nCONSTANT .001\n"},
      {"HUF2", "51 -888 1 2 0 0\n1 1\n0 0\nLOAM\nCONSTANT 20\nCONSTANT 20\nLOAM 1 0\nH HK 1 1\nLOAM NONE ALL\n"
               "V VK .001 1\nLOAM NONE ALL\n"}};
  for (const auto& [type, layers] : properties)
    for (const auto& [solver, settings] : solvers)
      for (const Program& program : programs) {
        Model m("loam-on-loam");
        m.package("DIS", "2 1 2 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
            .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 18\n")
            .package(type, layers)
            .package(solver, settings)
            .package("GHB", "4 51\n4\n1 1 1 16 5\n1 1 2 16 5\n2 1 1 8 5\n2 1 2 8 5\n")
            .package("RCH", "1 51\n0\nCONSTANT 1e-3\n")
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << type << solver << m.screen;
        const std::vector<double> heads = m.heads();
        for (int n = 0; n < 4; ++n) EXPECT_NEAR(heads[n], n < 2 ? 16 : 10, 1e-3) << type << solver << program.name;
        EXPECT_LT(m.worstBalance(), 1e-4) << type << solver << program.name;
      }
}

// With one percent more rain the upper cells have 0.1 a day more, which only the lake at 16 can take: 0.02 higher. When the
// bed of the lower lake conducts more by one percent, it takes 0.1 more from them. The lower heads stay at the top.
TEST(WaterTables, SensitivitiesOfACellThatBelongsAtItsTop) {
  Model m("loam-that-answers");
  m.package("DIS", "2 1 2 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 18\n")
      .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1\nCONSTANT .001\n")
      .package("PCG", "100 30 1\n1e-9 1e-7 1 0 0 1 1\n")
      .package("GHB", "PARAMETER 1 2\n4 51\nBED GHB 1 2\n2 1 1 8 1\n2 1 2 8 1\n2 1\n1 1 1 16 5\n1 1 2 16 5\nBED\n")
      .package("RCH", "PARAMETER 1\n1 51\nRAIN RCH 1 1\nNONE ALL\n1\nRAIN\n")
      .package("SEN", "2 1 0 2\n1 60 0 0\nRAIN 0 0 1e-3 0 1 1e-20\nBED 0 0 5 0 1 1e-20\n")
      .entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  const std::vector<Saved> sensitivities = m.headRecords("sensitivities.bin");
  ASSERT_EQ(sensitivities.size(), 2u);
  for (const Saved& s : sensitivities)
    for (std::size_t n = 0; n < 4; ++n)
      EXPECT_NEAR(s.values.at(n), n > 1 ? 0 : s.text.ends_with("RAIN") ? .02 : -.02, 1e-5) << s.text << n;
}

// Loam lets 20 a day down from water of any depth, and 20.2 come in. So the water fills the cell, and stands so high above
// its bottom as drives them through all of the loam: 1.01 times its height. An iteration comes one percent closer.
TEST(WaterTables, WaterThatRisesSlowlyOverDryGround) {
  for (const auto& [solver, settings] : solvers)
    for (const Program& program : programs) {
      Model m("slow-rise");
      m.package("DIS", "2 1 1 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 11\nCONSTANT 5\n")
          .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1\nCONSTANT .001\n")
          .package(solver, settings)
          .package("GHB", "1 51\n1\n2 1 1 5 100\n")
          .package("RCH", "1 51\n0\nCONSTANT 2.02e-3\n")
          .saveAll();
      ASSERT_EQ(m.run(program.name), 0) << solver << program.name << m.screen;
      EXPECT_NEAR(m.heads().at(0), 20.1, 1e-3) << solver << program.name;
      EXPECT_NEAR(m.heads().at(1), 5.202, 1e-3) << solver << program.name;
    }
}

// A well in a cell that only gets water from below, where a lake stands at 12: 5 a day are more than that can give without
// falling below the upper cell's bottom at 10. So the cell goes dry, the well rests, and the water rises above the bottom again.
TEST(WaterTables, ACellThatIsNeitherWetNorDry) {
  const char* const properties[][2] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT .5\nCONSTANT 1\nCONSTANT 1\n"},
      {"BCF6", "51 -888 1 1 1 0\n1 3\nCONSTANT 1\nCONSTANT 1\nCONSTANT .1\nCONSTANT .5\nCONSTANT 1\nCONSTANT 0\n"},
      {"HUF2", "51 -888 1 2 0 0\n1 1\n1 0\n1 1 0\nCONSTANT .5\nSAND\nCONSTANT 20\nCONSTANT 20\nSAND 1 0\nH HK 1 1\n"
               "SAND NONE ALL\nV VK 1 1\nSAND NONE ALL\n"}};
  for (const auto& [type, layers] : properties) {
    Model m("neither-wet-nor-dry");
    m.package("DIS", "2 1 1 2 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 12\nCONSTANT 12\n")
        .package(type, layers)
        .package("PCG", "50 30 1\n1e-6 1e-6 1 0 0 1 1\n")
        .package("GHB", "1 51\n1\n2 1 1 12 1\n-1\n")
        .package("WEL", "1 51\n1\n1 1 1 -5\n-1\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << type << m.screen;
    for (const Saved& s : m.headRecords()) {
      EXPECT_EQ(s.values.at(0), -888) << type;
      EXPECT_NEAR(s.values.at(1), 12, 1e-5) << type;
    }
    const std::string told = "***WARNING***         1 CELLS STAY DRY IN THIS TIME STEP: ", listing = m.listing();
    const std::size_t first = listing.find(told);  // the second period tries anew
    ASSERT_NE(first, std::string::npos) << type;
    EXPECT_NE(listing.find(told, first + 1), std::string::npos) << type;
  }
}

// The same where the upper cell is thin, so that the water below it rises far above its top: in steady state, and in a time step.
TEST(WaterTables, AThinCellThatAWellEmpties) {
  for (const bool steady : {true, false}) {
    Model m("emptied-by-a-well");
    const std::string storage = steady ? "" : "CONSTANT 1e-5\nCONSTANT .1\n";
    m.package("DIS", "2 1 1 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10.2\nCONSTANT 10\nCONSTANT 0\n" +
                         std::string(steady ? "1 1 1 SS\n" : "1e9 1 1 TR\n"))
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 12\nCONSTANT 12\n")
        .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 1\nCONSTANT 1\n" + storage +
                            "CONSTANT .05\nCONSTANT 1\nCONSTANT 1\n" + storage)
        .package("PCG", "50 30 1\n1e-6 1e-6 1 0 0 1 1\n")
        .package("GHB", "1 51\n1\n2 1 1 12 1\n")
        .package("WEL", "1 51\n1\n1 1 1 -5\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    EXPECT_EQ(m.heads().at(0), -888);
    EXPECT_NEAR(m.heads().at(1), 12, 1e-5);
    EXPECT_TRUE(m.lists("1 CELLS STAY DRY IN THIS TIME STEP: MORE IS TAKEN FROM THEM THAN COMES IN")) << m.listing();
  }
}

// Layer 1, from 20 to 10, starts dry above water that stands at 14. The heads close in iteration 2, and wetting is tried in
// iteration 5. With 4 iterations it can't be: the step isn't solved.
TEST(WaterTables, NoStepEndsBeforeWettingIsTried) {
  const char* const properties[][2] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 0\n1 5 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT -2\nCONSTANT 1\nCONSTANT 1\n"},
      {"BCF6", "51 -888 1 1 5 0\n1 3\nCONSTANT 1\nCONSTANT 1\nCONSTANT .1\nCONSTANT -2\nCONSTANT 1\nCONSTANT 0\n"},
      {"HUF2", "51 -888 1 2 0 0\n1 1\n1 0\n1 5 0\nCONSTANT -2\nSAND\nCONSTANT 20\nCONSTANT 20\nSAND 1 0\nH HK 1 1\n"
               "SAND NONE ALL\nV VK 1 1\nSAND NONE ALL\n"}};
  for (const auto& [type, layers] : properties)
    for (const int iterations : {20, 4}) {
      Model m("wetting-every-fifth");
      m.package("DIS", "2 1 1 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 5\nCONSTANT 14\n")
          .package(type, layers)
          .package("PCG", std::to_string(iterations) + " 30 1\n1e-6 1e-6 1 0 0 1 1\n")
          .package("GHB", "1 51\n1\n2 1 1 14 1\n")
          .saveAll();
      EXPECT_EQ(m.run() == 0, iterations == 20) << type << m.screen;
      EXPECT_NEAR(m.heads()[0], iterations == 20 ? 14 : -888, 1e-5) << type;
      EXPECT_EQ(m.lists("CELLS ARE DRY THAT THE WATER AROUND THEM SHOULD MAKE WET"), iterations == 4) << type;
    }
}

// Sand on loam on a slope of 3 in 100. Once the sand has become wet from below, it is full and conducts far more than it has to:
// its cells run dry at once, again and again. Were they to stay dry, the rain would have to leave through the loam, whose heads
// would stand far above the land. But there is a water table in the sand that carries it away.
TEST(WaterTables, WettableSandOnASlope) {
  const auto row = [](double first) {
    std::string text = "INTERNAL 1. (FREE) -1\n";
    for (int j = 0; j < 20; ++j) text += std::to_string(first - 3 * j) + " ";
    return text + "\n";
  };
  const std::string status = "INTERNAL 1 (FREE) -1\n19*1 -1\n";
  for (const Program& program : programs) {
    Model m("sand-on-a-slope");
    m.package("DIS", "2 1 20 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\n" + row(157) + row(147) + row(137) + "1 1 1 SS\n")
        .package("BAS6", "FREE\n" + status + status + "-999\n" + row(156) + row(156))
        .package("LPF", "51 -888 0\n1 0\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 10\nCONSTANT 1\nCONSTANT .1\nCONSTANT .05\n"
                        "CONSTANT .005\n")
        .package("PCG", "200 50 1\n1e-4 1e-2 1 0 0 1 1\n")
        .package("RCH", "3 51\n0\nCONSTANT 3e-4\n")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << m.screen;
    const std::vector<double> h = m.heads();
    for (int j = 0; j < 19; ++j) {
      EXPECT_GT(h[j], 147 - 3 * j) << program.name << j;
      EXPECT_LT(h[j], 157 - 3 * j) << program.name << j;
    }
    EXPECT_LT(m.worstBalance(), 1e-3) << program.name;
  }
}

// Sand on loam, each 3 thick, on a slope of 3 in 10. What rain brings leaves through the sand, which can't become wet again once it is
// dry: from the full cells that they begin with, iterations empty two of its three, and the water in the loam would end up to 98 above the
// land. The heads are those of another solution of the same equations. With BCF6 water has as far to go down as if the sand were full.
TEST(WaterTables, SandOnASteepSlopeKeepsItsWater) {
  const std::vector<double> right{47.39, 33.11, 20.01, 47.11, 33.14, 20.46}, withLeakance{47.43, 33.11, 20.01, 46.44, 33.09, 20.46};
  const struct {
    const char *type, *layers;
    const std::vector<double>& heads;
  } packages[] = {
      {"LPF", "0 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT .1\nCONSTANT .001\nCONSTANT .01\nCONSTANT .001\n", right},
      {"BCF6", "0 -888 0 1 1 0\n1 3\nCONSTANT 1\nCONSTANT .1\nCONSTANT 3.333333E-4\nCONSTANT .01\n", withLeakance},
      {"HUF2", "0 -888 2 3 0 0\n1 1\n0 0\nSAND\nINTERNAL 1 (FREE) 0\n50 35 20\nCONSTANT 3\nLOAM\nINTERNAL 1 (FREE) 0\n47 32 17\nCONSTANT 3\n"
               "SAND 1 0\nLOAM 1 0\nS HK .1 1\nSAND NONE ALL\nL HK .01 1\nLOAM NONE ALL\nV VK .001 2\nSAND NONE ALL\nLOAM NONE ALL\n",
       right}};
  for (const auto& [type, layers, expected] : packages)
    for (const auto& [solver, settings] : solvers)
      for (const Program& program : programs) {
        Model m("sand-on-loam-on-a-slope");
        const std::string land = "INTERNAL 1 (FREE) 0\n50 35 20\n";
        m.package("DIS", "2 1 3 1 4 2\n0 0\nCONSTANT 50\nCONSTANT 50\n" + land + "INTERNAL 1 (FREE) 0\n47 32 17\nINTERNAL 1 (FREE) 0\n44 29 14\n1 1 1 SS\n")
            .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\n" + land + land)
            .package(type, layers)
            .package(solver, settings)
            .package("DRN", "3 0\n3\n1 1 1 50 500\n1 1 2 35 500\n1 1 3 20 500\n")
            .package("RCH", "3 0\n0\nCONSTANT 5e-4\n")
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << type << solver << program.name << m.screen;
        const std::vector<double> heads = m.heads();
        for (int n = 0; n < 6; ++n) EXPECT_NEAR(heads[n], expected[n], 0.006) << type << solver << program.name << n;
      }
}

// The same with layers that are 30 thick, each 50 lower than the one before. 5 a day fall on each place. At these heads each cell passes on
// what it gets, worked out by hand: the last one 15, to its drain. Iterations empty two cells of the sand, of which only the first
// belongs dry; with both, water in the loam would stand 70 above the land.
TEST(WaterTables, ThickLayersOnASteepSlope) {
  const auto row = [](int first) {
    return "INTERNAL 1 (FREE) 0\n" + std::to_string(first) + " " + std::to_string(first - 50) + " " + std::to_string(first - 100) + "\n";
  };
  for (const Program& program : programs) {
    Model m("thick-layers-on-a-slope");
    m.package("DIS", "2 1 3 1 4 2\n0 0\nCONSTANT 50\nCONSTANT 50\n" + row(120) + row(90) + row(60) + "1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\n" + row(120) + row(120))
        .package("LPF", "0 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT .1\nCONSTANT .001\nCONSTANT .01\nCONSTANT .001\n")
        .package("PCG", "200 30 1\n1e-5 1e-4 1 0 0 0 1\n")
        .package("DRN", "3 0\n3\n1 1 1 120 500\n1 1 2 70 500\n1 1 3 20 500\n")
        .package("RCH", "3 0\n0\nCONSTANT .002\n")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << program.name << m.screen;
    const std::vector<double> heads = m.heads();
    const double right[] = {-888, 41.832, 20.03, 79.249, 57.929, 49.690};
    for (int n = 0; n < 6; ++n) EXPECT_NEAR(heads[n], right[n], 2e-3) << program.name << n;
  }
}

// Water stands in clay, and deep down in sand. 0.001·2·100² a day seep from each of 10 cells. Where the sand is two layers, the upper one
// drains and lets it pass all the same.
TEST(WaterTables, WaterSeepsThroughDrainedSand) {
  for (const bool two : {false, true}) {
    Model m("clay-on-sand");
    const std::string layers = two ? "3" : "2", more = two ? " 1" : "", zero = two ? " 0" : "";
    const std::string first = "INTERNAL 1 (FREE) -1\n9*1 -1\n", sand = "CONSTANT 10\nCONSTANT 1\n";
    m.package("DIS", layers + " 1 10 1 4 2\n0 0" + zero + "\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nCONSTANT 25\n" +
                         (two ? "CONSTANT 15\n" : "") + "CONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n" + std::string(two ? "CONSTANT 1\n" : "") + first + "-999\nCONSTANT 29\n" +
                             (two ? "CONSTANT 20\n" : "") + "CONSTANT 8\n")
        .package("LPF", "51 -888 0\n1 1" + more + "\n0 0" + zero + "\n1 1" + more + "\n0 0" + zero + "\n0 0" + zero +
                            "\nCONSTANT .01\nCONSTANT .001\n" + sand + (two ? sand : ""))
        .package("DRN", "10 51\n10\n" + [] {
          std::string drains;
          for (int j = 1; j <= 10; ++j) drains += "1 1 " + std::to_string(j) + " 29.5 100\n";
          return drains;
        }())
        .package("RCH", "3 51\n0\nCONSTANT .0025\n")
        .package("PCG", "100 50 1\n1e-5 1e-3 1 0 0 1 1\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    EXPECT_NEAR(m.total("DRAINS"), -50, 1e-2);
    EXPECT_LT(m.worstBalance(), 1e-2);
  }
}

// Steps of up to 20 in a hillside. The thinner of two cells lets little through, so what stands uphill of a shallow cell is deep, and what
// stands uphill of that is shallow again. From the foot up, each head follows from the one below it: all rain has to pass.
TEST(WaterTables, RainRunsDownAHillsideWithSteps) {
  const std::vector<double> bottoms = {88, 88, 68, 63, 58, 38, 37, 37, 25, 20, 20, 0};
  std::ostringstream tops, ground, starts;
  for (std::ostringstream* array : {&tops, &ground, &starts}) *array << "INTERNAL 1 (FREE) -1\n";
  for (const double bottom : bottoms) tops << bottom + 10 << ' ', ground << bottom << ' ', starts << (bottom > 0 ? bottom - 1 : 5) << ' ';
  Model m("steps");
  m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 20\nCONSTANT 20\n" + tops.str() + "\n" + ground.str() + "\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 1 1 1 1 1 1 1 1 -1\n-999\n" + starts.str() + "\n")
      .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
      .package("PCG", "200 30 1\n1e-5 1e-5 1 0 0 3 1\n")
      .package("RCH", "3 51\n0\nCONSTANT 1e-4\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  const std::vector<double> heads = m.heads();
  const auto depth = [&](std::size_t j, double head) { return std::min(head - bottoms[j], 10.); };
  double next = 5;
  for (std::size_t j = bottoms.size() - 1; j-- > 0;) {
    const double rain = 1e-4 * 400 * static_cast<double>(j + 1), below = depth(j + 1, next);
    double low = std::max(bottoms[j], next), high = 1000;
    for (int halves = 0; halves < 60; ++halves) {
      const double head = (low + high) / 2, b = depth(j, head);
      (10 * 2 * b * below / (b + below) * (head - next) < rain ? low : high) = head;
    }
    EXPECT_NEAR(heads[j], high, 1e-3) << j;
    next = high;
  }
}

// Sand on loam, with a step of 5 in it, and a drain in the lowest layer at its foot. When the sand there is dry, next to nothing enters it from the
// deep water beside it, and all stands 25 higher: then it would stay dry. The steady state is that of full ground, whatever heads it begins with.
TEST(WaterTables, SteadyStateBesideAStep) {
  std::vector<double> first;
  for (const double depth : {0., 7.9}) {
    const auto array = [](double low) { return "INTERNAL 1 (FREE) -1\n" + std::to_string(low) + (" 5*" + std::to_string(low + 5)) + "\n"; };
    std::string starts;
    for (int k = 0; k < 3; ++k) starts += array(20 - depth);
    Model m("step-beside-a-drain");
    m.package("DIS", "3 1 6 1 4 2\n0 0 0\nCONSTANT 100\nCONSTANT 100\n" + array(20) + array(16) + array(14) + array(12) + "1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n-999\n" + starts)
        .package("LPF", "51 -888 0\n1 1 1\n0 0 0\n1 1 1\n0 0 0\n0 0 0\nCONSTANT 20\nCONSTANT .1\nCONSTANT 1\nCONSTANT .01\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", "200 50 1\n1e-5 1e-4 1 0 0 1 1\n")
        .package("RCH", "3 51\n0\nCONSTANT .00233333\n")
        .package("DRN", "1 51\n1\n3 1 1 13.5 100\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::vector<double> heads = m.heads();
    if (first.empty()) first = heads;
    for (std::size_t n = 0; n < heads.size(); ++n) EXPECT_NEAR(heads[n], first[n], 1e-3) << n;
    EXPECT_NEAR(heads[12], 13.5 + 6 * 23.3333 / 100, 1e-3);  // all rain reaches the drain
  }
}

// Knolls and hollows on a hillside of 40 x 40 cells, with 10 of uneven sand on it. From column to column it falls by 30, so what one cell
// passes on says little about the next. All rain reaches the springs at its foot.
TEST(WaterTables, RainRunsDownABroadAndBrokenHillside) {
  constexpr int SIDE = 40;
  std::ostringstream tops, bottoms, sand, springs;
  for (std::ostringstream* array : {&tops, &bottoms, &sand}) *array << "INTERNAL 1 (FREE) -1\n";
  for (int i = 0; i < SIDE; ++i)
    for (int j = 0; j < SIDE; ++j) {
      const double land = 20 + 30 * (SIDE - 1 - j) + 50 * std::sin(2.2 * i) * std::cos(2.2 * j);
      const char* const end = j < SIDE - 1 ? " " : "\n";
      tops << land << end, bottoms << land - 10 << end, sand << 10 * std::exp(2 * std::sin(3.1 * i + j) * std::sin(2.3 * j)) << end;
      if (j == SIDE - 1) springs << "1 " << i + 1 << " 40 " << land - 1 << " 300\n";
    }
  Model m("broken-hillside");
  m.package("DIS", "1 40 40 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\n" + tops.str() + bottoms.str() + "1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\n" + tops.str())
      .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\n" + sand.str() + "CONSTANT 1\n")
      .package("PCG", "200 30 1\n1e-4 1e-2 1 0 0 3 1\n")
      .package("RCH", "3 51\n0\nCONSTANT 0.001\n")
      .package("DRN", "40 51\n40\n" + springs.str())
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_EQ(std::ranges::count(m.heads(), -888), 0);
  EXPECT_LT(m.worstBalance(), 0.1);  // of 10 a day
}

// The same on fewer cells, so steep and uneven that no heads are found for the mean alone. Nearly all water flows as it says, and all arrives.
TEST(WaterTables, RainRunsDownWhereTheMeanHasNoHeads) {
  std::ostringstream tops, bottoms, springs;
  for (std::ostringstream* array : {&tops, &bottoms}) *array << "INTERNAL 1 (FREE) -1\n" << std::setprecision(9);
  for (int i = 0; i < 10; ++i)
    for (int j = 0; j < 10; ++j) {
      const double land = 290 - 30 * j + 20 * std::sin(1.1 * i) * std::cos(2. * j);
      tops << land << (j < 9 ? ' ' : '\n'), bottoms << land - 10 << (j < 9 ? ' ' : '\n');
      if (j == 9) springs << "1 " << i + 1 << " 10 " << land - 1 << " 300\n";
    }
  Model m("very-broken-hillside");
  m.package("DIS", "1 10 10 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\n" + tops.str() + bottoms.str() + "1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\n" + tops.str())
      .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", "200 30 1\n1e-4 1e-2 1 0 0 3 1\n")
      .package("RCH", "3 51\n0\nCONSTANT 1e-4\n")
      .package("DRN", "10 51\n10\n" + springs.str())
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_EQ(std::ranges::count(m.heads(), -888), 0);
  EXPECT_LT(m.worstBalance(), 0.01);  // of 1 a day
  EXPECT_TRUE(m.lists("NO HEADS WERE FOUND THAT FIT THE MEANS")) << m.listing();
}

// Two thin layers on a steep hill. Upper cells fall dry at first, though water belongs into them. They are found wet after all, and
// listed under the heading of their package. Rain on two more columns has no way out: that is told once, though they are tried again.
TEST(WaterTables, CellsThatAreFoundWetAfterAllAreListed) {
  const auto row = [](int first) {
    std::string heads = std::to_string(first) + " " + std::to_string(first - 15);
    for (int j = 0; j < 4; ++j) heads += " " + std::to_string(first - 30);
    return "INTERNAL 1. (FREE) -1\n" + heads + "\n";
  };
  const std::string status = "INTERNAL 1 (FREE) -1\n1 1 1 0 1 1\n";
  const struct {
    std::string type, layers, period;
  } packages[] = {
      {"LPF", "51 -888 0\n1 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT .1\nCONSTANT .001\nCONSTANT .01\nCONSTANT .001\n", "   1"},
      {"BCF6", "51 -888 0 1 1 0\n1 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT 3.333333E-4\nCONSTANT .03\n", "  1"},
      {"HUF2", "51 -888 2 3 0 0\n1 0\n0 0\nSAND\n" + row(50) + "CONSTANT 3\nLOAM\n" + row(47) + "CONSTANT 3\nSAND 1 0\nLOAM 1 0\n"
               "S HK .1 1\nSAND NONE ALL\nL HK .01 1\nLOAM NONE ALL\nV VK .001 2\nSAND NONE ALL\nLOAM NONE ALL\n", "  1"}};
  for (const auto& [type, layers, period] : packages) {
    Model m("thin-layers-on-a-hill");
    m.package("DIS", "2 1 6 1 4 2\n0 0\nCONSTANT 50\nCONSTANT 50\n" + row(50) + row(47) + row(44) + "1 1 1 SS\n")
        .package("BAS6", "FREE\n" + status + status + "-999\n" + row(50) + row(50))
        .package(type, layers)
        .package("DRN", "3 51\n3\n1 1 1 50 500\n1 1 2 35 500\n1 1 3 20 500\n")
        .package("RCH", "3 51\n0\nCONSTANT .0005\n")
        .package("PCG", "200 30 1\n1e-5 1e-4 1 0 0 0 1\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << type << m.screen;
    EXPECT_NEAR(m.heads()[0], 47.39, 0.01) << type;
    const std::string heading = "  LAYER=  1  STEP=  1  PERIOD=" + period + "   (ROW,COL)\n", text = m.listing();
    EXPECT_TRUE(m.lists(heading + "    DRY(  1,  1)")) << type << text;
    EXPECT_TRUE(m.lists(heading + "    WET(  1,  1)")) << type << text;
    const std::string sealed = "CELLS FROM WHICH NO WATER CAN FLOW OUT:       4";
    EXPECT_NE(text.find(sealed), std::string::npos) << type << text;
    EXPECT_EQ(text.find(sealed), text.rfind(sealed)) << type << text;
  }
}

// A bed lets down 1e-4 a day for each meter of head between the sand above it and its lower end at -1, and it rains 4e-4. So the
// sand has 3 m of water, far above the water table. All heads begin at 5.
TEST(WaterTables, RainPerchesOnABed) {
  for (const auto& [solver, settings] : solvers)
    for (const Program& program : programs) {
      Model m("perched-on-a-bed");
      m.package("DIS", "2 1 2 1 4 2\n1 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 13\nCONSTANT 0\nCONSTANT -1\nCONSTANT -13\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 5\nCONSTANT 5\n")
          .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 2\nCONSTANT 1e9\nCONSTANT 1e-4\nCONSTANT 2\nCONSTANT 1e9\n")
          .package("GHB", "1 51\n1\n2 1 1 -8 1000\n")
          .package("RCH", "3 51\n0\nCONSTANT 4e-4\n")
          .package(solver, settings)
          .saveAll();
      ASSERT_EQ(m.run(program.name), 0) << solver << program.name << m.screen;
      EXPECT_NEAR(m.heads().at(0), 3, 1e-3) << solver << program.name;
    }
}

// Between two cells lies a dry one. The upper cell stands alone then, and rain falls on to the lower one, from which 10 a day flow off at 6.
// Its head begins where it would stand without rain.
TEST(WaterTables, RainFallsPastACellThatStandsAlone) {
  const std::string layer = "CONSTANT 1\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n";
  for (const auto& [solver, settings] : solvers) {
    Model m("stands-alone");
    m.package("DIS", "3 1 1 1 4 2\n0 0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 25\nCONSTANT 5\nCONSTANT 5\n")
        .package("LPF", "51 -888 0\n1 1 1\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n" + layer + layer + layer)
        .package("GHB", "1 51\n1\n3 1 1 5 10\n")
        .package("RCH", "3 51\n0\nCONSTANT 1e-3\n")
        .package(solver, settings)
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver << m.screen;
    EXPECT_NEAR(m.heads()[2], 6, 1e-4) << solver;
    EXPECT_LT(m.worstBalance(), 1e-4) << solver;
  }
}

// Wells make the water fall below the upper layer. On their way to that solvers empty cells that would keep some, and each has a way of its own.
TEST(WaterTables, CellsThatKeepWaterWithEverySolver) {
  std::vector<std::vector<double>> found;
  for (const auto& [solver, settings] : {std::pair{"PCG", "300 30 1\n1e-7 1e-4 1 2 0 1 1\n"}, {"SIP", "500 5\n1 1e-7 1 0 1\n"}}) {
    Model m("upper-layer-drains");
    const std::string layer = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-4\nCONSTANT .1\nCONSTANT -1\n";
    m.package("DIS", "2 1 7 3 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 5\nCONSTANT 0\n"
                     "100 4 1.5 TR\n100 4 1.5 TR\n100 4 1.5 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-888\nCONSTANT 7\nCONSTANT 7\n")
        .package("LPF", "51 -777 0\n1 1\n0 0\n1 1\n0 0\n1 1\n1 1 1\n" + layer + layer)
        .package("GHB", "2 51\n2\n2 1 1 7. 1000.\n2 1 7 7. 1000.\n2\n2 1 1 3. 1000.\n2 1 7 3. 1000.\n2\n2 1 1 8. 1000.\n2 1 7 8. 1000.\n")
        .package("WEL", "1 51\n1\n1 1 4 -30.3\n-1\n-1\n")
        .package(solver, settings)
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver << m.screen;
    const std::vector<double> heads = m.headRecords().at(6).values;  // in the third step of the second period
    EXPECT_GT(heads[2], 5) << solver;  // water below it stands at 5.17, above its bottom
    found.push_back(heads);
  }
  for (std::size_t n = 0; n < found[0].size(); ++n) EXPECT_NEAR(found[0][n], found[1][n], 1e-4) << n;
}

// A well in the lower layer wants more than comes to it: its cell is dry. On either side of it all rain stays.
TEST(WaterTables, AWellThatDriesItsCellOnly) {
  const auto row = [](int first, int step) {
    std::string text = "INTERNAL 1. (FREE) -1\n";
    for (int j = 0; j < 4; ++j) text += std::to_string(first - step * j) + " ";
    return text + "\n";
  };
  const struct {
    int first, step, height, K;
    const char* state;
  } hillsides[] = {{35, 5, 3, 1, "wet wet wet wet wet dry wet wet "}, {110, 30, 10, 10, "wet wet dry wet wet dry wet wet "}};
  for (const auto& [first, step, height, K, state] : hillsides) {
    const std::string k = "CONSTANT " + std::to_string(K);
    Model m("well-below-a-hillside");
    m.package("DIS", "2 1 4 1 4 2\n0 0\nCONSTANT 50\nCONSTANT 50\n" + row(first, step) + row(first - height, step) +
                         row(first - 2 * height, step) + "1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\n" + row(first, step) + row(first, step))
        .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + k + "\n" + k + "E-2\n" + k + "E-1\n" + k + "E-2\n")
        .package("DRN", "4 51\n4\n" + [first = first, step = step] {
          std::string drains;
          for (int j = 0; j < 4; ++j)
            drains += "1 1 " + std::to_string(j + 1) + " " + std::to_string(first - step * j) + " 500\n";
          return drains;
        }())
        .package("WEL", "1 51\n1\n2 1 2 -8.5\n")
        .package("RCH", "3 51\n0\nCONSTANT .002\n")
        .package("PCG", "200 30 1\n1e-5 1e-4 1 0 0 0 1\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    std::string found;
    for (const double head : m.heads()) found += head == -888 ? "dry " : head == -999 ? "cut " : "wet ";
    EXPECT_EQ(found, state);
    EXPECT_NEAR(m.total("DRAINS"), -20, 1e-2);
  }
}

// Pumps have drained the upper layer, and now the water below has come back to 8 m above its bottom.
TEST(WaterTables, DryCellsHoldDownTheWaterBelowThem) {
  for (const bool wettable : {false, true}) {
    Model m("pumps-have-stopped");
    m.package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1000 1 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nINTERNAL 1 (FREE) -1\n1 -1\n-999\nCONSTANT 5\nCONSTANT 18\n")
        .package("LPF", "51 -888 0\n1 0\n0 0\n1 1\n0 0\n" + std::string(wettable ? "1 0\n1 1 0\n" : "0 0\n") +
                            "CONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .1\n" + (wettable ? "CONSTANT -.1\n" : "") +
                            "CONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\n")
        .package("PCG", "100 50 1\n1e-5 1e-3 1 0 0 1 1\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    EXPECT_EQ(m.lists("DRY CELLS INTO WHICH THE WATER AROUND THEM WOULD FLOW:       2. THE FIRST IS IN LAYER   1, ROW     1, "
                      "COLUMN     1\n A WETTABLE LAYER LETS IT IN"), !wettable) << m.listing();
  }
}

// Water stands 2 m high in the upper one of two cells, and the lower one is full. A drain at 5 takes so much that the upper cell falls dry
// in the only time step. Its 2 · 0.2 · 100 = 40 go down to the lower cell, which gives 20 for a metre, and so 40 + 20 (10 - h) =
// 20 (h - 5): 8.5. Where that is held at 8, it takes them. Where there is none, a well takes more than there is, and they are lost.
TEST(WaterTables, CellsThatFallDryGiveTheirWaterToThoseBelow) {
  const std::string sand = "CONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT .2\n";
  const struct { const char* type; std::string layers, single; } packages[] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + sand + sand, "51 -888 0\n1\n0\n1\n0\n0\n" + sand},
      {"BCF6", "51 -888 0 0 1 0\n3 3\nCONSTANT 1\nCONSTANT 0\nCONSTANT 100\nCONSTANT 10\nCONSTANT .2\nCONSTANT 0\nCONSTANT 100\nCONSTANT .2\n",
       "51 -888 0 0 1 0\n3\nCONSTANT 1\nCONSTANT 0\nCONSTANT 100\nCONSTANT .2\n"},
      {"HUF2", "51 -888 1 4 0 0\n1 1\n0 0\nSAND\nCONSTANT 20\nCONSTANT 20\nSAND 1 0\nH HK 100 1\nSAND NONE ALL\nV VK 100 1\nSAND NONE ALL\n"
               "S SS 0 1\nSAND NONE ALL\nY SY .2 1\nSAND NONE ALL\n", ""}};
  for (const auto& [type, layers, single] : packages)
    for (const Program& program : programs)
      for (const char* below : {"1", "-1", ""}) {
        const bool held = *below == '-', alone = *below == 0;
        if (alone && single.empty()) continue;
        const std::string what = std::string(type) + below + program.name;
        Model m("drained-" + what);
        m.package("DIS", alone ? "1 1 1 1 0 0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\n1000 1 1 TR\n"
                               : "2 1 1 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1000 1 1 TR\n")
            .package("BAS6", "FREE\nCONSTANT 1\n" + std::string(alone ? "" : "CONSTANT ") + below + "\n-999\nCONSTANT 12\n" +
                                 (alone ? "" : held ? "CONSTANT 8\n" : "CONSTANT 12\n"))
            .package(type, alone ? single : layers)
            .package("PCG", "100 30 1\n" + program.closure + "\n")
            .saveAll();
        if (alone) m.package("WEL", "1 51\n1\n1 1 1 -1\n");
        else if (!held) m.package("DRN", "1 51\n1\n2 1 1 5 .02\n");
        ASSERT_EQ(m.run(program.name), 0) << what << m.screen;
        EXPECT_EQ(m.heads().at(0), -888) << what;
        EXPECT_EQ(m.lists("WITH NONE BELOW THEM TO TAKE THEIR WATER:       1. THE FIRST IS IN LAYER   1, ROW     1, COLUMN     1\n"
                          " A VOLUME OF   40.000     IS LOST"), alone) << what << m.listing();
        if (alone) continue;
        EXPECT_NEAR(m.heads().at(1), held ? 8 : 8.5, 1e-4) << what;
        EXPECT_NEAR(m.total("STORAGE"), held ? .04 : .07, 1e-6) << what;
        EXPECT_NEAR(m.total("FLOW LOWER FACE"), .04, 1e-6) << what;
        EXPECT_LT(m.worstBalance(), 1e-4) << what;
      }
}

// A well empties its cell, so the heads are searched for, and dry cells get water meanwhile. Beside it lies loam that rain would fill. But it is
// dry, and water that stands 2 below its bottom doesn't make it wet: rain goes on to the lower cell, which passes it on to a lake of 8.
TEST(WaterTables, ASearchWetsNoCellsThatStayDryByTheirRule) {
  for (const auto& [solver, settings] : solvers) {
    Model m("dry-loam-beside-a-well");
    m.package("DIS", "2 1 3 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1000 1 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 0 1\nINTERNAL 1 (FREE) -1\n0 0 1\n-999\nINTERNAL 1. (FREE) -1\n12 0 5\nCONSTANT 8\n")
        .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 0\nCONSTANT .2\n"
                        "INTERNAL 1. (FREE) -1\n0 0 -1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\nCONSTANT .2\n")
        .package("WEL", "1 51\n1\n1 1 1 -2\n")
        .package("RCH", "3 51\n0\nCONSTANT .01\n")
        .package("GHB", "1 51\n1\n2 1 3 8 1000\n")
        .package(solver, settings)
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver << m.screen;
    EXPECT_EQ(m.heads().at(2), -888) << solver;
    EXPECT_NEAR(m.heads().at(5), 8.001, 1e-5) << solver;
  }
}

// Sand lets 20 a day fall from a cell, however little water stands in it. Of 14 a day that rain brings, nothing stays: each
// iteration leaves 0.7 of the 8 m before, and the cell has to be dry soon. The cell below then passes on all rain to a lake of 8.
TEST(WaterTables, ACellThatDrainsIsSoonDry) {
  const char* const properties[][2] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1\nCONSTANT .001\n"},
      {"HUF2", "51 -888 1 2 0 0\n1 1\n0 0\nSAND\nCONSTANT 20\nCONSTANT 20\nSAND 1 0\nH HK 1 1\nSAND NONE ALL\n"
               "V VK .001 1\nSAND NONE ALL\n"}};
  for (const auto& [type, layers] : properties)
    for (const Program& program : programs) {
      Model m("drained-sand");
      m.package("DIS", "2 1 1 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 8\n")
          .package(type, layers)
          .package("PCG", "36 30 1\n1e-7 1e-3 1 0 0 1 1\n")
          .package("GHB", "1 51\n1\n2 1 1 8 20\n")
          .package("RCH", "3 51\n0\nCONSTANT 1.4e-3\n")
          .saveAll();
      ASSERT_EQ(m.run(program.name), 0) << type << m.screen;
      EXPECT_EQ(m.heads()[0], -888) << type << program.name;
      EXPECT_NEAR(m.heads()[1], 8.7, 1e-3) << type << program.name;
    }
}

// Here rain belongs to the upper layer alone: it would be lost on a dry cell. So a film lets all 14 a day through, and waits for more in
// a month without any.
TEST(WaterTables, RainPassesADrainedCellThatAloneGetsIt) {
  for (const auto& [solver, settings] : solvers)
    for (const Program& program : programs) {
      Model m("rain-on-drained-sand");
      m.package("DIS", "2 1 1 3 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n"
                       "1 1 1 SS\n30 3 1 TR\n30 3 1 TR\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 8\n")
          .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1e-5\nCONSTANT .001\n"
                          "CONSTANT 1\nCONSTANT .001\nCONSTANT 1e-5\nCONSTANT .001\n")
          .package(solver, settings)
          .package("GHB", "1 51\n1\n2 1 1 8 100\n-1\n-1\n")
          .package("RCH", "1 51\n0\nCONSTANT 1.4e-3\n0\nCONSTANT 0\n0\nCONSTANT 1.4e-3\n")
          .saveAll();
      ASSERT_EQ(m.run(program.name), 0) << solver << program.name << m.screen;
      EXPECT_NEAR(m.heads().at(1), 8.14, 1e-3) << solver << program.name;
    }
}

// The same rain falls on a no-flow cell beside it, too. That could become wet, but no water comes near.
TEST(WaterTables, RainFillsNoCellOutsideOfTheModel) {
  Model m("rain-outside");
  m.package("DIS", "2 1 2 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 0\nINTERNAL 1 (FREE) -1\n1 0\n-999\nCONSTANT 9\nCONSTANT 8\n")
      .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT .1\nCONSTANT 1\nCONSTANT .001\n")
      .package("PCG", "50 30 1\n1e-6 1e-6 1 0 0 1 1\n")
      .package("GHB", "1 51\n1\n2 1 1 8 100\n")
      .package("RCH", "1 51\n0\nCONSTANT 1.4e-3\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_LT(m.heads().at(1), 0);
  EXPECT_NEAR(m.heads().at(2), 8.14, 1e-3);
}

// Rain on a hillside of 9 cells, each 5 lower than the one before, brings 1 a day to each. All of it reaches the brook, though
// the heads of the first iteration are far below the bottoms, and also where those are that the model starts with. With the
// logarithmic mean of transmissivities water gets as thin as 3 mm above deeper water.
TEST(WaterTables, RainRunsDownAHillside) {
  const char* const patient[][2] = {{"PCG", "50 50 1\n1e-6 1e-5 1 0 0 1 1\n"}, {"SIP", "500 5\n1 1e-6 1 0 0\n"},
                                    {"SOR", "500\n1 1e-6 0\n"}, {"DE4", "50 0 0 0\n3 0 1 1e-6 0\n"}};
  const char* const starts[] = {"CONSTANT 60", "CONSTANT 0"};
  const char* const periods[][2] = {{"1 1 1 SS\n", ""}, {"1e9 1 1 TR\n", "CONSTANT 1e-5\nCONSTANT .1\n"}};
  const std::string land = "INTERNAL 1 (FREE) -1\n55 50 45 40 35 30 25 20 15 10\n";
  const struct {
    std::string type, layer;
    bool logarithmic = false;
  } properties[] = {{"LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n"},
                    {"LPF", "51 -888 0\n1\n1\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n", true},
                    {"BCF6", "51 -888 0 1 1 0\n21\nCONSTANT 1\nCONSTANT 10\n", true},
                    {"HUF2", "51 -888 1 2 0 0\n1\n0\nSAND\n" + land +
                                 "CONSTANT 20\nSAND 1 0\nH HK 10 1\nSAND NONE ALL\nV VK 10 1\nSAND NONE ALL\n"}};
  const auto expectAllRain = [&](const auto& sand, const char* start, const auto& period, const auto& solver, const Program& program) {
    Model m("hillside");
    m.package("DIS", "1 1 10 1 0 0\n0\nCONSTANT 50\nCONSTANT 50\n" + land +
                     "INTERNAL 1 (FREE) -1\n35 30 25 20 15 10 5 0 -5 -10\n" + std::string(period[0]))
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 1 1 1 1 1 1 -1\n-999\n" + std::string(start) + "\n")
        .package("CHD", "1\n1\n1 1 10 9 9\n")
        .package(sand.type, sand.layer + std::string(period[1]))
        .package(solver[0], solver[1])
        .package("RCH", "3 51\n0\nCONSTANT 4e-4\n")
        .saveAll();
    const std::string about = sand.layer + start + solver[0] + program.name + period[0];
    ASSERT_EQ(m.run(program.name), 0) << about << m.screen;
    const auto h = m.heads();
    for (int j = 0; j < 9; ++j) {
      const double b = h[j] - (35 - 5 * j), next = h[j + 1] - (30 - 5 * j);
      const double mean = sand.logarithmic ? (next - b) / std::log(next / b) : 2 * b * next / (b + next);
      EXPECT_NEAR(10 * mean * (h[j] - h[j + 1]), j + 1, 1e-3) << about;
    }
  };
  for (const Program& program : programs)
    for (const auto& solver : patient) {
      for (const auto& sand : properties)
        for (const char* start : starts) expectAllRain(sand, start, periods[0], solver, program);
      expectAllRain(properties[0], starts[0], periods[1], solver, program);
    }
}

// Little water lies on a steep slope, and runs off in the first iteration. Rain would keep a film there, thinner than a thousandth of the cell. With too
// few iterations one stays dry, and that is told.
TEST(WaterTables, AFilmOfRainOnASteepSlope) {
  for (const int iterations : {100, 3}) {
    Model m("film-on-a-slope");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nINTERNAL 1 (FREE) 0\n20 15 10\nINTERNAL 1 (FREE) 0\n10 5 0\n100 1 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nINTERNAL 1 (FREE) 0\n10.1 5.5 .5\n")
        .package("LPF", "51 -888 0\n1\n2\n1\n0\n0\nCONSTANT 200\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .1\n")
        .package("PCG", std::to_string(iterations) + " 30 1\n1e-6 1e-6 1 0 0 1 1\n")
        .package("GHB", "1 51\n1\n1 1 3 .5 100\n")
        .package("RCH", "3 51\n0\nCONSTANT .001\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    EXPECT_EQ(m.heads().at(0) > 10, iterations == 100);
    EXPECT_EQ(m.lists("1 CELLS STAY DRY IN THIS TIME STEP: THE WATER AROUND THEM SHOULD MAKE THEM WET"), iterations < 100) << m.listing();
  }
}

// Rain on eight cells of broken ground brings 0.8 a day to each. In a corner it has to leave over a ridge that lies higher than the water
// behind it would like to stand, and over thin water below cliffs. All of it reaches the spring at the other corner.
TEST(WaterTables, RainRunsOverCliffs) {
  for (const Program& program : programs) {
    Model m("cliffs");
    m.package("DIS", "1 2 4 1 4 2\n0\nCONSTANT 20\nCONSTANT 20\nINTERNAL 1 (FREE) -1\n95 69 63 52\n102 97 52 52\n"
                     "INTERNAL 1 (FREE) -1\n89 55 40 44\n99 90 48 34\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nINTERNAL 1 (FREE) -1\n95 69 63 52\n102 97 52 52\n")
        .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nINTERNAL 1 (FREE) -1\n5 1 5 5\n5 5 20 1\nCONSTANT 1\n")
        .package("PCG", "200 30 1\n1e-4 1e-4 1 0 0 1 1\n")
        .package("RCH", "3 51\n0\nCONSTANT 0.002\n")
        .package("DRN", "1 51\n1\n1 2 4 35 1000\n")
        .saveAll();
    ASSERT_EQ(m.run(program.name), 0) << program.name << m.screen;
    EXPECT_NEAR(m.heads()[7], 35 + 8 * 0.8 / 1000, 1e-5) << program.name;
    EXPECT_LT(m.worstBalance(), 1e-3) << program.name;
  }
}

// Four columns on a slope have no outlet but their plants, whose roots end below the upper layer. What rains on the dry cells uphill is for the
// layer below them, and all of it is drunk: the plants take as much as the depth of the water tables asks for.
TEST(WaterTables, PlantsDrinkFromBelowDryCells) {
  struct Case {
    const char* bottom;  // of the lowest layer
    double rain, need, roots;
  };
  for (const Case& c : {Case{"21 16 11 6", 2e-3, 6e-3, 3}, Case{"29 24 19 14", 3e-3, 6e-3, 4}})
    for (const Program& program : programs) {
      const std::string grid = "INTERNAL 1 (FREE) -1\n", land = grid + "35 30 25 20\n";
      std::ostringstream rain, plants;
      rain << "3 51\n0\nCONSTANT " << c.rain << '\n';
      plants << "3 51\n0 0 0\n" << land << "CONSTANT " << c.need << "\nCONSTANT " << c.roots << '\n';
      Model m("deep-roots");
      m.package("DIS", "3 1 4 1 0 0\n0 0 0\nCONSTANT 10\nCONSTANT 10\n" + land + grid + "33 28 23 18\n" + grid + "31 26 21 16\n" + grid +
                           c.bottom + "\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 0\nCONSTANT 0\nCONSTANT 0\n")
          .package("LPF", "51 -888 0\n1 1 1\n0 0 0\n1 1 1\n0 0 0\n0 0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
          .package("PCG", "200 30 1\n1e-6 1e-6 1 0 0 1 1\n")
          .package("RCH", rain.str())
          .package("EVT", plants.str())
          .saveAll();
      ASSERT_EQ(m.run(program.name), 0) << program.name << m.screen;
      const auto h = m.heads();
      double drunk = 0;
      for (int j = 0; j < 4; ++j) {
        int n = j;
        while (n < 8 && h.at(n) == -888) n += 4;
        drunk += c.need * std::clamp(1 - (35 - 5 * j - h.at(n)) / c.roots, 0., 1.);
      }
      EXPECT_NEAR(drunk, 4 * c.rain, 1e-6) << program.name << c.rain;
    }
}

// Two cells of six lie so high that they are dry from the first iteration on, and one between them is a no-flow cell. Rain brings 10
// a day to each cell, and a river would bring 2·(35 − 32) to the first of the two. A stream keeps what it has, and the lake beside
// the other one lies too low to bring anything. It is told once, and again when a second river brings nothing.
TEST(WaterTables, WaterForDryCellsIsTold) {
  const std::string stream = "         1         1         0         0         0         0         0         0\n",
                    reach = "    1    1    4    1    1              5   35.0000    2.0000   31.0000   32.0000\n";
  for (const char* option : {"1", "3"}) {
    Model m("dry-cells");
    m.package("DIS", "1 1 6 3 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 40\nINTERNAL 1 (FREE) -1\n0 0 0 30 30 30\n1 2 1 TR\n1 1 1 TR\n1 1 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 1 0 1\n-999\nCONSTANT 10\n")
        .package("LPF", "51 -999 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT 0.1\n")
        .package("PCG", "50 50 1\n1e-6 1e-5 1 0 0 1 1\n")
        .package("RCH", std::string(option) + " 51\n0\nCONSTANT 1e-3\n-1\n-1\n")
        .package("RIV", "2 51\n1\n1 1 4 35 2 32\n-1\n2\n1 1 4 35 2 32\n1 1 6 35 2 32\n")
        .package("GHB", "1 51\n1\n1 1 6 29 2\n-1\n-1\n")
        .package("STR", stream + "         1         0         0\n" + reach + "        -1         0         0\n        -1         0         0\n")
        .saveAll(false, 3, 2);
    ASSERT_EQ(m.run(), 0) << m.screen;
    std::string told;
    std::istringstream listing(m.listing());
    for (std::string line; std::getline(listing, line);)
      if (line.find("DRY OR CUT-OFF") != std::string::npos || line.find("IS LOST") != std::string::npos) told += line + "\n";
    const std::string place = ". THE FIRST IS IN LAYER   1, ROW     1, COLUMN     4\n", cells = " ***WARNING***  DRY OR CUT-OFF CELLS THAT GET NO WATER FROM ";
    const std::string first = cells + "RIV:       1" + place + " A RATE OF   6.0000     IS LOST, 100.0 PERCENT OF ALL\n" +
                               cells + "RCH:       2" + place + " A RATE OF   20.000     IS LOST,  40.0 PERCENT OF ALL\n" +
                               cells + "STR:       1" + place;
    EXPECT_EQ(told, first + cells + "RIV:       2" + place + " A RATE OF   12.000     IS LOST, 100.0 PERCENT OF ALL\n") << option;
  }
}

// From a thin cell on a bank water runs down to a lake, 10 deep. With a head of 12 it is 1 thick, conducts 2·1·10/(1 + 10) and
// passes on 40/11, which a spring brings. But the thickness is that of the last iteration: after 0.1 the equation wants a
// head far above the top, and from there 0.1 again.
TEST(WaterTables, AThinCellOnASlope) {
  const char* const properties[][2] = {{"LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n"},
                                       {"BCF6", "51 -888 0 1 1 0\n3\nCONSTANT 1\nCONSTANT 1\n"}};
  for (const auto& [type, layers] : properties)
    for (const auto& [solver, settings] : solvers)
      for (const Program& program : programs) {
        Model m("bank");
        m.package("DIS", "1 1 2 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 13\nINTERNAL 1 (FREE) -1\n11 0\n1 1 1 SS\n")
            .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 -1\n-999\nINTERNAL 1 (FREE) -1\n13 10\n")
            .package(type, layers)
            .package(solver, settings)
            .package("WEL", "1 51\n1\n1 1 1 3.636363636\n")
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << type << solver << m.screen;
        EXPECT_NEAR(m.heads().at(0), 12, 1e-3) << type << solver << program.name;
        EXPECT_LT(m.worstBalance(), 1e-4) << type << solver << program.name;
      }
}

// What a unit has to tell above a water table: cells of 10 × 10 × 10, heads of 18 in the upper ones, of 12 and of 4 in the
// lower ones. Where the lower cell isn't full, water falls on its water table: 0.2 a day flow through 4 m of sand, which
// conducts 0.1, down to 10. What lies in the upper half of such a cell has its head, however badly it conducts.
TEST(WaterTables, HeadsAndFlowsByUnit) {
  struct Case {
    const char *units, *VK;        // tops and thicknesses; of the second unit
    std::vector<double> heads[3];  // by unit, in both columns
    std::vector<double> down;      // out of the first unit
  };
  const Case cases[] = {
      // A unit that reaches into the lower cells: its middle is 1.5 below that of the upper ones. Through full cells flow
      // 6 / (4/.1 + 3/.1 + 2/1) = 1/12.
      {"A\nCONSTANT 20\nCONSTANT 13\nB\nCONSTANT 7\nCONSTANT 7\nC\nCONSTANT 0\nCONSTANT 0\n", "1",
       {{18 - 1.5 / 1.2, 15}, {12 - 1.5 / 12, 3.7}, {-999, -999}}, {-100 / 12., -20}},
      // Clay in the upper halves of the lower cells takes all of the difference where the cell is full.
      {"A\nCONSTANT 20\nCONSTANT 10\nB\nCONSTANT 10\nCONSTANT 4\nC\nCONSTANT 6\nCONSTANT 6\n", "1e-9",
       {{18, 18}, {15, 4}, {12, 3.6}}, {0, -20}},
  };
  for (const Case& c : cases) {
    Model m("units-above-a-water-table");
    m.package("DIS", "2 1 2 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE CHTOCH\nCONSTANT -1\nCONSTANT -1\n-999\nCONSTANT 18\nINTERNAL 1 (FREE) -1\n12 4\n")
        .package("HUF2", "51 -888 3 4 52 53\n1 1\n0 0\n" + std::string(c.units) +
                             "ALL 1 0\nH HK 1 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\nVA VK .1 1\nA NONE ALL\nVB VK " + c.VK +
                             " 1\nB NONE ALL\nVC VK 1 1\nC NONE ALL\n")
        .package("PCG", "9 30 1\n1e-9 1e-9 1 0 0 1 1\n")
        .entry("DATA(BINARY) 52 heads-by-unit.bin REPLACE")
        .entry("DATA(BINARY) 53 flows-by-unit.bin REPLACE")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    const Saved heads = m.headRecords("heads-by-unit.bin").at(0);
    for (std::size_t u = 0; u < 3; ++u)
      for (std::size_t n = 0; n < 2; ++n) EXPECT_NEAR(heads.values.at(2 * u + n), c.heads[u][n], 1e-5) << u << n << c.VK;
    for (const Saved& s : m.flowRecords("flows-by-unit.bin")) {
      if (s.text != "FLOW LOWER FACE") continue;
      for (std::size_t n = 0; n < 2; ++n) EXPECT_NEAR(s.values.at(n), c.down[n], 1e-5) << n << c.VK;
    }
  }
}

}  // namespace

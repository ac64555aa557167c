#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <numbers>

#include "models/model.h"

// Clay that is squeezed when the head falls: interbeds without and with delay, and below a water table.

namespace {

const std::string tight = "200 30 1\n1e-9 1e-6 1 2 1 0 1\n";

// Two equal cells of 10 · 10 with equal wells, so that nothing flows between them: a model of one cell, to be worked by hand.
// Each of the three periods is a day long.
struct Twins : Model {
  Twins(const std::string& name, double rate3) : Model("subsidence-" + name) {
    package("DIS", "1 1 2 3 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n1 1 1 TR\n1 1 1 TR\n1 1 1 TR\n");
    package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n");
    package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n").package("PCG", tight);
    const std::string well = "2 0\n1 1 1 -1\n1 1 2 -1\n", last = std::to_string(rate3);
    package("WEL", "2 51\n" + well + well + "2 0\n1 1 1 " + last + "\n1 1 2 " + last + "\n");
    entry("DATA(BINARY) 60 sinking.bin REPLACE").entry("DATA(BINARY) 61 more.bin REPLACE");
  }
  // A value of the first cell in each record of a file.
  std::vector<double> first(const std::string& file) const {
    std::vector<double> all;
    for (const Saved& s : headRecords(file)) all.push_back(s.values[0]);
    return all;
  }
};

void expectNear(const std::vector<double>& values, const std::vector<double>& expected, double error, const char* what) {
  ASSERT_EQ(values.size(), expected.size()) << what;
  for (std::size_t n = 0; n < expected.size(); ++n) EXPECT_NEAR(values[n], expected[n], error) << what << " " << n;
}

const std::string clay = "CONSTANT 8\nCONSTANT 1e-3\nCONSTANT 1e-2\nCONSTANT 0\n";
// The flags of an output record, those that are wanted set.
std::string flags(std::initializer_list<int> wanted, int count) {
  std::string s;
  for (int n = 1; n <= count; ++n) s += std::ranges::find(wanted, n) != wanted.end() ? " 1" : " 0";
  return s + "\n";
}
const std::string subOnly = "0 60 0 0 0 0 0 0 0 0 0 0\n1 3 1 1" + flags({2}, 13);

}  // namespace

// The clay has borne a head of 8. It gives 0.1 for a meter above that and 1 below: 0.1 · 2 + 1 · 0.8 is the first day's water.
TEST(Subsidence, InterbedsByHand) {
  for (const bool sub : {false, true}) {
    Twins m(sub ? "sub" : "ibs", 1);
    if (sub) m.package("SUB", "51 1 1 0 0 0 0 0 0 0 0\n1\n" + clay + subOnly);
    else
      m.package("IBS", "        51         1\n 1\n" + clay + "         0         0         0        60         0         0\n" +
                           "         0         0         0         1         0         0\n"
                           "         0         0         0         1         0         0\n"
                           "         0         0         0         1         0         0\n");
    m.saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    expectNear(m.first("heads.bin"), {7.2, 6.2, 16.2}, 1e-7, "heads");
    expectNear(m.first("sinking.bin"), {.01, .02, .01}, 1e-9, "subsidence");
    EXPECT_LT(m.worstBalance(), 1e-6);
  }
}

// Stress grows as the head falls, and storage falls as stress grows. The numbers are worked by hand.
TEST(Subsidence, WaterTableStresses) {
  const std::string arrays = "CONSTANT 30\nCONSTANT 1.7\nCONSTANT 2\nCONSTANT 5\n";
  const std::string output = "0 60 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 61 0 0 0 0 0 0 0 0\n1 3 1 1" + flags({2, 18}, 26);
  const std::string controls = "\n1\n0 0 0 0 0 0 0 0 0 0\n";
  Twins m("swt", -1);
  m.package("SWT", "51 1 1 0 0 1 0" + controls + arrays + "CONSTANT .01\nCONSTANT .1\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" + output).saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  expectNear(m.first("heads.bin"), {7.697413, 5.182751, 2.436479}, 2e-6, "heads");
  expectNear(m.first("sinking.bin"), {.01, .02, .03}, 1e-8, "subsidence");
  expectNear(m.first("more.bin"), {32.302587, 34.817249, 37.563521}, 2e-6, "effective stress");
  EXPECT_LT(m.worstBalance(), 1e-6);

  Twins storages("swt-storages", -1);
  storages.package("SWT", "0 1 1 0 0 1 1" + controls + arrays + "CONSTANT 1e-4\nCONSTANT 1e-3\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" + output).saveAll();
  ASSERT_EQ(storages.run(), 0) << storages.screen;
  expectNear(storages.first("heads.bin"), {8, 5.84, 3.5072}, 1e-6, "heads from storages");

  Twins voids("swt-voids", -1);
  voids.package("SWT", "0 1 1 0 1 1 0" + controls + arrays + "CONSTANT .01\nCONSTANT .1\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" +
                "0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 60 0 61 0 0\n1 3 1 1" + flags({22, 24}, 26)).saveAll();
  ASSERT_EQ(voids.run(), 0) << voids.screen;
  expectNear(voids.first("sinking.bin"), {.996, .992, .988}, 1e-9, "void ratio");
  expectNear(voids.first("more.bin"), {4.99, 4.98, 4.97}, 1e-9, "thickness");
}

// The weight of each layer with a water table in the first one: 4 m of moist ground and 6 m of ground full of water below a load
// of 3, and then 20 m more of that. Water bears a part of it as high as it stands above the bottom.
TEST(Subsidence, WeightBelowAWaterTable) {
  Model m("subsidence-weight");
  m.package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\nCONSTANT -30\n1 1 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1\nCONSTANT 1\n-999\nCONSTANT -4\nCONSTANT -4\n")
      .package("LPF", "0 -888 0\n1 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\n")
      .package("PCG", tight)
      .package("SWT", "0 1 1 0 0 1 0\n2\n0 0 0 0 0 0 0 0 0 0\nCONSTANT 3\nCONSTANT 1.7\nCONSTANT 2\nCONSTANT 5\nCONSTANT .01\nCONSTANT .1\n"
                      "CONSTANT 1\nCONSTANT 0\nCONSTANT 0\nCONSTANT 0\n0 0 0 0 0 0 0 0 0 0 0 0 0 60 0 0 0 61 0 0 0 0 0 0 0 62\n1 1 1 1" +
                      flags({14, 18, 26}, 26))
      .entry("DATA(BINARY) 60 weight.bin REPLACE").entry("DATA(BINARY) 61 effective.bin REPLACE")
      .entry("DATA(BINARY) 62 middle.bin REPLACE").saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const auto second = [&](const char* file) {
    std::vector<double> values;
    for (const Saved& s : m.headRecords(file)) for (std::size_t n = 1; n < s.values.size(); n += 2) values.push_back(s.values[n]);
    return values;
  };
  expectNear(second("weight.bin"), {21.8, 61.8}, 1e-6, "weight");
  expectNear(second("effective.bin"), {15.8, 35.8}, 1e-6, "effective stress");
  expectNear(second("middle.bin"), {-7, -20}, 1e-6, "middle of the water");
}

// Clay in a layer that is dry at first, and gets water later: it takes up what its elastic storage has room for, and no more.
TEST(Subsidence, DryClayGetsWater) {
  const std::string sub = "CONSTANT 5\nCONSTANT 1e-3\nCONSTANT 1e-2\nCONSTANT 0\n";
  const std::string swtOutput = "0 60 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0\n1 2 1 9" + flags({2}, 26);
  std::string steps;
  for (int n = 0; n < 5; ++n) steps += "         0         0         0         1         0         0\n";
  const struct { const char* package; std::string text; } cases[] = {
      {"IBS", "        51         1\n 1 0\n" + sub + "         0         0         0        60         0         0\n" + steps},
      {"SUB", "51 1 1 0 0 0 0 0 0 0 0\n1\n" + sub + "0 60 0 0 0 0 0 0 0 0 0 0\n1 2 1 9" + flags({2}, 13)},
      {"SUB", "51 1 0 1 1 5 0 1 1 0 0\n1\nCONSTANT 1\n1e-3 1e-3 1e-2\nCONSTANT 5\nCONSTANT 5\nCONSTANT 0\nCONSTANT 1\nCONSTANT 1\n"
              "0 60 0 0 0 0 0 0 0 0 0 0\n1 2 1 9" + flags({2}, 13)},
      {"SWT", "51 1 1 0 0 1 0\n1\n0 0 0 0 0 0 0 0 0 0\nCONSTANT 3\nCONSTANT 1.7\nCONSTANT 2\nCONSTANT 5\nCONSTANT .01\nCONSTANT .1\nCONSTANT 1\n"
              "CONSTANT 0\nCONSTANT 0\nCONSTANT 0\n" + swtOutput}};
  int number = 0;
  for (const auto& c : cases) {
    Model m("subsidence-dry" + std::to_string(++number));
    const std::string layer = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .1\nCONSTANT -.1\n";
    m.package("DIS", "2 1 3 2 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n50 5 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 5\nCONSTANT 5\n")
        .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n1 1\n.5 1 0\n" + layer + layer)
        .package("PCG", "500 30 1\n1e-7 1e-4 1 2 0 0 1\n").package("GHB", "3 51\n3\n2 1 1 -5 100\n2 1 2 -5 100\n2 1 3 -5 100\n"
                                                                     "3\n2 1 1 8 100\n2 1 2 8 100\n2 1 3 8 100\n")
        .package(c.package, c.text).entry("DATA(BINARY) 60 sinking.bin REPLACE").saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_EQ(m.headRecords().front().values[0], -888) << c.package;
    EXPECT_NEAR(m.heads()[0], 8, .1) << c.package;
    EXPECT_LT(m.worstBalance(), 1e-4) << c.package;
    for (const Saved& s : m.headRecords("sinking.bin"))
      for (const double d : s.values) EXPECT_LT(std::abs(d), .1) << c.package;
  }
}

// A bed of clay, 10 m thick, in a stiff aquifer whose head is 10 m lower at once. It sinks as the theory of consolidation has
// it. A loose closure criterion makes no difference: beds have their own balance.
TEST(Subsidence, ThickBedsDrainSlowly) {
  const struct { const char* solver; std::string text; } solvers[] = {
      {"PCG", "200 30 1\n1e-9 1e-6 1 2 1 0 1\n"}, {"PCG", "200 30 1\n.01 1 1 2 1 0 1\n"}, {"SIP", "200 5\n1 1e-6 1 0 1\n"}};
  for (const auto& solver : solvers) {
    Model m("subsidence-delay");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n250 100 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 0\n")
        .package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1e5\nCONSTANT 1\nCONSTANT 0\n")
        .package(solver.solver, solver.text)
        .package("SUB", "51 1 0 1 1 20 0 1 0 0 0\n1\nINTERNAL 1 (FREE) -1\n0 1 0\n1e-4 1e-5 1e-3\nCONSTANT 10\nCONSTANT 10\n"
                        "CONSTANT 0\nCONSTANT 10\nCONSTANT 1\n0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 100" + flags({2}, 13))
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    const auto records = m.headRecords("sinking.bin");
    ASSERT_EQ(records.size(), 100u);
    for (const auto& [step, error] : {std::pair{5, .03}, {20, .009}, {100, .003}}) {
      const double T = 1e-4 * 2.5 * step / (1e-3 * 25);
      double U = 1;
      for (int n = 0; n < 100; ++n) {
        const double a = (2 * n + 1) * std::numbers::pi / 2;
        U -= 2 / (a * a) * std::exp(-a * a * T);
      }
      EXPECT_NEAR(records[static_cast<std::size_t>(step) - 1].values[1], .1 * U, error * .1 * U) << solver.text << " step " << step;
    }
    EXPECT_LT(m.worstBalance(), 1e-3);
  }
}

// Two beds, 10 m thick, and a well in sand that gives far less in a step than they do: the heads and the clay are found together,
// whatever the solver. In the end the canals hold the head at 10 − 400 / 50, and both beds are 8 · 0.001 · 10 thinner.
TEST(Subsidence, ThickBedsInPoorSand) {
  const struct { const char* type; std::string text; } solvers[] = {
      {"PCG", "8 30 1\n1e-7 1e-3 1 2 1 0 1\n"}, {"SIP", "60 5\n1 1e-7 1 0 1\n"}, {"SOR", "60\n1 1e-7 1\n"}, {"DE4", "8 0 0 0\n3 0 1 1e-7 1\n"}};
  for (const auto& solver : solvers) {
    Model m(std::string("subsidence-poor-") + solver.type);
    m.package("DIS", "1 1 3 2 4 2\n0\nCONSTANT 1000\nCONSTANT 1000\nCONSTANT 0\nCONSTANT -50\n360 12 1 TR\n1e8 1 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 10\n")
        .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT .5\nCONSTANT .05\nCONSTANT 1e-5\n")
        .package(solver.type, solver.text).package("WEL", "1 51\n1\n1 1 2 -400\n-1\n")
        .package("SUB", "51 1 0 1 1 10 0 1 0 0 0\n1\nINTERNAL 1 (FREE) -1\n0 2 0\n1e-5 1e-5 1e-3\nCONSTANT 10\nCONSTANT 10\n"
                        "CONSTANT 0\nCONSTANT 10\nCONSTANT 1\n0 60 0 0 0 0 0 0 0 0 0 0\n2 2 1 1" + flags({2}, 13))
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").saveAll();
    ASSERT_EQ(m.run(), 0) << solver.type << m.screen;
    EXPECT_LT(m.worstBalance(), 1e-5) << solver.type;
    EXPECT_NEAR(m.heads()[1], 2, 1e-3) << solver.type;
    EXPECT_NEAR(m.headRecords("sinking.bin").back().values[1], .16, 1e-4) << solver.type;
  }
}

// With the option for the thickness under water, clay in a confined layer gives nothing once the head is below its bottom.
TEST(Subsidence, NoWaterBelowTheBottom) {
  Model m("subsidence-below");
  m.package("DIS", "1 1 3 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n1 1 1 TR\n1 1 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT -8\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\n").package("PCG", tight)
      .package("WEL", "1 51\n1\n1 1 2 -80\n1\n1 1 2 -100\n")
      .package("SWT", "51 0 1 1 0 1 0\n1\n0 0 0 0 0 0 0 0 0 0\nCONSTANT 3\nCONSTANT 1.7\nCONSTANT 2\nCONSTANT 5\nCONSTANT .01\nCONSTANT .1\n"
                      "CONSTANT 1\nCONSTANT 0\nCONSTANT 0\nCONSTANT 0\n").saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(m.heads()[1], -8 - 100 / 20., 1e-2);
  EXPECT_EQ(m.total("INTERBED STORAGE"), 0);
}

namespace {

std::vector<double> reals(const std::string& bytes) {
  std::vector<double> all(bytes.size() / sizeof(double));
  std::memcpy(all.data(), bytes.data(), all.size() * sizeof(double));
  return all;
}

// A cell with clay between two constant heads that are 10 m lower than at first.
struct Clay : Model {
  Clay(const std::string& name, double K, int steps, const std::string& sub) : Model("subsidence-" + name) {
    package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n" + std::to_string(steps) + " " +
            std::to_string(steps) + " 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nINTERNAL 1 (FREE) -1\n0 10 0\n")
        .package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT " + std::to_string(K) + "\nCONSTANT 1\nCONSTANT 0\n")
        .package("PCG", tight).package("SUB", sub)
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").entry("DATA(BINARY) 70 beds.bin REPLACE").saveAll();
  }
};

}  // namespace

// Half a bed of 3 m with two nodes, 1 m apart: after a day they have 4 and 6 m, and 0.16 m³ has left each square meter.
TEST(Subsidence, TwoNodesByHand) {
  for (const int beds : {1, 2}) {
    const std::string number = std::to_string(beds);
    Clay m("nodes", 1e8, 1, "51 1 0 1 1 2 0 1 1 70 0\n1\nINTERNAL 1 (FREE) -1\n0 " + number + " 0\n.01 .01 .01\nCONSTANT 10\n"
           "CONSTANT -99\nCONSTANT 0\nCONSTANT 3\nCONSTANT 1\n0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 1" + flags({2}, 13));
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    expectNear(reals(m.read("beds.bin").substr(4)), {4, 6, -99, -99}, 1e-6, "nodes");
    EXPECT_NEAR(m.total("DELAY IB STORAGE"), 0.16 * 100 * beds, 1e-5);
    EXPECT_NEAR(m.headRecords("sinking.bin").back().values[1], 0.16 * beds, 1e-7);
  }
}

// Thick beds that let water through at once are like thin ones with all their storage.
TEST(Subsidence, PermeableBedsHaveNoDelay) {
  const std::string output = "0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 9" + flags({2}, 13);
  Clay thick("thick", 50, 5, "51 1 0 1 1 7 0 1 1 0 0\n1\nINTERNAL 1 (FREE) -1\n0 3 0\n1e7 1e-4 1e-3\nCONSTANT 10\nCONSTANT 8\n"
             "CONSTANT 0\nCONSTANT 2\nCONSTANT 1\n" + output);
  Clay thin("thin", 50, 5, "51 1 1 0 0 0 0 0 0 0 0\n1\nCONSTANT 8\nCONSTANT 6e-4\nCONSTANT 6e-3\nCONSTANT 0\n" + output);
  ASSERT_EQ(thick.run(), 0) << thick.screen;
  ASSERT_EQ(thin.run(), 0) << thin.screen;
  expectNear(thick.heads(), thin.heads(), 1e-6, "heads");
  expectNear(thick.headRecords("sinking.bin").back().values, thin.headRecords("sinking.bin").back().values, 1e-8, "subsidence");
  EXPECT_GT(thin.headRecords("sinking.bin").back().values[1], 0.04);
}

// Both packages for thin beds are the same to the last bit: in three layers, after a steady period, with clay of all kinds.
TEST(Subsidence, InterbedPackagesAgree) {
  unsigned random = 7;
  const auto array = [&](double from, double to) {
    std::ostringstream s;
    s << "INTERNAL 1 (FREE) -1\n";
    for (int i = 0; i < 8; ++i, s << "\n")
      for (int j = 0; j < 9; ++j) s << from + (to - from) * ((random = random * 1664525u + 1013904223u) >> 8) / (1 << 24) << " ";
    return s.str();
  };
  std::string beds;
  for (int system = 0; system < 2; ++system) beds += array(3, 9) + array(1e-5, 1e-3) + array(1e-3, 1e-2) + array(0, .1);
  std::string layer = "CONSTANT 5\nCONSTANT .1\nCONSTANT 1e-5\n";
  std::map<std::string, std::string> results[2];
  for (const bool sub : {false, true}) {
    Model m(sub ? "subsidence-agree-sub" : "subsidence-agree-ibs");
    m.package("DIS", "3 8 9 3 4 2\n0 0 0\nCONSTANT 100\nCONSTANT 50\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\nCONSTANT -30\n"
                     "1 1 1 SS\n30 3 1.3 TR\n60 3 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\n")
        .package("LPF", "51 -1e30 0\n0 0 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n" + layer + layer + layer).package("PCG", tight)
        .package("GHB", "2 51\n2 0\n1 1 1 10 50\n3 8 9 9 80\n-1\n-1\n")
        .package("WEL", "2 51\n1 0\n1 2 2 -5\n2 0\n3 4 5 -300\n1 5 6 -60\n1 0\n3 4 5 100\n");
    if (sub) m.package("SUB", "51 1 2 0 0 0 0 0 0 0 0\n1 3\n" + beds + "0 60 0 61 0 0 0 0 0 62 0 0\n1 3 1 9" + flags({2, 4, 10}, 13));
    else {
      std::string steps;
      for (int n = 0; n < 6; ++n) steps += "         0         0         0         1         1         1\n";
      m.package("IBS", "        51         1\n 1 0 1\n" + beds + "         0         0         0        60        61        62\n" + steps);
    }
    for (const char* file : {"60 sinking.bin", "61 layers.bin", "62 critical.bin"}) m.entry(std::string("DATA(BINARY) ") + file + " REPLACE");
    m.saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_LT(m.worstBalance(), 1e-6);
    results[sub]["heads"] = m.read("heads.bin");
    std::map<std::string, std::vector<double>> last;  // the last values of each file, layer by layer
    for (const char* file : {"sinking.bin", "layers.bin", "critical.bin"}) {
      const std::string all = m.read(file);
      const std::size_t plane = 52 + 72 * sizeof(double);
      results[sub][file] = all.substr(all.size() - (std::string(file) == "sinking.bin" ? 6 : 12) * plane);
      for (std::size_t at = 24; at < results[sub][file].size(); at += plane) results[sub][file].replace(at, 16, 16, ' ');  // its name
    }

    // What the clay has released is what it has lost in height, from what it had lost before.
    double released = 0, volume = 0;
    for (const Saved& s : m.flowRecords()) {
      if (s.text != (sub ? "INST. IB STORAGE" : "INTERBED STORAGE") || s.period == 1) continue;
      const double step = s.period == 2 ? 30 * std::pow(1.3, s.step - 1) / (1 + 1.3 + 1.69) : 20;
      for (const double Q : s.values) released += Q * step;
    }
    const std::vector<Saved> subsidence = m.headRecords("sinking.bin");
    std::istringstream start(beds);
    for (const double d : subsidence.back().values) volume += 5000 * d;
    for (int a = 0; a < 8; ++a) {
      std::string line;
      std::getline(start, line);
      for (int n = 0; n < 72; ++n) {
        double value;
        start >> value;
        if (a % 4 == 3) volume -= 5000 * value;
      }
      std::getline(start, line);
    }
    EXPECT_NEAR(released, volume, 1e-6 * std::abs(volume));
    EXPECT_GT(std::abs(volume), 100);
  }
  for (const auto& [name, bytes] : results[0]) EXPECT_TRUE(bytes == results[1][name]) << name;
}

// A file that is missing is told before the first time step.
TEST(Subsidence, AsksForItsFiles) {
  for (const bool sub : {false, true}) {
    Twins m(sub ? "lost-sub" : "lost-ibs", 1);
    if (sub) m.package("SUB", "0 1 1 0 0 0 0 0 0 0 0\n1\n" + clay + "0 77 0 0 0 0 0 0 0 0 0 0\n1 3 1 1" + flags({2}, 13));
    else {
      const std::string none = "         0         0         0         0         0         0\n";
      m.package("IBS", "         0         1\n 1\n" + clay + "         0         0         0        77         0         0\n" + none +
                none + "         0         0         0         1         0         0\n");
    }
    m.saveAll();
    EXPECT_EQ(m.run(), 1);
    EXPECT_TRUE(m.lists("SUBSIDENCE CAN'T BE SAVED ON UNIT 77")) << m.listing();
    EXPECT_FALSE(m.lists("SOLVING FOR HEAD"));
  }
}

// Ten steps, or five, then five more that begin with what the first have saved.
TEST(Subsidence, RunsGoOnFromRestartRecords) {
  const auto run = [](const std::string& name, int steps, const std::string& heads, const std::string& units,
                      const std::string& beds, const std::string& more) {
    Model m("subsidence-" + name);
    m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n" + std::to_string(steps) + " " +
              std::to_string(steps) + " 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\n" + heads).package("LPF", "0 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-2\n")
        .package("PCG", tight).package("WEL", "2 0\n2\n1 1 1 -5\n1 1 2 -1\n")
        .package("SUB", "0 1 0 1 1 5 0 1 1 " + units + "\n1\nCONSTANT 2\n1e-3 1e-4 1e-3\n" + beds + "CONSTANT 2\nCONSTANT 1\n"
                        "0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 100" + flags({2}, 13))
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").entry(more).saveAll();
    EXPECT_EQ(m.run(), 0) << m.screen;
    return m;
  };
  const std::string start = "CONSTANT 10\nCONSTANT 8\nCONSTANT 0\n";
  const Model whole = run("whole", 10, "CONSTANT 10\n", "70 0", start, "DATA(BINARY) 70 beds.bin REPLACE");
  const Model half = run("half", 5, "CONSTANT 10\n", "70 0", start, "DATA(BINARY) 70 beds.bin REPLACE");
  const std::string last = "INTERNAL 1 (FREE) -1\n" ;
  const auto row = [&](const std::vector<double>& v) {
    std::ostringstream s;
    s.precision(17);
    s << last << v[0] << " " << v[1] << "\n";
    return s.str();
  };
  Model rest = run("rest", 5, row(half.heads()), "70 70", row(half.headRecords("sinking.bin").back().values),
                   "DATA(BINARY) 70 ../" + half.folder.filename().string() + "/beds.bin OLD");
  EXPECT_TRUE(half.read("beds.bin").substr(0, 4) == whole.read("beds.bin").substr(0, 4));  // the run takes the file over
  expectNear(reals(half.read("beds.bin").substr(4)), reals(whole.read("beds.bin").substr(4)), 1e-9, "heads in beds");
  expectNear(rest.heads(), whole.heads(), 1e-9, "heads");
  expectNear(rest.headRecords("sinking.bin").back().values, whole.headRecords("sinking.bin").back().values, 1e-12, "subsidence");

  // A disk that is full at the end of a run doesn't cost it the beds that it began with.
  const std::string beds = half.read("beds.bin");
  std::filesystem::create_symlink("/dev/full", half.folder / "beds.bin.new");
  EXPECT_EQ(rest.run(), 1);
  EXPECT_NE(rest.screen.find("No space left on device"), std::string::npos) << rest.screen;
  EXPECT_TRUE(half.read("beds.bin") == beds);
}

// A model without stress periods only checks its input.
TEST(Subsidence, WithoutStressPeriods) {
  Model m = Model::example("bowl");
  std::string dis = m.read("bowl.dis");
  ASSERT_NE(dis.find("1 21 21 3 "), std::string::npos);
  m.file("bowl.dis", dis.replace(dis.find("1 21 21 3 "), 10, "1 21 21 0 "));
  EXPECT_EQ(m.command("bowl.nam"), 0) << m.screen;
}

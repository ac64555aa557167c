#include <gtest/gtest.h>

#include <cmath>
#include <regex>

#include "models/plume.h"

// Solute that packages bring and take, in whole models.

namespace {

Model cells(const std::string& name, const std::string& rows, const std::string& columns, const std::string& period,
            const std::string& head) {
  Model m(name);
  m.package("DIS", "1 " + rows + " " + columns + " 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n" +
                       period + "\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT " + head + "\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n" +
                          std::string(period.ends_with("TR") ? "CONSTANT 1e-3\n" : ""))
      .package("SIP", "500 5\n1 1e-10 0 .001 0\n");
  return m;
}

}  // namespace

// A tank of one cell holds 250 of water. In each of ten steps 10 of it are replaced by water with a concentration of 2:
// MOC then has 2 (1 - 0.96^n), and ELLAM 2 (1 - (0.98/1.02)^n), whoever brings the water and takes it.
TEST(SoluteSources, Tank) {
  const std::string bringing = "1 0 CBC AUX CONC\n1\n1 1 1 5 2\n", taking = "1 0 CBC\n1\n1 1 1 -5\n",
                    boundary = "1 0 CBC AUX CONC\n1\n1 1 1 0 10 9\n";
  using Files = std::vector<std::pair<std::string, std::string>>;
  const struct { std::string term; Files files; bool closes; } cases[] = {
      {"GENL. HEAD-DEP. BDYS.", {{"GHB", "1 0 CBC AUX CONC\n1\n1 1 1 20 10 2\n"}, {"WEL", taking}}, true},
      {"RIVERS", {{"RIV", "1 0 CBC AUX CONCENTRATION\n1\n1 1 1 20 10 0 2\n"}, {"WEL", taking}}, true},
      {"WELLS", {{"WEL", bringing}, {"GHB", boundary}}, false},
      {"WELLS", {{"WEL", bringing}, {"DRN", "1 0 CBC\n1\n1 1 1 5 10\n"}}, false},
      {"WELLS", {{"WEL", bringing}, {"DRT", "1 0 0 0 CBC\n1\n1 1 1 5 10\n"}}, false},
      {"SPECIFIED FLOW (FHB)",
       {{"FHB", "1 1 0 0 0 1 0\nCONC 0\n15 1 0\n0\n15 1 0\n1 1 1 0 5\n15 1 0\n2\n"}, {"GHB", boundary}}, false},
      {"RECHARGE", {{"RCH", "1 0\n1\nCONSTANT .05\n"}, {"GHB", boundary}}, false}};
  const struct { std::string name; double remains; } methods[] = {{"MOC", 0.96}, {"ELLAM", 0.98 / 1.02}};
  for (const auto& c : cases)
    for (const auto& method : methods) {
      Model m = cells("tank", "1", "1", "20 10 1 SS", "10");
      for (const auto& [type, text] : c.files) m.package(type, text);
      Plume plume(m, {.method = method.name, .subgrid = "1 1 1 1 1 1", .particles = "0 1"});
      plume.file("CRCH", "0\nCONSTANT 2\n");
      ASSERT_EQ(plume.run(), 0) << c.term << m.screen;
      EXPECT_NEAR(plume.last().at(0), 2 * (1 - std::pow(method.remains, 10)), 1e-9) << method.name << c.term;
      EXPECT_NEAR(plume.budget(c.term).at(0), 200, 1e-9);
      const bool closes = c.closes || method.name == "ELLAM";
      EXPECT_LT(std::abs(plume.budget("RESIDUAL").at(0)), closes ? 1e-9 : 4) << method.name << c.term;
    }
}

// Five days of pumping from a closed aquifer take solute, and no concentration changes, wherever its head stands.
TEST(SoluteSources, StorageGivesWaterWithItsSolute) {
  const struct { std::string name; double error; } methods[] = {{"MOC", 1e-12}, {"MOCIMP", 1e-12}, {"ELLAM", 1e-3}};
  for (const auto& [method, error] : methods)
    for (const std::string head : {"20", "11", "10", "8"}) {
      Model m = cells("storage", "5", "5", "10 5 1 TR", head);
      m.package("WEL", "1 0 CBC\n1\n1 3 3 -5\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 5 1 5", .reactions = "0 0 0", .concentrations = "CONSTANT 10",
                      .dispersivities = "CONSTANT 1\nCONSTANT 1\nCONSTANT 1"});
      ASSERT_EQ(plume.run(), 0) << m.screen;
      for (double C : plume.last()) EXPECT_NEAR(C, 10, 10 * error) << method << head;
      EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), 62000, 1e-6 + 500 * error) << method << head;
      EXPECT_NEAR(plume.budget("WELLS").at(1), -500, 1e-9 + 500 * error) << method << head;
      EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 1e-6) << method << head;
    }
}

// The water table falls in the only time step. Half of the solute clings to the rock, and stays there.
TEST(SoluteSources, RockAboveAFallingWaterTableKeepsItsSolute) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m("falling");
    m.package("DIS", "1 5 5 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n10 1 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 8\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .25\n")
        .package("WEL", "1 0 CBC\n1\n1 3 3 -100\n")
        .package("PCG", "200 50 1\n1E-10 1E-10 1 2 1 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 5 1 5", .reactions = "0 0 0", .concentrations = "CONSTANT 10",
                    .dispersivities = "CONSTANT 1\nCONSTANT 1\nCONSTANT 1", .retardation = "CONSTANT 2"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), 40000, 1) << method;  // without the 1000 · 10 that the well has taken
    EXPECT_NEAR(plume.budget("MASS SORBED").at(1), 50000, 1) << method;
    EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 1) << method;
  }
}

// Rain falls on a row of cells, and a well gives clean water to the middle one, where plants take all of it through the top. Solute gathers
// there: 1250 as at the start, however much water goes its short way from the well to the plants.
TEST(SoluteSources, PlantsBesideAWellMakeNoSolute) {
  Model m("plants");
  m.package("DIS", "1 1 5 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n2000 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("RCH", "1 0\n1\nCONSTANT .01\n")
      .package("EVT", "1 0\n1 1 1\nCONSTANT 12\nINTERNAL 1 (FREE) -1\n0 0 .5 0 0\nCONSTANT 4\n")
      .package("WEL", "1 0 CBC AUX CONC\n1\n1 1 3 20 0\n")
      .package("PCG", "200 50 1\n1E-10 1E-10 1 2 1 1 1\n");
  std::string pattern;
  for (int i = 0; i < 20; ++i) pattern += "0 0 " + std::to_string(i / 20. - 0.475) + (i < 19 ? "\n" : "");
  Plume plume(m, {.subgrid = "1 1 1 1 1 5", .particles = "0 -20", .pattern = pattern, .concentrations = "CONSTANT 1"});
  plume.file("CRCH", "0\nCONSTANT 0\n");
  plume.file("BFLX", "1\n1\n0\n");
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), 1250, 0.01 * 1250);
}

// Clean rain falls on a row of cells, and plants in the middle one take it all. Solute spreads against the water that brings it there, and
// nothing is lost or made.
TEST(SoluteSources, PlantsAmidDispersion) {
  for (const std::string method : {"MOC", "MOCIMP"})
    for (const std::string particles : {"0 2", "0 4"}) {
      Model m("thirst");
      m.package("DIS", "1 1 5 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n5000 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n")
          .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
          .package("RCH", "1 0\n1\nCONSTANT .01\n")
          .package("EVT", "1 0\n1 1 1\nCONSTANT 12\nINTERNAL 1 (FREE) -1\n0 0 .5 0 0\nCONSTANT 4\n")
          .package("PCG", "200 50 1\n1E-10 1E-10 1 2 1 1 1\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 5", .reactions = "0 0 0", .particles = particles, .concentrations = "CONSTANT 1",
                      .dispersivities = "CONSTANT 10\nCONSTANT 10\nCONSTANT 10"});
      plume.file("CRCH", "0\nCONSTANT 0\n");
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), 1250, 0.01 * 1250) << method << particles;
    }
}

// 1 mm of water a day passes a film that is 0.2 mm thick, into a full layer below. It takes an hour for that, and no move has to be as
// short.
TEST(SoluteSources, WaterPassesAFilm) {
  for (const char* const method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    Model m("film");
    m.package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n500 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT -1\nCONSTANT 1\n-999\nCONSTANT 10.0002\nCONSTANT 10\n")
        .package("LPF", "0 -888 0\n1 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1e3\nCONSTANT 1\nCONSTANT 1e3\n")
        .package("WEL", "2 0 CBC\n2\n2 1 1 -.1\n2 1 2 -.1\n")
        .package("PCG", "200 50 1\n1E-10 1E-9 1 2 0 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 2 1 1 1 2", .reactions = "0 0 0", .concentrations = "CONSTANT 0\nCONSTANT 0",
                    .zones = "1\n-1 5", .strong = "CONSTANT 0\nCONSTANT 0", .dispersivities = "CONSTANT .01\nCONSTANT .01\nCONSTANT .01",
                    .retardation = "CONSTANT 1\nCONSTANT 1", .porosity = "CONSTANT .25\nCONSTANT .25"});
    ASSERT_EQ(plume.run(), 0) << method << m.screen;
    EXPECT_NEAR(plume.last().at(0), 5, .05) << method;
    const std::string listing = plume.listing(), moves = "THIS TIME STEP  = ";
    EXPECT_LT(std::stoi(listing.substr(listing.find(moves) + moves.size())), 1000) << method;
  }
}

// Water from constant heads has the concentration that CHD or FHB gives it, in each period its own; else its zone's.
TEST(SoluteSources, ConstantHeadsBringSolute) {
  const struct { std::string name, CHD, FHB; double first, second; } cases[] = {
      {"zone", "1 0\n1\n1 1 1 11 11\n-1\n", "", 7, 7},
      {"CHD", "1 AUX CONC\n1\n1 1 1 11 11 2\n1\n1 1 1 11 11 3\n", "", 2, 3},
      {"FHB", "", "2 0 1 1 0 0 1\nCONC 1\n14 1 0\n0 20\n14 1 0\n1 1 1 0 11 11\n14 1 0\n2 4\n", 3, 4}};
  for (const auto& c : cases) {
    Model m("heads");
    m.package("DIS", "1 1 2 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n10 1 1 SS\n10 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1\n-999\nCONSTANT 11\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package(c.FHB.empty() ? "CHD" : "FHB", c.FHB + c.CHD)
        .package("WEL", "1 0 CBC\n1\n1 1 2 -5\n-1\n")
        .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
    Plume plume(m, {.subgrid = "1 1 1 1 1 2", .particles = "0 2", .reports = "-1 0 0 0 0 0 0", .zones = "1\n-1 7"});
    ASSERT_EQ(plume.run(), 0) << c.name << m.screen << plume.listing();
    EXPECT_NEAR(plume.budget("CONSTANT HEAD").at(0), 50 * (c.first + c.second), 1e-6) << c.name;
  }
}

// A well takes all the water that comes to its cell across both ends of the subgrid: no particle leaves. A fifth of the
// water is new after each move.
TEST(SoluteSources, BoundaryWaterEndsInAWell) {
  for (const std::string strong : {"0", "1"}) {
    Model m("pumped");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n50 5 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 11\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("WEL", "1 0 CBC\n1\n1 1 2 -5\n")
        .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
    Plume plume(m, {.subgrid = "1 1 1 1 2 2", .particles = "0 1", .moves = "0.5 0.05 1", .boundary = "CONSTANT 1",
                    .strong = "CONSTANT " + strong});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NEAR(plume.last().at(0), 1 - std::pow(0.8, 5), 1e-9) << strong;
    EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 1e-9) << strong;
  }
}

// A well that has pumped for a year stores water in the next one. What it puts into the ground fills the cells around.
TEST(SoluteSources, WellTurnsRound) {
  Model m("store");
  m.package("DIS", "1 1 21 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n365 1 1 SS\n365 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 19*1 -1\n-999\nCONSTANT 10\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\n")
      .package("WEL", "1 0 CBC AUX CONC\n1\n1 1 11 -5 0\n1\n1 1 11 5 1\n")
      .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
  Plume plume(m, {.subgrid = "1 1 1 1 1 21", .moves = "0.5 0.2 1", .strong = "INTERNAL 1 (FREE) -1\n10*0 1 10*0"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const std::vector<double> C = plume.last();
  for (int j = 8; j <= 12; ++j) EXPECT_GT(C[j], 0.9) << j;  // 1825 of water fill 7.3 cells
  EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 0.05 * 1825);
}

// A row of cells whose water has a concentration of 1. In the middle a ditch takes most of it, or all, from its cell or
// through its bed, and a little rain falls there. Marked as a strong sink or not, it has nearly the same concentration.
TEST(SoluteSources, RainOnADitch) {
  for (const std::string strong : {"0", "1"})
    for (const std::string take : {"20", "40"})
      for (const std::string IFACE : {"0", "6"})
        for (const std::string particles : {"0 1", "0 4"}) {
          Model m("ditch");
          m.package("DIS", "1 1 21 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n400 10 1 SS\n")
              .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 19*1 -1\n-999\nINTERNAL 1 (FREE) -1\n20 19*15 10\n")
              .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
              .package("WEL", "2 0 CBC AUX CONC AUX IFACE\n2\n1 1 11 -" + take + " 0 " + IFACE + "\n1 1 11 .5 0 0\n")
              .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
          Plume plume(m, {.subgrid = "1 1 1 1 1 21", .particles = particles, .moves = "0.7 0.05 1",
                          .reports = "-1 0 0 0 0 0 0", .zones = "1\n-1 1",
                          .strong = "INTERNAL 1 (FREE) -1\n10*0 " + strong + " 10*0"});
          ASSERT_EQ(plume.run(), 0) << m.screen;
          for (const Concentrations& c : plume.records())
            for (double C : c.values) EXPECT_TRUE(C >= 0 && C <= 1 + 1e-9) << C;
          EXPECT_NEAR(plume.last().at(10), 0.99, 0.01) << strong << take << IFACE << particles;
        }
}

// What the brook beside the landfill gets, in kg in each two years: as the guide says with its wall and without it.
TEST(SoluteSources, ExampleOfTheGuide) {
  const auto brook = [](bool wall) {
    Model m = Model::example("landfill");
    const auto remove = [&](const std::string& file, const char* line) {
      m.file(file, std::regex_replace(m.read(file), std::regex(line), ""));
    };
    if (!wall) {
      remove("landfill.nam", "HFB6.*\n");
      remove("landfill.qsl", "CHFB.*\n");
    }
    EXPECT_EQ(m.command("landfill"), 0) << m.screen;
    const std::string listing = m.read("landfill.out");
    const std::regex line("RIVERS = +-(\\S+)");
    std::vector<double> all;
    double before = 0;
    for (std::sregex_iterator in(listing.begin(), listing.end(), line), end; in != end; ++in) {
      const double sum = std::stod((*in)[1]) / 1000;
      all.push_back(sum - before);
      before = sum;
    }
    return all;
  };
  const std::vector<double> with = brook(true), without = brook(false);
  ASSERT_EQ(with.size(), 10u);
  EXPECT_NEAR(with[0] + with[1] + with[2], 87.7, 0.5);
  EXPECT_NEAR(without[0] + without[1] + without[2], 214.4, 0.5);
  // In the end as much as the rain brings: 1 mm a day on 20 cells of 100 m², with 100 g/m³. It comes in particles, so it
  // swings a little.
  const double rain = 0.001 * 20 * 100 * 100 * 730 / 1000;
  for (int n = 5; n < 10; ++n) {
    EXPECT_NEAR(with[n], rain, 0.02 * rain) << n;
    EXPECT_NEAR(without[n], rain, 0.004 * rain) << n;
  }
}

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <sstream>

#include "models/plume.h"

// Solute that moves with weighted particles, in whole models.

namespace {

// The last number of a line of the solute budget.
double residual(const Plume& plume) { return plume.budget("PARTICLE-BASED RESIDUAL").at(0); }

// Two cells of 10 m with nothing between them. The second one has a given head.
Model twoCells(const std::string& name, const std::string& period) {
  Model m(name);
  m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n" + period + "\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 -1\n-999\nCONSTANT 10\n")
      .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 100\n")
      .package("SIP", "50 5\n1 1e-9 1 0 1\n");
  return m;
}

// A row of cells between two given heads. Water takes a day from cell to cell.
Model column(const std::string& name, int cells, int days) {
  const std::string between = std::to_string(cells - 2);
  Model m(name);
  m.package("DIS", "1 1 " + std::to_string(cells) + " 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" +
                       std::to_string(days) + " 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 " + between + "*1 -2\n-999\nINTERNAL 1 (FREE) -1\n" +
                           std::to_string(100 + 0.1 * (cells - 1)) + " " + between + "*105 100\n")
      .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "200 200 1\n1E-12 1E-12 1 2 1 1 1\n");
  return m;
}

// Water flows across a field of 15 by 15 cells; a well in its middle gives or takes some.
Model field(const std::string& name, double well, const std::string& period) {
  std::string status, heads;
  for (int i = 0; i < 15; ++i) {
    status += i % 14 == 0 ? "15*-1\n" : "-1 13*1 -1\n";
    for (int j = 0; j < 15; ++j) heads += std::to_string(10 + 0.3 * j - 0.17 * i) + " ";
    heads += "\n";
  }
  Model m(name);
  m.package("DIS", "1 15 15 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" + period + "\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "-999\nINTERNAL 1 (FREE) -1\n" + heads)
      .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n1 8 8 " + std::to_string(well) + " 1\n")
      .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
  return m;
}
MainInput inField(const std::string& method) {
  return {.method = method, .subgrid = "1 1 3 13 3 13", .reactions = "0 0 0", .particles = "8000 4",
          .moves = ".5 .05 1", .boundary = "CONSTANT 1", .dispersivities = "CONSTANT .5\nCONSTANT .05\nCONSTANT 0",
          .porosity = "CONSTANT .1"};
}

std::vector<std::vector<double>> table(const std::string& text, int headings) {
  std::istringstream lines(text);
  std::vector<std::vector<double>> rows;
  for (std::string line; std::getline(lines, line);) {
    if (headings-- > 0) continue;
    std::istringstream words(line);
    rows.push_back({std::istream_iterator<double>(words), {}});
  }
  return rows;
}

}  // namespace

// A cell of 200 m³ exchanges half of that in each move. Values by hand.
TEST(WeightedParticles, InASingleCell) {
  const std::string wells = "2 0 CBCALLOCATE AUX CONC\n2\n1 1 1 100 1\n1 1 1 -100 0\n";
  const std::string inflow = "1 0 CBCALLOCATE AUX CONC\n1\n1 1 1 100 1\n";
  const std::string evaporation = "1 0\n1 1 1 1\nCONSTANT 5\nINTERNAL 1 (FREE) -1\n1 0\nCONSTANT 1\n";
  struct Case {
    std::string name, period, WEL, EVT, reactions, start, RF;
    std::vector<double> C;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"flushed", "3 3 1 SS", wells, "", "0 0 0", "CONSTANT 0", "1", {1. / 3, 5. / 9, 19. / 27}},
           {"evaporates", "3 3 1 SS", inflow, evaporation, "0 0 0", "CONSTANT 0", "1", {0.5, 1, 1.5}},
           {"diffuses", "120 3 1 SS", "", "", "0 0 1", "INTERNAL 1 (FREE) -1\n1 0", "1", {0.6, 0.52, 0.504}},
           {"decays", "3 3 1 SS", "", "", "0 .1 0", "CONSTANT 8", "3",
            {8 * std::exp(-0.1), 8 * std::exp(-0.2), 8 * std::exp(-0.3)}}}) {
    Model m = twoCells("weights-" + c.name, c.period);
    if (!c.WEL.empty()) m.package("WEL", c.WEL);
    if (!c.EVT.empty()) m.package("EVT", c.EVT);
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 1 2", .reactions = c.reactions, .moves = ".5 .05 1",
                    .reports = "1 0 0 0 0 0 0", .concentrations = c.start,
                    .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0", .retardation = "CONSTANT " + c.RF,
                    .porosity = "CONSTANT .2"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const auto records = plume.records();
    ASSERT_EQ(records.size(), 4u);
    for (int n = 0; n < 3; ++n) EXPECT_NEAR(records[n + 1].values[0], c.C[n], 1e-12) << c.name << n;
    EXPECT_NEAR(residual(plume), 0, 1e-10) << c.name;
  }
}

// The inlet is held at 1: the front is that of Ogata and Banks.
TEST(WeightedParticles, InletOfConstantConcentration) {
  for (const Program& program : programs)
    for (const std::string method : {"MOCWT", "MOCWTI"})
      for (const double D : {1., 5.}) {
        Model m = column("inlet", 101, 50);
        m.file("pcg.txt", "200 200 1\n" + program.closure);
        Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 101", .reactions = "0 0 0", .particles = "3000 4",
                        .moves = ".5 .05 1", .weights = "0 0 0 1",
                        .dispersivities = "CONSTANT " + std::to_string(D) + "\nCONSTANT 0\nCONSTANT 0",
                        .porosity = "CONSTANT .1"});
        plume.file("CCBD", "1\n1 1 1 1\n");
        ASSERT_EQ(plume.run(program.name), 0) << m.screen;
        const std::vector<double> C = plume.last();
        for (int x = 0; x < 101; ++x) {
          const double s = 2 * std::sqrt(D * 50), exact = std::erfc((x - 50) / s) / 2 +
                                                          std::exp(x / D) * std::erfc((x + 50) / s) / 2;
          EXPECT_NEAR(C[x], exact, D == 1 ? 0.03 : 0.013) << program.name << method << D << ' ' << x;
        }
        EXPECT_GT(plume.budget("CONSTANT-CONC BDYS").at(0), 5) << method;
      }
}

// From a held cell solute spreads into another one, and in each step that gets closer by two sevenths.
TEST(WeightedParticles, SpreadsFromAHeldCell) {
  Model m = twoCells("held", "120 3 1 SS");
  Plume plume(m, {.method = "MOCWTI", .subgrid = "1 1 1 1 1 2", .reactions = "0 0 1", .moves = ".5 .05 1", .solver = "1 2 1 1e-10 100",
                  .reports = "1 0 0 0 0 0 0", .concentrations = "INTERNAL 1 (FREE) -1\n1 0",
                  .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0", .porosity = "CONSTANT .2"});
  plume.file("CCBD", "1\n1 1 1 1\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const auto records = plume.records();
  for (int n = 0; n < 4; ++n) {
    EXPECT_NEAR(records.at(n).values[0], 1, 1e-12);
    EXPECT_NEAR(records[n].values[1], 1 - std::pow(5. / 7, n), 1e-6) << n;
  }
  EXPECT_NEAR(residual(plume), 0, 1e-9);
}

// Water that enters at 1 fills a row of cells, however long it takes and however much the rock holds back.
TEST(WeightedParticles, FillAColumn) {
  for (const std::string method : {"MOCWT", "MOCWTI"})
    for (const std::string fix : {"0", "1"})
      for (const int RF : {1, 2}) {
        Model m = column("fill", 121, 400 * RF);
        Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 121", .reactions = "0 0 0", .particles = "3000 4",
                        .moves = ".5 .05 1", .weights = "0 0 0 " + fix, .zones = "1\n-1 1",
                        .dispersivities = "CONSTANT 2\nCONSTANT 0\nCONSTANT 0",
                        .retardation = "CONSTANT " + std::to_string(RF), .porosity = "CONSTANT .1"});
        ASSERT_EQ(plume.run(), 0) << m.screen;
        for (double C : plume.last()) ASSERT_NEAR(C, 1, 1e-6) << method << fix << RF;
        EXPECT_NEAR(residual(plume), 0, 1e-10);
      }
}

// Water comes in at 7, and loses 1.5 on its way through each cell. Soon nothing is left to lose.
TEST(WeightedParticles, LossEndsAtZero) {
  Model m = column("loss", 14, 20);
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 1 14", .moves = ".5 .05 1", .weights = "0 0 5 1", .reports = "1 0 0 0 0 0 0",
                  .concentrations = "CONSTANT 7", .zones = "1\n-1 7", .porosity = "CONSTANT .1"});
  plume.file("DK", "0 0 0 0 1 0\nCONSTANT -1.5\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (const Concentrations& c : plume.records())
    for (double C : c.values) EXPECT_GE(C, -1e-9) << c.moveTime;
  EXPECT_NEAR(plume.last().back(), 0, 1e-9);
}

// Water flows through a strip, and a well puts solute into it for 3000 days. Most of its few particles go to the same outlets, and
// what flows across the strip is less than one can carry; solute doesn't pile up.
TEST(WeightedParticles, AFewParticlesForManyOutlets) {
  struct Case { double slope; std::string well; };
  for (const Case& c : std::initializer_list<Case>{{0.1, "4 6 1"}, {0.3, "2 3 .1"}}) {
    std::string status, heads;
    for (int row = 0; row < 7; ++row) {
      status += "-1 9*1 -2\n";
      for (int column = 10; column >= 0; --column) heads += std::to_string(100 + c.slope * column) + " ";
      heads += "\n";
    }
    std::vector<double> stored;
    for (const std::string method : {"ELLAM", "MOCWT"}) {
      Model m("many-outlets");
      m.package("DIS", "1 7 11 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n3000 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "-999\nINTERNAL 1 (FREE) -1\n" + heads)
          .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
          .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n1 " + c.well + " 10\n")
          .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 7 1 11", .particles = "0 9",
                      .moves = method == "ELLAM" ? "0.5" : ".5 .05 1", .parts = "2 2 2 3", .weights = "0 0 5 1", .zones = "0",
                      .porosity = "CONSTANT .1"});
      ASSERT_EQ(plume.run(), 0) << m.screen;
      const std::vector<double> C = plume.last();
      stored.push_back(plume.budget("MASS DISSOLVED").back());
      EXPECT_NEAR(stored.back(), 0.1 * std::accumulate(C.begin(), C.end(), 0.), 0.01 * stored.back()) << method << c.well;
    }
    EXPECT_NEAR(stored[1], stored[0], 0.1 * stored[0]) << c.well;
  }
}

// Water carries a spot ten cells along the rows, and one across: little flows that way beside much that flows by. Nothing spreads, so the
// spot is what it was, in long moves and in short ones.
TEST(WeightedParticles, ASpotStaysWhole) {
  constexpr int rows = 8, columns = 20;
  std::string heads, spot = "INTERNAL 1. (FREE) -1";
  for (int i = 0; i < rows; ++i) {
    spot += "\n";
    for (int j = 0; j < columns; ++j) {
      heads += std::to_string(10 - 0.01 * j - 0.001 * i) + " ";
      spot += i >= 2 && i < 5 && j >= 2 && j < 6 ? "10 " : "0 ";
    }
    heads += "\n";
  }
  for (const auto& [program, moves] : {std::pair{"simulator", ".5"}, {"simulator-r4", ".1"}}) {
    Model m("spot");
    m.package("DIS", "1 8 20 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n100 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n20*-1\n-1 18*1 -1\n-1 18*1 -1\n-1 18*1 -1\n-1 18*1 -1\n-1 18*1 -1\n-1 18*1 -1\n"
                         "20*-1\n-999\nINTERNAL 1. (FREE) -1\n" + heads)
        .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 8 1 20", .particles = "0 9", .moves = std::string(moves) + " .05 1",
                    .weights = "0 0 5 1", .concentrations = spot, .porosity = "CONSTANT .1"});
    ASSERT_EQ(plume.run(program), 0) << m.screen << plume.listing();
    const std::vector<double> C = plume.last();
    double sum = 0;
    for (int i = 3; i < 6; ++i) sum += std::accumulate(&C[i * columns + 12], &C[i * columns + 16], 0.);
    EXPECT_GT(sum / 12, 9.3) << program;
  }
}

// A bend: water flows to the right in the first row, and back in the third one. Wells stand in both, and that of the third row brings
// solute. Nothing of it gets into the first row.
TEST(WeightedParticles, NoSoluteComesUpstream) {
  Model m("upstream");
  m.package("DIS", "1 5 10 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n500 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1\n-1 9*1\n9*0 1\n-2 9*1\n-2 9*1\n-999\nINTERNAL 1 (FREE) -1\n"
                       "10*102\n10*102\n10*101\n10*100\n10*100\n")
      .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("WEL", "2 0 CBCALLOCATE AUX CONC\n2\n1 1 4 .3 0\n1 5 6 .5 10\n")
      .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 5 1 10", .particles = "0 9", .moves = ".5 .05 1", .weights = "0 0 5 1",
                  .reports = "1 0 0 0 0 0 0", .porosity = "CONSTANT .1"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (const Concentrations& record : plume.records())
    for (int n = 0; n < 20; ++n) ASSERT_EQ(record.values[n], 0) << n << ' ' << record.moveTime;
  EXPECT_GT(plume.last()[44], 1);
}

// Water rises through clay, from sand that has hardly any solute to sand where a well brings much. Wells below pump what is there.
TEST(WeightedParticles, NoSoluteSinksAgainstTheWater) {
  Model m("clay");
  const std::string ends = "INTERNAL 1 (FREE) -1\n-1 9*1 -1\n-1 9*1 -1\n-1 9*1 -1\n-1 9*1 -1\n-1 9*1 -1\n";
  m.package("DIS", "3 5 11 1 4 2\n0 0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -5\nCONSTANT -7\nCONSTANT -12\n8000 1 1 SS\n")
      .package("BAS6", "FREE\n" + ends + "CONSTANT 1\n" + ends + "-999\nCONSTANT 100\nCONSTANT 101\nCONSTANT 102\n")
      .package("LPF", "0 -888 0\n0 0 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n"
                      "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-3\nCONSTANT 1e-3\nCONSTANT 10\nCONSTANT 1\n")
      .package("WEL", "3 0 CBCALLOCATE AUX CONC\n3\n1 3 4 10 10\n3 2 8 -5 0\n3 4 3 -5 0\n")
      .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 3 1 5 1 11", .particles = "0 8", .moves = ".5 .05 1", .weights = "0 0 5 1",
                  .concentrations = "CONSTANT .1\nCONSTANT .1\nCONSTANT .1", .zones = "1\n-1 .1",
                  .porosity = "CONSTANT .2\nCONSTANT .2\nCONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  EXPECT_NEAR(plume.budget("WELLS").back(), -0.1 * 10 * 8000, 1);
}

// Dispersion brings a trace of a well's solute to all cells of a thin layer, also to those where clean water rises and leaves. They
// get what they need from others all the same, and none holds more than it has room for.
TEST(WeightedParticles, TracesAreNoHindrance) {
  Model m("traces");
  std::string ends = "INTERNAL 1 (FREE) -1\n", heads = ends, higher = ends;
  for (int i = 0; i < 3; ++i) {
    ends += "-1 18*1 -2\n";
    for (int j = 0; j < 20; ++j) heads += std::to_string(101 - j / 19.) + " ", higher += std::to_string(101.6 - j / 19.) + " ";
    heads += "\n", higher += "\n";
  }
  m.package("DIS", "2 3 20 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -1\nCONSTANT -9\n5000 1 1 SS\n")
      .package("BAS6", "FREE\n" + ends + ends + "-999\n" + heads + higher)
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
      .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n1 2 18 5 10\n")
      .package("PCG", "200 200 1\n1E-11 1E-11 1 2 1 1 1\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 3 1 20", .reactions = "0 0 0", .particles = "0 8", .moves = ".5 .05 1",
                  .weights = "0 0 5 1", .reports = "-1 0 0 0 0 0 0",
                  .concentrations = "CONSTANT 0\nCONSTANT 0", .zones = "2\n-1 0\n-2 0",
                  .dispersivities = "CONSTANT 20\nCONSTANT 1\nCONSTANT .01", .porosity = "CONSTANT .2\nCONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const std::vector<Concentrations> records = plume.records();
  double there = 0;
  for (int layer : {0, 1})
    for (double C : records.at(records.size() - 2 + layer).values) there += C * 100 * 0.2 * (layer == 0 ? 1 : 8);
  EXPECT_NEAR(there, plume.budget("MASS DISSOLVED").back(), 0.01 * there);
}

// Nothing gets lost, and the table of particles doesn't grow.
TEST(WeightedParticles, BudgetCloses) {
  struct Case { std::string name, weights, RF; double well; bool everywhere; std::string DK{}; };
  for (const Case& c : std::initializer_list<Case>{
           {"few", "0 0 0 0", "1", -0.9, false},
           {"few in the whole grid", "0 0 0 0", "1", 0.9, true},
           {"retarded", "0 0 0 0", "2", -0.9, false},
           {"fixed", "0 0 0 1", "1", 0.9, false},
           {"fixed and retarded", "0 0 0 1", "2", -0.9, false},
           {"at random", "0 0 7 1", "1", 0.9, true},
           {"growing", "0 0 0 0", "2", -0.9, false, "0 0 0 0 1 0\nCONSTANT .05\n"},
           {"decaying by cell", "0 0 7 1", "2", -0.9, false, "0 0 1 1 0 0\nCONSTANT .05\nCONSTANT .02\n"}}) {
    Model m = field("budget", c.well, "150 1 1 SS");
    MainInput input = inField("MOCWT");
    input.weights = c.weights;
    input.zones = "1\n-1 1";
    input.retardation = "CONSTANT " + c.RF;
    if (c.everywhere) input.subgrid = "1 1 1 15 1 15", input.boundary = "";
    Plume plume(m, input);
    if (!c.DK.empty()) plume.file("DK", c.DK);
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_LT(std::abs(residual(plume)), 1e-9 * plume.budget("TOTAL IN").at(0)) << c.name;

    std::vector<double> NP;
    std::istringstream lines(plume.listing());
    for (std::string line; std::getline(lines, line);)
      if (line.find("AT START OF MOVE") != line.npos) NP.push_back(std::stod(line.substr(line.find('=') + 1)));
    ASSERT_GT(NP.size(), 700u);
    EXPECT_LT(NP.back(), 1.3 * NP[100]) << c.name;
  }
}

// A well that gives water keeps the volume of its cell, 0.1, from time step to time step, though moves get longer.
TEST(WeightedParticles, StrongSourceKeepsItsVolume) {
  Model m = field("strong-source", 0.9, "20 4 2 SS");
  m.entry("DATA 40 particles.txt REPLACE");
  MainInput input = inField("MOCWT");
  input.weights = "0 0 0 1";
  input.moves = ".3 .05 1";
  Plume plume(m, input);
  plume.file("PTOB", "1 0\n1 8 8 40\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  std::map<double, double> weights;  // by time
  for (const auto& row : table(m.read("particles.txt"), 2)) weights[row.at(3)] += row.at(4);
  int full = 0;
  for (const auto& [time, weight] : weights) full += std::abs(weight - 0.1) < 1e-4;
  EXPECT_GT(full, 0.9 * static_cast<double>(weights.size()));
  EXPECT_NEAR(weights.rbegin()->second, 0.1, 1e-4);
}

// Wells stand side by side at the edge of where solute moves, and water leaves them on both sides. Their cells keep their particles.
TEST(WeightedParticles, StrongSourcesKeepTheirParticles) {
  Model m("side-by-side");
  m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n100 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 10*1 -1\n-999\nCONSTANT 5\n")
      .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("WEL", "2 0 CBCALLOCATE AUX CONC\n2\n1 1 6 .1 3\n1 1 7 .05 3\n")
      .package("PCG", "200 200 1\n1E-12 1E-12 1 2 1 1 1\n");
  m.entry("DATA 40 particles.txt REPLACE");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 6 12", .particles = "0 4", .moves = ".5 .05 1", .weights = "0 0 5 1",
                  .boundary = "INTERNAL 1 (FREE) -1\n0 0 0", .porosity = "CONSTANT .1"});
  plume.file("PTOB", "2 0\n1 1 6 40\n1 1 7 40\n");
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  std::map<double, int> numbers;  // by time
  for (const auto& row : table(m.read("particles.txt"), 2)) ++numbers[row.at(3)];
  EXPECT_GE(numbers.rbegin()->second, 8);
}

// Clean sand lies above a thin bed that salt water flows through, and gives it water. A particle of the sand weighs as much as the bed
// holds in a cell: it doesn't go there.
TEST(WeightedParticles, HeavyOnesStayAboveAThinBed) {
  Model m("thin-bed");
  const std::string ends = "INTERNAL 1 (FREE) -1\n-1 6*1 -2\n";
  m.package("DIS", "2 1 8 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 200\nCONSTANT 0\nCONSTANT -3.45\nCONSTANT -4\n20000 1 1 SS\n")
      .package("BAS6", "FREE\n" + ends + "CONSTANT 1\n-999\nINTERNAL 1 (FREE) -1\n107.35 7*100\nCONSTANT 100\n")
      .package("BCF6", "0 -777 0 1 1 0\n0 0\nCONSTANT 1\nCONSTANT 13\nCONSTANT .4\nCONSTANT 4.6\n")
      .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n2 1 4 -7 0\n")
      .package("PCG", "200 200 1\n1E-10 1E-7 1 2 1 1 1\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 1 3 5", .particles = "0 9", .moves = ".5 .05 1", .weights = "0 0 0 1",
                  .reports = "1 0 0 0 0 0 0", .concentrations = "CONSTANT 0\nCONSTANT 0", .boundary = "INTERNAL 1 (FREE) -1\n0 10",
                  .zones = "2\n-1 10\n-2 0", .porosity = "CONSTANT .2\nCONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  double sum = 0;
  int number = 0;
  for (const Concentrations& record : plume.records())
    if (record.layer == 1) EXPECT_LT(*std::ranges::max_element(record.values), 0.01);
    else if (record.moveTime > 10000) sum += record.values.back(), ++number;
  EXPECT_NEAR(sum / number, 6.3, 0.5);
}

// All water is the same. When no particle comes to the cell of a well in a move, the well still doesn't get clean water, for
// cells around give some.
TEST(WeightedParticles, WellWhereNoParticleComes) {
  Model m("empty-cell-of-a-well");
  const std::string row = "-1 5*1 -1\n", status = "INTERNAL 1 (FREE) -1\n" + row + row + row;
  const std::string heads = "INTERNAL 1 (FREE) -1\n20 5*19.8 19.74\n20 5*19.8 19.74\n20 5*19.8 19.74\n";
  m.package("DIS", "2 3 7 1 4 2\n0 0\nCONSTANT 20\nCONSTANT 20\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n200 1 1 SS\n")
      .package("BAS6", "FREE\n" + status + status + "-999\n" + heads + heads)
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 6.33\nCONSTANT .0633\nCONSTANT 10.2\nCONSTANT .102\n")
      .package("PCG", "200 50 1\n1e-9 1e-9 1 2 0 1 1\n")
      .package("MNW2", "1 0 0\nW 2\nTHIEM 0 0 0 0\n.2\n1 2 4\n2 2 4\n1\nW -380.5 0\n")
      .entry("DATA 40 well.txt REPLACE");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 3 1 7", .particles = "30000 8", .moves = ".5 .2 1",
                  .weights = "0 0 5 1", .concentrations = "CONSTANT 7\nCONSTANT 7", .zones = "1\n-1 7",
                  .porosity = "CONSTANT .25\nCONSTANT .25"});
  plume.file("MNWO", "1\nW 40 0\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  EXPECT_EQ(plume.listing().find("CELLS WITH ZERO PARTICLES"), std::string::npos);
  std::istringstream lines(m.read("well.txt"));
  int moves = 0;
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("W  ")) continue;
    std::istringstream words(line.substr(20));
    const std::vector<double> numbers{std::istream_iterator<double>(words), {}};
    EXPECT_NEAR(numbers.back(), 7, 1e-6) << line;
    ++moves;
  }
  EXPECT_GT(moves, 20);
}

// A resting well takes water from an upper layer into a lower one: in a move nearly twice as much as the upper cell holds. What
// it still lacks after the first move brings its solute later. Meanwhile the lower layer gets no thinner water.
TEST(WeightedParticles, AWellTakesMoreThanItsCellHolds) {
  Model m("more-than-the-cell-holds");
  m.package("DIS", "2 1 3 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 9\nCONSTANT 0\n10 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 20\nCONSTANT 15\n")
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1E-9\nCONSTANT 10\nCONSTANT 1E-9\n")
      .package("PCG", "200 50 1\n1e-10 1e-10 1 2 0 1 1\n")
      .package("MNW2", "1 0 0\nW 2\nTHIEM 0 0 0 0\n.2\n1 1 2\n2 1 2\n1\nW 0 0\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 1 1 3", .moves = ".9 .5 1", .weights = "0 0 5 1", .reports = "1 0 0 0 0 0 0",
                  .concentrations = "CONSTANT 7\nCONSTANT 7", .zones = "1\n-1 7", .porosity = "CONSTANT .25\nCONSTANT .25"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (const Concentrations& layer : plume.records())
    for (double C : layer.values) EXPECT_NEAR(C, 7, 1e-9) << layer.layer << ' ' << layer.moveTime;
}

// Rain with solute falls on a valley, and a river takes all water. What flows by far outweighs the rain of a cell: nowhere
// does its water get the concentration of the rain.
TEST(WeightedParticles, RainOnWaterThatFlowsBy) {
  Model m("rain-on-a-valley");
  m.package("DIS", "1 5 5 1 4 2\n0\nCONSTANT 25\nCONSTANT 25\nCONSTANT 20\nCONSTANT 0\n2000 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 20\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
      .package("PCG", "200 50 1\n1e-9 1e-9 1 2 0 1 1\n")
      .package("RIV", "5 0 CBC AUX CONC\n5\n1 1 4 20 100 5 0\n1 2 4 19.75 100 5 0\n1 3 4 19.5 100 5 0\n"
                      "1 4 4 19.25 100 5 0\n1 5 4 19 100 5 0\n")
      .package("RCH", "1 0\n0\nCONSTANT .0005\n");
  Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 5 1 5", .particles = "0 9", .moves = ".5 .1 1", .weights = "0 0 5 1"});
  plume.file("CRCH", "0\nCONSTANT 1\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (double C : plume.last()) EXPECT_LT(C, 0.3);
  EXPECT_NEAR(residual(plume), 0, 1e-6);
}

// A well pours water into the upper one of two layers. Next to nothing rains there: whether that comes through the top of the
// cells or not, the lower layer gets its part of the well's solute.
TEST(WeightedParticles, AWellBelowALittleRain) {
  double below[2];
  for (const bool top : {false, true}) {
    Model m("well-below-rain");
    std::string status = "INTERNAL 1 (FREE) -1\n9*-1\n";
    for (int i = 0; i < 7; ++i) status += "-1 7*1 -1\n";
    status += "9*-1\n";
    m.package("DIS", "2 9 9 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n60 1 1 SS\n")
        .package("BAS6", "FREE\n" + status + status + "-999\nCONSTANT 20\nCONSTANT 20\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\n")
        .package("PCG", "200 50 1\n1e-9 1e-7 1 2 0 1 1\n")
        .package("WEL", "1 0 CBC AUX CONC\n1\n1 5 5 100 1\n")
        .package("RCH", "1 0\n0\nCONSTANT 1e-7\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 9 1 9", .particles = "60000 27", .weights = "0 0 5 1",
                    .concentrations = "CONSTANT 0\nCONSTANT 0", .porosity = "CONSTANT .25\nCONSTANT .25"});
    plume.file("CRCH", "0\nCONSTANT 0\n").file("BFLX", top ? "1\n0\n" : "0\n0\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const std::vector<double> C = plume.last();
    below[top] = 250 * std::accumulate(C.begin() + 81, C.end(), 0.0);
  }
  EXPECT_GT(below[0], 1500);
  EXPECT_NEAR(below[1] / below[0], 1, 0.05);
}

// Rain comes through the top of a hillside and pushes the particles below it down. On average those of a cell still weigh as
// much as it holds, 500.
TEST(WeightedParticles, RainThroughTheTop) {
  for (const std::string ISRCFIX : {"0", "1"}) {
    Model m("rain-through-top");
    m.entry("DATA 40 particles.txt REPLACE");
    m.package("DIS", "2 1 21 1 4 2\n0 0\nCONSTANT 20\nCONSTANT 20\nCONSTANT 15\nCONSTANT 10\nCONSTANT 0\n5000 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n20*1 -1\nINTERNAL 1 (FREE) -1\n20*1 -1\n-999\nCONSTANT 15\nCONSTANT 15\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", "200 50 1\n1e-9 1e-7 1 2 0 1 1\n")
        .package("WEL", "2 0 CBC AUX CONC\n2\n1 1 1 10 0\n2 1 1 20 0\n")
        .package("RCH", "1 0\n0\nCONSTANT .001\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 2 1 1 1 21", .particles = "8000 9", .moves = ".5 .05 1",
                    .weights = "0 0 5 " + ISRCFIX, .concentrations = "CONSTANT 0\nCONSTANT 0", .zones = "1\n-1 0",
                    .porosity = "CONSTANT .25\nCONSTANT .25"});
    plume.file("CRCH", "0\nCONSTANT 0\n").file("BFLX", "1\n0\n").file("PTOB", "1 0\n1 1 15 40\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    std::set<double> times;
    double weight = 0;
    for (const auto& row : table(m.read("particles.txt"), 2)) times.insert(row.at(3)), weight += row.at(4);
    EXPECT_NEAR(weight / static_cast<double>(times.size()), 500, 25) << ISRCFIX;
  }
}

// Four particles in a cell can be asked for in three ways.
TEST(WeightedParticles, Densities) {
  std::string files[3];
  const std::pair<std::string, std::string> ways[] = {
      {"", ""}, {"IPDL", "1 2 2 0 5000\n"}, {"IPDA", "# as many\n5000\nCONSTANT 1\nCONSTANT 2\nCONSTANT 2\n"}};
  for (int n = 0; n < 3; ++n) {
    Model m = field("densities", -0.9, "20 1 1 SS");
    MainInput input = inField("MOCWT");
    input.particles = n == 0 ? "0 4" : "";
    Plume plume(m, input);
    if (n > 0) plume.file(ways[n].first, ways[n].second);
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_GT(plume.last().at(60), 0.5);
    files[n] = m.read("plume.cnc");
  }
  EXPECT_TRUE(files[1] == files[0]);
  EXPECT_TRUE(files[2] == files[0]);
}

// A sink takes water through the end of a row. Uniform water stays uniform, whether BFLX is listed or not.
TEST(WeightedParticles, SinkOnAFace) {
  for (const std::string fix : {"0", "1"}) {
    Model m("sink-on-a-face");
    m.package("DIS", "1 1 20 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n60 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 19*1\n-999\nCONSTANT 5\n")
        .package("BCF6", "0 -777 0 1 1 0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("WEL", "1 0 CBCALLOCATE AUX CONC AUX IFACE\n1\n1 1 20 -.1 0 2\n")
        .package("PCG", "200 200 1\n1E-12 1E-12 1 2 1 1 1\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 1 20", .moves = ".5 .05 1", .weights = "0 0 0 " + fix,
                    .concentrations = "CONSTANT 1", .zones = "1\n-1 1", .porosity = "CONSTANT .1"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    for (double C : plume.last()) EXPECT_NEAR(C, 1, 1e-12) << fix;
    EXPECT_NEAR(plume.budget("WELLS").at(1), -6, 1e-9) << fix;
  }
}

// A well raises the water, and two dry cells on each side get wet. All their solute comes from the cell of the well.
TEST(WeightedParticles, DryCellsBecomeWet) {
  for (const std::string fix : {"0", "1"}) {
    Model m("wetted");
    m.package("DIS",
              "1 1 5 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nINTERNAL 1 (FREE) -1\n5.5 5 0 5 5.5\n"
              "10 10 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n0 0 1 0 0\n-999\nINTERNAL 1 (FREE) -1\n4.9 4.9 4 4.9 4.9\n")
        .package("LPF",
                 "0 -888 0\n1\n0\n1\n0\n1\n1 1 0\nCONSTANT 50\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .25\nCONSTANT .1\n")
        .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n1 1 3 60 0\n")
        .package("PCG", "200 200 1\n1E-7 1E-6 1 2 1 1 1\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 1 5", .particles = "400 4", .moves = ".5 .05 1",
                    .weights = "0 0 0 " + fix, .inactive = "-999", .concentrations = "CONSTANT 10"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    for (double C : plume.last()) EXPECT_TRUE(C > 0 && C < 10) << C;
    EXPECT_NEAR(plume.budget("PRESENT:   MASS DISSOLVED").at(0), 1000, 1e-6) << fix;
    EXPECT_NEAR(residual(plume), 0, 1e-9) << fix;
  }
}

// A well takes all water of its cell. What the particles there still have doesn't leave through the heads at the ends: these take 7 times
// the water.
TEST(WeightedParticles, ACellGoesDry) {
  for (const std::string method : {"MOCWT", "MOCWTI"}) {
    Model m("dries");
    m.package("DIS", "1 1 5 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -2\n10 1 1 TR\n100 3 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT -0.6\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT .1\nCONSTANT .001\nCONSTANT .25\n")
        .package("WEL", "1 0 CBCALLOCATE AUX CONC\n0\n1\n1 1 2 -2 7\n")
        .package("RCH", "1 0\n0\nCONSTANT .001\n0\nCONSTANT 0\n")
        .package("GHB", "2 0 CBCALLOCATE AUX CONC\n2\n1 1 1 -.6 4 7\n1 1 5 -.6 4 7\n-1\n")
        .package("PCG", "400 50 1\n1E-10 1E-8 1 2 1 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 5", .reactions = "0 0 0", .particles = "0 4", .moves = ".5 .05 1",
                    .weights = "0 0 5 1", .concentrations = "CONSTANT 7", .zones = "0",
                    .dispersivities = "CONSTANT 1\nCONSTANT .1\nCONSTANT .1", .porosity = "CONSTANT .25"});
    plume.file("CRCH", "0\nCONSTANT 7\n0\nCONSTANT 7\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    for (double C : plume.last()) EXPECT_NEAR(C, 7, 1e-9) << method;
    EXPECT_NEAR(plume.budget("TOTAL OUT:WEIGHTED PTS").back(), -25.485, 0.001) << method;
  }
}

// A well lowers the water until its cell is dry, and raises it again. All water is the same, and so is what clings to the rock.
TEST(WeightedParticles, DryAndWetAgain) {
  for (const std::string RF : {"1", "5"}) {
    Model m("wet-again");
    m.package("DIS", "1 1 4 3 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -2\n10 1 1 TR\n50 1 1 TR\n200 1 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1 -2\n-999\nCONSTANT -1.5\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n1\n1 1 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT .001\nCONSTANT .25\nCONSTANT .1\n")
        .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n1 1 2 0 7\n1\n1 1 2 -2 7\n1\n1 1 2 2 7\n")
        .package("PCG", "400 50 1\n1E-10 1E-8 1 2 0 0 1\n");
    Plume plume(m, {.method = "MOCWT", .subgrid = "1 1 1 1 1 4", .moves = ".5 .05 1", .weights = "0 0 0 1",
                    .concentrations = "CONSTANT 7", .zones = "2\n-1 7\n-2 7", .retardation = "CONSTANT " + RF});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::vector<double> C = plume.last();
    for (double c : C) EXPECT_NEAR(c, 7, 1e-9) << RF;
    EXPECT_NEAR(plume.budget("TOTAL OUT:WEIGHTED PTS").back(), -2331, 1) << RF;
    EXPECT_NEAR(plume.budget("PRESENT:   MASS DISSOLVED").back(), 731.6, 0.1) << RF;
    EXPECT_NEAR(residual(plume), 0, 1e-9) << RF;
  }
}

// The water table falls through 9 of 10 meters, and rises again with clean water, three times. The rock gives back what it has kept, and no
// more: what was there at the start hasn't changed in the end.
TEST(WeightedParticles, RockAboveTheWaterTable) {
  for (const std::string method : {"MOCWT", "ELLAM"}) {
    Model m("seasons");
    std::string periods, heads;
    for (int year = 0; year < 3; ++year)
      for (const std::string h : {"-9", "0"})
        periods += "30 3 1 TR\n", heads += "2\n1 1 1 " + h + " 200 0\n1 1 10 " + h + " 200 0\n";
    m.package("DIS", "1 1 10 6 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n" + periods)
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 0\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .1\n")
        .package("GHB", "2 0 CBC AUX CONC\n" + heads)
        .package("PCG", "400 50 1\n1E-9 1E-7 1 2 1 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 10", .moves = method == "ELLAM" ? ".5" : ".5 .05 1", .weights = "0 0 5 1",
                    .reports = method == "ELLAM" ? "-1 0 0 0 0 0" : "-1 0 0 0 0 0 0",
                    .concentrations = "INTERNAL 1 (FREE) -1\n0 0 0 20 20 20 0 0 0 0", .retardation = "CONSTANT 5", .porosity = "CONSTANT .1"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    EXPECT_NEAR(plume.budget("MASS SORBED").front(), 24000, 24) << method;
    EXPECT_NEAR(plume.budget("RESIDUAL").back(), 0, 1e-7) << method;
  }
}

// All water is the same, also that in immobile pores. In a thin layer a cell has no particles at times: its pores see no clean water then.
TEST(WeightedParticles, ImmobilePoresOfAnEmptyCell) {
  for (const std::string method : {"MOCWT", "MOCWTI"}) {
    Model m("immobile");
    m.package("DIS", "2 1 4 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -.3\nCONSTANT -4\n50 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1 -2\nCONSTANT 1\n-999\nINTERNAL 1 (FREE) -1\n100.3 3*100\n"
                         "INTERNAL 1 (FREE) -1\n100.3 3*100\n")
        .package("BCF6", "0 -777 0 1 1 0\n0 0\nCONSTANT 1\nCONSTANT 3\nCONSTANT 1\nCONSTANT 37\n")
        .package("PCG", "200 200 1\n1E-10 1E-9 1 2 1 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 2 1 1 1 4", .reactions = "0 0 0", .particles = "0 9", .moves = ".5 .05 1",
                    .weights = "0 0 5 1", .concentrations = "CONSTANT 7\nCONSTANT 7", .zones = "2\n-1 7\n-2 7",
                    .dispersivities = "CONSTANT 1\nCONSTANT .1\nCONSTANT .1", .porosity = "CONSTANT .2\nCONSTANT .2"});
    plume.file("DP", "0 0 0 0\nCONSTANT 7\nCONSTANT .1\nCONSTANT 7\nCONSTANT .1\nCONSTANT .004\nCONSTANT .004\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    for (double C : plume.last()) EXPECT_NEAR(C, 7, 1e-9) << method;
  }
}

// Drinking water is stored in salty ground and taken back. The part of it in what comes up is as MOC finds it on cells a quarter as
// wide: in the end 0.04 less than by the closed form of Gelhar and Collins, which is for little dispersion.
TEST(WeightedParticles, StoredWaterComesBack) {
  Model m = Model::example("cistern");
  std::string heads = m.read("cistern.bas"), input = m.read("cistern.moc");
  m.file("cistern.bas", heads.substr(0, heads.find("INTERNAL 1. (FREE)")) + "CONSTANT 5.\n");  // it stays where it is
  input.replace(input.find("CONSTANT 0.5 "), 13, "CONSTANT 1.0 ");
  m.file("cistern.moc", input);
  ASSERT_EQ(m.command("cistern.nam"), 0) << m.screen;
  const auto rows = table(m.read("well.out"), 3);
  const std::pair<double, double> parts[] = {{0.4, 0.988}, {0.6, 0.901}, {0.7, 0.812}, {0.8, 0.698}, {0.9, 0.572}, {1, 0.463}};
  for (const auto& [V, part] : parts) {  // V is taken back, of what was stored
    double sum = 0;
    int number = 0;
    for (const auto& row : rows)
      if (std::abs(row.at(0) - 180 - 120 * V) < 3) sum += 1 - row.at(2) / 1200, ++number;
    EXPECT_NEAR(sum / number, part, 0.02) << V;
  }
}

// Every number of the reports is that of the listing, or follows from it.
TEST(WeightedParticles, MassBalanceReports) {
  Model m = field("mass-balance", -0.9, "5 1 1 SS");
  MainInput input = inField("MOCWT");
  input.reactions = "0 .01 0";
  Plume plume(m, input);
  plume.file("MBRP", "").file("MBIT", "");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const auto brief = table(m.read("plume.MBRP"), 2), full = table(m.read("plume.MBIT"), 2);
  ASSERT_GT(brief.size(), 20u);
  ASSERT_EQ(full.size(), brief.size());
  ASSERT_EQ(brief.back().size(), 18u);
  ASSERT_EQ(full.back().size(), 60u);
  const std::vector<double>& last = full.back();
  EXPECT_TRUE(std::equal(brief.back().begin(), brief.back().end(), last.begin()));
  const auto expect = [&](int column, double value) {
    EXPECT_NEAR(last[column], value, 1e-4 * std::abs(value)) << column;
  };
  expect(5, plume.budget("PRESENT:   MASS DISSOLVED").at(0));
  expect(11, plume.budget("TOTAL IN").at(0));
  expect(12, plume.budget("TOTAL OUT:WEIGHTED PTS").at(0));
  expect(13, plume.budget("SOURCE-TERM DECAY").at(0));
  expect(18, plume.budget("  DECAY").at(1));
  expect(21, plume.budget("SUBGRID BOUNDARY").at(0));
  expect(26, plume.budget("WELLS").at(1));
  EXPECT_LT(std::abs(last[16]), 1e-9);
}

// What can't be right stops the run with a word on it.
TEST(WeightedParticles, Errors) {
  struct Case { std::string method, type, text, told; };
  for (const Case& c : std::initializer_list<Case>{
           {"MOCWT", "IPDL", "1 2 2 1 0\n1 2 4 1 3 3\n", "IPDL CELL OUTSIDE SUBGRID"},
           {"MOCWT", "IPDL", "1 -2 2 0 0\n", "TOO MANY PARTICLES, OR NUMBERS OF THEM BELOW 0"},
           {"MOCWT", "IPDL", "1 90000 90000 0 0\n", "TOO MANY PARTICLES, OR NUMBERS OF THEM BELOW 0"},
           {"MOCWT", "IPDL", "1 2 2 0 100\n", "NPMAX EXCEEDED"},
           {"MOCWT", "IPDA", "0\nCONSTANT 1\nCONSTANT -2\nCONSTANT 2\n", "OR NUMBERS OF THEM BELOW 0"},
           {"MOCWT", "VBAL", "1\n1 2 4\n", "THE    ROW OF ITEM       1 (    2) IS OUTSIDE"},
           {"MOCWT", "CCBD", "1\n1 2 4 1\n", "CONSTANT-CONCENTRATION BOUNDARY CELL OUTSIDE SUBGRID"},
           {"MOC", "CCBD", "1\n1 3 4 1\n", "CCBD PACKAGE ONLY COMPATIBLE WITH WEIGHT PARTICLES"},
           {"MOC", "PTOB", "1 0\n1 2 4 40\n", "PARTICLE OBSERVATION LOCATION OUTSIDE SUBGRID"}}) {
    Model m = field("errors", -0.9, "5 1 1 SS");
    MainInput input = inField(c.method);
    if (c.type.starts_with("IPD")) input.particles = "";
    Plume plume(m, input);
    plume.file(c.type, c.text);
    EXPECT_EQ(plume.run(), 1) << c.told;
    EXPECT_NE(plume.listing().find(c.told), std::string::npos) << c.told << '\n' << m.screen;
  }
}

// A weak source counts as a strong one when it is listed.
TEST(WeightedParticles, ListedSourcesAreStrong) {
  int strong[2];
  for (const bool listed : {false, true}) {
    Model m = field("listed", 0.1, "2 1 1 SS");
    MainInput input = inField("MOCWT");
    input.weights = "0 0 0 1";
    Plume plume(m, input);
    if (listed) plume.file("VBAL", "# the well\n1\n1 8 8\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::string text = "Number of strong source cells=", listing = plume.listing();
    strong[listed] = std::stoi(listing.substr(listing.find(text) + text.size()));
  }
  EXPECT_EQ(strong[1], strong[0] + 1);
}

// Beside a strong source light particles become one. A DATA file on unit 55 is told; other files may have that unit, too.
TEST(WeightedParticles, LumpedParticlesAreTold) {
  for (const std::string type : {"DATA", "VBAL"}) {
    Model m = field("lumped", 2, "5 1 1 SS");
    m.file("55.txt", "0\n");
    MainInput input = inField("MOCWT");
    input.weights = "0.2 0 0 1";
    Plume plume(m, input);
    plume.entry(type + " 55 55.txt" + (type == "DATA" ? " REPLACE" : ""));
    ASSERT_EQ(plume.run(), 0) << type << m.screen;
    EXPECT_EQ(m.read("55.txt").find("pt lumped in cell") != std::string::npos, type == "DATA");
  }
}

// Particles without weights can be observed, too: 4 of them in a cell at any time, since each that leaves is followed by
// another.
TEST(WeightedParticles, ObservedWithoutWeights) {
  Model m = column("observed", 20, 5);
  m.entry("DATA 40 particles.txt REPLACE");
  Plume plume(m, {.subgrid = "1 1 1 1 1 20", .concentrations = "CONSTANT 2", .zones = "1\n-1 2", .porosity = "CONSTANT .1"});
  plume.file("PTOB", "1 0\n1 1 10 40\n");
  ASSERT_EQ(plume.run(), 0) << m.screen;
  std::istringstream lines(m.read("particles.txt"));
  std::string line;
  std::getline(lines, line);
  EXPECT_EQ(line, "\"PARTICLE OBSERVATION DATA\"");
  std::getline(lines, line);
  int rows = 0;
  for (; std::getline(lines, line); ++rows)
    EXPECT_EQ(line.substr(0, 12) + line.substr(32), "  10   1   1     NA      2.0000E+00  0.0000E+00  0.0000E+00     NA         NA    ");
  EXPECT_NEAR(rows, 4 * 12, 6);
}

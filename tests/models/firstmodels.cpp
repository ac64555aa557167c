#include <gtest/gtest.h>

#include <iomanip>
#include <numbers>

#include "models/model.h"

// Models whose heads and flows are known exactly.

namespace {

const char* const tightPcg = "50 50 1\n1e-11 1e-9 1 0 0 1 1\n";

// A closed box of 4 columns, 3 rows and 2 layers. Its starting heads are one cosine wave along each axis.
double cosineWave(int cell) {
  const double pi = std::numbers::pi;
  const int j = cell % 4, i = cell / 4 % 3, k = cell / 12;
  return 10 * std::cos(pi * (j + 0.5) / 4) * std::cos(pi * (i + 0.5) / 3) * std::cos(pi * (k + 0.5) / 2);
}

Model closedBox(const std::string& name) {
  std::ostringstream heads;
  heads << std::setprecision(17);
  for (int cell = 0; cell < 24; ++cell) {
    if (cell % 12 == 0) heads << "INTERNAL 1 (FREE) -1\n";
    heads << 100 + cosineWave(cell) << '\n';
  }
  const std::string layer = "CONSTANT 10\nCONSTANT 0.1\nCONSTANT 1e-3\n";
  Model m(name);
  m.package("DIS", "2 3 4 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 50\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\n0.7 3 2 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\n" + heads.str())
      .package("LPF", "51 -888 0\n0 0\n0 0\n0.25 0.25\n0 0\n0 0\n" + layer + layer)
      .package("PCG", tightPcg)
      .saveAll();
  return m;
}

// Storage is 50 in every cell, and every conductance is 50 when widths, anisotropy and vertical distance are right. A step
// of length t then divides the wave by 1 + 2t((1 - cos π/4) + (1 - cos π/3) + (1 - cos π/2)); the steps are 0.1, 0.2, 0.4.
TEST(FirstModels, CosineWaveFades) {
  Model m = closedBox("cosine-wave");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const double left[] = {0.7360633884, 0.4286522812, 0.1760874644};
  const auto records = m.headRecords();
  ASSERT_EQ(records.size(), 3u);
  for (std::size_t step = 0; step < 3; ++step)
    for (int cell = 0; cell < 24; ++cell)
      EXPECT_NEAR(records[step].values.at(cell), 100 + left[step] * cosineWave(cell), 2e-9) << "step " << step + 1;
  EXPECT_LT(m.worstBalance(), 1e-9);
}

TEST(FirstModels, BothProgramsAgree) {
  Model m = closedBox("both-programs");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const std::vector<double> wide = m.heads();
  EXPECT_EQ(m.read("heads.bin").size(), 6u * (52 + 12 * 8));  // three steps, two layers
  ASSERT_EQ(m.run("simulator-r4"), 0) << m.screen << m.listing();
  const std::vector<double> narrow = m.heads();
  EXPECT_EQ(m.read("heads.bin").size(), 6u * (44 + 12 * 4));
  ASSERT_EQ(narrow.size(), wide.size());
  for (std::size_t n = 0; n < wide.size(); ++n) EXPECT_NEAR(narrow[n], wide[n], 1e-6 * wide[n]);
}

// A well takes 50 out of column 3 for 7 days in three steps of 1, 2 and 4; column 1 keeps its head of 10. Conductances are
// 100 and storage is 100 per cell, so each step is two equations that can be solved by hand, in fractions.
TEST(FirstModels, BudgetTable) {
  Model m("budget-table");
  m.package("DIS", "1 1 3 2 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1. 1 1. SS\n7. 3 2. TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1\n-999\nCONSTANT 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 1e-3\n")
      .package("WEL", "1 51\n0 0\n1 0\n1 1 3 -50\n")
      .package("PCG", tightPcg)
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(m.heads().at(1), 30607 / 3190., 1e-10);
  EXPECT_NEAR(m.heads().at(2), 29201 / 3190., 1e-10);
  EXPECT_LT(m.worstBalance(), 1e-9);

  const std::string listing = m.listing();
  const std::string last = listing.substr(listing.rfind("VOLUMETRIC BUDGET FOR ENTIRE MODEL"));
  const char* const lines[] = {
      "             STORAGE =         125.1411               STORAGE =           9.4671\n",
      "       CONSTANT HEAD =         224.8589         CONSTANT HEAD =          40.5329\n",
      "               WELLS =           0.0000                 WELLS =           0.0000\n",
      "            TOTAL IN =         350.0000              TOTAL IN =          50.0000\n",
      "             STORAGE =           0.0000               STORAGE =           0.0000\n",
      "       CONSTANT HEAD =           0.0000         CONSTANT HEAD =           0.0000\n",
      "               WELLS =         350.0000                 WELLS =          50.0000\n",
      "           TOTAL OUT =         350.0000             TOTAL OUT =          50.0000\n",
  };
  std::size_t at = 0;
  for (const char* line : lines) {
    at = last.find(line, at);
    ASSERT_NE(at, std::string::npos) << line << last;
  }
}

// The run ends with the first step whose heads don't close, after its results are printed, and doesn't pass for a success.
TEST(FirstModels, HeadsThatDoNotConverge) {
  Model m("not-converged");
  m.package("DIS", "1 1 9 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1. 3 1. TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 8*1\n-999\nINTERNAL 1 (FREE) -1\n10 8*0\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 1e-3\n")
      .package("PCG", "2 1 2\n1e-9 1e-9 1 0 0 0 1\n");
  EXPECT_EQ(m.run(), 1);
  EXPECT_NE(m.screen.find("The heads of time step 1 in stress period 1 did not converge."), std::string::npos) << m.screen;
  EXPECT_EQ(m.screen.find("Normal termination"), std::string::npos);
  for (const char* text : {"****FAILED TO CONVERGE IN TIME STEP  1 OF STRESS PERIOD    1****", "HEAD IN LAYER   1",
                           "VOLUMETRIC BUDGET", "TIME SUMMARY"})
    EXPECT_TRUE(m.lists(text)) << text << m.listing();
  EXPECT_FALSE(m.lists("TIME STEP  2"));
  m.command("model.nam 2>errors.txt >output.txt; true");
  EXPECT_EQ(m.read("errors.txt"),
            "The heads of time step 1 in stress period 1 did not converge.\n"
            "The last change was -0.143 in layer 1, row 1, column 4; HCLOSE is 1e-09.\n");
}

// In a convertible layer, which can run dry, such drains and rivers may be why: those at -9 aren't.
TEST(FirstModels, DrainsThatMayKeepHeadsFromConvergingAreNamed) {
  for (const char* type : {"1", "0"}) {
    Model m("drains-too-low");
    m.package("DIS", "1 1 9 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT -10\n1. 1 1. SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 8*1\n-999\nINTERNAL 1 (FREE) -1\n10 8*0\n")
        .package("LPF", "0 -888 0\n" + std::string(type) + "\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
        .package("DRN", "3 0\n3\n1 1 4 -9 1\n1 1 5 -11 1\n1 1 6 -12 1\n")
        .package("RIV", "2 0\n2\n1 1 7 -9 1 -11\n1 1 8 -11 1 -12\n")
        .package("PCG", "2 1 2\n1e-9 1e-9 1 0 0 0 1\n");
    EXPECT_EQ(m.run(), 1);
    const std::string told = "Drains that lie below the bottoms of their cells: 2. The first is in layer 1, row 1, column 5.\n"
                             "Rivers that lie below the bottoms of their cells: 1. The first is in layer 1, row 1, column 8.\n";
    EXPECT_EQ(m.screen.find(told) != std::string::npos, *type == '1') << m.screen;
  }
}

// The canal of the guide, against the series solution for a strip of aquifer: s = 2(1 - x/L) - Σ 4/(nπ) sin(nπx/L)
// exp(-(nπ/L)² T t/S). Steps in time and space cost it less than 3 cm.
TEST(FirstModels, CanalOfTheGuide) {
  Model m = Model::example("canal");
  ASSERT_EQ(m.command("canal.nam"), 0) << m.screen << m.read("canal.lst");
  const auto records = m.headRecords("canal.hds");
  ASSERT_EQ(records.size(), 3u);
  const double L = 950, pi = std::numbers::pi;
  for (int j = 0; j < 20; ++j) {
    const double x = 50 * j;
    double s = 2 * (1 - x / L);
    for (int n = 1; n < 100; ++n)
      s -= 4 / (n * pi) * std::sin(n * pi * x / L) * std::exp(-std::pow(n * pi / L, 2) * 100 / 0.01 * 10);
    EXPECT_NEAR(records.back().values.at(j), 20 - s, 0.03) << "column " << j + 1;
  }
  EXPECT_LT(m.worstBalance("canal.flows"), 1e-4);
}

}  // namespace

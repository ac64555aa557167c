#include <gtest/gtest.h>

#include <iomanip>
#include <regex>
#include <set>

#include "models/model.h"

// Whole models give the same heads whichever solver improves them.

namespace {

struct Choice {
  const char *type, *input;
};
const Choice choices[] = {
    {"PCG", "       200        50         1\n     1e-10      1e-8        1.         0         0         1        1.\n"},
    {"SIP", "      2000         5\n        1.     1e-10         1        0.         0\n"},
    {"SOR", "     20000\n        1.     1e-10         0\n"},
    {"DE4", "200 0 0 0\n3 0 1 1e-10 0\n"},
};

double largestDifference(const std::vector<Saved>& a, const std::vector<Saved>& b) {
  if (a.size() != b.size() || a.empty()) return INFINITY;
  double largest = 0;
  for (std::size_t r = 0; r < a.size(); ++r)
    for (std::size_t n = 0; n < a[r].values.size(); ++n)
      if (const double d = std::abs(a[r].values[n] - b[r].values.at(n)); !(d <= largest)) largest = d;
  return largest;
}

// All examples of the guide, each with every solver.
TEST(SolversOfModels, Examples) {
  for (const auto& folder : std::filesystem::directory_iterator(SOURCE_DIR + "/examples")) {
    if (!folder.is_directory()) continue;
    const std::string name = folder.path().filename().string();
    std::vector<Saved> expected;
    for (const auto& [type, input] : choices) {
      // Which cells become wet again depends on the way to the solution: only exact solvers take the same one.
      if (name == "mine" && (type == std::string("SIP") || type == std::string("SOR"))) continue;
      SCOPED_TRACE(name + " with " + type);
      Model m("example-with-" + std::string(type));
      std::filesystem::copy(folder.path(), m.folder, std::filesystem::copy_options::recursive);
      std::string names;
      for (const auto& file : std::filesystem::directory_iterator(m.folder))
        if (file.path().extension() == ".nam") names = m.read(file.path().filename().string());
      names = std::regex_replace(names, std::regex("\\n(PCG|SIP|SOR|DE4) +(\\d+).*"),
                                 "\n" + std::string(type) + " $2 solver.txt");
      ASSERT_EQ(m.file("all.nam", names).file("solver.txt", input).command("all.nam"), 0) << m.screen;
      std::smatch heads;
      if (!std::regex_search(names, heads, std::regex("\\S+\\.hds"))) continue;  // the example is about solute
      const std::vector<Saved> found = m.headRecords(heads.str());
      if (expected.empty()) expected = found;
      EXPECT_LT(largestDifference(found, expected), 1e-6);
    }
  }
}

TEST(SolversOfModels, ExamplesRunInBothPrograms) {
  for (const auto& folder : std::filesystem::directory_iterator(SOURCE_DIR + "/examples")) {
    if (!folder.is_directory()) continue;
    Model m = Model::example(folder.path().filename().string());
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      if (file.path().extension() != ".nam") continue;
      EXPECT_EQ(m.command(file.path().filename().string(), "simulator-r4"), 0) << file.path() << m.screen;
    }
  }
}

// The heads of the ground close before those of the channels, which then ask for one more iteration after the other.
TEST(SolversOfModels, EachStepIsReportedOnce) {
  Model m = Model::example("freshet");
  const std::string names = std::regex_replace(m.read("freshet.nam"), std::regex("\\nPCG +(\\d+).*"), "\nDE4 $1 solver.txt");
  ASSERT_EQ(m.file("all.nam", names).file("solver.txt", choices[3].input).command("all.nam"), 0) << m.screen;
  const std::string listing = m.read("freshet.lst");
  std::set<std::string> steps;
  const std::regex report("ITERATIONS FOR TIME STEP.*");
  for (std::sregex_iterator at(listing.begin(), listing.end(), report), end; at != end; ++at)
    EXPECT_TRUE(steps.insert(at->str()).second) << at->str();
  EXPECT_GT(steps.size(), 5u);
}

// What the guide tells about its examples of solvers.
TEST(SolversOfModels, ExamplesOfTheGuide) {
  Model wellfield = Model::example("wellfield");
  ASSERT_EQ(wellfield.command("wellfield.nam"), 0) << wellfield.screen;
  const std::vector<double> meadows = wellfield.headRecords("wellfield.hds").at(0).values;
  EXPECT_NEAR(meadows[60], -0.96, 0.005);
  EXPECT_NEAR(meadows[2 * 121 + 60], -1.91, 0.005);
  EXPECT_LT(wellfield.worstBalance("wellfield.flows"), 1e-4);

  // Left and right of the middle the heads differ from their mean by the same amount.
  Model weir = Model::example("weir");
  ASSERT_EQ(weir.command("weir.nam"), 0) << weir.screen;
  const std::vector<double> section = weir.headRecords("weir.hds").at(0).values;
  for (std::size_t k = 0; k < 5; ++k)
    for (std::size_t j = 0; j < 20; ++j) EXPECT_NEAR(section[20 * k + j] + section[20 * k + 19 - j], 7, 1e-9);
  EXPECT_NE(weir.read("weir.lst").find("    2 ITERATIONS FOR TIME STEP"), std::string::npos);
  EXPECT_NE(weir.read("weir.lst").find("CONSTANT HEAD =           9.15"), std::string::npos);
}

// A row of 11 cells of 1 by 1 by 1 with the ends held at 0.
Model row(const std::string& name, const std::string& periods, const std::vector<double>& heads, const Choice& solver) {
  std::ostringstream start;
  start << std::setprecision(17);
  for (double h : heads) start << h << ' ';
  Model m(name);
  const int count = static_cast<int>(std::count(periods.begin(), periods.end(), '\n'));
  m.package("DIS",
            "1 1 11 " + std::to_string(count) + " 0 0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" + periods)
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 9*1 -1\n-999\nINTERNAL 1 (FREE) 0\n" + start.str() + "\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0.1\n")
      .package(solver.type, solver.input)
      .saveAll();
  return m;
}

// A half wave between two ends at 0 keeps its shape: a step of length Δt divides its height by 1 + Δt·(2 −
// 2·cos(π/10))/S, S = 0.1, Δt 1, 2 and 4.
TEST(SolversOfModels, HalfWaveDecays) {
  std::vector<double> start, de4;
  for (int j = 0; j <= 10; ++j) start.push_back(j % 10 ? 10 * std::sin(j * std::acos(-1.0) / 10) : 0);
  const double height[] = {5.053389888, 1.708531176, 0.347581849};
  std::vector<Choice> solvers(std::begin(choices), std::end(choices));
  for (const char* input : {"1 0 0 0\n1 0 1 0 0\n", "1 0 0 0\n2 0 1 0 0\n", "1 0 0 0\n3 0 1 0 0\n"})
    solvers.push_back({"DE4", input});
  for (const Choice& solver : solvers)
    for (const char* program : {"simulator", "simulator-r4"}) {
      SCOPED_TRACE(std::string(program) + " " + solver.type + " " + solver.input);
      Model m = row("half-wave", "7 3 2 TR\n", start, solver);
      ASSERT_EQ(m.run(program), 0) << m.screen << m.listing();
      const std::vector<Saved> heads = m.headRecords();
      ASSERT_EQ(heads.size(), 3u);
      const bool small = program == std::string("simulator-r4");
      for (std::size_t s = 0; s < 3; ++s)
        for (std::size_t j = 0; j <= 10; ++j)
          EXPECT_NEAR(heads[s].values[j], height[s] * start[j] / 10, small ? 1e-5 : 2e-8);
      if (small || solver.input[0] != '1') continue;
      // How often DE4 is told to eliminate its matrix makes no difference.
      if (de4.empty()) de4 = heads.back().values;
      EXPECT_EQ(de4, heads.back().values);
    }
}

// The steady period comes to the straight line between its ends, here 0, and the transient one begins there; both have
// steps of the same length but not the same matrix. With a well in the middle the second differs from the first.
TEST(SolversOfModels, SteadyThenTransient) {
  std::vector<Saved> expected;
  for (const Choice& solver : choices) {
    SCOPED_TRACE(solver.type);
    Model m = row("steady-transient", "1 1 1 SS\n1 1 1 TR\n1 1 1 SS\n", std::vector<double>(11, 0.0), solver);
    m.package("WEL", "1 51\n1\n1 1 6 1\n1\n1 1 6 -1\n-1\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_LT(m.worstBalance(), 1e-7);
    const std::vector<Saved> heads = m.headRecords();
    // One unit enters in the middle and leaves evenly at both ends, five cells away: h = 5 · ½.
    EXPECT_NEAR(heads.at(0).values[5], 2.5, 1e-8);
    EXPECT_NEAR(heads.at(2).values[5], -2.5, 1e-8);
    if (expected.empty()) expected = heads;
    EXPECT_LT(largestDifference(heads, expected), 1e-7);
  }
}

// Water stands 5 high in a hollow between two cells that fall dry at once. 100 days of rain, 0.003 a day into pores of a
// tenth, raise it by 3.
TEST(SolversOfModels, HollowBetweenDryCells) {
  for (const Choice& solver : choices) {
    SCOPED_TRACE(solver.type);
    Model m("hollow");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nINTERNAL 1 (FREE) 0\n7 0 7\n100 10 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 5\n")
        .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT 0.1\n")
        .package("RCH", "1 51\n0\nCONSTANT 0.003\n")
        .package(solver.type, solver.input)
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_EQ(m.heads()[0], -888);
    EXPECT_NEAR(m.heads()[1], 8, 1e-9);
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// Four parts of an aquifer that have nothing to do with each other; in the first a lake gives the head. Rain falls on the
// second, 10 a day on each of four cells, and leaves by a river in the last one: 10 + 40/20 there. At the start its water
// stands below the river's bed, so that more comes in at any head. In the third a well takes what there is, and leaves a cell
// alone. The last one has rain, but no outlet: it is left out.
TEST(SolversOfModels, NothingHoldsTheStartingHeads) {
  for (const Choice& solver : choices)
    for (const char* program : {"simulator", "simulator-r4"}) {
      if (program == std::string("simulator-r4") && solver.type != std::string("PCG")) continue;
      SCOPED_TRACE(std::string(program) + " " + solver.type);
      Model m("parts");
      m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 0 1 1 1 1 0 1 1 0 1 1\n-999\nCONSTANT 5\n")
          .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
          .package("GHB", "1 51\n1\n1 1 1 7 20\n")
          .package("RCH", "1 51\n0\nINTERNAL 1. (FREE) -1\n0 0 4*0.001 0 0 0 0 2*0.001\n")
          .package("RIV", "1 51\n1\n1 1 6 10 20 8\n")
          .package("WEL", "1 51\n1\n1 1 8 -5\n")
          .package(solver.type, solver.input)
          .saveAll();
      ASSERT_EQ(m.run(program), 0) << m.screen << m.listing();
      const std::vector<double> heads = m.heads();
      EXPECT_NEAR(heads[0], 7, 1e-5);
      EXPECT_NEAR(heads[5], 12, 1e-5);
      EXPECT_EQ(heads[7], -888);
      EXPECT_EQ(heads[8], -999);
      EXPECT_EQ(heads[11], -999);
      EXPECT_TRUE(m.lists("NO WATER CAN FLOW OUT:       2. THE FIRST IS IN LAYER   1, ROW     1, COLUMN    11\n"
                          " THEY BECOME NO-FLOW CELLS, AND A RATE OF   20.000 "));
      EXPECT_LT(m.worstBalance(), 1e-5);
    }
}

// Four cells behind a no-flow cell get 20 a day each, and plants there drink half of it at the most.
TEST(SolversOfModels, PlantsAreNoOutletForAllTheRain) {
  for (const Choice& solver : choices) {
    Model m("plants");
    m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1 1 1 1 1 0 1 1 1 1\n-999\nCONSTANT 8\n")
        .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("RCH", "3 51\n0\nCONSTANT 0.002\n")
        .package("EVT", "3 51\n0 0 0\nCONSTANT 9.5\nCONSTANT 0.001\nCONSTANT 2\n")
        .package(solver.type, solver.input)
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver.type << m.screen;
    EXPECT_TRUE(m.lists("NO WATER CAN FLOW OUT:       4. THE FIRST IS IN LAYER   1, ROW     1, COLUMN     9\n")) << solver.type;
    EXPECT_LT(m.worstBalance(), 1e-5) << solver.type;
  }
}

// What wells bring to an aquifer without any outlet, others take: nothing but its starting heads says how high the water stands.
TEST(SolversOfModels, WellsInBalance) {
  for (const char* program : {"simulator", "simulator-r4"}) {
    Model m("balance");
    m.package("DIS", "1 1 11 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 40\n")
        .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", "100 50 1\n1e-4 1e-3 1 0 0 1 1\n")
        .package("WEL", "4 51\n4\n1 1 2 -0.6\n1 1 8 0.2\n1 1 9 0.2\n1 1 10 0.2\n")
        .saveAll();
    ASSERT_EQ(m.run(program), 0) << m.screen;
    for (const double h : m.heads()) EXPECT_NEAR(h, 40, 0.01) << program;
  }
}

// Where an aquifer is confined, its users needn't care for the top, and drains can stand far above it. Rain brings 10 a day to
// each of four cells, which conduct 50. All leaves by the lower drain: 100 + 40/50 there, and 0.6, 0.4 and 0.2 on the way.
TEST(SolversOfModels, DrainsAboveAConfinedAquifer) {
  for (const Choice& solver : choices)
    for (const double start : {-10, 0, 50, 150}) {
      Model m("artesian-drains");
      m.package("DIS", "1 1 4 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -50\n1 1 1 SS\n")
          .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT " + std::to_string(start) + "\n")
          .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
          .package("DRN", "2 51\n2\n1 1 1 103 50\n1 1 4 100 50\n")
          .package("RCH", "1 51\n0\nCONSTANT 1e-3\n")
          .package(solver.type, solver.input)
          .saveAll();
      ASSERT_EQ(m.run(), 0) << solver.type << start << m.screen;
      const std::vector<double> heads = m.heads(), expected{102, 101.8, 101.4, 100.8};
      for (std::size_t n = 0; n < 4; ++n) EXPECT_NEAR(heads[n], expected[n], 1e-5) << solver.type << start;
    }
}

// Solvers take turns when a name file lists several, and DE4's limit of outer iterations holds for all. A GMG file is
// opened and nothing else.
TEST(SolversOfModels, TwoSolvers) {
  Model m =
      row("two-solvers", "1 1 1 TR\n", {0, 1, 2, 3, 4, 5, 4, 3, 2, 1, 0}, {"PCG", "50 30 1\n1e-6 1e-6 1 0 0 0 1\n"});
  m.package("DE4", "1 0 0 0\n1 0 1 0 0\n").package("GMG", "no solver reads this\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  const auto de4 = m.listing().find("MAXIMUM HEAD CHANGE IN TIME STEP   1 OF STRESS PERIOD    1");
  const auto pcg = m.listing().find("     1 CALLS TO PCG ROUTINE FOR TIME STEP   1 IN STRESS PERIOD    1");
  EXPECT_NE(pcg, std::string::npos) << m.listing();
  EXPECT_LT(de4, pcg);
}

}  // namespace

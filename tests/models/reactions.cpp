#include <gtest/gtest.h>

#include <cmath>

#include "models/plume.h"

// Reactions, age and particles of solute in whole models: from their files to the results.

namespace {

// A row of cells whose water takes a day from one to the next, between two constant heads; or standing water.
Model row(const std::string& name, int cells, const std::string& time, bool flows = true) {
  const std::string inner = std::to_string(cells - 2), n = std::to_string(cells);
  Model m(name);
  m.package("DIS", "1 1 " + n + " 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" + time + " SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 " + inner + "*1 -1\n-999\nINTERNAL 1 (FREE) -1\n" +
                           std::to_string(1 + (flows ? 0.25 * (cells - 1) : 0)) + " " + inner + "*1 1\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
  return m;
}
MainInput within(int cells) {
  return {.subgrid = "1 1 1 1 2 " + std::to_string(cells - 1), .boundary = "CONSTANT 0"};
}

}  // namespace

// Water enters with age 0, and what was there at the start is as old as the simulation. Where the ground holds ages back,
// they grow there all the same.
TEST(Solute, Age) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "ELLAM"})
    for (const int RF : {1, 2}) {
      Model m = row("age", 42, "20 1 1");
      MainInput input = within(42);
      input.method = method;
      input.retardation = "CONSTANT " + std::to_string(RF);
      if (method == "MOCIMP") input.reactions = "0 0 0", input.dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
      Plume plume(m, input);
      plume.file("AGE", "1.0\n");
      ASSERT_EQ(plume.run(), 0) << m.screen;
      const std::vector<double> age = plume.last();
      double late = 0;
      for (int j = 0; j < 16 / RF; ++j) {
        EXPECT_NEAR(age[j], RF * (j + 0.5), 0.25 * RF) << method << RF << ' ' << j;
        late += age[j] - RF * (j + 0.5);
      }
      EXPECT_LT(std::abs(late), 0.1 * 16) << method << RF;
      EXPECT_NEAR(age[39], 20, 1e-6);
      EXPECT_NEAR(plume.budget("AGE-MASS INCREASE").at(0), 20 * 10 * RF, 1e-3);  // all of it, each day
      EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 0.03 * 20 * 10 * RF);
    }
}

// A tank of 250 is fed with 5 a day. Its water is 50 days old, and what enters and leaves adds up.
TEST(Solute, AgeOfATank) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT"}) {
    Model m("tank");
    m.package("DIS", "1 1 1 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 7.5\n1000 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("GHB", "1 0 CBC AUX CONC\n1\n1 1 1 20 10 0\n")
        .package("WEL", "1 0 CBC\n1\n1 1 1 -5\n")
        .package("SIP", "500 5\n1 1e-10 0 .001 0\n");
    MainInput input{.method = method, .subgrid = "1 1 1 1 1 1", .particles = "0 1", .porosity = "CONSTANT 1"};
    if (method == "MOCIMP") input.reactions = "0 0 0", input.dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
    Plume plume(m, input);
    plume.file("AGE", "1.0\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NEAR(plume.last().at(0), 50, 1e-4) << method;
    EXPECT_NEAR(plume.budget("RESIDUAL").at(0), 0, 1e-3) << method;
  }
}

// Rain fills a strip in 100 days, and flows to its end. Wherever it is mixed with all below, the water is as old as that.
TEST(Solute, AgeOfRainThatFlowsOn) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m("mixed-rain");
    m.package("DIS", "1 1 10 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n2000 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n9*1 -1\n-999\nCONSTANT 10\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("RCH", "1 0\n0\nCONSTANT .01\n")
        .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
    MainInput input{.method = method, .subgrid = "1 1 1 1 1 10", .porosity = "CONSTANT .1"};
    if (method == "MOCIMP") input.reactions = "0 0 0", input.dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
    Plume plume(m, input);
    plume.file("AGE", "1.0\n").file("CRCH", "0\nCONSTANT 0\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    for (int j = 0; j < 9; ++j) EXPECT_NEAR(plume.last().at(j), 100, 0.1) << method << j;
  }
}

// The same rate for all, once in the main input and once by cell; retardation likewise.
TEST(Solute, ReactionsByCell) {
  struct Case {
    const char *reactions, *retardation, *DK;
    double error;
  };
  for (const Case& c : {Case{"1 .02 0", "CONSTANT 1", "0 0 1 0 0 0\nCONSTANT .02\n", 1e-12},
                        {"1 0 0", "CONSTANT 2", "1 0 0 0 0 0\nCONSTANT 2\n", 0}}) {
    std::vector<double> C;
    for (bool byCell : {false, true}) {
      Model m = row(byCell ? "by-cell" : "by-layer", 42, "20 1 1");
      MainInput input = within(42);
      input.concentrations = "CONSTANT 5";
      if (!byCell) input.reactions = c.reactions, input.retardation = c.retardation;
      Plume plume(m, input);
      if (byCell) plume.file("DK", c.DK);
      ASSERT_EQ(plume.run(), 0) << m.screen;
      if (!byCell) C = plume.last();
      else for (std::size_t n = 0; n < C.size(); ++n) EXPECT_NEAR(plume.last()[n], C[n], c.error) << c.DK << n;
    }
  }
}

// Immobile pores take solute up for 10 days: the closed form is 88.353 in the water that moves and 58.234 in them.
TEST(Solute, DoublePorosity) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m = row("pores-" + method, 6, "10 100 1", false);
    MainInput input = within(6);
    input.method = method;
    if (method == "MOCIMP") input.reactions = "0 0 0", input.dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
    input.reports = "-1 0 0 0 0 0 0";
    input.concentrations = "CONSTANT 100";
    input.retardation = "CONSTANT 2";
    Plume plume(m, input);
    plume.file("DP", "0 0 0 2\nCONSTANT 0\nCONSTANT 0.1\nCONSTANT 0.01\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const auto mobile = plume.records(), immobile = readConcentrations(m.folder / "plume.cnc", 8, "DOUBLE POROSTY C");
    ASSERT_EQ(mobile.size(), 101u);
    ASSERT_EQ(immobile.size(), 101u);
    for (std::size_t n = 0; n <= 100; ++n)
      EXPECT_NEAR(0.25 * 2 * mobile[n].values[2] + 0.1 * immobile[n].values[2], 50, 1e-11) << method << n;
    EXPECT_NEAR(mobile.back().values[2], 88.353, 0.01);
    EXPECT_NEAR(immobile.back().values[2], 58.234, 0.04);
  }
}

// A river lowers the water table and raises it again. Immobile pores above it keep what they have: all that they have lost is in the water, or
// has left with it.
TEST(Solute, ImmobilePoresAboveTheWaterTable) {
  for (const std::string method : {"MOCWT", "MOCWTI"}) {
    Model m("pores-above-" + method);
    m.package("DIS", "1 1 5 3 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n1 1 1 TR\n100 3 1 TR\n100 3 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT -1\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 0\nCONSTANT .1\n")
        .package("GHB", "1 0 CBC AUX CONC\n1\n1 1 1 -1 20 0\n1\n1 1 1 -8 20 0\n1\n1 1 1 -1 20 0\n")
        .package("PCG", "200 50 1\n1E-10 1E-9 1 2 1 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 5", .reactions = "0 0 0", .weights = "0 0 5 1",
                    .dispersivities = "CONSTANT 1\nCONSTANT .1\nCONSTANT .1", .porosity = "CONSTANT .1"});
    plume.file("DP", "0 0 0 0\nCONSTANT 20\nCONSTANT .1\nCONSTANT .001\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    EXPECT_NEAR(plume.budget("INITIAL:MASS DOUBLE POROS").at(0), 9000, 1) << method;
    EXPECT_NEAR(plume.budget("RESIDUAL").back(), 0, 1e-6) << method;
  }
}

// The order in which the solver takes the cells doesn't matter.
TEST(Solute, OrderOfTheSolver) {
  std::vector<double> first;
  for (const std::string IDIREC : {"1", "2", "3", "4", "5", "6"}) {
    Model m("order" + IDIREC);
    m.package("DIS", "2 6 7 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n100 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 5*1 -1\n7*1\n7*1\n7*1\n7*1\n7*1\nCONSTANT 1\n-999\n"
                         "INTERNAL 1 (FREE) -1\n22 5*21 20\n7*21\n7*21\n7*21\n7*21\n7*21\nCONSTANT 21\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 5\nCONSTANT 1\nCONSTANT 9\nCONSTANT 1\n")
        .package("WEL", "1 0 CBCALLOCATE AUX CONC\n1\n2 5 3 -20 0\n")
        .package("PCG", "50 50 1\n1E-9 1E-9 1 2 1 1 1\n");
    MainInput input{.method = "MOCIMP", .subgrid = "1 2 1 6 1 7", .reactions = "0 0 0", .particles = "0 8"};
    input.solver = "1 3 " + IDIREC + " 1E-7 100";
    input.concentrations = input.strong = "CONSTANT 0\nCONSTANT 0";
    input.porosity = "CONSTANT .25\nCONSTANT .25";
    input.zones = "1\n-1 1";
    input.dispersivities = "CONSTANT 5\nCONSTANT 1\nCONSTANT .5";
    Plume plume(m, input);
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::vector<double> C = plume.last();
    if (first.empty()) first = C;
    EXPECT_GT(C[8], 0.1);
    for (std::size_t n = 0; n < C.size(); ++n) EXPECT_NEAR(C[n], first[n], 1e-6) << IDIREC << ' ' << n;
  }
}

// A well pours water into still ground, with the settings that the guide gives: after 20 days it fills a circle of
// √(20/(π·0.25)) = 5 cells.
TEST(Solute, WellInStillGround) {
  std::string status, strong;
  for (int i = 0; i < 31; ++i) {
    const bool edge = i == 0 || i == 30;
    status += edge ? "31*-1\n" : "-1 29*1 -1\n";
    strong += i == 15 ? "15*0 1 15*0\n" : "31*0\n";
  }
  Model m("still");
  m.package("DIS", "1 31 31 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n20 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "-999\nCONSTANT 10\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("WEL", "1 0 CBC AUX CONC\n1\n1 16 16 1 1\n")
      .package("PCG", "50 50 1\n1E-9 1E-9 1 2 1 1 1\n");
  Plume plume(m, {.subgrid = "1 1 1 31 1 31", .particles = "0 9", .moves = "0.5 0 1",
                  .strong = "INTERNAL 1 (FREE) -1\n" + strong});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const std::vector<double> C = plume.last();
  double mass = 0;
  for (double c : C) mass += 0.25 * c;
  EXPECT_NEAR(mass, 20, 2);
  for (int i = 0; i < 31; ++i)
    for (int j = 0; j < 31; ++j) {
      const double r = std::hypot(i - 15, j - 15);
      EXPECT_GT(C[i * 31 + j], r < 3.5 ? 0.9 : -1e-9) << i << ' ' << j;
      EXPECT_LT(C[i * 31 + j], r > 8 ? 0.1 : 1.1) << i << ' ' << j;
    }
}

// Both files have all particles at the start and at the end of each time step. Water stands in the lowest eighth of the
// cells: so do particles when the user wants them shown there.
TEST(Solute, ParticleFiles) {
  for (const auto& [PRTP, height] : {std::pair{"0", 1.}, {"1", 1.4375}}) {
    Model m = row("particles", 12, "4 2 1", false);
    m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 8\nCONSTANT 0\n4 2 1 SS\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n");
    MainInput input = within(12);
    input.particles = "0 1";
    input.reports = "0 0 0 0 0 0 -1";
    input.concentrations = "CONSTANT 3";
    Plume plume(m, input);
    plume.entry("PRTA 90 plume.pta").entry("PRTB 91 plume.ptb").entry(std::string("PRTP ") + PRTP);
    ASSERT_EQ(plume.run(), 0) << m.screen;

    std::istringstream text(m.read("plume.pta"));
    BinaryReader binary((m.folder / "plume.ptb").string(), 8);
    for (int record = 0; record < 3; ++record) {
      std::vector<double> header(6);
      for (double& value : header) text >> value;
      const double time = 2. * record, TIMV = record > 0 ? 2 : 0;
      EXPECT_EQ(header, (std::vector<double>{1, std::max(record, 1) * 1., record > 0 ? 1. : 0., 10, TIMV, time}));
      EXPECT_EQ(binary.integer(), record > 0);
      EXPECT_EQ(binary.integer(), 10);
      EXPECT_EQ(binary.real(), TIMV);
      EXPECT_EQ(binary.real(), time);
      for (int p = 0; p < 10; ++p)
        for (const double expected : {p + 2., 1., height, 3.}) {
          double value;
          text >> value;
          EXPECT_NEAR(value, expected, 1e-4);
          EXPECT_EQ(binary.real(), expected);
        }
    }
    EXPECT_FALSE(binary.more());
  }
}

// The figures of the guide, each from the last cell of a report, and what is known without the model.
TEST(Solute, ExamplesOfReactions) {
  const auto run = [](const std::string& name) {
    Model m = Model::example(name);
    EXPECT_EQ(m.command(name), 0) << m.screen;
    // The numbers of each report of mobile solute, after the one at the start.
    std::vector<std::vector<double>> reports;
    std::istringstream text(m.read(name + ".cna"));
    bool mobile = false;
    for (std::string line; std::getline(text, line);) {
      if (line.find("SUBGRID LAYER ") == 1) continue;
      if (line.find("IMOV=") != line.npos) {
        mobile = line.starts_with("CONC");
        if (mobile) reports.emplace_back();
        continue;
      }
      std::istringstream numbers(line);
      for (double C; mobile && numbers >> C;) reports.back().push_back(C);
    }
    reports.erase(reports.begin());
    return reports;
  };

  // 187 days on the way, 23 of them in the mud; spreading helps some of the drug through.
  const double drug = run("gallery").at(0).back();
  EXPECT_NEAR(drug, 1.03, 0.005);  // 1.05 with moves and cells without end
  EXPECT_NEAR(drug, 8 * std::exp(-0.0693 * 23.4 - 0.00347 * 164), 0.3);

  const auto solvent = run("fissures");
  EXPECT_NEAR(solvent.at(0).back(), 351.5, 0.5);
  EXPECT_NEAR(solvent.at(9).back(), 67.1, 0.5);

  const double filled = 10 * 0.2 / 0.001 / 365.25;  // years that the rain needs
  const auto ages = run("spring");
  for (double age : ages.at(0)) EXPECT_NEAR(age, filled, 0.005);
}

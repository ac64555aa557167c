#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "models/plume.h"

// Solute transport in whole models, against closed forms and against itself.

namespace {

// A row of 102 cells between two constant heads. Its water takes a day from cell to cell; solute moves in all but the
// outermost cells.
Model column(const std::string& name) {
  Model m(name);
  m.package("DIS", "1 1 102 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n50 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 100*1 -1\n-999\nINTERNAL 1 (FREE) -1\n2 100*1.5 1\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 25.25\nCONSTANT 1\n")
      .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
  return m;
}
MainInput front(const std::string& method) {
  return {.method = method, .subgrid = "1 1 1 1 2 101", .reactions = "0 0 0", .boundary = "CONSTANT 1",
          .dispersivities = "CONSTANT 1\nCONSTANT .1\nCONSTANT .1"};
}

// The front at x after a time t, when solute enters with the water alone: it doesn't spread in by itself.
double fluxInlet(double x, double t, double v, double D) {
  const double s = 2 * std::sqrt(D * t), a = x - v * t, b = x + v * t;
  return std::erfc(a / s) / 2 + std::sqrt(v * v * t / std::numbers::pi / D) * std::exp(-a * a / s / s) -
         (1 + v * x / D + v * v * t / D) * std::exp(v * x / D) * std::erfc(b / s) / 2;
}

}  // namespace

TEST(Transport, FrontInAColumn) {
  const struct { std::string method; double largest, mean; } cases[] = {
      {"MOC", 0.010, 0.002}, {"MOCIMP", 0.013, 0.0023}, {"MOCWT", 0.013, 0.003}, {"MOCWTI", 0.016, 0.003}};
  for (const Program& program : programs)
    for (const auto& c : cases) {
      Model m = column("front-" + c.method);
      Plume plume(m, front(c.method));
      m.file("pcg.txt", "50 50 1\n" + program.closure);
      ASSERT_EQ(plume.run(program.name), 0) << m.screen;
      const std::vector<double> C = plume.last();
      ASSERT_EQ(C.size(), 100u);
      double squares = 0;
      for (int j = 0; j < 100; ++j) {
        const double error = C[j] - fluxInlet(j + 0.5, 50, 1, 1);
        EXPECT_LT(std::abs(error), c.largest) << program.name << c.method << j;
        squares += error * error;
      }
      EXPECT_LT(std::sqrt(squares / 100), c.mean) << program.name << c.method;
      EXPECT_NEAR(plume.budget("SUBGRID BOUNDARY").at(0), 12.5, 12.5 * program.balance) << program.name;
      EXPECT_NE(plume.listing().find("MOVES REQUIRED TO COMPLETE THIS TIME STEP  =    112\n"), std::string::npos);
    }
}

// After 99.7 days the front stands in the last cell, which leaves as the mean of its particles. After 110 days water has left for ten.
TEST(Transport, FrontAtTheEdge) {
  const struct { std::string days; double out; } cases[] = {{"99.7", 0}, {"110", 2.5}};
  for (const std::string method : {"MOC", "MOCIMP"})
    for (const auto& c : cases) {
      Model m = column("front-at-the-edge");
      m.file("dis.txt", "1 1 102 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" + c.days + " 1 1 SS\n");
      MainInput input = front(method);
      input.dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
      Plume plume(m, input);
      ASSERT_EQ(plume.run(), 0) << m.screen;
      EXPECT_NEAR(plume.budget("SUBGRID BOUNDARY").at(1), -c.out, 0.125) << method;  // half a cell
    }
}

// Solute that begins to move later goes the same way.
TEST(Transport, BeginsInALaterPeriod) {
  std::vector<Concentrations> at[2];
  for (const bool later : {false, true}) {
    Model m = column("later");
    m.file("dis.txt", "1 1 102 3 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n8 1 1 SS\n8 1 1 SS\n8 1 1 SS\n");
    MainInput input = front("MOC");
    input.reports = "-2 0 0 0 0 0 0";
    Plume plume(m, input);
    if (later) plume.file("SSTR", "2\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    at[later] = plume.records();
    int lines = 0;  // of moves: one for each time step, since the screen is a file here
    for (std::size_t n = 0; (n = m.screen.find(" MOVE ", n)) != std::string::npos; ++n) ++lines;
    EXPECT_EQ(lines, later ? 2 : 3);
  }
  ASSERT_EQ(at[0].size(), 4u);
  ASSERT_EQ(at[1].size(), 3u);
  EXPECT_EQ(at[1][0].step, 0);
  for (int n = 1; n < 3; ++n) {
    EXPECT_EQ(at[1][n].moveTime, at[0][n].moveTime + 8);
    for (int j = 0; j < 100; ++j) EXPECT_NEAR(at[1][n].values[j], at[0][n].values[j], 1e-12);
  }
}

// Or never.
TEST(Transport, NeedsAPeriodToBegin) {
  for (const std::string SSTR : {"0", "2"}) {
    Model m = column("never");
    Plume plume(m, front("MOC"));
    plume.file("SSTR", SSTR + "\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NE(plume.listing().find("SOLUTE WILL NOT MOVE"), std::string::npos);
    EXPECT_TRUE(plume.records().empty());
  }
}

// Nothing of a model reaches into the next one: neither solute nor files.
TEST(Transport, InABatch) {
  Model m = column("batch");
  Plume plume(m, front("MOC"));
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const std::string alone = m.read("plume.cnc"), names = m.read("model.nam");
  m.file("flow.nam", names.substr(0, names.find("QSL"))).file("aquilex.bf", "model.nam\nflow.nam\nmodel.nam\n");
  ASSERT_EQ(m.command(""), 0) << m.screen;
  EXPECT_TRUE(m.read("plume.cnc") == alone);
}

// Wherever solute moves: when all water is the same, it stays so. Rock and flow vary in this model, and water comes from
// every side. The second period is transient; wells pump there.
TEST(Transport, UniformStaysUniform) {
  const struct { std::string name, range; int layers; std::string above, below; bool lateral; } subgrids[] = {
      {"grid", "1 3 1 7 1 8", 3, "", "", false},
      {"middle", "2 2 2 6 3 7", 1, " 7", " 7", true},
      {"lower layers", "2 3 1 7 1 8", 2, " 7", "", false},
      {"upper layers", "1 2 1 7 1 8", 2, "", " 7", false},
      {"corner", "1 2 1 4 1 4", 2, "", " 7", true},
  };
  for (const auto& s : subgrids)
    for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI"})
      for (const auto& [INTRPL, strong] : {std::pair<std::string, std::string>{"1", "1"}, {"2", "0"}}) {
        Model m("uniform");
        m.package("DIS", "3 7 8 2 4 2\n0 0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 5\nCONSTANT 0\n"
                         "100 1 1 SS\n100 2 1.2 TR\n")
            .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 6*1 -1\n-1 6*1 -1\n8*1\n4*1 0 3*1\n8*1\n8*1\n8*1\n"
                             "CONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 15\nCONSTANT 15\nCONSTANT 15\n")
            .package("LPF", "0 -888 0\n1 0 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n"
                            "INTERNAL 1 (FREE) -1\n1 2 3 4 5 6 7 8\n8*1\n1 1 9 9 1 1 1 1\n8*2\n8*2\n4*1 4*9\n8*5\n"
                            "CONSTANT .1\nCONSTANT 1e-3\nCONSTANT .2\n"
                            "CONSTANT .1\nCONSTANT .1\nCONSTANT 1e-3\nCONSTANT 5\nCONSTANT .3\nCONSTANT 1e-3\n")
            .package("PCG", "200 50 1\n1e-11 1e-9 1 2 1 1 1\n")
            .package("RCH", "1 0\n1\nCONSTANT .01\n-1\n")
            .package("WEL", "2 0 CBCALLOCATE AUX CONC\n1\n2 4 4 12 7\n2\n2 4 4 12 7\n1 3 3 -15 7\n")
            .package("RIV", "1 0 CBCALLOCATE AUX CONC\n1\n1 6 6 16 20 13 7\n-1\n");
        MainInput input;
        input.method = method;
        input.subgrid = s.range;
        input.reactions = "0 0 .01";
        input.particles = s.layers == 1 ? "0 4" : "0 8";
        input.moves = ".7 0.05 " + INTRPL;
        const auto each = [&](const std::string& record) {
          std::string all = record;
          for (int k = 1; k < s.layers; ++k) all += "\n" + record;
          return all;
        };
        input.concentrations = each("CONSTANT 7");
        input.boundary = s.lateral || !s.above.empty() || !s.below.empty() ? "CONSTANT 7" : "";
        input.zones = "1\n-1 7";
        input.strong = each("CONSTANT " + strong);
        input.weights = "0 0 0 " + strong;  // ISRCFIX
        input.dispersivities = "CONSTANT 2\nCONSTANT .5\nCONSTANT .1";
        input.porosity = each("CONSTANT .2");
        Plume plume(m, input);
        plume.file("CRCH", "0\nCONSTANT 7\n-1\n");
        ASSERT_EQ(plume.run(), 0) << m.screen;
        for (double C : plume.last())
          ASSERT_TRUE(C == -1 || std::abs(C - 7) < 1e-12) << C << s.name << method << INTRPL << strong;
      }
}

// What can be said in two ways gives the same, bit for bit.
TEST(Transport, TwoInputsOneResult) {
  struct Way {
    std::string name;
    MainInput input;
    std::string type, text;  // an option file
  };
  const MainInput moc = front("MOC"), imp = front("MOCIMP");
  const auto with = [](MainInput input, auto change) {
    change(input);
    return input;
  };
  const auto byCell = [](MainInput& i) { i.boundary = ""; };
  const auto retards = [](MainInput& i) { i.retardation = "CONSTANT 2"; };
  const auto fourPlaces = [](MainInput& i) {
    i.particles = "0 -4", i.pattern = "0 0 -.375\n0 0 -.125\n0 0 .125\n0 0 .375";
  };
  const Way ways[][2] = {
      {{"boundary-list", moc, "", ""}, {"boundary-cells", with(moc, byCell), "CBDY", "CONSTANT 1\n"}},
      {{"layer-retards", with(moc, retards), "", ""}, {"cells-retard", moc, "DK", "1 0 0 0 0 0\nCONSTANT 2\n"}},
      {{"layer-retards-imp", with(imp, retards), "", ""}, {"cells-retard-imp", imp, "DK", "1 0 0 0 0 0\nCONSTANT 2\n"}},
      {{"standard-pattern", moc, "", ""}, {"own-pattern", with(moc, fourPlaces), "", ""}}};
  for (const auto& pair : ways) {
    std::string files[2];
    for (int n : {0, 1}) {
      Model m = column(pair[n].name);
      Plume plume(m, pair[n].input);
      if (!pair[n].type.empty()) plume.file(pair[n].type, pair[n].text);
      ASSERT_EQ(plume.run(), 0) << m.screen;
      EXPECT_GT(plume.last().at(10), 0.9);
      files[n] = m.read("plume.cnc");
    }
    EXPECT_TRUE(files[0] == files[1]) << pair[1].name;
  }
}

TEST(Transport, DecaysEverywhereOrByCell) {
  std::vector<double> C[2];
  for (const bool byCell : {false, true}) {
    Model m = column("decay");
    MainInput input = front("MOC");
    input.concentrations = "CONSTANT 1";
    if (!byCell) input.reactions = "0 .02 0";
    Plume plume(m, input);
    if (byCell) plume.file("DK", "0 0 1 0 0 0\nCONSTANT .02\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    C[byCell] = plume.last();
  }
  for (std::size_t n = 0; n < C[0].size(); ++n) EXPECT_NEAR(C[0][n], C[1][n], 1e-12);
  EXPECT_NEAR(C[0][99], std::exp(-0.02 * 50), 1e-6);
}

// Solute comes in with a constant concentration and decays on its way. As long as none has come to the other end, what is
// there follows from that alone, wherever the rate of decay stands.
TEST(Transport, InflowDecays) {
  const double rate = 0.02, right = (1 - std::exp(-rate * 50)) / rate;  // in cells full of it
  for (const std::string method : {"MOC", "MOCIMP"})
    for (const bool inside : {true, false})
      for (const bool byCell : {false, true}) {
        Model m = column("inflow-decays");
        MainInput input = front(method);
        if (inside) input.subgrid = "1 1 1 1 1 102", input.boundary = "", input.zones = "1\n-1 1";
        if (!byCell) input.reactions = "0 .02 0";
        Plume plume(m, input);
        if (byCell) plume.file("DK", "0 0 1 0 0 0\nCONSTANT .02\n");
        ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
        double there = 0;
        for (double C : plume.last()) there += C;
        EXPECT_NEAR(there, right, 0.005 * right) << method << inside << byCell;
      }
}

// A well puts solute into clean water that flows by. What passes its cell in a move thins it at once: neither too much of it
// flows on, nor too little.
TEST(Transport, WellInWaterThatFlowsBy) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m("well-in-passing-water");
    m.package("DIS", "1 1 30 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n200 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n29*1 -1\n-999\nCONSTANT 10\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n")
        .package("WEL", "2 0 CBC AUX CONC\n2\n1 1 1 10 0\n1 1 10 10 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 30", .reactions = "0 0 0", .moves = "0.9 0.05 1",
                    .dispersivities = "CONSTANT .001\nCONSTANT 0\nCONSTANT 0"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const std::vector<double> C = plume.last();
    double there = 0;
    for (double c : C) there += 250 * c;  // m³ of water in a cell
    EXPECT_NEAR(there - plume.budget("CONSTANT HEAD").at(1), 2000, 40) << method;
    EXPECT_NEAR((C[10] + C[11] + C[12] + C[13]) / 4, 0.5, 0.02) << method;
  }
}

// A well brings solute, and the water of its cell spreads it as fast. Its concentration comes to rest all the same.
TEST(Transport, WellAmidDispersion) {
  Model m("well-amid-dispersion");
  std::string status = "15*-1\n";
  for (int i = 0; i < 13; ++i) status += "-1 13*1 -1\n";
  m.package("DIS", "1 15 15 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n200 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "15*-1\n-999\nCONSTANT 10\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
      .package("PCG", "200 50 1\n1e-10 1e-9 1 2 0 1 1\n")
      .package("WEL", "1 0 CBC AUX CONC\n1\n1 8 8 60 1\n");
  Plume plume(m, {.subgrid = "1 1 1 15 1 15", .reactions = "0 0 0", .particles = "0 9", .reports = "1 0 0 0 0 0 0",
                  .dispersivities = "CONSTANT 10\nCONSTANT 1\nCONSTANT 0", .porosity = "CONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  for (const Concentrations& c : plume.records()) {
    if (c.moveTime < 100) continue;
    const double C = c.values.at(7 * 15 + 7);
    EXPECT_TRUE(C > 0.92 && C < 1) << C << ' ' << c.moveTime;
  }
}

// Solute spreads while it is drawn to an outlet, so a good part stays behind, in long moves, too. Of what begins at a distance x so much
// has left by a time t as a front that comes in there would have at x.
TEST(Transport, SpreadsOnItsWayOut) {
  double leaves = 0;  // of five cells
  for (double x = 0.05; x < 5; x += 0.1) leaves += 0.1 * fluxInlet(x, 5, 1, 3);
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    Model m = column("out-" + method);
    m.file("dis.txt", "1 1 102 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n5 1 1 SS\n");
    MainInput input = front(method);
    input.moves = method == "ELLAM" ? "2" : "0.5 0.05 1";
    input.concentrations = "INTERNAL 1 (FREE) -1\n95*0 5*1";
    input.boundary = "CONSTANT 0";
    input.dispersivities = "CONSTANT 3\nCONSTANT 3\nCONSTANT 3";
    Plume plume(m, input);
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NEAR(plume.budget("SUBGRID BOUNDARY").at(1), -0.25 * leaves, 0.05 * 0.25 * leaves) << method;
  }
}

// A steady state may take no time. Then nothing moves, and all that follows is as it would be without it.
TEST(Transport, APeriodOfNoTime) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    std::vector<double> C[2], wells[2];
    for (const bool first : {false, true}) {
      Model m = column("no-time-" + method);
      m.file("dis.txt", "1 1 102 " + std::string(first ? "2" : "1") + " 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n" +
                            (first ? "0 1 1 SS\n" : "") + "10 1 1 SS\n");
      m.package("WEL", "1 0 CBC AUX CONC\n1\n1 1 60 -.1 0\n-1\n");
      MainInput input = front(method);
      if (method == "ELLAM") input.moves = "2";
      input.concentrations = "INTERNAL 1 (FREE) -1\n50*0 50*1";
      Plume plume(m, input);
      if (method != "ELLAM") plume.file("DP", "1 1 0 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT .01\nCONSTANT .01\nCONSTANT .1\n");
      ASSERT_EQ(plume.run(), 0) << method << m.screen;
      C[first] = plume.last(), wells[first] = plume.budget("WELLS");
    }
    EXPECT_EQ(C[0], C[1]) << method;
    EXPECT_EQ(wells[0], wells[1]) << method;
  }
}

// A plume drifts across the grid, with a dispersivity of four cells. It is a normal distribution from the start, and stays one.
TEST(Transport, PlumeAcrossTheGrid) {
  constexpr int cells = 40;
  std::string status = "40*-1\n", heads, start;
  for (int i = 0; i < cells; ++i) {
    for (int j = 0; j < cells; ++j) heads += std::to_string(100 - 0.1 * (i + j)) + " ";
    heads += "\n";
    if (i < 2) continue;
    status += "-1 38*1 -1\n";
    for (int j = 0; j < 38; ++j) start += std::to_string(std::exp(-(std::pow(i - 12, 2) + std::pow(j - 10, 2)) / 8)) + " ";
    if (i < 39) start += "\n";
  }
  const double way = 20 * 0.4 * std::numbers::sqrt2, along = 4 + 8 * way, across = 4 + 0.8 * way;  // variances
  for (const Program& program : programs)
    for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI"}) {
      Model m("across-the-grid");
      m.package("DIS", "1 40 40 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n20 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "40*-1\n-999\nINTERNAL 1 (FREE) -1\n" + heads)
          .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
          .package("PCG", "200 50 1\n" + program.closure);
      Plume plume(m, {.method = method, .subgrid = "1 1 2 39 2 39", .reactions = "0 0 0", .particles = "0 9", .moves = ".5 .05 1",
                      .solver = "0.5 2 1 1E-8 200", .weights = "0 0 5 1",
                      .concentrations = "INTERNAL 1 (FREE) -1\n" + start, .boundary = "CONSTANT 0",
                      .dispersivities = "CONSTANT 4\nCONSTANT .4\nCONSTANT 0"});
      ASSERT_EQ(plume.run(program.name), 0) << m.screen << plume.listing();
      const std::vector<double> C = plume.last();
      for (int i = 0; i < 38; ++i)
        for (int j = 0; j < 38; ++j) {
          const double x = (i + j - 20) / std::numbers::sqrt2 - way, y = (i - j) / std::numbers::sqrt2;
          const double exact = 4 / std::sqrt(along * across) * std::exp(-x * x / along / 2 - y * y / across / 2);
          EXPECT_NEAR(C.at(38 * i + j), exact, 0.008) << program.name << method << i << ' ' << j;
        }
    }
}

// A well in a row of cells takes 35 m³ a day from the left and 15 from the right. What comes from the left has a concentration of 1, and
// needs 73 days. So it is 0.7 of all that follows, however few particles there are.
TEST(Transport, WellBetweenTwoWaters) {
  for (const std::string method : {"MOC", "MOCIMP"})
    for (const std::string particles : {"0 1", "0 2", "0 4"}) {
      Model m("two-waters");
      m.package("DIS", "1 1 21 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n10000 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 19*1 -2\n-999\nINTERNAL 1 (FREE) -1\n12 19*11 10\n")
          .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
          .package("WEL", "1 0 CBC\n1\n1 1 11 -50\n")
          .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 21", .reactions = "0 0 0", .particles = particles, .moves = ".5 1 1",
                      .zones = "2\n-1 1\n-2 0", .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0"});
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      EXPECT_NEAR(plume.budget("WELLS").at(1) / (50 * (10000 - 73)), -0.7, 0.003) << method << particles;
    }
}

// A well puts 100 m³ a day with a concentration of 1 into a layer, another one 60 m away pumps as much. The paths of the water through
// the cells, followed one by one, bring it 3660 in 150 days. However few particles there are, and though they come in bursts, it gets
// no more.
TEST(Transport, PumpedFromAnotherWell) {
  std::string rows;
  for (int i = 0; i < 31; ++i) rows += i % 30 == 0 ? "31*-1\n" : "-1 29*1 -1\n";
  for (const Program& program : programs)
    for (const auto& [method, particles] : {std::pair{"MOC", "0 4"}, {"MOC", "0 9"}, {"MOCIMP", "0 4"}, {"MOCIMP", "0 9"}}) {
      Model m("doublet");
      m.package("DIS", "1 31 31 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 5\nCONSTANT 0\n150 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + rows + "-999\nCONSTANT 20\n")
          .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
          .package("WEL", "2 0 CBC AUX CONC\n2\n1 16 13 100 1\n1 16 19 -100 0\n")
          .package("PCG", "400 60 1\n" + program.closure);
      Plume plume(m, {.method = method, .subgrid = "1 1 2 30 2 30", .reactions = "0 0 0", .particles = particles, .moves = ".5 .05 1",
                      .solver = "1 2 1 1E-6 200", .boundary = "CONSTANT 0", .dispersivities = "CONSTANT .1\nCONSTANT 0\nCONSTANT 0"});
      ASSERT_EQ(plume.run(program.name), 0) << m.screen << plume.listing();
      EXPECT_NEAR(plume.budget("WELLS").at(1), -3660, 0.03 * 3660) << program.name << method << particles;
    }
}

// Clean rain falls on one half of a closed strip, and plants on the other one drink all of it. They leave the solute in the ground. In
// the end all of it is in the last cell, where few particles come.
TEST(Transport, PlantsLeaveTheSolute) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m("plants");
    m.package("DIS", "1 1 20 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n20000 20 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 12\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\nCONSTANT 1e-6\n")
        .package("RCH", "1 0\n0\nINTERNAL 1 (FREE) -1\n10*.01 10*0\n")
        .package("EVT", "1 0\n0 0 0\nCONSTANT 0\nINTERNAL 1 (FREE) -1\n10*0 10*.01\nCONSTANT 1\n")
        .package("PCG", "400 60 1\n1e-10 1e-9 1 2 0 1 1\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 20", .reactions = "0 0 0", .moves = ".5 1 1", .reports = "-1 0 0 0 0 0 0",
                    .concentrations = "CONSTANT 1", .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0"});
    plume.file("CRCH", "0\nCONSTANT 0\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const std::vector<Concentrations> all = plume.records();
    double mean = 0;  // it swings from step to step, since a particle is a quarter of its cell
    for (const Concentrations& c : all)
      for (double C : c.values) mean += C / 20 / static_cast<double>(all.size());
    EXPECT_NEAR(mean, 1, 0.2) << method;
    EXPECT_NEAR(plume.last().back(), 20, 5) << method;
  }
}

// A well brings water with a concentration of 10, or of -10, as isotopes and degrees have it: the one is the mirror image of the other.
TEST(Transport, BelowZero) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    std::vector<double> above;
    for (const std::string C : {"10", "-10"}) {
      Model m("below-zero");
      m.package("DIS", "1 1 12 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n10 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 10*1 -1\n-999\nINTERNAL 1 (FREE) -1\n2.1 10*2 2\n")
          .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\n")
          .package("WEL", "1 0 CBC AUX CONC\n1\n1 1 4 1 " + C + "\n")
          .package("PCG", "50 50 1\n1E-10 1E-10 1 2 1 1 1\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 1 2 11", .reactions = "0 0 0", .boundary = "CONSTANT 0",
                      .dispersivities = "CONSTANT .5\nCONSTANT 0\nCONSTANT 0"});
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      const std::vector<double> all = plume.last();
      if (above.empty()) above = all;
      else for (int j = 0; j < 10; ++j) EXPECT_NEAR(all[j], -above[j], 1e-6) << method << j;
    }
    EXPECT_GT(above[6], 5) << method;
  }
}

// The last cells are dry when transport begins, and get water later: it has the concentration of all other water.
TEST(Transport, DryCellsGetWater) {
  for (const std::string method : {"MOC", "MOCIMP"}) {
    Model m("dry-cells-get-water");
    m.package("DIS", "1 1 10 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n60 6 1 TR\n200 10 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1\n-999\nINTERNAL 1 (FREE) -1\n9 9*5\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n1\n1 1 0\nCONSTANT 2\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .25\n"
                        "CONSTANT 1\n")
        .package("PCG", "200 80 1\n1E-10 1E-8 1 2 1 1 1\n")
        .package("WEL", "2 0 CBC AUX CONC\n2\n1 1 9 -30 0\n1 1 10 -20 0\n0\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 10", .reactions = "0 0 0", .reports = "-1 0 0 0 0 0 0",
                    .inactive = "-999", .concentrations = "CONSTANT 1", .zones = "1\n-1 1",
                    .dispersivities = "CONSTANT 1\nCONSTANT 0\nCONSTANT 0"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    EXPECT_EQ(plume.records()[1].values.back(), -999);
    EXPECT_NE(plume.listing().find(" WARNING ***        2 TRANSPORT CELLS ARE DRY\n"), std::string::npos);
    for (double C : plume.last()) EXPECT_NEAR(C, 1, 1e-10) << method;

    plume.file("AGE", "1.\n");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    for (double age : plume.last()) EXPECT_TRUE(age >= 1 && age <= 261) << method << age;
  }
}

// A well takes 1200 of 3600 m³ of water, and another one brings 600 back. Of the solute half clings to the rock, and stays there
// when the water table falls. All water has a concentration of 7 all the time.
TEST(Transport, RockAboveTheWaterTable) {
  for (const std::string method : {"MOCWT", "MOCWTI", "ELLAM"}) {
    Model m("rock-above-the-water-table");
    m.package("DIS", "1 1 12 2 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 0\n60 6 1 TR\n60 6 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 15\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .2\n")
        .package("PCG", "200 80 1\n1E-10 1E-8 1 2 1 1 1\n")
        .package("WEL", "1 0 CBC AUX CONC\n1\n1 1 6 -20 0\n1\n1 1 9 10 7\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 1 1 12", .reactions = "0 0 0", .particles = "0 4", .weights = "0 0 5 1",
                    .reports = method == "ELLAM" ? "1 0 0 0 0 0" : "1 0 0 0 0 0 0", .concentrations = "CONSTANT 7",
                    .dispersivities = "CONSTANT 1\nCONSTANT 0\nCONSTANT 0", .retardation = "CONSTANT 2", .porosity = "CONSTANT .2"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    for (const Concentrations& c : plume.records())
      for (double C : c.values) ASSERT_NEAR(C, 7, 1e-5) << method << c.moveTime;
    const std::vector<double> dissolved = plume.budget("MASS DISSOLVED"), sorbed = plume.budget("MASS SORBED");
    EXPECT_NEAR(dissolved.at(0), 7 * 3600, 1) << method;
    EXPECT_NEAR(sorbed.at(0), 7 * 3600, 1) << method;
    const double close = method == "ELLAM" ? 1 : 200;  // a few particles share the water
    EXPECT_NEAR(dissolved.at(1), 7 * 3000, close) << method;
    EXPECT_NEAR(sorbed.at(1), 7 * 3600, close) << method;
    EXPECT_NEAR(dissolved.at(1) + sorbed.at(1), 7 * 6600, 1) << method;
  }
}

// A well pumps twice as much in a second steady state, and the water table lies deeper at once: the same solute is in less water,
// and the listing tells. A transient period between them takes the water out first.
TEST(Transport, SteadyStateAfterAnother) {
  for (const std::string method : {"MOCWT", "ELLAM"})
    for (const bool between : {false, true}) {
      std::string status;
      for (int i = 0; i < 9; ++i) status += "-1 9*1 -1\n";
      Model m("steady-after-steady");
      m.package("DIS", std::string("1 9 11 ") + (between ? "3" : "2") + " 4 2\n0\nCONSTANT 20\nCONSTANT 20\nCONSTANT 20\nCONSTANT 0\n" +
                           "50 1 1 SS\n" + (between ? "1000 12 1.5 TR\n" : "") + "50 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + status + "-999\nCONSTANT 15\n")
          .package("LPF", std::string("0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n") +
                              (between ? "CONSTANT 1E-5\nCONSTANT .2\n" : ""))
          .package("PCG", "200 80 1\n1E-10 1E-8 1 2 1 1 1\n")
          .package("WEL", "1 0 CBC AUX CONC\n1\n1 5 6 -300 0\n1\n1 5 6 -600 0\n-1\n");
      Plume plume(m, {.method = method, .subgrid = "1 1 1 9 1 11", .particles = "0 9", .weights = "0 0 5 1",
                      .reports = method == "ELLAM" ? "1 0 0 0 0 0" : "1 0 0 0 0 0 0", .concentrations = "CONSTANT 7",
                      .zones = "1\n-1 7", .porosity = "CONSTANT .2"});
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      double most = 0;
      for (const Concentrations& c : plume.records()) most = std::max(most, *std::ranges::max_element(c.values));
      if (between) {
        EXPECT_NEAR(most, 7, 1e-3) << method;
        continue;
      }
      EXPECT_GT(most, 7.2) << method;
      EXPECT_NE(plume.listing().find("CHANGE IN VOLUME DUE TO NEW SS STRESSES"), std::string::npos) << method;
    }
}

// Wherever water with solute comes in, the solute budget adds up without flags: a well pours it into still ground (its
// particles must find their way to all cells around), a weak one into a stream, rain into layers of unequal thickness, from
// where a well takes it.
TEST(Transport, BudgetsOfSources) {
  const struct { std::string name, layers, particles, WEL, rain, days; bool still; } cases[] = {
      {"still ground", "1", "16", "1 7 7 100 1", "0", "80", true},
      {"weak source", "1", "9", "1 7 4 .1 100", "0", "400", false},
      {"unequal layers", "3", "8", "2 7 10 -40 0", ".002", "400", false}};
  for (const std::string method : {"MOC", "MOCIMP"})
    for (const auto& c : cases) {
      const int layers = std::stoi(c.layers);
      const auto each = [&](const std::string& text) {
        std::string all;
        for (int k = 0; k < layers; ++k) all += text + "\n";
        return all;
      };
      const std::string rim = c.still ? "13*-1\n" : "-1 11*1 -1\n";
      std::string status = "INTERNAL 1 (FREE) -1\n" + rim, heads = "INTERNAL 1 (FREE) -1\n";
      for (int i = 0; i < 11; ++i) status += "-1 11*1 -1\n";
      status += rim;
      for (int i = 0; i < 13; ++i) heads += c.still ? "13*10\n" : "10 11*9 8.8\n";
      Model m("source-in-" + c.name.substr(0, c.name.find(' ')));
      m.package("DIS", c.layers + " 13 13 1 4 2\n" + (layers == 1 ? "0" : "0 0 0") + "\nCONSTANT 10\nCONSTANT 10\n" +
                           (layers == 1 ? "CONSTANT 10\n" : "CONSTANT 10\nCONSTANT 9\nCONSTANT 2\n") + "CONSTANT 0\n" + c.days +
                           " 1 1 SS\n")
          .package("BAS6", "FREE\n" + each(status.substr(0, status.size() - 1)) + "-999\n" + each(heads.substr(0, heads.size() - 1)))
          .package("LPF", "0 -888 0\n" + std::string(layers == 1 ? "0\n0\n1\n0\n0\n" : "0 0 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n") +
                              each("CONSTANT 10\nCONSTANT 1"))
          .package("PCG", "200 50 1\n1e-10 1e-8 1 2 0 1 1\n")
          .package("WEL", "1 0 CBC AUX CONC\n1\n" + c.WEL + "\n")
          .package("RCH", "1 0\n0\nCONSTANT " + c.rain + "\n");
      MainInput input{.method = method, .subgrid = "1 " + c.layers + " 1 13 1 13", .reactions = "0 0 0",
                      .particles = "0 " + c.particles};
      input.concentrations = input.strong = each("CONSTANT 0").substr(0, 11 * layers - 1);
      input.porosity = each("CONSTANT .25").substr(0, 13 * layers - 1);
      input.dispersivities = "CONSTANT .1\nCONSTANT .01\nCONSTANT .01";
      Plume plume(m, input);
      plume.file("CRCH", "0\nCONSTANT 1\n");
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      const double in = plume.budget("TOTAL IN").at(0);
      EXPECT_GT(in, 1000) << c.name;
      EXPECT_NEAR(plume.budget("RESIDUAL").at(0) / in, 0, 0.03) << method << ' ' << c.name;
      EXPECT_EQ(m.screen.find("solute budget is off"), std::string::npos);
      for (double C : plume.last()) EXPECT_GT(C, -0.01) << method << ' ' << c.name;
    }
}

// It rains on a section of ground 10 m thick, and all water leaves at the right end. At a depth of z it is
// 10 ε / N · ln(10 / (10 - z)) old, wherever one looks: N is the rain, ε the porosity.
TEST(Transport, AgeBelowRain) {
  constexpr int layers = 5;
  const auto each = [](const std::string& text) {
    std::string all = text;
    for (int k = 1; k < layers; ++k) all += "\n" + text;
    return all;
  };
  const std::string zeros = "0 0 0 0 0\n";
  Model m("section");
  m.package("DIS", "5 1 40 1 4 2\n" + zeros + "CONSTANT 20\nCONSTANT 20\nCONSTANT 10\nCONSTANT 8\nCONSTANT 6\nCONSTANT 4\n"
                   "CONSTANT 2\nCONSTANT 0\n20000 1 1 SS\n")
      .package("BAS6", "FREE\n" + each("INTERNAL 1 (FREE) -1\n39*1 -1") + "\n-999\n" + each("CONSTANT 10") + "\n")
      .package("LPF", "0 -888 0\n" + zeros + zeros + "1 1 1 1 1\n" + zeros + zeros + each("CONSTANT 50\nCONSTANT 50") + "\n")
      .package("PCG", "200 60 1\n1e-9 1e-7 1 2 0 1 1\n")
      .package("RCH", "3 0\n0 0\nCONSTANT .001\n");
  Plume plume(m, {.subgrid = "1 5 1 1 1 40", .particles = "0 9", .concentrations = each("CONSTANT 0"), .zones = "1\n-1 0",
                  .strong = each("CONSTANT 0"), .porosity = each("CONSTANT .2")});
  plume.file("CRCH", "0\nCONSTANT 0\n").file("AGE", "1\n").file("BFLX", "1\n0\n");  // rain comes through the top
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const std::vector<double> age = plume.last();
  const auto sum = [](double z) { return z < 10 ? z + (10 - z) * std::log((10 - z) / 10) : 10; };  // of ln(10 / (10 - z))
  for (int k = 1; k < layers; ++k) {
    double mean = 0;
    for (int j = 5; j < 35; ++j) mean += age.at(40 * k + j) / 30;
    const double exact = 2000 * (sum(2 * k + 2) - sum(2 * k)) / 2;
    EXPECT_NEAR(mean, exact, 0.05 * exact) << k;
  }
}

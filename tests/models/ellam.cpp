#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "models/plume.h"

// ELLAM in whole models. Whatever a model is about, its solute budget closes to the last digits, and `leak` asks for it.

namespace {

// The residual of the budget, relative to the solute that the model has to do with.
double leak(const Plume& plume) {
  double all = std::abs(plume.budget("MASS DISSOLVED").at(0)) + plume.budget("MASS SORBED").at(0);
  for (const char* total : {"TOTAL IN", "TOTAL OUT"}) all += std::abs(plume.budget(total).at(0));
  return std::abs(plume.budget("RESIDUAL").at(0)) / all;
}

enum Direction { Columns, Rows, Layers };

std::string times(int count, const std::string& text) {
  std::string all;
  for (int n = 0; n < count; ++n) all += text;
  return all;
}

// 50 cubes of 10 m in a row, between two more with constant heads: 25 m³ pass each day, and solute gets on by 1 m. The
// row can lie along columns, rows or layers, and water can come from its other end.
Model row(const std::string& name, const std::string& periods = "200 1 1 SS", Direction along = Columns,
          bool reversed = false) {
  constexpr int cells = 52;
  const int layers = along == Layers ? cells : 1;
  const std::string size[] = {"1 1 52 ", "1 52 1 ", "52 1 1 "};
  const auto values = [&](const std::string& first, const std::string& inner, const std::string& last) {
    if (along == Columns) return "INTERNAL 1 (FREE) -1\n" + first + " 50*" + inner + " " + last + "\n";
    const std::string before = along == Layers ? "CONSTANT " : "";
    return (along == Layers ? "" : "INTERNAL 1 (FREE) -1\n") + before + first + "\n" +
           times(50, before + inner + "\n") + before + last + "\n";
  };
  std::string bottoms;
  for (int k = 1; k <= layers; ++k) bottoms += "CONSTANT " + std::to_string(10 * (layers - k)) + "\n";
  const auto each = [&](const std::string& value) { return times(layers, value + " ") + "\n"; };

  Model m(name);
  m.package("DIS", size[along] + std::to_string(std::count(periods.begin(), periods.end(), 'S') / 2 +
                                                std::count(periods.begin(), periods.end(), 'T')) +
                       " 4 2\n" + each("0") + "CONSTANT 10\nCONSTANT 10\nCONSTANT " + std::to_string(10 * layers) + "\n" +
                       bottoms + periods + "\n")
      .package("BAS6", "FREE\n" + values("-1", "1", "-1") + "-999\n" +
                           values(reversed ? "10" : "15.1", "12", reversed ? "15.1" : "10"))
      .package("LPF", "0 -888 0\n" + each("0") + each("0") + each("1") + each("0") + each("0") +
                          times(layers, "CONSTANT 25\nCONSTANT 25\n" +
                                            std::string(periods.ends_with("TR") ? "CONSTANT 1e-5\n" : "")))
      .package("PCG", "200 50 1\n1E-12 1E-9 1 2 1 1 1\n");
  return m;
}

MainInput inRow(Direction along = Columns) {
  MainInput input{.method = "ELLAM", .moves = ".51", .boundary = "CONSTANT 1"};
  input.subgrid = along == Columns ? "1 1 1 1 2 51" : along == Rows ? "1 1 2 51 1 1" : "2 51 1 1 1 1";
  if (along == Layers) {
    input.concentrations = times(50, "CONSTANT 0\n");
    input.porosity = times(50, "CONSTANT .25\n");
  }
  return input;
}

}  // namespace

// One cell of 250 m³ is fed through its side with a concentration of 1, and a well takes the water. In each of ten moves
// 10 m³ are exchanged: θ = 0.04.
TEST(Ellam, Tank) {
  Model m("tank");
  m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n20 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1\n-999\nCONSTANT 20\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
      .package("PCG", "50 30 1\n1E-9 1E-9 1 2 0 1 1\n")
      .package("WEL", "1 0 CBC AUX CONC\n1\n1 1 2 -5 0\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 1 2 2", .moves = ".042", .reports = "1 0 0 0 0 0",
                  .boundary = "CONSTANT 1"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const auto C = plume.records();
  ASSERT_EQ(C.size(), 11u);
  for (int n = 0; n <= 10; ++n) EXPECT_NEAR(C[n].values[0], 1 - std::pow(0.98 / 1.02, n), 1e-9) << n;
  EXPECT_NEAR(plume.budget("SUBGRID BOUNDARY").at(0), 100, 1e-3);
  EXPECT_NEAR(plume.budget("WELLS").at(1), -17.5711, 1e-4);
  EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), 82.4289, 1e-3);
  EXPECT_LT(leak(plume), 1e-14);
}

// A well takes half of the water that passes a cell. One long move replaces all of it, and then the cell has what came in:
// the well has taken nothing from old water that was long gone.
TEST(Ellam, WellWhereWaterIsReplaced) {
  for (const bool cleans : {false, true}) {
    Model m("replaced");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n500 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1\n-999\nCONSTANT 20\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
        .package("PCG", "50 30 1\n1E-9 1E-9 1 2 0 1 1\n")
        .package("WEL", "2 0 CBC AUX CONC\n2\n1 1 2 -5 0\n1 1 3 -5 0\n");
    Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 1 2 2", .moves = "0", .reports = "1 0 0 0 0 0",
                    .concentrations = cleans ? "CONSTANT 1" : "CONSTANT 0", .boundary = cleans ? "CONSTANT 0" : "CONSTANT 1"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    EXPECT_NEAR(plume.last().at(0), cleans ? 0 : 1, 1e-6);
    EXPECT_LT(leak(plume), 1e-12);
  }
}

// A spill gets on by 20 cells in four moves, and spreads widely on its way. Its highest concentration follows the closed form.
TEST(Ellam, PeakOfASpill) {
  constexpr double before = 400, alpha = 10, way = 200;
  Model m = row("peak");
  MainInput input = inRow();
  input.reactions = "0 0 0", input.moves = "5", input.boundary = "CONSTANT 0";
  input.concentrations = "INTERNAL 1 (FREE) -1\n";
  for (int n = 0; n < 50; ++n) input.concentrations += std::to_string(100 * std::exp(-100 * (n - 10) * (n - 10) / before / 2)) + "\n";
  input.dispersivities = times(3, "CONSTANT " + std::to_string(alpha) + "\n");
  Plume plume(m, input);
  ASSERT_EQ(plume.run(), 0) << m.screen;
  EXPECT_EQ(plume.records().size(), 2u);
  const double highest = 100 * std::sqrt(before / (before + 2 * alpha * way));
  EXPECT_NEAR(std::ranges::max(plume.last()), highest, 0.03 * highest);
}

// A well beside a spill, with dispersivities of three cells. It gets what it gets in short moves, however long they may be.
TEST(Ellam, WellBesideASpill) {
  const auto pumped = [](const std::string& CELDIS) {
    const auto border = [](int n) { return n == 0 || n == 14; };
    std::string IBOUND, heads, start;
    for (int i = 0; i < 15; ++i)
      for (int j = 0; j < 15; ++j) {
        IBOUND += border(i) || border(j) ? "-1\n" : "1\n";
        heads += std::to_string(20 - 0.1 * j) + "\n";
        start += i > 6 && i < 9 && j > 5 && j < 8 ? "10\n" : "0\n";
      }
    Model m("beside");
    m.package("DIS", "1 15 15 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n300 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + IBOUND + "-999\nINTERNAL 1 (FREE) -1\n" + heads)
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
        .package("PCG", "50 30 1\n1E-9 1E-7 1 2 0 1 1\n")
        .package("WEL", "1 0 CBC AUX CONC\n1\n1 8 8 -1 0\n");
    Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 15 1 15", .reactions = "0 0 0", .moves = CELDIS, .reports = "-1 0 0 0 0 0",
                    .concentrations = "INTERNAL 1 (FREE) -1\n" + start, .dispersivities = "CONSTANT 30\nCONSTANT 9\nCONSTANT 3"});
    EXPECT_EQ(plume.run(), 0) << m.screen;
    return -plume.budget("WELLS").at(1);
  };
  const double right = pumped(".1");
  for (const char* CELDIS : {"0", "5", "1"}) EXPECT_NEAR(pumped(CELDIS), right, 0.05 * right) << CELDIS;
}

// Where no water flows solute only decays, whatever the shape of the cells, of the plume and of the rock.
TEST(Ellam, StillWater) {
  const std::string plume1 = "INTERNAL 1 (FREE) -1\n0 9 0 0\n7 1e4 .1 3\n0 0 2 5\n",
                    plume2 = "INTERNAL 1 (FREE) -1\n1 0 0 8\n1e-3 4 6 0\n50 0 0 1\n";
  for (const Program& program : programs) {
    Model m("still-water");
    m.package("DIS", "2 3 4 1 4 2\n0 0\nINTERNAL 1 (FREE) -1\n10 30 5 20\nINTERNAL 1 (FREE) -1\n7 14 50\n"
                     "INTERNAL 1 (FREE) -1\n20 21 22 23\n4*20\n4*25\nCONSTANT 9\nCONSTANT 0\n100 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 3*1\n1 1 0 1\n4*1\nCONSTANT 1\n-999\nCONSTANT 30\nCONSTANT 30\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", "50 50 1\n" + program.closure);
    Plume plume(m, {.method = "ELLAM", .subgrid = "1 2 1 3 1 4", .reactions = "1 .01 0", .concentrations = plume1 + plume2,
                    .retardation = "INTERNAL 1 (FREE) -1\n1 3",
                    .porosity = "INTERNAL 1 (FREE) -1\n.1 .2 .3 .4\n4*.25\n4*.1\nCONSTANT .3"});
    ASSERT_EQ(plume.run(program.name), 0) << m.screen;
    const std::vector<Concentrations> all = plume.records();
    const double digits = program.name == "simulator" ? 1e-12 : 1e-6;
    for (int layer : {0, 1})
      for (int n = 0; n < 12; ++n) {
        const double before = all[layer].values[n], after = all[all.size() - 2 + layer].values[n];
        if (layer == 0 && n == 6) EXPECT_EQ(after, -1);
        else EXPECT_NEAR(after, before * std::exp(-1), 1e4 * digits) << layer << ' ' << n;
      }
    EXPECT_LT(leak(plume), 10 * digits);
  }
}

// A front that spreads, in sharp comparison with the closed form; solute that clings to the rock takes twice as long.
TEST(Ellam, Front) {
  const auto exact = [](double x) {  // solute enters with the water alone; v = 1, D = 10, t = 200
    const double s = 2 * std::sqrt(2000.), a = x - 200, b = x + 200;
    return std::erfc(a / s) / 2 + std::sqrt(20 / std::numbers::pi) * std::exp(-a * a / s / s) -
           (1 + x / 10 + 20) * std::exp(x / 10) * std::erfc(b / s) / 2;
  };
  for (const auto& [periods, RF] : {std::pair<std::string, std::string>{"200 1 1 SS", "1"}, {"400 1 1 SS", "2"}}) {
    Model m = row("front", periods);
    MainInput input = inRow();
    input.reactions = "0 0 0";
    input.dispersivities = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1";
    input.retardation = "CONSTANT " + RF;
    Plume plume(m, input);
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::vector<double> C = plume.last();
    for (int j = 0; j < 50; ++j) EXPECT_NEAR(C[j], exact(10 * j + 5), 0.004) << j;
    EXPECT_LT(leak(plume), 1e-13);
  }
}

// Uniform water stays as it is: in short moves and in long ones, where solute clings to the rock, and where columns, pores
// or rock change.
TEST(Ellam, UniformStaysUniform) {
  const std::string uneven = "INTERNAL 1 (FREE) -1\n17*10 9*40 2 25*10\n";
  const struct { std::string widths, RF, porosity; } cases[] = {
      {"CONSTANT 10\n", "1", "CONSTANT .25"}, {"CONSTANT 10\n", "2", "INTERNAL 1 (FREE) -1\n20*.25 10*.1 20*.25"},
      {uneven, "1", "CONSTANT .25"}};
  for (const auto& c : cases)
    for (const std::string CELDIS : {".05005", ".27", ".9", "3.3"}) {
      Model m = row("uniform");
      m.file("dis.txt", "1 1 52 1 4 2\n0\n" + c.widths + "CONSTANT 10\nCONSTANT 10\nCONSTANT 0\n200 1 1 SS\n");
      MainInput input = inRow();
      input.moves = CELDIS;
      input.concentrations = "CONSTANT 1";
      input.retardation = "CONSTANT " + c.RF;
      input.porosity = c.porosity;
      Plume plume(m, input);
      ASSERT_EQ(plume.run(), 0) << m.screen;
      for (double C : plume.last()) EXPECT_NEAR(C, 1, 1e-6) << c.widths << c.RF << ' ' << CELDIS;
      EXPECT_NEAR(plume.budget("SUBGRID BOUNDARY").at(1) / plume.budget("SUBGRID BOUNDARY").at(0), -1, 1e-6);
      EXPECT_LT(leak(plume), 1e-12);  // up to 4000 moves are added up
    }
}

// Uniform water stays uniform wherever it goes: around wells, where it soon goes faster and another way, through thick layers
// and thin ones, into storage and out of it.
TEST(Ellam, UniformInAnyWater) {
  for (const std::string Q : {"100", "-100", "-20"})
    for (const std::string CELDIS : {".5", "3", "20"})
      for (const bool steady : {true, false}) {
        Model m("wells");
        m.package("DIS", "2 13 15 2 4 2\n0 0\nINTERNAL 1 (FREE) -1\n5*10 14 20 14 7*10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 3\n"
                         "CONSTANT -9\n" + times(2, steady ? "50 2 1 SS\n" : "50 4 1.5 TR\n"))
            .package("BAS6", "FREE\n" + times(2, "INTERNAL 1 (FREE) -1\n" + times(13, "-1 13*1 -1\n")) + "-999\n" +
                                 times(2, "INTERNAL 1 (FREE) -1\n" + times(13, "8 13*7.5 7\n")))
            .package("LPF", std::string("0 -888 0\n") + (steady ? "0" : "1") + " 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 25\nCONSTANT 1\n" +
                                std::string(steady ? "" : "CONSTANT 1E-5\nCONSTANT .25\n") + "CONSTANT 5\nCONSTANT 1\n" +
                                std::string(steady ? "" : "CONSTANT 1E-4\n"))
            .package("WEL", "1 0 CBC AUX CONC\n1\n2 7 7 " + Q + " 7\n1\n2 7 7 " + Q + "0 7\n")
            .package("RCH", "1 0\n0\nCONSTANT .002\n0\nCONSTANT .02\n")
            .package("PCG", "150 60 1\n1E-11 1E-9 1 2 0 1 1\n");
        Plume plume(m, {.method = "ELLAM", .subgrid = "1 2 1 13 1 15", .moves = CELDIS, .reports = "1 0 0 0 0 0",
                        .concentrations = "CONSTANT 7\nCONSTANT 7", .zones = "1\n-1 7",
                        .porosity = "CONSTANT .25\nCONSTANT .1"});
        plume.file("CRCH", "0\nCONSTANT 7\n-1\n");
        ASSERT_EQ(plume.run(), 0) << m.screen;
        for (const Concentrations& c : plume.records())
          for (double C : c.values) ASSERT_NEAR(C, 7, 7e-6) << Q << ' ' << CELDIS << ' ' << steady << ' ' << c.moveTime;
        EXPECT_LT(leak(plume), 1e-12);
      }
}

// Clean water meets that of a well. No cell gets more than the well brings, or less than nothing.
TEST(Ellam, NothingBeyondWhatMoves) {
  for (const std::string CELDIS : {".5", "3"}) {
    Model m("front");
    m.package("DIS", "1 7 7 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n50 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + times(7, "-1 5*1 -1\n") + "-999\nINTERNAL 1 (FREE) -1\n" +
                             times(7, "12 5*11.5 10.8\n"))
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\n")
        .package("WEL", "1 0 CBC AUX CONC\n1\n1 4 3 60 1\n")
        .package("PCG", "150 60 1\n1E-10 1E-8 1 2 0 1 1\n");
    Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 7 1 7", .moves = CELDIS, .reports = "1 0 0 0 0 0", .zones = "1\n-1 0"});
    ASSERT_EQ(plume.run(), 0) << m.screen;
    for (const Concentrations& c : plume.records())
      for (double C : c.values) EXPECT_TRUE(C > -1e-6 && C < 1 + 1e-6) << C << ' ' << CELDIS << ' ' << c.moveTime;
    EXPECT_NEAR(plume.last().at(3 * 7 + 3), 0.99, 0.04);  // as a fine grid has it; short moves blur a narrow plume
    EXPECT_LT(leak(plume), 1e-12);
  }
}

// Each cell holds what its own concentration says. 100 m³ with a porosity of 0.25 lie above 1000 m³ of clean water.
TEST(Ellam, InitialMassOfUnequalCells) {
  Model m("mass");
  m.package("DIS", "2 1 1 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 1\nCONSTANT 0\nCONSTANT -10\n10 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 20\nCONSTANT 20\n")
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\n" + times(4, "CONSTANT 10\n"))
      .package("PCG", "50 50 1\n1E-9 1E-9 1 2 0 1 1\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 2 1 1 1 1", .concentrations = "CONSTANT 100\nCONSTANT 0",
                  .porosity = "CONSTANT .25\nCONSTANT .25"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  EXPECT_EQ(plume.budget("MASS DISSOLVED").at(0), 2500);
  EXPECT_EQ(plume.budget("MASS DISSOLVED").at(1), 2500);
}

// The way in which a model lies in its grid makes no difference.
TEST(Ellam, AnyDirection) {
  std::vector<double> first;
  for (const Direction along : {Columns, Rows, Layers})
    for (const bool reversed : {false, true}) {
      Model m = row("direction", "200 1 1 SS", along, reversed);
      MainInput input = inRow(along);
      input.reactions = "0 .001 0";
      input.dispersivities = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1";
      Plume plume(m, input);
      ASSERT_EQ(plume.run(), 0) << m.screen;
      std::vector<double> C = plume.last();
      if (reversed) std::ranges::reverse(C);
      if (first.empty()) first = C;
      ASSERT_EQ(C.size(), 50u);
      for (int n = 0; n < 50; ++n) EXPECT_NEAR(C[n], first[n], 1e-7) << along << reversed << n;
      EXPECT_LT(leak(plume), 1e-13);
    }
}

// Water that enters is new, and as old as its way is long.
TEST(Ellam, Age) {
  for (const std::string RF : {"1", "2"}) {
    Model m = row("age", RF == "1" ? "400 1 1 SS" : "800 1 1 SS");
    MainInput input = inRow();
    input.moves = ".5005";
    input.boundary = "CONSTANT 0";
    input.retardation = "CONSTANT " + RF;
    Plume plume(m, input);
    plume.file("AGE", "1.0\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::vector<double> age = plume.last();
    for (int j = 0; j < 10; ++j) EXPECT_NEAR(age[j], std::stoi(RF) * (10 * j + 5), 1e-3) << j;
    EXPECT_LT(leak(plume), 1e-13);
  }
}

// Stress periods, and whether solute moves from the first one on, are a matter of time alone.
TEST(Ellam, LaterPeriods) {
  const struct { std::string periods, SSTR; double begins; } cases[] = {
      {"200 1 1 SS", "", 0}, {"100 1 1 SS\n100 1 1 SS", "", 0}, {"30 1 1 SS\n200 1 1 SS", "2", 30},
      {"30 1 1 TR\n200 1 1 TR", "2", 30}, {"50 2 1 SS\n150 3 1 SS", "", 0}};
  std::vector<double> first;
  for (const auto& c : cases) {
    Model m = row("periods", c.periods);
    MainInput input = inRow();
    input.reactions = "0 0 0";
    input.concentrations = "CONSTANT .1";
    input.dispersivities = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1";
    Plume plume(m, input);
    if (!c.SSTR.empty()) plume.file("SSTR", c.SSTR + "\n");
    ASSERT_EQ(plume.run(), 0) << m.screen;
    const std::vector<double> C = plume.last();
    if (first.empty()) first = C;
    EXPECT_NEAR(plume.records().back().moveTime, 200 + c.begins, 1e-9);
    for (int n = 0; n < 50; ++n) EXPECT_NEAR(C[n], first[n], c.periods.ends_with("TR") ? 1e-4 : 1e-8) << c.periods << n;
    EXPECT_LT(leak(plume), 1e-13);
  }
}

// Solute comes down from a layer whose rock holds none of it to others that do. All get the concentration of the water.
TEST(Ellam, RetardationChangesOnTheWay) {
  Model m = row("layers", "2000 1 1 SS", Layers);
  MainInput input = inRow(Layers);
  input.retardation = "INTERNAL 1 (FREE) -1\n25*1 25*4";
  Plume plume(m, input);
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (double C : plume.last()) EXPECT_NEAR(C, 1, 1e-3);
  EXPECT_LT(leak(plume), 1e-13);
}

// A spill drifts obliquely through a plane of the grid, and spreads more along its way than across. Its centre and its
// variances follow the closed forms: D = αT |v| + (αL - αT) v v / |v|, and variances grow by 2 D t. It begins smooth, since what
// keeps concentrations from falling below 0 beside a sharp edge spreads solute in all directions alike. Far out, where
// little of it is, that still takes a two thousandth of the covariance.
TEST(Ellam, SpreadsObliquely) {
  constexpr int cells = 51;
  constexpr double t = 100, vx = 0.8, vy = 0.6, alphaL = 10, alphaT = 2, before = 600;
  for (const auto& [x, y] : {std::pair{Columns, Rows}, {Columns, Layers}, {Rows, Layers}}) {
    int size[] = {1, 1, 1};
    size[x] = size[y] = cells;
    const int layers = size[Layers];
    std::string IBOUND, heads, start, bottoms;
    for (int k = 0; k < layers; ++k) {
      for (std::string* array : {&IBOUND, &heads, &start}) *array += "INTERNAL 1 (FREE) -1\n";
      for (int i = 0; i < size[Rows]; ++i)
        for (int j = 0; j < size[Columns]; ++j) {
          const int at[] = {j, i, k}, a = at[x], b = at[y];
          const bool edge = std::min(a, b) == 0 || std::max(a, b) == cells - 1;
          IBOUND += edge ? "-1\n" : "1\n";
          heads += std::to_string(1000 - 10 * (vx * a + vy * b) / 100) + "\n";
          start += std::to_string(1e6 * std::exp(-50 * ((a - 18) * (a - 18) + (b - 20) * (b - 20)) / before)) + "\n";
        }
      bottoms += "CONSTANT " + std::to_string(10 * (layers - 1 - k)) + "\n";
    }
    const auto each = [&](const std::string& value) { return times(layers, value + " ") + "\n"; };
    Model m("oblique");
    m.package("DIS", std::to_string(layers) + " " + std::to_string(size[Rows]) + " " + std::to_string(size[Columns]) +
                         " 1 4 2\n" + each("0") + "CONSTANT 10\nCONSTANT 10\nCONSTANT " + std::to_string(10 * layers) +
                         "\n" + bottoms + "100 1 1 SS\n")
        .package("BAS6", "FREE\n" + IBOUND + "-999\n" + heads)
        .package("LPF", "0 -888 0\n" + each("0") + each("0") + each("1") + each("0") + each("0") +
                            times(layers, "CONSTANT 25\nCONSTANT 25\n"))
        .package("PCG", "200 50 1\n1E-10 1E-7 1 2 1 1 1\n");
    MainInput input{.method = "ELLAM", .reactions = "0 0 0", .moves = ".99", .concentrations = start, .zones = "0"};
    input.subgrid = "1 " + std::to_string(layers) + " 1 " + std::to_string(size[Rows]) + " 1 " + std::to_string(size[Columns]);
    input.dispersivities = "CONSTANT 10\nCONSTANT 2\nCONSTANT 2";
    input.porosity = times(layers, "CONSTANT .25\n");
    Plume plume(m, input);
    ASSERT_EQ(plume.run(), 0) << m.screen;

    const std::vector<double> C = plume.last();
    double mass = 0, X = 0, Y = 0, XX = 0, XY = 0, YY = 0;
    for (int b = 0; b < cells; ++b)
      for (int a = 0; a < cells; ++a) {
        const double c = C[b * cells + a], u = 10 * (a - 18), w = 10 * (b - 20);
        mass += c, X += c * u, Y += c * w, XX += c * u * u, XY += c * u * w, YY += c * w * w;
      }
    X /= mass, Y /= mass;
    const auto D = [&](double v, double w) { return (v == w ? alphaT : 0) + (alphaL - alphaT) * v * w; };
    EXPECT_NEAR(X, vx * t, 0.02);
    EXPECT_NEAR(Y, vy * t, 0.02);
    EXPECT_NEAR(XX / mass - X * X, before + 2 * D(vx, vx) * t, 15);  // a cell has 10 by 10
    EXPECT_NEAR(XY / mass - X * Y, 2 * D(vx, vy) * t, 0.5);
    EXPECT_NEAR(YY / mass - Y * Y, before + 2 * D(vy, vy) * t, 15);
    EXPECT_LT(leak(plume), 1e-13);
  }
}

// Solute spreads until it is the same everywhere, through thin layers and thick ones alike; none is made or lost.
TEST(Ellam, DiffusionEvensOut) {
  Model m("even");
  m.package("DIS", "3 1 4 1 4 2\n0 0 0\nINTERNAL 1 (FREE) -1\n10 30 5 20\nCONSTANT 10\nCONSTANT 21\nCONSTANT 20\n"
                   "CONSTANT 10\nCONSTANT 0\n1E7 5 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 0 1\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 30\nCONSTANT 30\nCONSTANT 30\n")
      .package("LPF", "0 -888 0\n0 0 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n" + times(6, "CONSTANT 1\n"))
      .package("PCG", "50 50 1\n1E-10 1E-9 1 2 1 1 1\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 3 1 1 1 4", .reactions = "1 0 1",
                  .concentrations = "INTERNAL 1 (FREE) -1\n650 0 0 0\nCONSTANT 0\nCONSTANT 0",
                  .retardation = "CONSTANT 2", .porosity = "CONSTANT .25\nCONSTANT .1\nCONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  const std::vector<double> C = plume.last();
  for (int n = 0; n < 12; ++n) EXPECT_NEAR(C[n], n == 2 ? -1 : C[0], 1e-6 * C[0]) << n;
  EXPECT_NEAR(plume.budget("MASS DISSOLVED").at(1), plume.budget("MASS DISSOLVED").at(0), 1e-6);
  EXPECT_LT(leak(plume), 1e-13);  // though what spreads is a million times as much as there is
}

// A well at the closed end takes water through the far face of its cell, or from all of it. Rain comes through the top.
TEST(Ellam, FacesThatLeadNowhere) {
  for (const std::string IFACE : {"0", "2", "-1"})
    for (const std::string CELDIS : {".3", "3"}) {
      Model m = row("closed");
      m.file("bas6.txt", "FREE\nINTERNAL 1 (FREE) -1\n-1 51*1\n-999\nCONSTANT 15\n");
      m.package("WEL", "1 0 CBC AUX IFACE\n1\n1 1 52 -25 " + IFACE + "\n").package("RCH", "1 0\n1\nCONSTANT .001\n");
      MainInput input = inRow();
      input.subgrid = "1 1 1 1 2 52";
      input.moves = CELDIS;
      input.concentrations = "CONSTANT 1";
      Plume plume(m, input);
      plume.file("BFLX", "1\n0\n").file("CRCH", "0\nCONSTANT 1\n");
      ASSERT_EQ(plume.run(), 0) << m.screen;
      for (double C : plume.last()) EXPECT_NEAR(C, 1, 0.02) << IFACE << ' ' << CELDIS;
      EXPECT_NEAR(plume.budget("WELLS").at(1), -5000, 100) << IFACE << ' ' << CELDIS;
      EXPECT_LT(leak(plume), 1e-13);
    }
}

// In a single long move all points run past a cell that conducts little. It still has the water that is everywhere.
TEST(Ellam, PointsMissACell) {
  Model m("missed");
  m.package("DIS", "1 2 6 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -5\n3000 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 5*1\n-1 5*1\n-999\nCONSTANT 100\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nINTERNAL 1 (FREE) -1\n21.7 101.5 .1 10.1 8.9 88\n2.5 4.9 10.9 32.1 1.1 19.1\nCONSTANT 1\n")
      .package("WEL", "3 0 CBC AUX CONC\n3\n1 1 4 20 7\n1 2 6 -5 7\n1 2 6 5 7\n")
      .package("PCG", "500 100 1\n1E-10 1E-9 1 2 1 1 1\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 2 1 6", .reactions = "1 0 0", .moves = "0", .reports = "-1 0 0 0 0 0",
                  .concentrations = "CONSTANT 7", .zones = "1\n-1 7", .porosity = "CONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (double C : plume.last()) EXPECT_NEAR(C, 7, 7e-6);
}

// Rivers, drains and the heads at both ends change all water of a strip many times in a single move. Nothing gets out of the range of what comes.
TEST(Ellam, RiversAndDrainsSideBySide) {
  Model m("in-and-out");
  m.package("DIS", "1 3 6 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n50 1 1 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT -1\n")
      .package("LPF", "0 -888 0\n1\n0\n1\n0\n0\nCONSTANT 50\nCONSTANT 5\nCONSTANT 1E-5\nCONSTANT .25\n")
      .package("RIV", "3 0 CBC AUX CONC\n3\n1 1 2 0 50 -2 0\n1 2 2 0 500 -2 20\n1 3 2 0 50 -2 0\n")
      .package("DRN", "3 0 CBC\n3\n1 1 2 -1 500\n1 2 2 -5 500\n1 3 2 -1 500\n")
      .package("GHB", "6 0 CBC AUX CONC\n6\n1 1 1 -10.25 1000 0\n1 1 6 -8.25 1000 0\n1 2 1 -10.25 1000 0\n1 2 6 -8.25 1000 0\n"
                      "1 3 1 -10.25 1000 0\n1 3 6 -8.25 1000 0\n")
      .package("PCG", "400 50 1\n1E-9 1E-7 1 2 1 1 1\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 1 1 3 1 6", .moves = "0", .reports = "-1 0 0 0 0 0", .inactive = "0",
                  .concentrations = "CONSTANT 10"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  for (double C : plume.last()) EXPECT_TRUE(C > -0.01 && C < 20.01) << C;
  EXPECT_LT(leak(plume), 1e-12);
}

// The water table falls below cells and rises again. All water is the same, and stays so.
TEST(Ellam, CellsGoDryAndBecomeWet) {
  Model m("dry");
  m.package("DIS", "2 1 6 3 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n"
                   "10 5 1 TR\n40 20 1 TR\n60 30 1 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 12\nCONSTANT 12\n")
      .package("LPF", "0 -888 0\n1 0\n0 0\n1 1\n0 0\n1 0\n.5 1 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .2\nCONSTANT -.1\n"
                      "CONSTANT 1\nCONSTANT 1\nCONSTANT 1E-5\n")
      .package("WEL", "1 0 CBC AUX CONC\n0\n1\n2 1 3 -10 0\n1\n2 1 3 10 5\n")
      .package("PCG", "200 50 1\n1E-9 1E-7 1 2 1 1 1\n");
  Plume plume(m, {.method = "ELLAM", .subgrid = "1 2 1 1 1 6", .reactions = "1 0 0", .reports = "-1 0 0 0 0 0",
                  .concentrations = "CONSTANT 5\nCONSTANT 5", .porosity = "CONSTANT .2\nCONSTANT .2"});
  ASSERT_EQ(plume.run(), 0) << m.screen;
  bool dried = false;
  for (const Concentrations& c : plume.records()) dried |= c.layer == 1 && std::ranges::count(c.values, -1) == 6;
  EXPECT_TRUE(dried);
  for (double C : plume.last()) EXPECT_NEAR(C, 5, 5e-5);
  EXPECT_EQ(plume.listing().find("WETTING OPTION NOT SUPPORTED"), std::string::npos);
  EXPECT_LT(leak(plume), 1e-13);
}

// A well fills a dry layer from below, in a few large steps. The water is the same everywhere, from the first drop on.
TEST(Ellam, DryCellsFill) {
  for (const std::string steps : {"1", "2", "5"})
    for (const std::string CELDIS : {".5", "5"}) {
      Model m("filling");
      m.package("DIS", "2 1 6 2 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 TR\n60 " + steps + " 1 TR\n")
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 4\nCONSTANT 4\n")
          .package("LPF", "0 -888 0\n1 1\n0 0\n1 1\n0 0\n1 1\n1 1 0\n" + times(2, "CONSTANT 1\nCONSTANT 1\nCONSTANT 1E-5\nCONSTANT .2\nCONSTANT .1\n"))
          .package("WEL", "1 0 CBC AUX CONC\n0\n1\n2 1 3 30 7\n")
          .package("PCG", "500 100 1\n1E-10 1E-8 1 2 1 1 1\n");
      Plume plume(m, {.method = "ELLAM", .subgrid = "1 2 1 1 1 6", .reactions = "1 0 0", .moves = CELDIS, .reports = "-1 0 0 0 0 0",
                      .concentrations = "CONSTANT 7\nCONSTANT 7", .porosity = "CONSTANT .2\nCONSTANT .2"});
      ASSERT_EQ(plume.run(), 0) << m.screen;
      for (double C : plume.last()) EXPECT_NEAR(C, 7, 7e-6) << steps << ' ' << CELDIS;
      EXPECT_LT(leak(plume), 1e-12);
    }
}

// The nitrate in the guide's well. Where it rains evenly on an even aquifer, exp(-t/T) of the water is older than t. The well's
// cell has the mean of a move, which takes a year.
TEST(Ellam, ExampleOfTheGuide) {
  Model m = Model::example("nitrate");
  ASSERT_EQ(m.command("nitrate"), 0) << m.screen;
  const std::vector<Concentrations> all = readConcentrations(m.folder / "nitrate.cnc");
  ASSERT_EQ(all.size(), 13u);
  for (const Concentrations& c : all) {
    const double expected = 20 + 60 * std::exp(-c.moveTime / 365 / 20);
    EXPECT_NEAR(c.values[6 * 16 + 7], expected, 0.06) << c.moveTime;
    for (double C : c.values) EXPECT_NEAR(C, expected, 0.05 * expected) << c.moveTime;
  }
}

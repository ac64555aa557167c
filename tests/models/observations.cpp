/*
 * Compares what observations report with values worked out by hand, in three groups: heads in
 * space and time, flows through the boundary packages, and positions of particles. Helpers such as
 * Plane::model, fallingHeads and rechargedStrip write a model whose solution is known, and the
 * tests add the observations to it. The simulated values come back through observedValues or are
 * compared by expectSimulated, in both cases by position, so the order of the expected numbers
 * matters. Only the flow tests take their reference from the program itself, namely from its saved
 * budget.
 */
#include "models/observed.h"

// Heads, flows and paths of particles as observations find them, against closed forms.

namespace {

// Heads close to 1e-11 and flows to 1e-9, far below the tolerances of 1e-6 and more in these
// tests. With looser values the error of the solver would mix with that of the observations.
const std::string closure = "50 30 1\n1e-11 1e-9 1 2 0 0 1\n";

// ---- Heads in space ----

// A plane of fixed heads, h = 10 + .01 x + .02 y, on columns and rows of unequal widths; the middle of column 4, row 3
// is a no-flow cell. Wherever the plane can be seen from three or more cells, the interpolated head lies on it.
class Plane {
 public:
  // The same widths stand as text in the DIS package below; change both together, or the expected
  // plane no longer fits the grid.
  static constexpr double DELR[] = {100, 60, 80, 120, 50}, DELC[] = {40, 90, 70, 110};
  // Distance from the outer edge of cell 1 to a point in cell n, counted from 1. The offset is a
  // share of the cell's width, from -0.5 to 0.5 around its middle: column 2 with .4 gives 100 +
  // 0.9 · 60 = 154.
  static double middle(const double* widths, int n, double offset) {
    double before = 0;
    for (int i = 0; i < n - 1; ++i) before += widths[i];
    return before + (0.5 + offset) * widths[n - 1];
  }
  // For row 2, column 2 with offsets .25 and .4, x is 154 and y is 40 + 0.75 · 90 = 107.5, so the
  // head is 10 + 1.54 + 2.15 = 13.69.
  static double head(int row, int column, double ROFF, double COFF) {
    return 10 + .01 * middle(DELR, column, COFF) + .02 * middle(DELC, row, ROFF);
  }
  static Model model(const std::string& name, const std::string& hob) {
    std::string heads;
    for (int i = 1; i <= 4; ++i, heads += "\n")
      for (int j = 1; j <= 5; ++j) heads += std::to_string(head(i, j, 0, 0)) + " ";
    Model m(name);
    // Apart from the no-flow cell, each cell keeps its starting head. The solver has nothing to
    // change, and a deviation can only come from the interpolation.
    m.package("DIS",
              "1 4 5 1 4 2\n0\nINTERNAL 1 (FREE) 0\n100 60 80 120 50\nINTERNAL 1 (FREE) 0\n40 90 70 110\n"
              "CONSTANT 5\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n5*-1\n5*-1\n3*-1 0 -1\n5*-1\n-999\nINTERNAL 1 (FREE) 0\n" + heads)
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", closure)
        .package("OBS", "out 0\n")
        .package("HOB", hob);
    return m;
  }
};

TEST(Observations, HeadsBetweenCells) {
  const struct {
    const char* what;
    int row, column;
    double ROFF, COFF;
    // An offset drops to 0 where no cell with water lies on that side. From column 5 an offset of
    // .4 leads out of the grid, so only the row offset still counts. Beside the no-flow cell it
    // depends on what is left: with both offsets set, three cells remain and still define the
    // plane; along a single row or column only the cell's own head remains.
    double rowCounts, columnCounts;  // the offsets that are left
  } cases[] = {{"higher row and column", 2, 2, .25, .4, .25, .4},
               {"lower row and column", 2, 2, -.3, -.1, -.3, -.1},
               {"higher row, lower column", 2, 3, .2, -.45, .2, -.45},
               {"lower row, higher column", 2, 3, -.2, .45, -.2, .45},
               {"the diagonal cell is dry", 2, 3, .2, .3, .2, .3},
               {"the next row is dry", 2, 4, .2, .1, .2, .1},
               {"the next column is dry", 3, 3, -.2, .3, -.2, .3},
               {"out of the last column", 2, 5, .2, .4, .2, 0},
               {"out of the first row", 1, 2, -.2, .3, 0, .3},
               {"out of a corner", 4, 5, .2, .3, 0, 0},
               {"along a row beside a dry cell", 3, 3, 0, .3, 0, 0},
               {"along a column beside a dry cell", 2, 4, .2, 0, 0, 0},
               {"in the middle", 1, 1, .0005, -.0005, 0, 0}};
  // In the last case the tiny offsets have to be ignored. Applied, they would shift the head by
  // .0005 · 40 · .02 − .0005 · 100 · .01 = −.0001, fifty times the tolerance.
  std::ostringstream hob;
  std::vector<double> heads;
  hob << std::size(cases) << " 0 0\n1 1\n";
  for (const auto& c : cases) {
    hob << "H" << heads.size() + 1 << " 1 " << c.row << " " << c.column << " 1 0 " << c.ROFF << " " << c.COFF
        << " 1 1 0 1\n";
    heads.push_back(Plane::head(c.row, c.column, c.rowCounts, c.columnCounts));
  }
  Model m = Plane::model("heads-between-cells", hob.str());
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const std::vector<Observed> found = observedValues(m);
  // An omitted observation would shift those behind it, so the count is checked before values are
  // compared by index.
  ASSERT_EQ(found.size(), heads.size()) << m.listing();
  for (std::size_t i = 0; i < heads.size(); ++i) EXPECT_NEAR(found[i].simulated, heads[i], 2e-6) << cases[i].what;
}

// ---- Heads in time ----

// Two equal cells whose wells take 10 each: the head falls by 1 a day, whatever the steps are.
Model fallingHeads(const std::string& name, const std::string& periods, const std::string& hob) {
  // The number of periods is the number of line ends, so each period in `periods` needs its own
  // "\n", the last one too.
  const std::string count = std::to_string(std::count(periods.begin(), periods.end(), '\n'));
  Model m(name);
  // Storage gives 1e-4 · 10 · 100 · 100 = 10 for each metre of head, just what a well takes in a
  // day. Both cells fall alike and exchange no water, so the head is 100 − t. The wells stop in a
  // second period, if there is one.
  m.package("DIS", "1 1 2 " + count + " 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n" + periods)
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 100\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-4\n")
      .package("PCG", closure)
      .package("WEL", "2 0\n2 0\n1 1 1 -10\n1 1 2 -10\n0 0\n")
      .package("OBS", "out 0\n")
      .package("HOB", hob);
  return m;
}

TEST(Observations, HeadsBetweenTimeSteps) {
  // The five steps grow by 1.3, so the first ends at 10 · 0.3 / (1.3^5 − 1), about 1.106. FIRST at
  // .3 and B at .5 therefore lie between the starting head and the first computed one.
  Model m =
      fallingHeads("heads-in-time", "10 5 1.3 TR\n",
                   "9 0 0\n1 1\nSTART 1 1 1 1 0. 0. .2 100 1 1 1\nFIRST 1 1 1 1 .3 0. 0. 100 1 1 1\n"
                   "LATE 1 1 1 1 9.99 0. 0. 100 1 1 1\nEND 1 1 2 1 10. 0. 0. 100 1 1 1\n"
                   "SERIES 1 1 1 -5 0. 0. 0. 0. 0. 0 1\n2\n"
                   "A 1 3. 97 1 1 1 1\nB 1 .5 99 1 1 1 1\nC 1 10. 91 1 1 1 1\nD 1 5. 94 1 1 1 1\nE 1 0. 99 1 1 1 1\n");
  // Changes count from the head at time 3, whether it lies before them or behind.
  expectSimulated(m, {100, 99.7, 90.01, 90, 97, 2.5, -7, -2, 3}, 1e-6);
  // Measured heads of a series turn into changes, too: C has 91 and the first one, A, has 97,
  // which gives −6.
  EXPECT_NEAR(observedValues(m).at(6).observed, -6, 1e-6);
}

TEST(Observations, TheEndOfAPeriodBelongsToIt) {
  // Both observations fall on day 30. END is the last moment of period 1 and sees 100 − 30 = 70;
  // NEXT is time 0 of the steady period 2 and sees its head of 50. The multipliers matter because
  // the ten step lengths add up to 30 only within rounding.
  for (const char* multiplier : {"1", "1.1", "1.2", "1.37"}) {
    Model m = fallingHeads("end-of-period", "30 10 " + std::string(multiplier) + " TR\n1 1 1 SS\n",
                           "2 0 0\n1 1\nEND 1 1 1 1 30. 0. 0. 70 1 1 1\nNEXT 1 1 1 2 0. 0. 0. 50 1 1 1\n");
    // Nothing in period 1, then a boundary at 50 in column 1. As the wells are off by then, both
    // cells settle at 50.
    m.package("GHB", "1 0\n0 0\n1 0\n1 1 1 50 1\n");
    expectSimulated(m, {70, 50}, 1e-6);
  }
}

// ---- Flows ----

// Ten cells between a lake and four ditches of the same level and conductance, each simulated by another package.
TEST(Observations, FlowsAreThoseOfTheBudget) {
  Model m("flows-of-the-budget");
  // One group of cells observed at 5, 7.5 and 10, with `factor` as the share of each cell's flow
  // that counts. `atConstantHead` adds column 1, the lake. The river there, with a stage of 30
  // over a head of 20, would bring 5 · 10 = 50 if it were counted.
  const auto observations = [](double factor, bool atConstantHead = false) {
    std::ostringstream text;
    const int cells = atConstantHead ? 3 : 2;
    text << "1 " << cells << " 3\n1. 1. 0\n3 " << cells << "\nQ1 1 5. -10. 1. 0 1\nQ2 1 7.5 -10. 1. 0 1\nQ3 1 10. -10. 1. 0 1\n"
         << "1 1 5 " << factor << "\n1 1 6 " << factor << "\n" << (atConstantHead ? "1 1 1 1\n" : "");
    return text.str();
  };
  // The period of 10 has two equal steps, which end at 5 and 10. Heads stay between the ditches'
  // 12 and the lake's 20, so drains, rivers and general heads all follow 5 (12 − h) and can be
  // held against the same numbers.
  m.package("DIS", "1 1 10 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n10 2 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 9*1\n-999\nCONSTANT 20\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1e-4\n")
      .package("PCG", closure)
      .package("DRN", "2 51\n2 0\n1 1 6 12 5\n1 1 5 12 5\n")
      .package("RIV", "3 51\n3 0\n1 1 5 12 5 0\n1 1 6 12 5 0\n1 1 1 30 5 0\n")
      .package("GHB", "2 51\n2 0\n1 1 5 12 5\n1 1 6 12 5\n")
      .package("DRT", "2 51 0 0\n2 0\n1 1 5 12 5\n1 1 6 12 5\n")
      .package("OBS", "out 0\n")
      .package("DROB", observations(1))
      .package("RVOB", observations(1, true))
      .package("GBOB", observations(.5))
      .package("DTOB", observations(1))
      .package("CHOB", "1 1 1\n1. 1. 0\n1 1\nLAKE 1 10. 100. 1. 0 1\n1 1 1 1.\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  std::vector<double> drains;  // of both time steps
  double lake = 0;
  for (const Saved& s : m.flowRecords()) {
    double sum = 0;
    for (const double q : s.values) sum += q;
    if (s.text == "DRAINS") drains.push_back(sum);
    // Overwritten with each step, so the value of the last one remains. It belongs to time 10,
    // when LAKE is observed.
    if (s.text == "CONSTANT HEAD") lake = sum;
  }
  ASSERT_EQ(drains.size(), 2u);
  // Time 7.5 lies halfway between the ends of the two steps, hence the mean of their flows.
  const double Q[] = {drains[0], (drains[0] + drains[1]) / 2, drains[1]};
  const std::vector<Observed> found = observedValues(m);
  // Three times for each of four packages, and one value for the lake. The order is not that of
  // the name file: CHOB is listed after DTOB, yet its value has index 9, ahead of the three for
  // drains with return flow.
  ASSERT_EQ(found.size(), 13u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(found[i].simulated / Q[i], 1, 1e-6) << "drains";
    EXPECT_NEAR(found[3 + i].simulated / Q[i], 1, 1e-6) << "rivers";
    EXPECT_NEAR(found[6 + i].simulated / Q[i], .5, 1e-6) << "half of the general heads";
    EXPECT_NEAR(found[10 + i].simulated / Q[i], 1, 1e-6) << "drains with return flow";
  }
  EXPECT_NEAR(found[9].simulated / lake, 1, 1e-6);
  EXPECT_TRUE(m.lists("CELLS WITH CONSTANT HEADS, TO WHICH THE PACKAGE BRINGS NO WATER"));
}

// What a stream gains and loses: its last reach carries less than its bed could take.
TEST(Observations, FlowsOfStreams) {
  // The aquifer stays below the bed's bottom of 23, so each reach could lose 10 · (25 − 23) = 20.
  // Of the inflow of 30 the first reach loses 20 and the second the remaining 10; nothing is left
  // for the third. A formula of stage and head alone would give 60 instead of 30.
  Model m("stream-flows");
  m.package("DIS", "1 1 4 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n1 1 1 -1\n-999\nCONSTANT 20\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", closure)
      .package("STR", fixedRecord({"3", "1", "0", "0", "0", "0", "51", "0"}) + fixedRecord({"3", "0", "0"}) +
                          "    1    1    1    1    1            30.       25.       10.       23.       24.\n"
                          "    1    1    2    1    2             0.       25.       10.       23.       24.\n"
                          "    1    1    3    1    3             0.       25.       10.       23.       24.\n")
      .package("OBS", "out 0\n")
      .package("STOB", "1 3 1\n1. 1. 0\n1 -3\nLOSS 1 0. 30. 1. 0 1\n1 1 0\n1 2 0\n1 3 0\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(observedValues(m).at(0).simulated, m.total("STREAM LEAKAGE"), 1e-5);
  EXPECT_TRUE(m.lists(" *    1      3")) << m.listing();
}

// ---- Paths ----

// Recharge w on a strip with a divide at its left end: the water moves at w x / (n b), and a particle from x0 is at
// x0 exp(w t / (n b)) at the time t.
Model rechargedStrip(const std::string& name, const std::string& adv) {
  // With w = .001, n = .25 and b = 10 the exponent grows by 4e-4 a day. The single steady period
  // lasts 5000 days, which has to cover the latest observation.
  Model m(name);
  m.package("DIS", "1 1 11 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n5000 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n10*1 -1\n-999\nCONSTANT 50\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", closure)
      .package("RCH", "1 0\n0\nCONSTANT .001\n")
      .package("OBS", "out 0\n")
      .package("ADV2", adv);
  return m;
}

TEST(Observations, ParticlesFollowRecharge) {
  // Tracking steps that end when the particle is observed make no difference.
  for (const char* steps : {"1 1 0.", "2 1 250.", "2 1 1000.", "3 1 333.3"}) {
    // Steps of 250 end exactly on the three observation times, steps of 1000 miss 2500, and steps
    // of 333.3 miss all three. The points are listed out of order in time, and the results keep
    // the order of the list.
    Model m = rechargedStrip("particle-in-recharge", "1 3 0 " + std::string(steps) +
                                                         " 0.\nCONSTANT .25\n3 1 1 2 0. 0. 0.\n"
                                                         "P3 1 1 8 0. 0. 0. 1 1 1 1 1 1 4000. 5\n"
                                                         "P1 1 1 3 0. 0. 0. 1 1 1 1 1 1 1000. 5\n"
                                                         "P2 1 1 5 0. 0. 0. 1 1 1 1 1 1 2500. 5\n0\n");
    // The particle starts in the middle of column 2, at 150. At 4000 days it is at 150 · exp(1.6),
    // about 743, which is in column 8 as P3 says. With a single layer a particle gives two values,
    // x and y; y stays at 50, the middle of the row.
    const auto x = [](double t) { return 150 * std::exp(.001 * t / (.25 * 10)); };
    expectSimulated(m, {x(4000), 50, x(1000), 50, x(2500), 50}, 1e-4);
  }
  // Starts where the forward path is after 1000 days, 200 + (.5 − .26226295) · 100 = 223.7737 =
  // 150 · exp(.4), and must come back to 150. Here the porosity is given by a parameter instead of
  // an array.
  Model back = rechargedStrip("particle-back",
                              "1 1 0 1 -1 0. 0.\nPARAMETER 1 0\nPOR PRST .25 1\n1 NONE ALL\n"
                              "1 1 1 3 0. 0. -.26226295\nP 1 1 2 0. 0. 0. 1 1 1 1 1 1 1000. 5\n0\n");
  expectSimulated(back, {150, 50}, 1e-4);
}

// 100 m³/d go down through four layers and the bed below the second. In the layers the water moves .04 m/d, in the bed
// .025 m/d.
TEST(Observations, ParticlesCrossConfiningBeds) {
  for (const char* steps : {"1 1 0.", "2 1 50.", "3 1 5."}) {
    // From the middle of layer 1 to that of layer 4 the water meets 30 m with a conductivity of 1
    // and the 2 m bed with .1, a resistance of 30 + 20 = 50 days. The head difference of .5 then
    // drives .5 / 50 · 1e4 = 100 m³/d.
    Model m("particle-through-a-bed");
    m.package("DIS",
              "4 1 1 1 4 2\n0 1 0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 42\nCONSTANT 32\nCONSTANT 22\nCONSTANT 20\n"
              "CONSTANT 10\nCONSTANT 0\n1000 1 1 SS\n")
        .package("BAS6",
                 "FREE\nCONSTANT -1\nCONSTANT 1\nCONSTANT 1\nCONSTANT -1\n-999\nCONSTANT 50\nCONSTANT 50\n"
                 "CONSTANT 50\nCONSTANT 49.5\n")
        .package("LPF",
                 "0 -888 0\n4*0\n4*0\n4*1\n4*0\n4*0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT .1\n"
                 "CONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
        .package("PCG", closure)
        .package("OBS", "out 0\n")
        .entry("DATA 60 points.txt REPLACE")
        .entry("DATA 61 lines.txt REPLACE")
        .package("ADV2", "1 3 60 " + std::string(steps) +
                             " 0. 61\nCONSTANT .25\nCONSTANT .25\nCONSTANT .4\nCONSTANT .25\n"
                             "CONSTANT .25\n3 2 1 1 0. 0. 0.\nP1 2 1 1 0. 0. 0. 1 1 1 1 1 1 100. 5\n"
                             "P2 2 1 1 0. 0. 0. 1 1 1 1 1 1 165. 5\nP3 3 1 1 0. 0. 0. 1 1 1 1 1 1 305. 5\n0\n");
    // The particle starts at height 27 and needs 5 / .04 = 125 days to the bed at 22, and 2 / .025
    // = 80 days through it. So it is at 27 − 4 = 23 after 100 days, at 22 − 40 · .025 = 21 after
    // 165, and at 20 − 100 · .04 = 16 after 305.
    expectSimulated(m, {50, 50, 23, 50, 50, 21, 50, 50, 16}, 1e-5);
    const std::string lines = m.read("lines.txt");
    // At 165 days the particle is inside the bed. The file of lines must hold this time twice,
    // with a minus sign and without.
    EXPECT_NE(lines.find("-0.165000000000E+03   1   1   3"), std::string::npos) << lines;
    EXPECT_NE(lines.find(" 0.165000000000E+03   1   1   3"), std::string::npos) << lines;
  }
}

// A general head below the last layer draws 1 / (1/1000 + 1/100) m³/d down through two layers: the water goes on down to it.
TEST(Observations, ParticlesSinkToAHeadBelow) {
  Model m("particle-to-a-head-below");
  m.package("DIS",
            "2 1 1 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n200 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT -1\nCONSTANT 1\n-999\nCONSTANT 50\nCONSTANT 50\n")
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", closure)
      .package("GHB", "1 0\n1\n2 1 1 49 100\n")
      .package("OBS", "out 0\n")
      .package("ADV2",
               "1 1 0 1 1 0. 0.\nCONSTANT .25\nCONSTANT .25\n1 2 1 1 .3 0. 0.\n"
               "P 2 1 1 0. 0. 0. 1 1 1 1 1 1 100. 5\n0\n");
  // The layer offset of .3 puts the start at 5 + 3 = 8. The water, about 90.9 m³/d, leaves through
  // the bottom, so the speed is the same throughout the layer and the particle sinks by 3.64 to
  // about 4.36. If the flow faded out towards the bottom, it would sink less.
  expectSimulated(m, {50, 50, 8 - 100 / (.25 * 1e4) / (1 / 1000. + 1 / 100.)}, 1e-5);
}

// Two layers above each other, open to the right. Whatever package brings the water, a particle takes the same way.
TEST(Observations, ParticlesFollowTheWaterOfAnyPackage) {
  using Packages = std::vector<std::pair<const char*, const char*>>;
  // Runs the same two layers with the given packages and returns x, y and height of the one
  // particle. It starts near the top of layer 1, so the water brought in there decides its way
  // down.
  const auto way = [](const Packages& packages) {
    Model m("particle-in-any-water");
    m.package("DIS", "2 1 6 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n9000 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n5*1 -1\nINTERNAL 1 (FREE) -1\n5*1 -1\n-999\nCONSTANT 50\nCONSTANT 50\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", closure)
        .package("OBS", "out 0\n")
        .package("ADV2", "1 1 0 1 1 0. 0.\nCONSTANT .25\nCONSTANT .25\n1 1 1 3 .4 0. 0.\n"
                         "P 2 1 4 0. 0. 0. 1 1 1 1 1 1 300. 5\n0\n");
    for (const auto& [type, text] : packages) m.package(type, text);
    EXPECT_EQ(m.run(), 0) << m.screen << m.listing();
    std::vector<double> at;
    for (const Observed& o : observedValues(m)) at.push_back(o.simulated);
    return at;
  };
  const char *rain = "1 0\n0\nCONSTANT .01\n", *more = "1 0\n0\nCONSTANT .02\n";
  // Both sides of a case bring the same net water. Heads of 50 and more lie above the surface at
  // 0, so evapotranspiration takes its full .01 and leaves .02 − .01 = .01. The stream matches the
  // river: stage 50 + 1 = 51, conductance .2 · 10 · 1 / 1 = 2, bottom of the bed 50 − 1 = 49.
  const struct { Packages one, other; } cases[] = {
      {{{"RCH", rain}}, {{"RCH", more}, {"EVT", "1 0\n0 0 0\nCONSTANT 0\nCONSTANT .01\nCONSTANT 1\n"}}},
      {{{"RCH", rain}}, {{"RCH", more}, {"ETS", "1 0 0 1\n0 0 0\nCONSTANT 0\nCONSTANT .01\nCONSTANT 1\n"}}},
      {{{"RCH", rain}, {"RIV", "1 0\n1\n1 1 4 51 2 49\n"}},
       {{"RCH", rain}, {"SFR", "1 1 0 0 1 .0001 0 0\n1 1 4 1 1 10\n1 0 0\n1 0 0 0 1000 0 0 0\n.2 1 50 1 1\n.2 1 50 1 1\n"}}}};
  for (const auto& c : cases) {
    const std::vector<double> one = way(c.one), other = way(c.other);
    ASSERT_EQ(one.size(), 3u);
    ASSERT_EQ(other.size(), 3u);
    for (std::size_t a = 0; a < 3; ++a) EXPECT_NEAR(one[a], other[a], 1e-4) << c.other.back().first;
  }
}

// 100 m³/d run into a lake, through its side into an aquifer of 1000 m², and on to a constant head: 0.4 m/d.
TEST(Observations, ParticlesComeFromALake) {
  Model m("particle-from-a-lake");
  m.package("DIS", "1 1 5 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n1000 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n0 1 1 1 -1\n-999\nCONSTANT 9\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 100\nCONSTANT 1\n")
      .package("PCG", closure)
      .package("LAK", "1 0\n1 0 0\n9.5 0 100\n1 1 0\nINTERNAL 1 (FREE) -1\n1 0 0 0 0\nCONSTANT 1\n0\n0 0 100 0\n")
      .package("OBS", "out 0\n")
      .package("ADV2", "1 1 0 1 1 0. 0.\nCONSTANT .25\n1 1 1 2 0. 0. 0.\nP 1 1 4 0. 0. 0. 1 1 1 1 1 1 500. 5\n0\n");
  // The speed is 100 / (1000 · .25) = .4, so in 500 days the particle moves 200 m from the middle
  // of column 2, from 150 to 350.
  expectSimulated(m, {350, 50}, 1e-2);
}

}  // namespace

/*
 * Writes HUF2 input for aquifers whose units need not follow the model layers, and checks the
 * results against hand calculations, an equivalent LPF model, particle positions and expected
 * messages. Rock lists are turned into package text by unitsFile, which numbers the parameters as
 * it goes; a Model collects the packages, runs, and hands back heads and flow records. Output by
 * unit needs two things that agree: a unit number in the HUF2 text and a name-file entry that
 * opens it.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "models/observed.h"

// Aquifers that are made of hydrogeologic units.

namespace {

std::string constant(double value) {
  std::ostringstream s;
  // Seventeen digits bring a double back exactly, so two models that are compared get the same
  // numbers from their input.
  s.precision(17);
  s << "CONSTANT " << value << "\n";
  return s.str();
}

// A unit, and parameters of its own for the properties that are given.
struct Rock {
  std::string name;
  double top, thickness;
  std::string flags;  // HANI and VANI
  // Keyed by parameter type. The map is sorted, so HK is written before SS, SY, VANI and VK, and
  // the parameter numbers follow that order.
  std::map<std::string, double> values;
};
// first goes before the counts of units and parameters and more after them, with its own leading
// blank: the section gives "51 -999 3 5 52 53". The geometry of all units has to come before all
// flags, and those before the parameters, so three strings are filled side by side and joined at
// the end.
std::string unitsFile(const std::string& first, const std::string& layers, const std::vector<Rock>& rocks,
                      const std::string& more = "") {
  std::string geometry, flags, parameters;
  int count = 0;
  for (const Rock& r : rocks) {
    geometry += r.name + "\n" + constant(r.top) + constant(r.thickness);
    flags += r.name + " " + r.flags + "\n";
    for (const auto& [type, value] : r.values) {
      std::ostringstream s;
      s.precision(17);
      // The count runs on over all units, which keeps the names unique: P1 and P2 belong to A of
      // the section, P3 to B, P4 and P5 to C.
      s << "P" << ++count << " " << type << " " << value << " 1\n" << r.name << " NONE ALL\n";
      parameters += s.str();
    }
  }
  return first + " " + std::to_string(rocks.size()) + " " + std::to_string(count) + more + "\n" + layers + geometry + flags +
         parameters;
}

// Closure at 1e-10 for heads and 1e-8 for flows keeps the solver's error well below the tolerances
// of the comparisons.
const std::string tightPcg = "500 50 1\n1e-10 1e-8 1 0 0 1 1\n";

// Gives the first record with this text, thus the earliest step. If there is none, the test is
// marked as failed but goes on with an empty record.
Saved recordOf(const Model& m, const std::string& text, const std::string& file = "flows.bin") {
  for (const Saved& s : m.flowRecords(file))
    if (s.text == text) return s;
  ADD_FAILURE() << text << " isn't saved";
  return {};
}

void expectValues(const Saved& s, const std::vector<double>& expected, double error = 1e-9) {
  // The sizes are settled before any value is indexed. A failure leaves this function, not the
  // test that called it.
  ASSERT_EQ(s.values.size(), expected.size()) << s.text;
  for (std::size_t n = 0; n < expected.size(); ++n) EXPECT_NEAR(s.values[n], expected[n], error) << s.text << " " << n;
}

// Two layers of two cells with constant heads: 60 and 40 high, 10 long, 20 wide. Three units cut across them.
struct Section : Model {
  // With every head held constant there is nothing to solve, and flows follow from the
  // conductances alone. CHTOCH is needed because flow between neighbouring constant-head cells is
  // otherwise left out. HUF2 is still to be added by the test.
  explicit Section(const std::string& name) : Model(name) {
    package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 20\nCONSTANT 100\nCONSTANT 60\nCONSTANT 0\n1 1 1 SS\n");
    package("BAS6", "FREE CHTOCH\nCONSTANT -1\nCONSTANT -1\n-999\nINTERNAL 1 (FREE) -1\n100 99\nINTERNAL 1 (FREE) -1\n90 89\n");
    package("PCG", tightPcg);
  }
};
// A reaches from 100 to 75, B to 30 and C to 0. The layers meet at 60, inside B, which puts 15 m
// of it in layer 1 and 30 m in layer 2. B has no VK: its ratio of 10 makes it 1/10.
const std::vector<Rock> section = {{"A", 100, 25, "1 0", {{"HK", 4}, {"VK", .5}}},
                                   {"B", 75, 45, "1 10", {{"HK", 1}}},
                                   {"C", 30, 30, "1 0", {{"HK", 2}, {"VK", .2}}}};

}  // namespace

// Layer 1 conducts 25·4 + 15·1 = 115, layer 2 30·1 + 30·2 = 90. Between their middles at 80 and 30 lie 5 m of A and 45 m of B:
// a resistance of 5/.5 + 45/(1/10) = 460.
TEST(HydrogeologicUnits, ConductancesAndFlowsByHand) {
  Section m("units-section");
  m.package("HUF2", unitsFile("51 -999", "0 0\n0 0\n", section, " 52 53")).saveAll();
  m.entry("DATA(BINARY) 52 heads-by-unit.bin REPLACE").entry("DATA(BINARY) 53 flows-by-unit.bin REPLACE");
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Heads differ by 10 between the layers in both columns, and a cell covers 10 · 20 = 200. To the
  // right, transmissivity times 20/10 gives 115 · 2 = 230 and 90 · 2 = 180 for a fall of 1.
  const double down = 10 / 460. * 200;
  expectValues(recordOf(m, "FLOW RIGHT FACE"), {230, 0, 180, 0});
  expectValues(recordOf(m, "FLOW LOWER FACE"), {down, down, 0, 0});

  const std::vector<double> heads = m.headRecords("heads-by-unit.bin").at(0).values;  // two columns for each unit
  ASSERT_EQ(heads.size(), 6u);
  // The middle of A, at 87.5, is 7.5 m above that of layer 1: the head rises by 10/460 · 7.5/.5 =
  // .326. The middle of B, at 52.5, lies beyond 5 m of A and 22.5 m of B: 100 − 10/460 · (10 +
  // 225) = 94.891.
  EXPECT_NEAR(heads[0], 100.326087, 1e-6);
  EXPECT_NEAR(heads[2], 94.891304, 1e-6);
  EXPECT_EQ(heads[4], -999);  // below the lowest middle nothing is known

  const auto firstColumn = [&](const std::string& text, const std::vector<double>& byUnit) {
    const Saved s = recordOf(m, text, "flows-by-unit.bin");
    // Values run through the columns of one unit before the next unit starts, so the first column
    // of unit u is at 2u.
    for (std::size_t u = 0; u < 3; ++u) EXPECT_NEAR(s.values.at(2 * u), byUnit[u], 1e-6) << text;
  };
  firstColumn("FLOW RIGHT FACE", {200, 90, 120});
  // By unit, downward flow has a minus sign, unlike in the record by layer.
  firstColumn("FLOW LOWER FACE", {-down, -down, 0});
  // What each unit needs to balance: A sends 200 to the right and 4.348 down, B passes on the
  // 4.348 it gets, and C needs that much less than its 120.
  firstColumn("CONSTANT HEAD", {204.347826, 90, 115.652174});
}

// λ .01 over the 25 m of unit A: the mean of 10^(−.01 d) is (1 − 10^−.25)/(.01 ln10 · 25) = .760291.
TEST(HydrogeologicUnits, ConductivityFallsWithDepth) {
  Section m("units-depth");
  m.package("HUF2", unitsFile("51 -999", "0 0\n0 0\n", section, " 0 0")).package("KDEP", "1 0\nKD KDEP .01 1\nA NONE ALL\n");
  m.saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Only the 100 that A contributes is reduced; the 15 of B stays. The tolerance leaves room for
  // .760291 being rounded, since it is multiplied by 200.
  EXPECT_NEAR(recordOf(m, "FLOW RIGHT FACE").values[0], 2 * (100 * .760291 + 15), 2e-4);
}

// Upper rock of 10 m lies in columns 2 and 3, lower rock fills the rest of the 20 m. Water that leaves the upper one in column 2
// goes on through 10 m of the lower: 2·40·10/(40 + 10) = 16 for each metre of head.
TEST(HydrogeologicUnits, WaterPassesWhereOneEnds) {
  Model m("units-end");
  const std::string row = "INTERNAL 1 (FREE) -1\n";
  m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE CHTOCH\nCONSTANT -1\n-999\n" + row + "3 2 1\n").package("PCG", tightPcg)
      .package("HUF2", "51 -999 2 2 0 53\n0\n0\nUpper\nCONSTANT 20\n" + row + "0 10 10\nLower\n" + row + "20 10 10\n" + row +
                       "20 10 10\nALL 1 1\nKU HK 4 1\nUpper NONE ALL\nKL HK 1 1\nLower NONE ALL\n").saveAll();
  m.entry("DATA(BINARY) 53 flows-by-unit.bin REPLACE");
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Cells are square, so a conductance equals the harmonic mean of the transmissivities: the lower
  // rock has 20 in column 1 and 10 in column 2, which gives 13.33 for a fall of 1.
  const double through = 2 * 20 * 10 / 30.;
  expectValues(recordOf(m, "FLOW RIGHT FACE", "flows-by-unit.bin"), {0, 40, 0, through, 10, 0});
  // The upper rock in column 2 sends 40 on to column 3 and has 16 from the crossing between the
  // rocks, so its constant head supplies 24.
  expectValues(recordOf(m, "CONSTANT HEAD", "flows-by-unit.bin"), {0, 40 - 16, -40, through, 10 - through, -10});
}

// One unit for each of five layers, the third of which is out of the model: heads start anew below it.
TEST(HydrogeologicUnits, HeadsBelowAGap) {
  Model m("units-gap");
  std::string DIS = "5 1 1 1 4 2\n0 0 0 0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 50\n", IBOUND, heads;
  std::vector<Rock> rocks;
  for (int k = 0; k < 5; ++k) {
    DIS += constant(40 - 10 * k);
    IBOUND += constant(k == 2 ? 0 : -1);
    heads += constant(9 - k);
    // The point in 50. matters: an int computed from k would be a narrowing conversion inside the
    // braces and wouldn't compile.
    rocks.push_back({"U" + std::to_string(k), 50. - 10 * k, 10, "1 0", {{"HK", 1}, {"VK", 1}}});
  }
  m.package("DIS", DIS + "1 1 1 SS\n").package("BAS6", "FREE\n" + IBOUND + "-999\n" + heads).package("PCG", tightPcg)
      .package("HUF2", unitsFile("0 -999", "0 0 0 0 0\n0 0 0 0 0\n", rocks, " 52 0"))
      .entry("DATA(BINARY) 52 heads-by-unit.bin REPLACE");
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Units and layers have the same middles, so each unit shows the head of its layer, 9 − k,
  // except for the gap.
  EXPECT_EQ(m.headRecords("heads-by-unit.bin").at(0).values, (std::vector<double>{9, 8, -999, 6, 5}));
}

// The same rock, with each unit cut into two.
std::vector<Rock> cut(const std::vector<Rock>& rocks) {
  std::vector<Rock> pieces;
  for (const Rock& r : rocks) {
    // The pieces share a boundary at top − part, so no rock is lost or doubled: a unit from 30
    // down to 18 becomes 30 to 26.4 and 26.4 to 18, with the same properties.
    const double part = .3 * r.thickness;
    pieces.push_back({r.name + "1", r.top, part, r.flags, r.values});
    pieces.push_back({r.name + "2", r.top - part, r.thickness - part, r.flags, r.values});
  }
  return pieces;
}

void expectSame(const std::vector<Saved>& a, const std::vector<Saved>& b, double error, const char* what) {
  ASSERT_EQ(a.size(), b.size()) << what;
  for (std::size_t r = 0; r < a.size(); ++r)
    for (std::size_t n = 0; n < a[r].values.size(); ++n)
      ASSERT_NEAR(a[r].values[n], b[r].values[n], error) << what << " " << a[r].text << " record " << r << " cell " << n;
}

// One unit for each layer has the heads and flows of a model of layers, with barriers in confined and convertible layers. Where
// a unit is cut makes no difference.
void expectLikeLayers(const std::string& name, const std::string& LAYTYP, const std::string& LAYWET, bool transient, bool ratio) {
  // The flags are single digits with a blank between them, so that of layer k is at position 2k.
  // The first layer decides whether there is a water table or wetting at all.
  const bool water = LAYTYP[0] == '1', wet = LAYWET[0] == '1';
  const double K[] = {5, .5, 8}, KV[] = {1, .05, 2}, SS[] = {1e-4, 2e-4, 1e-5}, SY[] = {.2, .05, .1};
  // Three tops and the bottom of the last layer. They must agree with the elevations in DIS below,
  // or units and layers would no longer coincide.
  const double top[] = {30, 18, 14, 0};
  std::string lpf = "51 -999 0\n" + LAYTYP + "\n0 0 0\n1 1 1\n" + (ratio ? "1 1 1" : "0 0 0") + "\n" + LAYWET + "\n" +
                    (wet ? "1 1 0\n" : "");
  std::vector<Rock> rocks;
  for (std::size_t k = 0; k < 3; ++k) {
    const bool convertible = LAYTYP[2 * k] == '1';
    // LPF reads specific yield only for convertible layers and wetting thresholds only for
    // wettable ones. An array too many or too few would shift all that follow.
    lpf += constant(K[k]) + constant(ratio ? K[k] / KV[k] : KV[k]) + (transient ? constant(SS[k]) : "") +
           (transient && convertible ? constant(SY[k]) : "") + (LAYWET[2 * k] == '1' ? "CONSTANT .5\n" : "");
    Rock r{std::string(1, static_cast<char>('A' + k)), top[k], top[k] - top[k + 1], ratio ? "1 1" : "1 0", {{"HK", K[k]}}};
    r.values[ratio ? "VANI" : "VK"] = ratio ? K[k] / KV[k] : KV[k];
    if (transient) r.values["SS"] = SS[k];
    // Unlike in LPF, specific yield goes to all units as soon as the top layer is convertible,
    // even to the one in a confined layer 3; the comparison expects the same result.
    if (transient && water) r.values["SY"] = SY[k];
    rocks.push_back(r);
  }
  // The two thresholds are for the two wettable layers of "1 1 0"; another pattern of wetting
  // needs another number of arrays here.
  const std::string layers = LAYTYP + "\n" + LAYWET + "\n" + (wet ? "1 1 0\nCONSTANT .5\nCONSTANT .5\n" : "");
  // Puts the given flow package into surroundings that are the same for both types, so that a
  // difference in the results can come only from that package.
  const auto solved = [&](const std::string& type, const std::string& text) {
    Model m("units-" + name + "-" + type);
    m.package("DIS", "3 6 7 1 4 2\n0 0 0\nCONSTANT 50\nCONSTANT 40\nCONSTANT 30\nCONSTANT 18\nCONSTANT 14\nCONSTANT 0\n40 8 1.2 " +
              std::string(transient ? "TR" : "SS") + "\n");
    m.package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 30\nCONSTANT 30\nCONSTANT 30\n");
    m.package(type, text).package("PCG", tightPcg);
    m.package("HFB6", "0 0 3\n1 2 3 2 4 .01\n3 3 3 3 4 .002\n3 4 4 5 4 .01\n");
    m.package("WEL", "2 51\n2\n3 3 4 -300\n1 5 6 -20\n").package("RCH", "3 51\n0\nCONSTANT .003\n");
    m.package("RIV", "2 51\n2\n1 1 1 25 200 22\n1 6 1 24 200 21\n").saveAll();
    // An ASSERT can't be used here, as it returns nothing and this lambda has to return a model.
    EXPECT_EQ(m.run(), 0) << m.screen << m.folder;
    EXPECT_LT(m.worstBalance(), 1e-5) << m.folder;
    return m;
  };
  const Model layered = solved("LPF", lpf);
  for (const bool pieces : {false, true}) {
    const Model m = solved("HUF2", unitsFile("51 -999", layers, pieces ? cut(rocks) : rocks, " 0 0"));
    expectSame(layered.headRecords(), m.headRecords(), 1e-6, name.c_str());
    expectSame(layered.flowRecords(), m.flowRecords(), 1e-4, name.c_str());
  }
}

TEST(HydrogeologicUnits, LikeLayers) {
  const struct { std::string name, LAYTYP, LAYWET; } kinds[] = {
      {"confined", "0 0 0", "0 0 0"}, {"convertible", "1 1 1", "0 0 0"}, {"partly", "1 1 0", "0 0 0"}, {"wettable", "1 1 0", "1 1 0"}};
  // Four kinds, steady or transient, with vertical conductivity or a ratio: 16 comparisons of
  // three runs each.
  for (const auto& [name, LAYTYP, LAYWET] : kinds)
    for (const bool transient : {false, true})
      for (const bool ratio : {false, true})
        expectLikeLayers(name + (transient ? "-transient" : "") + (ratio ? "-ratio" : ""), LAYTYP, LAYWET, transient, ratio);
}

// Two cells of 100 · 100 · 100 are drained by 400 a day. The upper 10 m yield .2 of their volume, what is below .05.
TEST(HydrogeologicUnits, TwoSpecificYields) {
  Model m("units-yields");
  m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\n150 5 1 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 100\n").package("PCG", tightPcg)
      .package("WEL", "2 51\n2\n1 1 1 -200\n1 1 2 -200\n")
      .package("HUF2", unitsFile("51 -999", "1\n0\n", {{"A", 100, 10, "1 1", {{"HK", 1}, {"SS", 0}, {"SY", .2}}},
                                                       {"B", 90, 90, "1 1", {{"HK", 1}, {"SS", 0}, {"SY", .05}}}}, " 0 0"))
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Each step of 30 days takes 12000 from 20000 of area. In A that is .6/.2 = 3 m, down to 91. In
  // step 4 the last metre of A yields 4000 and the other 8000 take 8 m of B, so the head is 82;
  // step 5 takes 12 m.
  const double heads[] = {97, 94, 91, 82, 70};
  const auto records = m.headRecords();
  ASSERT_EQ(records.size(), 5u);
  for (int n = 0; n < 5; ++n) EXPECT_NEAR(records[n].values[0], heads[n], 1e-7);
  for (const Saved& s : m.flowRecords()) {
    if (s.text != "STORAGE") continue;
    EXPECT_NEAR(s.values[0] + s.values[1], 400, 1e-5);
  }
}

// A plane of heads flows through an aquifer whose direction of easiest flow is turned by 30 degrees.
TEST(HydrogeologicUnits, AnisotropyOfAnyDirection) {
  // A plane satisfies the flow equation in uniform rock whatever its anisotropy. The ring of cells
  // is held on it, and the inner nine start at 95 and must come to lie on it too, with equal and
  // unequal cell widths.
  for (const bool even : {true, false}) {
    const double DELR[] = {100, even ? 100. : 150, 100, even ? 100. : 60, 100}, DELC[] = {100, 100, even ? 100. : 40, 100, 100};
    std::string widths[2], heads = "INTERNAL 1 (FREE) -1\n";
    std::vector<double> expected;
    double y = 0;
    for (int i = 0; i < 5; ++i) {
      widths[0] += " " + std::to_string(DELR[i]), widths[1] += " " + std::to_string(DELC[i]);
      // Half a width before and half after puts x and y at cell centres: with the unequal widths x
      // is 50, 175, 300, 380 and 460.
      y += DELC[i] / 2;
      double x = 0;
      for (int j = 0; j < 5; ++j) {
        x += DELR[j] / 2;
        expected.push_back(100 - .01 * x - .02 * y);
        const bool inner = i > 0 && i < 4 && j > 0 && j < 4;
        heads += " " + std::to_string(inner ? 95 : expected.back());
        x += DELR[j] / 2;
      }
      y += DELC[i] / 2;
      heads += "\n";
    }
    const std::string ring = "INTERNAL 1 (FREE) -1\n-1 -1 -1 -1 -1\n-1 1 1 1 -1\n-1 1 1 1 -1\n-1 1 1 1 -1\n-1 -1 -1 -1 -1\n";
    Model m("units-angle-" + std::to_string(even));
    m.package("DIS", "1 5 5 1 4 2\n0\nINTERNAL 1 (FREE) -1\n" + widths[0] + "\nINTERNAL 1 (FREE) -1\n" + widths[1] +
              "\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\n" + ring + "-999\n" + heads).package("PCG", "1000 50 1\n1e-10 1e-8 1 0 0 1 1\n")
        .package("HUF2", unitsFile("51 -999", "0\n0\n", {{"A", 10, 10, ".25 1", {{"HK", 2}}}}, " 0 0"))
        .package("LVDA", "1\nANG LVDA 30 1\n1 NONE ALL\n").saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::vector<double> solved = m.heads();
    for (int n = 0; n < 25; ++n) EXPECT_NEAR(solved[n], expected[n], 1e-6) << n;
    if (!even) continue;
    // Conductivities are 2 and .5 along the main axes. Turned by 30 degrees, Kxx = 1.625, Kyy =
    // .875 and Kxy = .649519; through 1000 of area this gives 1000 · (1.625 · .01 + .649519 · .02)
    // = 29.240381 to the right.
    EXPECT_NEAR(recordOf(m, "FLOW RIGHT FACE").values[6], 29.240381, 1e-5);
    EXPECT_NEAR(recordOf(m, "FLOW FRONT FACE").values[6], 23.995191, 1e-5);
    EXPECT_LT(m.worstBalance(), 1e-6);
  }
}

// Heads fall by 10 over 100 m, and no water passes from layer to layer. In each unit it moves at K·0.1 / porosity: 1.6 m/d in
// A, 1 m/d in B, though both lie in layer 1.
TEST(HydrogeologicUnits, ParticlesFollowThem) {
  Model m("particles-in-units");
  std::string heads = "INTERNAL 1 (FREE) 0\n110 109 108 107 106 105 104 103 102 101 100\n";
  m.package("DIS", "2 1 11 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 20\nCONSTANT 100\nCONSTANT 60\nCONSTANT 0\n100 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 9*1 -1\nINTERNAL 1 (FREE) 0\n-1 9*1 -1\n-999\n" + heads + heads)
      .package("PCG", tightPcg)
      .package("HUF2", unitsFile("0 -999", "0 0\n0 0\n", section, " 0 0"))
      .package("OBS", "out 0\n");
  const std::string found = " 0. 0. 0. 1 1 1 1 1 1 20. 1\n";
  const std::string particles = "1 1 1 2 .25 0. 0.\nINA 1 1 3" + found + "1 1 1 2 -.375 0. 0.\nINB 1 1 3" + found + "0\n";
  for (const bool parameters : {false, true}) {
    const std::string porosity = parameters ? "PARAMETER 2 0\nNA PRST .25 1\nA NONE ALL\nNB PRST .1 2\nB NONE ALL\nC NONE ALL\n"
                                            : "CONSTANT .25\nCONSTANT .1\nCONSTANT .3\n";
    Model tracked = m;
    tracked.package("ADV2", "2 2 0 1 1 0. 0. 0 0 1\n" + porosity + particles);
    // Both start at x = 15 and travel for 20 days: 15 + 32 = 47 in A, 15 + 20 = 35 in B. The
    // offsets .25 and -.375 of 40 m from the middle at 80 give the heights 90 and 65.
    expectSimulated(tracked, {47, 10, 90, 35, 10, 65}, 1e-5);
  }
}

// Three bodies of the same sand, one of which ends halfway where another begins: water moves at K·0.01 / porosity = 0.5 m/d in all.
TEST(HydrogeologicUnits, ParticlesGoOnWhereOneEnds) {
  const std::string row = "INTERNAL 1. (FREE) -1\n";
  Model m("particles-beyond-a-unit");
  m.package("DIS", "1 1 10 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1000 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 8*1 -1\n-999\n" + row + "69 8*65 60\n").package("PCG", tightPcg)
      .package("HUF2", "0 -999 3 1 0 0\n0\n0\nA\nCONSTANT 20\n" + row + "5*10 5*0\nB\nCONSTANT 20\n" + row +
                           "5*0 5*10\nC\nCONSTANT 10\nCONSTANT 10\nALL 1 1\nK HK 10 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\n")
      .package("OBS", "out 0\n");
  const std::string found = " 1 1 6 0. 0. 0. 1 1 1 1 1 1 ";
  const std::string times = "P" + found + "400. 1\nQ" + found + "800. 1\n";
  m.package("ADV2", "2 4 0 1 1 0. 0. 0 0 1\nCONSTANT .2\nCONSTANT .2\nCONSTANT .2\n2 1 1 3 .3 0. 0.\n" + times +
                        "2 1 1 3 -.3 0. 0.\n" + times + "0\n");
  // From x = 250, 400 days lead to 450 and 800 days to 650, past the change from A to B at 500.
  // The second particle starts at a height of 4 and stays in C.
  expectSimulated(m, {450, 50, 650, 50, 450, 50, 650, 50}, 1e-3);
}

// What is wrong in the input is told: each case changes a line of the units, or adds a file.
TEST(HydrogeologicUnits, TellWhatIsWrong) {
  const struct { const char *from, *to; std::string type, text; int status; const char* told; } cases[] = {
      {"VK 0.5 1\nA", "VK 0.5 1\nAa", "", "", 1, "Vertical K is zero in column   1 of row   1 of unit   1"},
      {"B NONE ALL", "C NONE ALL", "", "", 1, "Horizontal K is zero in column   1 of row   1 of unit   2"},
      {"A 1 0", "Aa 1 0", "", "", 1, "UNIT Aa NOT FOUND"},
      {"B 1 10", "B 1 -1", "", "", 0, "***WARNING***  UNIT B HAS NO VERTICAL ANISOTROPY"},
      {"0 0\nA", "0 1\nA", "", "", 1, "LAYWT is not 0 and LTHUF is 0 for layer:   2"},
      {" VK 0.5", " SS 0.5", "", "", 1, "Simulation is steady state and storage parameters are defined"},
      {"-999 3 5", "-999 3 4", "", "", 0, "READ NO FURTHER THAN THIS LINE"},
      {"", "", "KDEP", "1 0\nKD KDEP .01 1\nAa NONE ALL\n", 0, "***WARNING***  PARAMETER KD NAMES A HYDROGEOLOGIC UNIT THAT DOES"},
      {"", "", "LVDA", "1\nANG LVDA 30 1\n3 NONE ALL\n", 1, "NAMES LAYER     3; THE GRID HAS   2 LAYERS"},
      {"", "", "LVDA", "0\n", 0, "FLOWS IN HYDROGEOLOGIC UNITS DO NOT KNOW THE ANGLES OF LVDA"},
  };
  for (const auto& c : cases) {
    Section m("units-wrong");
    std::string text = unitsFile("0 -999", "0 0\n0 0\n", section, " 0 53");
    // Without a match the replacement below would throw. An empty from is found at 0 and changes
    // nothing, which suits the cases that add a package.
    ASSERT_NE(text.find(c.from), std::string::npos) << c.from << "\n" << text;
    // Only the first match is changed, so a pattern has to be long enough to find its line before
    // any other.
    m.package("HUF2", text.replace(text.find(c.from), std::string(c.from).size(), c.to));
    m.entry("DATA(BINARY) 53 flows-by-unit.bin REPLACE");
    if (!c.type.empty()) m.package(c.type, c.text);
    EXPECT_EQ(m.run(), c.status) << c.told << m.screen;
    EXPECT_TRUE(m.lists(c.told)) << c.told << m.listing();
  }
}

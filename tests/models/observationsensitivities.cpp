#include <algorithm>
#include <functional>

#include "models/observed.h"

// What observations change with a parameter, against runs in which its value is another one.

namespace {

struct Value {
  std::string name;
  double value;
};

std::string number(double x) {
  char text[30];
  std::snprintf(text, sizeof text, "%.17g", x);
  return text;
}

// With ISENALL 1 the sensitivities to all parameters, with -1 only their values.
std::string senFile(const std::vector<Value>& values, int ISENALL) {
  const std::string count = std::to_string(values.size());
  std::string text = count + " " + std::to_string(ISENALL) + " 0 " + count + "\n0 0 0 0\n";
  for (const Value& v : values) text += v.name + " 1 0 " + number(v.value) + " 0 1 1e-20\n";
  return text;
}

// The values behind name and symbol in a data set: observation after observation.
std::vector<std::vector<double>> sensitivities(const Model& m, const std::string& suffix = "._su") {
  std::vector<std::vector<double>> all;
  std::istringstream lines(m.read("out" + suffix));
  std::string line, word;
  std::getline(lines, line);
  while (std::getline(lines, line)) {
    std::istringstream row(line.substr(20));
    all.emplace_back();
    for (double x; row >> x;) all.back().push_back(x);
  }
  return all;
}

// A plain between hills and a lake, with three layers. It is steady first, and in the second period another well begins.
struct Plain {
  std::vector<Value> values = {{"WELL1", -60}, {"WELL2", 40}, {"RECHARGE", 1e-3}, {"PLANTS", 5e-4}, {"RIVER", 50},
                               {"DRAIN", 30},  {"LAKE", 20},  {"DITCH", 25},      {"BROOK", 15}};
  std::string flowPackage, flow, KDEP, LVDA;
  std::function<void(Model&, const std::vector<double>&)> observe;  // what was measured, near to these values
  double firstPeriod = 1;

  Plain& withLayers() {
    flowPackage = "LPF";
    for (const Value& v : {Value{"HK1", 4}, Value{"HK2", 9}, Value{"HANI", 1.5}, Value{"VK1", .3}, Value{"VANI", 8},
                           Value{"VK3", .5}, Value{"SS", 1e-4}, Value{"SY", .1}})
      values.push_back(v);
    flow = "0 -999 8\n1 1 0\n0 0 0\n-1 -1 -1\n0 1 0\n0 0 0\n"
           "HK1 HK 1 2\n1 NONE EAST 1\n2 NONE EAST 1 2\nHK2 HK 1 2\n1 NONE EAST 2\n3 NONE ALL\n"
           "HANI HANI 1 3\n1 NONE ALL\n2 NONE ALL\n3 NONE ALL\nVK1 VK 1 1\n1 NONE ALL\nVANI VANI 1 1\n2 NONE ALL\n"
           "VK3 VK 1 1\n3 NONE ALL\nSS SS 1 3\n1 NONE ALL\n2 NONE ALL\n3 NONE ALL\nSY SY 1 2\n1 NONE ALL\n2 NONE ALL\n"
           "0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n0\n";
    return *this;
  }

  // Units that dip to the east; the conductivity of two falls with depth.
  Plain& withUnits() {
    flowPackage = "HUF2";
    for (const Value& v : {Value{"HK1", 4}, Value{"HK2", 9}, Value{"HANI", 1.5}, Value{"VK", .3}, Value{"VANI", 8},
                           Value{"SS", 1e-4}, Value{"SY", .1}, Value{"DEPTH", .004}})
      values.push_back(v);
    const std::string all = " 1 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\n";
    flow = "0 -999 3 7 0 0\n1 1 0\n0 0 0\nA\nCONSTANT 52\n" + sloping("20", "22", "24", "26", "28") + "B\n" +
           sloping("32", "30", "28", "26", "24") + "CONSTANT 14\nC\n" + sloping("18", "16", "14", "12", "10") +
           sloping("18", "16", "14", "12", "10") + "A 0 0\nB 0 5\nC 0 0\n" +
           "HK1 HK 1 2\nA NONE EAST 1\nB NONE ALL\nHK2 HK 1 2\nA NONE EAST 2\nC NONE ALL\nHANI HANI" + all +
           "VK VK 1 2\nA NONE ALL\nC NONE ALL\nVANI VANI 1 1\nB NONE ALL\nSS SS" + all + "SY SY" + all;
    KDEP = "1 0\nDEPTH KDEP 1 2\nA NONE ALL\nB NONE ALL\n";
    return *this;
  }

  Plain& withTurningUnits() {
    const std::string one = "0 0 0\n0 0 0\n", all = " 4 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\n";
    withUnits();
    flow = "0 -999 3 5 0 0\n" + one + flow.substr(flow.find("A\nCONSTANT"));
    flow = flow.substr(0, flow.find("HK1 HK")) + "HK1 HK" + all + "HANI HANI 2 3" + all.substr(4) +
           "VK VK 1 2\nA NONE ALL\nC NONE ALL\nVANI VANI 1 1\nB NONE ALL\nSS SS" + all;
    KDEP.clear();
    LVDA = "1\nTURN LVDA 30 2\n1 NONE EAST 1\n2 NONE ALL\n";
    leaveOut({"HK2", "HANI", "SY", "DEPTH"});
    return *this;
  }

  void leaveOut(const std::vector<std::string>& names) {
    std::erase_if(values, [&](const Value& v) { return std::ranges::find(names, v.name) != names.end(); });
  }

  static std::string sloping(const std::string& a, const std::string& b, const std::string& c, const std::string& d,
                             const std::string& e) {
    const std::string row = a + " " + b + " " + c + " " + d + " " + e + "\n";
    return "INTERNAL 1 (FREE) -1\n" + row + row + row + row;
  }

  Model model(const std::string& name, const std::string& SEN, const std::vector<double>& measured) const {
    Model m("plain-" + name);
    m.package("DIS", "3 4 5 2 4 2\n0 0 0\nCONSTANT 100\nCONSTANT 80\nCONSTANT 52\nCONSTANT 30\nCONSTANT 15\nCONSTANT 0\n" +
                         number(firstPeriod) + " 1 1 SS\n20 4 1.3 TR\n");
    m.package("BAS6", "FREE\nCONSTANT 1\nINTERNAL 1 (FREE) -1\n5*1\n5*1\n5*1\n4*1 0\nINTERNAL 1 (FREE) -1\n-1 4*1\n-1 4*1\n"
                      "-1 4*1\n-1 4*1\n-999\nCONSTANT 45\nCONSTANT 45\nCONSTANT 44\n");
    m.package("ZONE", "1\nEAST\nINTERNAL 1 (FREE) -1\n1 1 1 2 2\n1 1 1 2 2\n1 1 2 2 2\n1 1 2 2 2\n");
    m.package(flowPackage, flow).package("PCG", "400 60 1\n1e-11 1e-9 1 2 0 0 1\n");
    if (!KDEP.empty()) m.package("KDEP", KDEP);
    if (!LVDA.empty()) m.package("LVDA", LVDA);
    m.package("WEL", "PARAMETER 2 2\n2 0\nWELL1 Q 1 1\n2 3 4 1\nWELL2 Q 1 1\n3 2 3 1\n0 1\nWELL1\n0 2\nWELL1\nWELL2\n");
    m.package("RCH", "PARAMETER 1\n3 0\nRECHARGE RCH 1 1\nNONE EAST 1 2\n1\nRECHARGE\n1\nRECHARGE\n");
    m.package("EVT", "PARAMETER 1\n1 0\nPLANTS EVT 1 1\nNONE ALL\n1 1 1\nCONSTANT 52\nPLANTS\nCONSTANT 20\n-1 1 -1\nPLANTS\n");
    // The second reach lies above the water table; another one belongs to no parameter.
    m.package("RIV", "PARAMETER 1 2\n3 0\nRIVER RIV 1 2\n1 2 2 46 1 44\n1 3 2 58 .01 56\n1 1\n1 4 2 46 30 43\nRIVER\n"
                     "1 1\n1 4 2 46.5 30 43\nRIVER\n");
    m.package("DRN", "PARAMETER 1 2\n2 0\nDRAIN DRN 1 2\n1 2 4 44 1\n1 3 4 60 1\n0 1\nDRAIN\n0 1\nDRAIN\n");
    m.package("GHB", "PARAMETER 1 2\n2 0\nLAKE GHB 1 2\n2 2 5 47 1\n2 3 5 47 2\n0 1\nLAKE\n0 1\nLAKE\n");
    m.package("DRT", "1 0 1 1 RETURNFLOW\nDITCH DRT 1 1\n1 4 4 44 1 1 1 5 .4\n0 1\nDITCH\n0 1\nDITCH\n");
    const auto reach = [](int column, int number, double flow, double stage) {
      char line[101];
      std::snprintf(line, sizeof line, "%5d%5d%5d%5d%5d%15g%10g%10g%10g%10g\n", 1, 1, column, 1, number, flow, stage, 1., 43.,
                    45.);
      return std::string(line);
    };
    const std::string period = "         1         0         0\nBROOK\n";
    m.package("STR", "PARAMETER 1 2\n         2         1         0         0         0         0         0         0\n"
                     "BROOK STR 1 2\n" + reach(2, 1, 500, 46) + reach(3, 2, 0, 45.8) + period + period);
    m.package("SEN", SEN).package("OBS", "out 0 ALLFILES\n");
    observe(m, measured);
    return m;
  }

  // The residuals have more digits of what changes than the simulated values do.
  std::vector<double> residuals(const Model& m) const {
    std::vector<double> all;
    std::istringstream lines(m.read("out._r"));
    double r;
    int symbol;
    for (std::string name; lines >> r >> symbol >> name;) all.push_back(r);
    return all;
  }

  // Compares all sensitivities; `error` is that of a simulated value.
  void expectDifferences(const std::string& name, std::size_t count, double step, double tolerance, double error) const {
    Model at = model(name, senFile(values, 1), std::vector<double>(count));
    ASSERT_EQ(at.run(), 0) << at.screen;
    const std::vector<std::vector<double>> found = sensitivities(at);
    std::vector<double> simulated;
    for (const Observed& o : observedValues(at)) simulated.push_back(o.simulated);
    ASSERT_EQ(simulated.size(), count);
    ASSERT_EQ(found.size(), count);
    for (std::size_t p = 0; p < values.size(); ++p) {
      const auto with = [&](double factor) {
        std::vector<Value> changed = values;
        changed[p].value *= factor;
        Model m = model(name + "-changed", senFile(changed, -1), simulated);
        EXPECT_EQ(m.run(), 0) << m.screen;
        return residuals(m);
      };
      const std::vector<double> above = with(1 + step), below = with(1 - step);
      ASSERT_EQ(above.size(), count);
      double largest = 0;
      for (std::size_t i = 0; i < count; ++i) {
        const double change = (below[i] - above[i]) / (2 * step), s = found[i].at(p) * values[p].value;
        EXPECT_NEAR(s, change, tolerance * std::abs(change) + error / step) << values[p].name << ", observation " << i + 1;
        largest = std::max(largest, std::abs(s));
      }
      EXPECT_GT(largest, 10 * error / step) << values[p].name;
    }
  }
};

// Heads between cells, through two layers and between time steps, changes of head, and flows of every kind, in both
// periods.
void measureHeadsAndFlows(Model& m, const std::vector<double>& at) {
  const auto record = [&](const std::string& name, const std::string& where, std::size_t i, double from = 0) {
    return name + " " + where + " " + number(from + at[i]) + " .1 ";
  };
  m.package("HOB", "6 1 2\n1 1\n" + record("H1", "1 2 3 1 0 .2 -.3", 0) + "1 1\n" + record("H2", "-2 4 4 2 10 0 0", 1) +
                       "1 1\n1 .4 3 .6\nSERIES 2 3 3 -4 0 .1 .1 0 1 1 1\n2\n" + record("H3", "1 0", 2) + ".1 1 1\n" +
                       record("H4", "2 3", 3, at[2]) + ".1 1 1\n" + record("H5", "2 9.5", 4, at[2]) + ".1 1 1\n" +
                       record("H6", "2 20", 5, at[2]) + ".1 1 1\n");
  std::size_t i = 6;
  const auto flows = [&](const std::string& type, int count, const std::string& cells) {
    m.package(type, "1 " + std::to_string(count) + " 2\n1 1 0\n2 " + std::to_string(count) + "\n" +
                        record("Q1", "1 0", i) + "1 1\n" + record("Q2", "2 7", i + 1) + "1 1\n" + cells);
    i += 2;
  };
  flows("DROB", 2, "1 2 4 1\n1 3 4 1\n");
  flows("RVOB", 3, "1 2 2 1\n1 3 2 1\n1 4 2 .5\n");
  flows("GBOB", 2, "2 2 5 1\n2 3 5 .7\n");
  flows("STOB", 2, "1 1 1\n1 2 1\n");
  flows("CHOB", 4, "3 1 1 1\n3 2 1 1\n3 3 1 1\n3 4 1 .3\n");
  flows("DTOB", 1, "1 4 4 1\n");
}

}  // namespace

TEST(ObservationSensitivities, HeadsAndFlowsOfLayers) {
  Plain plain;
  plain.withLayers().observe = measureHeadsAndFlows;
  plain.expectDifferences("layers", 18, 2e-3, 5e-5, 1e-9);
}

TEST(ObservationSensitivities, HeadsAndFlowsOfUnits) {
  Plain plain;
  plain.withUnits().observe = measureHeadsAndFlows;
  plain.expectDifferences("units", 18, 2e-3, 5e-5, 1e-9);
}

TEST(ObservationSensitivities, AnisotropyThatTurns) {
  Plain plain;
  plain.withUnits().observe = measureHeadsAndFlows;
  plain.flow.replace(plain.flow.find("1 1 0\n"), 6, "0 0 0\n");
  plain.LVDA = "1\nTURN LVDA 1 2\n1 NONE EAST 1\n2 NONE ALL\n";
  plain.leaveOut({"SY"});
  plain.values.push_back({"TURN", 30});
  plain.expectDifferences("turning", 18, 2e-3, 1e-4, 1e-9);
}

// Particles in three dimensions: they cross cells of other conductivity and porosity, some come to rest at the constant heads.
TEST(ObservationSensitivities, Paths) {
  const struct { const char* name; Plain& (Plain::*flow)(); bool followUnits; } ways[] = {
      {"paths-in-layers", &Plain::withLayers, false},
      {"paths-in-cells-of-units", &Plain::withUnits, false},
      {"paths-in-units", &Plain::withUnits, true},
      {"paths-that-turn", &Plain::withTurningUnits, false}};
  for (const auto& [name, flow, followUnits] : ways) {
    SCOPED_TRACE(name);
    Plain plain;
    (plain.*flow)();
    plain.values.push_back({"PORES", .25});
    plain.values.push_back({"CLAY", .1});
    // These have no part in the first period, whose water moves the particles.
    plain.leaveOut({"WELL2", "SS", "SY"});
    plain.firstPeriod = 1e5;
    const std::string porosity = followUnits ? "PORES PRST 1 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\n"
                                               "CLAY PRST 1 1\nA NONE EAST 2\n"
                                             : "PORES PRST 1 3\n1 NONE ALL\n2 NONE ALL\n3 NONE ALL\n"
                                               "CLAY PRST 1 2\n1 NONE EAST 2\n2 NONE EAST 2\n";
    const std::string first = std::string("3 6 0 1 1 0 0 0 0 ") + (followUnits ? "1" : "0") + "\nPARAMETER 2 0\n" + porosity;
    plain.observe = [&](Model& m, const std::vector<double>&) {
      const auto found = [](int time) { return "X 1 1 1 0 0 0 1 1 1 1 1 1 " + std::to_string(time) + " 1\n"; };
      m.package("ADV2", first + "2 1 2 3 0 0 0\n" + found(500) + found(2000) + "2 1 3 5 .2 .1 -.2\n" + found(1000) +
                            found(5300) + "2 2 3 4 .1 -.2 .3\n" + found(3000) + found(9000) + "0\n");
    };
    plain.expectDifferences(name, 18, 2e-3, 1e-3, 1e-4);
  }
}

// Three cells between heads of 10 and 0, with a well of 100 in the middle: each face conducts 5 · 10, so the head is 6 and
// the first cell gives 200. However the conductivity is made up of zones, a change of it means the same.
TEST(ObservationSensitivities, ThreeCells) {
  const std::string layer = "0 -999 1\n0\n0\n1\n0\n0\n", rest = "0\nCONSTANT 1\n";
  const std::string unit = "0 -999 1 1 0 0\n0\n0\nA\nCONSTANT 10\nCONSTANT 10\nA 1 1\n";
  const struct { std::string package, text; } flows[] = {
      {"LPF", layer + "HK HK 5 1\n1 NONE ALL\n" + rest},
      {"LPF", layer + "HK HK 5 2\n1 NONE PARTS 1\n1 NONE PARTS 2\n" + rest},
      {"HUF2", unit + "HK HK 5 1\nA NONE ALL\n"},
      {"HUF2", unit + "HK HK 5 2\nA NONE PARTS 1\nA NONE PARTS 2\n"}};
  for (const auto& [package, text] : flows) {
    Model m("three-cells-sensitivities");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n");
    m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nINTERNAL 1 (FREE) -1\n10 5 0\n");
    m.package("ZONE", "1\nPARTS\nINTERNAL 1 (FREE) -1\n1 1 2\n").package(package, text);
    m.package("PCG", "50 30 1\n1e-10 1e-8 1 2 0 0 1\n");
    m.package("WEL", "PARAMETER 1 1\n1 0\nWELL Q 100 1\n1 1 2 1\n0 1\nWELL\n");
    m.package("SEN", senFile({{"HK", 5}, {"WELL", 100}}, 1)).package("OBS", "out 0 ALLFILES\n");
    m.package("HOB", "1 0 0\n1 1\nH 1 1 2 1 0 0 0 6 .1 1 1\n").package("CHOB", "1 1 1\n1 1 0\n1 1\nQ 1 0 200 1 1 1\n1 1 1 1\n");
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::vector<std::vector<double>> S = sensitivities(m);
    ASSERT_EQ(S.size(), 2u);
    EXPECT_NEAR(S[0].at(0), -.2, 1e-7) << text;
    EXPECT_NEAR(S[0].at(1), .01, 1e-8) << text;
    EXPECT_NEAR(S[1].at(0), 50, 1e-5) << text;
    EXPECT_NEAR(S[1].at(1), -.5, 1e-7) << text;
  }
}

namespace {

// Recharge w drives a particle through an aquifer that ends at a lake: x(t) = x0 exp(w t / (n b)), from x0 = 150 with b = 10
// and the porosity n = .25. It is found there after 1000, 2500 and 4000 days.
Model particleInRecharge(const std::string& name, const std::string& tracking, const std::string& SEN) {
  Model m(name);
  m.package("DIS", "1 1 11 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n5000 1 1 SS\n");
  m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n10*1 -1\n-999\nCONSTANT 50\n");
  m.package("LPF", "0 -999 1\n0\n0\n1\n0\n0\nHK HK 5 1\n1 NONE ALL\n0\nCONSTANT 1\n");
  m.package("PCG", "50 30 1\n1e-11 1e-9 1 2 0 0 1\n");
  m.package("RCH", "PARAMETER 1\n1 0\nRAIN RCH 1e-3 1\nNONE ALL\n1\nRAIN\n");
  m.package("SEN", SEN).package("OBS", "out 0 ALLFILES\n");
  m.package("ADV2", "1 3 0 " + tracking + " 0\nPARAMETER 1 0\nPORES PRST 1 1\n1 NONE ALL\n3 1 1 2 0 0 0\n"
                    "X 1 1 3 0 0 -.26226295 1 1 1 1 1 1 1000 1\nX 1 1 5 0 0 -.42257726 1 1 1 1 1 1 2500 1\n"
                    "X 1 1 8 0 0 -.07045136 1 1 1 1 1 1 4000 1\n0\n");
  return m;
}

}  // namespace

TEST(ObservationSensitivities, ParticleInRecharge) {
  for (const std::string tracking : {"1 1 0", "2 1 250", "2 1 1000"}) {
    Model m = particleInRecharge("particle-sensitivities", tracking, senFile({{"HK", 5}, {"RAIN", 1e-3}, {"PORES", .25}}, 1));
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::vector<std::vector<double>> S = sensitivities(m);
    ASSERT_EQ(S.size(), 6u);
    for (int i = 0; i < 3; ++i) {
      const double t = 1000 + 1500 * i, x = 150 * std::exp(t * 1e-3 / 2.5), *dx = S[2 * i].data();
      EXPECT_NEAR(dx[0], 0, 1e-9 * x);
      EXPECT_NEAR(dx[1], x * t / 2.5, 1e-6 * x * t);
      EXPECT_NEAR(dx[2], -x * t * 1e-3 / 2.5 / .25, 1e-6 * x);
    }
  }
}

// The places tell the porosity. However often the model is simulated, its paths are shown once, and once for the parameter.
TEST(ObservationSensitivities, PorosityFromATracer) {
  Model m = particleInRecharge("porosity-from-a-tracer", "1 1 0", "1 0 0 1\n0 0 0 0\nPORES 1 0 .4 .1 1 1e-9\n");
  m.package("PES", "10 2 1e-5 0\n0 -1 0 0 0 0 .001 1.5 0\n1 1 0\n0 0 0\n0 0 0\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  std::istringstream found(m.read("out._pc"));
  std::string name;
  double isLogarithm, value = 0;
  found >> name >> isLogarithm >> value;
  EXPECT_NEAR(value, .25, 1e-6);
  const std::string listing = m.listing(), path = "ADVECTIVE-TRANSPORT OBSERVATION NUMBER   1";
  const std::size_t first = listing.find(path), second = listing.find(path, first + 1);
  EXPECT_NE(second, std::string::npos);
  EXPECT_EQ(listing.find(path, second + 1), std::string::npos);
}

// 100 m³ a day flow down through a confining bed. The particle is at 23 in the layer above it at first, at 21 in the bed, and
// then at 16 below it.
TEST(ObservationSensitivities, ParticleInConfiningBed) {
  Model m("bed-sensitivities");
  m.package("DIS", "4 1 1 1 4 2\n0 1 0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 42\nCONSTANT 32\nCONSTANT 22\nCONSTANT 20\n"
                   "CONSTANT 10\nCONSTANT 0\n5000 1 1 SS\n");
  m.package("BAS6", "FREE\nCONSTANT -1\nCONSTANT 1\nCONSTANT 1\nCONSTANT -1\n-999\nCONSTANT 50\nCONSTANT 50\nCONSTANT 50\n"
                    "CONSTANT 49.5\n");
  m.package("PCG", "50 30 1\n1e-11 1e-9 1 2 0 0 1\n");
  m.package("LPF", "0 -999 2\n0 0 0 0\n0 0 0 0\n1 1 1 1\n0 0 0 0\n0 0 0 0\nVK VK 1 4\n1 NONE ALL\n2 NONE ALL\n3 NONE ALL\n"
                   "4 NONE ALL\nBED VKCB 1 1\n2 NONE ALL\nCONSTANT 1\n0\nCONSTANT 1\n0\n0\nCONSTANT 1\n0\nCONSTANT 1\n0\n");
  m.package("SEN", senFile({{"VK", 1}, {"BED", .1}, {"PORES", .25}, {"BEDPORES", .4}}, 1)).package("OBS", "out 2 ALLFILES\n");
  std::string found;
  for (const int time : {100, 165, 305}) found += "X 2 1 1 0 0 0 1 1 1 1 1 1 " + std::to_string(time) + " 1\n";
  m.package("ADV2", "1 3 0 1 1 0 0\nPARAMETER 2 0\nPORES PRST 1 4\n1 NONE ALL\n2 NONE ALL\n3 NONE ALL\n4 NONE ALL\n"
                    "BEDPORES PRCB 1 1\n2 NONE ALL\n3 2 1 1 0 0 0\n" + found + "0\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  // The velocity is that of 100 m³ a day in the pores; the flow has a resistance of 30 / VK + 2 / BED. The particle spends
  // 125 days in the layer above the bed and 80 in the bed: these times are proportional to the porosities.
  const struct { double time, velocity, inLayers, inBed; } moments[] = {
      {100, .04, 100, 0}, {165, .025, 125, 40}, {305, .04, 225, 80}};
  const std::vector<std::vector<double>> S = sensitivities(m, "._s1");
  ASSERT_EQ(S.size(), 9u);
  for (int i = 0; i < 3; ++i) {
    const auto& [time, velocity, inLayers, inBed] = moments[i];
    const std::vector<double> expected = {-.6 * time, -.4 * time, inLayers, inBed};
    for (std::size_t p = 0; p < 4; ++p)
      EXPECT_NEAR(S[3 * i + 2].at(p), .01 * velocity * expected[p], 1e-8) << time << " " << p;
  }
}

// The x of the last place in a table of paths, which has more digits than the data sets.
double placeIn(const std::string& paths) {
  std::istringstream line(paths.substr(paths.rfind("X ") + 1));
  double layer, row, column, x;
  line >> layer >> row >> column >> x;
  return x;
}

// The water table falls from 10 to 4. A particle in the upper body of rock, which ends at 6, comes near to where only the lower one
// is: as much of that takes its place as there is water.
TEST(ObservationSensitivities, PathOutOfAUnitWithAWaterTable) {
  const auto run = [](int ISENALL, double upper, double lower) {
    Model m("unit-with-water-table-sensitivities");
    m.package("DIS", "1 1 5 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n5000 1 1 SS\n");
    m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 3*1 -1\n-999\nINTERNAL 1 (FREE) -1\n10 9 8 6 4\n");
    m.package("HUF2", "0 -999 2 2 0 0\n1\n0\nA\nCONSTANT 20\nINTERNAL 1 (FREE) -1\n14 14 14 0 0\nB\n"
                      "INTERNAL 1 (FREE) -1\n6 6 6 20 20\nINTERNAL 1 (FREE) -1\n6 6 6 20 20\nA 1 1\nB 1 1\n"
                      "UPPER HK 20 1\nA NONE ALL\nLOWER HK 5 1\nB NONE ALL\n");
    m.package("PCG", "200 30 1\n1e-11 1e-9 1 2 0 0 1\n");
    m.package("SEN", senFile({{"UPPER", upper}, {"LOWER", lower}}, ISENALL)).package("OBS", "out 0 ALLFILES\n");
    m.entry("DATA 60 paths.txt REPLACE").package("ADV2", "1 1 60 1 1 0 0 0 0 1\nPARAMETER 1 0\nPORES PRST .25 2\nA NONE ALL\nB NONE ALL\n"
                      "1 1 1 2 .4 0 0\nX 1 1 4 0 0 0 1 1 1 1 1 1 250 1\n0\n");
    EXPECT_EQ(m.run(), 0) << m.screen;
    return m;
  };
  const std::vector<double> S = sensitivities(run(1, 20, 5)).at(0);
  const auto place = [&](double upper, double lower) {
    return placeIn(run(-1, upper, lower).read("paths.txt"));
  };
  EXPECT_NEAR(S.at(0), (place(20.2, 5) - place(19.8, 5)) / .4, 1e-3);
  EXPECT_NEAR(S.at(1), (place(20, 5.02) - place(20, 4.98)) / .04, 1e-3);
}

// The last reach of a river lies beside the lake that it has fed: the aquifer gets water from above and from the side, and both
// follow the heads in their own way.
TEST(ObservationSensitivities, PathBetweenARiverAndALake) {
  const auto run = [](int ISENALL, double HK) {
    Model m("river-beside-lake-sensitivities");
    m.package("DIS", "1 1 7 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 60\nCONSTANT 40\n1E5 1 1 SS\n");
    m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1 0 1 1 -1\n-999\nINTERNAL 1 (FREE) -1\n58 3*57 55 54 53\n");
    m.package("LPF", "0 -999 1\n0\n0\n1\n0\n0\nK HK 10 1\n1 NONE ALL\n0\nCONSTANT 1\n");
    m.package("PCG", "500 100 1\n1e-10 1e-8 1 2 0 0 1\n");
    m.package("LAK", "1 0\n1 100 1e-11\n56 -1e4 1e4\n1 1 0\nINTERNAL 1 (FREE) -1\n0 0 0 1 0 0 0\nCONSTANT .02\n0\n.001 .002 0 0\n");
    m.package("SFR", "1 1 0 0 86400 1e-9 0 0\n1 1 3 1 1 100\n1 1 1\n1 1 0 0 300 0 0 0 .03\n.05 .5 56.5 3\n.05 .5 56 3\n");
    m.package("SEN", senFile({{"K", HK}}, ISENALL)).package("OBS", "out 0 ALLFILES\n");
    m.entry("DATA 60 paths.txt REPLACE");
    m.package("ADV2", "1 1 60 1 1 0 0\nCONSTANT .2\n1 1 1 3 0 0 -.2\nX 1 1 3 0 0 0 1 1 1 1 1 1 300 1\n0\n");
    EXPECT_EQ(m.run(), 0) << m.screen;
    return m;
  };
  const auto place = [&](double HK) { return placeIn(run(-1, HK).read("paths.txt")); };
  EXPECT_NEAR(sensitivities(run(1, 10)).at(0).at(0), (place(10.02) - place(9.98)) / .04, 1e-3);
}

#include "models/model.h"

#include <algorithm>
#include <functional>

// Sensitivities against what they are: the change of the heads with one percent of a parameter's value.

namespace {

struct Value {
  std::string name;
  double value;
};
using Values = std::vector<Value>;

std::string senFile(const Values& values, int ISENALL, int IUHEAD = 0) {
  std::string text = std::to_string(values.size()) + " " + std::to_string(ISENALL) + " " + std::to_string(IUHEAD) + " " +
                     std::to_string(values.size()) + "\n1 60 0 0\n";
  for (const Value& v : values) {
    char line[100];
    std::snprintf(line, sizeof line, "%s 0 0 %.17g 0 1 1E-20\n", v.name.c_str(), v.value);
    text += line;
  }
  return text;
}

// A model of two stress periods, the first of one step and the second of three, whose parameters have these values.
struct Differentiated {
  Values values;
  virtual ~Differentiated() = default;
  virtual Model model(const std::string& name, const std::string& SEN) const = 0;

  // Of the run with sensitivities: by parameter, those of every step, cell after cell. Where all are 0 none are saved.
  std::map<std::string, std::vector<double>> sensitivities(const std::string& name, int IUHEAD = 0,
                                                           const std::string& program = "simulator") const {
    Model m = model(name, senFile(values, 1, IUHEAD));
    EXPECT_EQ(m.run(program), 0) << m.screen;
    std::map<std::string, std::vector<double>> all;
    for (const Saved& s : m.headRecords("sensitivities.bin")) {
      std::vector<double>& to = all[s.text.substr(s.text.find('.') + 1)];
      to.resize(4 * s.values.size());
      std::ranges::copy(s.values, to.begin() + (s.period + s.step - 2) * static_cast<int>(s.values.size()));
    }
    return all;
  }

  std::vector<double> heads(const std::string& name, std::size_t changed, double factor) const {
    Values v = values;
    v[changed].value *= factor;
    Model m = model(name, senFile(v, -1));
    EXPECT_EQ(m.run(), 0) << m.screen;
    std::vector<double> all;
    for (const Saved& s : m.headRecords()) all.insert(all.end(), s.values.begin(), s.values.end());
    return all;
  }

  // The sensitivities to the first parameters against the difference of two runs.
  void expectDifferences(const std::string& name, std::size_t count) const {
    const auto found = sensitivities(name);
    constexpr double step = 1e-3;
    for (std::size_t p = 0; p < count; ++p) {
      const std::vector<double> high = heads(name, p, 1 + step), low = heads(name, p, 1 - step);
      const std::vector<double>& s = found.at(values[p].name);
      ASSERT_EQ(s.size(), high.size());
      double largest = 0, error = 0;
      for (std::size_t n = 0; n < high.size(); ++n) {
        if (high[n] == 999 || s[n] == 999) continue;  // cells of lakes show their stage
        const double change = (high[n] - low[n]) / (2 * step) / 100;
        largest = std::max(largest, std::abs(change));
        error = std::max(error, std::abs(change - s[n]));
      }
      EXPECT_GT(largest, 1e-7) << values[p].name;
      EXPECT_LT(error, 1e-5 * largest) << values[p].name;
    }
  }
};

// Three layers under a valley. The middle one, above a confining bed, is partly drained. All that conducts, stores or
// brings water is given by parameters; a first period is steady, and in the second a well and some recharge are missing.
struct Valley : Differentiated {
  Valley() { values = {{"HK1", 5},    {"HK2", 3},   {"VK1", 6e-4}, {"VK2", .05}, {"BED", .05}, {"SS", 1e-4}, {"SY", .15},
                   {"WELL", 10},  {"RIVER", 40}, {"DRAIN", 25}, {"GHB", 15},  {"RETURN", 20}, {"RCH1", 2e-3},
                   {"RCH2", 3e-3}, {"EVT", 1e-3}, {"ETS", 1.5e-3}, {"WALL", 2e-3}}; }
  std::string LPF =
      "0 -999. 7\n1 1 0\n0 0 0\n-1 -1 -1\n0 0 0\n0 0 0\n"
      "HK1 HK 1. 3\n1 GRAIN SIDE 1\n2 NONE SIDE 1\n3 NONE ALL\nHK2 HK 1. 2\n1 NONE SIDE 2\n2 GRAIN SIDE 2\n"
      "VK1 VK 1. 1\n1 GRAIN ALL\nVK2 VK 1. 2\n2 NONE SIDE 1 2\n3 NONE ALL\nBED VKCB 1. 1\n2 NONE ALL\n"
      "SS SS 1. 3\n1 NONE ALL\n2 NONE ALL\n3 GRAIN ALL\nSY SY 1. 2\n1 NONE ALL\n2 GRAIN ALL\n"
      "0\nCONSTANT .5\n0\n0\n0\n0\nCONSTANT 2.\n0\n0\n0\n0\n0\nCONSTANT 1.\n0\n0\n";
  std::string solver = "PCG", solverFile = "600 60 1\n1E-10 1E-8 1. 2 0 0 .7\n";
  std::function<void(Model&)> more = [](Model&) {};

  Model model(const std::string& name, const std::string& SEN) const override {
    Model m("valley-" + name);
    m.package("DIS",
              "3 4 5 2 4 2\n0 1 0\nCONSTANT 100.\nINTERNAL 1. (FREE) -1\n80. 100. 120. 100.\nCONSTANT 30.\n"
              "INTERNAL 1. (FREE) -1\n18. 18.1 18.2 18.3 18.4\n18. 18.1 18.2 18.3 18.4\n18. 18.1 18.2 18.3 18.4\n"
              "18. 18.1 18.2 18.3 18.4\nCONSTANT 10.\nCONSTANT 8.\nCONSTANT 0.\n1. 1 1. SS\n20. 3 1.3 TR\n");
    m.package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\nINTERNAL 1 (FREE) -1\n4*1 0\n5*1\n5*1\n5*1\n999.\nCONSTANT 22.\n"
                      "CONSTANT 15.\nCONSTANT 15.\n");
    m.package("ZONE", "1\nSIDE\nINTERNAL 1 (FREE) -1\n1 1 1 2 2\n1 1 1 2 2\n1 1 2 2 2\n1 1 2 2 2\n");
    m.package("MULT", "1\nGRAIN\nINTERNAL 1. (FREE) -1\n1. 1.3 1.6 1. 1.9\n1.9 1.3 1. 1.6 1.\n1. 1. 1.3 1.6 1.9\n"
                      "1.3 1.3 1.6 1. 1.\n");
    m.package("LPF", LPF);
    m.package(solver, solverFile);
    m.package("WEL", "PARAMETER 1 2\n5 0\nWELL Q 1. 2\n1 2 3 -1.\n3 3 3 -.5\n0 1\nWELL\n0 0\n");
    m.package("RIV", "PARAMETER 1 3\n5 0\nRIVER RIV 1. 3\n1 1 5 24. 1. 22.\n1 2 5 24. 1. 23.9\n1 3 5 25. 1. 15.\n"
                     "0 1\nRIVER\n0 1\nRIVER\n");
    m.package("DRN", "PARAMETER 1 6\n5 0\nDRAIN DRN 1. 3 INSTANCES 2\nOPEN\n1 4 2 20.5 1.\n1 3 4 90. 1.\n1 2 1 20. .5\n"
                     "BLOCKED\n1 4 2 20.5 .2\n1 3 4 90. 1.\n1 2 1 20. .1\n0 1\nDRAIN OPEN\n0 1\nDRAIN BLOCKED\n");
    m.package("GHB", "PARAMETER 1 5\n8 0\nGHB GHB 1. 5\n1 4 5 22. 1.\n3 1 1 14. 20.\n3 4 4 14. 20.\n2 1 4 15. 3.\n"
                     "2 3 5 16. 3.\n0 1\nGHB\n0 1\nGHB\n");
    m.package("DRT", "5 0 1 2 RETURNFLOW\nRETURN DRT 1. 2\n1 3 4 20.6 1. 3 2 5 .6\n1 3 1 19.5 1. 1 4 1 .5\n"
                     "0 1\nRETURN\n0 1\nRETURN\n");
    m.package("RCH", "PARAMETER 2\n3 0\nRCH1 RCH 1. 1\nGRAIN SIDE 1\nRCH2 RCH 1. 1 INSTANCES 2\nWET\nNONE SIDE 2\nDRY\nGRAIN SIDE 2\n"
                     "2\nRCH1\nRCH2 WET\n1\nRCH2 DRY\n");
    m.package("EVT", "PARAMETER 1\n1 0\nEVT EVT 1. 1\nGRAIN SIDE 2\n1 1 1\nCONSTANT 24.\nEVT\nCONSTANT 8.\n-1 1 -1\nEVT\n");
    m.package("ETS", "1 0 1 2\nETS ETS 1. 1\nNONE SIDE 1\n1 1 1 0 1\nCONSTANT 24.\nETS\nCONSTANT 8.\nCONSTANT .5\n"
                     "CONSTANT .7\n-1 1 -1 0 -1\nETS\n");
    m.package("HFB6", "1 4 0\nWALL HFB 1. 4\n1 2 2 2 3 1.\n1 3 2 3 3 2.\n2 2 2 3 2 1.\n3 4 2 4 3 1.\n1\nWALL\n");
    m.package("SEN", SEN).entry("DATA(BINARY) 60 sensitivities.bin REPLACE");
    more(m);
    m.saveAll(false, 2, 3);
    return m;
  }
};

// Two layers, the upper one with a water table, between hills where it rains and a valley. In the second period a well pumps. Some
// cells of the first layer are missing where a lake may lie, and other packages come into it.
struct Basin : Differentiated {
  std::string LPF = "0 -999. 6\n1 0\n0 0\n-1 -1\n0 0\n0 0\nHKA HK 1. 1\n1 NONE ALL\nHKB HK 1. 1\n2 NONE ALL\nHANI HANI 1. 2\n"
                    "1 NONE ALL\n2 NONE ALL\nVKA VK 1. 1\n1 NONE ALL\nVKB VK 1. 1\n2 NONE ALL\nBED VKCB 1. 1\n1 NONE ALL\n"
                    "0\n0\n0\nCONSTANT 1E-4\nCONSTANT .1\n0\n0\n0\n0\nCONSTANT 1E-4\n";
  std::string flowPackage = "LPF", solver = "PCG", solverFile = "600 60 1\n1E-11 1E-8 1. 2 0 0 .7\n";
  std::vector<std::pair<std::string, std::string>> packages;

  bool hasBed = true;  // between the layers
  void followUnits() {
    hasBed = false;
    flowPackage = "HUF2";
    LPF = "0 -999. 2 7 0 0\n0 0\n0 0\nSAND\nCONSTANT 30.\nCONSTANT 21.\nLOAM\nCONSTANT 9.\nCONSTANT 9.\nSAND 0 0\nLOAM 1. 3.\n"
          "HKA HK 1. 1\nSAND NONE ALL\nHKB HK 1. 1\nLOAM NONE ALL\nHANI HANI 1. 1\nSAND NONE ALL\nVKA VK 1. 1\nSAND NONE ALL\n"
          "VANI VANI 1. 1\nLOAM NONE ALL\nSS SS 1E-5 2\nSAND NONE ALL\nLOAM NONE ALL\nSY SY .1 2\nSAND NONE ALL\nLOAM NONE ALL\n";
    packages.emplace_back("KDEP", "1 0\nDEEPER KDEP 1. 1\nSAND NONE ALL\n");
    values = {{"HKA", 5}, {"HKB", 8}, {"HANI", .6}, {"VKA", .5}, {"VANI", 4}, {"DEEPER", .01}, {"RAIN", 2e-3}};
  }
  void confine() {
    LPF.replace(LPF.find("\n1 0\n"), 5, "\n0 0\n");
    LPF.erase(LPF.find("CONSTANT .1\n"), 12);
  }

  Basin() { values = {{"HKA", 5}, {"HKB", 8}, {"HANI", .6}, {"VKA", .5}, {"VKB", .8}, {"BED", .02}, {"RAIN", 2e-3}}; }
  Model model(const std::string& name, const std::string& SEN) const override {
    Model m("basin-" + name);
    m.package("DIS", std::string("2 4 7 2 4 2\n") + (hasBed ? "1 0" : "0 0") + "\nCONSTANT 100.\nCONSTANT 80.\nCONSTANT 30.\nCONSTANT 12.\n" +
                         (hasBed ? "CONSTANT 10.\n" : "") + "CONSTANT 0.\n1. 1 1. SS\n20. 3 1.3 TR\n");
    m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n7*1\n1 1 0 0 1 1 1\n1 1 0 0 1 1 1\n7*1\nCONSTANT 1\n999.\nCONSTANT 22.\n"
                      "CONSTANT 22.\n");
    m.package(flowPackage, LPF).package(solver, solverFile);
    m.package("RCH", "PARAMETER 1\n1 0\nRAIN RCH 1. 1\nNONE ALL\n1\nRAIN\n1\nRAIN\n");
    m.package("GHB", "4 0\n4\n1 1 7 20. 40.\n1 2 7 20. 40.\n2 3 7 20. 60.\n2 4 7 20. 60.\n-1\n");
    m.package("WEL", "1 0\n0\n1\n2 3 6 -150.\n");
    for (const auto& [type, text] : packages) m.package(type, text);
    m.package("SEN", SEN).entry("DATA(BINARY) 60 sensitivities.bin REPLACE");
    m.saveAll(false, 2, 3);
    return m;
  }
};

}  // namespace

// Rain runs down a hillside in a thin sheet of ground water: each of its 9 cells lies 5 lower than the one before, and the water in it
// is at most .1 thick. What conducts it answers to the heads far more than the water does.
struct Hillside : Differentiated {
  Hillside() { values = {{"HK", 10}, {"RAIN", 4e-4}}; }
  Model model(const std::string& name, const std::string& SEN) const override {
    Model m("hillside-" + name);
    m.package("DIS", "1 1 10 2 0 0\n0\nCONSTANT 50\nCONSTANT 50\nINTERNAL 1 (FREE) -1\n55 50 45 40 35 30 25 20 15 10\n"
                     "INTERNAL 1 (FREE) -1\n35 30 25 20 15 10 5 0 -5 -10\n1 1 1 SS\n20 3 1.3 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 1 1 1 1 1 1 -1\n-999\nCONSTANT 60\n")
        .package("CHD", "1\n1\n1 1 10 9 9\n-1\n")
        .package("LPF", "0 -888 1\n1\n0\n1\n0\n0\nHK HK 1 1\n1 NONE ALL\n0\nCONSTANT 10\nCONSTANT 1e-5\nCONSTANT .1\n")
        .package("PCG", "500 50 1\n1e-11 1e-9 1 0 0 1 1\n")
        .package("RCH", "PARAMETER 1\n3 0\nRAIN RCH 1 1\nNONE ALL\n1\nRAIN\n1\nRAIN\n")
        .package("SEN", SEN).entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
        .saveAll(false, 2, 3);
    return m;
  }
};

// When all of it grows by the same factor, no head changes.
TEST(Sensitivities, AddUpToNothingWhereAllFlowsComeFromParameters) {
  for (const bool wide : {true, false}) {
    Valley valley;
    if (!wide) valley.solverFile = "600 60 1\n1E-4 1E-2 1. 2 0 0 .7\n";
    const auto found = valley.sensitivities("scaling", 0, wide ? "simulator" : "simulator-r4");
    ASSERT_EQ(found.size(), 17u);
    const std::size_t cells = found.begin()->second.size();
    double worst = 0;
    for (std::size_t n = 0; n < cells; ++n) {
      double sum = 0, largest = 0;
      for (const auto& [name, s] : found) {
        if (s[n] == 999) continue;
        sum += s[n];
        largest = std::max(largest, std::abs(s[n]));
      }
      if (largest > 0) worst = std::max(worst, std::abs(sum) / largest);
    }
    EXPECT_LT(worst, wide ? 1e-7 : 1e-4);
  }
}

TEST(Sensitivities, AreWhatHeadsChange) { Valley().expectDifferences("convertible", 17); }
TEST(Sensitivities, AreWhatHeadsChangeOnAHillside) { Hillside().expectDifferences("thin", 2); }

TEST(Sensitivities, StayTheSameInScratchFiles) {
  EXPECT_EQ(Valley().sensitivities("scratch", 100), Valley().sensitivities("memory"));
}

// Ratios don't scale with the rest, specified heads are no flows, and a stream keeps its water.
TEST(Sensitivities, AreWhatHeadsChangeWithRatiosSpecifiedHeadsAndStreams) {
  Valley valley;
  valley.LPF = "0 -999. 6\n1 1 1\n0 0 0\n-1 -1 -1\n0 0 1\n0 0 0\n"
               "HK HK 1. 3\n1 GRAIN ALL\n2 NONE SIDE 1 2\n3 NONE ALL\n"
               "HANI1 HANI 1. 3\n1 NONE SIDE 1\n2 GRAIN SIDE 1\n3 NONE ALL\n"
               "HANI2 HANI 1. 2\n1 GRAIN SIDE 2\n2 NONE SIDE 2\n"
               "VK1 VK 1. 1\n1 GRAIN ALL\nVK2 VK 1. 1\n2 NONE SIDE 1 2\nVANI VANI 1. 1\n3 GRAIN ALL\n"
               "0\n0\n0\nCONSTANT 1E-4\nCONSTANT .15\n0\n0\n0\nCONSTANT 1E-4\nCONSTANT .2\nCONSTANT .05\n"
               "0\n0\n0\nCONSTANT 1E-4\nCONSTANT .2\n";
  for (const char* given : {"HK1", "HK2", "BED", "SS", "SY"})
    std::erase_if(valley.values, [&](const Value& v) { return v.name == given; });
  valley.values.insert(valley.values.begin(), {{"HK", 5}, {"HANI1", .6}, {"HANI2", 1.8}, {"VANI", 30}, {"CHD", 2}, {"STR", 30}});
  valley.more = [](Model& m) {
    m.package("CHD", "PARAMETER 1 3\n4 0\nCHD CHD 1. 3\n3 4 5 7.2 7.4\n3 3 5 7. 7.3\n3 3 5 .1 .2\n1 1\n3 2 5 14.4 14.4\nCHD\n"
                     "0 1\nCHD\n");
    m.package("STR", "PARAMETER 1 3\n"
                     "         3         1         0         0         0        1.         0         0\n"
                     "STR STR 1. 3\n"
                     "    1    1    3    1    1          1000.       25.        1.       15.       16.\n"
                     "    1    2    4    1    2             0.       24.        .5      23.5      23.8\n"
                     "    1    4    4    1    3             0.       23.        1.       15.       16.\n"
                     "         1         0         0\nSTR\n         1         0         0\nSTR\n");
  };
  valley.expectDifferences("ratios", 6);
}

// Confined, with heads counted from 0: when all specified heads and flows double, so does every head. Storage is that of the
// other flow package, a period has specified heads that run up, and a given head is 0. Four parameters can be solved for at once.
TEST(Sensitivities, AddUpToTheHeadsOfALinearModel) {
  const Values values = {{"CHD", 3}, {"WELL", 50}, {"RAIN", 2e-3}, {"INFLOW", 20}, {"LEAK", 5}};
  Model m("linear-sensitivities");
  m.package("DIS", "2 3 4 2 4 2\n0 0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 20.\nCONSTANT 10.\nCONSTANT 0.\n5. 2 1. TR\n10. 3 1.5 TR\n")
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n999.\nCONSTANT 0.\nCONSTANT 0.\n")
      .package("BCF6", "0 -999. 0 0. 1 0\n0 0\nCONSTANT 1.\nCONSTANT 1E-3\nINTERNAL 1. (FREE) -1\n50. 80. 30. 20.\n50. 20. 30. 60.\n"
                       "50. 80. 30. 20.\nCONSTANT 1E-3\nCONSTANT 1E-4\nCONSTANT 90.\n")
      .package("CHD", "PARAMETER 1 2\n2 0\nCHD CHD 1. 2\n1 1 1 1. 2.\n2 3 4 -1. .5\n0 1\nCHD\n0 1\nCHD\n")
      .package("WEL", "PARAMETER 3 3\n3 0\nWELL Q 1. 1\n2 2 2 -1.\nINFLOW Q 1. 1\n1 3 2 1.\nLEAK Q 1. 1\n2 1 3 -1.\n"
                      "0 3\nWELL\nINFLOW\nLEAK\n0 1\nLEAK\n")
      .package("RCH", "PARAMETER 1\n1 0\nRAIN RCH 1. 1\nNONE ALL\n1\nRAIN\n1\nRAIN\n")
      .package("FHB", "1 0 1 0 0 0 0\n17 1 0\n0\n17 1 0\n1 3 1 0 0\n")
      .package("PCG", "50 30 1\n1E-10 1E-8 1. 2 0 0 1.\n")
      .package("SEN", senFile(values, 1))
      .entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
      .saveAll(false, 2, 3);
  ASSERT_EQ(m.run(), 0) << m.screen;
  std::map<std::pair<int, int>, std::vector<double>> sums;
  for (const Saved& s : m.headRecords("sensitivities.bin")) {
    std::vector<double>& sum = sums[{s.period, s.step}];
    sum.resize(s.values.size());
    for (std::size_t n = 0; n < sum.size(); ++n) sum[n] += 100 * s.values[n];
  }
  const std::vector<Saved> heads = m.headRecords();
  ASSERT_EQ(heads.size(), 5u);
  for (const Saved& h : heads)
    for (std::size_t n = 0; n < h.values.size(); ++n) EXPECT_NEAR((sums[{h.period, h.step}].at(n)), h.values[n], 1e-7);
}

// After the last observation nothing has to be simulated. What comes before stays as it was, also where a head is given for the
// end of a period.
TEST(Sensitivities, NeedNoTimeAfterTheLastObservation) {
  for (const std::string CHD : {"", "1 0\n1\n1 1 1 10. 20.\n-1\n"}) {
    std::vector<double> first;  // heads of the second step of period 1
    for (const int ISENALL : {-1, 1}) {
      Model m("last-observation");
      m.package("DIS", "1 1 3 2 4 2\n0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 10.\nCONSTANT 0.\n10. 4 1.5 TR\n1. 1 1. TR\n")
          .package("BAS6", "FREE\nCONSTANT 1\n999.\nCONSTANT 10.\n")
          .package("LPF", "0 -999. 1\n0\n0\n1.\n0\n0\nK HK 5. 1\n1 NONE ALL\n0\nCONSTANT 1.\nCONSTANT 1E-3\n")
          .package("PCG", "50 30 1\n1E-9 1E-7 1. 2 0 0 1.\n")
          .package("WEL", "1 0\n1\n1 1 3 -50.\n-1\n")
          .package("SEN", senFile({{"K", 5}}, ISENALL))
          .package("OBS", "NONE 0\n")
          .package("HOB", "1 0 0\n1. 1.\nA 1 1 2 1 1.4 0. 0. 9. .1 1 1\n")
          .entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
          .saveAll(false, 2, 4);
      if (!CHD.empty()) m.package("CHD", CHD);
      ASSERT_EQ(m.run(), 0) << m.screen;
      const std::vector<Saved> heads = m.headRecords();
      EXPECT_EQ(heads.size(), ISENALL < 0 ? 5u : CHD.empty() ? 2u : 4u);
      if (first.empty()) first = heads.at(1).values;
      for (std::size_t n = 0; n < first.size(); ++n) EXPECT_NEAR(heads.at(1).values[n], first[n], 1e-7);
    }
  }
}

// A file that only gives values can serve a model with fewer packages. Sensitivities to nothing are a mistake.
TEST(Sensitivities, ListedParameterThatNoPackageDefines) {
  for (const int ISENALL : {-1, 1}) {
    Model m("undefined-parameter");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 10.\nCONSTANT 0.\n1. 1 1. SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n999.\nCONSTANT 10.\n")
        .package("LPF", "0 -999. 1\n0\n0\n1.\n0\n0\nK HK 1. 1\n1 NONE ALL\n0\nCONSTANT 1.\n")
        .package("PCG", "50 30 1\n1E-9 1E-7 1. 2 0 0 1.\n")
        .package("WEL", "1 0\n1\n1 1 2 -100.\n")
        .package("SEN", senFile({{"K", 5}, {"RAIN", 1e-3}}, ISENALL))
        .entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
        .saveAll();
    EXPECT_EQ(m.run(), ISENALL < 0 ? 0 : 1) << m.screen;
    EXPECT_EQ(m.lists("PARAMETER \"RAIN      \" IS LISTED IN THE SEN FILE BUT IS NOT DEFINED"), ISENALL > 0);
    if (ISENALL > 0) continue;
    EXPECT_NEAR(m.heads().at(1), 9, 1e-7);  // with K = 5
  }
}

// What packages find out besides the heads follows them: the levels of lakes and wells, the water of streams, and what clay has borne.
TEST(Sensitivities, FollowWhatPackagesFindOut) {
  const std::string lake = "INTERNAL 1 (FREE) -1\n7*0\n0 0 1 1 0 0 0\n0 0 1 1 0 0 0\n7*0\nCONSTANT 0\nCONSTANT .05\nCONSTANT .05\n0\n";
  const auto lakeFile = [&](const std::string& theta) {
    return "1 0\n" + theta + " 100 1E-10\n21. 12. 40.\n1 1 0\n" + lake + "1E-3 2E-3 0 0\n-1 1 0\n1E-3 4E-3 0 0\n";
  };
  // Two basins with a sill between them, above which they are one lake; or the second one only gets what runs over it.
  const auto basins = [](const std::string& sill, const std::string& first, const std::string& second) {
    return "2 0\n1. 100 1E-10\n21. 12. 40.\n21. 12. 40.\n1 1 0\nINTERNAL 1 (FREE) -1\n7*0\n0 0 1 2 0 0 0\n0 0 1 2 0 0 0\n7*0\nCONSTANT 0\n"
           "CONSTANT .05\nCONSTANT .05\n1\n2 1 2\n" + sill + "\n" + first + "\n" + second + "\n-1 1 0\n" + first + "\n" + second + "\n";
  };
  // A brook that ends in the lake, and one that begins there; or one river past it.
  const std::string brooks = "5 2 0 0 86400. 1E-8 0 0\n1 2 1 1 1 100.\n1 2 2 1 2 100.\n1 2 5 2 1 100.\n1 2 6 2 2 100.\n1 2 7 2 3 100.\n"
                             "2 0 0\n1 1 -1 0 300. 0 0 0 .04\n.2 1. 24. 3.\n.2 1. 22.5 3.\n2 1 0 -1 0 0 0 0 .04\n.2 1. 20.5 3.\n.2 1. 19. 3.\n-1 0 0\n";
  const std::string river = "6 1 0 0 86400. 1E-8 0 0\n1 1 2 1 1 100.\n1 1 3 1 2 100.\n1 1 4 1 3 100.\n1 1 5 1 4 100.\n1 1 6 1 5 100.\n"
                            "1 1 7 1 6 100.\n1 0 0\n1 1 0 0 200. 0 0 0 .04\n.05 1. 26. 3.\n.05 1. 19. 3.\n-1 0 0\n";
  std::string str = "PARAMETER 1 5\n         5         1         0         0         1    86400.         0         0\nSTR STR 1. 5\n";
  for (int n = 1; n <= 5; ++n) {
    char line[100];
    std::snprintf(line, sizeof line, "    1    1%5d    1%5d%15.1f       25.        1.%10.2f%10.2f\n", n + 1, n, n == 1 ? 300. : 0., 24. - n, 25. - n);
    str += line;
  }
  for (int period = 0; period < 2; ++period) {
    str += "         1         0         0\nSTR\n";
    for (int n = 0; n < 5; ++n) str += "        3.      .001       .04\n";
  }
  const std::string pumped = "0\n1\nWELL -120.\n";
  const auto well = [&](const std::string& loss, const std::string& nodes, int PP = 0) {
    return "1 0 0\nWELL " + nodes.substr(0, 2) + "\n" + loss.substr(0, loss.find(' ')) + " 0 0 " + std::to_string(PP) + " 0\n" +
           loss.substr(loss.find(' ') + 1) + "\n" + nodes.substr(3) + pumped;
  };
  const std::string both = "2 \n1 2 6\n2 2 6\n";
  const struct { std::string name; std::vector<std::pair<std::string, std::string>> packages; } cases[] = {
      {"lake", {{"LAK", lakeFile("1.")}}},
      {"lake-half", {{"LAK", lakeFile(".5")}}},
      {"one-lake-of-two", {{"LAK", basins("15.", "1E-3 2E-3 0 0", "1E-3 2E-3 0 50.")}}},
      {"lake-that-spills", {{"LAK", basins("26.5", "1E-3 2E-3 0 400.", "1E-3 2E-3 0 -600.")}}},
      {"lake-and-brooks", {{"LAK", lakeFile("1.")}, {"SFR", brooks}}},
      {"river", {{"SFR", river}}},
      {"stream", {{"STR", str}}},
      {"clay", {{"IBS", "         0         0\n 0 1\nCONSTANT 19.\nCONSTANT 1E-3\nCONSTANT 2E-2\nCONSTANT 0.\n"}}},
      {"skin-by-layer", {{"MNW1", "4 0 1 500\nSKIN\n0\n2\n1 2 6 -120. 0 .2 2. 0.\n2 2 6 0. 0 .2 5. MN\n"}}},
      {"thiem", {{"MNW2", well("THIEM .2", both)}}},
      {"skin", {{"MNW2", well("SKIN .2 1. 2.", both)}}},
      {"general", {{"MNW2", well("GENERAL .2 .001 1E-5 2.", both)}}},
      {"interval", {{"MNW2", well("THIEM .2", "-1 \n16. 3. 2 6\n")}}},
      {"part", {{"MNW2", well("THIEM .2", "2 \n1 2 6 .5\n2 2 6 .4\n", 1)}}},
      {"slanted", {{"MNW2", well("THIEM .2", "2 \n1 2 5\n2 2 6\n")}}},
      {"units", {{"MNW2", well("THIEM .2", both)}, {"LAK", lakeFile("1.")}}}};
  for (const auto& [name, packages] : cases) {
    SCOPED_TRACE(name);
    Basin basin;
    basin.packages = packages;
    if (name == "stream") basin.values.insert(basin.values.begin(), {"STR", 30});
    if (name == "units") basin.followUnits();
    if (name == "part" || name == "slanted") basin.confine();  // a screen stays where the first water table had it
    basin.expectDifferences(name, basin.values.size());
  }
}

// Of two cells the upper one falls dry in the second time step, and gives its water to the lower one. With a specific yield S
//   100 S (12 - h1) = 0.2 (h1 - 5), 100 S (h1 - h2) = 20 (h2 - 5).
TEST(Sensitivities, WaterOfCellsThatFallDry) {
  const char* const packages[][2] = {
      {"LPF", "0 -888 1\n1 1\n0 0\n1 1\n0 0\n0 0\nY SY .2 2\n1 NONE ALL\n2 NONE ALL\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\n0\n"
              "CONSTANT 100\nCONSTANT 100\nCONSTANT 0\n0\n"},
      {"HUF2", "0 -888 1 4 0 0\n1 1\n0 0\nSAND\nCONSTANT 20\nCONSTANT 20\nSAND 1 0\nH HK 100 1\nSAND NONE ALL\nV VK 100 1\nSAND NONE ALL\n"
               "S SS 0 1\nSAND NONE ALL\nY SY .2 1\nSAND NONE ALL\n"}};
  for (const auto& [type, layers] : packages) {
    Model m("drained-cells");
    m.package("DIS", "2 1 1 2 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n10 1 1 TR\n1000 1 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 12\nCONSTANT 12\n")
        .package(type, layers)
        .package("DRN", "1 0\n1\n2 1 1 5 .02\n-1\n")
        .package("PCG", "100 30 1\n1E-10 1E-9 1 0 0 1 1\n")
        .package("SEN", senFile({{"Y", .2}}, 1))
        .entry("DATA(BINARY) 60 sensitivities.bin REPLACE")
        .saveAll(false, 2, 1);
    ASSERT_EQ(m.run(), 0) << type << m.screen;
    EXPECT_EQ(m.heads().at(0), -888) << type;
    EXPECT_NEAR(m.heads().at(1), 8.465347, 1e-4) << type;
    EXPECT_NEAR(m.headRecords("sensitivities.bin").back().values.at(1), .01 * .2 * 8.834919, 1e-7) << type;  // for one percent
  }
}

#include <gtest/gtest.h>

#include <numbers>
#include <regex>

#include "models/programs.h"

// Wells through several layers, against what is worked out by hand.

namespace {

// Two layers that no water crosses, each a row of three cells between two canals. The well stands in the middle: from
// there to the canals the conductance is 200 in layer 1 and 100 in layer 2, and to the well C1 and C2. In series:
const double C1 = 2 * std::numbers::pi * 100 / std::log(0.14 * std::sqrt(2.) * 100 / 0.2), C2 = C1 / 2;
const double g1 = 1 / (1 / C1 + 1 / 200.), g2 = g1 / 2;

struct Canals {
  double first = 100, second = 98;  // water levels
};
const char* const times = "1. 1 1. SS\n";

Model twoLayers(const std::string& name, const Program& program, const std::string& type, const std::string& text,
                const Canals& h = {}, const std::string& periods = times, bool compact = false) {
  const auto count = std::to_string(std::count(periods.begin(), periods.end(), '\n'));
  Model m(name);
  m.package("DIS", "2 1 3 " + count +
                       " 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\n" + periods)
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT " +
                           std::to_string(h.first) + "\nCONSTANT " + std::to_string(h.second) + "\n")
      .package("LPF", "51 -1e30 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1e-20\nCONSTANT 5\nCONSTANT 1e-20\n")
      .package("PCG", "200 30 1\n" + program.closure)
      .package(type, text)
      .saveAll(compact);
  return m;
}
std::string mnw2(const std::string& losses, const std::string& limits, const std::string& period,
                 const std::string& nodes = "1 1 2\n2 1 2\n") {
  return "1 51 1\nW1 " + std::to_string(std::count(nodes.begin(), nodes.end(), '\n')) + "\n" + losses + "\n" + nodes +
         limits + period;
}

// What the well took from both cells in each time step.
using Flows = std::vector<std::pair<double, double>>;
Flows flowsOf(const Model& m, const std::string& name = "MNW2") {
  Flows all;
  for (const Saved& s : m.flowRecords())
    if (s.text == name) all.emplace_back(s.values.at(1), s.values.at(4));
  return all;
}
void expectFlows(const Model& m, double q1, double q2, double tolerance, const std::string& name = "MNW2") {
  const Flows flows = flowsOf(m, name);
  ASSERT_FALSE(flows.empty());
  for (const auto& [first, second] : flows) {
    EXPECT_NEAR(first, q1, tolerance);
    EXPECT_NEAR(second, q2, tolerance);
  }
}
double closeness(const Program& program) { return program.name == "simulator" ? 1e-6 : 0.02; }

// The level of the well gives the discharge Q: hw = (100 g1 + 98 g2 + Q) / (g1 + g2). In both packages, and however the
// nodes are given.
TEST(MultiNodeWells, WaterCrossesTheBorehole) {
  struct Form {
    std::string type, text, name;
  };
  for (const Program& program : programs)
    for (const double Q : {0., -100., 100.}) {
      const std::string rate = std::to_string(Q);
      for (const Form& form :
           {Form{"MNW2", mnw2("THIEM 0 0 0 0\n0.2", "", "1\nw1 " + rate + "\n"), "MNW2"},
            {"MNW2", "1 51 1\nW1 -2\nTHIEM 0 0 0 0\n0.2\n5 -3 1 2\n-3 -20 1 2\n1\nW1 " + rate + "\n", "MNW2"},
            {"MNW2", mnw2("GENERAL 0 0 0 0\n-1 0 -1 2", "", "1\nW1 " + rate + "\n", "1 1 2 0.2 0\n2 1 2 0.2 0\n"),
             "MNW2"},
            {"MNW1", "10 51\nSKIN\n2\n1 1 2 " + rate + " -1 0.2\n2 1 2 0. -1 0.2 0. MN\n", "MNW"},
            {"MNW1", "10 51\nSKIN\n2\n1 1 2 0. -1 0.2 SITE:W1\n2 1 2 " + rate + " -1 0.2 MULTI\n", "MNW"}}) {
        Model m = twoLayers("cross-flow", program, form.type, form.text);
        ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
        const double hw = (100 * g1 + 98 * g2 + Q) / (g1 + g2);
        // An interval opens cells in part: layer 1 for 3 of its 10 m by the first, and 7 by the second.
        expectFlows(m, g1 * (hw - 100), g2 * (hw - 98), closeness(program), form.name);
        EXPECT_LT(m.worstBalance(), program.balance * 10) << form.text;
      }
    }
}

// Whatever lets the heads and the level of a well come to rest: levels that follow the heads in PCG, and steps with
// others. Layer 2 conducts 100 times less here, and the well is joined to its cells with hardly any loss.
TEST(MultiNodeWells, EverySolver) {
  struct Solver {
    std::string type, text;
    bool enough = true, enoughForLimits = true;  // iterations
  };
  struct Case {
    std::string limits, period;
    double hw;
  };
  const double g1 = 1 / (1e-4 + 1 / 200.), g2 = 1 / (1e-4 + 1 / 2.), idle = (100 * g1 + 98 * g2) / (g1 + g2);
  for (const Solver& solver : {Solver{"PCG", "50 30 1\n1e-9 1e-6 1. 2 0 1 1.\n"},
                               {"PCG", "1 60 1\n1e-9 1e-6 1. 2 0 1 1.\n"},
                               {"PCG", "50 30 2\n1e-9 1e-6 1. 2 0 1 1.\n"},
                               {"SIP", "100 5\n1. 1e-9 1 0.001 0\n"},
                               {"SOR", "100\n1. 1e-9 0\n"},
                               {"DE4", "100 0 0 0\n3 0 1. 1e-9 0\n"},
                               {"DE4", "100 0 0 0\n1 0 1. 1e-9 0\n"}})
    for (const Case& c : {Case{"0 0 0\n", "W1 -100\n", idle - 100 / (g1 + g2)}, {"1 0 0\n", "W1 -3000\n", 95}}) {
      Model m("wells-" + solver.type);
      m.package("DIS",
                "2 1 3 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\n1. 1 1. SS\n")
          .package("BAS6",
                   "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 100\n"
                   "CONSTANT 98\n")
          .package("LPF",
                   "51 -1e30 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1e-20\nCONSTANT 0.1\nCONSTANT 1e-20\n")
          .package(solver.type, solver.text)
          .package("MNW2", "1 51 0\nW1 2\nSPECIFYCWC 0 " + c.limits + "10000\n1 1 2\n2 1 2\n" +
                               (c.limits[0] == '1' ? "95 0\n" : "") + "1\n" + c.period)
          .saveAll();
      const bool enough = c.limits[0] == '1' ? solver.enoughForLimits : solver.enough;
      ASSERT_EQ(m.run(), enough ? 0 : 1) << solver.type << m.screen;
      if (!enough) {
        EXPECT_TRUE(m.lists("THE SOLVER NEEDS MORE OUTER ITERATIONS"));
        continue;
      }
      expectFlows(m, g1 * (c.hw - 100), g2 * (c.hw - 98), 2e-5);
      EXPECT_LT(m.worstBalance(), 1e-7) << solver.type;
    }
}

// The level must not fall below 95, so the well gets g1 (95 − 100) + g2 (95 − 98). In both packages, and whatever else
// is said.
TEST(MultiNodeWells, LimitsOfTheLevel) {
  const double q1 = g1 * (95 - 100), q2 = g2 * (95 - 98), share = (q1 + q2) / -2000;  // 0.26
  const std::string many = "1. 2 1. SS\n1. 1 1. SS\n", two = "1 1 2\n2 1 2\n";
  struct Case {
    std::string type, text;
    double q1, q2;
    std::string name = "MNW2";
  };
  const std::string old = "10 51\nSKIN\n2\n1 1 2 -2000. -1 0.2 0. 95.";
  ASSERT_NEAR(share, 0.264, 0.001);
  for (const Program& program : programs)
    for (const Case& c :
         {Case{"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. 0\n", "1\nW1 -2000\n-1\n"), q1, q2},
          {"MNW2", mnw2("THIEM 0 -1 0 0\n0.2", "", "1\nW1 -2000\n95.\n0\n-1\n"), q1, q2},
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. -1 0.1 0.8\n", "1\nW1 -2000\n-1\n"), q1, q2},
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. 1 -200\n-1600\n", "1\nW1 -2000\n-1\n"), q1, q2},
          {"MNW1", old + "\n2 1 2 0. -1 0.2 0. MN\n-1\n", q1, q2, "MNW"},
          {"MNW1", "10 51\nSKIN\n2\n1 1 2 -2000. -1 0.2 0. 4. 99. DD\n2 1 2 0. -1 0.2 0. MN\n-1\n", q1, q2, "MNW"},
          // It isn't turned off because of what it took at first, before its level was at the limit.
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. -1 0.1 0.8\n", "1\nW1 -2000\n-1\n", "1 1 2\n"), q1, 0},
          // Half of what is wanted is the least that the pump can do: only what crosses the idle well is left.
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. -1 0.5 0.8\n", "1\nW1 -2000\n-1\n"), -2 * g1 * g2 / (g1 + g2),
           2 * g1 * g2 / (g1 + g2)},
          {"MNW1", "10 51\nSKIN\n2\n1 1 2 -2000. -1 0.2 0. 95. %CUT: 50 80\n2 1 2 0. -1 0.2 0. MN\n-1\n",
           -2 * g1 * g2 / (g1 + g2), 2 * g1 * g2 / (g1 + g2), "MNW"},
          // Water stands below the limit: nothing is pumped, and nothing comes in.
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "101. 0\n", "1\nW1 -2000\n-1\n", "1 1 2\n"), 0, 0},
          {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95. 0\n", "1\nW1 -600\n-1\n", "1 1 2\n"), q1, 0},
          {"MNW1", "10 51\nSKIN\n1\n1 1 2 -2000. -1 -1000. 0. 95.\n-1\n", -5 / (1 / 200. + 1 / 1000.), 0, "MNW"}}) {
      SCOPED_TRACE(c.text);
      Model m = twoLayers("limits", program, c.type, c.text, {}, many);
      ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      expectFlows(m, c.q1, c.q2, 10 * closeness(program), c.name);
      EXPECT_FALSE(m.lists("GETS ONLY") || m.lists("TAKES MORE"));  // it is as it was meant
    }
}

// The pump does 60 at a lift of 15, and 4 more for each meter less. With both canals at 100 its level is 100 − |Q| /
// (g1 + g2), so |Q| = 60 + 4 (15 − (110 − 100 + |Q| / (g1 + g2))). A period later it does the 30 that are wanted.
TEST(MultiNodeWells, PumpCapacity) {
  const double g = g1 + g2, Q = -80 / (1 + 4 / g);
  const std::string table = "110. 50. 5. 0.1\n20. 40.\n15. 60.\n";
  for (const Program& program : programs) {
    Model m = twoLayers("capacity", program, "MNW2",
                        mnw2("THIEM 0 0 0 2\n0.2", table, "1\nW1 -100 1.\n1\nW1 -30 1.\n1\nW1 -100 0.5\n"), {100, 100},
                        std::string(times) + times + times);
    ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
    const Flows flows = flowsOf(m);
    ASSERT_EQ(flows.size(), 3u);
    const double wanted[] = {Q, -30, -40 / (1 + 2 / g)};
    for (std::size_t n = 0; n < 3; ++n)
      EXPECT_NEAR(flows[n].first + flows[n].second, wanted[n], 10 * closeness(program)) << n;
    EXPECT_TRUE(m.lists("because of Well Capacity restraint"));
  }
}

// A well in a single cell is a WEL well, to the last bit, also where the cell goes dry and becomes wet again.
TEST(MultiNodeWells, SingleNodesAreWells) {
  const auto run = [](const std::string& type, const std::string& text) {
    Model m("single-node-" + type);
    const std::string layer = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-4\nCONSTANT 0.1\nCONSTANT -1\n";
    m.package("DIS",
              "2 1 7 3 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 5\nCONSTANT 0\n"
              "100. 4 1.5 TR\n100. 4 1.5 TR\n100. 4 1.5 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-888\nCONSTANT 7\nCONSTANT 7\n")
        .package("LPF", "51 -777 0\n1 1\n0 0\n1 1\n0 0\n1 1\n1. 1 1\n" + layer + layer)
        .package("PCG", "300 30 1\n1e-7 1e-4 1. 2 0 1 1.\n")
        .package("GHB",
                 "2 51\n2\n2 1 1 7. 1000.\n2 1 7 7. 1000.\n2\n2 1 1 3. 1000.\n2 1 7 3. 1000.\n"
                 "2\n2 1 1 8. 1000.\n2 1 7 8. 1000.\n")
        .package(type, text)
        .saveAll();
    EXPECT_EQ(m.run(), 0) << m.screen;
    return m;
  };
  const Model wel = run("WEL", "1 51\n1\n1 1 4 -30.3\n-1\n-1\n");
  const Model well = run("MNW2", "1 51 0\nW1 1\nTHIEM 0 0 0 0\n0.2\n1 1 4\n1\nW1 -30.3\n-1\n-1\n");
  EXPECT_TRUE(wel.read("heads.bin") == well.read("heads.bin"));
  std::vector<double> rates;
  for (const Saved& s : well.flowRecords())
    if (s.text == "MNW2") rates.push_back(s.values[3]);
  ASSERT_EQ(rates.size(), 12u);
  EXPECT_EQ(rates[7], 0);
  EXPECT_EQ(rates[11], -30.3);
}

// The heads around a well fall with the logarithm of the distance ρ; where the aquifer conducts more along the columns,
// ρ is longer along the rows. The radius of the well is that of a circle with the same flow. A tenth of a millimeter is
// lost on the way from the heads to the level of the well.
TEST(MultiNodeWells, HeadsOfTheTheory) {
  const double Q = -1000, pi = std::numbers::pi, Rw = 0.25;
  struct Case {
    double Ty, width;
  };
  for (const Case& c : {Case{100, 100}, {400, 100}, {400, 50}}) {
    const double T = std::sqrt(100 * c.Ty), a = std::pow(c.Ty / 100, 0.25);
    const auto head = [&](double rho) { return 100 + Q / (2 * pi * T) * std::log(1000 / rho); };
    std::string cells = "INTERNAL 1 (FREE) -1\n", heads = cells;
    for (int i = -10; i <= 10; ++i, cells += "\n", heads += "\n")
      for (int j = -10; j <= 10; ++j) {
        cells += std::max(std::abs(i), std::abs(j)) == 10 ? "-1 " : "1 ";
        heads += std::to_string(i == 0 && j == 0 ? 100 : head(std::hypot(100. * j * a, c.width * i / a))) + " ";
      }
    std::vector<double> levels;
    for (const std::string type : {"LPF", "BCF6"}) {
      Model m("theory-" + type);
      const std::string ratio = std::to_string(c.Ty / 100);
      m.package("DIS", "1 21 21 1 0 0\n0\nCONSTANT 100\nCONSTANT " + std::to_string(c.width) +
                           "\nCONSTANT 0\nCONSTANT -10\n" + times)
          .package("BAS6", "FREE\n" + cells + "-999\n" + heads)
          .package(type, type == "LPF" ? "51 -1e30 0\n0\n0\n" + ratio + "\n0\n0\nCONSTANT 10\nCONSTANT 1\n"
                                       : "51 -1e30 0 0. 1 0\n0\nCONSTANT " + ratio + "\nCONSTANT 100\n")
          .package("PCG", "100 100 1\n1e-9 1e-6 1. 2 0 1 1.\n")
          .package("MNW2", "1 51 0\nW1 1\nTHIEM 0 0 0 0\n0.25\n1 11 11\n1\nW1 -1000\n")
          .package("MNWI", "0 60 0\n0\n")
          .entry("DATA 60 totals.txt REPLACE")
          .saveAll();
      ASSERT_EQ(m.run(), 0) << m.screen;
      const std::string totals = m.read("totals.txt");
      levels.push_back(std::stod(totals.substr(totals.find_last_of(' ', totals.find_last_of("0123456789")))));
      EXPECT_NEAR(levels.back(), head(Rw * (a + 1 / a) / 2), 0.02) << type << c.Ty;
    }
    EXPECT_EQ(levels[0], levels[1]);
  }
}

// ---- Wells that take nearly all there is ----

namespace {

// A row of three cells between two canals, 20 m high and 100 m wide.
Model betweenCanals(const std::string& name, const std::string& type, const std::string& text, double canals, double start,
                    const std::string& periods = times, bool waterTable = true, const std::string& solver = "PCG",
                    const std::string& settings = "60 30 1\n1e-8 1e-5 1. 2 0 1 1.\n") {
  Model m(name);
  const std::string h = std::to_string(canals), storage = periods.find("TR") == periods.npos ? "" : "CONSTANT 1e-5\nCONSTANT 0.1\n";
  m.package("DIS", "1 1 3 " + std::to_string(std::count(periods.begin(), periods.end(), '\n')) +
                       " 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 100\nCONSTANT 80\n" + periods)
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nINTERNAL 1 (FREE) -1\n" + h + " " + std::to_string(start) +
                           " " + h + "\n")
      .package("LPF", "51 -888 0\n" + std::string(waterTable ? "1" : "0") + "\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n" + storage)
      .package(solver, settings)
      .package(type, text)
      .saveAll();
  return m;
}
// What a well's node gets from its cell with the well's water at `level`, which stands below the water table at h: only what
// is under water conducts, down to the end of the screen.
double gets(double h, double level, double end) {
  return 2 * std::numbers::pi * 10 * (h - end) / std::log(0.14 * std::sqrt(2.) * 100 / 0.2) * (level - h);
}
double levelIn(const Model& m) {  // what MNWI wrote last
  const std::string totals = m.read("totals.txt");
  return std::stod(totals.substr(totals.find_last_of(' ', totals.find_last_of("0123456789"))));
}

}  // namespace

// Between full rate and nothing: the pump does 8000 with the water at 72 and 10000 at 85. Heads at their beginning would give it
// all that is wanted, heads that have answered to that nothing.
TEST(MultiNodeWells, PumpBetweenAllAndNothing) {
  const double s = 2000 / 13., g = 1 / (1 / 6000. + 1 / 400.), Q = (8000 + s * (95 - 72)) / (1 + s / g);
  for (const auto& [solver, settings] : {std::pair{"PCG", "10 30 1\n1e-9 1e-6 1. 2 0 1 1.\n"}, {"SIP", "50 5\n1. 1e-9 1 0.001 0\n"},
                                         {"SOR", "50\n1. 1e-9 0\n"}, {"DE4", "10 0 0 0\n3 0 1. 1e-9 0\n"}}) {
    Model m = betweenCanals("pump", "MNW2", "1 51 0\nW1 1\nSPECIFYCWC 0 0 0 2\n6000\n1 1 2\n100 32 10 0.001\n28 8000\n15 10000\n1\n"
                                            "W1 -12000 1\n", 95, 95, times, false, solver, settings);
    ASSERT_EQ(m.run(), 0) << solver << m.screen;
    EXPECT_NEAR(m.total("MNW2"), -Q, 1e-4) << solver;
  }
}

// The water in the well stands at a limit, or at the end of its screen.
TEST(MultiNodeWells, CellsWithLittleWater) {
  struct Case {
    std::string type, text;
    double level, end;
    double canals = 95, least = 400;
  };
  for (const Case& c : {Case{"MNW2", "1 51 0\nW1 -1\nTHIEM 0 0 0 0\n0.2\n95 88 1 2\n1\nW1 -2000\n", 88, 88},
                        {"MNW2", "1 51 0\nW1 1\nTHIEM 0 1 0 0\n0.2\n1 1 2\n60 0\n1\nW1 -90000\n", 60, 80},
                        {"MNW1", "1 51\nSKIN\n1\n1 1 2 -90000. -1 0.2 0. 60.\n", 60, 80},
                        {"MNW1", "1 51\nSKIN\n1\n1 1 2 -90000. -1 0.2 0. 70.\n", 70, 80, 85, 100}}) {
    Model m = betweenCanals("little-water", c.type, c.text, c.canals, c.canals);
    ASSERT_EQ(m.run(), 0) << c.text << m.screen;
    const double Q = m.total(c.type == "MNW2" ? "MNW2" : "MNW");
    EXPECT_LT(Q, -c.least);
    EXPECT_NEAR(Q, gets(m.heads()[1], c.level, c.end), 1e-4) << c.text;
    EXPECT_LT(m.worstBalance(), 1e-7);
  }
}

// Rain brings 10 a day to each of four cells, and a well wants 100. It gets 40 with its level at the limit of 5: 20 through
// each of its two cells, which conduct 50, and half of that comes from the cell beside, through 20 or less. Nothing else says
// how high the water stands.
TEST(MultiNodeWells, AWellThatTakesAllTheRain) {
  for (const std::string type : {"0", "1"})
    for (const std::string start : {"18", "8", "3"})
      for (const std::string program : {"simulator", "simulator-r4"}) {
        Model m("all-the-rain");
        m.package("DIS", "1 1 4 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
            .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT " + start + "\n")
            .package("LPF", "51 -888 0\n" + type + "\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
            .package("PCG", "100 30 1\n1e-5 1e-3 1 0 0 1 1\n")
            .package("RCH", "1 51\n0\nCONSTANT 1e-3\n")
            .package("MNW2", "1 51 1\nW 2\nSPECIFYCWC 0 1 0 0\n50\n1 1 2\n1 1 3\n5 0\n1\nW -100\n")
            .saveAll();
        ASSERT_EQ(m.run(program), 0) << type << start << m.screen;
        const std::string listing = m.listing(), table = "MNW2 Well Conductance";  // once, however often equations are made
        EXPECT_EQ(listing.find(table), listing.rfind(table));
        const std::vector<double> heads = m.heads();
        EXPECT_NEAR(heads[1], 5.4, 1e-3) << type << start << program;
        const double b = type == "0" ? 20 : 2 * heads[0] * heads[1] / (heads[0] + heads[1]);  // thickness on the way
        EXPECT_NEAR(heads[0], heads[1] + 10 / b, 1e-3) << type << start << program;
      }
}

// A river loses 100 a day at most, and a well wants 150. It gets 100, with its level at the limit of 5: a conductance of 200
// takes 0.5 to its cell. The river holds the heads at the start, but not once they are below its bed.
TEST(MultiNodeWells, AWellThatTakesAllOfARiver) {
  for (const auto& [solver, text] : {std::pair{"PCG", "100 50 1\n1e-6 1e-5 1 0 0 1 1\n"},
                                     {"SIP", "200 5\n1. 1e-7 1 0. 0\n"},
                                     {"SOR", "2000\n1. 1e-7 0\n"},
                                     {"DE4", "100 0 0 0\n3 0 1. 1e-6 0\n"}}) {
    Model m("all-of-a-river");
    m.package("DIS", "1 1 4 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 20\n")
        .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package(solver, text)
        .package("RIV", "1 51\n1\n1 1 1 18 100 17\n")
        .package("MNW2", "1 51 0\nW 1\nSPECIFYCWC 0 1 0 0\n200\n1 1 4\n5 0\n1\nW -150\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << solver << m.screen;
    EXPECT_NEAR(m.heads()[3], 5.5, 1e-4) << solver;
    EXPECT_NEAR(m.total("MNW2"), -100, 0.01) << solver;
  }
}

// The upper of two cells falls dry, and the well takes all from the lower one, which lies beside a canal.
TEST(MultiNodeWells, ACellThatFallsDry) {
  for (const std::string kind : {"SS", "TR"})
    for (const auto& [type, text] : {std::pair{"MNW2", "1 51 0\nW 2\nSPECIFYCWC 0 0 0 0\n50\n1 1 1\n2 1 1\n1\nW -20\n"},
                                     {"MNW1", "2 51\nSKIN\n2\n1 1 1 -20 -1 -50\n2 1 1 0 -1 -50 0 MN\n"}}) {
      const std::string layer = kind == "SS" ? "CONSTANT 10\nCONSTANT 1\n" : "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .01\n";
      Model m("falls-dry");
      m.package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\n1 1 1 " + kind + "\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 0\nINTERNAL 1 (FREE) -1\n1 -1\n-999\nCONSTANT -5\nCONSTANT -15\n")
          .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + layer + layer)
          .package("PCG", "200 30 1\n1e-9 1e-6 1 0 0 1 1\n")
          .package(type, text)
          .saveAll();
      ASSERT_EQ(m.run(), 0) << type << kind << m.screen;
      EXPECT_EQ(m.heads()[0], -888);
      EXPECT_NEAR(m.total(type == std::string("MNW2") ? "MNW2" : "MNW"), -20, 1e-6) << type << kind;
      EXPECT_LT(m.worstBalance(), 1e-7) << type << kind;
    }
}

// Wells that want more than there is. They get what runs in, and cells that end below a limit never go dry, wherever heads begin
// and however levels go on from one iteration to the next.
TEST(MultiNodeWells, WantMoreThanThereIs) {
  for (const auto& [solver, text] : {std::pair{"PCG", "100 50 1\n1e-6 1e-5 1 0 0 1 1\n"},
                                     {"SIP", "500 5\n1. 1e-7 1 0. 0\n"},
                                     {"SOR", "2000\n1. 1e-7 0\n"},
                                     {"DE4", "100 0 0 0\n3 0 1. 1e-6 0\n"}})
    for (const std::string start : {"12", "16", "19"}) {
      SCOPED_TRACE(solver + (" from " + start));
      for (const auto& [limited, level] : {std::pair{"1", "12 0\n"}, {"0", ""}}) {  // a river loses 5 a day at most
        Model river("limit-and-river");
        river.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\n" + std::string(times))
            .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT " + start + "\n")
            .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
            .package(solver, text)
            .package("RIV", "1 51\n1\n1 1 1 15 10 14.5\n")
            .package("MNW2", "1 51 0\nW 2\nSPECIFYCWC 0 " + std::string(limited) + " 0 0\n100\n1 1 1\n1 1 2\n" + level + "1\nW -60\n")
            .saveAll();
        ASSERT_EQ(river.run(), 0) << river.screen;
        EXPECT_NEAR(river.total("MNW2"), -5, 1e-3) << level;
      }

      // The ground lets little through from a river to the well.
      Model ground("limit-and-ground");
      const std::string layer = "CONSTANT 0.1\nCONSTANT 0.01\n";
      ground.package("DIS", "2 1 2 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" + std::string(times))
          .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT " + start + "\nCONSTANT " + start + "\n")
          .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + layer + layer)
          .package(solver, text)
          .package("RIV", "1 51\n1\n1 1 1 18 100 13\n")
          .package("MNW2", "1 51 0\nW 2\nSPECIFYCWC 0 1 0 0\n100\n1 1 2\n2 1 2\n11 0\n1\nW -30\n")
          .saveAll();
      ASSERT_EQ(ground.run(), 0) << ground.screen;
      const std::vector<double> heads = ground.heads();
      EXPECT_GT(heads[1], 11);
      EXPECT_NEAR(ground.total("MNW2"), 100 * (11 - heads[1] + 11 - heads[3]), 1e-3);
    }
}

// A steady state doesn't know where it began: the screen is the lower half of the water that is there in the end.
TEST(MultiNodeWells, ScreensOfASteadyState) {
  std::vector<double> levels;
  for (const double start : {95, 83, 99}) {
    Model m = betweenCanals("screen", "MNW2", "1 51 0\nW1 1\nTHIEM 0 0 1 0\n0.2\n1 1 2 0.5\n1\nW1 -300\n", 95, start);
    m.package("MNWI", "0 60 0\n0\n").entry("DATA 60 totals.txt REPLACE");
    ASSERT_EQ(m.run(), 0) << m.screen;
    levels.push_back(levelIn(m));
  }
  EXPECT_NEAR(levels[1], levels[0], 1e-4);
  EXPECT_NEAR(levels[2], levels[0], 1e-4);
}

// A cell gives no more than it does with the well's water at its bottom: layer 1 does that here, and layer 2 the rest. Neither
// must take turns with the other, as its head falls below its bottom while it gives all.
TEST(MultiNodeWells, ConfinedCellsGiveAllTheyCan) {
  const double g1 = 1 / (1e-4 + 1 / 200.), g2 = 1 / (1e-4 + 1 / 100.), q1 = g1 * (-10 - 100), q2 = -33000 - q1;
  Model m = twoLayers("overpumped", programs[0], "MNW2", mnw2("SPECIFYCWC 0 0 0 0\n10000", "", "1\nW1 -33000\n"));
  m.package("MNWI", "0 60 0\n0\n").entry("DATA 60 totals.txt REPLACE");
  ASSERT_EQ(m.run(), 0) << m.screen;
  expectFlows(m, q1, q2, 1e-3);
  EXPECT_NEAR(levelIn(m), 98 + q2 / g2, 1e-3);
  m.file("mnw2.txt", mnw2("SPECIFYCWC 0 0 0 0\n10000", "", "1\nW1 -90000\n"));  // more than both have
  ASSERT_EQ(m.run(), 0) << m.screen;
  expectFlows(m, q1, g2 * (-20 - 98), 1e-3);
  EXPECT_EQ(levelIn(m), -20);
}

// Canals are nodes like others: what they give is no matter of the aquifer.
TEST(MultiNodeWells, NodesInCanals) {
  const double hw = (100 * C1 + 98 * g2 - 100) / (C1 + g2);
  for (const auto& [type, text] : {std::pair{"MNW2", mnw2("THIEM 0 0 0 0\n0.2", "", "1\nW1 -100\n")},
                                   {"MNW1", "9 51\nSKIN\n2\n1 1 2 -100. -1 0.2\n2 1 2 0. -1 0.2 0. MN\n"}}) {
    Model m = twoLayers("canal", programs[0], type, text);
    m.file("bas6.txt", "FREE\nINTERNAL 1 (FREE) -1\n-1 -1 -1\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 100\nCONSTANT 98\n");
    ASSERT_EQ(m.run(), 0) << m.screen;
    expectFlows(m, 0, g2 * (hw - 98), 1e-5, type == std::string("MNW2") ? "MNW2" : "MNW");
  }
}

// However many wells stand idle in layers with a water table, heads and levels come to rest together.
TEST(MultiNodeWells, ManyIdleWells) {
  Model m("idle-wells");
  const std::string layer = "CONSTANT 5\nCONSTANT 0.5\n";
  std::string wells = "100 51 0\n", use = "100\n";
  for (int n = 0; n < 100; ++n) {
    const std::string name = "W" + std::to_string(n), place = " " + std::to_string(n / 10 + 1) + " " + std::to_string(n % 10 + 2) + "\n";
    wells += name + " 2\nTHIEM 0 0 0 0\n0.2\n1" + place + "2" + place;
    use += name + " 0\n";
  }
  std::string canals = "20 51\n20\n";
  for (int i = 1; i <= 10; ++i) canals += "1 " + std::to_string(i) + " 1 95 500\n2 " + std::to_string(i) + " 12 90 500\n";
  m.package("DIS", "2 10 12 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 100\nCONSTANT 80\nCONSTANT 60\n" + std::string(times))
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 92\nCONSTANT 92\n")
      .package("LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + layer + layer)
      .package("PCG", "8 50 1\n1e-5 1e-2 1. 2 0 1 1.\n").package("GHB", canals).package("MNW2", wells + use).saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_LT(m.worstBalance(), 1e-3);
}

// Wells without water are told once each, with what is missing; so are those whose water would stand below their cell.
TEST(MultiNodeWells, WarningsOfMissingWater) {
  const std::string steps = "3. 3 1. TR\n", mnw2 = "1 51 0\nW1 1\nTHIEM 0 0 0 0\n0.2\n1 1 2\n1\n";
  struct Case {
    std::string type, text, message;
    double canals = 90;
  };
  for (const Case& c :
       {Case{"WEL", "1 51\n1\n1 1 2 -9000.\n", "NUMBER OF WELLS IN NO-FLOW OR DRY CELLS:     1. THE FIRST IS WELL     1 IN LAYER   1,"
                                              " ROW     1, COLUMN     2\n THEY BRING NOTHING: A RATE OF  -9000.0     IS MISSING"},
        {"MNW2", mnw2 + "W1 -9000.\n", "NO WATER FLOWS BETWEEN WELL W1 AND ITS CELLS:\n ITS RATE OF  -9000.0     IS MISSING"},
        {"MNW1", "1 51\nSKIN\n1\n1 1 2 -9000. -1 0.2 SITE:Mill\n", "NO WATER FLOWS BETWEEN WELL Mill AND ITS CELLS:"},
        {"MNW2", mnw2 + "W1 -700.\n", "WELL W1 TAKES MORE THAN IT CAN GET: ITS WATER WOULD STAND AT", 88},
        {"MNW1", "1 51\nSKIN\n1\n1 1 2 -700. -1 0.2 SITE:Mill\n", "WELL Mill TAKES MORE THAN IT CAN GET: ITS WATER", 88},
        {"MNW2", "1 51 0\nW1 -1\nTHIEM 0 0 0 0\n0.2\n95 88 1 2\n1\nW1 -2000\n", "WELL W1 GETS ONLY", 95}}) {
    Model m = betweenCanals("missing", c.type, c.text, c.canals, c.canals, steps);
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::string listing = m.listing();
    EXPECT_NE(listing.find(c.message), std::string::npos) << c.message << listing;
    EXPECT_EQ(listing.find(c.message), listing.rfind(c.message));
  }
}

// Under a water table a well is connected anew in every iteration.
TEST(MultiNodeWells, TooWideForItsCell) {
  for (const auto& [type, text, message] :
       {std::tuple{"MNW1", "1 51\nSKIN\n1\n1 1 2 -50. -1 30.\n", "IS TOO WIDE FOR IT"},
        {"MNW2", "1 51 0\nW1 1\nTHIEM 0 0 0 0\n30\n1 1 2\n1\nW1 -50.\n", "***WARNING*** Ro/Rw < 1, CWC set = 0.0 for well W1"}}) {
    Model m = betweenCanals("wide", type, text, 90, 85);
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::string listing = m.listing();
    EXPECT_NE(listing.find(message), std::string::npos) << message;
    EXPECT_EQ(listing.find(message), listing.rfind(message)) << message;
  }
}

// ---- Conductances ----

// The first numbers behind the names of the wells in the table of conductances.
std::vector<double> conductancesIn(const Model& m) {
  const std::string listing = m.listing();
  const std::size_t from = listing.rfind("MNW2 Well Conductance"), to = listing.find("* Cell-to-well", from);
  const std::string table = listing.substr(from, to - from);
  const std::regex row("\nW1 +\\d+ +(\\S+) ");
  std::vector<double> all;
  for (std::sregex_iterator in(table.begin(), table.end(), row), end; in != end; ++in)
    all.push_back(std::stod((*in)[1]));
  return all;
}

TEST(MultiNodeWells, Conductances) {
  struct Case {
    std::string text;
    std::vector<double> CWC;
  };
  const std::string two = "1 1 2\n2 1 2\n", period = "1\nW1 -10\n";
  for (const Case& c :
       {Case{mnw2("THIEM 0 0 0 0\n0.2", "", period), {C1, C2}},
        {mnw2("SKIN 0 0 0 0\n0.2 1 1", "", period, "1 1 2\n"), {32.930723}},
        // B and C = 0.001 and 1e-5 · 10 are added to the loss in the aquifer.
        {mnw2("GENERAL 0 0 0 0\n0.2 0.001 1e-5 2", "", period, "1 1 2\n"), {1 / (1 / C1 + 0.001 + 1e-4)}},
        {mnw2("NONE 0 0 0 0", "", period, "1 1 2\n"), {100}},
        {mnw2("SPECIFYCWC 0 0 0 0\n0", "", period, "1 1 2 7\n2 1 2 8\n"), {7, 8}},
        // 3 m are open in layer 1, and the whole of layer 2 in two parts.
        {"1 0 1\nW1 -2\nTHIEM 0 0 0 0\n0.2\n-7 -15 1 2\n-15 -99 1 2\n" + period, {0.3 * C1, C2}},
        // In layer 2 the means of 10 and 40 over 2 and 8 m.
        {"1 0 1\nW1 -2\nSPECIFYCWC 0 0 0 0\n0\n-5 -12 1 2 10\n-12 -20 1 2 40\n" + period, {10, 34}},
        // A radius that doesn't fit into the cell.
        {mnw2("THIEM 0 0 0 0\n20", "", period, "1 1 2\n"), {0}}}) {
    Model m = twoLayers("conductances", programs[0], "MNW2", c.text);
    ASSERT_EQ(m.run(), 0) << c.text << m.screen;
    const std::vector<double> found = conductancesIn(m);
    ASSERT_EQ(found.size(), c.CWC.size()) << c.text;
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], c.CWC[i], 1e-4 * c.CWC[i]) << c.text;
  }
}

// Two screens that open half of equal layers share the water equally from the first time step on.
TEST(MultiNodeWells, PartialPenetration) {
  Model m = twoLayers("half-open", programs[0], "MNW2",
                      mnw2("THIEM 0 0 1 0\n0.2", "", "1\nW1 -100\n", "1 1 2 0.5\n2 1 2 0.5\n"), {100, 100});
  m.file("lpf.txt", std::regex_replace(m.read("lpf.txt"), std::regex("CONSTANT \\S+"), "CONSTANT 10"));
  ASSERT_EQ(m.run(), 0) << m.screen;
  for (const double CWC : conductancesIn(m)) EXPECT_NEAR(CWC, 56.2, 0.05);
  expectFlows(m, -50, -50, 1e-6);
}

// Once the water table has fallen below the top of the screen, all of the water stands before it, and there is nothing to tell.
TEST(MultiNodeWells, WaterTableBelowTopOfScreen) {
  Model m("fallen");
  m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -20\n2. 2 1. TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT -5\n")
      .package("LPF", "51 -1e30 0\n1\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 1e-5\nCONSTANT 0.1\n")
      .package("PCG", "200 30 1\n1e-9 1e-6 1. 2 0 1 1.\n")
      .package("MNW2", mnw2("THIEM 0 0 1 0\n0.2", "", "1\nW1 -500\n", "1 1 2 0.98\n"))
      .saveAll(false, 1, 2);
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_FALSE(m.lists("***WARNING***")) << m.listing();
}

// A well in ground that conducts alike in all directions.
std::vector<double> slanted(const std::string& nodes, double thickness, const std::string& period = "1\nW1 -10\n") {
  Model m("slanted");
  std::string cells = "INTERNAL 1 (FREE) -1\n";
  for (int i = 0; i < 5; ++i) cells += "-1 1 1 1 -1\n";
  std::string layers, all;
  for (int k = 0; k <= 4; ++k) layers += "CONSTANT " + std::to_string(-k * thickness) + "\n";
  for (int k = 0; k < 4; ++k) all += "CONSTANT 10\nCONSTANT 10\n";
  m.package("DIS", "4 5 5 2 0 0\n0 0 0 0\nCONSTANT 100\nCONSTANT 100\n" + layers + times + times)
      .package("BAS6",
               "FREE\n" + cells + cells + cells + cells + "-999\nCONSTANT 9\nCONSTANT 9\nCONSTANT 9\nCONSTANT 9\n")
      .package("LPF", "51 -1e30 0\n0 0 0 0\n0 0 0 0\n1 1 1 1\n0 0 0 0\n0 0 0 0\n" + all)
      .package("PCG", "100 100 1\n1e-9 1e-6 1. 2 0 1 1.\n")
      .package("MNW2", "1 0 2\nW1 " + std::to_string(std::count(nodes.begin(), nodes.end(), '\n')) +
                           "\nTHIEM 0 0 0 0\n0.2\n" + nodes + period + "-1\n");
  EXPECT_EQ(m.run(), 0) << m.screen;
  return conductancesIn(m);
}

TEST(MultiNodeWells, WellsThatAreNotVertical) {
  const double pi = std::numbers::pi;
  const std::vector<double> alongRow = slanted("2 3 2\n2 3 3\n2 3 4\n", 10),
                            alongColumn = slanted("2 2 3\n2 3 3\n2 4 3\n", 10);
  ASSERT_EQ(alongRow.size(), 3u);
  EXPECT_EQ(alongRow, alongColumn);
  // A horizontal well through a cell that is 100 wide and 10 high.
  EXPECT_NEAR(alongRow[1], 2 * pi * 10 * 100 / std::log(0.14 * std::hypot(100, 10) / 0.2), 0.1);
  EXPECT_EQ(slanted("2 3 2\n2 3 3\n2 3 4\n", 10, "0\n1\nW1 -10\n0\n"), alongRow);  // used first in period 2

  // 100 m aside on 1000 m of depth is nearly vertical.
  const std::vector<double> vertical = slanted("1 3 3\n2 3 3\n3 3 3\n4 3 3\n", 1000);
  const std::vector<double> aside = slanted("1 3 3\n2 3 3\n3 3 4\n4 3 4\n", 1000);
  ASSERT_EQ(aside.size(), 4u);
  for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(aside[i] / vertical[i], 1, 0.01) << i;
  // Cells that only touch at an edge, or not at all: what lies between them is casing.
  for (const double CWC : slanted("1 3 2\n3 3 4\n", 10)) EXPECT_GT(CWC, 0);
}

// ---- What is written and saved ----

// A node in a canal, a dry node, wells that come and go: what is saved adds up to the budget, in either form.
TEST(MultiNodeWells, SavedFlowsAreTheBudget) {
  const std::string newer =
      "3 51 0\nA 2\nTHIEM 0 0 0 0\n0.2\n1 1 2\n2 1 2\nB 2\nTHIEM 0 0 0 0\n0.2\n1 1 1\n2 1 2\nC 1\n"
      "NONE 0 0 0 0\n2 1 2\n2\nA -100\nB 30\n2\nC -7\nA 0\n";
  const std::string older =
      "10 51\nSKIN\n3\n1 1 1 -10. -1 0.2\n2 1 2 0. -1 0.2 MN\n2 1 2 -7. -1 0.2\n1 ADD\n1 1 2 -50.\n";
  for (const auto& [type, name, text] : {std::tuple{"MNW2", "MNW2", newer}, {"MNW1", "MNW", older}}) {
    std::vector<std::vector<double>> saved;
    for (const bool compact : {false, true}) {
      Model m =
          twoLayers(std::string("saved-") + type, programs[0], type, text, {}, std::string(times) + times, compact);
      ASSERT_EQ(m.run(), 0) << m.screen;
      EXPECT_LT(m.worstBalance(), 1e-8) << type;
      for (const Saved& s : m.flowRecords())
        if (s.text == name) saved.push_back(s.values);
      std::vector<double> discrepancies;
      const std::string listing = m.listing();
      const std::regex percent("PERCENT DISCREPANCY = +(\\S+)");
      for (std::sregex_iterator in(listing.begin(), listing.end(), percent), end; in != end; ++in)
        EXPECT_EQ(std::abs(std::stod((*in)[1])), 0) << type;
    }
    ASSERT_EQ(saved.size(), 4u);
    EXPECT_EQ(saved[0], saved[2]);
    EXPECT_EQ(saved[1], saved[3]);
  }
}

TEST(MultiNodeWells, FilesOfObservedWells) {
  struct Case {
    std::string pump, QBH;  // where the pump hangs: the flow at the first node
  };
  for (const Case& c : {Case{"0 0 0 0\n0.2\n1 1 2\n2 1 2\n", " 1.0000E+02"},
                        {"1 0 0 0\n0.2\n1 1 2\n2 1 2\n2 1 2\n", " 0.0000E+00"},
                        {"-1 0 0 0\n0.2\n1 1 2\n2 1 2\n-5.\n", " 0.0000E+00"}}) {
    Model m =
        twoLayers("observed", programs[0], "MNW2",
                  "2 0 0\nW1 2\nTHIEM " + c.pump + "idle 1\nNONE 0 0 0 0\n1 1 2\n1\nW1 -100\n", {}, "2. 2 1. SS\n");
    m.package("MNWI", "60 61 62\n1\nw1 63 1 1\n");
    for (const char* file : {"60 wells.txt", "61 totals.txt", "62 nodes.txt", "63 w1.txt"})
      m.entry("DATA " + std::string(file) + " REPLACE");
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::string W1 = "W1                  ";
    EXPECT_EQ(m.read("w1.txt"),
              "WELLID                       TOTIM           Qin          Qout          Qnet         QCumu         hwell"
              " Flow@Nd-->1           2 QBH_seg-->1           2\n" +
                  W1 +
                  "  1.000000E+00 -1.208088E+02  2.080876E+01 -1.000000E+02 -1.000000E+02  9.851245E+01 -1.2081E+02"
                  "  2.0809E+01 " +
                  c.QBH + " -2.0809E+01\n" + W1 +
                  "  2.000000E+00 -1.208088E+02  2.080876E+01 -1.000000E+02 -2.000000E+02  9.851245E+01 -1.2081E+02"
                  "  2.0809E+01 " +
                  c.QBH + " -2.0809E+01\n");
    EXPECT_EQ(m.read("wells.txt"),
              "        49         0\n         3\n"
              "        1         1         2    -120.809    \n"
              "        2         1         2     20.8088    \n"
              "        1         1         2     0.00000    \n");
    EXPECT_NE(m.read("totals.txt").find("2.00000       -120.809        20.8088       -100.000        98.5124"),
              std::string::npos);
    EXPECT_NE(m.read("nodes.txt")
                  .find(W1 + "     2     2     1     2   2.000000E+00  2.080876E+01  9.851245E+01  9.820809E+01"),
              std::string::npos);
  }
}

// The older package: lines that are rejected, another file, the files of nodes, wells and sites.
TEST(MultiNodeWells, LinesOfMnw1) {
  Model m = twoLayers("mnw1-lines", programs[0], "MNW1",
                      "10 51 0 REF: 1  ! a comment\nSKIN\nPREFIX:Site\nFILE:QSUM.nodes BYNODE:60 "
                      "ALLTIME\nFILE:wells.txt QSUM:61 ALLTIME\n"
                      "7\nREDIRECT: list.txt\n2 1 2 0. 30. 0.2 MN\n-1\n",
                      {}, "2. 2 1. SS\n1. 1 1. SS\n");
  m.file("list.txt",
         "# outside of the grid: the node behind it is a well of its own\n9 1 2 -5. -1 0.2 SITE:Addis\n"
         "2 1 2 -6. -1 0.2 MN SITE:Small\n1 1 2 -100. 10. 0.2 SITE:Town\n9 9 9 -3. -1 0.2 MN\nRETURN CONTROL\n"
         "1 1 2 this is not read\n");
  ASSERT_EQ(m.run(), 1);  // a line is missing
  EXPECT_NE(m.screen.find("THE MNW1 FILE ENDS, BUT A WELL IS WANTED"), std::string::npos) << m.screen;

  m.file("mnw1.txt", std::regex_replace(m.read("mnw1.txt"), std::regex("\n7\n"), "\n5\n"));
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_TRUE(m.lists("The rejected pumpage totaled:    -8.0000"));
  const std::string town = m.read("Site.Town.txt");
  EXPECT_EQ(town.substr(0, town.find('\n')),
            "TIME\tDischarge\tH-Well\tConcentration\tNet-Inflow\tNet-Outflow\tNode0000002\tNode0000005");
  EXPECT_EQ(std::count(town.begin(), town.end(), '\n'), 4);
  EXPECT_NE(m.read("Site.Small.txt").find("-6.0000000"), std::string::npos);
  EXPECT_FALSE(std::filesystem::exists(m.folder / "Site.Addis.txt"));
}

// ---- Mistakes ----

TEST(MultiNodeWells, Mistakes) {
  struct Case {
    std::string type, text, message;
  };
  const std::string two = "1 1 2\n2 1 2\n", period = "1\nW1 -10\n", head = "2 0 0\nW1 ";
  for (const Case& c :
       {Case{"MNW2", mnw2("TIEM 0 0 0 0\n0.2", "", period), "LOSSTYPE Not Recognized"},
        {"MNW2", head + "1\nNONE 0 0 0 0\n1 1 2\nw1 1\nNONE 0 0 0 0\n", "non-unique MNWID:,W1"},
        {"MNW2", mnw2("THIEM 0 0 0 26\n0.2", "", period), "PUMPCAP cannot be greater than 25"},
        {"MNW2", mnw2("NONE 0 0 0 0", "", period), "NONE REQUIRES NNODES=1"},
        {"MNW2", mnw2("THIEM 0 0 0 0\n0", "", period), "Rw=0.0; Rw read="},
        {"MNW2", mnw2("SKIN 0 0 0 0\n0.2 -1 1", "", period, "1 1 2 0\n"), "Rskin=0.0; Rskin read="},
        {"MNW2", mnw2("GENERAL 0 0 0 0\n0.2 0 0 3.6", "", period), "exceeds 1 <= P <=3.5"},
        {"MNW2", mnw2("GENERAL 0 0 0 0\n0.2 0 1e-5 0", "", period), "exceeds 1 <= P <=3.5"},
        {"MNW2", mnw2("THIEM 0 0 0 0\n0.2", "", period, "3 1 2\n"), "MNW2 Node not in grid"},
        {"MNW2", head + "2147483647\nTHIEM 0 0 0 0\n0.2\n" + two, "THE FILE ENDS"},
        {"MNW2", head + "0\nTHIEM 0 0 0 0\n0.2\n", "NNODES IS 0"},
        {"MNW2", head + "-2\nTHIEM 0 0 0 0\n0.2\n0 -5 1 2\n-4 -9 1 2\n", "above bottom of last interval"},
        {"MNW2", head + "-2\nTHIEM 0 0 0 0\n0.2\n0 -5 1 2\n-5 -9 1 3\n", "Row,Col must be constant"},
        {"MNW2", head + "-1\nTHIEM 0 0 0 0\n0.2\n-20 -25 1 2\n", "Ztop below bottom of model"},
        {"MNW2", mnw2("THIEM 0 1 0 0\n0.2", "95 -1 0.1 1.2\n", period), "Qfrcmx > 1 is out of range"},
        {"MNW2", mnw2("THIEM 0 0 0 2\n0.2", "110 50 5 1\n20 60\n15 40\n", period), "Q values in capacity table"},
        {"MNW2", mnw2("THIEM 0 0 0 2\n0.2", "110 50 18 1\n20 40\n15 60\n", period), "Lift values in capacity table"},
        {"MNW2", mnw2("THIEM 0 0 0 1\n0.2", "110 50 5 1\n20 60\n", "1\nW1 -10 -1\n"), "CapMult IS BELOW 0"},
        {"MNW2", mnw2("THIEM 0 0 0 0\n0.2", "", "1\nW2 -10\n"), "Well name not found in list"},
        {"MNW2", "-1 0 0\n", "MNWMAX IS BELOW 0"},
        {"MNW1", "10\nLINEAR: 4\n", "exceeds maximum of"},
        {"MNW1", "1\nSKIN\n2\n1 1 2 -1.\n2 1 2 -1.\n", "nwell2(   2) IS GREATER THAN mxwel2(   1)"},
        {"MNW1", "9\nSKIN\n2\n1 1 1 -1. -1 0.2\n2 1 2 0. -1 0.2 MULTI\n", "A MULTI WELL GOES ALONG"},
        {"MNW1", "9\nSKIN\nREDIRECT: nowhere.txt\n", "does not exist"},
        {"MNW1", "9\nSKIN\nFILE:x.txt QSUM:10\n", "WHICH HAS ANOTHER FILE"},
        {"MNW1", "9\nSKIN\n1\na well\n", "LAYER, ROW, COLUMN AND RATE"}}) {
    Model m = twoLayers("mistakes", programs[0], c.type, c.text);
    EXPECT_EQ(m.run(), 1) << c.text;
    EXPECT_NE((m.screen + m.listing()).find(c.message), std::string::npos) << c.message << m.screen;
  }
  // A pump that hangs beside the well matters when somebody asks for the flow in the borehole.
  Model m = twoLayers("mistakes", programs[0], "MNW2", mnw2("THIEM 1 0 0 0\n0.2", "1 1 3\n", period));
  EXPECT_EQ(m.run(), 0) << m.screen;
  m.package("MNWI", "0 0 0\n1\nW1 60 0 1\n").entry("DATA 60 w1.txt REPLACE");
  EXPECT_EQ(m.run(), 1);
  EXPECT_TRUE(m.lists("Pump location specified but  not found")) << m.screen;
}

}  // namespace

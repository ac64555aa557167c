#include <gtest/gtest.h>

#include <cmath>

#include "models/plume.h"

// Solute in streams, lakes and wells through several layers, in whole models.

namespace {

// A lake of one cell, with its bed at 10, above an aquifer of nine cells.
Model pond(const std::string& name, const std::string& times, const std::string& head, const std::string& leakance,
           const std::string& lak) {
  const std::string storage = times.find("TR") != std::string::npos ? "CONSTANT 0\n" : "";
  const auto periods = std::to_string(1 + std::count(times.begin(), times.end(), '\n'));
  Model m(name);
  m.package("DIS", "2 3 3 " + periods + " 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" + times + "\n")
      .package("BAS6", "FREE\nCONSTANT 0\nCONSTANT 1\n-999\nCONSTANT " + head + "\nCONSTANT " + head + "\n")
      .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .1\n" + storage +
                          "CONSTANT 1\nCONSTANT .1\n" + storage)
      .package("PCG", "200 50 1\n1e-10 1e-9 1. 0 0 1 1.\n")
      .package("GHB", "1 51 CBC AUX CONC\n1\n2 2 2 " + head + " 1e6 0\n-1\n")
      .package("LAK", "1 51\n" + lak.substr(0, lak.find('|')) +
                          "1 1 0\nINTERNAL 1 (FREE) -1\n0 0 0\n0 1 0\n0 0 0\nCONSTANT 0\nCONSTANT " + leakance +
                          "\nCONSTANT 0\n0\n" + lak.substr(lak.find('|') + 1))
      .package("GAGE", "1\n-1 -31 0\n")
      .entry("DATA 31 lake.txt REPLACE")
      .saveAll(true);
  return m;
}
MainInput twoLayers(const std::string& particles = "0 1") {
  return {.subgrid = "1 2 1 3 1 3", .particles = particles, .reports = "1 0 0 0 0 0 0",
          .concentrations = "CONSTANT 0\nCONSTANT 0", .strong = "CONSTANT 0\nCONSTANT 0",
          .porosity = "CONSTANT .25\nCONSTANT .25"};
}

// The numbers of a file of results, record by record, without its headings and the names of wells.
std::vector<std::vector<double>> numbersOf(const std::string& text) {
  std::vector<std::vector<double>> all;
  std::istringstream in(text);
  for (std::string line; std::getline(in, line);) {
    if (line.starts_with("W1")) line = line.substr(20);
    if (line.find_first_of("\"DN") != std::string::npos) continue;
    std::istringstream numbers(line);
    all.emplace_back();
    for (double x; numbers >> x;) all.back().push_back(x);
  }
  return all;
}

}  // namespace

// Each reach gets the same runoff, which has no solute. What is left at the end of the stream comes into the lake.
TEST(SoluteWaters, StreamIntoALake) {
  Model m = pond("solute-in-a-stream", "10 1 1 TR", "11", "0", "1\n13 0\n|0 0 0 0\n0 0\n");
  m.package("SFR", "2 1 0 0 1.0 1e-8 51 0\n2 1 1 1 1 10\n2 1 2 1 2 10\n1 0 0\n1 0 -1 0 10 5 0 0\n0 1 14 1 1\n"
                   "0 1 13 1 1\n2 0 0\n");
  Plume plume(m, twoLayers());
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const std::string listing = plume.listing();
  for (const char* reach : {"1.000E+01     1.250E+01      1.600E+00", "1.250E+01     1.500E+01      1.333E+00"})
    EXPECT_NE(listing.find(reach), listing.npos) << listing;
  EXPECT_NEAR(numbersOf(m.read("lake.txt")).at(1).at(3), 15 * 10 * 4 / 3. / 450, 1e-5);
}

// A lake of 1000 that stands as high as the water in the ground gets 10 in each move, and as much is withdrawn. Always
// mixed, it keeps exp(-0.01) of its own water in a move.
TEST(SoluteWaters, LakeIsDiluted) {
  for (const std::string rates : {".1 0 0 10\n1 0", ".05 0 5 10\n1 1", ".05 0 -1 10\n1 1"}) {
    Model m = pond("solute-in-a-lake", "10 10 1 TR", "20", ".02", "1\n20 0\n|" + rates + "\n");
    Plume plume(m, twoLayers());
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const auto gage = numbersOf(m.read("lake.txt"));
    ASSERT_EQ(gage.size(), 11u);
    for (int n = 0; n <= 10; ++n) EXPECT_NEAR(gage[n][3], 1 - std::exp(-.01 * n), 1e-6) << rates;
  }

  // A pond of 100 through which ten times as much runs in each move.
  Model m = pond("solute-in-a-pond", "10 10 1 TR", "11", ".02", "1\n11 0\n|10 0 0 1000\n1 0\n");
  Plume plume(m, twoLayers());
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const auto gage = numbersOf(m.read("lake.txt"));
  for (int n = 0; n <= 10; ++n) EXPECT_NEAR(gage.at(n).at(3), 1 - std::exp(-10. * n), 2e-6);
}

// A river runs from one lake into another. What the first one loses is in the second, however long a move takes.
TEST(SoluteWaters, RiverBetweenLakes) {
  for (const std::string steps : {"4", "40"}) {
    Model m("river-between-lakes");
    const std::string layer = "CONSTANT 1\nCONSTANT .1\nCONSTANT 0\n";
    m.package("DIS", "2 3 7 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n60 " + steps + " 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 0\nCONSTANT 1\n-999\nCONSTANT 11\nCONSTANT 11\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\n" + layer + layer)
        .package("PCG", "200 50 1\n1e-10 1e-9 1. 0 0 1 1.\n")
        .package("GHB", "1 0 CBC AUX CONC\n1\n2 2 2 11 1e6 0\n")
        .package("SFR", "3 1 0 0 1.0 1e-8 0 0\n2 2 3 1 1 10\n2 2 4 1 2 10\n2 2 5 1 3 10\n"
                        "1 0 0\n1 1 -2 -1 0 0 0 0 .03\n0 1 12.5 1\n0 1 12.3 1\n0 0\n")
        .package("LAK", "2 0\n1\n13 1\n12 0\n1 1 0\nINTERNAL 1 (FREE) -1\n7*0\n0 1 3*0 2 0\n7*0\nCONSTANT 0\nCONSTANT 0\n"
                        "CONSTANT 0\n0\n0 0 0 -15\n0 0 0\n0 0 0 0\n0 0\n")
        .package("GAGE", "2\n-1 -31 0\n-2 -32 0\n")
        .entry("DATA 31 first.txt REPLACE")
        .entry("DATA 32 second.txt REPLACE");
    Plume plume(m, {.subgrid = "1 2 1 3 1 7", .particles = "0 8", .concentrations = "CONSTANT 0\nCONSTANT 0",
                    .strong = "CONSTANT 0\nCONSTANT 0", .porosity = "CONSTANT .2\nCONSTANT .2"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const auto first = numbersOf(m.read("first.txt")), second = numbersOf(m.read("second.txt"));
    ASSERT_EQ(first.size(), second.size());
    EXPECT_LT(first.back()[3], 0.2);
    for (std::size_t n = 0; n < first.size(); ++n)
      EXPECT_NEAR(first[n][2] * first[n][3] + second[n][2] * second[n][3], 300, 0.01) << steps << ' ' << n;
  }
}

// A salt lake dries, and its salt stays. When rain comes, it is there again.
TEST(SoluteWaters, DryLakeKeepsItsSalt) {
  Model m = pond("salt-lake", "10 10 1 TR\n5 5 1 TR", "10", "0", "1\n13 1\n|0 .4 0 0\n0 0\n-1 1 0\n.1 0 0 0\n0 0\n");
  Plume plume(m, twoLayers());
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const auto gage = numbersOf(m.read("lake.txt"));
  EXPECT_NEAR(gage.at(7).at(3), 300 / 20., 1e-3);
  EXPECT_EQ(gage.at(10).at(3), 0);
  EXPECT_NEAR(gage.at(15).at(3), 300 / 50., 1e-3);
}

// What seeps out of a lake is what the aquifer gets, and what seeps into it is what the aquifer loses, in many moves and
// while the lake falls or rises.
TEST(SoluteWaters, LakeAndAquiferAgree) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"})
    for (const std::string stage : {"19", "11"}) {
      Model m = pond("lake-and-aquifer", "900 3 1 TR", "15", ".02", "1\n" + stage + " 5\n|0 0 0 0\n0 0\n");
      MainInput input = twoLayers("0 8");
      input.method = method;
      input.reactions = "0 0 0", input.concentrations = "CONSTANT 0\nCONSTANT 2";
      input.dispersivities = "CONSTANT 1\nCONSTANT 1\nCONSTANT 1", input.porosity = "CONSTANT .02\nCONSTANT .02";
      Plume plume(m, input);
      if (method == "MOCIMP") plume.file("BFLX", "0\n");  // the lake's water comes through the top of the cell
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      EXPECT_EQ(plume.listing().find("NOT VALID"), std::string::npos);
      const auto gage = numbersOf(m.read("lake.txt"));
      EXPECT_GT(gage.size(), method == "ELLAM" ? 3u : 5u);  // moves
      const double out = plume.budget("LOSING LAKE CELLS").at(0), in = -plume.budget("GAINING LAKE CELLS").at(0);
      EXPECT_GT(stage == "19" ? out : in, 10);
      EXPECT_NEAR(gage.back()[2] * gage.back()[3] - gage[0][2] * gage[0][3], in - out, 0.1) << method << stage;
    }
}

// A river loses salt water to the ground and gets it back farther down. Once concentrations don't change any more, the
// ground gives as much solute back as it gets.
TEST(SoluteWaters, RiverAndAquiferAgree) {
  Model m("river-and-aquifer");
  std::string reaches;
  for (int n = 1; n <= 11; ++n)
    reaches += "1 2 " + std::to_string(n) + " 1 " + std::to_string(n) + " 10 " + std::to_string(12 - .1 * n) +
               " .01 1 .1\n";
  m.package("DIS", "1 3 11 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n20000 10 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 11\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 5\nCONSTANT 1\n")
      .package("PCG", "200 30 1\n1e-12 1e-12 1. 0 0 1 1.\n")
      .package("SFR", "-11 1 0 0 86400. 1e-9 1 0 1\n" + reaches + "1 0 0\n1 1 0 0 20 0 0 0 .03\n2\n2\n5 0 0\n")
      .package("GAGE", "1\n1 11 31 3\n")
      .entry("DATA 31 end.txt REPLACE");
  Plume plume(m, {.subgrid = "1 1 1 3 1 11", .particles = "0 9", .reports = "-1 0 0 0 0 0 0"});
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  std::vector<double> lost, gained;
  const std::string listing = plume.listing();
  const auto read = [&](const std::string& label, std::vector<double>& all) {
    for (std::size_t at = 0; (at = listing.find(label, at)) != listing.npos; at += label.size())
      all.push_back(std::stod(listing.substr(at + label.size())));
  };
  read("LOSING STREAM REACHES = ", lost);
  read("GAINING STREAM RCHS. = ", gained);
  ASSERT_EQ(lost.size(), 10u);
  const double exchange = lost[9] - lost[8];
  EXPECT_NEAR(exchange / 2000, 2.546 * 5, 0.1);  // the water that the upper half loses, with its concentration
  EXPECT_NEAR((gained[8] - gained[9]) / exchange, 1, 0.02);
  EXPECT_NEAR(numbersOf(m.read("end.txt")).back().at(4), 100, 0.3);  // the load
}

// Two lakes mix while water of both stands above the sill between them. Water that just runs over it takes its own solute
// along: the lake that it comes from stays fresh.
TEST(SoluteWaters, LakesJoin) {
  const struct { std::string first, second, sill, runoff; double one, two; } cases[] = {
      {"13 6", "13 0", "12", "0", 2, 2},
      {"13 6", "13 0", "14", "0", 6, 0},
      {"15 0", "13 6", "15", "10", 0, 6 * 600 / 700.}};
  for (const auto& c : cases) {
    Model m("lakes-and-a-sill");
    m.package("DIS", "2 1 5 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n10 2 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 0\nCONSTANT 1\n-999\nCONSTANT 11\nCONSTANT 11\n")
        .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .1\nCONSTANT 0\nCONSTANT 1\n"
                        "CONSTANT .1\nCONSTANT 0\n")
        .package("PCG", "200 50 1\n1e-10 1e-9 1. 0 0 1 1.\n")
        .package("GHB", "1 0 CBC AUX CONC\n1\n2 1 3 11 1e6 0\n")
        .package("LAK", "2 0\n1\n" + c.first + "\n" + c.second +
                            "\n1 1 0\nINTERNAL 1 (FREE) -1\n0 1 0 2 2\nCONSTANT 0\nCONSTANT 0\nCONSTANT 0\n1\n2 1 2\n" +
                            c.sill + "\n0 0 " + c.runoff + " 0\n0 0\n0 0 0 0\n0 0\n")
        .package("GAGE", "2\n-1 31\n-2 32\n")
        .entry("DATA 31 one.txt REPLACE")
        .entry("DATA 32 two.txt REPLACE");
    Plume plume(m, {.subgrid = "2 2 1 1 1 5", .particles = "0 1", .boundary = "CONSTANT 0"});
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    EXPECT_NEAR(numbersOf(m.read("one.txt")).back().at(3), c.one, 1e-5) << c.sill;
    EXPECT_NEAR(numbersOf(m.read("two.txt")).back().at(3), c.two, 1e-4) << c.sill;
  }
}

// A lake fills with fresh water. Each line of its gage has the stage, the volume and the concentration at the end of a
// move, so that volume times concentration is always the solute that it began with.
TEST(SoluteWaters, GageOfEachMove) {
  Model m = pond("filling-lake", "10 1 1 TR", "10", "0", "1\n12 5\n|0 0 50 0\n0 0\n");
  m.package("WEL", "1 0 CBC AUX CONC\n1\n2 1 1 50 0\n");  // water enough for ten moves
  Plume plume(m, twoLayers());
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  const auto gage = numbersOf(m.read("lake.txt"));
  ASSERT_GT(gage.size(), 3u);
  for (const std::vector<double>& g : gage) {
    EXPECT_NEAR(g[2], 200 + 50 * g[0], 1e-2);
    EXPECT_NEAR(g[1], 12 + .5 * g[0], 1e-4);
    EXPECT_NEAR(g[2] * g[3], 1000, 1e-1);
  }
}

namespace {

// Two layers that no water crosses, each a row of three cells between two canals: at 100 in layer 1, and at 98 in
// layer 2. Only the water of layer 1 has solute.
Model twoAquifers(const std::string& name, const std::string& times) {
  Model m(name);
  m.package("DIS", "2 1 3 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\nCONSTANT -20\n" + times + "\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\nINTERNAL 1 (FREE) -1\n-2 1 -2\n-999\nCONSTANT 100\n"
                       "CONSTANT 98\n")
      .package("LPF", "51 -1e30 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 10\nCONSTANT 1e-20\nCONSTANT 5\nCONSTANT 1e-20\n")
      .package("PCG", "200 30 1\n1e-12 1e-9 1. 0 0 1 1.\n")
      .saveAll();
  return m;
}
MainInput saltAboveFresh(const std::string& method = "MOC") {
  return {.method = method, .subgrid = "1 2 1 1 1 3", .reactions = "0 0 0", .particles = "0 4",
          .reports = "1 0 0 0 0 0 0", .concentrations = "CONSTANT 1\nCONSTANT 0", .zones = "2\n-1 1\n-2 0",
          .strong = "CONSTANT 0\nCONSTANT 0", .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0",
          .porosity = "CONSTANT .25\nCONSTANT .25"};
}

}  // namespace

// While its pump stands still, a well takes salt water down into the fresh aquifer. Nothing is lost on the way.
TEST(SoluteWaters, WellAtRest) {
  const std::string MNW2 = "1 51 1\nW1 2\nTHIEM 0 0 0 0\n.2\n1 1 2\n2 1 2\n1\nW1 0 9\n",
                    MNW1 = "10 0 0\nSKIN\n2\n1 1 2 0 9 .2 0 SITE:W1\n2 1 2 0 9 .2 0 MN\n";
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    std::vector<double> last;
    for (const auto& [type, text] : {std::pair{"MNW2", MNW2}, std::pair{"MNW1", MNW1}}) {
      Model m = twoAquifers("well-at-rest", "200. 2 1. SS");
      m.package(type, text);
      if (type == std::string("MNW2")) m.package("MNWI", "0 0 0\n1\nW1 43 1 1 3\n").entry("DATA 43 w1.txt REPLACE");
      Plume plume(m, saltAboveFresh(method));
      if (type == std::string("MNW2")) plume.file("MNWO", "1\nw1 45 3\n").entry("DATA 45 mnwo.txt REPLACE");
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      const double crossed = 2 * 100 * 54.14209;  // as the water does
      const std::vector<double> C = plume.last();
      if (type == std::string("MNW1")) {
        EXPECT_EQ(C, last);
        continue;
      }
      last = C;
      if (method == "ELLAM") {  // spreads a little from layer to layer; what went into the well comes out all the same
        const std::vector<double> mass = plume.budget("MULTI-NODE WELLS");
        EXPECT_NEAR(mass.at(0), crossed, 0.1 * crossed);
        EXPECT_NEAR(mass.at(0) + mass.at(1), 0, 0.02 * crossed);
        const std::string listing = plume.listing(), external = "out of aquifer by MNWs = ";
        EXPECT_NEAR(std::stod(listing.substr(listing.rfind(external) + external.size())), 0, 1e-6);
        continue;
      }
      EXPECT_NEAR(C.at(1), 1, 1e-9) << method;
      EXPECT_GT(C.at(4), 0.3) << method;
      EXPECT_NEAR(plume.budget("MULTI-NODE WELLS").at(0), crossed, 1);
      EXPECT_NEAR(plume.budget("MULTI-NODE WELLS").at(1), -crossed, 1);
      const std::vector<double> record = numbersOf(m.read("w1.txt")).back();
      const double expected[] = {200, -54.14209, 54.14209, 0, 0, 99.333333, -54.142, 54.142, 0, -54.142,  // water
                                 1, 0, 0, -crossed / 2, -crossed, crossed / 2, crossed, 1, 1};            // and solute
      ASSERT_EQ(record.size(), std::size(expected));
      for (std::size_t n = 0; n < record.size(); ++n) EXPECT_NEAR(record[n], expected[n], 1e-2) << n;
      const std::vector<double> observed = numbersOf(m.read("mnwo.txt")).back();  // the same without flows of nodes
      ASSERT_EQ(observed.size(), 15u);
      for (std::size_t n = 0; n < 15; ++n) EXPECT_NEAR(observed[n], expected[n < 6 ? n : n + 4], 1e-2) << n;
    }
  }
}

// PTOB writes the particles in the cells of a well, and what the well takes of each. Weighted ones lose it before they
// move.
TEST(SoluteWaters, ParticlesAtAWell) {
  for (const std::string method : {"MOC", "MOCWT"}) {
    Model m = twoAquifers("particles-at-a-well", "10. 1 1. SS");
    m.package("MNW2", "1 51 1\nW1 2\nTHIEM 0 0 0 0\n.2\n1 1 2\n2 1 2\n1\nW1 -100 0\n");
    Plume plume(m, saltAboveFresh(method));
    plume.file("PTOB", "0 1\nw1 46\n").entry("DATA 46 particles.txt REPLACE");
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const std::string text = m.read("particles.txt");
    const std::string row = method == "MOC"
        ? "   2   1   1    1.0000000000E+01     NA      1.0000E+00 -1.2081E+02  0.0000E+00     NA         NA      "
          "after_advection\n"
        : "   2   1   1    1.0000000000E+01  6.2500E+03  1.0000E+00  0.0000E+00 -1.2081E+02  3.0202E+02  3.0202E+02 "
          "before_advection\n";
    std::size_t rows = 0;  // a particle in each quarter of the upper cell: the well takes nothing from the other one
    for (std::size_t at = 0; (at = text.find(row, at)) != text.npos; at += row.size()) ++rows;
    EXPECT_EQ(rows, 4u) << text;
    EXPECT_EQ(text.find("_advection", text.rfind(row) + row.size()), text.npos) << text;
  }
}

// Where there is nothing for them to cross, wells are wells; a drain that returns nothing is a drain, and
// evapotranspiration has the same straight line in two packages.
TEST(SoluteWaters, OneThingInSeveralPackages) {
  const auto run = [](const std::string& method, const std::string& type, const std::string& text) {
    Model m("one-thing-as-" + type);
    m.package("DIS", "1 3 9 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n60 3 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 7*1 -1\n-1 7*1 -1\n-1 7*1 -1\n-999\nINTERNAL 1 (FREE) -1\n"
                         "12 7*11 10\n12 7*11 10\n12 7*11 10\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", "200 30 1\n1e-12 1e-12 1. 0 0 1 1.\n")
        .package(type, text);
    if (type != "WEL" && !type.starts_with("MNW")) m.package("WEL", "1 0 CBC AUX CONC\n1\n1 2 3 5 7\n");
    Plume plume(m, {.method = method, .subgrid = "1 1 1 3 1 9", .zones = "1\n-1 1"});
    EXPECT_EQ(plume.run(), 0) << type << m.screen << plume.listing();
    return plume.last();
  };
  const struct { std::string type, text, otherType, otherText; } cases[] = {
      {"DRN", "1 0 CBC\n1\n1 2 6 10 30\n", "DRT", "1 0 0 0 CBC\n1\n1 2 6 10 30\n"},
      {"EVT", "1 0\n1 1 1\nCONSTANT 12\nCONSTANT .01\nCONSTANT 4\n", "ETS",
       "1 0 0 1\n1 1 1 0\nCONSTANT 12\nCONSTANT .01\nCONSTANT 4\n"},
      {"WEL", "2 0 CBC AUX CONC\n2\n1 2 3 5 7\n1 2 6 -9 0\n", "MNW2",
       "2 0 0\nIN 1\nTHIEM 0 0 0 0\n.2\n1 2 3\nOUT 1\nTHIEM 0 0 0 0\n.2\n1 2 6\n2\nIN 5 7\nOUT -9 0\n"},
      {"WEL", "1 0 CBC AUX CONC\n1\n1 2 3 5 7\n", "MNW2", "1 0 0\nIN 1\nTHIEM 0 0 0 0\n.2\n1 2 3\n1\nIN 5 7\n"},
      {"WEL", "2 0 CBC AUX CONC\n2\n1 2 3 5 7\n1 2 6 -9 0\n", "MNW1",
       "9 0 0\nSKIN\n2\n1 2 3 5 7 .2 0\n1 2 6 -9 -1 .2 0\n"}};
  for (const std::string method : {"MOC", "MOCWT"})
    for (const auto& c : cases) {
      // These take their water before weighted particles move.
      if (method == "MOCWT" && c.otherText.find("OUT") != std::string::npos) continue;
      const std::vector<double> one = run(method, c.type, c.text), other = run(method, c.otherType, c.otherText);
      ASSERT_EQ(one.size(), 27u);
      ASSERT_EQ(other.size(), 27u);
      EXPECT_GT(one[14], 1.1) << c.type;
      for (std::size_t n = 0; n < one.size(); ++n) EXPECT_NEAR(one[n], other[n], 1e-12) << method << c.otherType << n;
    }
}

namespace {

// A valley with everything in it: a river that loses and gains water, crosses a lake, and is joined by a brook below it;
// part of it is diverted. A flood and a drought come; a well reaches through both layers.
Model valley(const std::string& name, const std::string& C) {
  const auto solute = [&](int count) {
    std::string record;
    for (int n = 0; n < count; ++n) record += C + " ";
    return record + "\n";
  };
  const auto segments = [&](const std::string& flood) {
    return "4 0 0\n1 1 -1 0 " + flood + " 50 0 .001 .03\n5.\n5.\n" + solute(3) + "2 1 4 -1 0 0 0 .001 .03\n5.\n5.\n" +
           solute(2) + "3 1 4 0 500. 0 0 .001 .03\n5.\n5.\n" + solute(3) + "4 1 0 0 20. 0 0 .001 .03\n5.\n5.\n" +
           solute(3);
  };
  std::string reaches;
  const auto reach = [&](int row, int column, int segment, int number, double top) {
    for (int k : {1, row, column, segment, number}) reaches += std::to_string(k) + " ";
    reaches += "100. " + std::to_string(top) + " .002 1. .1\n";
  };
  for (int n = 1; n <= 3; ++n) reach(2, n, 1, n, 24.2 - .2 * n);
  for (int n = 1; n <= 2; ++n) reach(2, n + 7, 2, n, 18.2 - .2 * n);
  for (int n = 1; n <= 2; ++n) reach(1, n + 7, 3, n, 19.2 - .2 * n);
  reach(2, 10, 4, 1, 17.5);
  const std::string row = "3*1 4*0 3*1\n", lake = "3*0 4*1 3*0\n", ground = "3*10 17 15 15 17.5 3*10\n";
  Model m(name);
  m.package("DIS", "2 2 10 4 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nINTERNAL 1 (FREE) -1\n" + ground +
                       ground + "CONSTANT 0\n20 2 1 SS\n60 4 1 TR\n300 5 1.2 TR\n90 3 1 TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n" + row + row + "CONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 18\n")
      .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 5\nCONSTANT 1\nCONSTANT 1e-5\n"
                      "CONSTANT 5\nCONSTANT 1\nCONSTANT 1e-5\n")
      .package("PCG", "200 50 1\n1e-9 1e-9 1. 0 0 1 1.\n")
      .package("GHB", "2 51 CBC AUX CONC\n2\n2 1 10 17 50 " + C + "\n2 2 1 23 50 " + C + "\n-1\n-1\n-1\n")
      .package("SFR", "-8 4 0 0 86400. 1e-9 51 0 1\n" + reaches + segments("30000.") + segments("90000.") +
                          segments("0.") + "-1 0 0\n")
      .package("LAK", "1 51\n.7 0 0\n18.2 15 30 " + C + "\n1 1 0\nINTERNAL 1 (FREE) -1\n" + lake + lake +
                          "CONSTANT 0\nCONSTANT .01\nCONSTANT .01\n0\n.003 0 -.1 0\n" + C + " " + C +
                          "\n-1 1 0\n.01 0 50 0\n" + C + " " + C + "\n-1 1 0\n0 0 0 300\n" + C + " " + C +
                          "\n-1 1 0\n.001 0 0 -20\n" + C + " " + C + " " + C + "\n")
      .package("MNW2", "1 51 0\nW1 2\nTHIEM 0 0 0 0\n.2\n1 2 2\n2 2 2\n1\nW1 -50 0\n1\nW1 0 0\n1\nW1 40 " + C +
                           "\n1\nW1 -100 0\n")
      .package("GAGE", "3\n-1 -31 3\n2 2 32 4\n4 1 33 0\n")
      .entry("DATA 31 lake.txt REPLACE")
      .entry("DATA 32 outlet.txt REPLACE")
      .entry("DATA 33 end.txt REPLACE")
      .saveAll();
  return m;
}

}  // namespace

// Where all water has the same concentration, it stays so, whatever the water does.
TEST(SoluteWaters, UniformWaterStaysUniform) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI"})
    for (const std::string columns : {"1 10", "2 9"}) {
      Model m = valley("uniform-valley", "7");
      const std::string two = "CONSTANT 0\nCONSTANT 0";
      Plume plume(m, {.method = method, .subgrid = "1 2 1 2 " + columns, .reactions = "0 0 0", .particles = "0 8",
                      .reports = "1 0 0 0 0 0 0",
                      .inactive = "7", .concentrations = "CONSTANT 7\nCONSTANT 7",
                      .boundary = columns == "1 10" ? "" : "CONSTANT 7",
                      .strong = two, .dispersivities = "CONSTANT 1\nCONSTANT 1\nCONSTANT 1",
                      .retardation = "CONSTANT 1", .porosity = "CONSTANT .25\nCONSTANT .25"});
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      for (const Concentrations& c : plume.records())
        for (double C : c.values) EXPECT_NEAR(C, 7, 1e-10) << method << c.moveTime;
      std::size_t moves = 0;
      std::istringstream lake(m.read("lake.txt"));
      for (std::string line; std::getline(lake, line); ++moves)
        if (line.find('"') == line.npos) {
          EXPECT_NEAR(std::stod(line.substr(42, 12)), 7, 1e-10) << line;
        }
      for (const char* stream : {"outlet.txt", "end.txt"}) {
        const auto gage = numbersOf(m.read(stream));
        EXPECT_EQ(gage.size() + 3, moves);  // the lake has two headings and the time 0
        for (const std::vector<double>& r : gage) {
          EXPECT_NEAR(r.at(gage[0].size() == 11 ? 9 : 3), 7, 1e-10);
          if (r.size() == 11) {
            EXPECT_NEAR(r[10] / (7 * r[2]), 1, 1e-3);  // the load
          }
        }
      }
    }
}

// What can't be carried ends the run with a word on why.
TEST(SoluteWaters, Refused) {
  const auto told = [](const std::string& type, const std::string& text, const std::string& subgrid,
                       const std::string& MNWO = "") {
    Model m = twoAquifers("refused-" + type, "10 1 1 SS");
    m.package(type, text);
    MainInput input = saltAboveFresh();
    if (!subgrid.empty()) {
      input.subgrid = subgrid, input.concentrations = "CONSTANT 0", input.boundary = "CONSTANT 0";
      input.strong = "CONSTANT 0", input.porosity = "CONSTANT .25";
    }
    Plume plume(m, input);
    if (!MNWO.empty()) plume.file("MNWO", MNWO);
    EXPECT_EQ(plume.run(), 1) << type << subgrid;
    return plume.listing() + m.screen;
  };
  const std::string reach = "1 1 2 1 1 10 101 .001 1 1", soil = " .3 .1 3.5 1\n",
                    well = "1 0 0\nW1 2\nTHIEM 0 0 0 0\n.2\n1 1 2\n2 1 2\n1\nW1 0 0\n";
  const struct { std::string type, text, subgrid, MNWO, told; } cases[] = {
      {"SFR", "-1 1 0 0 1 1e-4 0 0 3 10 1 20\n" + reach + soil, "", "",
       "QSL AND UNSATURATED FLOW IN SFR2 ARE NOT COMPATIBLE."},
      {"SFR", "-1 1 0 0 1 1e-4 0 0 1\n" + reach + "\n1 0 0\n1 1 0 -1 1 0 0 0 .03\n5\n5\n0 0\n", "", "",
       "LAKE DIVERSION FOR STREAM SEGMENT   1 BUT LAKE PACKAGE INACTIVE"},
      {"SFR", "-2 2 0 0 1 1e-4 0 0 1\n" + reach + "\n1 1 2 2 1 10 100 .001 1 1\n2 0 0\n1 1 0 2 0 1 0 0 0 .03\n5\n5\n0 0\n"
              "2 1 0 0 1 0 0 0 .03\n5\n5\n0 0 0\n", "", "", "OUT OF ORDER; PROCESSING STOPPED"},
      {"MNW2", well, "1 1 1 1 1 3", "", "Multi-node well has nodes inside and outside the QSL transport subgrid"},
      {"MNW2", well, "", "0\n", "MNWOBS MUST BE > 0"},
      {"MNW2", well, "", "1\nW2 44 0\n", "DESIGNATED FOR OBSERVATION NOT FOUND"},
      {"MNW1", "9 0 0\nSKIN\n1\n1 1 2 5 -1 .2 0\n", "", "", "MNW concentration < 0 at col,row,lay="},
      {"MNW1", "9 0 0\nSKIN\n1\n1 1 2 -5 -1 .2 0\n", "", "1\nW1 44 0\n", "ONLY BE USED IF MNW2 PACKAGE IS ACTIVE"}};
  for (const auto& c : cases) {
    const std::string text = told(c.type, c.text, c.subgrid, c.MNWO);
    EXPECT_NE(text.find(c.told), text.npos) << c.told << "\n" << text;
  }
}

// Two layers of three cells. Drains in the lower one empty the upper one in the last of these periods.
static Model drained(const std::string& name, const std::vector<std::string>& periods, const std::string& head, const std::string& SS) {
  const std::string sand = "CONSTANT 100\nCONSTANT 100\nCONSTANT " + SS + "\nCONSTANT .2\n";
  std::string times, drains;
  for (const std::string& period : periods) times += period + "\n";
  for (std::size_t i = 1; i < periods.size(); ++i) drains += "0\n";
  Model m(name);
  m.package("DIS", "2 1 3 " + std::to_string(periods.size()) + " 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" + times)
      .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT " + head + "\nCONSTANT " + head + "\n")
      .package("LPF", "0 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + sand + sand)
      .package("DRN", "3 0 CBC\n" + drains + "3\n2 1 1 5 .02\n2 1 2 5 .02\n2 1 3 5 .02\n")
      .package("PCG", "200 50 1\n1E-9 1E-9 1 2 1 1 1\n");
  return m;
}

// The upper cells have a concentration of 5, and fall dry in the first of two time steps. Their 2 · 0.2 · 100 = 40 each go down to the lower
// ones, which are clean, and some leave with the drains. Nothing of 600 stays behind or gets lost.
TEST(SoluteWaters, CellsThatFallDryGiveTheirSoluteToThoseBelow) {
  for (const std::string method : {"MOC", "MOCIMP", "MOCWT", "MOCWTI", "ELLAM"}) {
    Model m = drained("drained-" + method, {"2000 2 1 TR"}, "12", "0");
    Plume plume(m, {.method = method, .subgrid = "1 2 1 1 1 3", .reactions = "0 0 0", .reports = method == "ELLAM" ? "-1 0 0 0 0 0" : "-1 0 0 0 0 0 0",
                    .concentrations = "CONSTANT 5\nCONSTANT 0", .strong = "CONSTANT 0\nCONSTANT 0",
                    .dispersivities = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0", .porosity = "CONSTANT .2\nCONSTANT .2"});
    ASSERT_EQ(plume.run(), 0) << method << m.screen;
    const std::vector<double> fallen = plume.budget("CELLS THAT FELL DRY"), drained = plume.budget("DRAINS"), C = plume.last();
    ASSERT_EQ(fallen.size(), 2u) << method;
    EXPECT_NEAR(fallen[0], 600, .1) << method;
    EXPECT_NEAR(fallen[1], -600, .1) << method;
    if (method == "MOC" || method == "MOCIMP") continue;  // in a single move drains find less than they take
    double left = 0;
    for (std::size_t n = 3; n < 6; ++n) left += C.at(n) * 20 * 6.75;  // the second step ends with a head of 6.75
    EXPECT_NEAR(left - drained.at(1), 600, .1) << method;
  }
}

// All water is the same, and more falls than the pores of the upper cells hold: they give back what had been compressed.
TEST(SoluteWaters, WhatFallsIsAsItWas) {
  for (const std::string method : {"MOC", "MOCWT", "ELLAM"}) {
    Model m = drained("falls-" + method, {"1 1 1 TR", "2000 2 1 TR"}, "25", ".001");
    Plume plume(m, {.method = method, .subgrid = "1 2 1 1 1 3", .concentrations = "CONSTANT 7\nCONSTANT 7",
                    .strong = "CONSTANT 0\nCONSTANT 0", .porosity = "CONSTANT .2\nCONSTANT .2"});
    ASSERT_EQ(plume.run(), 0) << method << m.screen;
    const std::vector<double> C = plume.last();
    for (std::size_t n = 3; n < 6; ++n) EXPECT_NEAR(C.at(n), 7, 1e-8) << method;
  }
}

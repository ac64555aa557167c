#include <gtest/gtest.h>

#include <cmath>

#include "models/plume.h"

// Solute in streams, lakes and wells through several layers, in whole models.

namespace {

// A lake of one cell, with its bed at 10, above an aquifer of nine cells.
Model pond(const std::string& name, const std::string& times, const std::string& head, const std::string& leakance,
           const std::string& lak) {
  const std::string storage = times.find("TR") != std::string::npos ? "CONSTANT 0\n" : "";
  Model m(name);
  m.package("DIS", "2 3 3 1 0 0\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n" + times + "\n")
      .package("BAS6", "FREE\nCONSTANT 0\nCONSTANT 1\n-999\nCONSTANT " + head + "\nCONSTANT " + head + "\n")
      .package("LPF", "51 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .1\n" + storage +
                          "CONSTANT 1\nCONSTANT .1\n" + storage)
      .package("PCG", "200 50 1\n1e-10 1e-9 1. 0 0 1 1.\n")
      .package("GHB", "1 51 CBC AUX CONC\n1\n2 2 2 " + head + " 1e6 0\n")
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
          .retardation = "CONSTANT 1\nCONSTANT 1", .porosity = "CONSTANT .25\nCONSTANT .25"};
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

// A lake of 1000 that stands as high as the water in the ground gets 10 in each move, and as much is withdrawn.
TEST(SoluteWaters, LakeIsDiluted) {
  for (const std::string rates : {".1 0 0 10\n1 0", ".05 0 5 10\n1 1", ".05 0 -1 10\n1 1"}) {
    Model m = pond("solute-in-a-lake", "10 10 1 TR", "20", ".02", "1\n20 0\n|" + rates + "\n");
    Plume plume(m, twoLayers());
    ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
    const auto gage = numbersOf(m.read("lake.txt"));
    ASSERT_EQ(gage.size(), 11u);
    for (std::size_t n = 0; n <= 10; ++n) EXPECT_NEAR(gage[n][3], 1 - std::pow(.99, n), 1e-6) << rates;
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
          .retardation = "CONSTANT 1\nCONSTANT 1", .porosity = "CONSTANT .25\nCONSTANT .25"};
}

}  // namespace

// While its pump stands still, a well takes salt water down into the fresh aquifer. Nothing is lost on the way.
TEST(SoluteWaters, WellAtRest) {
  const std::string MNW2 = "1 51 1\nW1 2\nTHIEM 0 0 0 0\n.2\n1 1 2\n2 1 2\n1\nW1 0 9\n",
                    MNW1 = "10 0 0\nSKIN\n2\n1 1 2 0 9 .2 0 SITE:W1\n2 1 2 0 9 .2 0 MN\n";
  for (const std::string method : {"MOC", "MOCIMP"}) {
    std::vector<double> last;
    for (const auto& [type, text] : {std::pair{"MNW2", MNW2}, std::pair{"MNW1", MNW1}}) {
      Model m = twoAquifers("well-at-rest", "200. 2 1. SS");
      m.package(type, text);
      if (type == std::string("MNW2")) m.package("MNWI", "0 0 0\n1\nW1 43 1 1 3\n").entry("DATA 43 w1.txt REPLACE");
      Plume plume(m, saltAboveFresh(method));
      ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
      const double crossed = 2 * 100 * 54.14209;  // as the water does
      const std::vector<double> C = plume.last();
      if (type == std::string("MNW1")) {
        EXPECT_EQ(C, last);
        continue;
      }
      last = C;
      EXPECT_EQ(C.at(1), 1) << method;
      EXPECT_GT(C.at(4), 0.3) << method;
      EXPECT_NEAR(plume.budget("MULTI-NODE WELLS").at(0), crossed, 1);
      EXPECT_NEAR(plume.budget("MULTI-NODE WELLS").at(1), -crossed, 1);
      const std::vector<double> record = numbersOf(m.read("w1.txt")).back();
      const double expected[] = {200, -54.14209, 54.14209, 0, 0, 99.333333, -54.142, 54.142, 0, -54.142,  // water
                                 1, 0, 0, -crossed / 2, -crossed, crossed / 2, crossed, 1, 1};            // and solute
      ASSERT_EQ(record.size(), std::size(expected));
      for (std::size_t n = 0; n < record.size(); ++n) EXPECT_NEAR(record[n], expected[n], 1e-2) << n;
    }
  }
}

// Where there is nothing for them to cross, wells are wells; a drain that returns nothing is a drain, and
// evapotranspiration has the same straight line in two packages.
TEST(SoluteWaters, OneThingInSeveralPackages) {
  const auto run = [](const std::string& type, const std::string& text) {
    Model m("one-thing-as-" + type);
    m.package("DIS", "1 3 9 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n60 3 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 7*1 -1\n-1 7*1 -1\n-1 7*1 -1\n-999\nINTERNAL 1 (FREE) -1\n"
                         "12 7*11 10\n12 7*11 10\n12 7*11 10\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
        .package("PCG", "200 30 1\n1e-12 1e-12 1. 0 0 1 1.\n")
        .package(type, text);
    if (type != "WEL" && !type.starts_with("MNW")) m.package("WEL", "1 0 CBC AUX CONC\n1\n1 2 3 5 7\n");
    Plume plume(m, {.subgrid = "1 1 1 3 1 9", .zones = "1\n-1 1"});
    EXPECT_EQ(plume.run(), 0) << type << m.screen << plume.listing();
    return plume.last();
  };
  const struct { std::string type, text, otherType, otherText; } cases[] = {
      {"DRN", "1 0 CBC\n1\n1 2 6 10 30\n", "DRT", "1 0 0 0 CBC\n1\n1 2 6 10 30\n"},
      {"EVT", "1 0\n1 1 1\nCONSTANT 12\nCONSTANT .01\nCONSTANT 4\n", "ETS",
       "1 0 0 1\n1 1 1 0\nCONSTANT 12\nCONSTANT .01\nCONSTANT 4\n"},
      {"WEL", "2 0 CBC AUX CONC\n2\n1 2 3 5 7\n1 2 6 -9 0\n", "MNW2",
       "2 0 0\nIN 1\nTHIEM 0 0 0 0\n.2\n1 2 3\nOUT 1\nTHIEM 0 0 0 0\n.2\n1 2 6\n2\nIN 5 7\nOUT -9 0\n"},
      {"WEL", "2 0 CBC AUX CONC\n2\n1 2 3 5 7\n1 2 6 -9 0\n", "MNW1", "9 0 0\nSKIN\n2\n1 2 3 5 7 .2 0\n1 2 6 -9 -1 .2 0\n"}};
  for (const auto& c : cases) {
    const std::vector<double> one = run(c.type, c.text), other = run(c.otherType, c.otherText);
    ASSERT_EQ(one.size(), 27u);
    ASSERT_EQ(other.size(), 27u);
    EXPECT_GT(one[14], 1.1) << c.type;
    for (std::size_t n = 0; n < one.size(); ++n) EXPECT_NEAR(one[n], other[n], 1e-12) << c.otherType << n;
  }
}

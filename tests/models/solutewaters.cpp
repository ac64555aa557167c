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

}  // namespace

// Each reach gets the same runoff, which has no solute. What is left at the end of the stream comes into the lake.
TEST(SoluteWaters, StreamIntoALake) {
  Model m = pond("solute-in-a-stream", "10 1 1 TR", "11", "0", "1\n13 0\n|0 0 0 0\n0 0\n");
  m.package("SFR", "2 1 0 0 1.0 1e-8 51 0\n2 1 1 1 1 10\n2 1 2 1 2 10\n1 0 0\n1 0 -1 0 10 5 0 0\n0 1 14 1 1\n"
                   "0 1 13 1 1\n2 0 0\n");
  Plume plume(m, twoLayers());
  ASSERT_EQ(plume.run(), 0) << m.screen << plume.listing();
  std::cout << plume.listing() << m.read("lake.txt");
}

#include "wells/mnwi.h"

#include "files.h"

// Solute that has hardly come: an exponent of three digits takes the place of its letter, and others can't read the number.
TEST(Mnwi, WritesNoNumbersThatOthersCannotRead) {
  Files files;
  Mnw2 mnw2;
  Mnw2::Well& w = mnw2.wells.emplace_back();
  w.active = true;
  w.NNODES = 2;
  mnw2.nodes.resize(2);
  w.concentration = mnw2.nodes[0].concentration = w.net.total = -1.073745e-130;
  mnw2.nodes[1].concentration = 1e-9;
  std::vector<Mnwi::Observed> observed{{.well = 0, .unit = 10, .solute = 3}};
  writeObserved(observed, mnw2, true, 1, 1, files.units);
  EXPECT_FALSE(files.lists("-130")) << files.listing();
  EXPECT_TRUE(files.lists("1.0000E-09") || files.lists("1.000000E-09")) << files.listing();
}

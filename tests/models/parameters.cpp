#include <gtest/gtest.h>

#include "models/model.h"

// The gravel channel of the guide. Conductivities don't change along the rows, so heads fall evenly and no water crosses
// from row to row: flow through a face = conductivity · 10 · 100 · 2/600.
TEST(Parameters, GravelOfTheGuide) {
  Model arrays = Model::example("gravel"), parameters = Model::example("gravel-parameters");
  for (Model* m : {&arrays, &parameters}) {
    ASSERT_EQ(m->command("gravel.nam"), 0) << m->screen << m->read("gravel.lst");
    const std::vector<double> h = m->headRecords("gravel.hds").back().values;
    for (int n = 0; n < 35; ++n) EXPECT_NEAR(h.at(n), 12 - (n % 7) / 3., 1e-7);
    const double conductivity[] = {5, 50, 100, 50, 5};
    for (const Saved& s : m->flowRecords("gravel.flows"))
      if (s.text == "FLOW RIGHT FACE") {
        for (int i = 0; i < 5; ++i) EXPECT_NEAR(s.values.at(i * 7), conductivity[i] * 10 / 3, 1e-4);
      }
    EXPECT_LT(m->worstBalance("gravel.flows"), 1e-8);
  }
  EXPECT_EQ(parameters.read("gravel.hds"), arrays.read("gravel.hds"));
  EXPECT_EQ(parameters.read("gravel.flows"), arrays.read("gravel.flows"));
}

// A gap in the thickness by which the conductivity is divided. No line of a file is at fault by itself.
TEST(Parameters, NoFileIsBlamedForWhatTheyMakeTogether) {
  Model m = Model::example("gravel-parameters");
  m.file("gravel.mult", "3\nKD\nCONSTANT 5.\nTHICK\nINTERNAL 1. (FREE) -1\n7*10.\n7*10.\n3*10. 0. 3*10.\n7*10.\n7*10.\n"
                        "COARSE FUNCTION\nKD / THICK -1\n");
  EXPECT_EQ(m.command("gravel.nam"), 1);
  EXPECT_NE(m.screen.find("WHERE PARAMETER GRAVEL NEEDS IT"), std::string::npos) << m.screen;
  EXPECT_EQ(m.screen.find("Stopped while reading"), std::string::npos) << m.screen;
}

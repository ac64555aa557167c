#include <gtest/gtest.h>

#include "models/programs.h"

// Water tables that have no state to rest in by the plain rules, or find it only by swinging.

namespace {

// Rain of 10 a day falls on each of two cells. 10 a day is what the cell below passes on to a lake of 8 when it is just
// full, with a head of 10. Below that it would get 20 from above, and more than 10 would not come in against all of its
// upper half. So the head stays at the top, 10 go in, and the lake at 16 keeps the upper cell at 16.
TEST(WaterTables, ACellThatBelongsAtItsTop) {
  const char* const properties[][2] = {
      {"LPF", "51 -888 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT .001\nCONSTANT 1\nCONSTANT .001\n"},
      {"HUF2", "51 -888 1 2 0 0\n1 1\n0 0\nLOAM\nCONSTANT 20\nCONSTANT 20\nLOAM 1 0\nH HK 1 1\nLOAM NONE ALL\n"
               "V VK .001 1\nLOAM NONE ALL\n"}};
  const char* const solvers[][2] = {{"PCG", "100 30 1\n1e-5 1e-3 1 0 0 1 1\n"}, {"SIP", "100 5\n1 1e-5 1 0 0\n"},
                                    {"SOR", "100\n1 1e-5 0\n"}, {"DE4", "50 0 0 0\n3 0 1 1e-5 0\n"}};
  for (const auto& [type, layers] : properties)
    for (const auto& [solver, settings] : solvers)
      for (const Program& program : programs) {
        Model m("loam-on-loam");
        m.package("DIS", "2 1 2 1 0 0\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
            .package("BAS6", "FREE\nCONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 18\nCONSTANT 18\n")
            .package(type, layers)
            .package(solver, settings)
            .package("GHB", "4 51\n4\n1 1 1 16 5\n1 1 2 16 5\n2 1 1 8 5\n2 1 2 8 5\n")
            .package("RCH", "1 51\n0\nCONSTANT 1e-3\n")
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << type << solver << m.screen;
        const std::vector<double> heads = m.heads();
        for (int n = 0; n < 4; ++n) EXPECT_NEAR(heads[n], n < 2 ? 16 : 10, 1e-3) << type << solver << program.name;
        EXPECT_LT(m.worstBalance(), 1e-4) << type << solver << program.name;
      }
}

}  // namespace

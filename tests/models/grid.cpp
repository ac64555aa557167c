#include <gtest/gtest.h>

#include "models/model.h"

// Two sands with a clay bed between them, without any boundary. All columns of the grid do the same, whatever their
// widths: the difference of the two heads shrinks by 1 + DELT / 2015 · (1/0.2 + 1/0.1) in every step. 2015 days is the
// resistance between the two (5/1 in the upper sand, 2/0.001 in the clay, 10/1 in the lower sand), 0.2 and 0.1 are the
// storage coefficients, and the water that one sand loses is the water that the other gains.
TEST(Grid, ClayOfTheGuide) {
  Model m = Model::example("clay");
  ASSERT_EQ(m.command("clay"), 0) << m.screen << m.read("clay.lst");
  const std::vector<Saved> saved = m.headRecords("clay.hds");
  ASSERT_EQ(saved.size(), 2u);
  double difference = 3, DELT = 30 * 0.5 / (std::pow(1.5, 5) - 1);
  const auto advance = [&](int steps, double TSMULT) {
    for (int n = 0; n < steps; ++n, DELT *= TSMULT) difference /= 1 + DELT / 2015 * (1 / 0.2 + 1 / 0.1);
  };
  const auto expectHeads = [&](const Saved& s) {
    for (std::size_t n = 0; n < 24; ++n)
      EXPECT_NEAR(s.values.at(n), n < 12 ? 28 - (3 - difference) / 3 : 25 + (3 - difference) * 2 / 3, 1e-6) << n;
  };
  advance(5, 1.5);
  expectHeads(saved[0]);
  DELT = 30;
  advance(10, 1);
  expectHeads(saved[1]);
  EXPECT_DOUBLE_EQ(saved[1].totalTime, 330);
  EXPECT_LT(m.worstBalance("clay.flows"), 1e-6);
}

#include "driver/fixedpoint.h"

#include <gtest/gtest.h>

namespace {

// A linear problem in which each plain step would leave up to 99.9 % of the way.
TEST(FixedPoint, GoesTheWholeWay) {
  const std::vector<double> left = {0, 0.5, 0.9, 0.999}, solution = {4, -7, 0.5, 100};
  std::vector<double> x(4, 0.);
  FixedPoint levels;
  for (int step = 0; step < 15; ++step) {
    std::vector<double> found(4);
    for (std::size_t i = 0; i < 4; ++i) found[i] = solution[i] + left[i] * (x[i] - solution[i]);
    x = levels.next(x, found);
  }
  for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(x[i], solution[i], 1e-6) << i;
}

}  // namespace

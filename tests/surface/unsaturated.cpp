#include "surface/unsaturated.h"

#include <gtest/gtest.h>

#include <cmath>

// Ground of 5 above the water table, with KS 1.
namespace {

const Soil sand{.THSAT = 0.3, .THRES = 0.05, .BCEPS = 3.5, .KS = 1};
constexpr double thickness = 5;

struct Ground {
  Waves waves = evenGround(thickness, sand.THRES, sand);
  double infiltrated = 0, drained = 0;
  double run(double infiltration, double DELT, double depth = thickness, int NTRAILWAVES = 10) {
    const double q = UZFLOW(waves, sand, infiltration, depth, DELT, NTRAILWAVES) / DELT;
    infiltrated += infiltration * DELT;
    drained += q * DELT;
    return q;
  }
  // Nothing gets lost between the bed and the water table.
  void expectBalance(double swept = 0) const {
    EXPECT_NEAR(infiltrated - drained + swept, storedWater(waves, sand), 1e-12);
  }
};

}  // namespace

// Water content and time of arrival of a front in dry ground, from the formulas above.
TEST(UnsaturatedFlow, FrontArrives) {
  for (const double q : {0.1, 0.5, 1.}) {
    const double theta = 0.25 * std::pow(q, 1 / 3.5), arrival = thickness * theta / q;
    Ground ground;
    EXPECT_EQ(ground.run(q, 0.9 * arrival), 0);
    ground.expectBalance();
    EXPECT_NEAR(ground.run(q, 0.2 * arrival), q / 2, 1e-12);
    EXPECT_NEAR(ground.run(q, 1), q, 1e-12);
    ground.expectBalance();
  }
}

// A second front is faster than the first and overtakes it: both arrive when one with all their water would.
TEST(UnsaturatedFlow, FrontsMerge) {
  Ground ground;
  ground.run(0.1, 4);
  ground.run(0.5, 1);
  ground.run(0.5, 1.9);
  const double theta = 0.25 * std::pow(0.5, 1 / 3.5);  // 0.4 + 0.5 t = 5 theta
  const double arrival = (thickness * theta - 0.4) / 0.5;
  ASSERT_GT(arrival, 1);
  EXPECT_NEAR(ground.drained, 0.5 * std::max(2.9 - arrival, 0.), 1e-12);
  ground.expectBalance();
}

// The water that is left a long time after the infiltration has stopped.
TEST(UnsaturatedFlow, DrainsLongAfterwards) {
  for (const int NTRAILWAVES : {10, 40}) {
    Ground ground;
    ground.run(0.1, 20, thickness, NTRAILWAVES);
    for (int n = 0; n < 95; ++n) ground.run(0, 1, thickness, NTRAILWAVES);
    const double left = 0.25 * std::pow(0.25 / (3.5 * 95), 1 / 2.5) * std::pow(thickness, 1.4) * 2.5 / 3.5;
    EXPECT_NEAR(storedWater(ground.waves, sand), left, 0.02 * left) << NTRAILWAVES;
    ground.expectBalance();
  }
}

// The water table takes the water that it meets when it rises, and leaves drained ground when it falls.
TEST(UnsaturatedFlow, WaterTableMoves) {
  Ground ground;
  for (const double depth : {5., 4., 4.5, 3., 3.0001, 5., 1., 0.5, 2., 6., 0.}) {
    for (const double q : {0.2, 0.2, 0.05, 0.6, 0.}) {
      ground.run(q, 0.7, depth);
      EXPECT_EQ(ground.waves.front().depth, depth);
      ground.expectBalance();
    }
  }
  EXPECT_EQ(storedWater(ground.waves, sand), 0);
  EXPECT_EQ(ground.waves.size(), 1u);
}

// A change that is none makes no wave.
TEST(UnsaturatedFlow, SteadyRateMakesNoWaves) {
  Ground ground;
  ground.run(0.1, 100);
  for (int n = 0; n < 5; ++n) ground.run(0.1 + 1e-12 * n, 1);
  EXPECT_EQ(ground.waves.size(), 1u);
  EXPECT_NEAR(meanTheta(ground.waves, 1, 2), sand.theta(0.1), 1e-12);
}

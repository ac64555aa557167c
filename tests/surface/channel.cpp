#include "surface/channel.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

Channel section(std::array<Real, 8> X, std::array<Real, 8> Z) {
  return {.ICALC = 2, .ROUGHCHAN = 0.03, .ROUGHBANK = 0.06, .X = X, .Z = Z};
}
const Channel flume = section({0, 0, 0, 0, 10, 10, 10, 10}, {5, 4, 3, 0, 0, 3, 4, 5});

}  // namespace

TEST(Channel, WaterOfEachKind) {
  const double K = 0.01;  // MANNCONST 1, slope 1e-4
  const Channel wide{.ICALC = 1, .ROUGHCHAN = 0.1},
      powers{.ICALC = 3, .CDPTH = 1, .FDPTH = 0.6, .AWDTH = 10, .BWDTH = 0.5};
  Channel table{.ICALC = 4};
  table.table = {{1, 0.5, 4}, {10, 1, 8}, {80, 2, 8}};
  const struct { const Channel& channel; double depth, flow, width, perimeter; } cases[] = {
      {wide, 1, 1, 10, 10},
      {wide, 8, 32, 10, 10},
      {flume, 1, 2.951829, 10, 12},  // 10 · 0.01 / 0.03 · (10 / 12)^(2/3)
      {flume, 0, 0, 0, 0},
      {powers, 1, 1, 10, 10},
      {powers, std::pow(4, 0.6), 4, 20, 20},
      {table, 0.25, 0.5, 4, 4},  // a straight line up to the first point, over a bed as wide as there; logarithmic ones beyond
      {table, std::sqrt(0.5), std::sqrt(10.), std::sqrt(32.), std::sqrt(32.)},
      {table, 1, 10, 8, 8},
      {table, 4, 80 * std::sqrt(80.), 8 * std::sqrt(2.), 8 * std::sqrt(2.)},  // on through the first and the last point
  };
  for (const auto& c : cases) {
    const Channel::Water water = waterAt(c.depth, c.channel, K, 10);
    EXPECT_NEAR(water.flow, c.flow, 1e-6 * (1 + c.flow)) << c.channel.ICALC << " " << c.depth;
    EXPECT_NEAR(water.width, c.width, 1e-6);
    EXPECT_NEAR(water.perimeter, c.perimeter, 1e-6);
  }
}

// Banks of 4 on either side of a channel, 1 higher than its bed. They have a roughness of their own.
TEST(Channel, BanksCarryWaterByThemselves) {
  const Channel banks = section({0, 0, 4, 4, 6, 6, 10, 10}, {3, 1, 1, 0, 0, 1, 1, 3});
  EXPECT_NEAR(waterAt(0.9, banks, 1, 0).flow, 1.8 / 0.03 * std::pow(1.8 / 3.8, 2. / 3), 1e-5);
  const Channel::Water flood = waterAt(2, banks, 1, 0);
  EXPECT_NEAR(flood.flow, 4 / 0.03 * std::pow(4 / 4., 2. / 3) + 2 * 4 / 0.06 * std::pow(4 / 5., 2. / 3), 1e-4);
  EXPECT_NEAR(flood.width, 10, 1e-6);
  EXPECT_NEAR(flood.perimeter, 14, 1e-6);
}

// A level bed belongs to every step that lies above it.
TEST(Channel, StepsOfTheBed) {
  EXPECT_EQ(SGWF1SFR2XSCELLS(flume, 5), (std::vector<double>{12, 2, 2, 2, 2}));
  const std::vector<double> valley = SGWF1SFR2XSCELLS(section({0, 1, 2, 3, 3, 4, 5, 6}, {3, 2, 1, 0, 0, 1, 2, 3}), 3);
  for (const double width : valley) EXPECT_NEAR(width, 2 * std::sqrt(2.), 1e-6);
}

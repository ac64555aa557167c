#include "links/brqrouting.h"

#include "files.h"

// A channel of two subreaches of 5.4 km in which water runs 1 m a second, whatever its discharge.

namespace {

struct TwoReaches : Files {
  std::vector<ChannelNode> nodes{{0, 0, 1, 1, 10, 0, 1e4}, {5400, 0, 1, 1, 10, 0, 1e4}, {10800}};
  std::vector<Parcel> parcels{{10, 0}, {10, 5400}};
  std::vector<double> QLATPREV{0, 0, 0}, VSUB{54000, 54000};

  // Discharges of nodes 2 and 3 after an hour with this inflow, and with this much taken at node 2.
  std::vector<double> hour(double inflow, double taken, double* reallyTaken = nullptr) {
    const BranchStep step{3600, 1e-5, units};
    std::vector<double> QLATK{inflow, -taken, 0};
    EXPECT_EQ(SGWF1BRQ1WAVE(nodes, step, parcels, QLATK, QLATPREV), Routed::Smooth);
    if (reallyTaken) *reallyTaken = -QLATK[1];
    const double Q2 = SGWF1BRQ1CHK(nodes, step, 0, parcels, QLATK, QLATPREV, QLATK[0], VSUB[0]);
    return {Q2, SGWF1BRQ1CHK(nodes, step, 1, parcels, QLATK, QLATPREV, Q2, VSUB[1])};
  }
};

}  // namespace

// A front that arrives in the middle of an hour counts for the rest of it.
TEST(BranchRouting, FrontsTravel) {
  TwoReaches c;
  const double expected[][2] = {{10, 10}, {15, 10}, {20, 10}, {20, 20}};
  for (const auto& e : expected) {
    const std::vector<double> Q = c.hour(20, 0);
    EXPECT_NEAR(Q[0], e[0], 1e-9);
    EXPECT_NEAR(Q[1], e[1], 1e-9);
  }
}

// A pump that wants 15 finds 10, and later 20, which come in the middle of an hour.
TEST(BranchRouting, NobodyTakesMoreThanThereIs) {
  TwoReaches c;
  const struct { double inflow, taken, Q2, Q3; } hours[] = {
      {10, 10, 0, 10}, {10, 10, 0, 5}, {10, 10, 0, 0}, {20, 10, 0, 0}, {20, 12.5, 2.5, 0}, {20, 15, 5, 0}, {20, 15, 5, 5}};
  for (const auto& h : hours) {
    double taken;
    const std::vector<double> Q = c.hour(h.inflow, 15, &taken);
    EXPECT_NEAR(taken, h.taken, 1e-9);
    EXPECT_NEAR(Q[0], h.Q2, 1e-9);
    EXPECT_NEAR(Q[1], h.Q3, 1e-9);
  }
  EXPECT_FALSE(c.lists("negative"));
}

// A brook with floods and springs, and then with pumps that run it dry: its water spreads, and stays whole. Where pumps end a
// flow, mixing can bring water up past a node that has none to give: that little may be made up.
TEST(BranchRouting, KeepsAllWater) {
  for (const double pumps : {0.0, 1.5}) {
    Files files;
    std::vector<ChannelNode> nodes;
    for (int j = 0; j < 12; ++j) nodes.push_back({1000. * j + 37 * (j % 3), 0.5 * (j % 2), 2, 0.66, 8, 0.26, 0.002});
    const int last = 11;
    std::vector<Parcel> parcels;
    std::vector<double> QLATPREV(12), VSUB;
    for (int j = 0; j < last; ++j) {
      parcels.push_back({2, nodes[j].XNODE});
      VSUB.push_back((nodes[j + 1].XNODE - nodes[j].XNODE) * nodes[j].area(2));
    }
    unsigned random = 1;
    const auto draw = [&](double from, double to) {
      random = random * 1664525u + 1013904223u;
      return from + (to - from) * (random >> 8) / (1 << 24);
    };
    const BranchStep step{900, 1e-5, files.units};
    double inflow = 2, through = 0, madeUp = 0;
    std::vector<double> wanted(12);
    for (int n = 0; n < 2000; ++n) {
      if (n % 16 == 0) inflow = draw(0, 10);
      for (int j = 1; j < last && n % 24 == 0; ++j) wanted[j] = draw(-pumps, 1);
      std::vector<double> QLATK = wanted;
      QLATK[0] = inflow;
      ASSERT_NE(SGWF1BRQ1WAVE(nodes, step, parcels, QLATK, QLATPREV), Routed::TooManyWaves);
      EXPECT_LT(parcels.size(), 300u);
      double Q = QLATK[0];
      for (int j = 0; j < last; ++j) {
        const double V0 = VSUB[j], above = Q;
        Q = SGWF1BRQ1CHK(nodes, step, j, parcels, QLATK, QLATPREV, Q, VSUB[j]);
        madeUp += Q - (above + QLATK[j + 1] + (V0 - VSUB[j]) / step.seconds);
      }
      through += inflow;
    }
    EXPECT_EQ(files.lists("negative"), pumps > 0);
    EXPECT_LE(std::abs(madeUp), pumps > 0 ? 1e-3 * through : 1e-9 * through);
  }
}

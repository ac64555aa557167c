#include <gtest/gtest.h>

#include "block.h"
#include "transport/sources/boreholes.h"
#include "transport/weighted/weighted.h"
#include "wells/mnw2.h"

// In each node of a well the waters mix that come there, from the cell, from above, from below and from the pump.
TEST(Boreholes, MixWhatComes) {
  struct Node {
    double Q, CONC, expected;
  };
  const struct {
    const char* name;
    std::vector<Node> nodes;
    std::size_t pump;
    double Cinj;
  } cases[] = {
      {"at rest, downward", {{-5, 1, 1}, {5, 0, 1}}, 0, 9},
      {"at rest, upward", {{3, 0, 2}, {2, 1, 2}, {-5, 2, 2}}, 0, 9},
      {"from the middle to both ends", {{2, 0, 3}, {-5, 3, 3}, {3, 1, 3}}, 0, 9},
      {"pumped at the top", {{-3, 1, 1.3}, {-2, 0, 10 / 7.}, {-5, 2, 2}}, 0, 9},
      {"pumped in the middle", {{-3, 1, 1}, {-2, 0, 1.3}, {-5, 2, 2}}, 1, 9},
      {"pumped at the bottom, while a node loses water", {{-6, 1, 1}, {2, 0, 1}, {-4, 2, 1.5}}, 2, 9},
      {"water is put in at the top", {{3, 0, 4}, {-1, 1, 3.25}, {4, 0, 3.25}}, 0, 4},
      {"and at the bottom", {{3, 0, 3}, {-1, 1, 3}, {4, 0, 4}}, 2, 4},
      {"a node without flow", {{-5, 1, 1}, {0, 7, 1}, {5, 0, 1}}, 0, 9},
      {"above the water that moves", {{0, 7, 2}, {-5, 2, 2}, {5, 0, 2}}, 0, 9},
      {"one node", {{-5, 1, 1}}, 0, 9},
      {"one node that gets water", {{5, 1, 9}}, 0, 9},
      {"no flow at all", {{0, 1, 3}, {0, 3, 3}}, 0, 9},
      {"below 0", {{-1, -5, -1.5}, {-1, 2, 2}}, 0, 9}};
  for (const auto& c : cases) {
    std::vector<WellNode> nodes;
    std::vector<double> CONC;
    for (const Node& n : c.nodes) {
      nodes.emplace_back().QNODE = n.Q;
      CONC.push_back(n.CONC);
    }
    MNWROUTEWELL(nodes, c.pump, c.Cinj, CONC);
    for (std::size_t i = 0; i < nodes.size(); ++i)
      EXPECT_NEAR(nodes[i].concentration, c.nodes[i].expected, 1e-12) << c.name << ", node " << i + 1;
  }
}

// The lower of two cells has no particles, and owes a well 100 of water with 7 of solute in each, which was to be pumped out.
// Now the pump rests, and the upper cell gets what comes up: none of the debt, and nothing richer than the 20 beside it.
TEST(Boreholes, WaterThatIsOwed) {
  for (const auto& [underway, expected] : {std::pair{0., 7.}, {5., 12.}, {500., 20.}, {-500., 7.}}) {
    Block block(2, 1, 2, Method::MOCWT);
    Transport& t = block.transport;
    WeightedParticles& w = *t.weighted;
    t.solute.CONC.fill(7);
    t.solute.CONC[1] = 20;
    w.SUMWT.fill(1);
    w.SUMWT[2] = 0;
    w.MNWDEFIC[2] = -100;

    Mnw2 mnw2;
    t.others.mnw2 = &mnw2;
    Mnw2::Well& well = mnw2.wells.emplace_back();
    well.NNODES = 2, well.active = well.routed = true;
    mnw2.nodes.resize(2);
    const auto flow = [&](double upper, double lower) {
      mnw2.nodes[0].QNODE = upper, mnw2.nodes[1].QNODE = lower;
      w.SNKMNW[0] = std::min(upper, 0.), w.SNKMNW[2] = std::min(lower, 0.);
    };
    for (int k : {0, 1}) mnw2.nodes[k].place = {k + 1, 1, 1};
    flow(-1, -1);
    MNWENDMOVE(t);
    flow(1, -1);
    well.underway += underway;
    MNWROUTE(t);
    EXPECT_NEAR(mnw2.nodes[0].concentration, expected, 1e-12) << underway;
  }
}

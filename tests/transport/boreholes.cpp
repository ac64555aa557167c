#include <gtest/gtest.h>

#include "transport/sources/boreholes.h"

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
      {"below 0 counts as none", {{-1, -5, 1}, {-1, 2, 2}}, 0, 9}};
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

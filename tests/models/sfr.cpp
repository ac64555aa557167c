#include <gtest/gtest.h>

#include <numbers>

#include "models/programs.h"

// Streamflow routing in whole models.

namespace {

// What the table of reaches says of one of them.
struct Row {
  double inflow, leakage, outflow, runoff, precipitation, evaporation, stage, depth, width, conductance, last;
};
std::vector<Row> reachRows(const Model& m) {
  const std::string listing = m.read("reaches.txt");
  std::vector<Row> rows;
  std::istringstream in(listing.substr(std::min(listing.rfind("STREAM LISTING"), listing.size())));
  std::string line;
  for (int n = 0; n < 5; ++n) std::getline(in, line);
  while (std::getline(in, line) && line.size() > 50) {
    std::istringstream values(line.substr(28));
    Row r;
    values >> r.inflow >> r.leakage >> r.outflow >> r.runoff >> r.precipitation >> r.evaporation >> r.stage >> r.depth >>
        r.width >> r.conductance >> r.last;
    rows.push_back(r);
  }
  return rows;
}

// One reach in the middle of three cells, each 100 wide. It has the conductance 0.1 to a bed from 8 to 10, and Manning's
// equation gives it a depth of flow^0.6. GHB ties the middle cell to a head.
Model pond(const std::string& ghb, const std::string& sfr) {
  Model m("stream-reach");
  m.package("DIS", "1 1 3 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT -10\n1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 9\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", "200 50 1\n1e-12 1e-12 1 0 0 1 1\n")
      .package("GHB", "1 51\n1\n1 1 2 " + ghb + " 1\n")
      .package("SFR", "1 1 0 0 1.0 1.0E-6 51 60\n1 1 2 1 1 100.0\n1 0 0\n" + sfr)
      .entry("DATA 60 reaches.txt REPLACE")
      .saveAll();
  return m;
}
const std::string ends = "2.0E-4 2.0 10.005\n2.0E-4 2.0 9.995\n";

}  // namespace

// The reach solved by hand, in the four ways that describe the same channel.
TEST(StreamflowRouting, ReachByHand) {
  const struct { const char *ghb, *inflow; double leakage, outflow, head; } cases[] = {
      {"8.8", "1.1", 0.2, 0.9, 9},
      {"0", "1.15", 0.3, 0.85, 0.3},
      {"0", "0.05", 0.05, 0, 0.05},
      {"0", "0.15", 0.15, 0, 0.15},  // the depth equation without this limit has a root
  };
  for (const auto& c : cases)
    for (int ICALC : {1, 3, 4}) {
      std::string text = "1 " + std::to_string(ICALC) + " 0 0 ";
      if (ICALC == 4) text += "3 ";
      text += std::string(c.inflow) + " 0 0 0";
      if (ICALC == 1) text += " 0.1\n2.0E-4 2.0 10.005 10.0\n2.0E-4 2.0 9.995 10.0\n";
      if (ICALC == 3) text += " 1.0 0.6 10.0 0.0\n" + ends;
      if (ICALC == 4) text += "\n" + ends + ".1 1 10\n.2511886 1 3.981072\n10 10 10\n";
      Model m = pond(c.ghb, text);
      ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
      EXPECT_NEAR(m.total("STREAM LEAKAGE"), c.leakage, 2e-6) << c.inflow << " " << ICALC;
      EXPECT_NEAR(m.heads().at(1), c.head, 2e-6) << c.inflow << " " << ICALC;
      const Row r = reachRows(m).at(0);
      EXPECT_NEAR(r.outflow, c.outflow, 1e-5);
      EXPECT_NEAR(r.depth, c.outflow > 0 ? 1 : 0, 1e-3);
      EXPECT_LT(m.worstBalance(), 1e-9);
    }
}

#include "wells/wellflow.h"

#include <gtest/gtest.h>

#include "flow/aquifer.h"

namespace {

// The equations of an iteration can be made for some heads, for others, and for the first ones again: these get the same equation.
// One of the wells has a limit at which it is turned off, the pump of the other does less the higher it lifts.
TEST(WellFlow, TheSameEquationAgain) {
  Aquifer a(3, 1, {20, 10, 0});
  const std::string layer = "CONSTANT 1\nCONSTANT 1\n";
  a.readLpf("0 -999. 0\n1 1\n0 0\n1 1\n0 0\n0 0\n" + layer + layer);
  for (const bool follow : {false, true}) {
    std::vector<WellNode> nodes(4);
    for (int i = 0; i < 4; ++i) {
      nodes[i].place = {i % 2 + 1, 1, i / 2 + 2};
      nodes[i].cell = a.grid.cell(nodes[i].place);
      nodes[i].bottom = a.grid.bottomOf(nodes[i].cell), nodes[i].CWC = 10;
    }
    WellFlow limited, pumped;
    limited.NNODES = pumped.NNODES = pumped.firstNode = 2;
    limited.Qdes = pumped.Qdes = -100;
    limited.limited = true, limited.Hlim = 12, limited.partOff = 0.1;
    pumped.CAPACTIVE = true, pumped.LiftRef = 30, pumped.CapMultiplier = 1, pumped.CapTable = {{25, 0}, {18, 40}, {10, 100}};
    const std::vector<WellFlow*> wells{&limited, &pumped};

    const auto equationFor = [&](double h) {
      for (const WellNode& n : nodes) a.flow.HNEW[n.cell] = h + n.place.column;
      a.flow.HCOEF.fill(0), a.flow.RIGHTSIDE.fill(0);
      a.flow.levels.clear(), a.flow.members.clear();
      formulateWells(wells, nodes, *a.lpf, a.flow);
      std::vector<double> all{limited.hwell, pumped.hwell};
      for (const WellNode& n : nodes) all.insert(all.end(), {a.flow.HCOEF[n.cell], a.flow.RIGHTSIDE[n.cell]});
      return all;
    };
    beginStep(wells);
    for (const double h : {17., 14., 13., 16., 11.5, 10.2, 15.}) {
      const std::vector<double> first = equationFor(h);
      equationFor(h - 3), equationFor(19);
      EXPECT_EQ(equationFor(h), first) << h << follow;
      learn(wells);
    }
    EXPECT_TRUE(limited.off);
  }
}

// The heads have just sunk below the limit of a well that pumps: at its limit it would bring water.
TEST(WellFlow, NoRestAtALimitAboveTheWater) {
  Aquifer a(1, 1, {20, 10, 0});
  a.readLpf("0 -999. 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n");
  std::vector<WellNode> nodes(2);
  for (int i = 0; i < 2; ++i) nodes[i].place = {1, 1, i + 1}, nodes[i].cell = i, nodes[i].bottom = 10 - 10 * i, nodes[i].CWC = 10;
  WellFlow well;
  well.NNODES = 2, well.Qdes = -20, well.limited = true, well.Hlim = 12;
  const std::vector<WellFlow*> wells{&well};
  beginStep(wells);
  for (const double h : {17., 11., 11.}) {
    learn(wells);
    a.flow.HNEW.fill(h);
    formulateWells(wells, nodes, *a.lpf, a.flow);
    EXPECT_EQ(toGo(well, nodes, a.flow) > 1e-9, well.rule == WellFlow::AtLimit) << h;
  }
  EXPECT_EQ(well.rule, WellFlow::Resting);

  // However close it is: a good well would bring much.
  a.flow.HNEW.fill(17), beginStep(wells), formulateWells(wells, nodes, *a.lpf, a.flow);
  well.rule = WellFlow::AtLimit;
  a.flow.HNEW.fill(12 - 1e-5);
  for (WellNode& n : nodes) n.CWC = 1e6;
  EXPECT_GT(toGo(well, nodes, a.flow), 1);
}

}  // namespace

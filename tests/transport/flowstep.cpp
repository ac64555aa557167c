#include "block.h"
#include "flow/plainflow.h"
#include "transport/flowstep/faceflows.h"
#include "transport/flowstep/stability.h"
#include "transport/flowstep/thickness.h"

// A layer of 5 by 5 unit cells whose heads fall by 3 from column to column and by 4 from row to row; those at the edge
// are fixed, and solute moves in the middle.
struct Slope : testing::Test {
  Block block{5, 5, 1, {1, 2, 2}, {1, 4, 4}};
  Transport& t = block.transport;
  PlainFlow flowPackage{block.grid};

  Slope() {
    Flow& flow = block.flow;
    for (int i = 1; i <= 5; ++i)
      for (int j = 1; j <= 5; ++j) {
        const int n = block.grid.cell(j, i, 1);
        flow.HNEW[n] = 100 - 3 * j - 4 * i;
        flow.IBOUND[n] = i == 1 || i == 5 || j == 1 || j == 5 ? -1 : 1;
        flow.CONDROW[n] = j < 5;
        flow.CONDCOL[n] = i < 5;
      }
    t.options.CELDIS = 0.4;
    block.time.DELT = 0.01;
    QSL1SGBFLX(flowPackage, flow, t.subgrid, t.water);
  }
};

TEST_F(Slope, WaterCrossesTheSubgrid) {
  for (const auto& flows : t.water.flows) {
    EXPECT_EQ(flows[COLUMN].low, 3);
    EXPECT_EQ(flows[COLUMN].high, 3);
    EXPECT_EQ(flows[ROW].low, 4);
    EXPECT_EQ(flows[LAYER].high, 0);
  }
  double in = 0;
  for (const auto& face : t.water.boundary) {
    EXPECT_EQ(face.flow > 0, face.side == Side::Left || face.side == Side::Back);
    in += face.flow;
  }
  EXPECT_NEAR(in, 0, 1e-12);
}

TEST_F(Slope, TheFastestSoluteSetsTheMoves) {
  const CeldisLimit limit = VELO(block.grid, block.time, block.flow, t, block.units);
  EXPECT_NEAR(t.moves.velocities.CVELMX, 12, 1e-12);  // the flow over a porosity of 0.25
  EXPECT_NEAR(t.moves.velocities.RVELMX, 16, 1e-12);
  EXPECT_NEAR(limit.TIMV, 0.025, 1e-12);
  EXPECT_EQ(limit.LIMDIR, ROW);
  EXPECT_EQ(limit.NTIMV, 1);
  const DispersionLimit dispersion{2.27e-3, 5};
  t.options.DIFFUS = 1;
  QSL1STABCK(block.time, limit, dispersion, t, block.units);
  EXPECT_EQ(t.moves.NMOV, 5);
  EXPECT_TRUE(block.lists(" MAX. R-VEL. IS CONSTRAINT AND OCCURS BETWEEN NODES (   2,   2,   1) AND (   2,   1,   1)"));
  EXPECT_TRUE(block.lists(" DISPERSION IS LIMITING\n"));
}

/*
 * Checks what transport works out from a solved flow step: thickness and porosity of the water,
 * flows through faces, velocities, dispersion coefficients and the number of moves. The tests set
 * heads, storage or flows by hand in a small Block and compare the results with numbers that can
 * be counted on paper. Those on thickness take their storage from a flow package. Those on Slope
 * share one inclined head field, whose face flows the fixture derives before a test body runs.
 * From these flows, velocity and dispersion each give a limit to the length of a move, and both
 * limits together set the number of moves.
 */
#include <cmath>

#include "block.h"
#include "flow/plainflow.h"
#include "savedfiles.h"
#include "stress/hfb.h"
#include "transport/flowstep/barriers.h"
#include "transport/flowstep/coefficients.h"
#include "transport/flowstep/faceflows.h"
#include "transport/flowstep/stability.h"
#include "transport/flowstep/thickness.h"

// A cell from 0 to 1 with a porosity of 0.25 stores 0.01 of water for each unit of head above the top, and the specific
// yield of 0.2 below it, when its package knows one.
struct Storage : PlainFlow {
  // SY stays empty here, so that a test can choose a package without specific yield.
  explicit Storage(const Grid& grid) : PlainFlow(grid) { S1 = 0.01; }
  // Counted from a head at the top of the cell, so it is 0 at h = 1 and negative below. With SY =
  // 0.2, a head of 3 stores 0.02 and one of 0.5 stores -0.1.
  double stored(double h) const { return (h > 1 ? *S1 : SY.value_or(*S1)) * (h - 1); }
  // Positive when the head falls: water that leaves storage flows into the cell.
  Inflow storage(int cell, const Time& time, const Flow& flow) const override {
    return {.rate = (stored(flow.HOLD[cell]) - stored(flow.HNEW[cell])) / time.DELT};
  }
};

TEST(Thickness, HoldsTheWaterThatStorageHas) {
  // In the rows that are not convertible, change above the top goes into POROS and change below it
  // into THCK, in the order in which the head passes them. From 3 to 0.5 the porosity falls by
  // 0.02 to 0.23 first, so the 0.1 drained below the top takes 0.1 / 0.23 of thickness. From 0.5
  // to 3 the thickness grows to 1.4 first, and the 0.02 is then spread over 1.4.
  const struct { bool convertible, yields; double HOLD, HNEW, THCK, POROS; } cases[] = {
      {true, true, 0.8, 0.5, 1 - 0.2 * 0.3 / 0.25, 0.25},
      {false, true, 3, 2, 1, 0.25 - 0.01},
      {false, true, 0.8, 0.5, 1 - 0.2 * 0.3 / 0.25, 0.25},
      {false, false, 0.8, 0.5, 1 - 0.01 * 0.3 / 0.25, 0.25},
      {false, true, 1, 0.5, 1 - 0.2 * 0.5 / 0.25, 0.25},
      {false, true, 1, 3, 1, 0.25 + 0.02},
      {false, true, 3, 1, 1, 0.25 - 0.02},
      {false, true, 3, 0.5, 1 - 0.2 * 0.5 / 0.23, 0.25 - 0.02},
      {false, true, 0.5, 3, 1 + 0.2 * 0.5 / 0.25, 0.25 + 0.02 / 1.4}};
  for (const auto& c : cases) {
    Block b(1, 1, 1);
    Storage flowPackage(b.grid);
    flowPackage.convertible = c.convertible;
    if (c.yields) flowPackage.SY = 0.2;
    b.flow.HOLD[0] = c.HOLD;
    b.flow.HNEW[0] = c.HNEW;
    Water& water = b.transport.water;
    UPDATE(flowPackage, b.time, b.transport.subgrid, b.transport.options, b.flow, water, b.units);
    EXPECT_NEAR(water.THCK[0], c.THCK, 1e-12) << c.HOLD << " to " << c.HNEW;
    EXPECT_NEAR(water.POROS[0], c.POROS, 1e-12) << c.HOLD << " to " << c.HNEW;
    const double gained = flowPackage.stored(c.HNEW) - flowPackage.stored(c.HOLD);
    // Whatever the split, the water in the cell must change by what storage gained. Block starts
    // with 1 * 0.25, whatever HOLD is, and DELT is 1.
    EXPECT_NEAR(water.THCK[0] * water.POROS[0] - 0.25, gained, 1e-12) << c.HOLD << " to " << c.HNEW;
  }
}

// With ELLAM it becomes inactive instead, and no water comes to it any more.
TEST(Thickness, ACellWithoutWaterStopsTheRun) {
  for (const Method method : {Method::MOC, Method::ELLAM}) {
    Block b(1, 1, 1, method);
    Storage flowPackage(b.grid);
    flowPackage.convertible = true;
    // The fall of 0.9 takes 0.36, but there is only 0.25.
    flowPackage.SY = 0.4;  // more than the pores hold
    b.flow.HOLD[0] = 1;
    b.flow.HNEW[0] = 0.1;
    // Not 0, so that the check below shows that the conductance was cleared.
    b.flow.CONDROW[0] = 1;
    Water& water = b.transport.water;
    const auto update = [&] {
      UPDATE(flowPackage, b.time, b.transport.subgrid, b.transport.options, b.flow, water, b.units);
    };
    if (method == Method::MOC) {
      EXPECT_THROW(update(), Stop);
      EXPECT_TRUE(b.lists("ERROR, ACTIVE CELL DEWATERED FOR TRANSPORT"));
      continue;
    }
    update();
    EXPECT_TRUE(b.lists("THE PORES OF CELL (J,I,K)    1    1    1 HOLD LESS WATER THAN THE FLOW MODEL TAKES"));
    EXPECT_EQ(b.flow.IBOUND[0], 0);
    EXPECT_EQ(water.IBOUND[0], 0);
    EXPECT_EQ(b.flow.CONDROW[0], 0);
  }
}

// A full cell gives what was squeezed into it, and then all but its last water: a film is left.
TEST(Thickness, AFullCellEmpties) {
  Block b(1, 1, 1);
  Storage flowPackage(b.grid);
  flowPackage.convertible = true;
  flowPackage.SY = 0.25;
  Water& water = b.transport.water;
  // The second step starts from the state that the first one left. The first takes 0.002 +
  // 0.249975, which is 0.001975 more than the 0.25 present, and the film shows 0.001. The second
  // brings back 0.124975. The thickness of 0.492 is the balance of both steps, 1 - 1.0079 +
  // 0.4999; had the film counted as water, it would be 0.5009.
  for (const auto& [before, after, thickness] : {std::tuple{1.2, 1e-4, 1e-3}, {1e-4, 0.5, 0.5 - 0.002 / 0.25}}) {
    b.flow.HOLD[0] = before, b.flow.HNEW[0] = after;
    UPDATE(flowPackage, b.time, b.transport.subgrid, b.transport.options, b.flow, water, b.units);
    thickenFilms(b.grid, b.transport.subgrid, water);
    EXPECT_NEAR(water.THCK[0], thickness, 1e-7) << after;
  }
}

// Two cells, one below the other: the upper one falls dry and becomes wet again.
TEST(Thickness, FollowsTheWaterTable) {
  Block b(1, 1, 2);
  PlainFlow flowPackage(b.grid);
  flowPackage.convertible = true;
  Water& water = b.transport.water;
  b.time.SSFLAG[1] = 1;
  // The upper cell reaches from 1 to 2, so it is active only while the head is above 1.
  const auto advance = [&](double h) {
    for (int n : {0, 1}) b.flow.HNEW[n] = h;
    b.flow.IBOUND[0] = h > 1;
    QSL1THCKAD(flowPackage, b.time, b.flow, b.transport.subgrid, water);
  };
  advance(1.5);
  // Needs the heads and IBOUND that advance() has just set.
  startThickness(flowPackage, b.time, b.flow, b.transport.subgrid, water, b.units);
  EXPECT_EQ(water.THCK[0], 0.5);
  EXPECT_EQ(water.THCK[1], 1);
  EXPECT_EQ(water.SATFRAC[0], 0.5);
  advance(0.75);
  EXPECT_EQ(water.THCK[0], 0);
  EXPECT_EQ(water.SATFRAC[1], 0.75);
  advance(1.5);
  EXPECT_EQ(water.THCK[0], 0.5);
  // The lower cell is full again and the water table is in the cell above, so its fraction goes
  // back to 0.
  EXPECT_EQ(water.SATFRAC[1], 0);
  water.THCK[0] = 1e-6;
  thickenFilms(b.grid, b.transport.subgrid, water);
  EXPECT_NEAR(water.THCK[0], 1e-3, 1e-9);
  EXPECT_EQ(water.THCK[1], 1);
  // Storage counts from here on, which makes UPDATE carry the earlier thickness forward instead of
  // reading it from the heads.
  b.time.SSFLAG[1] = 0;
  UPDATE(flowPackage, b.time, b.transport.subgrid, b.transport.options, b.flow, water, b.units);  // goes on from the real one
  EXPECT_EQ(water.THCK[0], Real{1e-6});
}

// A layer of 5 by 5 unit cells whose heads fall by 3 from column to column and by 4 from row to row; those at the edge
// are fixed, and solute moves in the middle.
struct Slope : testing::Test {
  // The subgrid is the inner 3 by 3 cells, so each of them has a neighbour in the grid on all four
  // sides.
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
        // Conductances of 1 make the flow through a face equal to the fall in head, 3 or 4. The
        // last column and row have no neighbour beyond them.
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
    // Heads fall towards higher columns and rows, so water enters at the left and the back: 3 * 3
    // + 3 * 4 = 21, and as much leaves opposite.
    EXPECT_EQ(face.flow > 0, face.side == Side::Left || face.side == Side::Back);
    in += face.flow;
  }
  EXPECT_NEAR(in, 0, 1e-12);
}

TEST_F(Slope, TheFastestSoluteSetsTheMoves) {
  const CeldisLimit limit = VELO(block.grid, block.time, block.flow, t, block.units);
  EXPECT_NEAR(t.moves.velocities.CVELMX, 12, 1e-12);  // the flow over a porosity of 0.25
  EXPECT_NEAR(t.moves.velocities.RVELMX, 16, 1e-12);
  // A move may cross 0.4 of a cell: 0.4 / 16 = 0.025. That is longer than the step of 0.01, so one
  // move is enough.
  EXPECT_NEAR(limit.TIMV, 0.025, 1e-12);
  EXPECT_EQ(limit.LIMDIR, ROW);
  EXPECT_EQ(limit.NTIMV, 1);
  // Dispersion asks for 5 moves and velocity for 1: the larger number wins.
  const DispersionLimit dispersion{2.27e-3, 5};
  t.options.DIFFUS = 1;
  QSL1STABCK(block.time, limit, dispersion, t, block.units);
  EXPECT_EQ(t.moves.NMOV, 5);
  // Nodes are listed as column, row and layer of the whole grid, not of the subgrid. The velocity
  // is the same at all faces between rows, and the one named is the first, at the edge of the
  // subgrid.
  EXPECT_TRUE(block.lists(" MAX. R-VEL. IS CONSTRAINT AND OCCURS BETWEEN NODES (   2,   2,   1) AND (   2,   1,   1)"));
  EXPECT_TRUE(block.lists(" DISPERSION IS LIMITING\n"));
}

TEST_F(Slope, VelocitiesAreSaved) {
  const auto open = [&](QslType type, Form form) {
    block.units.open(30, block.files.path("velocities"), form, Status::Replace, Action::ReadWrite);
    // Clears the slot of the earlier call, or the second one would write both forms to unit 30.
    block.qsl.files.QSLUNIT = {};
    block.qsl.files.QSLUNIT[type.slot] = 30;
    VELO(block.grid, block.time, block.flow, t, block.units);
    // The file is read while the unit is still open.
    block.units.flush(30);
  };
  open("VELB", Form::Binary);
  BinaryReader in(block.files.path("velocities"), sizeof(Real));
  const struct { const char* text; double v; } directions[] = {
      {"VELOCITY (COL)", 12}, {"VELOCITY (ROW)", 16}, {"VELOCITY (LAYER)", 0}};
  for (const auto& [text, v] : directions) {
    for (int number : {1, 1}) EXPECT_EQ(in.integer(), number);  // KSTP, KPER
    for (double time : {0., 1.}) EXPECT_EQ(in.real(), time);    // SUMTCH, TOTIM
    EXPECT_EQ(in.text(), text);
    for (int number : {3, 3, 1}) EXPECT_EQ(in.integer(), number);  // columns, rows, layer
    for (int n = 0; n < 9; ++n) EXPECT_NEAR(in.real(), v, 1e-6);
  }
  EXPECT_FALSE(in.more());

  open("VELA", Form::Formatted);
  const std::string row = "  1.6000E+01  1.6000E+01  1.6000E+01\n",
                    text = block.files.read("velocities"),
                    heading = "VEL. IN    ROW DIRECTION (in 10E12.4), SUBGRID LAYER    1, KSTP=    1, KPER=    1,";
  ASSERT_NE(text.find(heading), text.npos);
  EXPECT_EQ(text.substr(text.find('\n', text.find(heading)) + 1, 3 * row.size()), row + row + row);
}

TEST_F(Slope, DispersionFollowsTheFlow) {
  t.options.NPNTDL = -1;
  t.dispersion.ALPHAL = Numbered<Real>(1, 10);
  t.dispersion.ALPHATH = t.dispersion.ALPHATV = Numbered<Real>(1, 1);
  const DispersionLimit limit = DSP1FM(block.time, t, block.units);
  // The sum is that of CC and RR below. The limit is about 0.00227, and 0.01 / 0.00227 = 4.4 is
  // rounded up to 5 moves.
  EXPECT_NEAR(limit.TIMD, 0.5 * 0.25 / (21.2 + 33.8), 1e-12);
  EXPECT_EQ(limit.NTIMD, 5);
  // The flux is 3 along rows and 4 along columns.
  const double CC = (10 * 9 + 1 * 16) / 5., RR = (10 * 16 + 1 * 9) / 5., CR = (10 - 1) * 3 * 4 / 5. / 4;
  const auto expect = [&](Axis axis, Axis along, std::vector<double> expected) {
    for (int n = 0; n < 9; ++n)
      EXPECT_NEAR(t.dispersion.DISP[axis][along][n], expected[n], 1e-12) << axis << along << " " << n;
  };
  // A coefficient belongs to the face behind its cell, so the last column has none here, and the
  // last row none below. Cross terms also need a neighbour on both sides in the other direction,
  // which leaves the middle row or the middle column.
  expect(COLUMN, COLUMN, {CC, CC, 0, CC, CC, 0, CC, CC, 0});
  expect(ROW, ROW, {RR, RR, RR, RR, RR, RR, 0, 0, 0});
  expect(COLUMN, ROW, {0, 0, 0, CR, CR, 0, 0, 0, 0});
  expect(ROW, COLUMN, {0, CR, 0, 0, CR, 0, 0, 0, 0});
  EXPECT_TRUE(block.lists("  DISPCR IN DSP1FM IN LAYER   1"));
}

// A barrier between two columns lets through what the user says, else nothing.
TEST_F(Slope, BarriersHaveDispersionOfTheirOwn) {
  t.dispersion.ALPHAL = t.dispersion.ALPHATH = t.dispersion.ALPHATV = Numbered<Real>(1, 10);
  Hfb hfb(0);
  // The first two are cells 3 and 4 of the subgrid. The third lies outside it, and the input has
  // no line for it.
  hfb.active = {{block.grid.cell(2, 3, 1), true, 0}, {block.grid.cell(3, 3, 1), true, 0}, {0, true, 0}};
  QslFiles files;
  files.QSLUNIT[QslType("CHFB").slot] = block.files.input(11, "1 1 0 0 0 0.5\n2 3 0 0 0 0\n");
  // Must come before DSP1FM, which puts the values read here in place of those from the flow.
  QSL1CHFBRP(hfb, block.grid, block.flow, files, t.subgrid, t.dispersion, block.units);
  DSP1FM(block.time, t, block.units);
  const auto& DISPCC = t.dispersion.DISP[COLUMN][COLUMN];
  EXPECT_NEAR(DISPCC[0], 50, 1e-12);
  // The user's 0.5 times the porosity, with a thickness of 1.
  EXPECT_NEAR(DISPCC[3], 0.5 * 0.25, 1e-12);
  EXPECT_EQ(DISPCC[4], 0);
  EXPECT_EQ(t.dispersion.DISP[COLUMN][ROW][4], 0);
  EXPECT_EQ(t.dispersion.IHFB[COLUMN][4], 1);
}

// The flow through two layers, whichever way it goes, spreads solute as the same flow does in a row.
TEST(Dispersion, AllDirectionsAreAlike) {
  const auto coefficients = [](int columns, int rows, int layers, Axis axis) {
    Block b(columns, rows, layers);
    Transport& t = b.transport;
    b.stream(axis, 2);
    // A weaker flow across the axis brings in the transverse part: the flux is the root of 2 * 2 +
    // 1 * 1.
    b.stream(axis == LAYER ? ROW : LAYER, 1);
    t.dispersion.ALPHAL = Numbered<Real>(layers, 10);
    t.dispersion.ALPHATH = t.dispersion.ALPHATV = Numbered<Real>(layers, 1);
    DSP1FM(b.time, t, b.units);
    return t.dispersion.DISP[axis][axis][0];
  };
  const double expected = (10 * 4 + 1 * 1) / std::sqrt(5.);
  EXPECT_NEAR(coefficients(2, 1, 1, COLUMN), expected, 1e-12);
  EXPECT_NEAR(coefficients(1, 2, 1, ROW), expected, 1e-12);
  EXPECT_NEAR(coefficients(1, 1, 2, LAYER), expected, 1e-12);
}

TEST_F(Slope, ASenselessNumberOfMovesStopsTheRun) {
  // The velocity becomes 4e12 and a move 1e-13 long, so the step of 0.01 would need 1e11 moves.
  // VELO still returns its limit; the stop comes from QSL1STABCK.
  t.water.POROS.fill(1e-12);
  const CeldisLimit limit = VELO(block.grid, block.time, block.flow, t, block.units);
  EXPECT_THROW(QSL1STABCK(block.time, limit, {}, t, block.units), Stop);
  EXPECT_TRUE(block.lists("WOULD TAKE MORE THAN 100000000 MOVES"));
}

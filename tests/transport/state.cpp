/*
 * Checks where the transport's own block of cells lies in the flow grid, how often output codes
 * come due, how sources add up and how particles are placed and removed. Most tests build a Block
 * from the numbers of columns, rows and layers and, if transport covers only a part, from its
 * first and last cell. The schedule tests step through plain Time and Moves instead. Cells count
 * from 0, while layers, rows and columns count from 1.
 */
#include "block.h"
#include "transport/state/schedule.h"

TEST(Subgrid, KnowsItsPlaceInTheGrid) {
  // The corners are given as layer, row and column: layers 2 to 4, rows 2 to 5 and columns 3 to 4
  // make 3 * 4 * 2 = 24 cells.
  Block block(6, 5, 4, {2, 2, 3}, {4, 5, 4});
  const Subgrid& s = block.transport.subgrid;
  EXPECT_EQ(s.nodes(), 2 * 4 * 3);
  EXPECT_EQ(s.NSDIM(), 3);
  for (int n = 0; n < s.nodes(); ++n) {
    EXPECT_EQ(s.cell(s.place(n)), n);
    EXPECT_EQ(s.inGrid[n], block.grid.cell(s.place(n)));
    for (Side side : SIDES) {
      if (!s.has(n, side)) continue;
      EXPECT_TRUE(s.has(n + s.step(side), opposite(side)));
      const int next[] = {1, block.grid.NCOL, block.grid.plane()};
      EXPECT_EQ(s.inGrid[n + s.step(side)] - s.inGrid[n], (isHigh(side) ? 1 : -1) * next[axisOf(side)]);
    }
  }
  EXPECT_EQ(s.cell({1, 2, 3}), -1);
  EXPECT_EQ(s.cell({4, 5, 5}), -1);
  EXPECT_TRUE(s.SGABOVE());
  EXPECT_FALSE(s.SGBELOW());
  EXPECT_FALSE(s.opensTo(Side::Front));
  // Left, right and back faces, then the top.
  EXPECT_EQ(block.transport.water.boundary.size(), 2 * 4 * 3 + 2 * 3 + 2 * 4);
}

// In one layer a face above and one below belong to the same cell.
TEST(Subgrid, OneLayerHasTopAndBottom) {
  Block block(1, 1, 3, {2, 1, 1}, {2, 1, 1});
  const auto& faces = block.transport.water.boundary;
  ASSERT_EQ(faces.size(), 2);
  EXPECT_EQ(faces[0].side, Side::Upper);
  EXPECT_EQ(faces[1].side, Side::Lower);
  EXPECT_EQ(faces[0].cell, faces[1].cell);
}

TEST(Subgrid, AllOfTheGridHasNoBoundary) {
  Block block(3, 2, 1);
  EXPECT_FALSE(block.transport.subgrid.SGSMALLER());
  EXPECT_TRUE(block.transport.water.boundary.empty());
  EXPECT_EQ(block.transport.subgrid.NSDIM(), 2);
}

// Two periods of three steps with five moves each: how often each code has something written.
TEST(Schedule, CodesOfMoves) {
  // With code 2, moves 2 and 4 of six steps make 12, and one more output makes 13. Code 5 meets
  // the last move of each step, so nothing is added to its 6.
  const struct { int code, count; } cases[] = {{0, 1}, {2, 13}, {5, 6}, {-1, 6}, {-2, 2}, {-3, 1}};
  for (const auto& c : cases) {
    Time time;
    time.NPER = 2;
    time.NSTEP = Numbered<int>(2, 3);
    Moves moves;
    moves.NMOV = 5;
    int count = 0;
    for (time.KPER = 1; time.KPER <= 2; ++time.KPER)
      for (time.KSTP = 1; time.KSTP <= 3; ++time.KSTP)
        for (moves.IMOV = 1; moves.IMOV <= 5; ++moves.IMOV) count += due(c.code, moves, time);
    EXPECT_EQ(count, c.count) << c.code;
  }
}

TEST(Schedule, CodesOfTimeSteps) {
  // The same code can mean different things to the two: -1 gives two outputs of velocities but one
  // of dispersion, and -2 gives none and two.
  const struct { int code, velocities, dispersion; } cases[] = {
      {0, 1, 0}, {1, 6, 6}, {2, 3, 2}, {-1, 2, 1}, {-2, 0, 2}, {-3, 0, 0}};
  for (const auto& c : cases) {
    Time time;
    time.NPER = 2;
    time.NSTEP = Numbered<int>(2, 3);
    int velocities = 0, dispersion = 0;
    for (time.KPER = 1; time.KPER <= 2; ++time.KPER)
      for (time.KSTP = 1; time.KSTP <= 3; ++time.KSTP) {
        velocities += velocitiesDue(c.code, time);
        dispersion += dispersionDue(c.code, time);
      }
    EXPECT_EQ(velocities, c.velocities) << c.code;
    EXPECT_EQ(dispersion, c.dispersion) << c.code;
  }
}

TEST(Sources, SumsFollowTheTerms) {
  Block block(2, 1, 1);
  Sources& s = block.transport.sources;
  s.add({SoluteTerm::Wells, 1, 5, 2});
  s.add({SoluteTerm::Lakes, 1, 3, 1});
  s.add({SoluteTerm::Drains, 1, -4});
  s.add({SoluteTerm::Evapotranspiration, 1, -1, 0, Leaves::Clean});
  EXPECT_EQ(s.SRCFLO[1], 8);
  EXPECT_EQ(s.SNKFLO[1], -4);
  EXPECT_EQ(s.ETFLOW[1], -1);
  EXPECT_EQ(s.SRCMASS[1], 13);
  s.terms[1].concentration = 2;
  s.sumSolute();
  // The sums are made anew from the terms, 5 * 2 + 3 * 2 = 16. Added to the old 13 they would give
  // 29.
  EXPECT_EQ(s.SRCMASS[1], 16);
  s.clear();
  EXPECT_TRUE(s.terms.empty());
  EXPECT_EQ(s.SRCFLO[1], 0);
}

TEST(Particles, CoordinatesAreThoseOfTheFlowGrid) {
  Block block(6, 5, 4, {2, 2, 3}, {4, 5, 4});
  Particle p;
  EXPECT_EQ(coordinates(p, block.transport.subgrid).PNEWC, 0);
  p.cell = 0;
  p.at = {0.5, 0, 0.75};
  const Coordinates c = coordinates(p, block.transport.subgrid);
  // Whole numbers are cell centres, so a coordinate is the cell's number - 0.5 + the place within
  // it. Cell 0 is layer 2, row 2, column 3: 3 - 0.5 + 0.5 = 3 along the row, and 2 - 0.5 + 0.75 =
  // 2.25 downwards.
  EXPECT_EQ(c.PNEWC, 3);
  EXPECT_EQ(c.PNEWR, 1.5);
  EXPECT_EQ(c.PNEWL, 2.25);
}

TEST(Particles, CellsAreEmptiedInAnyOrder) {
  Particles particles;
  for (int cell : {1, 7, 3, 7, 5}) particles.table.push_back({.cell = cell});
  // Vacated particles keep their entries with cell -1, so the indices of the others stay valid.
  particles.vacateCells({7, 1});
  std::vector<int> left;
  for (const Particle& particle : particles.table) left.push_back(particle.cell);
  EXPECT_EQ(left, (std::vector{-1, -1, 3, -1, 5}));
  EXPECT_EQ(particles.IVACANT, (std::vector{0, 1, 3}));
}

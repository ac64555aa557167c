#include "block.h"
#include "transport/weighted/mover.h"
#include "transport/weighted/seeding.h"
#include "transport/weighted/weighted.h"

// Two particles of a cell follow its change. As long as it can be done, they stay in the range of the cells beside it.
TEST(WeightedParticles, FollowTheChangeOfTheirCell) {
  struct Case {
    double before[2], DCONC, beside, after[2];
  };
  for (const Case& c : std::initializer_list<Case>{{{1, 3}, -0.5, 1, {1, 2}},
                                                   {{1, 3}, -0.5, 1.8, {0.75, 2.25}},
                                                   {{1, 3}, -3, 0, {-2, 0}},
                                                   {{0, 2}, 0.5, 2, {1, 2}},
                                                   {{0, 2}, 0.5, 1.4, {0.5, 2.5}},
                                                   {{0, 2}, 0, 5, {0, 2}}}) {
    Block block(3, 1, 1, Method::MOCWT);
    Transport& t = block.transport;
    for (auto* C : {&t.solute.CONC, &t.solute.CAVG}) C->fill(c.beside), (*C)[1] = (c.before[0] + c.before[1]) / 2;
    t.solute.DCONC[1] = c.DCONC;
    t.weighted->SUMWT[1] = t.weighted->CELVOL[1] = 2;
    t.particles.SUMMASS[1] = c.before[0] + c.before[1];
    for (double C : c.before) t.particles.table.push_back({1, Particle::AWAY, static_cast<Real>(C), {0.5, 0.5, 0.5}, 1});
    PTWT1CONC(t);
    for (int i : {0, 1}) EXPECT_NEAR(t.particles.table[i].PCONC, c.after[i], 1e-12) << c.DCONC << ' ' << c.beside;
    EXPECT_NEAR(t.solute.CONC[1], (c.before[0] + c.before[1]) / 2 + c.DCONC, 1e-12);
  }
}

// Six cells in a row, with clay between the fourth and the fifth. Pairs come together first, then fours. All do when as much water
// has got through the clay as a cell holds.
TEST(WeightedParticles, PoolsOfCells) {
  Block block(6, 1, 1, Method::MOCWT);
  Transport& t = block.transport;
  block.stream(COLUMN, 1);
  t.water.flows[3][COLUMN].high = t.water.flows[4][COLUMN].low = 1e-6;
  Pools& pools = t.weighted->pools;
  const Cells<double> CELVOL = t.subgrid.cells<double>(0.25);
  const std::vector<int> expected[] = {{0, 0, 1, 1, 2, 2}, {0, 0, 0, 0, 1, 1}, {0, 0, 0, 0, 0, 0}};
  for (int levels : {2, 2, 3}) {
    pools.connect(t.subgrid, t.water, CELVOL, 2e5);
    ASSERT_EQ(pools.levels(), levels);
    std::vector<int> pool{0, 1, 2, 3, 4, 5};
    for (int level = 0; level < levels; ++level) {
      for (int& p : pool) p = pools.poolOf(level, p);
      EXPECT_EQ(pool, expected[level]);
      EXPECT_EQ(pools.count(level), expected[level].back() + 1);
    }
  }
}

// Particles for 5, 3 and 4 of water are in cells that hold 4 each. So a part of what the first ones stand for lies in the second
// cell, where water flows between them; an empty cell has the water of its neighbours.
TEST(WeightedParticles, WaterBeyondTheFaces) {
  struct Case {
    double flow, weights[3], C[3], mixed[3];
  };
  for (const Case& c : std::initializer_list<Case>{{0.5, {5, 3, 4}, {10, 2, 1}, {10, 4, 1}},
                                                   {0, {5, 3, 4}, {10, 2, 1}, {10, 2, 1}},
                                                   {0.5, {6, 0, 6}, {10, 0, 2}, {10, 6, 2}},
                                                   {0.5, {6, 1, 5}, {7, 7, 7}, {7, 7, 7}}}) {
    Block block(3, 1, 1, Method::MOCWT);
    Transport& t = block.transport;
    block.stream(COLUMN, c.flow);
    t.weighted->overlap.connect(t.subgrid, t.water, t.particles.ISRCFLAG);
    for (int n = 0; n < 3; ++n) {
      t.weighted->CELVOL[n] = 4, t.weighted->SUMWT[n] = c.weights[n];
      t.particles.SUMMASS[n] = c.weights[n] * c.C[n], t.solute.CONC[n] = static_cast<Real>(c.C[n]);
    }
    for (int moves = 0; moves < 10; ++moves) mixOverlap(t);
    for (int n = 0; n < 3; ++n) EXPECT_NEAR(t.solute.CONC[n], c.mixed[n], 1e-5) << n << ' ' << c.flow << ' ' << c.weights[0];
  }
}

// Two of the three cells hold too much, and no solute comes to the first one. What the second one has there is clean, as long as
// the rest isn't more concentrated than any particle. From a source nothing lies upstream.
TEST(WeightedParticles, WaterUpstreamIsClean) {
  struct Case {
    Real highest, mixed;
    int ISRCFLAG = 0;
    double last = 10;
  };
  for (const Case& c : std::initializer_list<Case>{{9, 5}, {4.5, 4.5}, {4, 4}, {9, 4, 1, 28. / 3}}) {
    Block block(3, 1, 1, Method::MOCWT);
    Transport& t = block.transport;
    WeightedParticles& w = *t.weighted;
    block.stream(COLUMN, 0.5);
    t.particles.ISRCFLAG[1] = c.ISRCFLAG;
    w.overlap.connect(t.subgrid, t.water, t.particles.ISRCFLAG);
    const double weights[] = {3, 5, 4}, C[] = {0, 4, 10};
    for (int n = 0; n < 3; ++n) {
      w.CELVOL[n] = 4, w.SUMWT[n] = weights[n], w.reached[n] = n > 0 ? 10 : 0, w.highest[n] = n == 1 ? c.highest : 10;
      t.particles.SUMMASS[n] = weights[n] * C[n], t.solute.CONC[n] = static_cast<Real>(C[n]);
    }
    for (int moves = 0; moves < 10; ++moves) mixOverlap(t);
    EXPECT_EQ(t.solute.CONC[0], 0);
    EXPECT_NEAR(t.solute.CONC[1], c.mixed, 1e-5) << c.highest << c.ISRCFLAG;
    EXPECT_NEAR(t.solute.CONC[2], c.last, 1e-5);
  }
}

// A strong source still owes its neighbours water, but now there is no way out: it keeps that until there is one.
TEST(WeightedParticles, SourceWithoutAWayOut) {
  Block block(2, 1, 1, Method::MOCWT);
  Transport& t = block.transport;
  WeightedParticles& w = *t.weighted;
  t.options.NPMAX = 100;
  for (int n : {0, 1}) {
    t.particles.table.push_back({n, Particle::AWAY, 1, {0.5, 0.5, 0.5}, 0.25});
    w.CELVOL[n] = w.SUMWT[n] = 0.25;
  }
  t.particles.ISRCFLAG[0] = w.ISSNUM[0] = 1;
  w.strong = {{.cell = 0}};
  w.SSDEFIC[0] = -0.1;
  MOVEWT(block.flow, t, block.units);
  EXPECT_EQ(w.SUMWT[0], 0.25);
  EXPECT_EQ(w.SSDEFIC[0], -0.1);
}

// How many particles cells start with, and where. NPMAX is 25 times all of them.
TEST(WeightedParticles, StartAsTheFilesSay) {
  struct Case {
    std::string type, text;
    int NPMAX;
    std::vector<int> counts;  // of the first row
  };
  for (const Case& c : std::initializer_list<Case>{
           {"IPDL", "# a comment\n1 2 2 2 0\n1 1 2 1 3 3\n1 1 3 -6\n", 25 * (4 * 4 + 9 + 6), {4, 9, 6}},
           {"IPDL", "3 2 2 1 500\n1 1 1 -1\n", 500, {4, 4, 4}},  // one layer; a circle has 4 at least
           {"IPDL", "0\n", 25 * 6, {0, 0, 0}},  // room for those that water brings
           {"IPDA", "0\nCONSTANT 5\nINTERNAL 1 (FREE) -1\n1 2 3\n1 1 1\nCONSTANT 2\n", 25 * 2 * 9, {2, 4, 6}}}) {
    Block block(3, 2, 1, Method::MOCWT);
    block.files.input(30, c.text);
    block.qsl.files.QSLUNIT[c.type == "IPDL" ? QslType("IPDL").slot : QslType("IPDA").slot] = 30;
    readDensities(block.grid, block.qsl, block.units);
    Particles& particles = block.transport.particles;
    particles.densities = block.qsl.densities;
    EXPECT_EQ(block.qsl.options.NPMAX, c.NPMAX) << c.text;
    for (int n = 0; n < 3; ++n) EXPECT_EQ(particles.startsWith(n), c.counts[n]) << c.text << n;
  }
  Block block(3, 2, 1, Method::MOCWT);
  const Cells<int> ones(6, 1, 1), twos(6, 1, 2), circle(6, 1, -4);
  block.transport.particles.densities = Densities{ones, twos, twos};
  EXPECT_EQ(block.transport.particles.startingPlace(0, 1), (std::array{0.75, 0.25, 0.5}));
  block.transport.particles.densities = Densities{circle, twos, twos};
  EXPECT_NEAR(block.transport.particles.startingPlace(0, 0)[ROW], 0.99, 1e-9);  // a quarter of the way around
}

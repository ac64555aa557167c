#include "flow/plainflow.h"
#include "moving.h"
#include "transport/weighted/flowstep.h"
#include "transport/weighted/mover.h"
#include "transport/weighted/seeding.h"
#include "transport/weighted/weighted.h"

// Two particles of a cell follow its change. As long as it can be done, they stay in the range of the cells beside it, or in their own.
TEST(WeightedParticles, FollowTheChangeOfTheirCell) {
  struct Case {
    double before[2], DCONC, beside, after[2];
  };
  for (const Case& c : std::initializer_list<Case>{{{1, 3}, -0.5, 1, {1, 2}},
                                                   {{1, 3}, -0.5, 1.8, {1, 2}},
                                                   {{1, 3}, -3, 0, {-1, -1}},
                                                   {{0, 2}, 0.5, 2, {1, 2}},
                                                   {{0, 2}, 0.5, 1.4, {1, 2}},
                                                   {{0, 2}, 0, 5, {0, 2}}}) {
    Block block(3, 1, 1, Method::MOCWT);
    Transport& t = block.transport;
    for (auto* C : {&t.solute.CONC, &t.solute.CAVG}) C->fill(c.beside), (*C)[1] = (c.before[0] + c.before[1]) / 2;
    t.solute.DCONC[1] = c.DCONC;
    t.weighted->SUMWT[1] = t.weighted->CELVOL[1] = 2;
    t.particles.SUMMASS[1] = c.before[0] + c.before[1];
    t.weighted->lowest[1] = static_cast<Real>(c.before[0]), t.weighted->highest[1] = static_cast<Real>(c.before[1]);
    t.solute.possible = {c.beside, c.beside};
    for (double C : c.before) t.particles.table.push_back({1, Particle::AWAY, static_cast<Real>(C), {0.5, 0.5, 0.5}, 1});
    PTWT1CONC(t);
    for (int i : {0, 1}) EXPECT_NEAR(t.particles.table[i].PCONC, c.after[i], 1e-12) << c.DCONC << ' ' << c.beside;
    EXPECT_NEAR(t.solute.CONC[1], (c.before[0] + c.before[1]) / 2 + c.DCONC, 1e-12);
  }
}

// Whatever weight a cell has beside what it is due, the accounts of its faces tell of: particles are early there, or late. The wells
// are strong sources that keep their volume, or not; the last one takes more than flows by.
TEST(WeightedParticles, EachFaceHasAnAccount) {
  for (const int ISRCFIX : {0, 1}) {
    Moving m(7, 5, 2, {1, 1, 1}, {2, 5, 7}, Method::MOCWT);
    Transport& t = m.t;
    t.options.ISRCFIX = ISRCFIX, t.options.GENCRIT = 0.5, t.options.REMCRIT = 0.01;
    m.seep([](const Place& p) { return 0.03 * p.column; }, {{{1, 3, 3}, 0.1, 5}, {{2, 2, 5}, 0.01, 5}, {{2, 4, 5}, -0.2, 0}});
    m.start(3);
    const PlainFlow flow(m.block.grid);
    PTWT1INIT(t, m.block.units);
    PTWT1SRC(flow, m.block.time, t, m.block.units);
    t.moves.TIMV = 0.3, t.moves.NMOV = 1000;
    double most = 0;
    for (int i = 1; i <= 60; ++i) {
      t.moves.IMOV = i;
      t.solute.CONCOLD = t.solute.CONC, t.particles.NPOLD = t.particles.NPCELL;
      t.particles.NPCELL.fill(0);
      MOVEWT(m.block.flow, t, m.block.units);
      const WeightedParticles& w = *t.weighted;
      for (int n = 0; n < t.subgrid.nodes(); ++n) {
        const double more = w.SUMWT[n] - w.due(n, t.moves.ahead());
        EXPECT_NEAR(more, w.accounts.lateOut(n), 1e-9) << i << ' ' << n;
        most = std::max(most, std::abs(more) / w.CELVOL[n]);
      }
    }
    EXPECT_GT(most, 0.02);
    EXPECT_LT(most, 0.6);  // two rows of three
  }
}

// Half of a cell's water evaporates, and its solute stays with the particles: the highest concentration doubles, too. Were it still the
// old one, the slightest growth would give all particles the same.
TEST(WeightedParticles, EvaporationKeepsThemApart) {
  Moving m(2, 1, 1, {1, 1, 1}, {1, 1, 2}, Method::MOCWT);
  Transport& t = m.t;
  t.options.GENCRIT = 0.5, t.options.REMCRIT = 0.01;
  m.start(2);
  const PlainFlow flow(m.block.grid);
  for (int ip = 0; ip < 4; ++ip) t.particles.table[ip].PCONC = ip % 2 == 0 ? 1 : 3;
  PTWT1INIT(t, m.block.units);
  t.moves.TIMV = 1;
  t.sources.add({SoluteTerm::Evapotranspiration, 0, -t.weighted->CELVOL[0] / 2, 0, Leaves::Clean});
  PTWT1SRC(flow, m.block.time, t, m.block.units);
  t.moves.IMOV = 1, t.moves.NMOV = 1;
  t.particles.NPCELL.fill(0);
  MOVEWT(m.block.flow, t, m.block.units);
  t.solute.DCONC[0] = static_cast<Real>(1e-5);
  PTWT1CONC(t);
  for (int ip = 0; ip < 4; ++ip) EXPECT_NEAR(t.particles.table[ip].PCONC, (ip % 2 == 0 ? 1 : 3) * (ip < 2 ? 2 : 1), 1e-4) << ip;
}

// Cells hold 4 each, and particles more or less. What the cell upstream has too much lies downstream, and mixes with the water there;
// what has come too early goes back as it came. The rest stays in the range of its particles, which is `range` wide on both sides.
TEST(WeightedParticles, WaterBeyondTheFaces) {
  struct Case {
    double flow, weights[3], C[3];
    Real range;
    double mixed[3];
  };
  for (const Case& c : std::initializer_list<Case>{{0.5, {5, 3, 4}, {10, 2, 1}, 0, {10, 4, 1}},
                                                   {0, {5, 3, 4}, {10, 2, 1}, 0, {10, 2, 1}},
                                                   {0.5, {6, 0, 6}, {10, 0, 2}, 0, {10, 6, 2}},
                                                   {0.5, {6, 1, 5}, {7, 7, 7}, 0, {7, 7, 7}},
                                                   {0.5, {3, 5, 4}, {0, 4, 10}, 5, {0, 5, 10}},
                                                   {-0.5, {4, 5, 3}, {10, 4, 0}, 5, {10, 5, 0}},
                                                   {0.5, {3, 5, 4}, {0, 4, 10}, 0.5, {0.5, 4.5, 10}}}) {
    Block block(3, 1, 1, Method::MOCWT);
    Transport& t = block.transport;
    WeightedParticles& w = *t.weighted;
    block.stream(COLUMN, c.flow);
    for (int n = 0; n < 3; ++n) {
      w.CELVOL[n] = 4, w.SUMWT[n] = c.weights[n];
      t.particles.SUMMASS[n] = c.weights[n] * c.C[n], t.solute.CONC[n] = static_cast<Real>(c.C[n]);
      w.lowest[n] = t.solute.CONC[n] - c.range, w.highest[n] = t.solute.CONC[n] + c.range;
    }
    block.time.TOTIM = 100;
    w.accounts.connect(t.subgrid, t.water, w.CELVOL, w.NPCELL0, w.keepsVolume, block.time);
    w.overlap.connect(w.accounts, w.CELVOL);
    for (int moves = 0; moves < 10; ++moves) mixOverlap(t);
    for (int n = 0; n < 3; ++n) EXPECT_NEAR(t.solute.CONC[n], c.mixed[n], 1e-3) << n << ' ' << c.flow << ' ' << c.weights[0];
  }
}

// Water gets to the last cell through one that is empty, too.
TEST(WeightedParticles, EmptyCellsInARow) {
  Block block(3, 1, 1, Method::MOCWT);
  Transport& t = block.transport;
  WeightedParticles& w = *t.weighted;
  t.options.NPMAX = 100;
  block.stream(COLUMN, 0.1);
  w.CELVOL.fill(0.25);
  t.particles.table.push_back({0, Particle::AWAY, 7, {0.5, 0.5, 0.5}, 0.25});
  t.particles.NPCELL[0] = 1, w.SUMWT[0] = 0.25, t.particles.SUMMASS[0] = 7 * 0.25;
  w.emptyCells = 2;
  refillCells(t, block.units);
  EXPECT_EQ(w.emptyCells, 0);
  for (int n = 0; n < 3; ++n) EXPECT_EQ(t.solute.CONC[n], n == 0 ? 0 : 7);
}

// How many particles cells start with, and where. NPMAX leaves room for 25 times all of them, and 100 more in each cell.
TEST(WeightedParticles, StartAsTheFilesSay) {
  struct Case {
    std::string type, text;
    int NPMAX;
    std::vector<int> counts;  // of the first row
  };
  for (const Case& c : std::initializer_list<Case>{
           {"IPDL", "# a comment\n1 2 2 2 0\n1 1 2 1 3 3\n1 1 3 -6\n", 25 * (4 * 4 + 9 + 6) + 600, {4, 9, 6}},
           {"IPDL", "3 2 2 1 500\n1 1 1 -1\n", 500, {4, 4, 4}},  // one layer; a circle has 4 at least
           {"IPDL", "0\n", 25 * 6 + 600, {0, 0, 0}},  // room for those that water brings
           {"IPDA", "0\nCONSTANT 5\nINTERNAL 1 (FREE) -1\n1 2 3\n1 1 1\nCONSTANT 2\n", 25 * 2 * 9 + 600, {2, 4, 6}}}) {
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

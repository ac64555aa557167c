#include "moving.h"
#include "transport/particles/shares.h"
#include "transport/particles/track.h"

// Flows through both faces, the position between them, what turns a flow into a rate, the rate that counts as uniform.
TEST(Particles, TimeToTheNextFace) {
  constexpr double never = Motion::NEVER;
  struct Case {
    double V1, V2, X, S, THR;
    double v, T, A;
  };
  for (const Case& c : std::initializer_list<Case>{
           {0, 0, 0.3, 1, 0.001, 0, never, 0},
           {2, 2, 0.25, 0.5, 0.001, 1, 0.75, 0},
           {-2, -2, 0.25, 0.5, 0.001, -1, 0.25, 0},
           {1, -1, 0.25, 1, 0.001, 0.5, never, -2},       // water stands still in the middle of the cell
           {1, 3, 0, 1, 0.001, 1, std::log(3) / 2, 2},
           {-3, -1, 1, 1, 0.001, -1, std::log(3) / 2, 2},
           {1, 1.00005, 0, 1, 0.001, 1, 1, 0},            // so little more that it doesn't matter
           {0.001, 0.002, 0.5, 1, 0.01, 0.0015, 1 / 0.003, 0},
           {1, 2, 1, 1, 0.001, 2, 0, 0}}) {
    const Motion m = PTWT1TEXIT(c.V1, c.V2, c.X, c.S, c.THR);
    EXPECT_DOUBLE_EQ(m.v, c.v) << c.V1 << ' ' << c.V2;
    EXPECT_DOUBLE_EQ(m.T, c.T) << c.V1 << ' ' << c.V2;
    EXPECT_DOUBLE_EQ(m.A, c.A) << c.V1 << ' ' << c.V2;
    if (m.T < never) {
      EXPECT_NEAR(m.distance(m.T), m.v > 0 ? 1 - c.X : -c.X, 1e-12);
    }
  }
}

// A front that enters a column: v = 1, D = 1, t = 50. The closed form is the one for an inlet that passes nothing but
// the solute of the water.
TEST(Particles, Front) {
  const double expected[][2] = {{29.5, 0.98115}, {39.5, 0.85545}, {44.5, 0.71012}, {49.5, 0.51937},
                                {54.5, 0.32431}, {59.5, 0.16872}, {69.5, 0.02472}};
  for (Method method : {Method::MOC, Method::MOCIMP}) {
    Moving m(102, 1, 1, {1, 1, 2}, {1, 1, 101}, method);
    m.block.stream(COLUMN, 0.25);
    m.t.sources.CBDYLAT.fill(1);
    m.disperse(COLUMN, COLUMN, 0.25);
    m.start(4);
    m.move(112, 50. / 112);
    for (const auto& [x, C] : expected) EXPECT_NEAR(m.t.solute.CONC[static_cast<int>(x)], C, 0.01) << x;
  }
}

// Two particles of a cell follow its change, and neither leaves the range of what is there: 0 to 20. They stand for half of its water. So
// they are owed as much solute again, of which they get 0.3 at once.
TEST(Particles, FollowTheChangeOfTheirCell) {
  struct Case {
    double change, after[2], owed;
  };
  for (const Case& c : std::initializer_list<Case>{{2, {20, 5.2}, 2.8}, {5, {20, 13}, 7}, {8, {20, 20}, 12}, {0, {20, 0}, 0}, {-2, {14.8, 0}, -2.8}}) {
    Block block(2, 1, 1);
    Transport& t = block.transport;
    t.particles.exchange.resize(2);
    t.solute.CONC[0] = 10, t.solute.CONC[1] = 20;
    t.solute.DCONC[0] = c.change;
    t.solute.possible = {0, 20};
    t.particles.S.fill(0.25), t.particles.SUMWT[0] = 2, t.particles.SUMMASS[0] = 20;
    for (Real C : {20, 0}) t.particles.table.push_back({0, Particle::AWAY, C, {0.5, 0.5, 0.5}, 1});
    SMOC5CONC(t.options, t.water, t.sources, t.moves, t.solute, t.particles);
    EXPECT_EQ(t.solute.CONC[0], 10 + c.change);
    for (int i : {0, 1}) EXPECT_NEAR(t.particles.concentration(t.particles.table[i]), c.after[i], 1e-12) << c.change;
    EXPECT_NEAR(t.particles.owed[0], c.owed, 1e-12) << c.change;
  }
}

// The first of four cells has the particles for the water of all, so they stand for that of the last one, too: a sink takes it from them.
TEST(Particles, StandForWaterFarAway) {
  Block block(4, 1, 1);
  const Subgrid& subgrid = block.transport.subgrid;
  Particles& p = block.transport.particles;
  for (int n : {0, 1, 2}) p.passes[COLUMN][n] = 1;
  prepareSharing(subgrid, p);
  p.SUMWT[0] = 4, p.SUMMASS[0] = 20;
  Cells<double> lacks = subgrid.cells<double>(1);
  lacks[0] = -3;
  const WaterAndSolute stand = shareWater(subgrid, lacks, p);
  for (int n = 0; n < 4; ++n) {
    EXPECT_NEAR(stand.WT[n], 1, 0.01) << n;
    EXPECT_NEAR(stand.MASS[n], 5, 0.05) << n;
  }
  Cells<Particles::Account> taken = subgrid.cells<Particles::Account>();
  taken[3] = {1, 0.5};
  takeShares(subgrid, taken, p);
  EXPECT_NEAR(p.SUMWT[0], 3, 0.01);
  EXPECT_NEAR(p.SUMMASS[0], 17.5, 0.05);
}

// Reactions add next to nothing to a plume of one cell, which water carries five cells on.
TEST(Particles, SlightGrowthKeepsASmallPlume) {
  Moving m(12, 1, 1, {1, 1, 2}, {1, 1, 11});
  m.block.stream(COLUMN, 0.25);
  m.t.dk.emplace().DKGROW = true;
  m.t.dk->DKZO = m.t.subgrid.cells<Real>(1e-9);
  m.t.solute.CONC[2] = 100;
  m.start(2);
  m.move(10, 0.5);
  EXPECT_NEAR(m.t.solute.CONC[7], 100, 1e-6);
}

// Moves of a twenty thousandth of a cell bring particles across faces, too.
TEST(Particles, TinyMoves) {
  Moving m(12, 1, 1, {1, 1, 2}, {1, 1, 11});
  m.block.stream(COLUMN, 0.25);
  m.t.solute.CONC[2] = 100;
  m.start(2);
  m.move(40000, 5e-5);
  EXPECT_NEAR(m.t.solute.CONC[4], 100, 0.01);  // cells around share their water with it
}

// Whatever the flow: water that is all alike stays so, wherever it comes from.
TEST(Particles, UniformWaterStaysUniform) {
  struct Case {
    const char* name;
    Place size, first, last;
    int mark, INTRPL;
    double DECAY;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"whole grid", {1, 9, 9}, {1, 1, 1}, {1, 9, 9}, 0, 1, 0},
           {"marked wells", {1, 9, 9}, {1, 1, 1}, {1, 9, 9}, 1, 1, 0},
           {"bilinear", {1, 9, 9}, {1, 1, 1}, {1, 9, 9}, 1, 2, 0},
           {"smaller", {1, 9, 9}, {1, 3, 2}, {1, 7, 7}, 0, 1, 0},
           {"smaller, marked", {1, 9, 9}, {1, 3, 2}, {1, 7, 7}, 1, 1, 0},
           {"well in the corner", {1, 9, 9}, {1, 4, 3}, {1, 7, 7}, 1, 1, 0},
           {"one row", {1, 9, 9}, {1, 4, 2}, {1, 4, 8}, 0, 1, 0},
           {"one column", {1, 9, 9}, {1, 3, 3}, {1, 7, 3}, 0, 1, 0},
           {"layers", {4, 7, 7}, {1, 1, 1}, {4, 7, 7}, 1, 1, 0},
           {"cut in layers alone", {4, 7, 7}, {2, 1, 1}, {2, 7, 7}, 0, 1, 0},
           {"cut all around", {4, 7, 7}, {2, 2, 2}, {3, 6, 6}, 1, 2, 0},
       }) {
    Moving m(c.size.column, c.size.row, c.size.layer, c.first, c.last);
    m.t.options.INTRPL = c.INTRPL;
    m.t.options.FZERO = 0.1;
    for (auto* C : {&m.t.solute.CONC, &m.t.sources.CBDYLAT, &m.t.sources.FHCONC}) C->fill(7);
    m.t.sources.CBDYABOVE.assign(m.t.subgrid.plane(), 7);
    m.t.sources.CBDYBELOW.assign(m.t.subgrid.plane(), 7);
    m.seep([](const Place& p) { return 0.3 * p.column - 0.17 * p.row + 0.1 * p.layer; },
           {{{1, 4, 3}, 0.7, 7}, {{1, 5, 6}, -0.5, 0}});
    for (const auto& w : {Place{1, 4, 3}, Place{1, 5, 6}})
      if (const int n = m.t.subgrid.cell(w); n >= 0) m.t.particles.ISRCFLAG[n] = c.mark;
    m.t.moves.velocities.TCOLMIN = 1;
    m.start(3);
    m.move(100, 0.1);
    double worst = 0;
    for (int n = 0; n < m.t.subgrid.nodes(); ++n) worst = std::max(worst, std::abs(m.t.solute.CONC[n] - 7.));
    EXPECT_LT(worst, 1e-12) << c.name;
  }
}

// A clean well in the corner of the subgrid: nothing comes from outside, where there is solute.
TEST(Particles, NothingComesAgainstTheWater) {
  for (int mark : {0, 1})
    for (const Place& corner : {Place{1, 3, 3}, Place{1, 3, 7}, Place{1, 7, 3}, Place{1, 7, 7}}) {
      Moving m(9, 9, 1, {1, 3, 3}, {1, 7, 7});
      m.t.sources.CBDYLAT.fill(1);
      m.seep([](const Place&) { return 0.; }, {{corner, 1, 0}});
      m.t.particles.ISRCFLAG[m.t.subgrid.cell(corner)] = mark;
      m.start(3);
      m.move(100, 0.1);
      for (Real C : m.t.solute.CONC.all()) EXPECT_EQ(C, 0) << mark << corner.row << corner.column;
    }
}

// Saltier water enters across the boundary, a third of a cell in a move: no cell gets saltier than that.
TEST(Particles, NoneAboveWhatEnters) {
  Moving m(12, 1, 1, {1, 1, 2}, {1, 1, 11});
  m.block.stream(COLUMN, 0.25);
  m.t.sources.CBDYLAT[0] = 1;
  m.start(4);
  for (int i = 0; i < 20; ++i) {
    m.move(1, 0.33);
    EXPECT_LE(std::ranges::max(m.t.solute.CONC.all()), 1 + 1e-6) << i;
  }
}

// A little water seeps in from above all along a stream that is clean at first: its concentration is the share of that
// water, in the middle of each cell. In a flow that is nearly along the edge of the subgrid the same holds for its outermost
// row.
TEST(Particles, LittleWaterAcrossTheBoundary) {
  for (const Side side : {Side::Upper, Side::Back}) {
    Moving m(42, 3, 3, {2, 2, 2}, {2, 2, 41});
    const double Q = 0.05, seeps = 5e-4;
    for (int n = 0; n < 40; ++n) {
      m.t.water.flows[n][COLUMN] = {Q + n * seeps, Q + (n + 1) * seeps};
      m.t.water.addInflow(n, side, seeps);
      // The stream brings clean water to its first cell, C' of the others is that of what seeps in.
      m.t.sources.CBDYLAT[n] = n > 0 && side == Side::Back;
    }
    m.t.sources.CBDYABOVE.assign(40, 1);
    m.t.moves.velocities.TCOLMIN = 1 / 0.28;
    m.start(9);
    m.move(300, 1.5);
    for (int n = 1; n < 40; ++n) {
      const double share = (n + (side == Side::Upper ? 0.5 : -0.5)) * seeps / (Q + (n + 0.5) * seeps);
      EXPECT_NEAR(m.t.solute.CONC[n], share, 0.02 * share + 0.003) << n;
    }
    EXPECT_FALSE(m.block.lists("REGENERATING"));
  }
}

// Rain on 20 cells, no flow at the left and a constant head at the right: x = x0·exp(rain·t/porosity).
TEST(Particles, PathUnderRain) {
  const double rain = 0.01;
  for (const auto& [INTRPL, path, error] : {std::tuple{1, 2.4765, 0.003}, {2, 2.427, 0.003}}) {
    Moving m(20, 1, 1);
    m.t.options.INTRPL = INTRPL;
    m.t.options.FZERO = 1;
    for (int n = 0; n < 20; ++n) {
      m.t.water.flows[n][COLUMN] = {n * rain, n < 19 ? (n + 1) * rain : 0};
      m.t.sources.add({SoluteTerm::Recharge, n, rain});
    }
    m.t.water.IBOUND[19] = -1;
    m.t.sources.add({SoluteTerm::ConstantHead, 19, -20 * rain});
    m.start(1);
    m.move(61, 40. / 61);
    for (int p = 0; p < 3; ++p) {
      const Particle& particle = m.t.particles.table[p];
      EXPECT_NEAR(particle.cell + particle.at[COLUMN], path * (2 * p + 1), error * (2 * p + 1)) << INTRPL;
    }
  }
}

// A column between constant heads, where particles come to a standstill in the last cell.
TEST(Particles, StayInTheLastCell) {
  for (double TIMV : {0.75, 0.9, 1.0})
    for (bool back : {false, true}) {
      Moving m(10, 1, 1);
      m.block.stream(COLUMN, back ? -0.25 : 0.25);
      m.t.water.flows[0][COLUMN].low = m.t.water.flows[9][COLUMN].high = 0;
      m.t.water.IBOUND[0] = m.t.water.IBOUND[9] = -1;
      m.t.sources.add({SoluteTerm::ConstantHead, back ? 9 : 0, 0.25, 1});
      m.t.sources.add({SoluteTerm::ConstantHead, back ? 0 : 9, -0.25});
      m.start(4);
      m.move(200, TIMV);
      EXPECT_NEAR(m.t.particles.NP(), 40, 1);  // one can come before another one leaves
      for (Real C : m.t.solute.CONC.all()) EXPECT_NEAR(C, 1, 1e-6);
    }
}

// Columns, rows and layers are alike: water enters at both ends of a strip, and a well takes part of it.
TEST(Particles, TurnedModel) {
  std::vector<Real> first;
  for (const Axis axis : AXES) {
    const auto along = [&](int n) { return Place{axis == LAYER ? n : 1, axis == ROW ? n : 1, axis == COLUMN ? n : 1}; };
    const Place size = along(11);
    Moving m(size.column, size.row, size.layer, along(2), along(10));
    m.t.sources.CBDYLAT.fill(1);
    m.t.sources.CBDYABOVE.assign(1, 1), m.t.sources.CBDYBELOW.assign(1, 1);
    for (int n = 0; n < 9; ++n) m.t.water.flows[n][axis] = {n <= 5 ? 0.3 : -0.2, n < 5 ? 0.3 : -0.2};
    m.t.sources.add({SoluteTerm::Wells, 5, -0.5});
    m.start(3);
    m.move(30, 0.1);
    const auto C = m.t.solute.CONC.all();
    if (axis == COLUMN) first.assign(C.begin(), C.end());
    for (int n = 0; n < 9; ++n) EXPECT_NEAR(C[n], first[n], 1e-12) << axis << n;
    EXPECT_GT(C[1], 0.9);
    EXPECT_TRUE(C[3] > 0.1 && C[3] < 0.9) << C[3];
  }
}

// When the table is full, particles are made anew once in a move; then the run stops.
TEST(Particles, FullTable) {
  for (const auto& [NPMAX, stops] : {std::pair{40, true}, {41, false}, {39, true}}) {
    Moving m(12, 1, 1, {1, 1, 2}, {1, 1, 11});
    m.block.stream(COLUMN, 0.25);
    m.t.options.NPMAX = NPMAX;
    const auto run = [&] {
      m.start(4);
      m.move(1, 0.2);
    };
    if (stops) EXPECT_THROW(run(), Stop) << NPMAX;
    else EXPECT_NO_THROW(run()) << NPMAX;
    EXPECT_EQ(m.block.lists("INCREASE NPMAX"), stops);
    EXPECT_EQ(m.block.lists("REGENERATING PARTICLES"), NPMAX == 40);
  }
}

// Two cells, one of them with a source or sink, or with all solute; three moves of a day. Half of its water is replaced
// in a move. The numbers are those of the formulas by hand; small concentrations are as good as others.
TEST(Particles, SourcesOfTwoCells) {
  enum What { Flushed, Evaporates, Spreads };
  struct Case {
    What what;
    double FDTMTH;  // 0 explicit
    std::array<double, 3> C;
  };
  for (const Case& c : std::initializer_list<Case>{{Flushed, 0, {0.5, 0.75, 0.875}},
                                                   {Flushed, 1, {1 / 3., 5 / 9., 19 / 27.}},
                                                   {Flushed, 0.5, {0.4, 0.64, 0.784}},
                                                   {Evaporates, 0, {0.5, 1, 1.5}},
                                                   {Evaporates, 1, {0.5, 1, 1.5}},
                                                   {Spreads, 0, {0.6, 0.52, 0.504}},
                                                   {Spreads, 1, {7 / 9., 53 / 81., 427 / 729.}},
                                                   {Spreads, 0.5, {5 / 7., 29 / 49., 185 / 343.}}})
    for (const auto& [cell, unit] : {std::pair{0, 1.}, {1, 1.}, {0, 1e-9}}) {
      Moving m(2, 1, 1, {1, 1, 1}, {1, 1, 2}, c.FDTMTH == 0 ? Method::MOC : Method::MOCIMP);
      m.t.options.FDTMTH = c.FDTMTH;
      m.disperse(COLUMN, COLUMN, c.what == Spreads ? 0.1 : 0);
      if (c.what == Spreads) m.t.solute.CONC[cell] = unit;
      else m.t.sources.add({SoluteTerm::Wells, cell, 0.125, unit});
      if (c.what == Flushed) m.t.sources.add({SoluteTerm::Wells, cell, -0.125});
      if (c.what == Evaporates) m.t.sources.add({SoluteTerm::Evapotranspiration, cell, -0.125, 0, Leaves::Clean});
      m.start(1);
      for (double C : c.C) {
        m.move(1, 1);
        EXPECT_NEAR(m.t.solute.CONC[cell] / unit, C, 1e-12) << c.what << c.FDTMTH << cell;
      }
    }
}

// Clean water replaces that of a cell four times in a move, while half a cell flows on: no solute is lost or made.
TEST(Particles, FlushedInAMove) {
  for (const Method method : {Method::MOC, Method::MOCIMP}) {
    Moving m(2, 1, 1, {1, 1, 1}, {1, 1, 2}, method);
    m.disperse(COLUMN, COLUMN, 0);
    m.t.solute.CONC[0] = 1;
    m.t.water.addInflow(0, Side::Right, -0.125), m.t.water.addInflow(1, Side::Left, 0.125);
    for (const auto& [cell, Q] : {std::pair{0, 0.125}, {0, 1.}, {0, -1.}, {1, -0.125}}) m.t.sources.add({SoluteTerm::Wells, cell, Q});
    m.start(8);
    const double V = m.t.water.poreVolume(0, m.t.subgrid);
    m.move(1, method == Method::MOC ? 0.1 : 1);
    double all = V * (m.t.solute.CONC[0] + m.t.solute.CONC[1]);
    for (const SourceTerm& s : m.t.sources.terms)
      if (s.flow < 0) all -= s.flow * m.t.moves.TIMV * takenBySinks(s.cell, m.t.options, m.t.solute, m.t.particles);
    EXPECT_NEAR(all, V, 1e-3 * V) << static_cast<int>(method);
  }
}

// One cell gives water to another one while both are on their way to the same volume. When there are too many particles, the new ones have
// to stand for the water of that moment.
TEST(Particles, RegeneratedInAFlowTimeStep) {
  Moving m(2, 1, 1, {1, 1, 1}, {1, 1, 2});
  const double V = m.t.water.poreVolume(0, m.t.subgrid), Q = V / 50;
  m.t.solute.CONC[0] = 1;
  m.t.water.THCK[0] *= Real{1.2}, m.t.water.THCK[1] *= Real{0.6};
  m.t.options.NPMAX = 41;
  m.start(20);
  m.t.water.THCK.fill(m.t.water.THCK[0] / Real{1.2});
  m.t.water.addInflow(0, Side::Right, -Q), m.t.water.addInflow(1, Side::Left, Q);
  m.t.sources.add({SoluteTerm::Wells, 1, Q});
  m.t.moves.NMOV = 10;
  m.move(5, 1);
  EXPECT_TRUE(m.block.lists("REGENERATING PARTICLES"));
  EXPECT_NEAR(1.1 * m.t.solute.CONC[0] + 0.8 * m.t.solute.CONC[1], 1.2, 2e-3);
}

// On an exact diagonal a particle goes round the corner by a neighbour: the water doesn't reach the cell behind.
TEST(Particles, DoNotCutCorners) {
  Moving m(2, 2, 1);
  m.block.stream(COLUMN, 0.25);
  m.block.stream(ROW, 0.25);
  m.t.particles.S.fill(4);
  const Tracker tracker(m.t.subgrid, m.t.options, m.t.water, m.t.moves, m.t.particles);
  std::array<double, 3> at = {0.5, 0.5, 0.5};
  double left = 1;
  ASSERT_TRUE(tracker.advance(0, at, left).has_value());
  EXPECT_DOUBLE_EQ(left, 0.5);
  EXPECT_EQ(std::ranges::count_if(at, [](double x) { return x > 0.9; }), 1);  // the other face is still ahead
}

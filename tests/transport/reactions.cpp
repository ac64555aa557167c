#include <cmath>

#include "moving.h"
#include "transport/reactions/age.h"

namespace {

// Four cells without flow, full of water at the same concentration: 10 days in 100 moves.
struct Closed : Moving {
  Closed(double FDTMTH, double C) : Moving(2, 2, 1, {1, 1, 1}, {1, 2, 2}, FDTMTH == 0 ? Method::MOC : Method::MOCIMP) {
    t.options.FDTMTH = FDTMTH;
    disperse(COLUMN, COLUMN, 0);
    t.solute.CONC.fill(C);
    t.solute.RF.fill(2);
    t.solute.RFFLAG = true;
    t.water.THCK.fill(10);
  }
  void run() {
    start(1);
    move(100, 0.1);
  }
};

}  // namespace

// The closed form is 88.353 and 58.234; the exchange of a move is centred in different ways.
TEST(Reactions, ExchangeWithImmobileWater) {
  for (const double sign : {1., -1.})  // degrees can be below 0
    for (const auto& [FDTMTH, mobile, immobile] :
         {std::tuple{0., 88.347138, 58.264309}, {0.5, 88.353165, 58.234177}, {1., 88.359186, 58.204069}}) {
      Closed m(FDTMTH, sign * 100);
      const Subgrid& s = m.t.subgrid;
      m.t.dp.emplace();
      m.t.dp->DPCONC = s.cells<Real>(), m.t.dp->DPPOR = s.cells<Real>(0.1), m.t.dp->DPEXCH = s.cells<Real>(0.01);
      m.run();
      const double C = sign * m.t.solute.CONC[0], inPores = sign * m.t.dp->DPCONC[0];
      EXPECT_NEAR(C, mobile, 1e-5);
      EXPECT_NEAR(inPores, immobile, 1e-5);
      EXPECT_NEAR(0.25 * 2 * C + 0.1 * inPores, 50, 1e-11);
      EXPECT_NEAR(sign * m.t.budget.immobile.present, 4 * 10 * 0.1 * inPores, 1e-9);
    }
}

// Immobile water that only reacts: 1 loses 0.05 of itself and gains 0.2 in a day; one that loses more than it has
// ends empty.
TEST(Reactions, InImmobileWater) {
  const double left = std::exp(-0.5);
  for (const auto& [DPZO, end] : {std::pair{0.2, left + 4 * (1 - left)}, {-0.2, 0.}})
    for (double FDTMTH : {0., 1.}) {
      Closed m(FDTMTH, 0);
      const Subgrid& s = m.t.subgrid;
      m.t.dp.emplace();
      Dp& dp = *m.t.dp;
      dp.DPFIRST = dp.DPZERO = true;
      dp.DPCONC = s.cells<Real>(1), dp.DPPOR = s.cells<Real>(0.1), dp.DPEXCH = s.cells<Real>();
      dp.DPDECAY = s.cells<Real>(0.05), dp.DPZO = s.cells<Real>(DPZO);
      m.run();
      // Implicit moves leave out a loss only when nothing is there at their start.
      EXPECT_NEAR(dp.DPCONC[0], end, FDTMTH == 1 && DPZO < 0 ? 0.02 : 1e-5);
      const SoluteBudget& budget = m.t.budget;
      const auto &growth = budget[SoluteTerm::ImmobileGrowth], &decay = budget[SoluteTerm::ImmobileDecay];
      EXPECT_NEAR(4 + growth.in + growth.out + decay.in + decay.out, budget.immobile.present, 1e-12);
    }
}

TEST(Reactions, Growth) {
  struct Case {
    const char* name;
    bool DKGROW, DKGROWS;
    double DKZO, DKZS, end;  // of 1 after 10 days
  };
  for (const Case& c : {Case{"sorbed as dissolved", true, false, 0.5, 0, 6},
                        {"dissolved alone", true, true, 0.5, 0, 3.5},
                        {"sorbed alone", false, true, 0, 0.5, 3.5},
                        {"both", true, true, 0.2, 0.4, 4},
                        {"loss of all", true, false, -0.35, 0, 0},
                        {"loss of all that is sorbed", false, true, 0, -0.7, 0}})
    for (double FDTMTH : {0., 0.5, 1.}) {
      Closed m(FDTMTH, 1);
      const Subgrid& s = m.t.subgrid;
      m.t.dk = Dk{.DKGROW = c.DKGROW, .DKGROWS = c.DKGROWS, .DKLAMBDA = {}, .DKLAMBDAS = {},
                  .DKZO = s.cells<Real>(c.DKZO), .DKZS = s.cells<Real>(c.DKZS)};
      m.run();
      const bool overshoots = FDTMTH != 0 && c.end == 0;
      EXPECT_NEAR(m.t.solute.CONC[0], c.end, overshoots ? 0.04 : 1e-12) << c.name << FDTMTH;
      double mass = 0;
      for (const SoluteBudget::Term& term : m.t.budget.terms) mass += term.in + term.out;
      EXPECT_NEAR(mass, 4 * 10 * 0.25 * 2 * (m.t.solute.CONC[0] - 1), 1e-11) << c.name << FDTMTH;
    }
}

// The uniform rate, and rates by cell: those of dissolved and sorbed solute count by their shares.
TEST(Reactions, Decay) {
  struct Case {
    double DECAY;
    bool DKDECAY, DKDECAYS;
    double rate;
  };
  for (const Case& c : {Case{0.1, false, false, 0.1}, {0, true, false, 0.2}, {0, false, true, 0.15},
                        {0, true, true, 0.25}}) {
    Closed m(0, 8);
    const Subgrid& s = m.t.subgrid;
    m.t.options.DECAY = c.DECAY;
    if (c.DECAY == 0)
      m.t.dk = Dk{.DKDECAY = c.DKDECAY, .DKDECAYS = c.DKDECAYS, .DKLAMBDA = s.cells<Real>(0.2),
                  .DKLAMBDAS = s.cells<Real>(0.3), .DKZO = {}, .DKZS = {}};
    m.run();
    EXPECT_NEAR(m.t.solute.CONC[0], 8 * std::exp(-10 * c.rate), 1e-12) << c.rate;
  }
}

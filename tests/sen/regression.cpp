#include "sen/regression.h"

#include <cmath>

#include "sen/leastsquares.h"

namespace {

constexpr bool isDouble = sizeof(Real) == 8;

// Heads in a row of cells between two canals, with recharge .001: 50 + 5 (i - 1) (11 - i) / (10 K). The data are exact
// for a conductivity K of 10.
struct Canals : Regression {
  Canals(double start, int LN, const char* type = "HK") : Regression({50.8, 51.25, 51.05}, 1e4) {
    parameter("HKP", type, start, LN);
  }
  std::vector<double> run(int MAXITER) {
    return Regression::run(MAXITER, [&](std::vector<double>& h, ObservationSensitivities& X) {
      const double rise[] = {8, 12.5, 10.5};
      for (int i = 0; i < 3; ++i) {
        h[i] = 50 + rise[i] / B();
        X(0, i) = -rise[i] / (B() * B());
      }
    });
  }
};

void expectPath(const std::vector<double>& path, const std::vector<double>& values, double tolerance) {
  ASSERT_EQ(path.size(), values.size());
  for (std::size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(path[i], values[i], tolerance) << "iteration " << i + 1;
}

}  // namespace

// K becomes K exp(1 - K/10) where its logarithm is estimated, and K (2 - K/10) otherwise.
TEST(Regression, GoesAsNewtonDoes) {
  for (const int LN : {1, 0}) {
    Canals r(5, LN);
    r.pes.MAXCHANGE = 2;
    r.pes.TOL = 0.01;
    expectPath(r.run(10),
               LN ? std::vector{8.24361, 9.82645, 9.99848, 10.0000} : std::vector{7.5, 9.375, 9.96094, 9.99985}, 1e-4);
    EXPECT_EQ(r.pes.IFO, 1);
    if (!LN) continue;
    const double changes[] = {.64872, .19201, .01751, .00015};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(r.pes.updates[i].DMX, changes[i], 1e-5);
  }
}

TEST(Regression, LimitsTheChange) {
  Canals r(5, 1);
  r.pes.MAXCHANGE = 0.3;
  r.run(1);
  EXPECT_NEAR(r.pes.updates[0].DAMPIT, std::log(1.3) / 0.5, 1e-6);
  EXPECT_NEAR(r.B(), 6.5, 1e-6);
  EXPECT_NEAR(r.pes.updates[0].DMX, std::expm1(0.5), 1e-6) << "what is compared with TOL isn't damped";
}

// Heads below the canals would need a conductivity beyond all numbers.
TEST(Regression, LimitsAChangeThatNoNumberCanHold) {
  Canals r(1e5, 1);
  for (Observation& o : r.obs.list) o.OBSVAL = 49;
  r.pes.MAXCHANGE = 1;
  r.run(1);
  EXPECT_NEAR(r.B() / 2e5, 1, 1e-5);
}

// The full step ends at -2.1.
TEST(Regression, KeepsConductivitiesPositive) {
  for (const char* type : {"HK", "HANI", "PRST", "HFB"}) {
    Canals r(21, 0, type);
    r.pes.MAXCHANGE = 2;
    r.run(1);
    EXPECT_NEAR(r.B(), 0.21, 1e-7);
    EXPECT_TRUE(r.files.lists("  PARAMETER \"HKP       \" < 0 : NOT PHYSICALLY REASONABLE.")) << r.files.listing();
  }
  Canals logarithm(210, 1);  // the full step ends at 4e-7
  logarithm.pes.MAXCHANGE = 2;
  logarithm.run(1);
  EXPECT_NEAR(logarithm.B(), 2.1, 1e-6);
  Canals listed(21, 0), rain(21, 0, "RCH");
  listed.pes.IPNG = {0};
  for (Canals* may : {&listed, &rain}) {
    may->pes.MAXCHANGE = 2;
    may->run(1);
    EXPECT_NEAR(may->B(), -2.1, 1e-5);
  }
}

// Of the second parameter there is only what the solver leaves open: it would ask for a change of any size, and hold up the first.
TEST(Regression, NothingWaitsForAParameterThatNothingTells) {
  for (const int LN : {0, 1}) {
    Regression r({10, 20, 30}, 1);
    r.parameter("RATE", "Q", 1, 0);
    r.parameter("FAR", "HK", 5, LN);
    r.pes.MAXCHANGE = 20;
    r.pes.TOL = 0.01;
    const auto model = [&](std::vector<double>& h, ObservationSensitivities& X) {
      for (int i = 0; i < 3; ++i) h[i] = r.B() * (i + 1), X(0, i) = i + 1, X(1, i) = i == 1 ? 3e-9 : -1e-9;
      X.open[1] = 1e-9;
    };
    EXPECT_EQ(r.run(10, model).size(), 2);
    EXPECT_NEAR(r.B(0), 10, 1e-5);
    EXPECT_NEAR(r.B(1), 5, 1e-6);
    EXPECT_TRUE(r.files.lists("***WARNING***  WHAT WAS MEASURED TELLS NOTHING ABOUT FAR NOW")) << r.files.listing();
    EXPECT_FALSE(r.pes.singular);
    PES1GAU1AP(r.pes, r.sen, r.obs, *r.simulated, 2, r.parameters, r.files.units);  // with the final values
    EXPECT_TRUE(r.pes.singular);
  }
}

// The logarithm of 1 is 0, and no change is a small part of that.
TEST(Regression, FindsAValueOfOneByItsLogarithm) {
  Canals r(3, 1);
  const double rise[] = {8, 12.5, 10.5};
  for (int i = 0; i < 3; ++i) r.obs.list[i].OBSVAL = static_cast<Real>(50 + rise[i]);
  r.pes.MAXCHANGE = 2;
  r.pes.TOL = 0.01;
  r.pes.IAP = 1;
  EXPECT_EQ(r.run(10).size(), 5);
  EXPECT_NEAR(r.B(), 1, 1e-4);
}

// Large residuals remain, so that second derivatives count: with them 14 updates are enough, without them it takes 47.
TEST(Regression, SecondDerivativesSaveIterations) {
  for (const int NOPT : {0, 1}) {
    Regression r({2, 4, -4}, 1);
    r.parameter("RATE", "Q", 1, 0);
    r.pes.MAXCHANGE = 2;
    r.pes.TOL = 1e-6;
    r.pes.NOPT = r.pes.NFIT = NOPT;
    const std::vector<double> path = r.run(100, [&](std::vector<double>& h, ObservationSensitivities& X) {
      for (int t = 1; t <= 3; ++t) {
        h[t - 1] = std::exp(r.B() * t);
        X(0, t - 1) = t * h[t - 1];
      }
    });
    EXPECT_EQ(r.pes.IFO, 1);
    EXPECT_NEAR(r.B(), -.371929, 2e-6);
    if (isDouble) {
      EXPECT_EQ(path.size(), NOPT ? 14 : 47);
    }
  }
}

// Directions that are always rejected, with a Marquardt parameter that can't reach 1.
TEST(Regression, MarquardtParameterHasAnEnd) {
  for (const double RMARM : {0., 0.9, 0.999999, 1.5}) {
    Regression r({1, .9}, 1);
    r.parameter("A", "Q", 1, 0);
    r.parameter("B", "Q", 1, 0);
    r.pes.MAXCHANGE = 1000;
    r.pes.CSA = 0.08;
    r.pes.RMARM = RMARM;
    r.run(1, [&](std::vector<double>&, ObservationSensitivities& X) {  // X' X is ((1, .9999), (.9999, 1))
      X(0, 0) = 1;
      X(1, 0) = .9999;
      X(1, 1) = std::sqrt(1 - .9999 * .9999);
    });
    EXPECT_GT(r.pes.AMP, 0);
  }
}

TEST(Regression, TellsParametersThatCannotBeToldApart) {
  Regression r({1, 2, 3}, 1);
  r.parameter("A", "Q", 1, 0);
  r.parameter("B", "Q", 1, 0);
  r.pes.RMARM = 0;
  r.pes.RMAR = 0;
  r.run(1, [&](std::vector<double>&, ObservationSensitivities& X) {
    for (int i = 0; i < 3; ++i) X(0, i) = X(1, i) = i + 1;
  });
  EXPECT_TRUE(r.pes.singular);
  EXPECT_EQ(r.B(), 1);

  r.pes.singular = false;
  r.pes.IFO = 1;  // the matrix of a regression that has converged is judged as it is
  r.pes.RMARM = 1.5;
  r.pes.RMAR = 0.001;
  SimulatedValues simulated(r.obs);
  PES1GAU1AP(r.pes, r.sen, r.obs, simulated, 2, r.parameters, r.files.units);
  EXPECT_TRUE(r.pes.singular);
}

TEST(Regression, InverseOfAMatrix) {
  SquareMatrix A(3);
  A.values = {1, .5, .2, .5, 1, .7, .2, .7, 1};
  SquareMatrix factors = A;
  ASSERT_EQ(factor(factors), 3);
  const SquareMatrix I = inverse(factors);
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) {
      double sum = 0;
      for (int k = 0; k < 3; ++k) sum += A(i, k) * I(k, j);
      EXPECT_NEAR(sum, i == j, 1e-14);
    }
}

/*
 * Runs whole regressions on a linear model and compares estimates, statistics and lines of the
 * report with fixed numbers. Canals::estimate() iterates, simulates once more with the final
 * values and has the report made from that. Other tests change its results and report again, or
 * call studentsT and SPES1BAS6EIG directly.
 */
#include "sen/estimationdatasets.h"
#include "sen/estimationreport.h"
#include "sen/parametersummary.h"
#include "sen/regression.h"

namespace {

// A row of 11 cells with a transmissivity of 100 between two canals, with recharge on all and a well in cell 4: the
// heads are linear in both.
struct Canals : Regression {
  std::vector<int> cells;

  Canals(std::vector<int> cells, const std::vector<double>& observed)
      : Regression(observed, 1e4), cells(std::move(cells)) {
    pes.MAXCHANGE = 2;
    pes.TOL = .01;
    parameter("RCHP", "RCH", 1e-3, 0);
    sen.list[0].BLOWLIM = 1e-4;
    sen.list[0].BUPLIM = 1e-2;
  }
  void estimate() {
    const auto heads = [&](std::vector<double>& h, ObservationSensitivities& X) {
      for (int n = 0; n < obs.ND(); ++n) {
        const int i = cells[n];
        // With B() = .001 cell 6 gets .001 * 50 * 5 * 5 = 1.25 above 50. The well's factor in cell
        // 4 is 3 * 7 / 1000 = .021, so a rate of -10 lowers the head there by .21.
        X(0, n) = 50 * (i - 1) * (11 - i);
        if (sen.NPE() > 1) X(1, n) = (std::min(i, 4) - 1) * (11 - std::max(i, 4)) / 1000.;
        h[n] = 50 + B() * X(0, n) + (sen.NPE() > 1 ? B(1) * X(1, n) : 0);
      }
    };
    const int ITERPE = static_cast<int>(run(10, heads).size());
    // run() ends with an update, so its simulated values belong to the parameters before that. The
    // report needs those of the final ones.
    simulate(heads);
    PES1GAU1AP(pes, sen, obs, *simulated, ITERPE, parameters, files.units);
    PES1BAS6OT(pes, sen, {obs, *simulated, residuals, ITERPE}, 0, parameters, files.units);
  }
  bool lists(const std::string& text) { return files.lists(text); }
};

}  // namespace

// The heads are linear in the parameter, so the first update lands on the answer, 1e-3 * 1.20182,
// and the second only confirms it. The error variance is 2.89107 / (3 - 1) = 1.4455.
TEST(Statistics, OneParameter) {
  Canals r({3, 6, 8}, {50.97, 51.49, 51.27});
  r.estimate();
  EXPECT_EQ(r.pes.updates.size(), 2);
  EXPECT_NEAR(r.pes.updates[0].DMX, .20182, 1e-5);
  EXPECT_LT(std::abs(r.pes.updates[1].DMX), 1e-6);
  EXPECT_NEAR(r.B(), .00120182, 1e-8);
  EXPECT_NEAR(r.pes.SSWRPASS.front().withPrior, 1349, 1e-2);
  EXPECT_NEAR(r.pes.SSWRPASS.back().withPrior, 2.89107, 1e-3);
  EXPECT_NEAR(r.pes.PARSD(0), 6.61346e-6, 1e-9);
  for (const char* line :
       {"  CALCULATED ERROR VARIANCE-------------- =  1.4455", "  CORRELATION COEFFICIENT---------------- = 0.99970",
        "  ITERATIONS----------------------------- =       2", "  MAX LIKE OBJ FUNC = -19.226",
        "  AIC STATISTIC---- = -17.226", "  BIC STATISTIC---- = -18.128", " UPPER 95% C.I.     1.23E-03",
        " LOWER 95% C.I.     1.17E-03"})
    EXPECT_TRUE(r.lists(line)) << line << "\n" << r.files.listing();
}

// In the last simulation the cell of an observation is dry, whose residual was at least the given one.
TEST(Statistics, AnEarlierIterationFittedBetter) {
  for (const double least : {36., 38.}) {
    Canals r({3, 6, 8}, {50.97, 51.49, 51.27});
    r.estimate();
    // Keeps the first pass, with 1349, and the last. The squares 1296 and 1444 of the omitted
    // residual lie on either side of it, so the message is due only for 38.
    r.pes.SSWRPASS.erase(r.pes.SSWRPASS.begin() + 1);
    SumsOfSquares& last = r.pes.SSWRPASS.back();
    last.omitted = 1;
    last.ofOmitted = least * least;
    PES1BAS6OT(r.pes, r.sen, {r.obs, *r.simulated, r.residuals, 2}, 0, r.parameters, r.files.units);
    EXPECT_EQ(r.lists("ITERATION   1 FITTED BETTER"), least * least > 1349);
  }
}

// The same knowledge in one form or the other gives the same statistics.
TEST(Statistics, PriorInformation) {
  // Form 7 must come before 8, whose report is compared with the one that 7 left in statistics[1].
  // Both say the same: a weight of .04 is 1 / 25, its root .2, and the variance 25.
  for (const int form : {0, 7, 8}) {
    Canals r({2, 3, 6, 8}, {50.30, 50.53, 50.93, 50.88});
    r.parameter("WELP", "Q", -10, 0);
    if (form == 8) r.pes.prior.equations.push_back({"PQ        ", {0, 1}, -25, false, .04, 1});
    if (form == 7) {
      r.pes.prior.values.push_back({"WELP      ", 1, -25, 1});
      r.pes.prior.WTPRIC = r.pes.prior.WTPRICS = SquareMatrix(1);
      r.pes.prior.WTPRIC(0, 0) = .04;
      r.pes.prior.WTPRICS(0, 0) = .2;
      r.pes.prior.PRIORLOGDET = std::log(25);
    }
    r.estimate();
    const bool prior = form > 0;
    EXPECT_NEAR(r.B(0), prior ? 1.0051630e-3 : 9.991484e-4, 1e-9);
    EXPECT_NEAR(r.B(1), prior ? -20.684122 : -20.18832, 1e-4);
    EXPECT_NEAR(r.pes.SSWRPASS.back().withPrior, prior ? 7.47334 : 6.64268, 1e-3);
    // Prior information counts as one more observation: 6.64268 / (4 - 2) without it, 7.47334 / (5
    // - 2) with it.
    EXPECT_NEAR(r.pes.ERRVAR, prior ? 2.49111 : 3.32134, 1e-3);
    EXPECT_NEAR(r.pes.PARSD(0), prior ? 3.18653e-5 : 3.87098e-5, 1e-8);
    EXPECT_NEAR(r.pes.PARSD(1), prior ? 2.53321 : 3.08848, 1e-3);
    EXPECT_NEAR(r.pes.PARCORR(0, 1), prior ? -.96439 : -.96789, 1e-5);
    static std::string statistics[2];
    const std::string listing = r.files.listing();
    std::string own = listing.substr(listing.find("VARIANCE-COVARIANCE MATRIX"));
    if (form == 8) {
      EXPECT_EQ(own, statistics[1]);
    }
    statistics[prior] = own;
  }
}

TEST(Statistics, CriticalValues) {
  // From 30 to 40 the value falls by .021, from 2.042, so 35 gives 2.0315.
  const struct {
    int DOF;
    double t;
  } cases[] = {{1, 12.706}, {30, 2.042}, {31, 2.042 - .021 / 10}, {35, 2.0315}, {500, 1.96}, {10000, 1.96}};
  for (const auto& [DOF, t] : cases) EXPECT_NEAR(studentsT(DOF), t, 1e-9);
}

// Of ((2, 1), (1, 2)), for parameters that start with 1 and with the logarithm of 1: logarithms have the scale 1.
TEST(Statistics, Eigenvectors) {
  Regression r({}, 1);
  r.parameter("A", "HK", 1, 0);
  r.parameter("B", "VK", 1, 1);
  r.pes.VCOVMAT = SquareMatrix(2);
  r.pes.VCOVMAT.values = {2, 1, 1, 2};
  SPES1BAS6EIG(r.pes, r.sen, 1, r.parameters, r.files.units);
  EXPECT_FALSE(r.files.lists("THE SCALE OF PARAMETER")) << r.files.listing();
  EXPECT_TRUE(r.files.lists("EIGENVALUES\n\n       1.0000E+00   3.0000E+00\n"));
  // An eigenvector's sign is arbitrary, so both are accepted; 2.1213 is .70711 times the
  // eigenvalue 3.
  EXPECT_TRUE(r.files.lists("  0.70711      2.1213      3.0000") || r.files.lists(" -0.70711     -2.1213      3.0000"));
}

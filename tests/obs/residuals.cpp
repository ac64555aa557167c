/*
 * Checks the residual statistics and listing of the observation process against figures worked out
 * by hand. In each test, observations and simulated values go through SOBS1BAS6OH, which returns
 * the sums of squares, the runs, the weighted residuals and the indices used. Some tests pass that
 * result on to OBS1BAS6ORDRES, so it has to be computed first. What is printed is looked up in the
 * listing or read back from files named after OUTBASE.
 */
#include "obs/residuals.h"

#include <cmath>

#include "files.h"
#include "obs/residualanalysis.h"

namespace {

// Heads measured as 0, with these residuals.
struct Heads {
  Observations obs;
  std::unique_ptr<SimulatedValues> simulated;

  // Each residual is passed as the observed value with a statistic of 1, so with simulated values
  // of 0 the weighted residual equals the number given.
  explicit Heads(const std::vector<double>& residuals, const std::string& base = "NONE") {
    obs.OUTBASE = base;
    for (const double r : residuals) {
      obs.heads.push_back({});
      // Names count from H1, since ND() is read before the observation is added; ten blanks pad a
      // one-digit name to 12 characters.
      addObservation({"H" + std::to_string(obs.ND() + 1) + std::string(10, ' '), static_cast<Real>(r), 1, {1, 0, 1}},
                     obs);
    }
    obs.NH = obs.ND();
    // Built last, because it is constructed from the observations and they must all be present.
    simulated = std::make_unique<SimulatedValues>(obs);
  }
};

TEST(Residuals, StatisticsOfFive) {
  Files files;
  Heads h({1, -1, 2, -2, .5}, files.path("out"));
  const Residuals all = SOBS1BAS6OH(h.obs, *h.simulated, {}, true, files.units);
  // 1 + 1 + 4 + 4 + .25.
  EXPECT_DOUBLE_EQ(all.SSWR.observations, 10.25);
  EXPECT_EQ(all.runs, 5);
  // 3.4 runs are expected, with a standard deviation of .916515.
  EXPECT_TRUE(files.lists("RUNS STATISTIC VALUE OF      1.20")) << files.listing();
  EXPECT_TRUE(files.lists("MAY INDICATE TOO MANY RUNS"));
  EXPECT_FALSE(files.lists("MAY INDICATE TOO FEW RUNS"));

  std::istringstream normal(files.read("out._nm"));
  // Sorted residuals are paired with normal deviates at probabilities (i + .5) / 5, that is .1,
  // .3, .5, .7 and .9.
  const double weighted[] = {-2, -1, .5, 1, 2}, deviates[] = {-1.281818, -.524566, 0, .524566, 1.281818};
  for (int i = 0; i < 5; ++i) {
    double w, z;
    std::string symbol, name;
    ASSERT_TRUE(normal >> w >> z >> symbol >> name);
    EXPECT_DOUBLE_EQ(w, weighted[i]);
    EXPECT_NEAR(z, deviates[i], 1e-6);
  }
  OBS1BAS6ORDRES(h.obs, all, files.units);
  EXPECT_TRUE(files.lists(" FOR OBSERVATIONS =    0.975")) << files.listing();
}

TEST(Residuals, OmittedOnesDoNotCount) {
  Files files;
  Heads h({3, 1, 3}, files.path("out"));
  h.simulated->omitted[1] = true;
  const Residuals all = SOBS1BAS6OH(h.obs, *h.simulated, {}, true, files.units);
  EXPECT_DOUBLE_EQ(all.SSWR.observations, 18);
  // Indices keep their place in the full list, so the gap at 1 remains.
  EXPECT_EQ(all.OBSUSED, (std::vector<int>{0, 2}));
  EXPECT_TRUE(files.lists("1.00         OMITTED")) << files.listing();
  const std::string residuals = files.read("out._r");
  EXPECT_EQ(std::count(residuals.begin(), residuals.end(), '\n'), 2);
}

// A perfect model, and one of which nothing can be observed.
TEST(Residuals, NothingToDivideBy) {
  // First all residuals are 0, then none are left; either way a ratio would be 0 / 0.
  for (const bool omitted : {false, true}) {
    Files files;
    Heads h({0, 0, 0});
    h.simulated->omitted.assign(3, omitted);
    OBS1BAS6ORDRES(h.obs, SOBS1BAS6OH(h.obs, *h.simulated, {}, true, files.units), files.units);
    EXPECT_FALSE(files.lists("NaN") || files.lists("Inf")) << files.listing();
    EXPECT_TRUE(files.lists("COULD NOT CALCULATE THE CORRELATION")) << files.listing();
  }
}

// What is known of parameters stands behind the observations.
TEST(Residuals, PriorInformation) {
  Files files;
  Heads h({1, -1}, files.path("out"));
  PriorResiduals prior;
  // E1 gives (5 - 4.5) * 2 = 1. E2 is held in logarithms: 0 - log(2), listed as 1 and 2.
  prior.equations = {{"E1", 7, 5, 4.5, 2, false, 10, 9, 1}, {"E2", 8, 0, std::log(2), 1, true, 1, 2, -std::log(2)}};
  prior.correlated = {{"P", 9, -25, -20, 0, false, -5, -4, -1}};
  const Residuals all = SOBS1BAS6OH(h.obs, *h.simulated, prior, true, files.units);
  EXPECT_DOUBLE_EQ(all.SSWR.observations, 2);
  // The heads give 2, E1 and P add 1 each, and E2 adds log(2) squared.
  EXPECT_DOUBLE_EQ(all.SSWR.withPrior, 4 + std::log(2) * std::log(2));
  EXPECT_EQ(all.OBSUSED, (std::vector<int>{0, 1, 2, 3, 4}));
  EXPECT_EQ(all.runs, 4) << "+ - + - -";
  EXPECT_TRUE(files.lists(" E1  0.500E+01  0.450E+01  0.500E+00   2.00       1.00")) << files.listing();
  EXPECT_TRUE(files.lists(" E2  0.100E+01  0.200E+01 -0.693E+00   1.00")) << "shown as values, not as logarithms";
  std::istringstream values(files.read("out._os"));
  std::string line, last;
  while (std::getline(values, line)) last = line;
  EXPECT_EQ(last, "  -20.00000       -25.00000         9  P    -1.000000    ");
  OBS1BAS6ORDRES(h.obs, all, files.units);
  EXPECT_TRUE(files.lists("ORDERED WEIGHTED RESIDUALS\n NUMBER OF RESIDUALS INCLUDED:         5")) << files.listing();
  // P's share of the sum of squares is 1 / 4.48045, or 22.32 percent.
  EXPECT_TRUE(files.lists(" P          *   -1.00        22.32     |  H1"));
}

// Covariances weight each residual with those that are correlated with it.
TEST(Residuals, CorrelatedFlows) {
  Files files;
  Observations obs;
  SquareMatrix covariance(2);
  // The determinant is 35, so the inverse is {9, -1, -1, 4} / 35.
  covariance.values = {4, 1, 1, 9};
  obs.weights.add(covariance);
  obs.weights.OBSFULLCOV = true;
  obs.IPRN = -1;
  SOBS1BAS6WCM(obs, files.units);
  for (const Real r : {Real{3}, Real{-2}}) addObservation({"Q           ", r, 1, {1, 0, 1}}, obs);
  obs.flowFiles.push_back({.boundary = BoundaryKind::River, .flows = 2, .IOWTQ = true, .count = 2});
  SimulatedValues simulated(obs);
  const Residuals all = SOBS1BAS6OH(obs, simulated, {}, true, files.units);
  EXPECT_NEAR(all.SSWR.observations, (9 * 9. + 2 * 6 + 4 * 4.) / 35, 1e-6);  // r' W r
  // The factors are the first row of the symmetric square root of that inverse, .5059568 and
  // -.0339202; the second residual is -2, hence the plus.
  EXPECT_NEAR(all.weighted[0], 3 * .5059568 + 2 * .0339202, 1e-6);
  simulated.omitted[1] = true;
  // Omitting the second flow drops its term but keeps the factor of the full matrix; a variance of
  // 4 alone would give 3 * .5.
  EXPECT_NEAR(SOBS1BAS6OH(obs, simulated, {}, true, files.units).weighted.at(0), 3 * .5059568, 1e-6);
  EXPECT_TRUE(files.lists("DISCONNECTED"));
}

}  // namespace

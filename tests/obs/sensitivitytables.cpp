/*
 * Checks OBS1BAS6ST, which scales the sensitivities of observations to parameters, against values
 * worked out by hand. Observations and parameters are set up first, the weights are inverted, and
 * one call then yields the composite sensitivities, the data sets that begin with OUTBASE and the
 * listing. The data sets are read back from the disk. The second test names a place where they
 * can't be written.
 */
#include "obs/sensitivitytables.h"

#include "files.h"

namespace {

Parameters::Parameter parameter(int number) {
  Parameters::Parameter p;
  p.PARNAM = "P" + std::to_string(number);
  p.PARTYP = "HK";
  p.B = static_cast<Real>(number);
  return p;
}

}  // namespace

// Two heads with a variance of 4, of which one is omitted, and two flows with covariances. Six parameters: one of them is
// estimated as its logarithm, one is smaller than its BSCAL.
TEST(SensitivityTables, ScalesAndBlocks) {
  Files files;
  Observations obs;
  obs.OUTBASE = files.path("out");
  obs.OBSSCALE = 3;
  obs.OBSALLFILES = true;
  for (const char* name : {"H1          ", "H2          ", "Q1          ", "Q2          "}) {
    if (name[0] == 'H') obs.heads.emplace_back().OBSWT = .25;
    addObservation({name, 10, 7, {1, 0, 1}}, obs);
  }
  obs.NH = 2;
  SquareMatrix covariance(2);
  covariance.values = {4, 1, 1, 9};
  obs.weights.add(covariance);
  obs.weights.OBSFULLCOV = true;
  obs.weights.invert(files.units);
  SimulatedValues simulated(obs);
  simulated.omitted[1] = true;

  std::vector<Parameters::Parameter> parameters;
  for (int p = 1; p <= 6; ++p) parameters.push_back(parameter(p));
  std::vector<SoughtParameter> sought;
  // Pointers into parameters are kept here, so that vector must be complete before this loop and
  // must not grow after it.
  for (const auto& p : parameters) sought.push_back({.parameter = &p, .LN = p.B == 2, .BSCAL = p.B == 3 ? Real(30) : Real(.1)});
  // P2 has 1 in place of its value 2 because of its logarithm; P3 has its BSCAL of 30, as its
  // value 3 is smaller. The others have B.
  const double scales[] = {1, 1, 30, 4, 5, 6};

  ObservationSensitivities S(6, 4);
  // Sensitivities are alike for the six parameters, so that the columns differ by their scales
  // alone.
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 6; ++j) S(j, i) = i + 1;
  const std::vector<double> composite = OBS1BAS6ST(obs, simulated, sought, S, 5, files.units.GLOBAL, files.units);

  // The root of the inverse covariance matrix has .5059568, -.0339202 and .3363557.
  const double dimensionless[] = {.5, 0, 3 * .5059568 - 4 * .0339202, 4 * .3363557 - 3 * .0339202};
  double squares = 0;
  for (const double d : dimensionless) squares += d * d;
  // The omitted H2 adds 0 to the sum, yet counts in the 4: .25 + 0 + 1.910 + 1.547 is 3.707, and
  // the root of its quarter is .963.
  for (int j = 0; j < 6; ++j) EXPECT_NEAR(composite[j], scales[j] * std::sqrt(squares / 4), 1e-6 * scales[j]);

  const auto row = [&](const std::string& suffix, int i) {
    std::istringstream lines(files.read("out" + suffix));
    std::string line;
    // A heading stands above the rows: i = 0 reads two lines and keeps the second.
    for (int n = 0; n <= i + 1; ++n) std::getline(lines, line);
    std::istringstream words(line.substr(20));
    std::vector<double> values;
    for (double x; words >> x;) values.push_back(x);
    return values;
  };
  for (int i = 0; i < 4; ++i) {
    ASSERT_EQ(row("._sd", i).size(), 6u);
    for (int j = 0; j < 6; ++j) {
      EXPECT_NEAR(row("._sd", i)[j], scales[j] * dimensionless[i], 1e-6 * scales[j]) << i << " " << j;
      EXPECT_NEAR(row("._s1", i)[j], i == 1 ? 0 : scales[j] * (i + 1) / 100, 1e-9) << i << " " << j;
      // Unscaled values keep the 2 of the omitted H2, which the other two tables show as 0.
      EXPECT_EQ(row("._su", i)[j], i + 1);
    }
  }
  EXPECT_TRUE(files.lists("PARAMETER-ESTIMATION ITERATION     5"));
  // The 3.00 is the scale 6 of P6 times the root .5 of the weight times the sensitivity 1.
  EXPECT_TRUE(files.lists("         PARAMETER:   P6\n OBS #  OBSERVATION\n     1  H1              3.00")) << files.listing();
  EXPECT_TRUE(files.lists("FOR PARAMETER(S):\n     P3\n"));
}

// Data sets that can't be written turn off the later ones, too.
TEST(SensitivityTables, NoPlaceForDataSets) {
  Files files;
  Observations obs;
  obs.OUTBASE = files.path("missing/out");
  obs.heads.push_back({});
  addObservation({"H           ", 10, 7, {1, 0, 1}}, obs);
  obs.NH = 1;
  const Parameters::Parameter p = parameter(1);
  const std::vector<SoughtParameter> sought = {{.parameter = &p}};
  OBS1BAS6ST(obs, SimulatedValues(obs), sought, ObservationSensitivities(1, 1), 1, files.units.GLOBAL, files.units);
  EXPECT_FALSE(obs.writesDataSets());
  EXPECT_TRUE(files.lists("NO OBSERVATION-SENSITIVITY OUTPUT FILES"));
}

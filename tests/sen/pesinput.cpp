/*
 * Checks how the input of a parameter estimation is read, from lines of text to a Pes with its
 * prior information, and then the factor SENSCONVMULT and critical values of F. Input holds the
 * parameters and builds the text; its read() calls PES1BAS6AL before PES1BAS6RP, as the second
 * fills the object that the first returns. Wrong input has to throw Stop and leave its message in
 * the listing.
 */
#include <cmath>

#include "files.h"
#include "sen/pes.h"

namespace {

// Three parameters: HK_1 and Q, and T, which is estimated by its logarithm.
struct Input {
  Files files;
  Sen sen;
  Parameters parameters;

  Input() {
    for (const auto& [name, LN] : {std::pair{"HK_1", 0}, {"T", 1}, {"Q", 0}}) {
      parameters.table.emplace_back().PARNAM = name;
      parameters.table.back().PARTYP = "HK";
      parameters.table.back().B = 1;
      // The size before the next line adds its entry is that entry's index, so IESTLIST becomes 0,
      // 1, 2.
      sen.IESTLIST.push_back(static_cast<int>(sen.list.size()));
      sen.list.push_back({.ISENS = 1, .LN = LN});
    }
  }

  // The counts tell how many names of parameters, single prior values and prior equations follow.
  // Callers append those lines, so "0 0 1" wants one equation.
  static std::string items(const std::string& counts, const std::string& method = "0 -1 1 0 0 0 .001 1.5") {
    return "# comment\n10 2. .01 0\n" + method + "\n1 0 0\n0 0 0\n" + counts + "\n";
  }
  std::unique_ptr<Pes> read(const std::string& text, int ND = 20) {
    Space space;
    auto pes = PES1BAS6AL(files.input(11, text), 3, space, files.units);
    PES1BAS6RP(*pes, sen, parameters, ND, files.units);
    return pes;
  }
  PriorInformation::Equation equation(const std::string& line) {
    return read(items("0 0 1") + line + "\n")->prior.equations.at(0);
  }
};

}  // namespace

TEST(Pes, PriorEquations) {
  const double ln10 = std::log(10);
  // The flag behind the number after STAT tells what it is: 0 a variance, 1 a standard deviation,
  // 2 a coefficient of variation, and 10 more if it belongs to the logarithm to the base 10. So .1
  // with flag 2 and a value of 5 gives (.1 * 5)^2 = .25. For T, a plain deviation of 2 from 5
  // becomes ln(1 + (2/5)^2) = ln 1.16. PRM has the order HK_1, T, Q.
  const struct {
    const char* line;
    std::vector<double> PRM;
    double value, variance;
  } cases[] = {{"E1 10.0 = 2.0 * HK_1 - Q STAT 1.0 1 3", {2, 0, -1}, 10, 1},
               {"E1 1.5E2 = - 1.5E2 * q + hk_1 STAT 4 0 3", {1, 0, -150}, 150, 4},
               {"E1,5.0,=,HK_1,STAT,.1,2,3", {1, 0, 0}, 5, .25},
               {"E1 -25. = Q STAT .2 2 3", {0, 0, 1}, -25, 25},
               {"E1 5.0 = T STAT .3 10 3", {0, 1, 0}, std::log(5), .3 * ln10 * ln10},
               {"E1 5.0 = T STAT .3 11 3", {0, 1, 0}, std::log(5), .09 * ln10 * ln10},
               {"E1 100. = T STAT .3 12 3", {0, 1, 0}, std::log(100), .36 * ln10 * ln10},
               {"E1 5.0 = T STAT 2. 1 3", {0, 1, 0}, std::log(5), std::log(1.16)},
               {"E1 5.0 = T STAT .4 2 3", {0, 1, 0}, std::log(5), std::log(1.16)}};
  for (const auto& c : cases) {
    const PriorInformation::Equation e = Input().equation(c.line);
    EXPECT_EQ(e.EQNAM, "E1        ");
    EXPECT_EQ(e.PRM, c.PRM) << c.line;
    EXPECT_NEAR(e.value, c.value, 1e-6) << c.line;
    EXPECT_NEAR(e.WTPRI * c.variance, 1, 1e-6) << c.line;
    EXPECT_EQ(e.PLOTSYM, 3);
  }
}

// The same knowledge as a matrix of variances, of logarithms to the base 10 where the parameter is estimated by its
// own.
TEST(Pes, CorrelatedPriorInformation) {
  const double ln10 = std::log(10), value = std::log(.5);
  for (const bool relative : {false, true}) {
    const auto pes = Input().read(Input::items("0 2 0") + "Q -25. 1\nT .5 2\n" +
                                  (relative ? "1\n.2 .5\n.5 .1\n" : "0\n25. .3\n.3 .04\n"));
    const PriorInformation& prior = pes->prior;
    const double s = .1 * std::abs(value);
    // A relative matrix has coefficients of variation on its diagonal and correlations beside it:
    // .2 of 25 is a deviation of 5, so a is 25 either way. Otherwise the base 10 brings a factor
    // ln 10, once in the covariance b and twice in the variance d.
    const double a = 25, b = relative ? .5 * 5 * s : .3 * ln10, d = relative ? s * s : .04 * ln10 * ln10;
    EXPECT_NEAR(prior.values[1].PRIORVAL, value, 1e-7);
    EXPECT_NEAR(prior.PRIORLOGDET, std::log(a * d - b * b), 1e-6);
    EXPECT_NEAR(prior.WTPRIC(0, 1), -b / (a * d - b * b), 1e-5);
    EXPECT_NEAR(prior.WTPRIC(1, 1), a / (a * d - b * b), 1e-3);
  }
}

TEST(Pes, Mistakes) {
  const struct {
    std::string text, message;
    int ND = 20;
  } cases[] = {
      {"-1 2. .01 0\n", "MAX-ITER IS LESS THAN ZERO"},
      {"5 0. .01 0\n", "MAX-CHANGE MUST BE > 0"},
      {Input::items("0 0 0", "3"), "IBEFLG MUST BE 0, 1, OR 2"},
      {Input::items("0 0 0", "0 1"), "MAX-ITER MUST BE SET TO 0 WHEN IYCFLG > 0"},
      {Input::items("0 0 0"), "NUMBER OF OBSERVATIONS MUST BE GREATER", 3},
      {Input::items("1 0 0") + "HK_2\n", "PARAMETER NAME \"HK_2\" NOT DEFINED"},
      {Input::items("0 0 1"), "END-OF-FILE REACHED"},
      {Input::items("0 0 1") + "E1 1. HK_1 STAT 1. 0 1\n", "\"=\" SYMBOL NOT FOUND"},
      {Input::items("0 0 1") + "E1 1. = 2. HK_1 STAT 1. 0 1\n", "\"*\" SYMBOL NOT FOUND"},
      {Input::items("0 0 1") + "E1 1. = HK_1 +\n", "\"STAT\" SYMBOL NOT FOUND"},
      {Input::items("0 0 1") + "E1 1. = STAT 1. 0 1\n", "PARAMETER NAME \"STAT\""},
      {Input::items("0 0 1") + "E1 1. = HK_1 + T STAT 1. 0 1\n", "AND MORE THAN ONE PARAMETER"},
      {Input::items("0 0 1") + "E1 1. = HK_1 STAT 1. 10 1\n", "STAT-FLAG MUST BE 0, 1, OR 2."},
      {Input::items("0 0 1") + "E1 0. = T STAT 1. 0 1\n", "BOTH VALUES MUST BE > 0"},
      {Input::items("0 0 1") + "E1 0. = Q STAT 1. 2 1\n", "EVALUATES AS ZERO"},
      {Input::items("0 0 1") + "E1 1. = Q STAT -1. 0 1\n", "EVALUATES AS NO POSITIVE NUMBER"},
      {Input::items("0 2 0") + "X 1. 1\nT -1. 1\n0\n1. 0.\n0. 1.\n", "\"X         \" IN ITEM 7 IS NOT DEFINED"},
      {Input::items("0 2 0") + "X 1. 1\nT -1. 1\n0\n1. 0.\n0. 1.\n", "VALUE MUST BE > 0 FOR PRIOR    2"},
      {Input::items("0 2 0") + "Q 1. 1\nT 1. 1\n0\n1. 2.\n2. 1.\n", "IS NOT POSITIVE DEFINITE"},
  };
  for (const auto& c : cases) {
    // Each case has its own listing, so a message can't come from an earlier one. Two cases share
    // one text and expect both its messages, so reading must go on past the first mistake.
    Input in;
    EXPECT_THROW(in.read(c.text, c.ND), Stop) << c.message;
    EXPECT_TRUE(in.files.lists(c.message)) << in.files.listing();
  }
}

// MAX-ITER 0 with IYCFLG 1 becomes one iteration that hardly moves the values, with a TOL that
// lets it pass as converged.
TEST(Pes, OneForcedIteration) {
  const auto pes = Input().read("0\n0 1\n1\n0\n0\n");
  EXPECT_EQ(pes->MAXITER, 1);
  EXPECT_EQ(pes->MAXCHANGE, 1e-6);
  EXPECT_EQ(pes->TOL, 1e35);
  EXPECT_EQ(pes->RMAR, .001);
}

TEST(Pes, CriteriaFollowTheDamping) {
  Input in;
  const auto pes = in.read(Input::items("0 0 0"));
  const struct {
    double FCONV, DAMP, factor;
  } cases[] = {{1, 1, 1000}, {.01, 1, 10}, {.0099, 1, 1}, {.1, .5, 50}, {0, 1, 50}};
  // One pes and one sen serve all cases, so their order counts: the last one, with FCONV 0,
  // expects the 50 of the case before it.
  for (const auto& [FCONV, DAMP, factor] : cases) {
    pes->FCONV = FCONV;
    pes->DAMP = DAMP;
    PES1BAS6CK(*pes, in.sen, in.parameters, false, 2, 0, in.files.units);
    EXPECT_NEAR(in.sen.SENSCONVMULT, factor, 1e-4);
  }
}

TEST(Pes, FDistribution) {
  // Between tabled degrees of freedom the value is interpolated: 16060 lies halfway from 120 to
  // 32000, which gives 3.88 between 3.92 and 3.84.
  const struct {
    int NU1, NU2;
    double F;
  } cases[] = {{1, 1, 161.4},
               {2, 1, 199.5},
               {40000, 1, 254.3},
               {1, 40000, 3.84},
               {40000, 40000, 1},
               {3, 7, 4.35},
               {10, 10, 2.98},
               {11, 5, 4.71},
               {8, 30, 2.27},
               {120, 120, 1.35},
               {3, 40000, 2.60},
               {5, 35, (2.53 + 2.45) / 2},
               {1, 16060, 3.92 - .08 * (16060 - 120.) / (32000 - 120)}};
  for (const auto& [NU1, NU2, F] : cases) EXPECT_NEAR(SPES1BAS6FSTAT(NU1, NU2), F, 1e-9) << NU1 << ", " << NU2;
}

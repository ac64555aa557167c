/*
 * Builds small input decks, runs the simulator on them and checks its exit code, screen text,
 * listing and the tables it leaves. A test takes a set of input texts, changes some of them, turns
 * them into a model with a folder of its own, and may then overwrite single input files before it
 * runs. Expected numbers come from closed forms of the heads, or from a run with known values
 * whose heads then serve as measurements. Texts must be changed before the model is made from
 * them, since they are put together at that moment. Some tests run the same folder twice on
 * purpose, to see what the second run reads or removes.
 */
#include <cmath>
#include <sstream>

#include "models/model.h"

// Whole estimations. The model is a row of 11 cells between two canals with recharge R on all of them, so that heads
// are 50 + 5 R (i - 1) (11 - i) × 100 / K for a conductivity of K.

namespace {

// The input texts of one run, with defaults that make a complete estimation of the recharge alone.
// Tests overwrite whole strings or parts of them, so each string has to keep the line structure
// that its package expects.
struct Deck {
  std::string LPF = "0 -999. 0\n0\n0\n1.\n0\n0\nCONSTANT 10.\nCONSTANT 1.\n";
  std::string WEL;
  std::string SEN = "1 0 0 1\n0 0 0 0\nRCHP 1 0 1.0E-3 1.0E-4 1.0E-2 1.0E-5\n";
  // Recharge of 0.0012 would give rises of 800 R = 0.96, 1250 R = 1.50 and 1050 R = 1.26 at cells
  // 3, 6 and 8. Each head here is 0.01 away from that, so a residual remains and the statistics
  // have something to work on.
  std::string HOB =
      "3 0 0\n1.0 1.0\nH3 1 1 3 1 0. 0. 0. 50.97 0.01 1 1\nH6 1 1 6 1 0. 0. 0. 51.49 0.01 1 1\n"
      "H8 1 1 8 1 0. 0. 0. 51.27 0.01 1 1\n";
  // The first string holds the greatest number of iterations, the limit for a change, TOL as a
  // fraction (0.01 is 1 percent) and the change of the sum of squares that counts as rest.
  std::string iterations = "10 2.0 0.01 0.0", method = "0 -1 0 0 0 0.0 0.001 1.5 0", output = "1 0 0",
              end = "0.0 0.0 0", counts = "0 0 0\n";

  // Joins the items in the order in which they are read. All but the last get their line end here;
  // counts brings its own, because it may run over several lines when there is prior information.
  std::string PES() const { return iterations + "\n" + method + "\n" + output + "\n" + end + "\n" + counts; }
  // Takes the texts as they are now; later changes to the deck don't reach the model. A test that
  // needs another input file after this overwrites it by its name in small letters, such as
  // pes.txt. The name keeps the folders of the tests apart.
  Model model(const std::string& name) const {
    Model m("estimation-" + name);
    m.package("DIS", "1 1 11 1 4 2\n0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 10.\nCONSTANT 0.\n1. 1 1. SS\n");
    // The cells with -1 at both ends are the canals, held at the starting head of 50.
    m.package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1 -1\n999.\nCONSTANT 50.\n");
    m.package("LPF", LPF).package("PCG", "50 30 1\n1E-8 1E-6 1. 2 0 0 1.\n");
    m.package("RCH", "PARAMETER 1\n1 0\nRCHP RCH 1.0E-3 1\nNONE ALL\n1\nRCHP\n");
    // Without a well the package isn't named at all, so an empty text means no well rather than an
    // empty file.
    if (!WEL.empty()) m.package("WEL", WEL);
    m.package("SEN", SEN).package("OBS", "xout 3 ALLFILES\n").package("HOB", HOB).package("PES", PES());
    return m;
  }
};

// With a well in cell 4, whose rate is estimated, too.
Deck withWell() {
  // With R = 0.001 and Q = -20 the heads of cells 2, 3, 6 and 8 would be 50.31, 50.52, 50.95 and
  // 50.87. The data differ from these by 0.01 or 0.02, so the estimate comes out near those values
  // but not at them.
  Deck d;
  d.WEL = "PARAMETER 1 1\n1 0\nWELP Q -10. 1\n1 1 4 1.\n0 1\nWELP\n";
  // Recharge comes first, so path() returns the recharge and not the rate of the well.
  d.SEN = "2 0 0 2\n0 0 0 0\nRCHP 1 0 1.0E-3 1.0E-4 1.0E-2 1.0E-5\nWELP 1 0 -10. -100. -1. 1.\n";
  d.HOB = "4 0 0\n1.0 1.0\n";
  for (const char* head : {"H2 1 1 2 1 0. 0. 0. 50.30", "H3 1 1 3 1 0. 0. 0. 50.53", "H6 1 1 6 1 0. 0. 0. 50.93",
                           "H8 1 1 8 1 0. 0. 0. 50.88"})
    d.HOB += std::string(head) + " 0.01 1 1\n";
  return d;
}
// Adds the effects of recharge and well, which is exact because the thickness doesn't depend on
// the head. Neighbouring cells exchange 100 per unit of head, and ten such steps lie between the
// canals, hence the 1000. For i = 2, R = 0.001 and Q = -10 it gives 50 + 0.45 - 0.07 = 50.38. Q is
// negative for pumping.
double headWithWell(int i, double R, double Q) {
  return 50 + 50 * R * (i - 1) * (11 - i) + Q * (std::min(i, 4) - 1) * (11 - std::max(i, 4)) / 1000;
}

// The conductivity is estimated; the data are exact for 10.
Deck conductivity(double start, int LN) {
  Deck d;
  d.LPF = "0 -999. 1\n0\n0\n1.\n0\n0\nHKP HK 5. 1\n1 NONE ALL\n0\nCONSTANT 1.\n";
  // std::to_string writes six decimals, enough for the starts used here; a very small one would
  // become 0.
  d.SEN = "1 0 0 1\n0 0 0 0\nHKP 1 " + std::to_string(LN) + " " + std::to_string(start) + " 1. 100. 1.E-3\n";
  d.HOB =
      "3 0 0\n1.0 1.0\nH3 1 1 3 1 0. 0. 0. 50.8 0.01 1 1\nH6 1 1 6 1 0. 0. 0. 51.25 0.01 1 1\n"
      "H8 1 1 8 1 0. 0. 0. 51.05 0.01 1 1\n";
  return d;
}

// The values of the first parameter in all passes.
std::vector<double> path(const Model& m) {
  std::istringstream in(m.read("xout._pa"));
  std::string line;
  std::getline(in, line);
  std::getline(in, line);
  std::vector<double> values;
  int pass;
  for (double value; in >> pass >> value;) values.push_back(value);
  return values;
}

// The tolerance is relative, so an expected value of 0 would have to be met exactly. A wrong
// number of values ends this function but not the test that called it. Failures are labelled with
// the pass, counted from 1.
void expectValues(const std::vector<double>& found, const std::vector<double>& values, double tolerance) {
  ASSERT_EQ(found.size(), values.size());
  for (std::size_t i = 0; i < values.size(); ++i)
    EXPECT_NEAR(found[i], values[i], tolerance * std::abs(values[i])) << i + 1;
}

void expectLines(const Model& m, std::initializer_list<const char*> lines) {
  for (const char* line : lines) EXPECT_TRUE(m.lists(line)) << line;
}

}  // namespace

TEST(Estimation, OfALinearModel) {
  for (const std::string program : {"simulator", "simulator-r4"}) {
    Model m = Deck().model("linear");
    ASSERT_EQ(m.run(program), 0) << m.screen;
    // Heads are linear in R, so the first step lands on the least-squares solution: (800 × 0.97 +
    // 1250 × 1.49 + 1050 × 1.27) / (800² + 1250² + 1050²) = 3972 / 3305000 = 0.00120182. That step
    // changes R by 20 percent, more than TOL, so a second iteration is needed to find that nothing
    // moves any more.
    expectValues(path(m), {.001, .00120182, .00120182}, program == "simulator" ? 1e-5 : 1e-4);
    expectLines(m,
                {"  RCHP           1.04", "     2  H6             0.125E-01",
                 "*** PARAMETER ESTIMATION CONVERGED BY SATISFYING THE TOL",
                 "  ITERATIONS----------------------------- =       2", "ITERATION    3 OF PARAMETER-ESTIMATION LOOP"});
    if (program == "simulator")
      expectLines(m, {"  CALCULATED ERROR VARIANCE-------------- =  1.4455", "  BIC STATISTIC---- = -18.128"});
  }
}

TEST(Estimation, EndsWhenTheSumOfSquaresIsAtRest) {
  Deck d;
  // No change is smaller than a negative TOL, so that the other criterion has to end the run. The
  // sum of squares falls from pass 1 to pass 2 and is the same in passes 3 and 4, which makes the
  // two iterations at rest.
  d.iterations = "10 2.0 -1. .01";
  Model m = d.model("sosc");
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_EQ(path(m).size(), 4);
  expectLines(m, {"HAS NOT CHANGED 1.0000 PERCENT IN 2 ITERATIONS", "SATISFYING THE SOSC CRITERION", "=       4"});
  EXPECT_FALSE(m.lists("ITERATION    5 OF"));
}

// Prior information in its two forms.
TEST(Estimation, WithPriorInformation) {
  std::string statistics[2];
  for (const int form : {7, 8}) {
    Deck d = withWell();
    // Both texts say that the rate is -25 with a variance of 25: the first as an equation with its
    // statistic, the second as a list of values followed by a matrix with one entry.
    d.counts = form == 8 ? "0 0 1\nPQ -25.0 = WELP STAT 25.0 0 1\n" : "0 1 0\nWELP -25.0 1\n0\n25.0\n";
    Model m = d.model("prior");
    ASSERT_EQ(m.run(), 0) << m.screen;
    // The prior value pulls the recharge from 0.00099915, which the heads alone would give, to
    // 0.0010051630.
    EXPECT_NEAR(path(m).back(), 1.0051630e-3, 1e-9);
    const std::string listing = m.listing();
    const std::size_t from = listing.find("VARIANCE-COVARIANCE MATRIX"), to = listing.find("BIC STATISTIC");
    // The 35 characters after the start of the last label take in its number, too. Both forms must
    // print the same text from the matrix up to there, not just similar values.
    statistics[form == 8] = listing.substr(from, to - from + 35);
    // Four heads and one prior value less two parameters leave 3 degrees of freedom: 7.4733 / 3 =
    // 2.4911.
    expectLines(m, {"(WITH PARAMETERS)  7.4733", "  CALCULATED ERROR VARIANCE-------------- =  2.4911",
                    "WELP           -0.96"});
  }
  EXPECT_EQ(statistics[0], statistics[1]);
}

// Rises go with 1 / K, so a step can be written down. For the logarithm K becomes K exp(1 - K/10):
// 5 × exp(0.5) = 8.24361. For K itself it becomes K (2 - K/10): 5 × 1.5 = 7.5, then 7.5 × 1.25 =
// 9.375. Each path ends once a step changes K by less than 1 percent.
TEST(Estimation, OfANonlinearModel) {
  const struct {
    int LN;
    std::vector<double> values;
  } cases[] = {{1, {5, 8.24361, 9.82645, 9.99848, 10, 10}}, {0, {5, 7.5, 9.375, 9.96094, 9.99985, 9.99985}}};
  for (const auto& [LN, values] : cases) {
    Model m = conductivity(5, LN).model("nonlinear");
    ASSERT_EQ(m.run(), 0) << m.screen;
    std::vector<double> found = path(m);
    // The file has one row less than the tables above, which name the final value twice.
    found.push_back(found.back());
    expectValues(found, values, 1e-5);
  }
}

TEST(Estimation, EndsWithTheLastIteration) {
  Deck d = conductivity(5, 1);
  d.iterations = "2 2.0 0.01 0.0";
  Model m = d.model("limit");
  ASSERT_EQ(m.run(), 1) << m.screen;
  EXPECT_NE(m.screen.find("did not converge in 2 iterations"), std::string::npos) << m.screen;
  EXPECT_NE(m.screen.find("change of 19 percent in HKP; TOL is 1 percent"), std::string::npos) << m.screen;
  // The value between them, 8.24361, has no row. The step from it to 9.82645 is the change of 19
  // percent that the message tells.
  expectValues(path(m), {5, 9.82645}, 1e-5);  // the last row holds the final values
  expectLines(m, {"MAXIMUM NUMBER OF PARAMETER ESTIMATION ITERATIONS EXCEEDED"});
  EXPECT_FALSE(m.lists("VARIANCE-COVARIANCE"));
  // No residuals table is left behind, because the values aren't an accepted result.
  EXPECT_FALSE(std::filesystem::exists(m.folder / "xout._rs"));
  EXPECT_NE(m.read("xout._b").find("FINAL PARAMETER ESTIMATES:\nHKP           1    1    9.82645"), std::string::npos);
}

// K becomes K (2 - K/10): nearly nothing.
TEST(Estimation, TellsWhatMadeItWorse) {
  // 19.99 × (2 - 1.999) = 0.01999, which the message rounds to 0.02, as it rounds the start to 20.
  // The limits of 1 and 100 in the SEN text don't hold the value back.
  Deck d = conductivity(19.99, 0);
  d.iterations = "3 2.0 0.01 0.0";
  Model m = d.model("worse");
  EXPECT_EQ(m.run(), 1);
  EXPECT_NE(m.screen.find(" in iteration 1, which changed HKP from 20 to 0.02.\n Where cells went dry a wetter first guess helps"),
            std::string::npos) << m.screen;
}

// Tables that this run would have written, had it found a result.
TEST(Estimation, LeavesNoTablesOfAnotherRun) {
  Model m = withWell().model("stale");
  ASSERT_EQ(m.run(), 0) << m.screen;
  // Looks into the folder at each call, so the same function serves after both runs.
  const auto there = [&](const char* suffix) { return std::filesystem::exists(m.folder / (std::string("xout._") + suffix)); };
  for (const char* table : {"pc", "rs", "mv", "mc", "y0", "pa"}) EXPECT_EQ(there(table), table != std::string("y0")) << table;
  Deck other = withWell();
  // One iteration can't be enough: it takes the rate of the well from -10 to about -20, a change
  // far above TOL.
  other.iterations = "1 2.0 0.01 0.0";
  m.file("pes.txt", other.PES());
  EXPECT_EQ(m.run(), 1);
  for (const char* table : {"pc", "rs", "mv", "mc"}) EXPECT_FALSE(there(table)) << table;
  // The path of the values and the observations with their simulated equivalents are still written
  // by a run that fails, as they help to see why.
  EXPECT_TRUE(there("pa") && there("os"));
}

// No rain falls on the middle cell, whose bottom is higher than the canals. The better the ground conducts, the sooner it is dry.
TEST(Estimation, TellsWhatDryCellsLeaveOut) {
  Deck d = conductivity(5, 1);
  // The first line with a lone 0 is the type of the layer. The next line looks the same but is
  // another item, so the search has to start from the front.
  d.LPF.replace(d.LPF.find("\n0\n"), 3, "\n1\n");  // a water table
  Model m = d.model("dry");
  m.package("ZONE", "1\nWET\nINTERNAL 1 (FREE) -1\n5*1 0 5*1\n");
  m.file("rch.txt", "PARAMETER 1\n1 0\nRCHP RCH 1.0E-3 1\nNONE WET 1\n1\nRCHP\n");
  m.file("bas6.txt", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1 -1\n999.\nINTERNAL 1. (FREE) -1\n50. 9*55. 50.\n");
  // Cell 6 has its bottom at 51.6, above both the canals at 50 and its measured head of 51.25. It
  // starts wet at 55 and falls dry as the conductivity grows from 5 towards the data.
  m.file("dis.txt", "1 1 11 1 4 2\n0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 60.\nINTERNAL 1. (FREE) -1\n5*40. 51.6 5*40.\n1. 1 1. SS\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  const std::string omitted = "OBSERVATIONS THAT DON'T COUNT, SINCE THEIR CELLS ARE DRY: 1 OF 3\n";
  const std::size_t first = m.screen.find("WEIGHTED RESIDUALS:"), told = m.screen.find("\n   " + omitted);
  // The first simulation must not report a dry cell, so the message has to come after the second
  // sum of residuals. If the message were absent, told would be the largest number and this would
  // pass; the next check covers that.
  EXPECT_LT(m.screen.find("WEIGHTED RESIDUALS:", first + 1), told) << m.screen;
  EXPECT_NE(told, std::string::npos) << m.screen;
  expectLines(m, {("***WARNING***  " + omitted).c_str()});
}

// The upper layer rises from a valley to a hill. With the first values the hill is dry where its wells are, and nothing tells how well it
// conducts. It does once the rest of the model has come nearer.
TEST(Estimation, OfAHillThatIsDryAtFirst) {
  const auto model = [](const std::string& ISENALL, double K, double HILL) {
    const std::string start = "INTERNAL 1. (FREE) -1\n15. 9*50.\n";
    Model m("estimation-hill");
    m.package("DIS", "2 1 10 1 4 2\n0 0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 60.\nINTERNAL 1. (FREE) -1\n5*10. 5*25.\nCONSTANT 0.\n1. 1 1. SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1\nINTERNAL 1 (FREE) -1\n-1 9*1\n-999.\n" + start + start)
        .package("LPF", "0 -888. 2\n1 1\n0 0\n1. 1.\n0 0\n0 0\nK HK 1. 2\n1 NONE LAND 1\n2 NONE LAND 1\n"
                        "HILL HK 1. 2\n1 NONE LAND 2\n2 NONE LAND 2\n0\nCONSTANT 1.\n0\nCONSTANT 1.\n")
        .package("ZONE", "1\nLAND\nINTERNAL 1 (FREE) -1\n5*1 5*2\n")
        .package("RCH", "3 0\n1\nCONSTANT 2E-3\n")
        .package("PCG", "100 50 1\n1E-6 1E-3 1. 2 0 0 1.\n")
        .saveAll();
    // HILL stands before K because path() reads the first parameter.
    const std::string values = "HILL 1 1 " + std::to_string(HILL) + " .1 100 1E-9\nK 1 1 " + std::to_string(K) + " .1 100 1E-9\n";
    return m.package("SEN", "2 " + ISENALL + " 0 2\n0 0 0 0\n" + values);
  };
  // This run has no observations and no estimation. It simulates once with the true values, and
  // its heads in the upper layer become the measurements below.
  Model right = model("-1", 2, .7);
  ASSERT_EQ(right.run(), 0) << right.screen;
  const std::vector<double> heads = right.heads();
  std::string HOB = "7 0 0\n1. 1.\n";
  // Columns 7, 8 and 10 are on the hill, where the bottom is at 25 instead of 10. They are the 3
  // of 7 that don't count at first.
  for (const int column : {2, 3, 4, 5, 7, 8, 10})
    HOB += "H 1 1 " + std::to_string(column) + " 1 0. 0. 0. " + std::to_string(heads.at(column - 1)) + " .1 1 1\n";
  // Starts with conductivities about six times the true ones, which drain the hill. HILL has to
  // keep its 4 until K has fallen far enough to wet those cells again.
  Model m = model("0", 12, 4);
  m.package("OBS", "xout 0\n").package("HOB", HOB).package("PES", "20 2. .01 0.\n0 -1 0 0 0 0. .001 1.5 0\n1 0 0\n.08 0. 0\n0 0 0\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  expectLines(m, {"OBSERVATIONS THAT DON'T COUNT, SINCE THEIR CELLS ARE DRY: 3 OF 7",
                  "WHAT WAS MEASURED TELLS NOTHING ABOUT HILL NOW: IT KEEPS ITS VALUE"});
  EXPECT_NEAR(path(m).back(), .7, 1e-3) << m.read("xout._pa");
}

TEST(Estimation, NeedsAValueThatHasALogarithm) {
  // The line of HKP is the third of the SEN text, so the error has to name it before anything is
  // simulated.
  Model m = conductivity(0, 1).model("no-logarithm");
  EXPECT_EQ(m.run(), 1);
  EXPECT_NE(m.screen.find("Stopped while reading LINE 3 OF FILE \"sen.txt\""), std::string::npos) << m.screen;
}

TEST(Estimation, StopsWhenObservationsSayTooLittle) {
  Deck unused = withWell();
  // In cell 1 the head is fixed, so pumping there changes no head and its sensitivity is exactly
  // 0.
  unused.WEL = "PARAMETER 1 1\n1 0\nWELP Q -10. 1\n1 1 1 1.\n0 1\nWELP\n";  // in a canal
  Model m = unused.model("unused");
  EXPECT_EQ(m.run(), 1);
  expectLines(m, {"*** ERROR: COMPOSITE SCALED SENSITIVITY = 0.0 FOR PARAMETER \"WELP      \""});

  Deck same = withWell();  // both at the same place
  same.SEN = "2 0 0 2\n0 0 0 0\nWELQ 1 0 -5. -100. -1. 1.\nWELP 1 0 -10. -100. -1. 1.\n";
  // Both wells are in cell 4, one with a factor of 2. Heads depend on WELP + 2 WELQ alone, so one
  // column of sensitivities is twice the other. The SEN text lists WELQ first, and that order, not
  // the one here, makes WELP the parameter that is named.
  same.WEL = "PARAMETER 2 2\n2 0\nWELP Q -10. 1\n1 1 4 1.\nWELQ Q -10. 1\n1 1 4 2.\n0 2\nWELP\nWELQ\n";
  same.method = "0 -1 0 0 0 0.0 1E-9 0 0";
  Model s = same.model("same");
  EXPECT_EQ(s.run(), 1);
  expectLines(s, {"LEAST SQUARES COEFFICIENT MATRIX SINGULAR", "DOES NOT TELL WELP FROM PARAMETERS THAT ARE LISTED BEFORE IT"});
}

// Heads that don't converge end no estimation: the next values may be better ones. Those of the last simulation tell how good
// its results are.
TEST(Estimation, GoesOnWithoutConvergence) {
  Deck d;
  Model m = d.model("open");
  // Ten halvings leave about 1/1024 of the first error, far more than the 1E-8 that is asked for.
  // The estimate is off by a similar fraction, which is why 2e-6 is allowed on 0.0012018.
  m.file("pcg.txt", "10 20 1\n1E-8 1E-6 1. 2 0 0 .5\n");  // each iteration goes half the way
  ASSERT_EQ(m.run(), 1) << m.screen;
  EXPECT_NE(m.screen.find("last simulation did not converge"), std::string::npos) << m.screen;
  EXPECT_NEAR(path(m).back(), .0012018, 2e-6);
  expectLines(m,
              {"*** WARNING: FOR PARAMETER SET NUMBER    3, SOLUTION DID NOT CONVERGE", "RESULTS MAY BE UNRELIABLE"});
}

// The first values would have a lake run over. It takes the bound of its stage then, and the next ones are better.
TEST(Estimation, BesideALakeThatRunsOver) {
  const auto model = [](int ISENALL, double K, double rain) {
    Model m("estimation-lake");
    m.package("DIS", "2 1 7 1 4 2\n0 0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 30.\nCONSTANT 10.\nCONSTANT 0.\n1. 1 1. SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 0 1 1 -1\nINTERNAL 1 (FREE) -1\n6*1 -1\n999.\nCONSTANT 20.\nCONSTANT 20.\n")
        .package("LPF", "0 -999. 1\n1 0\n0 0\n1 1\n0 0\n0 0\nK HK 1. 2\n1 NONE ALL\n2 NONE ALL\n0\nCONSTANT 1.\n0\nCONSTANT 1.\n")
        .package("RCH", "PARAMETER 1\n1 0\nRAIN RCH 1. 1\nNONE ALL\n1\nRAIN\n")
        .package("LAK", "1 0\n1. 100 1E-9\n21. 12. 24.\n1 1 0\nINTERNAL 1 (FREE) -1\n3*0 1 3*0\nCONSTANT 0\nCONSTANT .01\nCONSTANT .01\n0\n"
                        "1E-3 1E-3 0 0\n")
        .package("PCG", "100 50 1\n1E-9 1E-7 1. 2 0 0 1.\n")
        .saveAll();
    // K comes first, for path() again.
    const std::string values = "K 1 1 " + std::to_string(K) + " .1 1000 1E-9\nRAIN 1 1 " + std::to_string(rain) + " 1E-5 1 1E-9\n";
    return m.package("SEN", "2 " + std::to_string(ISENALL) + " 0 2\n0 0 0 0\n" + values);
  };
  Model right = model(-1, 5, .002);
  ASSERT_EQ(right.run(), 0) << right.screen;
  const std::vector<double> heads = right.heads();
  std::string HOB = "5 0 0\n1. 1.\n", last = ".01 1 1\n";
  // Column 4 is the lake and column 7 has a fixed head, so neither can serve as a measurement.
  for (const int column : {1, 2, 3, 5, 6})
    HOB += "H" + std::to_string(column) + " 1 1 " + std::to_string(column) + " 1 0. 0. 0. " +
           std::to_string(heads.at(column - 1)) + " " + last;
  // Ten times the true rain on ground that conducts less than half as well lifts the lake above
  // its upper bound of 24.
  Model m = model(0, 2, .02);
  m.package("OBS", "xout 0\n").package("HOB", HOB).package("PES", "20 2. .001 0.\n0 -1 0 0 0 0. .001 1.5 0\n1 0 0\n.08 0. 0\n0 0 0\n");
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_TRUE(m.lists("COMPUTED STAGE EXCEEDS SPECIFIED MAXIMUM"));
  EXPECT_NEAR(path(m).back(), 5, .01) << m.read("xout._pa");
}

// Recharge without any outlet has no steady state, and the only recharge that has one is none.
TEST(Estimation, WithoutAnySolution) {
  Deck d;
  d.iterations = "10 2.0 -1. .01";
  Model m = d.model("flood");
  // A 1 in all cells takes away both canals, the sole outlets of this row.
  m.file("bas6.txt", "FREE\nCONSTANT 1\n999.\nCONSTANT 105.\n");
  EXPECT_EQ(m.run("simulator-r4"), 1) << m.screen;
  EXPECT_NE(m.screen.find("did not converge"), std::string::npos);
}

// A second run simulates the sets of values that the first one has written.
TEST(Estimation, Replay) {
  Deck d = withWell();
  // The first number of the method is IBEFLG: 1 writes the sets of values, 2 simulates them. The
  // rest of the line has to stay.
  d.method = "1" + d.method.substr(1);
  Model m = d.model("replay");
  ASSERT_EQ(m.run(), 0) << m.screen;
  d.method = "2" + d.method.substr(1);
  m.file("pes.txt", d.PES());
  ASSERT_EQ(m.run(), 0) << m.screen;
  std::istringstream answers(m.read("xout._b2"));
  int sets = 0;
  for (double R, Q; answers >> R >> Q; ++sets)
    for (const int i : {2, 3, 6, 8}) {
      double h;
      answers >> h;
      EXPECT_NEAR(h, headWithWell(i, R, Q), 1e-4);
    }
  EXPECT_EQ(sets, 4);
  EXPECT_TRUE(m.lists("SEN AND PES PROCESSES ARE DEACTIVATED BECAUSE IBEFLG = 2"));

  std::filesystem::remove(m.folder / "xout._b1");
  EXPECT_EQ(m.run(), 1);
  EXPECT_TRUE(m.lists("RUN THE MODEL WITH IBEFLG = 1 FIRST")) << m.screen;
}

// Data sets for confidence intervals of predictions.
TEST(Estimation, DataSetsForPredictions) {
  for (const int IYCFLG : {0, 1, 2}) {
    Deck d = withWell();
    // With 0 iterations nothing is estimated and the given values are used, so these runs leave no
    // table of residuals either.
    if (IYCFLG > 0) d.iterations = "0 2. .01 0.";
    d.method = "0 " + std::to_string(IYCFLG) + " 0 0 0 0.0 0.001 1.5 0";
    Model m = d.model("predictions");
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::string data = m.read("xout._y" + std::to_string(IYCFLG));
    const char* first[] = {"         4  Item 1: NDCALIB", "         2         4         4         0  Item 1: NVAR",
                           "H2           H3 "};
    EXPECT_TRUE(data.starts_with(first[IYCFLG])) << data;
    EXPECT_EQ(std::filesystem::exists(m.folder / "xout._rs"), IYCFLG == 0);
  }
}

// The last simulation of an estimation is as if it were the only one: heads, lake stages, stream flows and all budgets
// are those of a run that has the values from the beginning. Nothing of the first simulation and of its sensitivities
// is left.
TEST(Estimation, LeavesNothingToTheNextSimulation) {
  // Makes a run of the lake example whose conductivities are parameters with the values that the
  // arrays had. Both runs share this input; what entries adds to the name file decides whether
  // there is an estimation.
  const auto lake = [](const std::string& name, const std::string& entries) {
    Model m = Model::example("lake");
    const std::filesystem::path folder = m.folder.string() + name;
    std::filesystem::remove_all(folder);
    // The folder is moved, so that the next call gets a fresh example and both results remain for
    // comparison. An old folder of that name has to go first, and m.folder must follow before
    // anything is read.
    std::filesystem::rename(m.folder, folder);
    m.folder = folder;
    std::string lpf = m.read("lake.lpf");
    const auto replace = [&](const std::string& old, const std::string& text) {
      // If the example no longer contains the old text, find returns npos and replace throws, so a
      // change there can't go unnoticed.
      lpf.replace(lpf.find(old), old.size(), text);
    };
    replace("31 -888. 0", "31 -888. 2");
    replace("CONSTANT 15. ", "UPPER HK 15. 1\n1 NONE ALL\nLOWER HK 30. 1\n2 NONE ALL\n0 ");
    replace("CONSTANT 30. ", "0 ");
    m.file("lake.lpf", lpf);
    m.file("lake.nam", m.read("lake.nam") + entries);
    m.file("lake.sen", "2 0 0 2\n0 0 0 0\nUPPER 1 0 15. 1 100 1E-3\nLOWER 1 0 30. 1 100 1E-3\n");
    m.file("lake.obs", "NONE 0\n");
    m.file("lake.hob",
           "5 0 0\n1. 1.\nA 1 2 3 2 50. 0. 0. 56. .1 1 1\nB 1 8 12 4 90. 0. 0. 55. .1 1 1\n"
           "C 2 5 3 9 91.25 0. 0. 55. .1 1 1\nD 2 2 12 9 91.25 0. 0. 54. .1 1 1\nE 1 8 3 6 9. 0. 0. 56. .1 1 1\n");
    // The change is limited to 1E-99 and TOL is 1E30: the values stay as they are and the
    // estimation ends at once, with a second simulation of the same values.
    m.file("lake.pes", "1 1E-99 1E30 0\n0 -1 0 0 0 0 .001 1.5 0\n1 0 0\n0 0 0\n0 0 0\n");
    // An ASSERT would not compile here, since it returns nothing and this function returns a
    // model.
    EXPECT_EQ(m.command("lake"), 0) << m.screen;
    return m;
  };
  const Model once = lake("-once", "");
  const Model twice = lake("-twice", "OBS 50 lake.obs\nHOB 51 lake.hob\nSEN 52 lake.sen\nPES 53 lake.pes\n");
  EXPECT_TRUE(twice.read("lake.lst").find("ITERATION    2 OF PARAMETER-ESTIMATION LOOP") != std::string::npos);
  for (const char* result : {"lake.hds", "lake.flows", "stage.gage", "inflow.gage", "outflow.gage"})
    EXPECT_TRUE(once.read(result) == twice.read(result)) << result;
  const auto budgets = [](const Model& m) {
    std::istringstream lines(m.read("lake.lst"));
    std::vector<std::string> all;
    for (std::string line; std::getline(lines, line);)
      if (line.find("TOTAL IN =") != std::string::npos) all.push_back(line);
    return all;
  };
  const std::vector<std::string> first = budgets(once), both = budgets(twice);
  // The listing keeps the budgets of both simulations, one after the other, unlike the result
  // files above. The second half is compared, and the sizes have to fit before it is indexed.
  ASSERT_EQ(both.size(), 2 * first.size());
  for (std::size_t i = 0; i < first.size(); ++i) EXPECT_EQ(both[first.size() + i], first[i]);
}

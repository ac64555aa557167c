/*
 * Breaks one input of a small model at a time and checks that the program ends with status 1 and a
 * telling message in its listing. `files` holds a valid text for each observation file; modelWith
 * writes them with the rest of a runnable model and swaps one piece of one text. Two further tests
 * cover runs that must succeed: observation files without the OBS entry, and observations in or
 * beside dry cells. The last of these also reads the simulated values back through observedValues.
 */
#include "models/observed.h"

// Mistakes in the files of observations stop a run with words, and none of them does harm.

namespace {

// Two columns between a lake and a drain; and each file of observations as it should be.
struct File {
  const char *type, *text;
};
// The edits in `cases` hit the first match, so a change to these texts must leave each searched
// piece where it is found first. H1, H2, A and B make up the 4 in the header of HOB, and H2 spans
// two layers with shares .6 + .4 = 1.
const File files[] = {
    {"OBS", "out 0 ALLFILES\n"},
    {"HOB",
     "4 1 2\n1. 1.\nH1 1 1 1 1 0. .25 -.25 9 .1 1 1\nH2 -2 1 2 1 0. 0. 0. 9 .04 0 1\n1 .6 2 .4\n"
     "H3 1 1 2 -2 0. 0. 0. 0. 0. 0 1\n2\nA 1 0. 9 .1 .1 1 1\nB 1 1. 8 .1 .1 1 1\n"},
    {"DROB",
     "1 1 2\n1. 1. 1\n2 1\nQ1 1 0. -1. .1 2 2\nQ2 1 1. -1. .1 1 2\n1 1 2 1.\n"
     "'(2F10.0)' 2\n        4.        1.\n        1.        9.\n"},
    {"CHOB", "1 1 1\n1. 1. 0\n1 1\nC 1 0. 5. 1 1 2\n1 1 1 1.\n"},
    {"ADV2", "1 1 0 1 1 0. 0.\nCONSTANT .25\nCONSTANT .25\n1 1 1 2 0. 0. 0.\nP 1 1 1 0. 0. 0. 1 1 1 1 1 1 5. 5\n0\n"}};

// Takes the wrong text before the right one, while the rows of `cases` hold them the other way
// round. An empty type matches no file and gives the model unchanged.
Model modelWith(const std::string& type, const std::string& wrong, const std::string& right) {
  Model m("observation-errors");
  // The cases step just outside these limits: 2 layers, 1 row, 3 columns and a single period of
  // length 10. Only column 1 of the upper layer has a constant head, and the only drain is in
  // column 2.
  m.package("DIS", "2 1 3 1 4 2\n0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 5\nCONSTANT 0\n10 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 1 1\nCONSTANT 1\n-999\nCONSTANT 10\nCONSTANT 10\n")
      .package("LPF", "0 -888 0\n0 0\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "50 30 1\n1e-9 1e-7 1 2 0 0 1\n")
      .package("DRN", "1 0\n1\n1 1 2 5 1\n");
  for (const File& f : files) {
    std::string text = f.text;
    if (type == f.type) {
      const std::size_t at = text.find(right);
      EXPECT_NE(at, std::string::npos) << right;
      // `right` must occur in the text: with npos as position, replace throws std::out_of_range.
      // The expectation above then has already named the piece that was not found.
      text.replace(at, right.size(), wrong);
    }
    m.package(f.type, text);
  }
  return m;
}

TEST(ObservationErrors, StopWithWords) {
  // Each row spoils one rule. The covariance matrix 4, 1, 1, 9 has the determinant 4 · 9 − 1 · 1 =
  // 35; with 0 in place of 9 it is −1, so the matrix is no longer positive definite. An
  // observation at time 11 lies behind the end at 10.
  const struct {
    const char *type, *right, *wrong, *message;
  } cases[] = {
      {"HOB", "4 1 2", "3 1 2", "EXCEEDS NH"},
      {"HOB", "4 1 2", "4 0 2", "EXCEEDS MOBS"},
      {"HOB", "4 1 2", "4 1 0", "INCREASE MAXM"},
      {"HOB", "4 1 2", "4 1 1", "MAXM CAN NOT EQUAL 1"},
      {"HOB", "H1 1 1 1", "H1 1 1 4", "ROW OR COLUMN NUMBER INVALID"},
      {"HOB", "H1 1 1 1", "H1 3 1 1", "LAYER INVALID"},
      {"HOB", "0. .25 -.25", "0. 25. -.25", "AN OFFSET IS NOT BETWEEN -0.5 AND 0.5"},
      {"HOB", "9 .1 1 1\nH2", "9 .1 3 1\nH2", "STAT-FLAG MUST BE 0, 1 OR 2"},
      {"HOB", "9 .1 1 1\nH2", "9 0. 1 1\nH2", "STATISTIC RELATED TO WEIGHT"},
      {"HOB", "1 .6 2 .4", "1 .5 2 .4", "DO NOT SUM TO 1.0"},
      {"HOB", "0 1\n2\n", "0 1\n3\n", "ITT MUST = 1 OR 2"},
      {"HOB", "B 1 1.", "B 1 11.", "IS AFTER END OF SIMULATION"},
      {"DROB", "1 1 2", "1 1 1", "A COVARIANCE MATRIX IS GIVEN FOR"},
      {"DROB", "1 1 2 1.", "1 1 3 1.", "NOT FOUND IN CELLS LISTED FOR DRAIN PACKAGE"},
      {"DROB", "1 1 2 1.", "1 2 2 1.", "ROW OR COLUMN NUMBER INVALID"},
      {"DROB", "        9.", "        0.", "IS NOT POSITIVE DEFINITE"},
      {"DROB", "'(2F10.0)'", "'(2F10.0'", "THE FORMAT OF THE COVARIANCE MATRIX"},
      {"CHOB", "1 1 1 1.", "1 1 2 1.", "BUT THIS CELL IS NOT CONSTANT-HEAD IN STRESS PERIOD"},
      {"CHOB", "1 1 1\n", "1 1 2\n", "NEEDS TO"},
      {"CHOB", "C 1 0. 5. 1 1", "C 1 0. 0. 1 2", "EQUALS ZERO"},
      {"ADV2", "1 1 0 1 1", "1 2 0 1 1", "BUT NADVOBS IS"},
      {"ADV2", "1 1 0 1 1", "1 1 0 0 1", "KTFLG NEEDS TO BE AT LEAST 1"},
      {"ADV2", "1 1 0 1 1", "1 1 0 2 1", "THE TIME STEP ABOVE 0"},
      {"ADV2", "1 1 0 1 1", "1 1 0 1 2", "KTREV NEEDS TO BE EQUAL TO -1 OR 1"},
      {"ADV2", "CONSTANT .25", "CONSTANT 0.", "WHERE THE POROSITY IS NOT ABOVE 0"},
      {"ADV2", "P 1 1 1", "P 1 1 9", "WHICH THE GRID DOES NOT HAVE"},
      {"ADV2", "1 1 1 2 0.", "1 1 1 2 9.", "IS NOT BETWEEN -0.5 AND 0.5"},
      {"ADV2", " 5. 5", " 50. 5", "WHICH IS NOT LONG ENOUGH"},
      {"ADV2", "1 1 1 1 1 1 5.", "0 1 1 1 1 1 5.", "STATISTIC RELATED TO WEIGHT"},
  };
  // The unchanged model has to run first. Otherwise a case could stop because of a mistake they
  // all share instead of its own edit.
  Model right = modelWith("", "", "");
  ASSERT_EQ(right.run(), 0) << right.screen << right.listing();
  for (const auto& c : cases) {
    // The name and the test are the same for each case, so this empties the folder of the model
    // before. Its results must have been checked by then.
    Model m = modelWith(c.type, c.wrong, c.right);
    // Exactly 1, not just any failure: a program ended by a signal gives 128 plus the signal's
    // number and doesn't pass.
    EXPECT_EQ(m.run(), 1) << c.type << " " << c.wrong << m.screen;
    EXPECT_TRUE(m.lists(c.message)) << c.type << " " << c.wrong << "\n" << m.screen;
  }
}

TEST(ObservationErrors, FilesWithoutTheirProcessAreLeftAlone) {
  Model m("observations-without-process");
  m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 1\n-999\nCONSTANT 1\n")
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", "50 30 1\n1e-9 1e-7 1 2 0 0 1\n");
  // These texts don't suit this grid: HOB asks for a second layer and DROB for a drain, and the
  // model has neither. The run can end with 0 only if their contents stop nothing.
  for (const File& f : files)
    if (std::string(f.type) != "OBS") m.package(f.type, f.text);
  ASSERT_EQ(m.run(), 0) << m.screen;
  for (const char* routine : {"OBS1BAS6HAL", "OBS1DRN6AL", "OBS1BAS6FAL", "OBS1ADV2AL"})
    EXPECT_TRUE(m.lists("TURNING OFF") && m.lists(routine)) << routine;
}

// A well whose cell goes dry tells nothing; one beside it is seen through the cells that are left, but no longer fits a
// change that was measured there.
// A neighbour that never has water has no part in any value. While it could get some, the change from A to B can't be told.
TEST(ObservationErrors, DryCells) {
  // Column 3 starts without water. Its wetting threshold of 9 above a bottom of 0 is out of reach
  // for heads of 5, so it stays dry in both runs; a threshold of 0 rules wetting out altogether.
  for (const bool wettable : {false, true}) {
    Model m("dry-observations");
    m.package("DIS", "1 1 4 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) 0\n-1 1 0 1\n-999\nCONSTANT 5\n")
        .package("LPF", "0 -888 0\n1\n0\n1\n0\n1\n1 1 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT " +
                            std::string(wettable ? "9" : "0") + "\n")
        .package("PCG", "50 30 1\n1e-9 1e-7 1 2 0 0 1\n")
        .package("OBS", "out 0\n")
        .package("HOB",
                 "4 0 0\n1 1\nDRY 1 1 3 1 0 0 0 5 1 1 1\nBESIDE 1 1 2 1 0 0 .3 5 1 1 1\n"
                 "SERIES 1 1 2 -2 0 0 .3 0 0 0 1\n2\nA 1 0 5 1 1 1 1\nB 1 0 5 1 1 1 1\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    const std::vector<Observed> found = observedValues(m);
    // Of the 4 observations DRY is lost in both runs, which leaves 3. With a wettable neighbour
    // the change within SERIES is lost as well, which leaves 2.
    ASSERT_EQ(found.size(), wettable ? 2u : 3u) << m.listing();
    EXPECT_EQ(found[0].name, "BESIDE");
    EXPECT_NEAR(found[0].simulated, 5, 1e-9);
    EXPECT_TRUE(m.lists("ID DRY          IS DRY -- OMIT"));
    EXPECT_EQ(m.lists("OMITTED BECAUSE INITIAL OBSERVATION IS DRY OR"), wettable);
    EXPECT_TRUE(m.lists(wettable ? "     2 OF    4 OBSERVATIONS OMITTED" : "     1 OF    4 OBSERVATIONS OMITTED"));
  }
}

}  // namespace

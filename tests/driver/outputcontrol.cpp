/*
 * Checks how output control is read and applied to the time steps. SGWF1BAS6OCAL reads the file,
 * in words or in numbers, before the first step; GWF1BAS6OCRP then sets the wishes of the step
 * that Time stands at. run() takes a file through both and writes the result as a short string,
 * which the tests compare. Other tests look at the options, the warnings and the errors in the
 * listing.
 */
#include "driver/outputcontrol.h"

#include "files.h"

namespace {

Time steps(int NPER, int NSTEP) {
  Time time;
  time.NPER = NPER;
  // All periods get the same number of steps.
  time.NSTEP = Numbered<int>(NPER, NSTEP);
  return time;
}

// What is wanted of each layer, as H (print head), D (print drawdown), h, d and i (save head, drawdown, IBOUND).
std::string wanted(const OutputControl& oc) {
  std::string all;
  for (const OutputControl::Layer& l : oc.IOFLG) {
    if (!all.empty()) all += ' ';
    all += l.printHead ? 'H' : '-';
    all += l.printDrawdown ? 'D' : '-';
    all += l.saveHead ? 'h' : '-';
    all += l.saveDrawdown ? 'd' : '-';
    all += l.saveIbound ? 'i' : '-';
  }
  return all;
}

// Reads the OC file and goes through the time steps; tells for each what is wanted, with B for the budget table and the
// form of cell-by-cell flows.
std::string run(Files& files, const std::string& text, int NPER, int NSTEP, int NLAY, bool FREEFLAG = true) {
  // Unit 0 stands for a run without an output control file.
  const int IN = text.empty() ? 0 : files.input(12, text);
  Time time = steps(NPER, NSTEP);
  OutputControl oc = SGWF1BAS6OCAL(IN, NLAY, time, false, FREEFLAG, files.units);
  std::string all;
  // The loops count in Time itself, because GWF1BAS6OCRP takes the current period and step from
  // there.
  for (time.KPER = 1; time.KPER <= NPER; ++time.KPER)
    for (time.KSTP = 1; time.KSTP <= NSTEP; ++time.KSTP) {
      GWF1BAS6OCRP(oc, time, true, false, files.units);
      if (!all.empty()) all += " | ";
      // Flags of layers count only if HDOUTFLAG is set; "none" differs from "-----", where a step
      // asks for output but no layer wants it.
      all += (oc.HDOUTFLAG ? wanted(oc) : "none") + (oc.BUDPRFLAG ? " B" : "");
      if (oc.saving.ICBCFL) all += std::to_string(oc.saving.ICBCFL);
      if (oc.DDREFSTEP) all += " reference";
      // In a run GWF1BAS6OT clears this flag after use. No output is written here, so the loop has
      // to do it, or the flag could show up in later steps.
      oc.DDREFSTEP = false;
    }
  return all;
}

TEST(OutputControl, StepsWantWhatTheFileSays) {
  struct Case {
    std::string file;
    int NPER, NSTEP, NLAY;
    std::string steps;
  };
  // The last step of a period has a B even where the file doesn't ask for a budget. Layer 0, or
  // only layers beyond NLAY, mean all layers, and a list ends at the first word that is no number:
  // "2 x 1" is layer 2 alone. A block whose step is over is taken at the next step. In the numeric
  // case INCODE 0 gives one line of flags for all layers, -1 keeps the flags of the step before,
  // and 1 reads a line for each layer.
  const Case cases[] = {
      {"", 2, 2, 2, "none | H---- H---- B | none | H---- H---- B"},  // no file: at the end of each period
      // word form
      {"PERIOD 1 STEP 1\nPRINT HEAD 2 3\nSAVE DRAWDOWN 1\n\nPERIOD 1 STEP 3\nprint drawdown\n", 1, 3, 3,
       "---d- H---- H---- | none | -D--- -D--- -D--- B"},
      {"PERIOD 1 STEP 1\nPRINT HEAD 0\n", 1, 2, 2, "H---- H---- | none B"},
      {"PERIOD 1 STEP 1\nPRINT HEAD 99\n", 1, 2, 2, "H---- H---- | none B"},
      {"PERIOD 1 STEP 1\nPRINT HEAD 2 x 1\n", 1, 2, 2, "----- H---- | none B"},
      {"PERIOD 1 STEP 1\nSAVE BUDGET\nSAVE HEAD\nSAVE IBOUND 2\n", 1, 2, 2, "--h-- --h-i1 | none B"},
      {"COMPACT BUDGET AUX\nPERIOD 1 STEP 1\nSAVE BUDGET\nPRINT BUDGET\n", 1, 2, 1, "none B2 | none B"},
      {"PERIOD 1 STEP 2 DDREFERENCE\nPRINT HEAD\nPERIOD 1 STEP 3\nPRINT DRAWDOWN\n", 1, 3, 1,
       "none | H---- reference | -D--- B"},
      {"PERIOD 1 STEP 3\nPRINT HEAD\nPERIOD 1 STEP 1\nPRINT DRAWDOWN\n", 2, 3, 1,  // a block for a step that is over
       "none | none | H---- B | -D--- | none | none B"},
      {"HEAD PRINT FORMAT 3\n", 1, 2, 1, "none | none B"},  // options, but no block
      {"# blank lines\n\n\t\n# before a block\nPERIOD 1 STEP 1\nPRINT HEAD\n", 1, 1, 1, "H---- B"},
      // numeric form: codes and units, then for each step INCODE and flags
      {"0 0 0 0\n0 1 0 1\n1 0 1 0\n-1 1 1 0\n1 1 0 0\n1 1 0 0\n0 0 0 1\n", 1, 3, 2,
       "H-h-- H-h--1 | H-h-- H-h-- B | HD--- ---d- B"},
  };
  for (const Case& c : cases) {
    Files files;
    EXPECT_EQ(run(files, c.file, c.NPER, c.NSTEP, c.NLAY), c.steps) << c.file << files.listing();
  }
}

TEST(OutputControl, NumericFormInFixedColumns) {
  Files files;
  // Fields are ten columns wide. The records hold formats and units, then INCODE with the flags
  // for heads, budget and flows, then one line for both layers: print head, save drawdown.
  const std::string file =
      "         4        -5        30        31\n"
      "         0         1         1         0\n"
      "         1         0         0         1\n";
  EXPECT_EQ(run(files, file, 1, 1, 2, false), "H--d- H--d- B");
  EXPECT_EQ(files.listing(),
            "\n"
            " OUTPUT CONTROL IS SPECIFIED EVERY TIME STEP\n"
            " HEAD PRINT FORMAT CODE IS   4    DRAWDOWN PRINT FORMAT CODE IS  -5\n"
            " HEADS WILL BE SAVED ON UNIT   30    DRAWDOWNS WILL BE SAVED ON UNIT   31\n"
            "\n"
            " HEAD/DRAWDOWN PRINTOUT FLAG = 1     TOTAL BUDGET PRINTOUT FLAG = 1\n"
            " CELL-BY-CELL FLOW TERM FLAG = 0\n"
            "\n"
            " OUTPUT FLAGS FOR ALL LAYERS ARE THE SAME:\n"
            "   HEAD    DRAWDOWN  HEAD  DRAWDOWN\n"
            " PRINTOUT  PRINTOUT  SAVE    SAVE\n"
            " ----------------------------------\n"
            "     1         0       0       1\n");
}

// In fixed columns blank lines are zeros: here the first record, and the flags of the first step.
TEST(OutputControl, BlankLinesAmongNumbers) {
  Files files;
  const std::string file =
      "# numbers\n\n         1         1         1         0\n\n         1         1\n         1\n";
  // The first step asks for layer output, but its blank flags want nothing, hence "-----" and not
  // "none". The fields missing at the end of the later records count as zeros too; the B of step 2
  // is there because it ends the period.
  EXPECT_EQ(run(files, file, 1, 2, 1, false), "----- B | H---- B");
  // Both searches end at the same place, so the comment isn't listed twice.
  EXPECT_EQ(files.listing().find(" # numbers"), files.listing().rfind(" # numbers"));
  for (const char* line : {"2", "4"})
    EXPECT_TRUE(files.lists("***WARNING***  LINE " + std::string(line) + " OF FILE")) << files.listing();
}

TEST(OutputControl, OptionsOfTheWholeRun) {
  Files files;
  const int IN = files.input(12,
                             "# a comment before the first option\n"
                             "head print format 3\n"
                             "HEAD SAVE UNIT 30\n"
                             "HEAD SAVE FORMAT '(1x,5f10.2)' LABEL\n"
                             "DRAWDOWN PRINT FORMAT -4\n"
                             "IBOUND SAVE UNIT 32\n"
                             "COMPACT BUDGET AUXILIARY\n");
  const OutputControl oc = SGWF1BAS6OCAL(IN, 1, {}, false, true, files.units);
  EXPECT_EQ(oc.HEADPRFMT, 3);
  EXPECT_EQ(oc.HEADSAVEUNIT, 30);
  // The format keeps its small letters, loses its quotes and is filled with blanks to 20
  // characters.
  EXPECT_EQ(oc.CHEDFM, "(1x,5f10.2)         ");
  EXPECT_TRUE(oc.HEADSAVELABEL);
  EXPECT_EQ(oc.DDNPRFMT, -4);
  // A print format alone names no unit, so it stays 0.
  EXPECT_EQ(oc.DDNSAVEUNIT, 0);
  EXPECT_EQ(oc.IBNDSAVEUNIT, 32);
  EXPECT_TRUE(oc.saving.AUXSAVEFLAG);
}

// Nothing is left out without a word, whether the model has become shorter or a number was mistyped.
TEST(OutputControl, BlocksBehindTheEndAreTold) {
  const std::string blocks[] = {"PERIOD 1 STEP 1\nPRINT HEAD\n", "PERIOD 1 STEP 12\nSAVE HEAD\n", "PERIOD 2 STEP 1\nPRINT HEAD\n"};
  for (const std::string others : {"", ", NOR ARE 1 BLOCKS BEHIND IT"}) {
    Files files;
    // The run has two steps, so the block for step 12 is never reached. The warning names this
    // block and only counts those behind it, here the one for period 2.
    EXPECT_EQ(run(files, blocks[0] + blocks[1] + (others.empty() ? "" : blocks[2]), 1, 2, 1), "H---- | none B");
    const std::string text = " ***WARNING***  OUTPUT CONTROL FOR STRESS PERIOD    1, TIME STEP   12 IS NOT USED";
    EXPECT_TRUE(files.lists(text + others + ":\n")) << files.listing();
  }
  Files files;
  // With a second period step 12 of period 1 is over once that period begins, so no block is left
  // at the end.
  run(files, blocks[0] + blocks[1] + blocks[2], 2, 2, 1);
  EXPECT_FALSE(files.lists("WARNING")) << files.listing();
}

// A mistake is found before the first time step is solved, wherever it stands.
TEST(OutputControl, TheWholeFileIsReadFirst) {
  // The second step holds the mistake: a misspelt word, or three numbers where four are needed.
  // Only SGWF1BAS6OCAL is called, so the error can't come from a step.
  for (const char* text : {"PERIOD 1 STEP 1\nPRINT HEAD\nPERIOD 1 STEP 2\nPRINT HAED\n", "0 0 0 0\n0 1 0 1\n1 0 1 0\n-1 1 1\n"}) {
    Files files;
    const int IN = files.input(12, text);
    EXPECT_THROW(SGWF1BAS6OCAL(IN, 1, steps(1, 2), false, true, files.units), Stop) << text;
  }
}

TEST(OutputControl, RefusesWhatItDoesNotKnow) {
  // Besides unknown words these are a unit for printing, a missing or unclosed format, a layer
  // wish before any PERIOD line and a comment inside a block. Some texts lack the last line break
  // on purpose of the case: the end of the file must not hide the mistake.
  const char* const files[] = {
      "HEAD SHOW FORMAT 3\n",          "HEAD PRINT UNIT 3\n",        "COMPACT HEADS\n",
      "HEAD SAVE UNIT 30\nPRINT HEAD", "HEAD SAVE FORMAT (5F10.2\n", "PERIOD 1 STOP 1\n",
      "PERIOD 1 STEP 1\nPRINT HEADS",  "IBOUND SAVE FORMAT\n",       "PERIOD 1 STEP 1\n# no comment here",
  };
  for (const char* text : files) {
    Files f;
    EXPECT_THROW(run(f, text, 1, 1, 1), Stop) << text;
    // Stop alone could have another cause; the heading shows that the reader of output control
    // refused the text.
    EXPECT_NE(f.listing().find("ERROR READING OUTPUT CONTROL INPUT DATA:"), std::string::npos) << text;
  }
}

}  // namespace

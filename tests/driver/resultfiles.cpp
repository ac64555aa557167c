/*
 * Checks that requireResultFiles finds, before anything is solved, results that have no fitting
 * file. Each case reads an output control text with SGWF1BAS6OCAL, enters the units that packages
 * would name into Units, and compares what is added to the listing. A result that a step of the
 * run saves stops the run if its file is missing or unfit; a unit that is named but not used gives
 * only a warning.
 */
#include "driver/resultfiles.h"

#include "files.h"

// Before the first time step: can everything that output control asks for be saved? The files are 30 (binary), 31 (text) and
// 32 (text that the run has read).
TEST(ResultFiles, MissingOnesAreToldAtOnce) {
  const std::string one = "PERIOD 1 STEP 1\n";
  const struct {
    std::string OC;
    int flows;     // the unit that packages name for them
    bool stops;
    std::string listing;  // empty: no word about it
    int always = 0;       // the unit of other results
    // The name comes first, then the form of the file. With true as the third value a missing file
    // is only warned of, as for REACHES.
    Units::Results result = {"RESTART INFORMATION"};
  } cases[] = {
      {"HEAD SAVE UNIT 30\n" + one + "SAVE HEAD\nSAVE BUDGET\n", 30, false, ""},
      {"HEAD SAVE UNIT 50\n" + one + "SAVE HEAD\n", 0, true,
       "\n HEADS CAN'T BE SAVED ON UNIT 50: NO FILE IS OPEN ON THIS UNIT\n THE NAME FILE NEEDS:\n DATA(BINARY)  50  "},
      {"HEAD SAVE UNIT 50\n" + one + "SAVE HEAD\nSAVE BUDGET\n", 51, true, ".flows  REPLACE\n DATA(BINARY)  52  ", 52, {"RESULTS"}},
      {"HEAD SAVE UNIT 50\n" + one + "PRINT HEAD\n", 0, false, "***WARNING***  HEADS CAN'T BE SAVED ON UNIT 50: NO FILE"},
      {"HEAD SAVE UNIT 50\nPERIOD 1 STEP 3\nSAVE HEAD\n", 0, false, "***WARNING***  HEADS CAN'T BE SAVED ON UNIT 50: NO FILE"},
      {one + "SAVE HEAD\n", 0, false, "***WARNING***  OUTPUT CONTROL SAVES HEADS, BUT NO UNIT IS GIVEN FOR THEM"},
      {"DRAWDOWN SAVE UNIT 31\n" + one + "SAVE DRAWDOWN\n", 0, true, "THE FILE IS TEXT, BUT BINARY VALUES ARE"},
      {"HEAD SAVE UNIT 31\nHEAD SAVE FORMAT (3F10.2)\n" + one + "SAVE HEAD\n", 0, false, ""},
      {"HEAD SAVE UNIT 31\nHEAD SAVE FORMAT '(F10.2,I4)'\n" + one + "SAVE HEAD\n", 0, true,
       "HEADS CAN'T BE SAVED ON UNIT 31: THE FORMAT (F10.2,I4) HAS NO FIELD FOR A REAL NUMBER"},
      {"IBOUND SAVE UNIT 31\nIBOUND SAVE FORMAT (3F4.0)\n" + one + "SAVE IBOUND\n", 0, true, "HAS NO FIELD FOR AN INTEGER"},
      {"IBOUND SAVE UNIT 32\n" + one + "SAVE IBOUND\n", 0, true,
       "IBOUND CAN'T BE SAVED ON UNIT 32: THE FILE HOLDS INPUT THAT THIS RUN HAS READ\n THE NAME FILE NEEDS:\n DATA  33  "},
      {one + "SAVE BUDGET\n", 50, true, "CELL-BY-CELL FLOWS CAN'T BE SAVED ON UNIT 50: NO FILE"},
      {one + "PRINT BUDGET\n", 50, false, "***WARNING***  CELL-BY-CELL FLOWS CAN'T BE SAVED ON UNIT 50: NO FILE"},
      {one + "SAVE BUDGET\n", -1, false, ""},  // they are printed
      {one, 0, true, "RESTART INFORMATION CAN'T BE SAVED ON UNIT 50: NO FILE", 50},
      {one, 0, true, "WELL A CAN'T BE SAVED ON UNIT 50: NO FILE IS OPEN ON THIS UNIT\n THE NAME FILE NEEDS:\n DATA  50  ", 50,
       {"WELL A", Form::Formatted}},
      {one, 0, false, "", 31, {"WELL A", Form::Formatted}},
      {one, 0, true, "WELL A CAN'T BE SAVED ON UNIT 30: THE FILE IS BINARY", 30, {"WELL A", Form::Formatted}},
      {one, 0, false, "***WARNING***  REACHES CAN'T BE SAVED ON UNIT 50", 50, {"REACHES", Form::Formatted, true}},
      {one + "SAVE BUDGET\n", 0, false, "***WARNING***  OUTPUT CONTROL SAVES CELL-BY-CELL FLOWS, BUT NO UNIT"},
      {"30 0 30 0\n0 1 0 1\n0 0 1 0\n0 1 0 1\n0 0 1 0\n", 50, true, "CELL-BY-CELL FLOWS CAN'T BE SAVED ON UNIT 50"}};
  Grid grid;
  grid.NCOL = 3, grid.NROW = grid.NLAY = 1;
  Time time;
  time.NPER = 1;
  // Two steps, so a block for step 3 saves nothing and its missing file is no reason to stop.
  time.NSTEP = Numbered<int>(1, 2);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.OC + std::to_string(c.flows));
    Files files;
    Units& units = files.units;
    units.open(30, files.path("binary"), Form::Binary, Status::Replace, Action::ReadWrite);
    units.open(31, files.path("text"), Form::Formatted, Status::Replace, Action::ReadWrite);
    // The unnamed stream closes at the end of the statement, so the text is in the file before the
    // unit opens it.
    std::ofstream(files.path("input")) << "1 2 3\n";
    units.open(32, files.path("input"), Form::Formatted, Status::Unknown, Action::ReadWrite);
    // This read is what makes unit 32 a file of input; it is open for writing as well, so only
    // this keeps IBOUND from being saved there.
    units.readLine(32);
    // Units 30 to 32 are open, 50 to 52 are not. One case misses all of the latter, and its text
    // shows that the run stops only after all three have been told.
    units.flowUnits.insert(c.flows);
    if (c.always > 0) units.resultUnits[c.always] = c.result;
    const OutputControl oc = SGWF1BAS6OCAL(files.input(12, c.OC), 1, time, false, true, units);
    // Reading output control writes to the listing as well; only what comes after this point is
    // compared.
    const std::string before = files.listing();
    if (c.stops) EXPECT_THROW(requireResultFiles(oc, grid, time, units), Stop);
    else requireResultFiles(oc, grid, time, units);
    // The text is compared after a Stop too, so the reason has to be in the listing by then.
    const std::string told = files.listing().substr(before.size());
    if (c.listing.empty()) EXPECT_EQ(told, "");
    else EXPECT_NE(told.find(c.listing), std::string::npos) << told;
  }
}

/*
 * Checks how a run sizes its grid, reads its periods and picks its mode. GLO1BAS6AL reads the
 * confining bed flags, and GLO1BAS6RP reads on in the same file for widths, elevations and
 * periods, so they have to be called in this order. SGLO1BAS6IPAR needs no input file: it turns
 * the process switches into a mode and tells it in the listing.
 */
#include "driver/global.h"

#include "files.h"

namespace {

NameFile withGrid(int unit) {
  NameFile names;
  names.IUNIT[FileType("DIS").row] = unit;
  return names;
}

}  // namespace

// Four layers, confining beds below the first and the third; the flag of the last layer means nothing.
TEST(Global, ConfiningBedsTakePlanesOfTheirOwn) {
  Files files;
  const NameFile names = withGrid(files.input(11, "1 0\n1 1\n"));
  Grid grid;
  grid.NCOL = 3, grid.NROW = 2, grid.NLAY = 4;
  Parameters parameters;
  Space space;
  GLO1BAS6AL(names, grid, parameters, space, files.units);
  EXPECT_EQ(grid.NCBED, 2);
  EXPECT_EQ(grid.NBOT(), 6);
  const auto list = [](const Numbered<int>& n) { return std::vector<int>(n.begin(), n.end()); };
  // Planes 2 and 5 are the bottoms of the beds under layers 1 and 3, so layers 1 to 4 end at
  // planes 1, 3, 4 and 6.
  EXPECT_EQ(list(grid.BOTINDEX), (std::vector<int>{1, 3, 4, 6}));
  // Beds are numbered downwards, and 0 means none. The file gives layer 4 a flag of 1, which
  // counts as 0 here and in the listing.
  EXPECT_EQ(list(grid.CBEDFLAG), (std::vector<int>{1, 0, 2, 0}));
  // DELR, DELC, 7 planes of elevations, 7 arrays of 24 cells and one (CONDVERT) of 18
  EXPECT_EQ(space.GX, 3 + 2 + 7 * 6 + 7 * 24 + 18);
  EXPECT_EQ(space.GZ, 24);
  EXPECT_EQ(space.IG, 24);
  EXPECT_NE(files.listing().find("\n  Confining bed flag for each layer:\n   1   0   1   0\n"), std::string::npos);
}

TEST(Global, ReadsWidthsElevationsAndPeriods) {
  Files files;
  // The first line is for GLO1BAS6AL. Then follow DELR, DELC, the top, the bottoms of layer 1, of
  // its bed and of layer 2, and a line for each period, one more than NPER allows.
  const NameFile names = withGrid(files.input(11,
      "1 0\n"
      "INTERNAL 1 (FREE) 0\n100 200\n"
      "CONSTANT 50\n"
      "CONSTANT 30\n"
      "CONSTANT 20\n"
      "CONSTANT 18\n"
      "INTERNAL 1 (FREE) 0\n1 2\n"
      "365.25 1 1 ss\n"
      "7 3 1.2 TR\n"
      "7 3 1.2 TR\n"));
  Grid grid;
  grid.NCOL = 2, grid.NROW = 1, grid.NLAY = 2;
  Time time;
  time.NPER = 2;
  Parameters parameters;
  Space space;
  GLO1BAS6AL(names, grid, parameters, space, files.units);
  GLO1BAS6RP(names, grid, time, parameters, files.units);
  EXPECT_EQ(grid.DELR[2], 200);
  EXPECT_EQ(grid.DELC[1], 50);
  // Cells of a plane count from 0, but DELR and DELC from 1: [1] is the second column here.
  EXPECT_EQ(grid.top(1)[1], 30);
  EXPECT_EQ(grid.bottom(1)[1], 20);
  EXPECT_EQ(grid.bedBottom(1)[1], 18);
  // Layer 2 begins below the bed, at 18, not at the bottom of layer 1, at 20.
  EXPECT_EQ(grid.top(2)[1], 18);
  EXPECT_EQ(grid.bottom(2)[1], 2);
  EXPECT_EQ(time.SIMTYPE(), -1);
  EXPECT_EQ(time.NSTEP[2], 3);
  EXPECT_EQ(time.SSFLAG[1], 1);
  EXPECT_EQ(time.SSFLAG[2], 0);
  EXPECT_NE(files.listing().find("        1         365.2500          1                    1.000         SS\n"
                                 "        2         7.000000          3                    1.200         TR\n\n"
                                 " COMBINED STEADY-STATE AND TRANSIENT SIMULATION\n"),
            std::string::npos) << files.listing();
  EXPECT_TRUE(files.lists("LINE 12 OF FILE \"" + files.path("input11") + "\" ON UNIT 11 HAS ANOTHER STRESS PERIOD, BUT NPER IS    2"))
      << files.listing();
}

TEST(Global, ProcessesSetTheMode) {
  using enum SensitivityMode;
  // The first three switches alone decide the mode; ISENALL and MAX-ITER change only the texts.
  const struct { Processes processes; SensitivityMode mode; std::string sensitivity, name; } cases[] = {
      // observation, sensitivity, estimation, ISENALL, MAX-ITER
      {{false, false, false, 0, 0}, Neither, "INACTIVE", "FORWARD"},
      {{true, false, false, 0, 0}, ObservationsOnly, "INACTIVE", "FORWARD WITH OBSERVATIONS"},
      {{false, true, false, -1, 0}, SensitivitiesOnly, "ACTIVE, BUT ISENALL < 0",
       "FORWARD WITH PARAMETER-VALUE SUBSTITUTION"},
      {{false, true, false, 0, 0}, SensitivitiesOnly, "ACTIVE", "PARAMETER SENSITIVITY"},
      {{true, true, false, -1, 0}, Both, "ACTIVE", "FORWARD WITH OBSERVATIONS AND PARAMETER-VALUE SUBSTITUTION"},
      {{true, true, false, 1, 0}, Both, "ACTIVE", "PARAMETER SENSITIVITY WITH OBSERVATIONS"},
      {{true, true, true, -1, 5}, Estimation, "ACTIVE, BUT ISENALL < 0",
       "FORWARD WITH OBSERVATIONS AND PARAMETER-VALUE SUBSTITUTION"},
      {{true, true, true, 1, 5}, Estimation, "ACTIVE, AND ISENALL > 0", "PARAMETER SENSITIVITY WITH OBSERVATIONS"},
      {{true, true, true, 0, 0}, Estimation, "ACTIVE",
       "SENSITIVITY ANALYSIS TO EVALUATE POTENTIAL FOR PARAMETER ESTIMATION"},
      {{true, true, true, 0, 5}, Estimation, "ACTIVE", "PARAMETER ESTIMATION"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Files files;
    EXPECT_EQ(SGLO1BAS6IPAR(c.processes, files.units), c.mode);
    EXPECT_NE(files.listing().find("\n THE SENSITIVITY PROCESS IS " + c.sensitivity + "\n"), std::string::npos);
    EXPECT_NE(files.listing().find("\n\n  MODE: " + c.name + "\n\n"), std::string::npos) << files.listing();
  }
  Files files;
  // Estimation needs both other processes; each call lacks one of them.
  EXPECT_THROW(SGLO1BAS6IPAR({false, true, true, 0, 5}, files.units), Stop);
  EXPECT_THROW(SGLO1BAS6IPAR({true, false, true, 0, 5}, files.units), Stop);
}

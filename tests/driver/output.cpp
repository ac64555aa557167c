/*
 * Checks what GWF1BAS6OT saves and prints at the end of a time step. Step builds a small solved
 * model, a test sets the wishes in its OutputControl, and saved() runs the output once and returns
 * the whole file. Expected values all follow from the heads, the IBOUND codes and the starting
 * heads of 10 set in Step.
 */
#include <cstring>

#include "driver/output.h"
#include "files.h"

namespace {

// Two layers of one row and three columns; the middle cell of layer 1 is no part of the flow.
struct Step {
  Files files;
  Grid grid;
  Time time;
  Flow flow;
  Basic basic;
  OutputControl oc;
  StepResult result{.converged = true};

  Step() {
    // The dimensions have to be set before Flow is made from the grid, as the loop below fills six
    // cells.
    grid.NCOL = 3, grid.NROW = 1, grid.NLAY = 2;
    flow = Flow(grid);
    const double head[] = {9, -999, 8, 7.5, 7.25, 7};
    const int status[] = {1, 0, 1, -1, 1, 1};
    for (int n = 0; n < 6; ++n) flow.HNEW[n] = head[n], flow.IBOUND[n] = status[n], flow.STRT[n] = 10;
    time.KPER = 1, time.KSTP = 2, time.DELT = 0.5, time.PERTIME = 1.5, time.TOTIM = 2.5;
    oc.IOFLG = Numbered<OutputControl::Layer>(2);
    oc.HDOUTFLAG = true;
    files.units.open(30, files.path("saved"), Form::Formatted, Status::Replace, Action::ReadWrite);
    files.units.open(31, files.path("saved.bin"), Form::Binary, Status::Replace, Action::ReadWrite);
  }
  // Each call is another output step. The files stay open between calls, so a second call returns
  // the text of both. The flush is needed because the file is read by its path, past the unit's
  // buffer.
  std::string saved(int unit) {
    GWF1BAS6OT(result, basic, grid, time, flow, oc, Budget(), files.units);
    files.units.flush(unit);
    return files.read(unit == 30 ? "saved" : "saved.bin");
  }
};

TEST(Output, SavedTextWithLabels) {
  Step s;
  // All three results share one unit, and the file shows their order: by kind, not by layer. The
  // heads of layer 2 come before the drawdowns of layer 1. Drawdowns have no heading, as no label
  // is asked for them. With two fields to a line, three columns take two lines.
  s.oc.HEADSAVEUNIT = s.oc.DDNSAVEUNIT = s.oc.IBNDSAVEUNIT = 30;
  s.oc.CHEDFM = s.oc.DDNSAVEFMT = "(2F8.2)             ";
  s.oc.HEADSAVELABEL = s.oc.IBNDSAVELABEL = true;
  s.oc.IOFLG[1] = {.saveDrawdown = true, .saveIbound = true};
  s.oc.IOFLG[2] = {.saveHead = true};
  EXPECT_EQ(s.saved(30),
            "     2    1   1.500000E+00   2.500000E+00             HEAD     3     1     2 (2F8.2)             \n"
            "    7.50    7.25\n"
            "    7.00\n"
            "    1.00 -999.00\n"  // drawdown, but the head itself where there is no flow
            "    2.00\n"
            "     2    1   1.500000E+00   2.500000E+00           IBOUND     3     1     1 (20I4)              \n"
            "   1   0   1\n");
}

TEST(Output, BinaryHeads) {
  Step s;
  s.oc.HEADSAVEUNIT = 31;
  s.oc.IOFLG[1].saveHead = s.oc.IOFLG[2].saveHead = true;
  const std::string records = s.saved(31);
  // The heading of a layer takes 4 + 4 + 8 + 8 + 16 + 4 + 4 + 4 = 52 bytes and its heads 24 more.
  // A total of 152 leaves no room for record marks.
  ASSERT_EQ(records.size(), 2 * (52 + 3 * sizeof(double)));
  const std::string second = records.substr(52 + 3 * sizeof(double));
  // The bytes are copied out because a number may start anywhere in the string, not only where its
  // type is aligned.
  const auto integer = [&](std::size_t at) { int n; std::memcpy(&n, &second[at], 4); return n; };
  const auto real = [&](std::size_t at) { double r; std::memcpy(&r, &second[at], 8); return r; };
  EXPECT_EQ(integer(0), 2);
  EXPECT_EQ(integer(4), 1);
  EXPECT_EQ(real(8), 1.5);
  EXPECT_EQ(real(16), 2.5);
  EXPECT_EQ(second.substr(24, 16), "            HEAD");
  EXPECT_EQ(integer(40), 3);
  EXPECT_EQ(integer(44), 1);
  EXPECT_EQ(integer(48), 2);
  EXPECT_EQ(real(52 + 8), 7.25);
}

// With XSECTION the first entry of the flags speaks for one array whose rows are the layers.
TEST(Output, CrossSection) {
  Step s;
  s.basic.XSECFLAG = true;
  s.oc.HEADSAVEUNIT = 30;
  s.oc.CHEDFM = "(3F8.2)             ";
  s.oc.HEADSAVELABEL = true;
  s.oc.HEADPRFMT = 4;
  s.oc.IOFLG[1] = {.printHead = true, .saveHead = true};
  // These wishes must have no effect: layer 2 is only a row of the section. The heading of the
  // saved heads accordingly has 2 rows and -1 for the layer.
  s.oc.IOFLG[2] = {.printDrawdown = true, .saveDrawdown = true};
  EXPECT_EQ(s.saved(30),
            "     2    1   1.500000E+00   2.500000E+00             HEAD     3     2    -1 (3F8.2)             \n"
            "    9.00 -999.00    8.00\n"
            "    7.50    7.25    7.00\n");
  const std::string listing = s.files.listing();
  EXPECT_NE(listing.find("            HEAD FOR CROSS SECTION AT END OF TIME STEP  2 IN STRESS PERIOD    1"), std::string::npos)
      << listing;
  EXPECT_NE(listing.find("   2     7.50    7.25    7.00"), std::string::npos) << listing;
  EXPECT_EQ(listing.find("DRAWDOWN"), std::string::npos) << listing;
}

// DDREFERENCE: this step's drawdowns still refer to the old heads, those of later steps to the heads of this step.
TEST(Output, NewReferenceOfDrawdown) {
  Step s;
  s.oc.DDNSAVEUNIT = 30;
  s.oc.DDNSAVEFMT = "(3F8.2)             ";
  s.oc.IOFLG[2].saveDrawdown = true;
  s.oc.DDREFSTEP = true;
  // Starting heads of 10 less 7.5, 7.25 and 7.
  const std::string before = "    2.50    2.75    3.00\n";
  EXPECT_EQ(s.saved(30), before);
  // GWF1BAS6OT clears the flag itself once the heads have become the new reference. The third cell
  // then falls from 7 to 6.5, a drawdown of 0.5, while the others stay at 0.
  EXPECT_FALSE(s.oc.DDREFSTEP);
  s.flow.HNEW[5] = 6.5;
  EXPECT_EQ(s.saved(30), before + "    0.00    0.00    0.50\n");
}

// The time summary and a page mark follow whatever else this step printed, and nothing else.
TEST(Output, StepsThatPrintNothingLeaveNoTrace) {
  Step s;
  s.saved(30);
  EXPECT_EQ(s.files.listing(), "");
  s.result.converged = false;
  s.saved(30);
  const std::string listing = s.files.listing();
  // Nothing was asked for, yet a failure is told, and as the first thing in the listing, since the
  // first call left it empty.
  EXPECT_EQ(listing.find("\n           ****FAILED TO CONVERGE IN TIME STEP  2 OF STRESS PERIOD    1****\n"), 0u) << listing;
  EXPECT_NE(listing.find("TIME SUMMARY"), std::string::npos);
  EXPECT_TRUE(listing.ends_with("\n1\n")) << listing;
}

// Heads that were never solved are saved, but not printed.
TEST(Output, NothingToSolve) {
  Step s;
  s.result.equationPresent = false;
  s.oc.HEADSAVEUNIT = 30;
  s.oc.CHEDFM = "(3F8.2)             ";
  s.oc.IOFLG[2] = {.printHead = true, .saveHead = true};
  // No heading comes before the heads, as HEADSAVELABEL is not set.
  EXPECT_EQ(s.saved(30), "    7.50    7.25    7.00\n");
  EXPECT_NE(s.files.listing().find("NO FLOW EQUATION TO SOLVE IN TIME STEP  2 OF STRESS PERIOD  1\n ALL HEADS ARE 0.0\n"),
            std::string::npos);
  EXPECT_EQ(s.files.listing().find("HEAD IN LAYER"), std::string::npos);
}

}  // namespace

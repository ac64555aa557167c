#include "driver/basic.h"

#include <cmath>

#include "files.h"

namespace {

// The lines before the options: the first two with # are headings, later ones only comments.
TEST(Basic, HeadingsAndOptions) {
  struct Case {
    std::string file, heading1, heading2;
    bool XSECTION, CHTOCH;
  };
  const Case cases[] = {
      {"free\n", "", "", false, false},
      {"# one\nXSECTION CHTOCH\n", "# one", "", true, true},
      {"#one\n#two\n# three\n# four\nFREE,chtoch sesame\n", "#one", "#two", false, true},
      {"#" + std::string(99, 'x') + "\n\n", "#" + std::string(79, 'x'), "", false, false},
  };
  for (const Case& c : cases) {
    Files files;
    NameFile names;
    names.BAS = files.input(11, c.file);
    Grid grid;
    grid.NCOL = 3, grid.NROW = 1, grid.NLAY = 2;
    Basic basic;
    Time time;
    Flow flow(grid);
    Space space;
    GWF1BAS6AL(basic, names, grid, time, flow, space, files.units);
    EXPECT_EQ(basic.HEADING[0], c.heading1 + std::string(80 - c.heading1.size(), ' '));
    EXPECT_EQ(basic.HEADING[1], c.heading2 + std::string(80 - c.heading2.size(), ' '));
    EXPECT_EQ(basic.XSECFLAG, c.XSECTION) << c.file;
    EXPECT_EQ(flow.CHTOCHFLAG, c.CHTOCH) << c.file;
    EXPECT_EQ(space.IR, 10);
  }
}

// A vertical section: the rows of its arrays are the layers. Cells without flow show HNOFLO, whatever head they start with.
TEST(Basic, StatusAndHeadsOfASection) {
  Files files;
  NameFile names;
  names.FREEFLAG = true;
  names.BAS = files.input(11, "INTERNAL 1 (FREE) -1\n1 1 0\n-1 1 1\n-999\nINTERNAL 1 (FREE) -1\n1 2 3\n4 5 6\n");
  Grid grid;
  grid.NCOL = 3, grid.NROW = 1, grid.NLAY = 2;
  Basic basic;
  basic.XSECFLAG = true;
  Flow flow(grid);
  OutputControl oc;
  GWF1BAS6RP(basic, names, grid, {}, flow, oc, files.units);
  const double heads[] = {1, 2, -999, 4, 5, 6};
  for (int n = 0; n < 6; ++n) EXPECT_EQ(flow.HNEW[n], heads[n]);
  EXPECT_EQ(flow.STRT[2], 3);
  EXPECT_EQ(flow.IBOUND[3], -1);
}

TEST(Basic, ASectionHasOneRow) {
  Files files;
  NameFile names;
  names.BAS = files.input(11, "XSECTION\n");
  Grid grid;
  grid.NCOL = 3, grid.NROW = 2, grid.NLAY = 2;
  Basic basic;
  Time time;
  Flow flow(grid);
  Space space;
  EXPECT_THROW(GWF1BAS6AL(basic, names, grid, time, flow, space, files.units), Stop);
  EXPECT_NE(files.listing().find("XSECTION NEEDS A GRID OF ONE ROW"), std::string::npos);
}

// Steps of a period are a geometric series: 10/7 + 20/7 + 40/7 = 10. However many they are, its last one ends with it.
TEST(TimeSteps, AddUpToThePeriod) {
  struct Case {
    double PERLEN;
    int NSTEP;
    double TSMULT, first;
  };
  const Case cases[] = {{10, 3, 2, 10. / 7}, {10, 4, 1, 2.5}, {10, 1, 1.7, 10},
                        {1, 200, 1.1, 0.1 / (std::pow(1.1, 200) - 1)}, {0.7, 90, 0.9, 0.07 / (1 - std::pow(0.9, 90))},
                        {0.1, 3000, 1, 0.1 / 3000}};
  for (const Case& c : cases) {
    Files files;
    Time time;
    Flow flow;
    time.PERLEN = Numbered<Real>(2, c.PERLEN);
    time.NSTEP = Numbered<int>(2, c.NSTEP);
    time.TSMULT = Numbered<Real>(2, c.TSMULT);
    time.SSFLAG = Numbered<int>(2, 0);
    time.KPER = 2;
    GWF1BAS6ST(time, files.units);
    EXPECT_NEAR(time.DELT, c.first, 1e-12 * c.first);
    double sum = 0;
    for (time.KSTP = 1; time.KSTP <= c.NSTEP; ++time.KSTP) {
      GWF1BAS6AD(time, flow);
      sum += time.DELT;
      EXPECT_NEAR(time.PERTIME, sum, 1e-12 * c.PERLEN);
      EXPECT_NEAR(time.TOTIM, c.PERLEN + sum, 1e-12 * c.PERLEN);
    }
    EXPECT_EQ(time.PERTIME, c.PERLEN);
    EXPECT_EQ(time.TOTIM, 2 * c.PERLEN);
    EXPECT_EQ(time.stepCount, c.NSTEP);
  }
}

TEST(TimeSteps, TransientStepWithoutLength) {
  Files files;
  Time time;
  time.PERLEN = Numbered<Real>(1, 1);
  time.NSTEP = Numbered<int>(1, 2000);
  time.TSMULT = Numbered<Real>(1, 2);  // the first step would be 1/(2^2000 - 1)
  time.SSFLAG = Numbered<int>(1, 0);
  time.KPER = 1;
  EXPECT_THROW(GWF1BAS6ST(time, files.units), Stop);
}

TEST(Basic, IsThereAnythingToSolve) {
  Cells<Real> rightSide(2, 2);
  Cells<double> heads(2, 2);
  EXPECT_FALSE(UZEROCHECK(rightSide, heads));
  rightSide[3] = -1e-300;
  EXPECT_TRUE(UZEROCHECK(rightSide, heads));
  rightSide[3] = 0;
  heads[3] = NAN;
  EXPECT_TRUE(UZEROCHECK(rightSide, heads));
}

}  // namespace

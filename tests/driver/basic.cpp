#include "driver/basic.h"

#include <cmath>

#include "files.h"

namespace {

// Steps of a period are a geometric series: 10/7 + 20/7 + 40/7 = 10.
TEST(TimeSteps, AddUpToThePeriod) {
  struct Case {
    double PERLEN;
    int NSTEP;
    double TSMULT, first;
  };
  const Case cases[] = {{10, 3, 2, 10. / 7}, {10, 4, 1, 2.5}, {10, 1, 1.7, 10}, {1, 200, 1.1, 0.1 / (std::pow(1.1, 200) - 1)}};
  for (const Case& c : cases) {
    Files files;
    Time time;
    Flow flow;
    time.PERLEN = Numbered<Real>(1, c.PERLEN);
    time.NSTEP = Numbered<int>(1, c.NSTEP);
    time.TSMULT = Numbered<Real>(1, c.TSMULT);
    time.SSFLAG = Numbered<int>(1, 0);
    time.KPER = 1;
    time.TOTIM = 5;
    GWF1BAS6ST(time, files.units);
    EXPECT_NEAR(time.DELT, c.first, 1e-12 * c.first);
    for (time.KSTP = 1; time.KSTP <= c.NSTEP; ++time.KSTP) GWF1BAS6AD(time, flow);
    EXPECT_NEAR(time.PERTIME, c.PERLEN, 1e-12 * c.PERLEN);
    EXPECT_NEAR(time.TOTIM, 5 + c.PERLEN, 1e-12 * c.PERLEN);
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

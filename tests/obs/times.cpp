/*
 * Checks how UOBSTI turns a period and an offset into a time step, a fraction and a time since the
 * start. The steps of periods() are numbered through its three periods as 1 to 5, 6, and 7 to 16,
 * and end at time 41. One test compares a table of cases, one varies the lengths of steps, and one
 * looks for refusals in the listing.
 */
#include <cmath>

#include "files.h"
#include "obs/observations.h"

namespace {

Time periods() {  // 10 days in 5 equal steps, a steady day, 30 days in 10 steps that grow
  Time t;
  t.NPER = 3;
  t.PERLEN = Numbered<Real>(3);
  t.NSTEP = Numbered<int>(3);
  t.TSMULT = Numbered<Real>(3, 1);
  t.SSFLAG = Numbered<int>(3);
  const Real lengths[] = {10, 1, 30};
  const int steps[] = {5, 1, 10};
  for (int p = 1; p <= 3; ++p) t.PERLEN[p] = lengths[p - 1], t.NSTEP[p] = steps[p - 1];
  t.SSFLAG[2] = 1;
  t.TSMULT[3] = Real{1.1};
  return t;
}

TEST(ObservationTimes, LieBetweenTheEndsOfSteps) {
  // The ten steps are a geometric series with the sum 30, first * (1.1^10 - 1) / .1, so first is
  // about 1.882.
  const double first = 30 * .1 / (std::pow(1.1, 10) - 1);  // step of the third period
  const struct {
    int IREFSP;
    double TOFFSET;
    bool isFlow;
    // OBSSTEP is the step before the time, OBSFRAC the part of the next one that has passed. Day
    // .5 of a two-day step gives a head 0 and .25, but a flow 1 and 0. Day 2, the end of step 1,
    // gives 0 and 1, not 1 and 0.
    int OBSSTEP;
    double OBSFRAC, OBSTIME;
  } cases[] = {{1, 0, false, 0, 0, 0},
               {1, 0, true, 1, 0, 0},  // no flow before the first step
               {1, .5, false, 0, .25, .5},
               {1, .5, true, 1, 0, .5},
               {1, 2, false, 0, 1, 2},
               {1, 3, true, 1, .5, 3},
               {1, 10, false, 4, 1, 10},
               {1, 10.5, false, 6, 0, 10.5},  // a steady step has one value
               {2, 0, false, 6, 0, 10},
               {2, 1, true, 6, 0, 11},
               {3, 0, false, 6, 0, 11},
               {3, first, false, 6, 1, 11 + first},
               {3, first * 1.55, true, 7, .5, 11 + first * 1.55},
               {3, 30, false, 15, 1, 41},
               {3, 30.00001, false, 16, 0, 41},
               {1, 41, true, 15, 1, 41}};
  Files files;
  for (const auto& c : cases) {
    const ObservationTime t = UOBSTI("H", c.IREFSP, c.TOFFSET, c.isFlow, periods(), 10, files.units);
    EXPECT_EQ(t.OBSSTEP, c.OBSSTEP) << c.IREFSP << " " << c.TOFFSET;
    EXPECT_NEAR(t.OBSFRAC, c.OBSFRAC, 1e-5) << c.IREFSP << " " << c.TOFFSET;
    // Wide enough for 30.00001 days into the third period, which is a hair past the end and still
    // counts as 41.
    EXPECT_NEAR(t.OBSTIME, c.OBSTIME, 1e-4) << c.IREFSP << " " << c.TOFFSET;
  }
}

// However the lengths of the steps are rounded.
TEST(ObservationTimes, EndOfPeriodIsEndOfStep) {
  Files files;
  for (const double length : {1., 7., 30., 365.25, 1e6 / 3})
    for (const int steps : {1, 3, 10, 37})
      for (const double multiplier : {1., 1.1, 1.3, .9}) {
        Time t = periods();
        t.PERLEN[1] = length, t.NSTEP[1] = steps, t.TSMULT[1] = multiplier;
        // Reading the offset back from PERLEN gives it the same rounding as the length that the
        // steps divide.
        const ObservationTime end = UOBSTI("H", 1, t.PERLEN[1], false, t, 10, files.units);
        EXPECT_EQ(end.OBSSTEP, steps - 1) << length << " " << steps << " " << multiplier;
        // Exactly 1, without a tolerance: a rounding error would show as a little less, or as a
        // step of the next period.
        EXPECT_EQ(end.OBSFRAC, 1);
      }
}

TEST(ObservationTimes, RefusesTimesThatAreNotSimulated) {
  const struct {
    int IREFSP;
    double TOFFSET;
    const char* message;
  } cases[] = {{0, 0, "BETWEEN 1 AND NPER"},
               {4, 0, "BETWEEN 1 AND NPER"},
               {1, -1, "TOFFSET IS NEGATIVE"},
               {1, 41.1, "IS AFTER END OF SIMULATION"},
               {3, 1e30, "IS AFTER END OF SIMULATION"}};
  for (const auto& c : cases) {
    // New for each case, so that a message can't come from the case before.
    Files files;
    EXPECT_THROW(UOBSTI("H", c.IREFSP, c.TOFFSET, false, periods(), 10, files.units), Stop);
    EXPECT_TRUE(files.lists(c.message)) << files.listing();
  }
}

}  // namespace

/*
 * Checks what a run reports about itself: elapsed time, start stamp, notices and the file that
 * describes an error. The first two tests write through a Files object and compare its whole
 * listing, blank lines included. The last one compares standard output and the error file instead,
 * and works in the folder of its Files object because that file goes by a bare name.
 */
#include "driver/runstamps.h"

#include <cstdlib>
#include <ctime>

#include "files.h"

using namespace std::chrono;

TEST(RunStamps, ElapsedTimeHasOneOfFourLayouts) {
  // From an hour up, seconds are rounded to whole ones: 4.499 gives 4, 4.500 gives 5. 49 hours
  // become 2 days and 1 hour.
  const struct { milliseconds elapsed; std::string text; } cases[] = {
      {milliseconds(20000), " Elapsed run time: 20.000 Seconds\n"},
      {milliseconds(7), " Elapsed run time:  0.007 Seconds\n"},
      {milliseconds(-5), " Elapsed run time:  0.000 Seconds\n"},  // the clock was set back
      {minutes(3) + milliseconds(4056), " Elapsed run time:  3 Minutes,  4.056 Seconds\n"},
      {hours(5) + minutes(3) + milliseconds(4499), " Elapsed run time:  5 Hours,  3 Minutes,  4 Seconds\n"},
      {hours(5) + milliseconds(4500), " Elapsed run time:  5 Hours,  0 Minutes,  5 Seconds\n"},
      {hours(49) + minutes(59), " Elapsed run time:   2 Days,  1 Hours, 59 Minutes,  0 Seconds\n"}};
  Files files;
  std::string expected;
  for (const auto& c : cases) {
    elapsedTime(c.elapsed, 10, files.units);
    expected += c.text + "\n";
  }
  EXPECT_EQ(files.listing(), expected);
}

TEST(RunStamps, DatesAndNotices) {
  Files files;
  // With the zone fixed, a conversion to local time still gives 7:05:09 on any machine.
  setenv("TZ", "UTC", 1);
  tzset();
  runStartStamp(sys_days(2024y / 2 / 29) + hours(7) + minutes(5) + seconds(9), 10, files.units);
  UELAPSEDTIME(Clock::now(), 1, {}, files.units);
  UELAPSEDTIME(Clock::now(), 12, {}, files.units);
  EXPECT_EQ(files.listing(),
            " Run start date and time (yyyy/mm/dd hh:mm:ss): 2024/02/29  7:05:09\n\n"
            "\n A Message has been generated concerning this simulation.\n Search above for \"NOTICE\".\n"
            "\n  12 Messages have been generated concerning this simulation.\n Search above for \"NOTICE\".\n");
}

// An error ends the run and keeps the file that describes it; so does a warning when the run ends anyway.
TEST(RunStamps, ErrorFileIsKeptWhenSomethingIsInIt) {
  Files files;
  const auto before = std::filesystem::current_path();
  std::filesystem::current_path(files.path(""));
  const std::string report = "\n Error condition or warning reported\n\n"
                             " File \"aqlxerr.p00\" contains a description of the error or warning\n";
  // 0 is no error, -1 a warning, 1 an error. UERRCHECK throws only for 1; UERRSTOP throws for 0 as
  // well, but without a report.
  for (const int flag : {0, -1, 1}) {
    SCOPED_TRACE(flag);
    // The previous pass may have left its file, which would spoil the check after UERRFILEOPEN.
    std::filesystem::remove("aqlxerr.p00");
    UERRFILEOPEN(files.units);
    EXPECT_EQ(files.units.ERRFLAG, 0);
    EXPECT_FALSE(std::filesystem::exists("aqlxerr.p00"));  // another run in this folder may have one
    if (flag != 0) files.units.write(Units::ERRUNIT, "('what is wrong')"_f);
    files.units.ERRFLAG = flag;
    testing::internal::CaptureStdout();
    if (flag <= 0) {
      EXPECT_NO_THROW(UERRCHECK(files.units));
      EXPECT_THROW(UERRSTOP(files.units), Stop);
    } else {
      EXPECT_THROW(UERRCHECK(files.units), Stop);
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), flag == 0 ? "" : report);
    EXPECT_EQ(std::filesystem::exists("aqlxerr.p00"), flag != 0);
    // A missing file reads as an empty string.
    EXPECT_EQ(files.read("aqlxerr.p00"), flag == 0 ? "" : "what is wrong\n");
  }
  std::filesystem::current_path(before);
}

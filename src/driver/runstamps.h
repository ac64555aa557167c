#pragma once
#include <chrono>
#include <string_view>

#include "driver/namefile.h"
#include "records/units.h"

// What the program says of itself and of its runs: the banner, the error file, dates and times.

constexpr std::string_view VERSION = "1.18.01 06/20/2008";
constexpr std::string_view TITLE = "THREE-DIMENSIONAL GROUND-WATER FLOW BY THE METHOD OF FINITE DIFFERENCES";

// The error file, aqlxerr.p00 in the working folder: a routine that records an error or a warning describes it there,
// on unit Units::ERRUNIT, and sets units.ERRFLAG. The first line makes the file, so that runs in one folder leave each
// other alone. A single run that ends without any error has none.
void UERRFILEOPEN(Units& units);  // nothing is recorded yet
void UERRFILEDEL(Units& units);
void errorFileReport(Units& units);  // names the file on the screen and keeps it
// Reports the file when something was recorded, deletes it otherwise; stops. The reason is that of `Stop`.
[[noreturn]] void UERRSTOP(Units& units, std::string reason = "");
void UERRCHECK(Units& units);  // reports and stops when an error was recorded, not for a warning

using Clock = std::chrono::system_clock;

void runStartStamp(Clock::time_point start, int IOUT, Units& units);
void elapsedTime(Clock::duration elapsed, int IOUT, Units& units);
// The last lines of a run: how many notices the listing holds, when the run ended, how long it took.
void UELAPSEDTIME(Clock::time_point start, int NOTICECOUNT, const NameFile& names, Units& units);

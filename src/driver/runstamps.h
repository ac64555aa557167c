#pragma once
#include "driver/namefile.h"
#include "records/units.h"

// The error file, and the date and time stamps of a run.

struct Clock {  // local time
  int year, month, day, hour, minute, second, millisecond;
  static Clock now();
};

void UERRFILEOPEN(Units& units);
void UERRFILEDEL(Units& units);
[[noreturn]] void UERRSTOP(Units& units);  // reports the error file when something was recorded, then stops
void UERRCHECK(Units& units);              // the same, only when an error was recorded

void runStartStamp(const Clock& start, int IOUT, Units& units);
void UELAPSEDTIME(const Clock& start, int NOTICECOUNT, const NameFile& names, Units& units);
double elapsedSeconds(const Clock& start, const Clock& end);

#include "driver/runstamps.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <set>

namespace {

void stamp(std::string_view label, Clock::time_point when, int IOUT, Units& units) {
  const std::time_t seconds = Clock::to_time_t(when);
  const std::tm t = *std::localtime(&seconds);
  units.write(IOUT, "(1X,A,I4,'/',I2.2,'/',I2.2,1X,I2,':',I2.2,':',I2.2)"_f, label,
              t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec);
}

// How often a listing has the word that its reader should look for.
int warningsIn(const std::string& path) {
  constexpr std::string_view word = "WARNING";
  std::error_code none;
  if (!std::filesystem::is_regular_file(path, none)) return 0;
  std::ifstream listing(path, std::ios::binary);
  std::string block(1 << 20, ' '), text;
  int count = 0;
  while (listing.read(block.data(), static_cast<std::streamsize>(block.size())), listing.gcount() > 0) {
    text.erase(0, text.size() - std::min(text.size(), word.size() - 1));  // the word may begin in the block before
    text.append(block, 0, static_cast<std::size_t>(listing.gcount()));
    for (auto at = text.find(word); at != text.npos; at = text.find(word, at + word.size())) ++count;
  }
  return count;
}

void tellOfWarnings(Units& units) {
  std::string counts;
  for (const int IOUT : std::set{units.GLOBAL, units.LIST, units.IOUTQSL}) {
    if (IOUT == 0) continue;
    units.flush(IOUT);
    if (const int count = warningsIn(units.path(IOUT)))
      counts += (counts.empty() ? "" : ", ") + std::to_string(count) + " in " + units.path(IOUT);
  }
  if (!counts.empty()) units.write(0, "(1X,'Warnings: ',A)"_f, counts);
}

}  // namespace

void UERRFILEOPEN(Units& units) { units.ERRFLAG = 0; }

void UERRFILEDEL(Units& units) { units.closeAndDelete(Units::ERRUNIT); }

void errorFileReport(Units& units) {
  if (!units.isOpen(Units::ERRUNIT)) return;  // it belongs to another run
  units.write(0, "(/,' Error condition or warning reported',/,/,' File \"',A,'\" contains a description of the error or "
                 "warning')"_f, Units::ERRORFILE);
  units.close(Units::ERRUNIT);
}

void UERRSTOP(Units& units, std::string reason) {
  if (reason.empty()) reason = units.lastWords();  // before the screen hears of the file
  if (units.ERRFLAG != 0) errorFileReport(units);
  else UERRFILEDEL(units);
  USTOP("", reason);
}

void UERRCHECK(Units& units) {
  if (units.ERRFLAG > 0) UERRSTOP(units);
}

void runStartStamp(Clock::time_point start, int IOUT, Units& units) {
  stamp("Run start date and time (yyyy/mm/dd hh:mm:ss): ", start, IOUT, units);
  units.write(IOUT, "()"_f);
}

void elapsedTime(Clock::duration elapsed, int IOUT, Units& units) {
  using namespace std::chrono;
  const long total = std::max(0L, static_cast<long>(duration_cast<milliseconds>(elapsed).count()));
  const int milli = static_cast<int>(total % 1000), seconds = static_cast<int>(total / 1000 % 60);
  const int minutes = static_cast<int>(total / 60000 % 60), hours = static_cast<int>(total / 3600000 % 24);
  const int days = static_cast<int>(total / 86400000);
  const int rounded = seconds + (milli >= 500 ? 1 : 0);
  if (days > 0)
    units.write(IOUT, "(1X,'Elapsed run time: ',I3,' Days, ',I2,' Hours, ',I2,' Minutes, ',I2,' Seconds',/)"_f, days,
                hours, minutes, rounded);
  else if (hours > 0)
    units.write(IOUT, "(1X,'Elapsed run time: ',I2,' Hours, ',I2,' Minutes, ',I2,' Seconds',/)"_f, hours, minutes,
                rounded);
  else if (minutes > 0)
    units.write(IOUT, "(1X,'Elapsed run time: ',I2,' Minutes, ',I2,'.',I3.3,' Seconds',/)"_f, minutes, seconds, milli);
  else
    units.write(IOUT, "(1X,'Elapsed run time: ',I2,'.',I3.3,' Seconds',/)"_f, seconds, milli);
}

void UELAPSEDTIME(Clock::time_point start, int NOTICECOUNT, const NameFile& names, Units& units) {
  if (NOTICECOUNT == 1)
    units.write(units.GLOBAL, "(/,1X,'A Message has been generated concerning this simulation.')"_f);
  if (NOTICECOUNT > 1)
    units.write(units.GLOBAL, "(/,1X,I3,1X,'Messages have been generated concerning this simulation.')"_f,
                NOTICECOUNT);
  if (NOTICECOUNT > 0) units.write(units.GLOBAL, "(' Search above for \"NOTICE\".')"_f);

  tellOfWarnings(units);
  const Clock::time_point end = Clock::now();
  stamp("Run end date and time (yyyy/mm/dd hh:mm:ss): ", end, 0, units);
  elapsedTime(end - start, 0, units);
  if (!names.PRINTTIMEFLAG) return;
  units.write(units.GLOBAL, "()"_f);
  stamp("Run end date and time (yyyy/mm/dd hh:mm:ss): ", end, units.GLOBAL, units);
  elapsedTime(end - start, units.GLOBAL, units);
}

#include <sys/stat.h>

#include <csignal>
#include <cstdio>
#include <exception>
#include <set>

#include "driver/start.h"

namespace {

// Whether standard output and standard error lead to one place, such as a terminal: there nothing is said twice.
bool showTogether() {
  struct stat out, err;
  return fstat(1, &out) == 0 && fstat(2, &err) == 0 && out.st_dev == err.st_dev && out.st_ino == err.st_ino;
}

// Why the run has stopped, for standard error.
std::string reasonOf(const Stop& stop, Units& units) {
  if (!stop.reason.empty()) return stop.reason;
  const std::string words = units.lastWords();
  return words.empty() && !showTogether() ? units.lastShown() : words;
}

// Ends a run before its time, with the listing complete and every file closed.
int stopped(const Stop& stop, Units& units) {
  try {
    const int listing = units.listing();
    units.endProgress();
    if (!stop.message.empty()) units.write(0, "(1X,A)"_f, stop.message);
    std::string told = reasonOf(stop, units);
    const std::string where = units.lastRead();
    if (!where.empty()) {
      for (int unit : std::set{listing, units.GLOBAL})
        if (unit > 0) units.write(unit, "(/,1X,'STOPPED WHILE READING ',A)"_f, where);
      told += "Stopped while reading " + where + '\n';
    } else if (stop.reason.empty() && !units.path(listing).empty()) {
      told += "The run has stopped. Its listing is " + units.path(listing) + '\n';
    }
    std::fputs(told.c_str(), stderr);
    if (units.isOpen(Units::BATCHREPORT))
      units.write(Units::BATCHREPORT, "(' The run has stopped, and the batch with it:',/,A)"_f,
                  told.substr(0, told.find_last_not_of('\n') + 1));
    units.closeAll();
  } catch (const std::exception& fault) {  // a full disk, for one
    std::fprintf(stderr, "%s\n", fault.what());
  }
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);  // whoever reads the screen may stop reading; the run goes on
  std::signal(SIGXFSZ, SIG_IGN);  // a file that may grow no larger is an error like others
  Units units;
  try {
    for (int n = 2; n < argc; ++n)
      units.write(0, "(1X,'Not used: ',A,'. Several models are listed in aquilex.bf.')"_f, argv[n]);
    runNameFiles(argc > 1 ? argv[1] : "", units);
    return 0;
  } catch (const Stop& stop) {
    return stopped(stop, units);
  } catch (const std::exception& fault) {
    return stopped(Stop(fault.what()), units);
  }
}

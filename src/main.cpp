#include <csignal>
#include <cstdio>
#include <exception>
#include <set>

#include "driver/start.h"

namespace {

// Ends a run before its time, with the listing complete and every file closed.
int stopped(const Stop& stop, Units& units) {
  try {
    const int listing = units.lastListing();
    units.endProgress();
    if (!stop.message.empty()) units.write(0, "(1X,A)"_f, stop.message);
    units.flush(0);
    std::string told = stop.reason.empty() ? units.lastWords() : stop.reason;
    const std::string where = units.lastRead();
    if (!where.empty()) {
      for (int unit : std::set{listing, units.GLOBAL})
        if (unit > 0) units.write(unit, "(/,1X,'STOPPED WHILE READING ',A)"_f, where);
      told += "Stopped while reading " + where + '\n';
    } else if (stop.reason.empty() && !units.path(listing).empty()) {
      told += "The run has stopped. Its listing is " + units.path(listing) + '\n';
    }
    std::fputs(told.c_str(), stderr);
    units.closeAll();
  } catch (const std::exception& fault) {  // a full disk, for one
    std::fprintf(stderr, "%s\n", fault.what());
  }
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);  // whoever reads the screen may stop reading; the run goes on
  Units units;
  try {
    for (int n = 2; n < argc; ++n)
      units.write(0, "(1X,'Not used: ',A,'. Several models are listed in aquilex.bf.')"_f, argv[n]);
    return runNameFiles(argc > 1 ? argv[1] : "", units);
  } catch (const Stop& stop) {
    return stopped(stop, units);
  } catch (const std::exception& fault) {
    return stopped(Stop(fault.what()), units);
  }
}

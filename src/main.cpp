#include <csignal>
#include <cstdio>
#include <exception>
#include <set>

#include "driver/start.h"

namespace {

// Ends a run before its time, with the listing complete and every file closed.
int stopped(const std::string& message, Units& units) {
  try {
    if (!message.empty()) units.write(0, "(1X,A)"_f, message);
    const std::string where = units.lastRead();
    const int listing = units.LIST > 0 ? units.LIST : units.GLOBAL;
    units.flush(0);
    if (!where.empty()) {
      for (int unit : std::set{listing, units.GLOBAL})
        if (unit > 0) units.write(unit, "(/,1X,'STOPPED WHILE READING ',A)"_f, where);
      std::fprintf(stderr, "Stopped while reading %s\n", where.c_str());
    } else if (listing > 0) {
      std::fprintf(stderr, "The run has stopped. Its listing is %s\n", units.path(listing).c_str());
    }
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
    return runNameFiles(argc > 1 ? argv[1] : "", units);
  } catch (const std::exception& reason) {
    return stopped(reason.what(), units);
  }
}

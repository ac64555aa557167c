#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <exception>

#include "driver/start.h"

namespace {

// Ends a run before its time, with the listing complete and every file closed.
int stopped(const Stop& stop, Units& units) {
  try {
    tellWhyStopped(stop, units);
    units.closeAll();
  } catch (const std::exception& fault) {  // a full disk, for one
    std::fprintf(stderr, "%s\n", fault.what());
  }
  return 1;
}

// A keyboard or screen that is closed leaves its number to the next file that is opened: a result would get the text of
// the screen.
void fillClosed() {
  int last = open("/dev/null", O_RDWR);
  while (last >= 0 && last < 3) last = dup(last);
  if (last >= 0) close(last);
}

}  // namespace

int main(int argc, char** argv) {
  fillClosed();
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

#include <cstdio>

#include "driver/run.h"

int main(int argc, char** argv) {
  Units units;
  try {
    simulate(argc > 1 ? argv[1] : "", units);
    return 0;
  } catch (const Stop& stop) {
    if (!stop.message.empty()) std::printf(" %s\n", stop.message.c_str());
  }
  units.closeAll();
  return 1;
}

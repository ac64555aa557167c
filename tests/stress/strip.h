#pragma once
#include "files.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

// A row of active cells with an area of 2 · 5, in one layer or more, and all that a package is handed besides. Its file
// is on unit 11.
struct Strip {
  Files files;
  Units& units = files.units;
  Grid grid;
  Time time;
  Flow flow;
  Budget budget;
  Parameters parameters;
  Space space;

  Strip(int columns, int layers, const std::string& input) {
    grid.NCOL = columns, grid.NROW = 1, grid.NLAY = layers;
    grid.DELR = Numbered<Real>(columns, 2), grid.DELC = Numbered<Real>(1, 5);
    time.KPER = time.KSTP = 1;
    time.PERLEN = Numbered<Real>(2, 10), time.NSTEP = Numbered<int>(2, 1), time.TSMULT = Numbered<Real>(2, 1);
    flow = Flow(grid);
    flow.IBOUND.fill(1);
    files.input(11, input);
  }
  bool lists(const std::string& text) { return files.lists(text); }
};

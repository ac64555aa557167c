/*
 * Builds the same flow equations for each run with the same grid size, since the random numbers
 * begin with a fixed seed.
 */
#pragma once
#include <random>

#include "state/flow.h"
#include "state/grid.h"

// An aquifer of uneven conductivity, drained at one side, with recharge everywhere.
struct Aquifer {
  Grid grid;
  Flow flow;

  Aquifer(int columns, int rows, int layers) {
    grid.NCOL = columns, grid.NROW = rows, grid.NLAY = layers;
    flow = Flow(grid);
    std::mt19937 numbers(1);
    // The generator gives 32 bits, so this is 1 or more and less than 10.
    const auto conductance = [&] { return 1 + 9 * static_cast<double>(numbers()) / 4294967296.0; };
    flow.IBOUND.fill(1);
    flow.HNEW.fill(10);
    flow.RIGHTSIDE.fill(-0.001);
    for (int n = 0; n < grid.nodes(); ++n) {
      const Place p = grid.place(n);
      if (p.column < grid.NCOL) flow.CONDROW[n] = conductance();
      if (p.row < grid.NROW) flow.CONDCOL[n] = conductance();
      if (p.layer < grid.NLAY) flow.CONDVERT[n] = conductance();
      // An outside head of 10 behind a conductance of 5: −5 · 10 goes to the right side.
      if (p.column == 1) flow.HCOEF[n] = -5, flow.RIGHTSIDE[n] -= 50;
    }
  }
};

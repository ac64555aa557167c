#pragma once
#include "files.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// A block of equal cells full of water, as the flow model hands it over: for tests of single steps of transport. Cells
// are 1 by 1 by 1 with a porosity of 0.25; the listing of transport is that of `files`.
//
//   Block block(5, 1, 1);
//   block.stream(COLUMN, 0.25);  // one cell in a unit of time
struct Block {
  // The grid alone: layers of 1, columns and rows as wide as they are told to be.
  static Grid gridOf(int columns, int rows, int layers, Real width) {
    Grid grid;
    grid.NCOL = columns, grid.NROW = rows, grid.NLAY = layers;
    grid.DELR = Numbered<Real>(columns, width), grid.DELC = Numbered<Real>(rows, width);
    grid.CBEDFLAG = grid.BOTINDEX = Numbered<int>(layers);
    for (int k = 0; k <= layers; ++k) {
      if (k > 0) grid.BOTINDEX[k] = k;
      grid.BOTELEV.insert(grid.BOTELEV.end(), static_cast<std::size_t>(grid.plane()), static_cast<Real>(layers - k));
    }
    return grid;
  }

  Files files;
  Units& units = files.units;
  Grid grid;
  Time time;
  Flow flow;
  Qsl qsl;
  Transport transport;

  Block(int columns, int rows, int layers, Method method = Method::MOC)
      : Block(columns, rows, layers, {1, 1, 1}, {layers, rows, columns}, method) {}
  // With a subgrid that is smaller than the grid.
  Block(int columns, int rows, int layers, Place first, Place last, Method method = Method::MOC)
      : grid(gridOf(columns, rows, layers, 1)), flow(grid), qsl(define(grid, first, last, method)), transport(qsl, grid) {
    units.IOUTQSL = units.LIST;
    time.NPER = time.KPER = time.KSTP = 1;
    time.PERLEN = Numbered<Real>(1, 1);
    time.NSTEP = time.SSFLAG = Numbered<int>(1, 1);
    time.DELT = time.TOTIM = time.PERTIME = 1;
    flow.IBOUND.fill(1);
    transport.water.IBOUND.fill(1);
    transport.water.THCK.fill(1);
    transport.water.POROS.fill(0.25);
    transport.moves.NMOV = transport.moves.IMOV = 1;
    transport.moves.TIMV = 1;
  }

  // The same flow through all faces across one direction.
  void stream(Axis axis, double Q) {
    for (auto& flows : transport.water.flows) flows[axis] = {Q, Q};
  }
  bool lists(const std::string& text) { return files.lists(text); }

 private:
  static Qsl define(const Grid& grid, Place first, Place last, Method method) {
    Qsl qsl;
    qsl.subgrid = Subgrid(first, last, grid);
    qsl.options.method = method;
    return qsl;
  }
};

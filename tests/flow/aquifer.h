#pragma once
#include <memory>
#include <string>
#include <vector>

#include "files.h"
#include "flow/bcf.h"
#include "flow/lpf.h"

// A small aquifer with flat layers, whose flow package is read from a text.
//
//   Aquifer a(3, 2, {20, 10, 0});            columns, rows, elevations from the top down
//   a.readLpf("0 -999. 0\n0 0\n...");
//   a.formulate(1);
struct Aquifer {
  Files files;
  Units& units = files.units;
  Grid grid;
  Time time;
  Flow flow;
  Parameters parameters;
  Space space;
  std::unique_ptr<Lpf> lpf;
  std::unique_ptr<Bcf> bcf;

  // `beds` has a 1 for each layer with a confining bed below; the bed's bottom follows the layer's in `elevations`.
  Aquifer(int columns, int rows, const std::vector<double>& elevations, std::vector<int> beds = {}) {
    grid.NCOL = columns, grid.NROW = rows;
    for (int bed : beds) grid.NCBED += bed;
    grid.NLAY = static_cast<int>(elevations.size()) - 1 - grid.NCBED;
    beds.resize(static_cast<std::size_t>(grid.NLAY));
    grid.DELR = Numbered<Real>(columns, 100), grid.DELC = Numbered<Real>(rows, 100);
    grid.CBEDFLAG = grid.BOTINDEX = Numbered<int>(grid.NLAY);
    for (int k = 1, bed = 0, plane = 0; k <= grid.NLAY; ++k) {
      grid.BOTINDEX[k] = ++plane;
      if (beds[static_cast<std::size_t>(k) - 1]) grid.CBEDFLAG[k] = ++bed, ++plane;
    }
    for (double z : elevations)
      for (int t = 0; t < grid.plane(); ++t) grid.BOTELEV.push_back(static_cast<Real>(z));
    time.NPER = 1, time.SSFLAG = Numbered<int>(1, 1);
    time.KPER = time.KSTP = 1, time.DELT = 1;
    flow = Flow(grid);
    flow.IBOUND.fill(1);
    flow.HNOFLO = -111;
  }
  void makeTransient() { time.SSFLAG[1] = 0; }

  void readLpf(const std::string& text) {
    lpf = GWF1LPF1AL(files.input(11, text), grid, time, false, space, units);
    GWF1LPF1RPGD(*lpf, grid, time, parameters, units);
    GWF1LPF1RPPA(*lpf, grid, time, parameters, 1, flow, units);
  }
  void readBcf(const std::string& text) {
    bcf = GWF1BCF6AL(files.input(11, text), true, grid, time, space, units);
    GWF1BCF6RP(*bcf, grid, time, flow, units);
  }
  void formulate(int KOUTER) {
    flow.KOUTER = KOUTER;
    flow.HCOEF.fill(0);
    flow.RIGHTSIDE.fill(0);
    if (lpf) GWF1LPF1FM(*lpf, grid, time, flow, units);
    if (bcf) GWF1BCF6FM(*bcf, grid, time, flow, units);
  }
  int cell(int column, int row, int layer) const { return grid.cell(column, row, layer); }
};

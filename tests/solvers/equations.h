#pragma once
#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "files.h"
#include "solvers/solver.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// Flow equations to try solvers on, without the packages that make them in a run.
//
//   Equations e = Equations::random(7, 5, 3, 1);
//   const std::vector<double> heads = e.elimination();
//   ASSERT_EQ(e.solve(solver, units), Solved::Closed);
//   EXPECT_LT(e.largestError(heads), 1e-8);
struct Equations {
  Grid grid;
  Time time;
  Flow flow;

  // All cells have variable heads of 0 and the same conductance to each neighbour.
  Equations(int columns, int rows, int layers, Real conductance = 1) {
    grid.NCOL = columns, grid.NROW = rows, grid.NLAY = layers;
    time.NPER = 1, time.PERLEN = time.TSMULT = Numbered<Real>(1, 1), time.NSTEP = time.SSFLAG = Numbered<int>(1, 1);
    time.KPER = time.KSTP = 1;
    flow = Flow(grid);
    flow.IBOUND.fill(1);
    for (int n = 0; n < grid.nodes(); ++n) {
      const Place p = grid.place(n);
      if (p.column < columns) flow.CONDROW[n] = conductance;
      if (p.row < rows) flow.CONDCOL[n] = conductance;
      if (p.layer < layers) flow.CONDVERT[n] = conductance;
    }
  }

  // Conductances that differ from cell to cell and are a hundred times larger along rows than between layers; some wells,
  // no-flow and constant-head cells, and a head-dependent flow in every cell, so that there is exactly one solution.
  static Equations random(int columns, int rows, int layers, unsigned seed) {
    Equations e(columns, rows, layers);
    Flow& f = e.flow;
    std::mt19937 numbers(seed);
    const auto uniform = [&] { return static_cast<double>(numbers()) / 4294967296.0; };
    for (int n = 0; n < e.grid.nodes(); ++n) {
      f.CONDROW[n] *= static_cast<Real>(std::pow(10, 2 * uniform()));
      f.CONDCOL[n] *= static_cast<Real>(std::pow(10, 2 * uniform() - 1));
      f.CONDVERT[n] *= static_cast<Real>(std::pow(10, 2 * uniform() - 2));
      f.HNEW[n] = 100 + 10 * uniform();
      const double kind = uniform(), outside = 0.01 * uniform();
      if (kind < 0.1) f.IBOUND[n] = 0;
      if (kind > 0.95) f.IBOUND[n] = -1;
      if (f.IBOUND[n] <= 0) continue;
      f.HCOEF[n] = static_cast<Real>(-outside);
      f.RIGHTSIDE[n] = static_cast<Real>(-outside * 100 + (kind > 0.9 ? 5 * uniform() : 0));
    }
    for (int n = 0; n < e.grid.nodes(); ++n)
      if (f.IBOUND[n] == 0) e.cutOff(n);
    for (int n = 0; n < e.grid.nodes(); ++n)
      if (f.IBOUND[n] > 0 && e.conductances(n) == 0) f.IBOUND[n] = 0, f.HCOEF[n] = f.RIGHTSIDE[n] = 0;
    return e;
  }

  // The heads that meet the equations, from Gaussian elimination of the full matrix; for small grids.
  std::vector<double> elimination() const {
    const auto size = static_cast<std::size_t>(grid.nodes());
    std::vector<std::vector<double>> a(size, std::vector<double>(size + 1));
    for (std::size_t n = 0; n < size; ++n) {
      const int cell = static_cast<int>(n);
      if (flow.IBOUND[cell] <= 0) {
        a[n][n] = 1, a[n][size] = flow.HNEW[cell];
        continue;
      }
      a[n][n] = flow.HCOEF[cell], a[n][size] = flow.RIGHTSIDE[cell];
      for (const Neighbour& m : neighbours(cell)) {
        a[n][static_cast<std::size_t>(m.cell)] += m.conductance;
        a[n][n] -= m.conductance;
      }
    }
    for (std::size_t n = 0; n < size; ++n) {
      std::size_t largest = n;
      for (std::size_t i = n + 1; i < size; ++i)
        if (std::abs(a[i][n]) > std::abs(a[largest][n])) largest = i;
      std::swap(a[n], a[largest]);
      for (std::size_t i = n + 1; i < size; ++i)
        if (const double factor = a[i][n] / a[n][n]; factor != 0)
          for (std::size_t j = n; j <= size; ++j) a[i][j] -= factor * a[n][j];
    }
    std::vector<double> heads(size);
    for (std::size_t n = size; n-- > 0;) {
      double sum = a[n][size];
      for (std::size_t j = n + 1; j < size; ++j) sum -= a[n][j] * heads[j];
      heads[n] = sum / a[n][n];
    }
    return heads;
  }

  // Outer iterations of one time step, as the driver makes them. The equations don't follow the heads here.
  Solved solve(Solver& solver, Units& units) {
    return solve(solver, {flow.HNEW, flow.RIGHTSIDE, 1, solver.HCLOSE, solver.RCLOSE, solver.IQUIET}, units);
  }
  // The same for another unknown.
  Solved solve(Solver& solver, SolveRequest request, Units& units) {
    Solved solved = Solved::Open;
    for (; solved == Solved::Open && request.KOUTER <= solver.MXITER; ++request.KOUTER) {
      takeOutLoneCells(grid, flow, &units);
      solved = solver.solve(request, grid, time, flow, units);
    }
    return solved;
  }

  double largestError(const std::vector<double>& heads) const {
    double largest = 0;
    for (int n = 0; n < grid.nodes(); ++n) {
      const double error = std::abs(flow.HNEW[n] - heads[static_cast<std::size_t>(n)]);
      if (!(error <= largest)) largest = error;  // also when it is no number
    }
    return largest;
  }

  struct Neighbour { int cell; double conductance; };
  std::vector<Neighbour> neighbours(int n) const {  // those inside the grid
    const Place p = grid.place(n);
    const int row = grid.NCOL, layer = grid.plane();
    std::vector<Neighbour> all;
    if (p.column > 1) all.push_back({n - 1, flow.CONDROW[n - 1]});
    if (p.column < grid.NCOL) all.push_back({n + 1, flow.CONDROW[n]});
    if (p.row > 1) all.push_back({n - row, flow.CONDCOL[n - row]});
    if (p.row < grid.NROW) all.push_back({n + row, flow.CONDCOL[n]});
    if (p.layer > 1) all.push_back({n - layer, flow.CONDVERT[n - layer]});
    if (p.layer < grid.NLAY) all.push_back({n + layer, flow.CONDVERT[n]});
    return all;
  }
  double conductances(int n) const {
    double sum = 0;
    for (const Neighbour& m : neighbours(n)) sum += m.conductance;
    return sum;
  }
  void cutOff(int n) {
    const Place p = grid.place(n);
    flow.CONDROW[n] = flow.CONDCOL[n] = flow.CONDVERT[n] = 0;
    if (p.column > 1) flow.CONDROW[n - 1] = 0;
    if (p.row > 1) flow.CONDCOL[n - grid.NCOL] = 0;
    if (p.layer > 1) flow.CONDVERT[n - grid.plane()] = 0;
  }
};

// The listing, and the error file where solvers repeat why they gave up.
struct SolverFiles : Files {
  SolverFiles() { units.open(Units::ERRUNIT, path("errors"), Form::Formatted, Status::Replace, Action::ReadWrite); }
  std::string errors() {
    units.flush(Units::ERRUNIT);
    return read("errors");
  }
};

#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "solvers/fingerprint.h"
#include "solvers/report.h"
#include "solvers/solver.h"
#include "state/space.h"

// Slice-successive overrelaxation. Every row of the grid, with all its layers, is a vertical slice. One outer iteration
// takes the slices one after another: it solves the equations of a slice directly, with the latest heads of the two
// neighbouring slices, and adds ACCEL times the result to the heads.
//
// Equations of a slice are numbered down each column of cells, so a cell is coupled to none more than NLAY equations
// away.
struct Sor : Solver {
  int IN = 0;         // unit of the input file
  Real ACCEL = 1;     // above 1 for overrelaxation
  int IPRTINT = 999;  // time steps between two tables of changes

  // A slice's matrix is eliminated only when it has changed since the last time.
  struct Slice {
    std::vector<double> SLICEMAT;       // by equation: its pivot, then the factors of the next NLAY equations
    std::optional<Fingerprint> matrix;  // of the matrix that they were made from
  };
  std::vector<Slice> slices;
  std::vector<double> SLICERES;   // residuals of one slice, then the changes that end them
  std::vector<double> diagonals;  // of its equations
  std::vector<int> EQNUM;         // equations of its cells, layer after layer in each column; 0 for other cells
  std::vector<Largest> changes;   // by outer iteration of this time step

  void prepare(const Grid& grid);  // makes room
  Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) override;
};

std::unique_ptr<Sor> SOR5AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units);
void SOR5RP(Sor& sor, bool FREEFLAG, Units& units);

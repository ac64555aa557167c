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
  double ACCEL = 1;  // above 1 for overrelaxation

  // A slice's matrix is eliminated only when it has changed since the last time. The factors take NLAY + 1 numbers for
  // each cell: they are kept for as many slices as there is room for, and the last one's place serves all others, too.
  struct Slice {
    std::vector<double> SLICEMAT;       // by equation: its pivot, then the factors of the next NLAY equations
    std::optional<Fingerprint> matrix;  // of the matrix that they were made from
  };
  std::vector<Slice> slices;
  std::vector<double> SLICERES;   // residuals of one slice, then the changes that end them
  std::vector<double> diagonals;  // of its equations
  std::vector<int> EQNUM;         // equations of its cells, layer after layer in each column; 0 for other cells
  std::vector<Largest> changes;   // by outer iteration of this time step

  // Makes room; `kept` is the most numbers that kept factors may take, half a gigabyte.
  void prepare(const Grid& grid, std::size_t kept = std::size_t{1} << 26);
  Solved solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) override;
  void report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const override;
  bool solvesEachTime() const override { return false; }
  Largest lastChange() const override { return latest(changes); }
};

std::unique_ptr<Sor> SOR5AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units);
void SOR5RP(Sor& sor, bool FREEFLAG, Units& units);

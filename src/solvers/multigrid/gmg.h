#pragma once
#include <memory>

#include "solvers/multigrid/conjugategradients.h"
#include "solvers/multigrid/hierarchy.h"
#include "solvers/report.h"
#include "state/flow.h"
#include "state/grid.h"

// A solver for the flow equation whose work for a cell does not grow with the grid: conjugate gradients, each step of
// which first asks a hierarchy of coarser and coarser grids for the errors that are spread wide. It is a library: no
// file type of a model leads here yet.
//
//   std::unique_ptr<Gmg> gmg = GMGALLOC(grid, MgSmoothing::IncompleteCholesky, MgCoarsening::All, 1, megabytes);
//   every outer iteration, when the flow equation has been made:
//     double before;
//     if (!GMGASSEMBLE(*gmg, flow, HDRY, before)) ...
//     const GmgResult result = GMGSOLVE(*gmg, 1e-8 * before, 50, 0, 0, units);
//     const Largest change = GMGMAXCHANGE(*gmg);
//     GMGUPDATE(*gmg, flow.HNEW, 1);
struct Gmg {
  Grid grid;              // its size alone counts
  double relaxation = 0;  // weight of what the factor of the coarsest grid leaves out
  MGHIERARCHY hierarchy;
  MGPCG gradients;
  MGVECTOR residual;    // what is still missing in each cell's equation
  MGVECTOR correction;  // the change of every head that GMGSOLVE has found
};

// Makes room for a grid and tells how many megabytes that takes; nothing when the memory can't be had.
std::unique_ptr<Gmg> GMGALLOC(const Grid& grid, MgSmoothing smoothing, MgCoarsening coarsening, double relaxation,
                              int& megabytes);
inline void GMGFREE(std::unique_ptr<Gmg>& gmg) { gmg.reset(); }

// Takes the flow equation as it stands. Variable-head cells without any conductance become no-flow cells and get the
// head `isolated`. `norm` is the root of the sum of all squared residuals. False when the matrix can't be factored.
bool GMGASSEMBLE(Gmg& gmg, Flow& flow, Real isolated, double& norm);

struct GmgResult {
  int iterations = 0;
  double norm = 0;     // of the residual that is left
  bool finite = true;  // otherwise there is no solution, only numbers that aren't any
};
// Finds the correction, until the norm of the residual is at most `tolerance` or `limit` iterations are made. Each of
// them gets a line on unit IOUT when IPRINT is 2 or 4.
GmgResult GMGSOLVE(Gmg& gmg, double tolerance, int limit, int IPRINT, int IOUT, Units& units);

Largest GMGMAXCHANGE(const Gmg& gmg);  // the largest correction; 0 in the first cell when there is none
void GMGUPDATE(const Gmg& gmg, Cells<double>& HNEW, double damping);
Largest GMGRESIDUAL(const Gmg& gmg);  // norm of the residual, and the cell with the largest one

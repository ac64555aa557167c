/*
 * Turns the flow equation into one for corrections of the heads and solves it by conjugate
 * gradients with multigrid cycles as preconditioner. GMGASSEMBLE fills the finest matrix and the
 * residual, from which the coarser levels follow; GMGSOLVE finds the correction, and GMGUPDATE
 * adds it to the heads. Solving uses up the residual, leaving in it what is still missing, so each
 * solve needs a new assembly first.
 */
#include "solvers/multigrid/gmg.h"

#include <cmath>
#include <limits>
#include <new>

#include "solvers/cellequations.h"

std::unique_ptr<Gmg> GMGALLOC(const Grid& grid, MgSmoothing smoothing, MgCoarsening coarsening, double relaxation,
                              int& megabytes) {
  try {
    auto gmg = std::make_unique<Gmg>();
    gmg->grid.NCOL = grid.NCOL, gmg->grid.NROW = grid.NROW, gmg->grid.NLAY = grid.NLAY;
    gmg->relaxation = relaxation;
    const MGDIMS dims{grid.NCOL, grid.NROW, grid.NLAY};
    MGHIERCREATE(gmg->hierarchy, dims, smoothing, coarsening);
    gmg->gradients = MGPCG(dims);
    gmg->residual = gmg->correction = MGVECTOR(dims);

    constexpr double levelCell = 3 * sizeof(Real) + 3 * sizeof(double) + sizeof(char);  // matrix, smoother and work
    // The four are the residual, the correction and the two vectors of the gradients: 32 bytes a
    // cell, or 32 megabytes for a million cells. The total is cut to whole megabytes, so a small
    // grid reports 0.
    double bytes = 4 * sizeof(double) * dims.cells();
    for (const MgLevel& level : gmg->hierarchy.levels)
      bytes += levelCell * level.A.dims.cells() + sizeof(double) * (level.x.size() + level.b.size());
    megabytes = static_cast<int>(1e-6 * bytes);
    return gmg;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

// Makes the finest matrix and the residuals; returns the sum of their squares.
static double MGFINEASSEMBLE(Gmg& gmg, Flow& flow, Real isolated) {
  MGMATRIX& A = gmg.hierarchy.finest().A;
  const Cells<int>& IBOUND = flow.IBOUND;
  const CellEquations cells{{flow.HNEW, flow.RIGHTSIDE, 1, 0, 0, 0}, flow, gmg.grid};
  double squares = 0;
  for (int n = 0; n < gmg.grid.nodes(); ++n) {
    struct {
      int cell;
      double conductance;
    } const neighbours[] = {{n - 1, flow.CONDROW[n - 1]},
                            {n + 1, flow.CONDROW[n]},
                            {n - cells.row, flow.CONDCOL[n - cells.row]},
                            {n + cells.row, flow.CONDCOL[n]},
                            {n - cells.layer, flow.CONDVERT[n - cells.layer]},
                            {n + cells.layer, flow.CONDVERT[n]}};
    double all = 0, toFixedHeads = 0;
    for (const auto& m : neighbours) {
      all += m.conductance;
      if (IBOUND[m.cell] <= 0) toFixedHeads += m.conductance;
    }
    // Has to come before `active` is read, because taking the cell out changes its IBOUND. Its row
    // then becomes that of a cell without an equation.
    if (IBOUND[n] > 0 && std::abs(all) <= std::numeric_limits<double>::min())
      flow.takeOut(n, isolated);
    const bool active = IBOUND[n] > 0;
    A.active[n] = active;
    A.toColumn[n] = active ? flow.CONDROW[n] : 0;
    A.toRow[n] = active ? flow.CONDCOL[n] : 0;
    A.toLayer[n] = active ? flow.CONDVERT[n] : 0;
    // The signs of the flow equation are turned round, here and in the residual, so that the
    // diagonal is positive: an HCOEF of -2 and a conductance of 3 to a fixed head give 5. An
    // inactive cell has 1 here and a residual of 0, so its correction is 0.
    A.storage[n] = active ? toFixedHeads - flow.HCOEF[n] : 1;
    gmg.residual[n] = active ? -cells.residual(n) : 0;
    squares += gmg.residual[n] * gmg.residual[n];
  }
  return squares;
}

bool GMGASSEMBLE(Gmg& gmg, Flow& flow, Real isolated, double& norm) {
  norm = std::sqrt(MGFINEASSEMBLE(gmg, flow, isolated));
  return MGHIERBUILD(gmg.hierarchy, gmg.relaxation);
}

GmgResult GMGSOLVE(Gmg& gmg, double tolerance, int limit, int IPRINT, int IOUT, Units& units) {
  MGPCG& cg = gmg.gradients;
  cg.tolerance = tolerance, cg.limit = limit;
  cg.print = IPRINT == 2 || IPRINT == 4, cg.IOUT = IOUT;
  // Begins with a correction of 0. A residual of 0 takes no iteration, while any other positive
  // norm gets at least one, even below the tolerance. A NaN ends the loop, since it fails every
  // comparison, and comes back as not finite.
  const int iterations = MGPCGSOLVE(
      gmg.correction, gmg.residual, cg,
      [&](MGVECTOR& y, const MGVECTOR& x) { MGMATAPPLY(y, x, gmg.hierarchy.finest().A); },
      [&](MGVECTOR& z, const MGVECTOR& r) { MGCYCLEAPPLY(z, r, gmg.hierarchy); }, units);
  return {iterations, cg.norm, std::isfinite(cg.norm)};
}

void GMGITERPRINT(int IOUT, int iteration, double norm, double factor, Units& units) {
  units.write(IOUT, "(1X,'ITER:',I4,2X,'RES: ',1P,E10.4,2X,'CFAC: ',0P,F5.3)"_f, iteration, norm, factor);
}

Largest GMGMAXCHANGE(const Gmg& gmg) {
  double largest = 0;
  int at = 0;
  // Compares sizes but keeps the sign; of equal ones the first cell counts, so -3 before 3 gives
  // -3.
  for (int n = 0; n < gmg.correction.size(); ++n)
    if (std::abs(gmg.correction[n]) > std::abs(largest)) largest = gmg.correction[n], at = n;
  return {largest, at};
}

void GMGUPDATE(const Gmg& gmg, Cells<double>& HNEW, double damping) {
  for (int n = 0; n < gmg.correction.size(); ++n) HNEW[n] += damping * gmg.correction[n];
}

// The cell is found by its squared residual, but the value returned is the norm over all cells,
// not that cell's share.
Largest GMGRESIDUAL(const Gmg& gmg) {
  const MGVECTOR& r = gmg.residual;
  double largest = 0;
  int at = 0;
  for (int n = 0; n < r.size(); ++n)
    if (r[n] * r[n] > largest) largest = r[n] * r[n], at = n;
  return {std::sqrt(MGVECDOT(r, r)), at};
}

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
    const MgDims dims{grid.NCOL, grid.NROW, grid.NLAY};
    MGHIERCREATE(gmg->hierarchy, dims, smoothing, coarsening);
    gmg->correction = gmg->direction = MgVector(dims);

    constexpr double levelCell = 3 * sizeof(Real) + 5 * sizeof(double) + sizeof(char), ownCell = 2 * sizeof(double);
    double bytes = ownCell * dims.cells();
    for (const MgLevel& level : gmg->hierarchy.levels) bytes += levelCell * level.A.dims.cells();
    megabytes = static_cast<int>(1e-6 * bytes);
    return gmg;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

bool GMGASSEMBLE(Gmg& gmg, Flow& flow, Real isolated, double& norm) {
  MgMatrix& A = gmg.hierarchy.finest().A;
  const int row = gmg.grid.NCOL, layer = gmg.grid.plane();
  const Cells<Real>&CONDROW = flow.CONDROW, &CONDCOL = flow.CONDCOL, &CONDVERT = flow.CONDVERT;
  const Cells<int>& IBOUND = flow.IBOUND;
  const CellEquations cells{{flow.HNEW, flow.RIGHTSIDE, 0, 0, 0}, flow, gmg.grid};
  double squares = 0;
  for (int n = 0; n < gmg.grid.nodes(); ++n) {
    const double conductances =
        CONDROW[n - 1] + CONDROW[n] + CONDCOL[n - row] + CONDCOL[n] + CONDVERT[n - layer] + CONDVERT[n];
    if (IBOUND[n] > 0 && std::abs(conductances) <= std::numeric_limits<double>::min())
      flow.IBOUND[n] = 0, flow.HNEW[n] = isolated;
    const bool active = IBOUND[n] > 0;
    A.active[n] = active;
    A.toColumn[n] = active && IBOUND[n + 1] > 0 ? CONDROW[n] : 0;
    A.toRow[n] = active && IBOUND[n + row] > 0 ? CONDCOL[n] : 0;
    A.toLayer[n] = active && IBOUND[n + layer] > 0 ? CONDVERT[n] : 0;
    const auto fixed = [&](int m, Real conductance) { return IBOUND[m] > 0 ? 0 : conductance; };
    A.storage[n] = !active ? 1
                           : fixed(n - 1, CONDROW[n - 1]) + fixed(n + 1, CONDROW[n]) +
                                 fixed(n - row, CONDCOL[n - row]) + fixed(n + row, CONDCOL[n]) +
                                 fixed(n - layer, CONDVERT[n - layer]) + fixed(n + layer, CONDVERT[n]) - flow.HCOEF[n];
    gmg.residual()[n] = active ? -cells.residual(n) : 0;
    squares += gmg.residual()[n] * gmg.residual()[n];
  }
  norm = std::sqrt(squares);
  return MGHIERBUILD(gmg.hierarchy, gmg.relaxation);
}

// Conjugate gradients for A·x = b, x beginning with 0. The residual r takes the place of b.
static GmgResult MGPCGSOLVE(Gmg& gmg, double tolerance, int limit, bool print, int IOUT, Units& units) {
  MgLevel& finest = gmg.hierarchy.finest();
  MgVector &x = gmg.correction, &r = gmg.residual(), &p = gmg.direction, &z = finest.x, &Ap = finest.work;
  MGVECZERO(x);
  double rr = MGVECDOT(r, r), rz = 0;
  if (print) GMGITERPRINT(IOUT, 0, std::sqrt(rr), 1, units);
  int k = 0;
  while (rr > 0 && (k == 0 || (rr > tolerance * tolerance && k < limit))) {
    MGCYCLEAPPLY(gmg.hierarchy);  // z from r
    const double before = rz;
    rz = MGVECDOT(r, z);
    if (k == 0)
      MGVECCOPY(p, z);
    else
      MGVECXPAY(p, rz / before, z);
    MGMATAPPLY(Ap, p, finest.A);
    const double alpha = rz / MGVECDOT(p, Ap);
    MGVECAXPY(x, alpha, p);
    MGVECAXPY(r, -alpha, Ap);
    const double previous = rr;
    rr = MGVECDOT(r, r);
    ++k;
    if (print) GMGITERPRINT(IOUT, k, std::sqrt(rr), std::sqrt(rr / previous), units);
  }
  return {k, std::sqrt(rr), std::isfinite(rr)};
}

GmgResult GMGSOLVE(Gmg& gmg, double tolerance, int limit, int IPRINT, int IOUT, Units& units) {
  return MGPCGSOLVE(gmg, tolerance, limit, IPRINT == 2 || IPRINT == 4, IOUT, units);
}

void GMGITERPRINT(int IOUT, int iteration, double norm, double factor, Units& units) {
  units.write(IOUT, "(1X,'ITER:',I4,2X,'RES: ',1P,E10.4,2X,'CFAC: ',0P,F5.3)"_f, iteration, norm, factor);
}

Largest GMGMAXCHANGE(const Gmg& gmg) {
  double largest = 0;
  int at = 0;
  for (int n = 0; n < gmg.correction.size(); ++n)
    if (std::abs(gmg.correction[n]) > std::abs(largest)) largest = gmg.correction[n], at = n;
  return {largest, at, gmg.grid};
}

void GMGUPDATE(const Gmg& gmg, Cells<double>& HNEW, double damping) {
  for (int n = 0; n < gmg.correction.size(); ++n) HNEW[n] += damping * gmg.correction[n];
}

Largest GMGRESIDUAL(const Gmg& gmg) {
  const MgVector& r = gmg.residual();
  double largest = 0;
  int at = 0;
  for (int n = 0; n < r.size(); ++n)
    if (r[n] * r[n] > largest) largest = r[n] * r[n], at = n;
  return {std::sqrt(MGVECDOT(r, r)), at, gmg.grid};
}

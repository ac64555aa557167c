#include "transport/dispersion/implicit.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "transport/dispersion/fluxes.h"
#include "transport/dispersion/limits.h"

namespace {

// At the edge of a plume cross terms can take more out of a cell than it has, and bring it more than there is anywhere. There
// they count in part, as far as the solution before tells, which has those of its own.
void limitCrossTerms(const Subgrid& subgrid, const Water& water, double TIMV, const ImplicitDispersion& implicit,
                     const Solute& solute, Dispersion& dispersion) {
  Cells<double> &change = dispersion.change, &after = dispersion.after;
  if (change.empty()) change = after = subgrid.cells<double>();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const bool isWet = water.IBOUND[n] != 0;
    change[n] = isWet ? TIMV / implicit.IMPDIAG[n] : 0;
    after[n] = isWet ? solute.CONC[n] + solute.DCONC[n] - (implicit.IMPRHS[n] - implicit.IMPEXPL[n]) / implicit.IMPDIAG[n] : 0;
  }
  addFluxes(subgrid, dispersion.crossFlux, [&](int n) { return change[n]; }, after);
  limitFluxes(subgrid, solute.possible, change, dispersion.crossFlux, after);
}

void MOCIMPMATVEC(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Solute& solute, bool first, Dispersion& dispersion, ImplicitDispersion& implicit) {
  if (implicit.crossed) {
    for (int n = 0; n < subgrid.nodes(); ++n)
      implicit.changed[n] = implicit.base[n] + options.FDTMTH * solute.DCONC[n];
    crossFluxes(subgrid, options, water, implicit.changed, dispersion);
    if (!first) limitCrossTerms(subgrid, water, moves.TIMV, implicit, solute, dispersion);
  }
  implicit.IMPRHS = implicit.IMPEXPL;
  if (implicit.crossed) addFluxes(subgrid, dispersion.crossFlux, [&](int) { return moves.TIMV; }, implicit.IMPRHS);
}

void MOCIMPAP(const TransportOptions& options, bool report, ImplicitDispersion& implicit, Solute& solute,
              Units& units) {
  const int IOUT = units.IOUTQSL;
  if (std::ranges::all_of(implicit.IMPRHS.all(), [](double b) { return std::abs(b) < 1e-99; })) {  // its square would vanish
    solute.DCONC.fill(0);
    if (report) units.writeFree(IOUT, "  Initial residual < EPSSLV; delta-C = 0 accepted; iterative solver skipped");
    return;
  }
  const auto outcome = implicit.equations->solve(implicit.IMPRHS, options.EPSSLV, options.MAXIT, solute.DCONC);
  if (outcome.delta == 0) {
    units.writeFree(IOUT, "***ERROR*** Delta=", outcome.delta, " in MOCIMP");
    USTOP("Error in MOCIMP");
  }
  const Format& result = "('  No. of solver iterations = ',I4,' Relative residual = ',1P,E12.4)"_f;
  if (outcome.iterations > options.MAXIT) {
    units.write(IOUT, "(/,10X,'****ERROR****   Conjugate-gradient solver reached maximum iterations: ',I5)"_f,
                options.MAXIT);
    units.write(IOUT, result, outcome.iterations, outcome.residual);
    units.write(IOUT, "(1X,/,' If residual is acceptable, increase EPSSLV',/,"
                      "' If residual is unacceptable, increase MAXIT')"_f);
    USTOP();
  }
  if (report) units.write(IOUT, result, outcome.iterations, outcome.residual);
}

}  // namespace

void QSL1MOCIMPFM(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                  const Dispersion& dispersion, const Moves& moves, const Solute& solute,
                  ImplicitDispersion& implicit) {
  if (!implicit.equations) {
    implicit.equations.emplace(subgrid, options.IDIREC);
    for (auto* array : {&implicit.IMPDIAG, &implicit.IMPEXPL, &implicit.IMPRHS, &implicit.base,
                        &implicit.changed})
      *array = subgrid.cells<double>();
  }
  for (int n = 0; n < subgrid.nodes(); ++n) {
    double& diagonal = implicit.IMPDIAG[n];
    diagonal = water.IBOUND[n] == 0 ? 1 : double{solute.RF[n]} * water.POROS[n] * water.THCK[n];
    diagonal += options.FDTMTH * moves.TIMV * dispersion.throughFaces(n, subgrid);
  }
  implicit.isNew = true;
  implicit.crossed = false;
  for (Axis axis : AXES)
    for (Axis along : AXES)
      if (axis != along && std::ranges::any_of(dispersion.DISP[axis][along].all(), [](Real D) { return D != 0; }))
        implicit.crossed = true;
}

void solveDispersion(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     Dispersion& dispersion, const Moves& moves, ImplicitDispersion& implicit, Solute& solute,
                     Units& units) {
  if (std::exchange(implicit.isNew, false)) {
    const auto& D = dispersion.DISP;
    implicit.equations->take(implicit.IMPDIAG, {&D[COLUMN][COLUMN], &D[ROW][ROW], &D[LAYER][LAYER]},
                             options.FDTMTH * moves.TIMV);
  }
  for (int n = 0; n < subgrid.nodes(); ++n) {  // CAVG is halfway
    const double CONC = solute.CONC[n];
    implicit.base[n] = CONC + 2 * (1 - options.FDTMTH) * (solute.CAVG[n] - CONC);
  }
  principalFluxes(subgrid, implicit.base, dispersion);
  addFluxes(subgrid, dispersion.flux, [&](int) { return moves.TIMV; }, implicit.IMPEXPL);
  // Without cross terms the first solution is good.
  for (int n = implicit.crossed ? 1 : options.NCXIT; n <= options.NCXIT; ++n) {
    MOCIMPMATVEC(subgrid, options, water, moves, solute, n == 1, dispersion, implicit);
    MOCIMPAP(options, n == options.NCXIT, implicit, solute, units);
  }
}

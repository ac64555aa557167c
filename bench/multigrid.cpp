// The same flow equation solved by the multigrid library and by PCG to the same residual, on one core.
#include <cmath>

#include "aquifer.h"
#include "side.h"
#include "solvers/multigrid/gmg.h"
#include "solvers/pcg.h"

namespace {

void compare(int columns, int rows, int layers, int rounds) {
  const Aquifer a(columns, rows, layers);
  Time time;
  Units units;

  Pcg pcg;
  pcg.MXITER = 1, pcg.ITER1 = 5000, pcg.RELAXFAC = 0.99;
  // The limit for heads is wide, so that the one for residuals decides.
  pcg.HCLOSE = 1, pcg.RCLOSE = 1e-6;
  pcg.IQUIET = 2;
  pcg.prepare(a.grid);
  Flow other = a.flow, ours = a.flow;
  const auto byPcg = [&] {
    other.HNEW = a.flow.HNEW;
    pcg.solve({other.HNEW, other.RIGHTSIDE, 1, pcg.HCLOSE, pcg.RCLOSE, pcg.IQUIET}, a.grid, time, other, units);
  };
  // PCG must run before the rounds: its heads give the residual that the library then has to
  // reach.
  byPcg();

  int megabytes;
  const auto gmg = GMGALLOC(a.grid, MgSmoothing::IncompleteCholesky, MgCoarsening::All, 1, megabytes);
  double residual;
  // Called for the residual of PCG's heads alone; the rounds assemble again from the starting
  // heads.
  GMGASSEMBLE(*gmg, other, 0, residual);
  GmgResult result;
  const SideBySide side(
      [&] {
        ours.HNEW = a.flow.HNEW;
        double before;
        // Assembly counts as part of the library's time. The residual at the start goes to
        // `before`, so that the target stays as it is.
        GMGASSEMBLE(*gmg, ours, 0, before);
        result = GMGSOLVE(*gmg, residual, 100, 0, 0, units);
        // Until here ours.HNEW still holds the starting heads.
        GMGUPDATE(*gmg, ours.HNEW, 1);
      },
      byPcg, rounds);
  double difference = 0;
  for (int n = 0; n < a.grid.nodes(); ++n) difference = std::max(difference, std::abs(ours.HNEW[n] - other.HNEW[n]));
  std::printf(
      "%d x %d x %d: %d iterations, PCG needs %d; residuals %.2g and %.2g, heads differ by %.2g; %d megabytes\n",
      columns, rows, layers, result.iterations, static_cast<int>(pcg.history.size()), result.norm, residual, difference,
      megabytes);
  side.print("  per cell", a.grid.nodes(), 1);
}

}  // namespace

int main() {
  compare(100, 100, 10, 7);
  compare(1000, 1000, 1, 3);
}

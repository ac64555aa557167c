// Where particles are too late at a face, or too early.
#include <cmath>

#include "transport/weighted/weightedmove.h"

// They cross it in rows, so a cell has too many for a while, and the next one too few. That is no fault: the next row makes up for it, and
// water that goes across without them only blurs what they carry. It does so where a cell gets too much or too little: half of that will
// do, and less in short moves. It comes from the cell upstream, or goes back as it came.
void WeightedMove::catchUp() {
  constexpr double usual = 0.05;  // of a cell
  const double part = std::min(0.5, 2 * TIMV * t.moves.velocities.fastest());
  for (int n = 0; n < subgrid.nodes(); ++n)
    for (Axis axis : AXES) {
      double& late = w.accounts.late[axis][n];
      const double limit = w.accounts.limit[axis][n];
      double excess = std::abs(late) - limit;
      if (excess <= 0) continue;
      const int next = n + w.accounts.step[axis], from = late > 0 ? n : next, to = late > 0 ? next : n;
      if (limit > 0) {
        const double tooMuch = w.accounts.lateOut(from) - usual * w.CELVOL[from];
        const double tooLittle = -w.accounts.lateOut(to) - usual * w.CELVOL[to];
        excess = part * std::min(excess, std::max(tooMuch, tooLittle));
      }
      CellBalance& gives = cells[from];
      const double W = std::min(excess, 0.9 * gives.SUMWT);
      if (W <= 0) continue;
      const int upstream = w.accounts.flows[axis][n] > 0 ? n : next;
      const double C = cells[upstream].SUMWT > 0 ? cells[upstream].meanConcentration() : double{t.solute.CONC[upstream]};
      const double mass = gives.take(W, C, gives.lastShare);
      giveTo(to, W, mass, cells[to].lastShare);
      late -= std::copysign(W, late);
    }
}

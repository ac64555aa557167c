#include "transport/ellam/spreading.h"

namespace {

// Writes a flux through one face into the equations on both sides, so that one loses what the other gets.
struct Face {
  int p, q;  // cells: the first and the next one along the axis
  std::array<int, 3> across;
  const Around& around;
  NodeMatrix& system;

  // For a unit of concentration at p, moved by d, the flux from p to q is f; and that at q, moved likewise, counts as much.
  void add(double f, const std::array<int, 3>& atP) {
    std::array<int, 3> atQ;
    for (Axis axis : AXES) atQ[axis] = atP[axis] - across[axis];
    system[around.at(atP)][p] += f;
    system[around.at(atQ)][q] -= f;
  }
};

}  // namespace

void ELLDSP27(const Subgrid& subgrid, const Dispersion& dispersion, double TIMV,
              const Around& around, NodeMatrix& system) {
  for (Axis axis : AXES) {
    if (!around.spans(axis)) continue;
    const Cells<Real>& D = dispersion.DISP[axis][axis];
    std::array<int, 3> across{};
    across[axis] = 1;
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (!subgrid.has(n, highSide(axis))) continue;
      const Place at = subgrid.own(n);
      const double size = axis == COLUMN ? subgrid.DELC[at.row] : axis == ROW ? subgrid.DELR[at.column] : subgrid.areaOf(n);
      const double f = TIMV * size;
      const int next = n + subgrid.step(highSide(axis));
      Face face{n, next, across, around, system};
      if (D[n] != 0) {
        face.add(f * D[n], {});
        face.add(-f * D[n], across);
      }
      for (Axis along : AXES) {
        const Cells<Real>& cross = dispersion.DISP[axis][along];
        if (along == axis || cross.empty() || cross[n] == 0) continue;
        // By the gradient along the other axis, which counts on both sides of the face. It doesn't reach across a barrier:
        // there it is that of one side alone.
        const int beside = subgrid.step(highSide(along));
        int up = 1, down = -1;
        if (dispersion.barriers() && along != LAYER) {
          const Cells<char>& barrier = dispersion.IHFB[along];
          if (barrier[n] || barrier[next]) up = 0;
          if (barrier[n - beside] || barrier[next - beside]) down = 0;
        }
        if (up == down) continue;
        const double w = up - down == 2 ? 1 : 2;
        for (const int to : {up, down}) {
          std::array<int, 3> d{};
          d[along] = to;
          const double sign = to == up ? -1 : 1;
          face.add(sign * w * f * cross[n], d);
          d[axis] = 1;
          face.add(sign * w * f * cross[n], d);
        }
      }
    }
  }
}

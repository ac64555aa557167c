#include "transport/sources/faces.h"

#include "transport/flowstep/faceflows.h"

int faceCode(double IFACE) {
  if (IFACE <= -1) return -1;
  return IFACE >= 1 && IFACE < 7 ? static_cast<int>(IFACE) : 0;
}

std::string_view placeOnFaces(int IFACE, int cell, double Q, const Subgrid& subgrid, const Grid& grid, const Flow& flow,
                              Water& water) {
  constexpr Side single[] = {Side::Left, Side::Right, Side::Front, Side::Back, Side::Lower, Side::Upper};
  if (IFACE == 0 || IFACE > 6) return "";
  if (IFACE > 0) {
    const Side side = single[IFACE - 1];
    if (!isNoFlowFace(cell, side, subgrid, grid, flow)) return " NOT ON NO-FLOW BOUNDARY";
    water.addInflow(cell, side, Q);
    return "";
  }

  const Place p = subgrid.own(cell);
  const double width = subgrid.DELR[p.column], length = subgrid.DELC[p.row], b = water.THCK[cell];
  const int count[] = {grid.NCOL, grid.NROW, grid.NLAY};
  const auto weight = [&](Side side) -> double {
    const Axis axis = axisOf(side);
    if (count[axis] < 2 || !isNoFlowFace(cell, side, subgrid, grid, flow)) return 0;
    if (IFACE == -1) return axis == COLUMN ? length : axis == ROW ? width : 0;
    return axis == COLUMN ? length * b : axis == ROW ? width * b : width * length;
  };
  double sum = 0;
  for (Side side : SIDES) sum += weight(side);
  if (sum == 0) return " HAS NO NO-FLOW BOUNDARIES";
  for (Side side : SIDES) water.addInflow(cell, side, weight(side) / sum * Q);
  return "";
}

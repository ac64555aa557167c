#include "transport/flowstep/faceflows.h"

#include "flow/flowbudget.h"

void QSL1SGBFLX(const FlowPackage& flowPackage, const Flow& flow, const Subgrid& subgrid, Water& water) {
  const Grid& grid = flowPackage.grid;
  for (Axis axis : AXES) {
    const Face face = FACES[axis];
    const Side back = lowSide(axis);
    const int step = subgrid.step(back), gridStep = stepTo(face, grid);
    for (int n = 0; n < subgrid.nodes(); ++n) {
      const int cell = subgrid.inGrid[n];
      Through& q = water.flows[n][axis];
      if (flow.IBOUND[cell] == 0) {  // what falls through it is a source where it arrives
        q = {};
        continue;
      }
      q.high = accountedFlow(flowPackage, face, cell, flow);
      if (subgrid.has(n, back)) q.low = water.flows[n + step][axis].high;
      else q.low = subgrid.opensTo(back) ? accountedFlow(flowPackage, face, cell - gridStep, flow) : 0;
    }
  }
  for (Water::BoundaryFace& face : water.boundary) face.flow = water.inflow(face.cell, face.side);
}

bool isNoFlowFace(int cell, Side side, const Subgrid& subgrid, const Grid& grid, const Flow& flow) {
  Place beyond = subgrid.place(cell);
  int* const numbers[] = {&beyond.column, &beyond.row, &beyond.layer};
  *numbers[axisOf(side)] += isHigh(side) ? 1 : -1;
  return !grid.has(beyond.column, beyond.row, beyond.layer) || flow.IBOUND[grid.cell(beyond)] == 0;
}

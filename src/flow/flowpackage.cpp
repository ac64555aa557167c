#include "flow/flowpackage.h"

#include <algorithm>

double FlowPackage::fromStorage(int cell, const Time& time, const Flow& flow) const {
  if (time.steady() || flow.IBOUND[cell] < 0) return 0;
  if (flow.IBOUND[cell] > 0) return storage(cell, time, flow).at(flow.HNEW[cell]);
  return flow.falling.empty() ? 0 : double{flow.falling[cell]} - flow.falling[cell - grid.plane()];
}

double FlowPackage::flowThrough(Face face, int cell, const Flow& flow) const {
  const double conductance = conductances(face, flow)[cell];
  if (conductance == 0) return face == Face::Lower && !flow.falling.empty() ? flow.falling[cell] : 0;  // a neighbour may be missing
  const int next = cell + stepTo(face, grid);
  double h = flow.HNEW[next];
  if (face == Face::Lower && headLimitedByTop(grid.layerOf(next))) h = std::max(h, double{grid.topOf(next)});
  return (flow.HNEW[cell] - h) * conductance;
}

double FlowPackage::saturatedThickness(int cell, const Flow& flow) const {
  const double TOP = grid.topOf(cell), BOT = grid.bottomOf(cell);
  return (LAYFLOWTYPE(grid.layerOf(cell)) ? std::min(flow.HNEW[cell], TOP) : TOP) - BOT;
}

FlowPackage::ConductingPart FlowPackage::conductingPart(int cell, const Flow& flow) const {
  const double height = double{grid.topOf(cell)} - grid.bottomOf(cell), b = saturatedThickness(cell, flow);
  return {b / height, b < height ? 1 / height : 0};
}

std::optional<double> FlowPackage::conductanceFromAbove(int cell) const {
  const std::optional<double> K = verticalConductivity(cell);
  if (!K) return {};
  return *K * grid.areaOf(cell) / (0.5 * (double{grid.topOf(cell)} - grid.bottomOf(cell)));
}

#include "flow/derivatives.h"

double flowThroughByParameter(Face face, int cell, const FlowPackage& package, const ConductanceChanges& changes,
                              const Cells<double>& s, const Flow& flow) {
  const double conductance = conductances(face, flow)[cell];
  if (conductance == 0) return 0;
  const Grid& grid = package.grid;
  const int other = cell + stepTo(face, grid);
  double h = flow.HNEW[other], sOther = s[other];
  if (face == Face::Lower && package.headLimitedByTop(grid.layerOf(other)) && h < grid.topOf(other)) {
    h = grid.topOf(other);
    sOther = 0;
  }
  const double Q = (flow.HNEW[cell] - h) * changes.total(face, cell, other, s) + conductance * (s[cell] - sOther);
  if (changes.crossFlows.empty()) return Q;
  return Q + changes.crossFlows[face][cell] + package.crossFlow(face, cell, s, flow);
}

#include "transport/sources/faces.h"
#include "transport/sources/packages.h"

void QSL1SRCINIT(const FlowPackage& flowPackage, Transport& t) {
  Sources& sources = t.sources;
  sources.clear();
  for (const auto& [cell, flow] : flowPackage.constantHeads) {
    const int n = t.subgrid.cell(flowPackage.grid.place(cell));
    if (n >= 0) sources.add({SoluteTerm::ConstantHead, n, flow, sources.FHCONC[n], Leaves::WithCell});
  }
}

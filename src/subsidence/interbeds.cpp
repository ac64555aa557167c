#include "subsidence/interbeds.h"

#include <algorithm>

std::optional<double> headOfInterbeds(int cell, const FlowPackage& package, const Flow& flow) {
  if (flow.IBOUND[cell] != 0) return flow.HNEW[cell];
  if (package.canBecomeWet(cell)) return package.grid.bottomOf(cell);
  return {};
}

void lowerCriticalHeads(Interbeds& i, const FlowPackage& package, const Flow& flow) {
  for (int t = 0, n = package.grid.cell(1, 1, i.layer); t < package.grid.plane(); ++t, ++n)
    if (const auto h = headOfInterbeds(n, package, flow)) i.IBCRIT[t] = std::min<double>(i.IBCRIT[t], *h);
}

namespace {

// Between the heads at the start and at the end of the time step, spot t of cell n.
Inflow released(const Interbeds& i, int t, int n, double RATE, const Flow& flow) {
  const double HC = i.IBCRIT[t], h = flow.HNEW[n], SE = i.IBELAST[t] * RATE, SV = i.IBVIRGIN[t] * RATE;
  return {.rate = SE * (flow.HOLD[n] - HC), .slope = h < HC ? SV : SE, .level = HC};
}

}  // namespace

void formulateInterbeds(Interbeds& i, const Grid& grid, const Time& time, Flow& flow) {
  const double RATE = 1.0 / time.DELT;
  for (int t = 0, n = grid.cell(1, 1, i.layer); t < grid.plane(); ++t, ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    i.crushed[t] = flow.HNEW[n] < i.IBCRIT[t];
    addInflow(released(i, t, n, RATE, flow), n, flow);
  }
}

void compress(Interbeds& i, const Grid& grid, const Time& time, const Flow& flow, Rates& rates) {
  const double RATE = time.steady() ? 0 : 1.0 / time.DELT;
  for (int t = 0, n = grid.cell(1, 1, i.layer); t < grid.plane(); ++t, ++n) {
    i.flow[t] = 0;
    if (flow.IBOUND[n] <= 0) continue;
    const double Q = time.steady() ? 0 : released(i, t, n, RATE, flow).at(flow.HNEW[n]);
    i.flow[t] = Q;
    i.IBCOMP[t] += Q * time.DELT / grid.areaOf(t);
    i.IBCRIT[t] = std::min<double>(i.IBCRIT[t], flow.HNEW[n]);
    rates.add(Q);
  }
}

void releaseWithPast(const Interbeds& i, const Cells<double>& SNEW, const std::vector<double>& CRITICAL, const Grid& grid,
                     const Time& time, const Flow& flow, Cells<double>& rightSide) {
  for (int t = 0, n = grid.cell(1, 1, i.layer); t < grid.plane(); ++t, ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const double SE = i.IBELAST[t] / time.DELT, SV = i.IBVIRGIN[t] / time.DELT;
    rightSide[n] -= SE * SNEW[n] + (i.crushed[t] ? (SV - SE) * CRITICAL[t] : 0);
  }
}

void rememberCritical(const Interbeds& i, const Cells<double>& SNEW, const Grid& grid, const Flow& flow,
                      std::vector<double>& CRITICAL) {
  for (int t = 0, n = grid.cell(1, 1, i.layer); t < grid.plane(); ++t, ++n)
    if (flow.IBOUND[n] > 0 && static_cast<Real>(flow.HNEW[n]) <= i.IBCRIT[t]) CRITICAL[t] = SNEW[n];
}

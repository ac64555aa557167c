#include <cmath>
#include <numbers>

#include "wells/cwc.h"
#include "wells/followingwell.h"
#include "wells/mnw1.h"

namespace {

double conductance(const Mnw1& mnw1, const Mnw1::Row& row, const WellNode& n, Horizontal transmissivity, const Grid& grid) {
  if (row.RW < 0) return -row.RW;
  auto [Tx, Ty] = transmissivity;
  if (Tx < 1e-25) Tx = Ty = 0;
  const double T = std::sqrt(Tx * Ty);
  if (row.RW < 1e-25) return 1000 * T;
  if (T < 1e-25) return T;
  const double A = aquiferLoss(equivalentRadius(grid.DELR[n.place.column], grid.DELC[n.place.row], Tx, Ty), row.RW, T);
  const bool linear = mnw1.LOSSEXP > 0.99;  // losses are given, not a skin factor
  const double B = linear ? row.SKIN : row.SKIN / (2 * std::numbers::pi * T);
  const double C = linear ? nonlinearLoss(row.CP, mnw1.LOSSEXP, n.QNODE) : 0;
  return A + B + C > 0 ? 1 / (A + B + C) : 0;  // it can be too wide for its cell
}

std::vector<WellFlow*> allWells(Mnw1& mnw1) {
  std::vector<WellFlow*> all;
  for (Mnw1::Well& w : mnw1.wells) all.push_back(&w);
  return all;
}

}  // namespace

void connectMnw1Well(Mnw1& mnw1, Mnw1::Well& w, const FlowPackage& aquifer, const Flow& flow) {
  const std::span<WellNode> nodes = mnw1.nodesOf(w);
  const bool nonlinear = mnw1.LOSSEXP > 1.001;
  const auto connect = [&] {
    for (WellNode& n : nodes) {
      if (n.lasting || flow.IBOUND[n.cell] == 0) continue;
      n.CWC = conductance(mnw1, mnw1.rowOf(n), n, aquifer.transmissivity(n.cell, flow), aquifer.grid);
      n.lasting = mnw1.rowOf(n).RW < 0 || (!nonlinear && !aquifer.LAYFLOWTYPE(n.place.layer));
    }
  };
  if (nonlinear)
    findFlows(w, nodes, mnw1.LOSSEXP, flow, connect);
  else
    connect();
}

void GWF1MNW1AD(Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow) {
  beginStep(allWells(mnw1));
  for (Mnw1::Well& w : mnw1.wells) {
    connectMnw1Well(mnw1, w, aquifer, flow);
    if (!w.cut || w.Qdes == 0) continue;
    const double share = w.limited ? shareAtLimit(w, Borehole(mnw1.nodesOf(w), flow)) : 1;
    if (w.QOFFFRAC > std::min(share, 1.))
      w.learnt.off = true;
    else if (share > w.QONFRAC)
      w.learnt.off = false;
  }
}

void GWF1MNW1FM(Mnw1& mnw1, const FlowPackage& aquifer, Flow& flow) {
  const int KITER = flow.KOUTER;
  if (KITER == 1 || KITER < mnw1.QFREEZEITER) {
    for (Mnw1::Well& w : mnw1.wells) connectMnw1Well(mnw1, w, aquifer, flow);
    formulateWells(allWells(mnw1), mnw1.nodes, aquifer, flow);
    return;
  }
  for (WellNode& n : mnw1.nodes) {  // the flows stay as they are
    n.term = {.rate = n.QNODE};
    if (flow.IBOUND[n.cell] > 0) addInflow(n.term, n.cell, flow);
  }
}

void learn(Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow) {
  learn(allWells(mnw1));
  if (flow.KOUTER + 1 < mnw1.QFREEZEITER) return;
  for (Mnw1::Well& w : mnw1.wells) settleWell(w, mnw1.nodesOf(w), aquifer, flow);
}

// Flows that stay as they are, as was asked for, need no more iterations.
bool atRest(const Mnw1& mnw1, const Flow& flow, double HCLOSE) {
  return flow.KOUTER >= mnw1.QFREEZEITER || atRest<Mnw1>(mnw1, flow, HCLOSE);
}

std::vector<FollowingLevel> followingLevels(const Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow) {
  std::vector<FollowingLevel> levels;
  for (const Mnw1::Well& w : mnw1.wells) {
    if (!w.active) continue;
    levels.push_back(followingLevel(w, mnw1.nodesOf(w), aquifer, flow, [&](int i, const NodeChange& change) {
      const WellNode& node = mnw1.nodesOf(w)[i];
      WellNode n = node;
      n.QNODE *= 1 + change.flow;
      return conductance(mnw1, mnw1.rowOf(node), n, change.apply(aquifer.transmissivity(n.cell, flow)), aquifer.grid);
    }));
  }
  return levels;
}

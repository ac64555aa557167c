#include "sen/equation.h"

#include <algorithm>
#include <cmath>

#include "flow/easing.h"
#include "flow/flowterms.h"

void differentiateByHeads(const FlowPackage& flowPackage, const Time& time, const Flow& flow, HeadSensitivities& s) {
  const Grid& grid = flowPackage.grid;
  s.thicknessFollows = s.headsLimited = false;
  for (int k = 1; k <= grid.NLAY; ++k) {
    s.thicknessFollows |= flowPackage.LAYFLOWTYPE(k);
    s.headsLimited |= k > 1 && flowPackage.headLimitedByTop(k);
  }
  if (s.thicknessFollows) {
    s.changes.byHead.clear();
    s.changes.byOtherHead.clear();
    flowPackage.conductancesByHead(flow, s.changes.byHead, s.changes.byOtherHead);
    if (flow.easing) easeChanges(flowPackage, flow, s.changes);
  }
  if (flowPackage.hasCrossFlows() && s.changes.crossFlows.empty()) s.changes.crossFlows = FaceValues(grid);
  if (time.steady()) return;
  if (s.storage.empty()) s.storage = grid.cells<Real>();
  s.storage.fill(0);
  flowPackage.storageByOldHead(time, flow, s.storage);
}

namespace {

// Adds change(n, m) × the difference of heads for all faces of a direction, n being the face's first cell.
template <class Change>
void addFaces(Face face, Change change, const FlowPackage& flowPackage, const Flow& flow, Cells<double>& rightSide) {
  const Grid& grid = flowPackage.grid;
  const int step = stepTo(face, grid);
  const double* HNEW = flow.HNEW.data();
  const int* IBOUND = flow.IBOUND.data();
  for (int k = 1; k <= grid.NLAY; ++k) {
    const bool limited = face == Face::Lower && k < grid.NLAY && flowPackage.headLimitedByTop(k + 1);
    const Real* TOP = limited ? grid.top(k + 1).data() : nullptr;
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const double C = change(n, n + step);
      if (C == 0) continue;
      const int m = n + step;
      const double gain = C * (HNEW[n] - (limited ? std::max<double>(HNEW[m], TOP[t]) : HNEW[m]));
      if (IBOUND[n] > 0) rightSide[n] += gain;
      if (IBOUND[m] > 0) rightSide[m] -= gain;
    }
  }
}

}  // namespace

void addConductanceChanges(const FaceValues& byParameter, const FlowPackage& flowPackage, const Flow& flow,
                           Cells<double>& rightSide) {
  for (Face face : FACES) {
    const Real* change = byParameter[face].data();
    addFaces(face, [&](int n, int) { return change[n]; }, flowPackage, flow, rightSide);
  }
}

void addCrossFlowChanges(const FaceValues& crossFlows, const Grid& grid, const Flow& flow, Cells<double>& rightSide) {
  for (Face face : {Face::Right, Face::Front}) {
    const int step = stepTo(face, grid);
    for (int n = 0; n < grid.nodes(); ++n) {
      const double Q = crossFlows[face][n];
      if (Q == 0) continue;
      if (flow.IBOUND[n] > 0) rightSide[n] += Q;
      if (flow.IBOUND[n + step] > 0) rightSide[n + step] -= Q;
    }
  }
}

void addOldStorage(const HeadSensitivities& s, const Grid& grid, const Flow& flow, Cells<double>& rightSide) {
  for (int n = 0; n < rightSide.size(); ++n)
    if (flow.IBOUND[n] >= 0) rightSide[n] -= s.storage[n] * s.SNEW[n];
  passDown(rightSide, grid, flow);
}

void addHeadChanges(const HeadSensitivities& s, const FlowPackage& flowPackage, const Flow& flow, Cells<double>& rightSide) {
  const Cells<double>& SNEW = s.SNEW;
  if (s.thicknessFollows)
    for (Face face : FACES) {
      const Real *byHead = s.changes.byHead[face].data(), *byOtherHead = s.changes.byOtherHead[face].data();
      const auto change = [&](int n, int m) { return byHead[n] * SNEW[n] + byOtherHead[n] * SNEW[m]; };
      addFaces(face, change, flowPackage, flow, rightSide);
    }
  flowPackage.addCrossFlows(SNEW, flow, rightSide);
  if (!s.headsLimited) return;
  // The matrix has it that a cell draws more from above as its head falls. Below its top it doesn't.
  const Grid& grid = flowPackage.grid;
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!flowPackage.headLimitedByTop(k)) continue;
    const auto TOP = grid.top(k);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.HNEW[n] >= TOP[t]) continue;
      const int above = n - grid.plane();
      const double excess = flow.CONDVERT[above] * SNEW[n];
      if (flow.IBOUND[n] > 0) rightSide[n] -= excess;
      if (flow.IBOUND[above] > 0) rightSide[above] += excess;
    }
  }
}

void SEN1BAS6BD(const Sen& sen, int IP, const Grid& grid, const Time& time, const Flow& flow, HeadSensitivities& s,
                Units& units) {
  double IN = 0, OUT = 0;
  const auto add = [&](double gain) { (gain > 0 ? IN : OUT) += std::abs(gain); };
  const int row = grid.NCOL, plane = grid.plane();
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const double S = s.SNEW[n];
    const auto from = [&](int m, double conductance) {
      if (conductance != 0 && flow.IBOUND[m] < 0) add((s.SNEW[m] - S) * conductance);
    };
    from(n - row, flow.CONDCOL[n - row]);
    from(n + row, flow.CONDCOL[n]);
    from(n - 1, flow.CONDROW[n - 1]);
    from(n + 1, flow.CONDROW[n]);
    from(n - plane, flow.CONDVERT[n - plane]);
    from(n + plane, flow.CONDVERT[n]);
    add(-flow.RIGHTSIDE[n]);
    add(flow.HCOEF[n] * S);
  }
  units.write(units.LIST, "(1X,'SUM OF POSITIVE RATES=',1P,E12.5,'    SUM OF NEGATIVE RATES=',E12.5)"_f, IN, OUT);
  const double mean = (IN + OUT) / 2;
  if (mean == 0) return;
  const double discrepancy = 100 * (IN - OUT) / mean;
  units.write(units.LIST, "(1X,'              PERCENT DISCREPANCY=',F8.2)"_f, discrepancy);
  s.SENDISC[static_cast<std::size_t>(time.stepCount - 1) * sen.NPE() + IP] = std::abs(discrepancy);
}

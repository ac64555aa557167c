#pragma once
#include <algorithm>
#include <cmath>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/inflow.h"

// The water of wells that are open to several cells, whatever package they come from.
//
// All nodes of a well share its water level hw. A node gives CWC · (hw − head) to its cell, and all together give the
// discharge of the well: below 0 it takes water out of the aquifer. The heads depend on the levels of the wells, and
// the levels on the heads: the discharge is right when both have come to rest.
//
// The numbers behind some members are rows of MNWNOD and MNW2INFO, by which solute packages know them.

// Where a well is open to a cell.
struct WellNode {
  Place place{};  // 1 to 3: layer, row, column
  int cell = 0;
  double bottom = 0;  // below this level of the well the water of the cell seeps in, and no deeper one draws more of it
  double CWC = 0;     // conductance between cell and well
  bool lasting = false;  // which nothing changes any more
  Inflow term;        // what the node brings into its cell, as the flow equation has it
  double QNODE = 0;   // 4: that flow at the end of the time step
  double HNODE = 0;   // level in the well that the cell feels: hwell, or where its water seeps in
  double QBH = 0;     // 27: flow in the borehole at the node, upwards
  bool PUMPNODE = false;
  double concentration = 0;  // 32
};

// How a well works while the heads are as they are.
struct WellWork {
  double hwell = 0;  // water level
  enum {
    Wanted,
    AtLimit,
    Resting
  } rule = Wanted;         // what hwell follows from: the discharge that is wanted, the limit,
                           // or no discharge at all, because there is no water at the limit
  bool CAPCONSTR = false;  // wanted is more than the pump can do
  bool off = false;        // turned off, until there is enough water again
  double toTake = 0, slope = 0;  // the well takes toTake − slope · hwell, since the pump does less the higher it lifts
  int part = -1;                 // of the pump's curve that these are a line of, or -1,
  int lowestPart = 0, highestPart = 0;  // and those that can still be the right one
  double stiffness = 0;        // above 0: hwell follows the heads, see SharedLevel,
  double weighted = 0;         // from where the sum of CWC · head is this,
  double room = INFINITY;      // no farther down than to its limit
};

struct WellFlow : WellWork {  // as the equations have it that were made last
  int firstNode = 0, NNODES = 0;  // 4 and 2

  // In this stress period:
  bool active = false;  // 1
  double Qdes = 0;      // desired discharge
  bool limited = false;
  double Hlim = 0;                         // level that the pump doesn't pass
  double partOff = -INFINITY, partOn = 0;  // it is turned off when it gets a smaller part of Qdes than the first, and
                                           // on again when it could get more than the second
  struct Capacity {
    double lift, discharge;
  };
  std::vector<Capacity> CapTable;  // what the pump can do, from the highest lift to the lowest
  double LiftRef = 0;              // level from which the lift is counted
  double CapMultiplier = 0;        // factor of what it can do
  bool CAPACTIVE = false;          // it may be able to do less than is desired

  double Qact = 0;  // 18: discharge in this time step, the sum of all nodes

  WellWork learnt;      // how it worked when the heads were solved last: from there the next iteration goes on,
  bool solved = false;  // which isn't the first of its time step

  bool toldDry = false, toldOverdrawn = false;  // warnings that the listing has

  double underway = 0;  // solute that has come into the borehole and is still to leave it
};

// The equation of a single cell knows what the well takes, whatever comes of the head. The nodes of other wells share a level
// that follows from all of their heads.
inline bool takesFromItsCell(const WellFlow& w, const WellNode& n) {
  return w.NNODES == 1 && w.rule != WellFlow::AtLimit && w.slope < INFINITY && n.HNODE > n.bottom;
}

template <class Nodes>
auto nodesOf(const WellFlow& well, Nodes& nodes) {
  return std::span(nodes).subspan(static_cast<std::size_t>(well.firstNode), static_cast<std::size_t>(well.NNODES));
}

// The nodes of a well while the heads are as they are.
class Borehole {
 public:
  Borehole(std::span<const WellNode> nodes, const Flow& flow) : nodes(nodes), flow(flow) {}

  bool several() const { return nodes.size() > 1; }
  double head(const WellNode& n) const { return flow.HNEW[n.cell]; }
  double lip(const WellNode& n) const { return n.bottom; }
  bool isOpen(const WellNode& n) const { return flow.IBOUND[n.cell] != 0 && n.CWC > 1e-20 && head(n) > lip(n); }
  bool anyOpen() const;

  double flowOf(const WellNode& n, double hw) const;  // into its cell, with the well's water at hw
  double discharge(double hw) const;                  // the sum of that
  double level(double Q, double slope = 0) const;     // at which the discharge is Q − slope · hw

 private:
  std::span<const WellNode> nodes;
  const Flow& flow;
};

// What a well can get with its water at the limit, as a part of what is desired.
inline double shareAtLimit(const WellFlow& w, const Borehole& hole) { return hole.discharge(w.Hlim) / w.Qdes; }

// Finds the flows of nodes whose conductances depend on them, as losses do that grow with the flow to the power P.
// `connect` finds the conductances for the flows in QNODE. Each step goes only a part of the way, since a flow that is
// taken for too large comes out too small.
template <class Connect>
void findFlows(WellFlow& w, std::span<WellNode> nodes, double P, const Flow& flow, Connect connect) {
  const Borehole hole(nodes, flow);
  const bool wanted = w.learnt.rule == WellFlow::Wanted && !w.learnt.CAPCONSTR;
  if (!hole.several() && wanted) nodes[0].QNODE = w.Qdes;
  connect();
  if (!hole.several() && wanted) return;
  double change = 1;
  for (int step = 0; change > 1e-12 && step < 200; ++step) {
    const double hw = wanted ? hole.level(w.Qdes) : w.learnt.hwell;
    change = 0;
    for (WellNode& n : nodes) {
      const double Q = hole.flowOf(n, hw), last = n.QNODE;
      n.QNODE = last == 0 ? Q : std::copysign(std::pow(std::abs(last), 1 - 1 / P) * std::pow(std::abs(Q), 1 / P), Q);
      change = std::max(change, std::abs(n.QNODE - last) / std::max(1e-30, std::abs(n.QNODE)));
    }
    connect();
  }
}

// The wells of a package that are in use.
using Wells = std::span<WellFlow* const>;

void beginStep(Wells wells);
// Adds what they bring into their cells to the flow equation.
void formulateWells(Wells wells, std::vector<WellNode>& nodes, const FlowPackage& aquifer, Flow& flow);
void learn(Wells wells);  // once an iteration, when the heads are solved
// How far the level of a well is from the one that belongs to the heads, in which case its flows aren't right yet. A solver
// that looks at the heads alone can close before that.
double toGo(const WellFlow& well, std::span<const WellNode> nodes, const Flow& flow);
template <class Package>
bool atRest(const Package& package, const Flow& flow, double HCLOSE) {
  return std::ranges::all_of(package.wells,
                             [&](const auto& w) { return !w.active || toGo(w, package.nodesOf(w), flow) <= HCLOSE; });
}
// The well that has the farthest to go, when a time step ends before that.
std::string tellOpenWell(std::string_view name, double toGo, double HCLOSE);
template <class Package>
std::string whatIsOpen(const Package& package, const Flow& flow, double HCLOSE) {
  double farthest = 0;
  std::string name;
  for (const auto& w : package.wells)
    if (const double left = w.active ? toGo(w, package.nodesOf(w), flow) : 0; left > farthest)
      farthest = left, name = package.nameOf(w);
  return tellOpenWell(name, farthest, HCLOSE);
}
// Finds the level of a well, the flows of its nodes and its discharge from the heads that were solved.
void settleWell(WellFlow& well, std::span<WellNode> nodes, const FlowPackage& aquifer, const Flow& flow);

// Warns once of a well that is wanted to take or bring water, and can't because its cells have none.
void warnOfDryWell(WellFlow& well, std::span<const WellNode> nodes, std::string_view name, Units& units);
// Warns once of a well that is wanted to take more than its cells have. Some wells get only what runs in, others take all the
// same, with their water deeper than any pump. What the user limits is as it was meant.
void warnOfOverdrawnWell(WellFlow& well, std::span<const WellNode> nodes, std::string_view name, const Grid& grid, Units& units);

// Whether a cell has gone dry.
inline bool isDry(int cell, const FlowPackage& aquifer, const Flow& flow) {
  return flow.IBOUND[cell] == 0 && flow.HNEW[cell] == aquifer.HDRY;
}

// What comes into a well (below 0), what leaves it, and the sum of both.
struct WellTotals {
  double Qin = 0, Qout = 0, Qnet = 0;
};
WellTotals totalsOf(std::span<const WellNode> nodes);

// What a node brings into the aquifer. Constant-head cells give and take whatever is asked of them: the budget counts
// the flow to their neighbours.
inline double intoAquifer(const WellNode& n, const Flow& flow) { return flow.IBOUND[n.cell] > 0 ? n.QNODE : 0; }

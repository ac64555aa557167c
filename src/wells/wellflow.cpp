#include "wells/wellflow.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

// ---- Borehole ----

bool Borehole::anyOpen() const {
  return std::ranges::any_of(nodes, [&](const WellNode& n) { return isOpen(n); });
}
double Borehole::flowOf(const WellNode& n, double hw) const {
  return isOpen(n) ? n.CWC * (std::max(hw, lip(n)) - head(n)) : 0;
}
double Borehole::discharge(double hw) const {
  double Q = 0;
  for (const WellNode& n : nodes) Q += flowOf(n, hw);
  return Q;
}

// First as if no cell seeped, then lower with those that do.
double Borehole::level(double Q, double slope) const {
  for (double hw = INFINITY;;) {
    double C = slope, rest = Q, lowest = INFINITY, highest = -INFINITY;  // lips: of all, and of those under water
    for (const WellNode& n : nodes) {
      if (!isOpen(n)) continue;
      const bool seeps = hw < lip(n);
      rest += n.CWC * (seeps ? head(n) - lip(n) : head(n));
      lowest = std::min(lowest, lip(n));
      if (seeps) continue;
      C += n.CWC;
      highest = std::max(highest, lip(n));
    }
    if (C == 0) return std::nextafter(lowest, -INFINITY);  // all that there is seeps in
    hw = rest / C;
    if (!(hw < highest)) return hw;
  }
}

// ---- What the level of a well follows from ----

namespace {

// Whether the node is one of those whose level followed the heads.
bool shares(const WellFlow& w, const WellNode& n) { return w.stiffness > 0 && n.term.slope > 0 && n.HNODE == w.hwell; }

// How far the level followed them.
double rise(const WellFlow& w, std::span<const WellNode> nodes, const Flow& flow) {
  if (w.stiffness == 0) return 0;
  double weighted = 0;
  for (const WellNode& n : nodes)
    if (shares(w, n)) weighted += n.CWC * flow.HNEW[n.cell];
  return (weighted - w.weighted) / w.stiffness;
}


// The pump does less the higher it must lift. Between two entries of its table the discharge is a line, which crosses
// what the well gives at that level; the search goes from the highest lift down.
struct PumpLevel {
  double hw;
  double slope = 0;  // how much less the pump does for each unit that the level falls
};
PumpLevel pumpLevel(const WellFlow& w, const Borehole& hole) {
  double lift = w.CapTable.front().lift, Q = 0;  // Q is what the pump does at that lift
  double hw = hole.level(0);
  if (w.LiftRef - hw >= lift) return {hw};
  for (const WellFlow::Capacity& next : std::span(w.CapTable).subspan(1)) {
    const double more = std::clamp(w.CapMultiplier * next.discharge - Q, 0., 1e30);
    if (next.lift < lift) {
      const double slope = more / (lift - next.lift);
      hw = hole.level(slope * (w.LiftRef - lift) - Q, slope);
      if (w.LiftRef - hw >= next.lift) return {hw, slope};
    } else if (-hole.discharge(w.LiftRef - lift) <= Q + more) {  // it does more or less at one and the same lift
      return {w.LiftRef - lift, INFINITY};
    }
    lift = next.lift, Q += more;
  }
  return {hole.level(-Q)};
}

// What the pump does with the water at a level, at most what is wanted of it.
double pumped(const WellFlow& w, double hw) {
  const double lift = w.LiftRef - hw;
  double Q = 0;
  for (std::size_t i = 1; i < w.CapTable.size(); ++i) {
    const auto &a = w.CapTable[i - 1], &b = w.CapTable[i];
    const double next = std::max(Q, w.CapMultiplier * b.discharge);
    if (lift >= a.lift) break;
    if (lift > b.lift) { Q += (next - Q) * (a.lift - lift) / (a.lift - b.lift); break; }
    Q = next;
  }
  return std::min(Q, -w.Qdes);
}

// The part of the pump's curve that a level lies on: each of them is a line.
long partOf(const WellFlow& w, double hw) {
  if (pumped(w, hw) >= -w.Qdes) return -1;
  return std::ranges::count_if(w.CapTable, [&](const auto& c) { return c.lift >= w.LiftRef - hw; });
}

// Levels that were tried in this time step: with the water at `low` the pump does less than the aquifer gives there, at
// `high` more.
struct Bracket {
  double low = -INFINITY, high = INFINITY;
  int sides = 0, last = 0;
};
std::unordered_map<const WellFlow*, Bracket> brackets;

bool isBeyond(const WellFlow& w, double hw) {
  return w.limited && (w.Qdes > 0 ? hw > w.Hlim : w.Qdes < 0 && hw < w.Hlim);
}

// Decides that in this iteration, and finds the level.
void findLevel(WellFlow& w, const Borehole& hole, int KITER) {
  const auto last = w.rule;
  w.CAPCONSTR = false;
  w.slope = 0;
  w.rule = w.off ? WellFlow::Resting : WellFlow::Wanted;
  if (!w.off) {
    w.hwell = hole.level(w.Qdes);
    const PumpLevel pump = w.CAPACTIVE ? pumpLevel(w, hole) : PumpLevel{-INFINITY};
    w.CAPCONSTR = pump.hw > w.hwell;
    if (w.CAPCONSTR) w.hwell = pump.hw, w.slope = pump.slope;
    const Bracket& tried = brackets[&w];
    if (w.CAPACTIVE && tried.sides > 2 && tried.low < tried.high &&
        partOf(w, tried.low) != partOf(w, tried.high)) {  // from one end of the table to the other: between them
      const double low = pumped(w, tried.low);
      w.CAPCONSTR = true;
      w.slope = (pumped(w, tried.high) - low) / (tried.high - tried.low);
      w.hwell = hole.level(w.slope * tried.low - low, w.slope);
    }
  }
  if (isBeyond(w, w.hwell) && !w.off) {
    // What it can get at its limit shows when the heads have answered to that, not when it has just taken too much.
    const bool answered = KITER == 1 || last == WellFlow::Resting || (last == WellFlow::AtLimit && w.levelWasGiven);
    const double share = shareAtLimit(w, hole);
    w.off = answered && KITER > 1 && share < w.partOff;
    w.rule = w.off || (answered && share <= 0) ? WellFlow::Resting : WellFlow::AtLimit;
    w.CAPCONSTR = false;
    w.slope = 0;
    w.hwell = w.Hlim;
  }
  if (w.rule == WellFlow::Resting) w.hwell = hole.level(0);
}

// A single cell takes a discharge that is known. Otherwise the heads are solved for a level of the well.
bool dischargeIsKnown(const WellFlow& w, double lip) {
  return w.NNODES == 1 && w.rule != WellFlow::AtLimit && !w.CAPCONSTR && w.hwell >= lip;
}

bool canGoDry(std::span<const WellNode> nodes, const FlowPackage& aquifer) {
  return std::ranges::any_of(nodes, [&](const WellNode& n) { return aquifer.LAYFLOWTYPE(n.place.layer); });
}

// ---- Levels that follow the heads ----

// Some solvers let a level follow the heads while they solve for them. The discharge is right at once then, whatever
// comes of it, and so two kinds of wells had better go step by step: one whose cells can go dry, until it has got
// nearly what it wants; and one that keeps changing in this time step, from all cells to some of them or from rule to
// rule.
bool mayFollow(const WellFlow& w, std::span<const WellNode> nodes, const FlowPackage& aquifer, const Flow& flow) {
  // What it wants draws little more water down than stands there anyway.
  const bool modest = std::ranges::all_of(nodes, [&](const WellNode& n) {
    const double h = flow.HNEW[n.cell];
    return !aquifer.LAYFLOWTYPE(n.place.layer) || h - w.hwell < 0.1 * (h - aquifer.grid.bottomOf(n.cell));
  });
  return flow.levelsFollow && w.changes < 3 && (w.served || modest);
}

void noteService(WellFlow& w, const Borehole& hole, std::span<const WellNode> nodes) {
  const double wanted = w.off ? 0 : w.Qdes;
  double largest = std::abs(wanted);
  for (const WellNode& n : nodes) largest = std::max(largest, std::abs(hole.flowOf(n, w.hwell)));
  if (std::abs(wanted - hole.discharge(w.hwell)) < 0.1 * largest) w.served = true;
}

void noteChange(WellFlow& w, const Borehole& hole, std::span<const WellNode> nodes) {
  int state = 0;
  for (const WellNode& n : nodes) state += hole.isOpen(n) && w.hwell >= hole.lip(n);
  state = 3 * state + w.rule;
  w.changes += state != w.state;
  w.state = state;
}

void shareLevel(WellFlow& w, const Borehole& hole, std::span<const WellNode> nodes, Flow& flow) {
  const std::size_t first = flow.members.size();
  double stiffness = w.slope;
  w.weighted = 0;
  for (const WellNode& n : nodes) {
    if (!hole.isOpen(n) || w.hwell < hole.lip(n)) continue;
    flow.members.push_back({n.cell, n.CWC});
    stiffness += n.CWC;
    w.weighted += n.CWC * hole.head(n);
  }
  if (flow.members.size() == first || stiffness == INFINITY) return flow.members.resize(first);  // nothing changes it
  w.stiffness = stiffness;
  flow.levels.push_back({flow.members.size(), stiffness});
}

// ---- Levels that go step by step ----

// The heads follow the fixed levels of the wells, and those of one well the level of another. What was found for each
// of them alone is therefore not yet the level that gives the right discharge when the heads have answered; the steps
// so far tell how they answer. Where that leads a well across its limit, other rules begin to hold.
void goOn(std::span<WellFlow* const> wells, const std::vector<double>& before, FixedPoint& levels) {
  std::vector<double> found;
  for (const WellFlow* w : wells) found.push_back(w->hwell);
  const std::vector<double> best = levels.next(before, found);
  double part = 1;  // of the way, up to the first limit
  for (std::size_t i = 0; i < wells.size(); ++i) {
    const WellFlow& w = *wells[i];
    if (!w.off && isBeyond(w, found[i]) != isBeyond(w, best[i]))
      part = std::min(part, (w.Hlim - found[i]) / (best[i] - found[i]));
  }
  for (std::size_t i = 0; i < wells.size(); ++i) wells[i]->hwell += part * (best[i] - found[i]);
}

// ---- The equations of the cells ----

// The first iteration of a solver that keeps the levels takes the flows as they are. Their sum is right then even when
// it makes no other; but where cells can go dry, they would do so at once wherever a flow is too large.
void addTerms(WellFlow& w, std::span<WellNode> nodes, const FlowPackage& aquifer, Flow& flow) {
  const Borehole hole(nodes, flow);
  w.levelWasGiven = flow.KOUTER > 1 || flow.levelsFollow || canGoDry(nodes, aquifer);
  for (WellNode& n : nodes) {
    const bool open = hole.isOpen(n);
    n.HNODE = open ? std::max(w.hwell, hole.lip(n)) : aquifer.HDRY;
    if (!open)
      n.term = {};
    else if (dischargeIsKnown(w, hole.lip(n)))
      n.term = {.rate = w.rule == WellFlow::Resting ? 0 : w.Qdes};
    else if (const double water = hole.head(n) - aquifer.grid.bottomOf(n.cell);
             flow.KOUTER > 20 && w.levelWasGiven && w.stiffness == 0 && aquifer.LAYFLOWTYPE(n.place.layer) && water > 0 &&
             hole.head(n) < aquifer.grid.topOf(n.cell) && hole.head(n) > n.HNODE)
      // The conductance grows with the water in the cell, and so does the flow: more than by the head alone.
      n.term = {.rate = hole.flowOf(n, w.hwell), .slope = n.CWC * (1 + (hole.head(n) - n.HNODE) / water), .level = hole.head(n)};
    else if (w.levelWasGiven)
      n.term = {.slope = n.CWC, .level = n.HNODE};
    else
      n.term = {.rate = hole.flowOf(n, w.hwell)};
    n.QNODE = n.term.at(hole.head(n));
    if (open && flow.IBOUND[n.cell] > 0) addInflow(n.term, n.cell, flow);
  }
}

}  // namespace

void formulateWells(std::span<WellFlow* const> wells, std::vector<WellNode>& allNodes, FixedPoint& levels,
                    const FlowPackage& aquifer, Flow& flow) {
  const int KITER = flow.KOUTER;
  std::vector<WellFlow*> stepwise;
  std::vector<double> before;  // their levels in the last iteration
  if (KITER <= 2) levels.restart();
  for (WellFlow* well : wells) {
    WellFlow& w = *well;
    const std::span<WellNode> nodes = nodesOf(w, allNodes);
    const Borehole hole(nodes, flow);
    const double last = w.hwell;
    const auto rule = w.rule;
    if (KITER > 1) noteService(w, hole, nodes);
    if (w.CAPACTIVE) {
      Bracket& tried = brackets[&w];
      if (KITER == 1) tried = {};
      double given = 0, weights = 0, level = 0;  // what the heads have answered to
      for (const WellNode& n : nodes)
        if (hole.isOpen(n)) weights += n.CWC;
      if (KITER > 1 && weights > 0) {
        level = w.hwell + rise(w, nodes, flow);
        for (const WellNode& n : nodes)
          if (hole.isOpen(n)) given -= shares(w, n) ? n.CWC * (level - hole.head(n)) : n.term.at(hole.head(n));
        if (nodes.size() == 1) level = hole.head(nodes[0]) - given / nodes[0].CWC;
        const int side = pumped(w, level) > given ? 1 : -1;
        tried.sides += side != tried.last;
        tried.last = side;
        (side > 0 ? tried.high : tried.low) = level;
      }
    }
    if (hole.anyOpen())
      findLevel(w, hole, KITER);
    else
      w.hwell = hole.head(nodes.back());
    noteChange(w, hole, nodes);
    if (KITER == 1) w.served = false, w.changes = 0;
    if (w.rule != rule) levels.restart();

    w.stiffness = 0;
    if (w.rule == WellFlow::AtLimit || dischargeIsKnown(w, hole.lip(nodes[0])) || !hole.anyOpen()) continue;
    if (mayFollow(w, nodes, aquifer, flow)) {
      shareLevel(w, hole, nodes, flow);
    } else {
      stepwise.push_back(&w);
      before.push_back(last);
    }
  }
  if (KITER > 2) goOn(stepwise, before, levels);
  for (WellFlow* w : wells) addTerms(*w, nodesOf(*w, allNodes), aquifer, flow);
}

// ---- The solved heads ----

namespace {

}  // namespace

void settleWell(WellFlow& w, std::span<WellNode> nodes, const FlowPackage& aquifer, const Flow& flow) {
  const double hwell = w.hwell + rise(w, nodes, flow);
  for (WellNode& n : nodes)
    if (shares(w, n)) n.HNODE = n.term.level = hwell;
  w.hwell = hwell;
  w.stiffness = 0;
  w.Qact = 0;
  bool alive = false;
  for (WellNode& n : nodes) {
    n.QNODE = flow.IBOUND[n.cell] != 0 ? n.term.at(flow.HNEW[n.cell]) : 0;
    w.Qact += n.QNODE;
    alive = alive || flow.IBOUND[n.cell] != 0;
  }
  if (!alive)
    w.hwell = aquifer.HDRY;
  else if (nodes.size() == 1 && nodes[0].CWC > 1e-20)
    w.hwell = flow.HNEW[nodes[0].cell] + w.Qact / nodes[0].CWC;
}

bool atRest(const WellFlow& w, std::span<const WellNode> nodes, const Flow& flow, double HCLOSE) {
  const Borehole hole(nodes, flow);
  if (!hole.anyOpen()) return true;
  if (dischargeIsKnown(w, hole.lip(nodes[0]))) return !isBeyond(w, hole.level(w.Qdes)) || w.rule != WellFlow::Wanted;
  const double hw = w.rule == WellFlow::AtLimit ? w.Hlim
                    : w.CAPCONSTR               ? pumpLevel(w, hole).hw
                                                : hole.level(w.rule == WellFlow::Resting ? 0 : w.Qdes);
  if (w.rule == WellFlow::Wanted && isBeyond(w, hw)) return false;
  const double followed = rise(w, nodes, flow);
  return std::ranges::all_of(nodes, [&](const WellNode& n) {
    const double Q = n.term.at(hole.head(n)) + (shares(w, n) ? n.CWC * followed : 0);
    return std::abs(hole.flowOf(n, hw) - Q) <= n.CWC * HCLOSE;
  });
}

WellTotals totalsOf(std::span<const WellNode> nodes) {
  WellTotals t;
  for (const WellNode& n : nodes) (n.QNODE > 0 ? t.Qout : t.Qin) += n.QNODE;
  t.Qnet = t.Qin + t.Qout;
  if (std::abs(t.Qnet) < 1e-5 * std::abs(t.Qin)) t.Qnet = 0;
  return t;
}

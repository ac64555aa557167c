#include "wells/wellflow.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <sstream>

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
      const bool seeps = hw <= lip(n);
      rest += n.CWC * (seeps ? head(n) - lip(n) : head(n));
      lowest = std::min(lowest, lip(n));
      if (seeps) continue;
      C += n.CWC;
      highest = std::max(highest, lip(n));
    }
    if (C == 0) return lowest;  // all that there is seeps in
    hw = rest / C;
    if (!(hw <= highest)) return hw;
  }
}

// ---- The answer of the heads ----

namespace {

// Whether the node is one of those whose level followed the heads.
bool shares(const WellFlow& w, const WellNode& n) { return w.stiffness > 0 && n.term.slope > 0 && n.HNODE == w.hwell; }

// How far the level followed them.
double rise(const WellFlow& w, std::span<const WellNode> nodes, const Flow& flow) {
  if (w.stiffness == 0) return 0;
  double weighted = 0;
  for (const WellNode& n : nodes)
    if (shares(w, n)) weighted += n.term.slope * flow.HNEW[n.cell];
  return std::max(-w.room, (weighted - w.weighted) / w.stiffness);
}

// ---- What the pump can do ----

// The pump does less the higher it must lift: what it does grows with the level of the well, up to what is wanted. Between
// the corners of this curve it is a line, below the first and above the last it stays the same. Each of these is a part.
struct Corner { double hw, discharge; };

std::vector<Corner> pumpCurve(const WellFlow& w) {
  std::vector<Corner> curve{{w.LiftRef - w.CapTable.front().lift, 0}};
  for (const WellFlow::Capacity& c : std::span(w.CapTable).subspan(1)) {
    const Corner last = curve.back();
    Corner next{w.LiftRef - c.lift, std::max(last.discharge, w.CapMultiplier * c.discharge)};
    const bool enough = next.discharge >= -w.Qdes;
    if (enough) {
      next.hw = last.hw + (-w.Qdes - last.discharge) / (next.discharge - last.discharge) * (next.hw - last.hw);
      next.discharge = -w.Qdes;
    }
    curve.push_back(next);
    if (enough) break;
  }
  return curve;
}

// The part where the pump takes what the well gives while the heads are as they are.
int partFor(const std::vector<Corner>& curve, const Borehole& hole) {
  const auto isBelow = [&](const Corner& c) { return c.discharge + hole.discharge(c.hw) < 0; };
  return static_cast<int>(std::ranges::count_if(curve, isBelow));
}

// What the well is to take: discharge Q − slope · hw, which it gives at the level hw.
struct Take { double Q, slope, hw; };

// The line of a part, also beyond its ends.
Take pumpLine(const std::vector<Corner>& curve, int part, const Borehole& hole) {
  const auto corner = curve.begin() + part;
  if (corner == curve.begin()) return {-corner->discharge, 0, hole.level(-corner->discharge)};
  const Corner& a = corner[-1];
  if (corner == curve.end()) return {-a.discharge, 0, hole.level(-a.discharge)};
  if (corner->hw <= a.hw) return {0, INFINITY, a.hw};
  const double slope = (corner->discharge - a.discharge) / (corner->hw - a.hw), Q = slope * a.hw - a.discharge;
  return {Q, slope, hole.level(Q, slope)};
}

Take wantedOfPump(const WellFlow& w, const Borehole& hole) {
  const std::vector<Corner> curve = pumpCurve(w);
  return pumpLine(curve, partFor(curve, hole), hole);
}

// The heads have answered to the line of a part. Where the pump would now work on another one, what it needs lies further on
// in this direction: at the end of the part, where the line and the curve meet, the well gives too much for the pump, or too
// little.
int nextPart(WellFlow& w, const std::vector<Corner>& curve, const Borehole& hole) {
  const int now = partFor(curve, hole);
  if (w.part < 0) w.lowestPart = 0, w.highestPart = static_cast<int>(curve.size());
  else if (now < w.part) w.highestPart = w.part - 1;
  else if (now > w.part) w.lowestPart = w.part + 1;
  if (w.lowestPart > w.highestPart) std::swap(w.lowestPart, w.highestPart);  // other things have changed: both can be right
  return std::clamp(now, w.lowestPart, w.highestPart);
}

// ---- What the level follows from ----

bool isBeyond(const WellFlow& w, double hw) {
  return w.limited && (w.Qdes > 0 ? hw > w.Hlim : w.Qdes < 0 && hw < w.Hlim);
}

void take(WellFlow& w, const Take& t) { w.toTake = t.Q, w.slope = t.slope, w.hwell = t.hw; }

// What the well is to take in this iteration, and the level that belongs to it.
void findLevel(WellFlow& w, const Borehole& hole) {
  const WellWork& last = w.learnt;
  w.rule = w.off ? WellFlow::Resting : WellFlow::Wanted;
  w.CAPCONSTR = false;
  if (w.CAPACTIVE && !w.off) {
    const std::vector<Corner> curve = pumpCurve(w);
    w.part = nextPart(w, curve, hole);
    w.CAPCONSTR = w.part < std::ssize(curve) || curve.back().discharge < -w.Qdes;
    take(w, pumpLine(curve, w.part, hole));
  } else {
    const double Q = w.off ? 0 : w.Qdes;
    take(w, {Q, 0, hole.level(Q)});
  }
  if (w.off || !isBeyond(w, w.hwell)) return;

  // What it can get at its limit shows when the heads have answered to that, not when it has just taken too much.
  const bool answered = !w.solved || last.rule != WellFlow::Wanted;
  const double share = shareAtLimit(w, hole);
  w.off = w.solved && answered && share < w.partOff;
  w.rule = w.off || (answered && share <= 0) ? WellFlow::Resting : WellFlow::AtLimit;
  w.CAPCONSTR = false;
  w.part = -1;
  take(w, {0, 0, w.rule == WellFlow::Resting ? hole.level(0) : w.Hlim});
}

// ---- Levels that follow the heads ----

// A level follows the heads while these are solved, down to its limit. The discharge is right at once then, whatever comes of it.
void shareLevel(WellFlow& w, const Borehole& hole, std::span<const WellNode> nodes, Flow& flow) {
  const std::size_t first = flow.members.size();
  double stiffness = w.slope, floor = INFINITY;  // below all lips it draws no more
  w.weighted = 0;
  for (const WellNode& n : nodes) {
    if (!hole.isOpen(n) || w.hwell <= hole.lip(n)) continue;
    floor = std::min(floor, hole.lip(n));
    flow.members.push_back({n.cell, n.CWC});
    stiffness += n.CWC;
    w.weighted += n.CWC * hole.head(n);
  }
  if (flow.members.size() == first) return;  // nothing changes it
  w.stiffness = stiffness;
  if (w.limited && w.Qdes < 0 && w.rule == WellFlow::Wanted) floor = std::max(floor, w.Hlim);
  w.room = w.hwell - floor;
  flow.levels.push_back({flow.members.size(), stiffness, w.room});
}

// ---- The equations of the cells ----

// What a node brings into its cell while the level of the well stays. Where the conductance grows with the water in the cell,
// the flow falls faster than the head above that level.
Inflow throughWater(const WellNode& n, double h, const FlowPackage& aquifer) {
  const double bottom = aquifer.grid.bottomOf(n.cell);
  if (n.lasting || !aquifer.LAYFLOWTYPE(n.place.layer) || h <= std::max(n.HNODE, bottom) || h >= aquifer.grid.topOf(n.cell))
    return {.slope = n.CWC, .level = n.HNODE};
  return {.rate = n.CWC * (n.HNODE - h), .slope = n.CWC * (1 + (h - n.HNODE) / (h - bottom)), .level = h};
}

void addTerms(WellFlow& w, std::span<WellNode> nodes, const FlowPackage& aquifer, Flow& flow) {
  const Borehole hole(nodes, flow);
  for (WellNode& n : nodes) {
    const bool open = hole.isOpen(n);
    const double h = hole.head(n);
    n.HNODE = open ? std::max(w.hwell, hole.lip(n)) : aquifer.HDRY;
    if (!open)
      n.term = {};
    else if (takesFromItsCell(w, n))
      n.term = w.slope == 0 ? Inflow{.rate = w.toTake}
                            : Inflow{.rate = hole.flowOf(n, w.hwell), .slope = w.slope * n.CWC / (w.slope + n.CWC), .level = h};
    else
      n.term = w.rule == WellFlow::AtLimit ? throughWater(n, h, aquifer) : Inflow{.slope = n.CWC, .level = n.HNODE};
    n.QNODE = n.term.at(h);
    if (open && flow.IBOUND[n.cell] > 0) addInflow(n.term, n.cell, flow);
  }
}

}  // namespace

void beginStep(Wells wells) {
  for (WellFlow* w : wells) w->part = -1, w->learnt = *w, w->solved = false;
}

void learn(Wells wells) {
  for (WellFlow* w : wells) w->learnt = *w, w->solved = true;
}

void formulateWells(Wells wells, std::vector<WellNode>& allNodes, const FlowPackage& aquifer, Flow& flow) {
  for (WellFlow* well : wells) {
    WellFlow& w = *well;
    const std::span<WellNode> nodes = nodesOf(w, allNodes);
    const Borehole hole(nodes, flow);
    static_cast<WellWork&>(w) = w.learnt;
    if (hole.anyOpen())
      findLevel(w, hole);
    else
      w.hwell = hole.head(nodes.back());

    w.stiffness = 0;
    if (hole.several() && w.rule != WellFlow::AtLimit && w.slope < INFINITY && hole.anyOpen()) shareLevel(w, hole, nodes, flow);
    addTerms(w, nodes, aquifer, flow);
  }
}

// ---- The solved heads ----

void settleWell(WellFlow& w, std::span<WellNode> nodes, const FlowPackage& aquifer, const Flow& flow) {
  const double up = rise(w, nodes, flow), hwell = w.hwell + up;
  if (w.limited && up == -w.room && w.room == w.hwell - w.Hlim) w.rule = WellFlow::AtLimit;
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

double toGo(const WellFlow& w, std::span<const WellNode> nodes, const Flow& flow) {
  const Borehole hole(nodes, flow);
  double hw = w.Hlim;
  // It is to rest. However little its level moves for that, the flow of a good well can be large.
  if (w.rule == WellFlow::AtLimit && shareAtLimit(w, hole) < std::max(w.partOff, 0.) - 1e-6) return INFINITY;
  if (w.rule == WellFlow::Resting) hw = hole.level(0);
  if (w.rule == WellFlow::Wanted) hw = w.CAPACTIVE ? wantedOfPump(w, hole).hw : hole.level(w.Qdes);
  if (w.rule == WellFlow::Wanted && isBeyond(w, hw)) hw = w.Hlim;
  const double followed = rise(w, nodes, flow);
  double farthest = 0;
  for (const WellNode& n : nodes) {
    if (!hole.isOpen(n)) continue;
    const double Q = n.term.at(hole.head(n)) + (shares(w, n) ? n.term.slope * followed : 0);
    farthest = std::max(farthest, std::abs(hole.flowOf(n, hw) - Q) / std::max(n.CWC, n.term.slope));
  }
  return farthest;
}

std::string tellOpenWell(std::string_view name, double toGo, double HCLOSE) {
  std::ostringstream text;
  text << std::setprecision(3) << "The heads were at rest, but not well " << name << ": ";
  if (std::isinf(toGo)) text << "it gets too little at its limit.";
  else text << "its level had " << toGo << " to go; HCLOSE is " << HCLOSE << ".";
  text << "\nThat takes more outer iterations. DE4 makes them when its IFREQ is 3.\n";
  return text.str();
}

void warnOfDryWell(WellFlow& w, std::span<const WellNode> nodes, std::string_view name, Units& units) {
  const auto flows = [](const WellNode& n) { return n.QNODE != 0; };
  if (w.toldDry || w.off || w.Qdes == 0 || std::ranges::any_of(nodes, flows)) return;
  w.toldDry = true;
  units.warn(units.LIST, "('NO WATER FLOWS BETWEEN WELL ',A,' AND ITS CELLS:',/,' ITS RATE OF',1P,G13.5,' IS MISSING')"_f,
             name, w.Qdes);
}

void warnOfOverdrawnWell(WellFlow& w, std::span<const WellNode> nodes, std::string_view name, const Grid& grid, Units& units) {
  if (w.toldOverdrawn || w.off || w.Qdes >= 0 || w.Qact == 0 || w.rule != WellFlow::Wanted || w.CAPCONSTR) return;
  const auto givesMore = [](const WellNode& n) { return n.QNODE != 0 && n.HNODE > n.bottom; };  // to a lower level
  const bool gives = std::ranges::any_of(nodes, givesMore);
  double end = INFINITY;
  for (const WellNode& n : nodes) end = std::min<double>(end, grid.bottomOf(n.cell));
  if (gives && (w.limited || w.hwell >= end)) return;
  w.toldOverdrawn = true;
  if (gives)
    units.warn(units.LIST, "('WELL ',A,' TAKES MORE THAN IT CAN GET: ITS WATER WOULD STAND AT',1P,G13.5,/,"
                           "' AND ITS LOWEST CELL ENDS AT',G13.5,'. A LIMIT OF ITS LEVEL KEEPS IT FROM THAT')"_f,
               name, w.hwell, end);
  else
    units.warn(units.LIST, "('WELL ',A,' GETS ONLY',1P,G13.5,' OF ITS RATE OF',G13.5,':',/,"
                           "' ITS CELLS GIVE NO MORE, HOWEVER LOW ITS WATER STANDS')"_f,
               name, w.Qact, w.Qdes);
}

WellTotals totalsOf(std::span<const WellNode> nodes) {
  WellTotals t;
  for (const WellNode& n : nodes) (n.QNODE > 0 ? t.Qout : t.Qin) += n.QNODE;
  t.Qnet = t.Qin + t.Qout;
  if (std::abs(t.Qnet) < 1e-5 * std::abs(t.Qin)) t.Qnet = 0;
  return t;
}

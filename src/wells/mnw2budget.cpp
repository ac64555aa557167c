#include <algorithm>

#include "util/budgetrecords.h"
#include "wells/mnw2report.h"

namespace {

constexpr std::string_view BUDNAM = "            MNW2";

// The flows of the nodes as the solved heads have them.
void settle(Mnw2& mnw2, Mnw2::Well& w, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  const auto nodes = mnw2.nodesOf(w);
  settleWell(w, nodes, aquifer, flow);
  warnOfDryWell(w, nodes, mnw2.nameOf(w), units);
  if (w.LOSSTYPE != Mnw2::NONE) warnOfOverdrawnWell(w, nodes, mnw2.nameOf(w), aquifer.grid, units);
  if (mnw2.MNWPRNT <= 1) return;
  for (const WellNode& n : nodes) {
    if (!isDry(n.cell, aquifer, flow)) continue;
    units.writeFree(units.LIST, "MNW2 node in dry cell, Q set to 0.0");
    units.writeFree(units.LIST, "Well: ", w.WELLID, " Node: ", mnw2.numberOf(n));
  }
  if (std::ranges::all_of(nodes, [&](const WellNode& n) { return flow.IBOUND[n.cell] == 0; }))
    units.writeFree(units.LIST, "Note-- the following MNW2 well went dry:", w.WELLID);
}

void findPump(std::span<WellNode> nodes, const Mnw2::Well& w, Units& units) {
  bool found = false;
  for (WellNode& n : nodes) {
    const Place &a = n.place, &b = w.pump;
    n.PUMPNODE = !found && w.PUMPLOC != 0 && a.layer == b.layer && a.row == b.row && a.column == b.column;
    found = found || n.PUMPNODE;
  }
  if (found || w.PUMPLOC == 0) return;
  units.writeFree(units.LIST, "***ERROR*** Pump location specified but  not found, MNW2");
  USTOP("MNW2 ERROR - PUMPLOC2");
}

// Flow in the borehole.
void traceBorehole(std::span<WellNode> nodes, const Mnw2::Well& w) {
  double Q = 0;
  for (WellNode& n : nodes) {
    const bool pumped = w.PUMPLOC == 0 ? &n == nodes.data() : n.PUMPNODE;
    if (pumped) Q -= w.Qact;
    n.QBH = w.PUMPLOC != 0 && &n == nodes.data() ? 0 : Q;
    Q += n.QNODE;
  }
}

}  // namespace

void GWF1MNW2BD(Mnw2& mnw2, bool traced, const FlowPackage& aquifer, const Time& time, const Flow& flow, Budget& budget,
                Units& units) {
  const Grid& grid = aquifer.grid;
  OutsideWater water{"MNW2", BUDNAM};
  for (Mnw2::Well& w : mnw2.wells) {
    if (!w.active) continue;
    settle(mnw2, w, aquifer, flow, units);
    const auto nodes = mnw2.nodesOf(w);
    if (traced) findPump(nodes, w, units);
    traceBorehole(nodes, w);
    for (const WellNode& n : nodes) water.flows.push_back({.cell = n.cell, .flow = intoAquifer(n, flow), .follows = true});
  }

  const FlowOutput output(mnw2.IMNWCB, budget.saving);
  const int UNIT = static_cast<int>(std::abs(long{mnw2.IMNWCB}));
  if (output.saveArray || (output.print && units.isBinaryOutput(UNIT))) saveByCell(water, UNIT, grid, time, units);
  if (output.saveList) saveList(water, UNIT, false, grid, time, units);
  budget.add(std::move(water), time.DELT);
}

// ---- Tables ----

std::string nodeHeading(bool transport) {
  return "WELLID                NODE   Lay   Row   Col        Totim        Q-node         hwell         hcell   "
         "Seepage elev." +
         std::string(transport ? "  Concentration" : "");
}

void writeNodes(int UNIT, const Mnw2& mnw2, const Mnw2::Well& w, bool transport, const FlowPackage& aquifer,
                const Time& time, const Flow& flow, Units& units) {
  int number = 0;
  for (const WellNode& n : mnw2.nodesOf(w)) {
    ++number;
    if (flow.IBOUND[n.cell] == 0 && !isDry(n.cell, aquifer, flow)) continue;
    const bool seeps = w.NNODES > 1 && n.HNODE == n.bottom;
    const std::string line = formatText("(A20,4I6,1X,1P,4E14.6)"_f, w.WELLID, number, n.place.layer, n.place.row,
                                        n.place.column, double{time.TOTIM}, n.QNODE, w.hwell, flow.HNEW[n.cell]);
    const std::string elevation = seeps ? formatText("(1P,E14.6)"_f, n.HNODE) : transport ? std::string(14, ' ') : "";
    units.write(UNIT, "(A,A,:,1P,E14.6)"_f, line, elevation,
                std::span<const double>(&n.concentration, transport ? 1 : 0));
  }
}

void GWF1MNW2OT(const Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                const BudgetSaving& saving, Units& units) {
  const int IOUT = units.LIST;
  const bool print = FlowOutput(mnw2.IMNWCB, saving).print;
  if (print) {
    units.write(IOUT, "(/,1X,'Nodal information for all MNW2 wells,',' PERIOD =',I5,'  STEP =',I5)"_f, time.KPER,
                time.KSTP);
    units.write(IOUT, "(A)"_f, nodeHeading(transport));
    for (const Mnw2::Well& w : mnw2.wells)
      if (w.active) writeNodes(IOUT, mnw2, w, transport, aquifer, time, flow, units);
    units.write(IOUT,
                "(/,5X,'Summary information for MNW2 wells',/,"
                "'WELLID                    Totim            Qin           Qout           Qnet          hwell')"_f);
  }
  for (const Mnw2::Well& w : mnw2.wells) {
    if (!w.active) continue;
    const WellTotals t = totalsOf(mnw2.nodesOf(w));
    if (mnw2.MNWPRNT > 0 && (w.CAPCONSTR || w.rule != Mnw2::Well::Wanted)) {
      units.writeFree(IOUT);
      units.writeFree(IOUT, w.WELLID, " Qdes has been updated to", t.Qnet,
                      w.CAPCONSTR ? " because of Well Capacity restraint" : " because of Hlim constraint");
    }
    if (print)
      units.write(IOUT, "(A20,5(1X,1P,G14.6))"_f, w.WELLID, double{time.TOTIM}, t.Qin, t.Qout, t.Qnet, w.hwell);
  }
  if (print) units.write(IOUT, "(1X)"_f);
}

/*
 * Reports the substeps of the channel network, then hands its exchange with the aquifer to the
 * budget. GWF1BRQ1BD lets GWF1BRQ1OT write substep after substep, works out a flow for each inner
 * node that has a cell, and prints or saves that list before the budget takes it. The clock in Brq
 * moves on with each substep written, so a second call for the same time step would shift all
 * later times.
 */
#include "links/brq.h"
#include "util/budgetrecords.h"

namespace {

// What came out of a branch step: a line for each node in a file of its own, and now and then a table in the listing.
void GWF1BRQ1OT(Brq& brq, int k, Units& units) {
  const int IOUT = units.LIST;
  brq.BRCLOCK += brq.BRANCHDT;
  // Rounds to the nearest whole step, so that the error of repeated additions can't change the
  // count: with BRANCHDT 0.1 and the clock at 0.3, 0.3501 / 0.1 gives 3.
  const int step = static_cast<int>((brq.BRCLOCK + 0.0001 + 0.5 * brq.BRANCHDT) / brq.BRANCHDT) - brq.ISTARTSTEP;
  const bool print = step % brq.NODEOUTINT == 0;
  // The clock runs in hours from 0, but days are printed from 1: 30 hours are day 2, hour 6.00.
  const int day = static_cast<int>(brq.BRCLOCK / 24);
  if (print) units.write(IOUT, "(' Day',I4,'  Hour',F6.2,' Branch  node  Discharge')"_f, day + 1, brq.BRCLOCK - 24.0 * day);
  for (int branch = 1; branch <= static_cast<int>(brq.branches.size()); ++branch) {
    const Brq::Branch& b = brq.branches[static_cast<std::size_t>(branch) - 1];
    for (int J = 1; J <= b.NNODE; ++J) {
      const int n = b.node(J);
      const double Q = brq.passage.QNODEK[k][n];
      if (print && brq.IPRNODE[n]) units.write(IOUT, "(20X,I7,I6,G14.4)"_f, branch, J, Q);
      // No subreach begins at the last node, so it has no area or width, and nodes[n + 1] must not
      // be read for it.
      if (J == b.NNODE) {
        units.write(brq.OUTUNIT, "(3I5,4E18.5)"_f, step, branch, J, Q);
        break;
      }
      const ChannelNode& channel = brq.nodes[n];
      // The mean cross section of the subreach, volume over length. The width follows from the
      // discharge that would fill this area.
      const double area = brq.passage.VSUBK[k][n] / (brq.nodes[n + 1].XNODE - channel.XNODE);
      units.write(brq.OUTUNIT, "(3I5,4E18.5)"_f, step, branch, J, Q, area, channel.width(channel.discharge(area)),
                  J > 1 ? brq.BCQ[k][n] : 0);
    }
  }
}

// branches[n] belongs to water.flows[n], so both lists must grow together. The heading waits for
// the first active cell; without one nothing is printed.
void printExchange(const OutsideWater& water, const std::vector<int>& branches, const Grid& grid, const Time& time,
                   const Flow& flow, Units& units) {
  bool heading = true;
  for (std::size_t n = 0; n < water.flows.size(); ++n) {
    const OutsideFlow& f = water.flows[n];
    if (flow.IBOUND[f.cell] <= 0) continue;
    if (heading) units.write(units.LIST, "(1X,/,1X,A,'   PERIOD',I3,'   STEP',I3)"_f, water.BUDNAM, time.KPER, time.KSTP);
    heading = false;
    const Place p = grid.place(f.cell);
    units.write(units.LIST, "(1X,'REACH',I4,'   LAYER',I3,'   ROW',I4,'   COL',I4,'   RATE',1P,G15.6)"_f, branches[n], p.layer,
                p.row, p.column, f.flow);
  }
}

}  // namespace

void GWF1BRQ1BD(Brq& brq, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  constexpr std::string_view BUDNAM = "          BRANQO";
  if (brq.passage.QNODEK.empty()) return budget.add(BUDNAM, {}, time.DELT);  // no iteration was allowed
  for (int k = 0; k < brq.NSUBSTEP(); ++k) GWF1BRQ1OT(brq, k, units);

  OutsideWater water{"BRQ", BUDNAM};
  std::vector<int> branches;
  for (std::size_t branch = 0; branch < brq.branches.size(); ++branch)
    for (int J = 2; J < brq.branches[branch].NNODE; ++J) {
      const int n = brq.branches[branch].node(J), cell = brq.beds[n].cell;
      if (cell < 0) continue;
      const double fromAquifer = brq.passage.HCSUM[n] * flow.HNEW[cell] + brq.passage.RHSSUM[n];
      // The sign turns here: HCSUM 2, a head of 10 and RHSSUM -15 make 5 from the aquifer, hence
      // -5 times perTimeUnit. A cell that isn't active keeps its entry, with 0.
      const double Q = flow.IBOUND[cell] > 0 ? -fromAquifer * brq.perTimeUnit : 0;
      water.flows.push_back({.cell = cell, .flow = Q, .side = Side::Upper, .follows = true});
      branches.push_back(static_cast<int>(branch) + 1);
    }

  const FlowOutput output(brq.IBRQCB, budget.saving);
  if (output.print) printExchange(water, branches, grid, time, flow, units);
  if (output.saveList) saveList(water, brq.IBRQCB, grid, time, units);
  if (output.saveArray) saveByCell(water, brq.IBRQCB, grid, time, units);
  budget.add(std::move(water), time.DELT);
}

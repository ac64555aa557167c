#include <algorithm>
#include <map>

#include "util/budgetrecords.h"
#include "util/words.h"
#include "wells/mnw1.h"

namespace {

constexpr std::string_view BUDNAM = "             MNW";

}  // namespace

void GWF1MNW1BD(Mnw1& mnw1, const FlowPackage& aquifer, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  const Grid& grid = aquifer.grid;
  OutsideWater water{"MNW1", BUDNAM};
  for (Mnw1::Well& w : mnw1.wells) {
    settleWell(w, mnw1.nodesOf(w), aquifer, flow);
    warnOfDryWell(w, mnw1.nodesOf(w), mnw1.nameOf(w), units);
    warnOfOverdrawnWell(w, mnw1.nodesOf(w), mnw1.nameOf(w), grid, units);
    for (const WellNode& n : mnw1.nodesOf(w))
      water.flows.push_back({.cell = n.cell, .by = w.WELLNUM, .flow = intoAquifer(n, flow), .follows = true});
  }
  const FlowOutput output(mnw1.MNW1CB, budget.saving);
  if (output.saveArray) saveByCell(water, mnw1.MNW1CB, grid, time, units);
  if (output.saveList) saveList(water, mnw1.MNW1CB, false, grid, time, units);
  budget.add(std::move(water), time.DELT);
}

// ---- Tables ----

namespace {

// Each group of rows shows the mean quality of the water that they take out.
void averageQualities(Mnw1& mnw1) {
  struct Sum {
    double Q = 0, load = 0;
  };
  std::map<int, Sum> groups;
  for (const WellNode& n : mnw1.nodes) {
    const Mnw1::Row& row = mnw1.rowOf(n);
    if (row.QWVAL < 0 || n.QNODE > 0) continue;
    groups[row.QWGROUP].Q += n.QNODE;
    groups[row.QWGROUP].load += n.QNODE * row.QWVAL;
  }
  for (Mnw1::Row& row : mnw1.rows) {
    const Sum& sum = groups[row.QWGROUP];
    row.quality = row.QWVAL < 0 ? -1 : sum.Q * sum.Q > 1e-25 ? sum.load / sum.Q : sum.load;
  }
  for (Mnw1::Well& w : mnw1.wells) {
    Sum sum;
    for (const WellNode& n : mnw1.nodesOf(w)) {
      const double QWVAL = mnw1.rowOf(n).QWVAL;
      if (QWVAL >= 0 && n.QNODE <= 0) sum.Q += n.QNODE, sum.load += n.QNODE * QWVAL;
    }
    w.quality = sum.Q * sum.Q > 1e-25 ? sum.load / sum.Q : mnw1.rowOf(mnw1.nodesOf(w).back()).QWVAL;
  }
}

void printNode(const Mnw1& mnw1, const Mnw1::Well& w, const WellNode& n, int k, const Flow& flow, Units& units) {
  const Mnw1::Row& row = mnw1.rowOf(n);
  const double loss = flow.HNEW[n.cell] - w.hwell;  // all of it, from the cell to the well
  const double nonlinear =
      row.CP == 0 || n.QNODE == 0 ? 0 : std::copysign(row.CP * std::pow(std::abs(n.QNODE), mnw1.LOSSEXP), loss);
  units.write(units.LIST, "(1X,I6,3I4,9(1X,G12.6))"_f, k, n.place.layer, n.place.row, n.place.column, n.QNODE, w.hwell,
              flow.HNEW[n.cell], w.hwell - w.HREF, row.quality, loss - nonlinear, nonlinear);
}

void remember(Mnw1& mnw1, const Mnw1::Well& w, double TOTIM) {
  const auto nodes = mnw1.nodesOf(w);
  const Mnw1::Row& row = mnw1.rowOf(nodes[0]);
  if (row.site == "NO-PRINT") return;
  auto& [cells, records] = mnw1.sites[row.site];
  if (records.empty())
    for (const WellNode& n : nodes) cells.push_back(n.cell);
  records.insert(records.end(), {double(w.NNODES), TOTIM, w.hwell, w.NNODES > 1 ? w.quality : row.quality});
  for (const WellNode& n : nodes) records.push_back(n.QNODE);
}

}  // namespace

void GWF1MNW1OT(Mnw1& mnw1, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                const BudgetSaving& saving, Units& units) {
  const int IOUT = units.LIST;
  const bool print = FlowOutput(mnw1.MNW1CB, saving).print;
  const auto writes = [&](const Mnw1::Output& output) { return output.unit > 0 && (print || output.ALLTIME); };
  const double TOTIM = time.TOTIM;
  if (print) {
    units.write(IOUT, "(/,1X,A16,' PERIOD =',I5,'  STEP =',I5)"_f, BUDNAM, time.KPER, time.KSTP);
    units.write(IOUT,
                "(1X,' Entry',' LAY',' ROW',' COL',9X,'Q',6X,'H-Well',7X,'H-Cell',7X,'DD    ',7X,'QW-Avg',6X,"
                "'s-LINEAR',3X,'s-NonLINEAR')"_f);
  }
  const int WEL1 = time.lastStep() ? mnw1.WEL1.unit : 0;
  if (WEL1 > 0) units.write(WEL1, "(I10)"_f, mnw1.rows.size());
  const bool shown = print || WEL1 > 0 || writes(mnw1.BYNODE) || writes(mnw1.QSUM);
  if (shown && !transport) averageQualities(mnw1);

  int k = 0;
  for (const Mnw1::Well& w : mnw1.wells) {
    const auto nodes = mnw1.nodesOf(w);
    for (const WellNode& n : nodes) {
      ++k;
      if (flow.IBOUND[n.cell] == 0 && !isDry(n.cell, aquifer, flow)) continue;
      const Mnw1::Row& row = mnw1.rowOf(n);
      const double h = flow.HNEW[n.cell];
      if (print) printNode(mnw1, w, n, k, flow, units);
      if (writes(mnw1.BYNODE))
        units.write(mnw1.BYNODE.unit, "(A32,1X,2I8,6(1X,G14.8))"_f, padded(row.site, 32), k, n.cell + 1, TOTIM, n.QNODE,
                    w.hwell, h, row.quality);
      if (WEL1 > 0)
        units.write(WEL1, "(I9,2I10,1X,G10.4,I10,2X,6(1X,G10.4))"_f, n.place.layer, n.place.row, n.place.column,
                    n.QNODE, 0, &n == &nodes.back() ? w.Qdes : 0, w.hwell, h, w.hwell - w.HREF, w.HREF, row.quality);
    }
    if (writes(mnw1.BYNODE) && mnw1.writesSites()) remember(mnw1, w, TOTIM);
  }

  const bool several = std::ranges::any_of(mnw1.wells, [](const Mnw1::Well& w) { return w.NNODES > 1; });
  if (!several) return;
  if (print) {
    units.write(IOUT, "(/,5X,' Multi-Node Rates & Average QW ')"_f);
    units.write(IOUT,
                "(1X,'Site Identifier ',5X,'ENTRY: Begin - End',2X,'Q-Total',7X,'H-Well',7X,'DD    ',7X,'QW-Avg')"_f);
  }
  for (const Mnw1::Well& w : mnw1.wells) {
    if (w.NNODES == 1) continue;
    const std::string& site = mnw1.rowOf(mnw1.nodesOf(w)[0]).site;
    const WellTotals t = totalsOf(mnw1.nodesOf(w));
    const int first = w.firstNode + 1;
    if (print)
      units.write(IOUT, "(A26,1X,2I6,6(1X,G12.6))"_f, padded(site, 26), first, w.lastRow(), t.Qin + t.Qout, w.hwell,
                  w.hwell - w.HREF, w.quality);
    if (writes(mnw1.QSUM))
      units.write(mnw1.QSUM.unit, "(A32,1X,I5.5,'-',I5.5,12(1X,G14.8))"_f, padded(site, 32), first, w.lastRow(), TOTIM,
                  t.Qin, t.Qout, t.Qin + t.Qout, w.hwell, w.quality);
  }
  if (print) units.write(IOUT, "(1X)"_f);
}

// ---- A file for each site ----

void GWF1MNW1SITEOT(const Mnw1& mnw1, Units& units) {
  if (!mnw1.writesSites()) return;
  for (const int unit : {mnw1.BYNODE.unit, mnw1.QSUM.unit})
    units.write(unit, "(A32)"_f, "EndOfFile__EndOfFile__EndOfFile_");

  for (const auto& [site, history] : mnw1.sites) {
    const int unit = units.firstFree(1001);
    std::string name = site;
    std::ranges::replace(name, '/', '_');  // it would name a folder
    while (name != site && mnw1.sites.contains(name)) name += '_';
    units.open(unit, mnw1.MNW1PREFIX + "." + name + ".txt", Form::Formatted, Status::Replace, Action::ReadWrite);
    std::string heading = "TIME\tDischarge\tH-Well\tConcentration";
    if (history.cells.size() > 1) {
      heading += "\tNet-Inflow\tNet-Outflow";
      for (const int cell : history.cells) heading += formatText("(A,'Node',I7.7)"_f, "\t", cell + 1);
    }
    units.write(unit, "(A)"_f, heading);
    for (std::span<const double> left = history.records; !left.empty();) {
      const auto flows = left.subspan(4, static_cast<std::size_t>(left[0]));
      double in = 0, out = 0;
      for (const double Q : flows) (Q > 0 ? out : in) += Q;
      std::vector<double> values = {left[1], in + out, left[2], left[3]};
      if (flows.size() > 1) {
        values.insert(values.end(), {in, out});
        values.insert(values.end(), flows.begin(), flows.end());
      }
      left = left.subspan(4 + flows.size());
      std::string line;
      for (const double value : values) line += formatText("(A,G15.8)"_f, line.empty() ? "" : "\t", value);
      units.write(unit, "(A)"_f, line);
    }
    units.close(unit);
  }
}

#include "transport/sources/boreholes.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "transport/reports/budget.h"
#include "transport/sources/packages.h"
#include "transport/weighted/weighted.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

namespace {

// The cell of a node that exchanges water with it; -1 for none.
int cellOf(const WellNode& node, const Transport& t) {
  const int n = t.subgrid.cell(node.place);
  return n >= 0 && t.water.IBOUND[n] != 0 ? n : -1;
}

double dischargeOf(std::span<const WellNode> nodes) {
  double Qact = 0;
  for (const WellNode& n : nodes) Qact += n.QNODE;
  return Qact;
}

std::size_t pumpOf(std::span<const WellNode> nodes) {
  const auto pump = std::ranges::find_if(nodes, &WellNode::PUMPNODE);
  return pump == nodes.end() ? 0 : static_cast<std::size_t>(pump - nodes.begin());
}

}  // namespace

void MNWROUTEWELL(std::span<WellNode> nodes, std::size_t pump, double Cinj, std::span<const double> CONC) {
  const std::size_t N = nodes.size();
  const double Qact = dischargeOf(nodes);
  std::vector<double> up(N + 1);  // flow from each node to the one before it
  for (std::size_t i = N; i-- > 0;) up[i] = up[i + 1] - nodes[i].QNODE + (i == pump ? Qact : 0);
  up[0] = 0;

  const auto mix = [&](std::size_t i) {
    double Q = 0, mass = 0;
    const auto add = [&](double flow, double C) {
      if (flow > 0) Q += flow, mass += flow * C;
    };
    add(-nodes[i].QNODE, CONC[i]);
    if (i > 0) add(-up[i], nodes[i - 1].concentration);
    if (i + 1 < N) add(up[i + 1], nodes[i + 1].concentration);
    if (i == pump) add(Qact, Cinj);
    const bool last = i + 1 == N;  // where nothing comes to a node, its water is that of the next one
    nodes[i].concentration = Q > 0 ? mass / Q : last ? CONC[i] : nodes[i + 1].concentration;
  };
  // First the nodes from which water runs down, then the others from the bottom up: whatever comes to a node is known.
  for (std::size_t i = 0; i + 1 < N; ++i)
    if (up[i + 1] < 0) mix(i);
  for (std::size_t i = N; i-- > 0;)
    if (up[i + 1] >= 0) mix(i);
}

// ---- Flow time step ----

namespace {

// A well is routed as a whole or not at all.
bool isInSubgrid(std::span<const WellNode> nodes, const Subgrid& subgrid, Units& units) {
  const bool inside = subgrid.cell(nodes[0].place) >= 0;
  for (const WellNode& n : nodes) {
    if ((subgrid.cell(n.place) >= 0) == inside) continue;
    const int IOUT = units.IOUTQSL;
    units.write(IOUT, "(/)"_f);
    units.writeFree(IOUT, "***ERROR*** Multi-node well has nodes inside and outside the QSL transport subgrid");
    units.writeFree(IOUT, "Error occurred on well at col, row, lay=", n.place.column, n.place.row, n.place.layer);
    USTOP("ERROR IN QSL (MNW) ");
  }
  return inside;
}

void printHeading(Units& units) {
  units.write(units.IOUTQSL, "(/,'  MNW CONCENTRATIONS FOR THIS STRESS PERIOD',/,"
                             "'  (ONLY FOR MNW NODES WITHIN TRANSPORT SUBGRID)',/,/,48X,'EXTERNAL',/,"
                             "2X,'WELL NO.  LAYER    ROW   COLUMN    VOL/T   ','  SOURCE CONC   SITEID',/,1X,67('-'))"_f);
}

// Returns the concentration at the pump, which is that of the well.
double mixWell(std::span<WellNode> nodes, double Cinj, const Transport& t) {
  std::vector<double> CONC;
  for (const WellNode& node : nodes) {
    const int n = cellOf(node, t);
    CONC.push_back(n < 0 ? 0 : double{t.solute.CONC[n]});
  }
  const std::size_t pump = pumpOf(nodes);
  MNWROUTEWELL(nodes, pump, Cinj, CONC);
  return nodes[pump].concentration;
}

// Some nodes take water out of the aquifer, others bring it back.
bool crosses(std::span<const WellNode> nodes) {
  return std::ranges::any_of(nodes, [](const WellNode& n) { return n.QNODE < 0; }) &&
         std::ranges::any_of(nodes, [](const WellNode& n) { return n.QNODE > 0; });
}

void mixMnw1Well(Mnw1& mnw1, Mnw1::Well& w, const Transport& t) {
  const auto nodes = mnw1.nodesOf(w);
  w.quality = mixWell(nodes, mnw1.rowOf(nodes[0]).QWVAL, t);
  for (const WellNode& node : nodes) {
    const int n = cellOf(node, t);
    mnw1.rowOf(node).quality = node.QNODE < 0 && n >= 0 ? double{t.solute.CONC[n]} : node.concentration;
  }
}

// Where solute crosses, all cells get it in the same move: it is that of the start.
Leaves leavingBy(std::span<const WellNode> nodes) { return crosses(nodes) ? Leaves::AsBefore : Leaves::WithCell; }

void addNodes(std::span<const WellNode> nodes, Transport& t) {
  for (const WellNode& node : nodes) {
    const int n = cellOf(node, t);
    if (n >= 0 && node.QNODE != 0)
      t.sources.add({SoluteTerm::MultiNodeWells, n, node.QNODE, node.concentration, leavingBy(nodes), &node.concentration});
  }
}

}  // namespace

void QSL1MNW2BD(Mnw2& mnw2, const Time& time, Transport& t, Units& units) {
  bool headed = false;
  int number = 0;
  for (Mnw2::Well& w : mnw2.wells) {
    ++number;
    if (!w.active) continue;
    const auto nodes = mnw2.nodesOf(w);
    w.routed = isInSubgrid(nodes, t.subgrid, units);
    if (!w.routed) continue;
    if (std::ranges::all_of(nodes, [&](const WellNode& n) { return cellOf(n, t) < 0; })) {
      units.writeFree(units.IOUTQSL, "For MNW well ", w.WELLID);
      units.writeFree(units.IOUTQSL, "All nodes in this MNW well are no-flow");
    }
    w.concentration = mixWell(nodes, w.Cinj, t);
    addNodes(nodes, t);
    if (time.KSTP > 1) continue;
    if (!headed) printHeading(units);
    headed = true;
    for (const WellNode& n : nodes)
      if (cellOf(n, t) >= 0)
        units.write(units.IOUTQSL, "(1X,I6,3I8,2X,1P,2E12.4,4X,A)"_f, number, n.place.layer, n.place.row,
                    n.place.column, n.QNODE, w.Cinj, w.WELLID);
  }
}

void QSL1MNW1BD(Mnw1& mnw1, const Time& time, Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL;
  bool headed = false;
  int number = 0;
  for (Mnw1::Well& w : mnw1.wells) {
    const auto nodes = mnw1.nodesOf(w);
    const int first = number + 1;
    number += w.NNODES;
    w.routed = isInSubgrid(nodes, t.subgrid, units);
    if (!w.routed) continue;
    const double Cp = mnw1.rowOf(nodes[0]).QWVAL;
    if (dischargeOf(nodes) > 0 && Cp < 0) {
      const Place& p = nodes[0].place;
      units.writeFree(IOUT, "***ERROR*** MNW concentration < 0 at col,row,lay=", p.column, p.row, p.layer);
      units.writeFree(IOUT, "Execution stopping.");
      USTOP("ERROR in QSL (MNW)");
    }
    mixMnw1Well(mnw1, w, t);
    addNodes(nodes, t);
    if (time.KSTP > 1) continue;
    if (!headed) printHeading(units);
    headed = true;
    int k = first - 1;
    for (const WellNode& n : nodes) {
      ++k;
      if (cellOf(n, t) < 0) continue;
      const std::string source = n.QNODE > 0 ? formatText("(1P,E12.4)"_f, Cp) : std::string(12, ' ');
      units.write(IOUT, "(1X,I6,3I8,2X,1P,E12.4,A,4X,A)"_f, k, n.place.layer, n.place.row, n.place.column, n.QNODE,
                  source, mnw1.rowOf(n).site);
    }
  }
}

// ---- Moves ----

namespace {

// Calls work(well, nodes, Cinj, concentration of the well) for each well that solute passes.
template <class Work>
void forAllWells(Transport& t, Work work) {
  if (Mnw1* mnw1 = t.others.mnw1)
    for (Mnw1::Well& w : mnw1->wells) {
      const auto nodes = mnw1->nodesOf(w);
      if (w.routed) work(w, nodes, mnw1->rowOf(nodes[0]).QWVAL, w.quality);
    }
  if (Mnw2* mnw2 = t.others.mnw2)
    for (Mnw2::Well& w : mnw2->wells)
      if (w.active && w.routed) work(w, mnw2->nodesOf(w), w.Cinj, w.concentration);
}

// What a well has taken out of the aquifer, below 0, and what it has brought.
struct Passed {
  double taken = 0, brought = 0;
  double net() const { return taken + brought; }
};

Passed passedBy(std::span<const WellNode> nodes, const Transport& t) {
  Passed mass;
  for (const WellNode& node : nodes) {
    const int n = cellOf(node, t);
    if (n < 0) continue;
    if (node.QNODE < 0) mass.taken += t.moves.TIMV * node.QNODE * leavingConcentration(n, leavingBy(nodes), t);
    else mass.brought += t.moves.TIMV * node.QNODE * node.concentration;
  }
  return mass;
}

void add(double mass, Mnw2::Mass& sum) {
  sum.present = mass;
  sum.total += mass;
}
void note(const Passed& mass, Mnw2::Well& w) {
  add(mass.net(), w.net);
  add(mass.taken, w.intoBorehole);
  add(mass.brought, w.outOfBorehole);
}
void note(const Passed&, const Mnw1::Well&) {}

// A well may take more water in a move than the weighted particles of a cell have. It brings all of that to other cells, and
// gets the rest with its solute later, if need be when it takes water there again.
double owedTo(std::span<const WellNode> nodes, const Transport& t) {
  if (!t.weighted) return 0;
  double mass = 0;
  for (const WellNode& node : nodes) {
    const int n = cellOf(node, t);
    if (n < 0 || t.weighted->MNWDEFIC[n] == 0) continue;
    const double all = t.weighted->SNKMNW[n], part = all == 0 ? 1 : std::min(node.QNODE, 0.) / all;
    mass -= part * t.weighted->MNWDEFIC[n] * t.solute.CONC[n];
  }
  return mass;
}

// The range of concentrations in the ground.
std::pair<double, double> range(const Transport& t) {
  double least = INFINITY, most = -INFINITY;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0 || (t.weighted && t.weighted->SUMWT[n] <= 0)) continue;
    least = std::min(least, double{t.solute.CONC[n]});
    most = std::max(most, double{t.solute.CONC[n]});
  }
  return {least, most};
}

}  // namespace

// Cells can't get water that is richer or poorer than any in the ground: what is left then waits for the next move.
void MNWROUTE(Transport& t) {
  std::optional<std::pair<double, double>> ground;
  forAllWells(t, [&](WellFlow& w, std::span<WellNode> nodes, double, double) {
    double Q = 0;
    for (const WellNode& n : nodes) Q += std::max(n.QNODE, 0.);
    const double more = w.underway + owedTo(nodes, t);
    if (more == 0 || Q == 0) return;
    if (!ground) ground = range(t);
    for (WellNode& n : nodes) {
      const double C = n.concentration;
      if (n.QNODE > 0)
        n.concentration = std::clamp(C + more / (Q * t.moves.TIMV), std::min(C, ground->first), std::max(C, ground->second));
    }
  });
}

void MNWENDMOVE(Transport& t) {
  forAllWells(t, [&](auto& w, std::span<WellNode> nodes, double Cinj, double CONC) {
    const Passed mass = passedBy(nodes, t);
    double external = mass.net();
    if (crosses(nodes)) {
      const double Qact = dischargeOf(nodes);
      external = Qact * t.moves.TIMV * (Qact > 0 ? Cinj : CONC);
      w.underway += external - mass.net();
    } else if (dischargeOf(nodes) < 0) {
      w.underway = -owedTo(nodes, t);  // to its pump, not to other cells
    }
    t.budget[SoluteTerm::ExternalMultiNodeWells].add(external);
    t.budget.MNWBH += std::min(-mass.taken, mass.brought);
    note(mass, w);
  });
  if (Mnw1* mnw1 = t.others.mnw1)
    for (Mnw1::Well& w : mnw1->wells)
      if (w.routed) mixMnw1Well(*mnw1, w, t);
  if (Mnw2* mnw2 = t.others.mnw2)
    for (Mnw2::Well& w : mnw2->wells)
      if (w.active && w.routed) w.concentration = mixWell(mnw2->nodesOf(w), w.Cinj, t);
}

/*
 * Turns the losses of a well, taken as resistances in series, into the conductance between its
 * nodes and their cells. SGWF1MNW2CWC goes through the active wells: one with nonlinear losses
 * first finds its flows, then connectWell gathers the state of each cell with surroundings and
 * stores what connectNode makes of it in the node. Where a screen opens a part of its cell, its
 * place and its penetration loss stay in the well between calls. followingLevels repeats the
 * calculation with small changes, to learn how the conductances respond to them.
 */
#include "wells/mnw2cwc.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "wells/cwc.h"
#include "wells/followingwell.h"
#include "wells/partialpenetration.h"

Surroundings surroundings(int cell, const FlowPackage& aquifer, const Flow& flow) {
  const Grid& grid = aquifer.grid;
  const Place place = grid.place(cell);
  Surroundings s{grid.topOf(cell), grid.bottomOf(cell), grid.DELR[place.column], grid.DELC[place.row], {}, {}};
  // The saturated part ends at the head here, so b() is zero or negative once the head has sunk to
  // the bottom of the cell, and users of it have to allow for that.
  if (aquifer.LAYFLOWTYPE(place.layer)) s.top = std::min(s.top, flow.HNEW[cell]);
  // A cell that isn't active keeps a T of zero, and connect then returns before it divides by T.
  if (flow.IBOUND[cell] != 0) s.T = aquifer.transmissivity(cell, flow);
  if (s.T.alongRow < 1e-25) s.T = {};
  if (grid.NLAY > 1) s.Kv = aquifer.verticalConductivity(cell);
  return s;
}

// Adds what a unit of flow loses in the aquifer (A), in linear losses (B) and in those that grow
// with the flow (C); the inverse is the conductance. With A = 0.02, B = 0.03 and C = 0 it is 1 /
// 0.05 = 20.
Connection connect(const Mnw2::Screen& screen, Mnw2::Loss LOSSTYPE, const Surroundings& cell, double Q,
                   const std::string& WELLID, bool tell, Units& units) {
  const auto [Tx, Ty] = cell.T;
  const double T = std::sqrt(Tx * Ty);
  // Without a radius there is no logarithm to take, so the mean transmissivity itself serves as
  // conductance.
  if (screen.Rw < 1e-25 || Tx < 1e-25 || Ty < 1e-25) return {.CWC = T};
  const double Ro = equivalentRadius(cell.DX, cell.DY, Tx, Ty);
  if (Ro < screen.Rw) {
    if (tell)
      units.writeFree(units.LIST, "     Ro/Rw =  ", Ro / screen.Rw, "***WARNING*** Ro/Rw < 1, CWC set = 0.0 for well ",
                      WELLID);
    return {};
  }
  Connection c;
  const double A = aquiferLoss(Ro, screen.Rw, T);
  double C = 0;
  if (LOSSTYPE == Mnw2::SKIN && screen.Kskin > 0) {
    // T / b is the horizontal conductivity. If that is 10, Kskin = 1, Rw = 0.1 and Rskin = 0.2, S
    // is ln 2 * (10 - 1) = 6.24. A skin looser than the aquifer makes S negative, and should the
    // sum of losses fall below 0, refuseNegative catches it.
    c.S = std::log(screen.Rskin / screen.Rw) * (T / (cell.b() * screen.Kskin) - 1);
    c.B = c.S / (2 * std::numbers::pi * T);
  }
  if (LOSSTYPE == Mnw2::GENERAL) {
    c.B = screen.B;
    C = nonlinearLoss(screen.C, screen.P, Q);
  }
  c.CWC = 1 / (A + c.B + C);
  return c;
}

namespace {

// A cell that several intervals open, each over a part of its thickness.
struct OpenIntervals {
  Connection connection;
  double length = 0;  // of all open parts together
};
// Conductances that are given are averaged by open length, calculated ones are added by their
// share of the thickness. In a cell 10 thick, 100 over a length of 2 and 40 over 6 give a mean of
// (200 + 240) / 8 = 55, but a sum of 20 + 24 = 44. S and B are those of the last interval that
// reaches into the cell.
OpenIntervals openIntervals(const Mnw2& mnw2, const Mnw2::Well& w, const WellNode& n, const Surroundings& cell, bool tell,
                            Units& units) {
  OpenIntervals all;
  double weighted = 0, sum = 0;  // of conductances that are given
  const Mnw2::Opening& opening = mnw2.openingOf(n);
  for (int i = opening.first; i <= opening.last; ++i) {
    const Mnw2::Interval& interval = mnw2.intervals[static_cast<std::size_t>(i)];
    const double L = std::max(0., std::min(cell.top, interval.Ztop) - std::max(cell.bottom, interval.Zbotm));
    all.length += L;
    if (w.LOSSTYPE == Mnw2::SPECIFYCWC) {
      weighted += interval.screen.CWC * L;
      sum += interval.screen.CWC;
    } else if (L > 0) {
      const Connection c = connect(interval.screen, w.LOSSTYPE, cell, n.QNODE, w.WELLID, tell, units);
      all.connection = {all.connection.CWC + std::min(1., L / cell.b()) * c.CWC, c.S, c.B};
    }
  }
  // Where no interval reaches into the saturated part there are no lengths to weigh with, so the
  // plain mean avoids a division by zero.
  if (w.LOSSTYPE == Mnw2::SPECIFYCWC)
    all.connection.CWC = all.length > 0 ? weighted / all.length : sum / (opening.last - opening.first + 1);
  return all;
}

double refuseNegative(double CWC, const std::string& WELLID, long node, bool tell, Units& units) {
  // NaN fails the first comparison and infinity the second, so both become 0 like a negative
  // value, whether this is told or not.
  if (CWC >= 0 && std::isfinite(CWC)) return CWC;
  if (!tell) return 0;
  units.writeFree(units.LIST, "***WARNING*** CWC<0 reset to CWC=0");
  units.writeFree(units.LIST, "In Well ", WELLID, " Node ", node);
  return 0;
}

// Where the open part of a cell is, when only its length L is known: in the middle, or at the bottom of a layer whose
// water level may sink.
void placeScreen(const Mnw2& mnw2, const WellNode& n, Mnw2::OpenPart& open, const Surroundings& cell, double L,
                 bool convertible) {
  open.placed = true;
  // With top 50, bottom 30 and L = 8 the screen goes from 38 to 30 at the bottom, or from 44 to 36
  // in the middle.
  open.PPZTOP = convertible ? cell.bottom + L : cell.top - (cell.b() - L) / 2;
  const Mnw2::Opening& opening = mnw2.openingOf(n);
  // Intervals know better: a single one gives its own top, and several in a convertible layer
  // count as one screen of length L that stands on the lowest end. Several in another layer keep
  // the middle.
  if (opening.last >= opening.first) {
    const Mnw2::Interval& last = mnw2.intervals[static_cast<std::size_t>(opening.last)];
    if (!opening.composite())
      open.PPZTOP = std::min(cell.top, last.Ztop);
    else if (convertible)
      open.PPZTOP = std::max(cell.bottom, last.Zbotm) + L;
  }
  open.PPZBOT = open.PPZTOP - L;
}

// What a unit of flow loses on its way to a screen that opens a part of its cell.
double penetrationLoss(const Mnw2& mnw2, const Mnw2::Well& w, int number, const WellNode& n, Mnw2::OpenPart& open,
                       const Surroundings& cell, double fraction, bool tell, Units& units) {
  const double b = cell.b();
  // The loss per unit of flow is found again only when the thickness differs by more than one part
  // in 10000 from the one it was found for. A b of 0 in the open part therefore forces a new
  // calculation.
  if (std::abs(b - open.b) > 1e-4 * b) {
    const Mnw2::Opening& opening = mnw2.openingOf(n);
    const double Rw =
        w.byIntervals ? mnw2.intervals[static_cast<std::size_t>(opening.last)].screen.Rw : opening.screen.Rw;
    const PenetrationLoss loss = SGWF1MNW2PP({.b = b,
                                              .Kh = cell.Kh(),
                                              .Kz = cell.Kz(),
                                              .Rw = Rw,
                                              .dtop = std::max(0., cell.top - open.PPZTOP),
                                              .dbot = cell.top - open.PPZBOT});
    open.b = b, open.loss = loss.perFlow, open.converged = loss.converged;
  }
  const double Q = n.QNODE, dpp = -open.loss * Q;
  const bool negligible = std::abs(dpp) < 0.001;
  tell = tell && Q != 0;
  if (tell && negligible)
    units.writeFree(units.LIST, "Partial penetration effect negligible  for node ", number, " of well ", w.WELLID,
                    ".  No PP effect for this node");
  else if (!open.converged) {
    if (tell && mnw2.MNWPRNT > 1)
      units.writeFree(units.LIST, "Partial penetration solution did not converge; penetration fraction ",
                      fraction < 0.2 ? "< 0.2,      resetting CWC= 0.0 for node "
                                     : "> 0.2,      assume full  penetration for node ",
                      number, " of well ", w.WELLID);
    // An infinite loss closes the node, as the caller's 1 / (1 / CWC + loss) becomes 0, while a
    // loss of 0 leaves its CWC as it is.
    return fraction < 0.2 ? INFINITY : 0;
  }
  if (open.loss >= 0) return open.loss;
  if (tell && !negligible)  // else it is but the last digit of none
    units.writeFree(units.LIST,
                    "***WARNING***  Partial penetration term (dpp) set to 0.0 due to misalignment of dhp= ", dpp,
                    " and Q=", Q);
  return 0;
}

// What the table of conductances tells of a node.
struct NodeRow {
  Connection connection;
  double fraction = 1;  // of the thickness that is open
  double screenTop, screenBottom;
};

// Takes the conductance from the loss type, refuses a negative one, reduces it to the open share
// and adds the penetration loss in series. With 100 for the whole thickness, a share of 0.4 and a
// loss of 0.025 the result is 1 / (1 / 40 + 0.025) = 20. Where the screen is placed and what it
// loses is written to the well.
NodeRow connectNode(const Mnw2& mnw2, Mnw2::Well& w, int number, const WellNode& n, const Surroundings& cell, bool tell,
                    const FlowPackage& aquifer, Units& units) {
  NodeRow row{{}, 1, cell.top, cell.bottom};
  double& CWC = row.connection.CWC;
  // Null leaves out all that concerns partial penetration. The list may be indexed only with
  // PPFLAG set, since it is empty otherwise.
  Mnw2::OpenPart* open =
      w.PPFLAG && w.LOSSTYPE != Mnw2::SPECIFYCWC ? &w.open[static_cast<std::size_t>(number) - 1] : nullptr;
  double L = cell.b();
  if (w.byIntervals) {
    const OpenIntervals all = openIntervals(mnw2, w, n, cell, tell, units);
    row.connection = all.connection;
    L = all.length;
    if (open) row.fraction = L / cell.b();
    // Such a node counts as fully open and gets no penetration loss, but its conductance remains
    // the sum over its intervals.
    if (row.fraction > 0.99 && row.fraction < 1) {
      if (mnw2.MNWPRNT > 1 && tell) {
        units.writeFree(units.LIST, "Penetration fraction > 0.99 for node ", number, " of well ", w.WELLID);
        units.writeFree(units.LIST, "Value reset to 1.0 for this well");
      }
      row.fraction = 1;
    }
  } else if (w.LOSSTYPE == Mnw2::SPECIFYCWC) {
    CWC = mnw2.openingOf(n).screen.CWC;
  } else {
    row.connection = connect(mnw2.openingOf(n).screen, w.LOSSTYPE, cell, n.QNODE, w.WELLID, tell, units);
    if (open) row.fraction = open->PP;
    L = row.fraction * cell.b();
  }
  CWC = refuseNegative(CWC, w.WELLID, mnw2.numberOf(n), tell, units);
  // A cell without saturated thickness must leave here, because its thickness is a divisor below.
  if (!open || row.fraction >= 1 || cell.b() <= 0) return row;

  if (row.fraction <= 0) {  // the well is closed here
    CWC = 0;
    return row;
  }
  if (!open->placed) placeScreen(mnw2, n, *open, cell, L, aquifer.LAYFLOWTYPE(n.place.layer));
  row.screenTop = open->PPZTOP, row.screenBottom = open->PPZBOT;
  // openIntervals has weighed its conductances by length already, so a second reduction would
  // count the closed part twice.
  if (!w.byIntervals) CWC *= std::clamp((std::min(cell.top, open->PPZTOP) - open->PPZBOT) / cell.b(), 0., 1.);
  if (CWC > 0)
    CWC = 1 / (1 / CWC + penetrationLoss(mnw2, w, number, n, *open, cell, row.fraction, tell, units));
  return row;
}

void printConductance(const Mnw2& mnw2, const Mnw2::Well& w, int number, const WellNode& n, const NodeRow& row,
                      const Surroundings& cell, Units& units) {
  const std::string_view composite = mnw2.openingOf(n).composite() ? "COMPOSITE" : "";
  if (w.LOSSTYPE == Mnw2::SKIN)
    units.write(units.LIST, "(A15,I3,1P,7G12.5,G12.4,A9)"_f, w.WELLID, number, row.connection.CWC, cell.top,
                cell.bottom, row.screenTop, row.screenBottom, row.fraction, row.connection.S, row.connection.B,
                composite);
  else
    units.write(units.LIST, "(A15,I3,1P,6G12.5,2A12,A9)"_f, w.WELLID, number, row.connection.CWC, cell.top, cell.bottom,
                row.screenTop, row.screenBottom, row.fraction, "     N/A    ", "     N/A    ", composite);
}

// `anew` finds those that stay through a time step, too. `tell` lets the listing say what is special, `print` has their rows.
void connectWell(Mnw2& mnw2, Mnw2::Well& w, bool anew, bool tell, bool print, const FlowPackage& aquifer, const Flow& flow,
                 Units& units) {
  if (!w.vertical()) return SGWF1MNW2SLANT(mnw2, w, tell, print, aquifer, flow, units);
  int number = 0;
  for (WellNode& n : mnw2.nodesOf(w)) {
    ++number;
    const bool changes = anew || w.nonlinear || aquifer.LAYFLOWTYPE(n.place.layer);
    // A conductance that still holds is left alone, except when the listing wants to hear of each
    // node.
    if (!tell && (n.lasting || !changes || flow.IBOUND[n.cell] == 0)) continue;
    const Surroundings cell = surroundings(n.cell, aquifer, flow);
    NodeRow row{{.CWC = n.CWC}, 1, cell.top, cell.bottom};
    // A node in a cell that isn't active keeps the CWC it had, which is also what its row shows.
    if (flow.IBOUND[n.cell] != 0) row = connectNode(mnw2, w, number, n, cell, tell, aquifer, units);
    n.CWC = row.connection.CWC;
    const bool given = w.LOSSTYPE == Mnw2::SPECIFYCWC && !w.byIntervals;
    // Lasting means that neither head nor flow enters the conductance. One given for a node
    // qualifies even in a convertible layer; one given for intervals doesn't, because the
    // saturated lengths are its weights.
    n.lasting = flow.IBOUND[n.cell] != 0 && !w.nonlinear && !w.PPFLAG && (given || !aquifer.LAYFLOWTYPE(n.place.layer));
    if (print) printConductance(mnw2, w, number, n, row, cell, units);
  }
}

// In steady state the heads that a well finds first are only a guess: its open parts follow them.
bool placesScreens(const Mnw2::Well& w, const Time& time) { return time.steady() && time.stepCount == w.firstStep; }

double largestP(const Mnw2& mnw2, const Mnw2::Well& w) {
  double P = 1;
  for (const WellNode& n : mnw2.nodesOf(w)) {
    const Mnw2::Opening& opening = mnw2.openingOf(n);
    P = std::max(P, opening.screen.P);
    for (int i = opening.first; i <= opening.last; ++i)
      P = std::max(P, mnw2.intervals[static_cast<std::size_t>(i)].screen.P);
  }
  return P;
}

}  // namespace

void SGWF1MNW2CWC(Mnw2& mnw2, bool begins, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units) {
  // When a step begins, the exchange isn't evaluated and toTell stays set for the equation that
  // follows.
  const bool tell = !begins && std::exchange(mnw2.toTell, false);
  // With MNWPRNT = 1 the table appears in the first stress period only, and in a steady one just
  // for its first time step.
  const bool print =
      tell && mnw2.MNWPRNT != 0 && (!time.steady() || time.KSTP == 1) && (time.KPER == 1 || mnw2.MNWPRNT >= 2);
  if (print)
    units.write(units.LIST,
                "(/,'MNW2 Well Conductance and Screen (Open Interval) Data',/,"
                "'                              M O D E L  L A Y E R     W E L L  S C R E E N   Penetration"
                "    SKIN       CALCULATED',/,"
                "'WELLID        Node    CWC*    top elev   bot  elev     top elev    bot elev    fraction  "
                "   COEFF.          B')"_f);
  for (Mnw2::Well& w : mnw2.wells) {
    if (!w.active) continue;
    if (w.firstStep == 0) w.firstStep = time.stepCount;
    if (placesScreens(w, time)) {
      // connectNode places a screen only while this is false, so after the first step the screens
      // stay where they are.
      for (Mnw2::OpenPart& open : w.open) open.placed = false;
      w.bendsPlaced = false;
    }
    // The search for flows needs conductances that fit each trial flow and has them recalculated
    // in silence; the call after it tells and prints.
    if (w.nonlinear)
      findFlows(w, mnw2.nodesOf(w), largestP(mnw2, w), flow,
                [&] { connectWell(mnw2, w, begins, false, false, aquifer, flow, units); });
    connectWell(mnw2, w, begins, tell, print, aquifer, flow, units);
  }
  if (print)
    units.write(units.LIST,
                "('* Cell-to-well conductance values (CWC) may change during the course of a stress period',"
                "/)"_f);
}

namespace {

// The conductance that node i of a well had if the ground around it, or its flow, were a little different.
double changedCWC(Mnw2& mnw2, const Mnw2::Well& well, int i, const NodeChange& change, const FlowPackage& aquifer,
                  const Time& time, const Flow& flow, Units& units) {
  const std::span<WellNode> nodes = mnw2.nodesOf(well);
  // Only the cell of node i changes. The height is a share of the thickness: 0.01 raises the top
  // of a cell 10 thick by 0.1.
  const auto changed = [&](int k) {
    Surroundings cell = surroundings(nodes[k].cell, aquifer, flow);
    if (k != i) return cell;
    cell.T = change.apply(cell.T);
    cell.top += change.height * cell.b();
    if (cell.Kv) *cell.Kv *= 1 + change.part.vertical;
    return cell;
  };
  // The copy takes what the trial does to open parts and bends. The nodes are shared with the real
  // well, so QNODE has to be put back before returning.
  Mnw2::Well w = well;
  // Without the 0, a change of conductivity alone would find the old penetration loss.
  for (Mnw2::OpenPart& open : w.open) open.placed &= !placesScreens(w, time), open.b = 0;
  w.bendsPlaced &= !placesScreens(w, time);
  const double Q = std::exchange(nodes[i].QNODE, nodes[i].QNODE * (1 + change.flow));
  double CWC;
  if (w.vertical()) {
    CWC = connectNode(mnw2, w, i + 1, nodes[i], changed(i), false, aquifer, units).connection.CWC;
  } else {
    // The bends of a slanted well lie between neighbouring nodes, so all its cells are needed
    // although one has changed.
    std::vector<Surroundings> cells;
    for (int k = 0; k < static_cast<int>(nodes.size()); ++k) cells.push_back(changed(k));
    connectBends(mnw2, w, cells, false, aquifer.grid, units);
    CWC = w.bends[i].CWCabove + w.bends[i].CWCbelow;
  }
  nodes[i].QNODE = Q;
  return CWC;
}

}  // namespace

// Wells that aren't active have no entry, so a position here isn't one in mnw2.wells.
std::vector<FollowingLevel> followingLevels(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                                            Units& units) {
  std::vector<FollowingLevel> levels;
  for (const Mnw2::Well& w : mnw2.wells)
    if (w.active)
      levels.push_back(followingLevel(w, mnw2.nodesOf(w), aquifer, flow, [&](int i, const NodeChange& change) {
        return changedCWC(mnw2, w, i, change, aquifer, time, flow, units);
      }));
  return levels;
}

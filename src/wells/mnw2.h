#pragma once
#include <array>
#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/followinglevel.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "wells/wellflow.h"

// Wells that are open to several cells. Each of these cells is a node of the well.
//
// The nodes share the water level hw of the well. A node gives CWC · (hw − head) to its cell, and all nodes together
// the discharge of the well: below 0 it takes water out of the aquifer. While the pump stands still the water goes on
// crossing from one layer to another. Water of a cell whose bottom lies above hw seeps in, as if the well stood at that
// bottom.
//
// A well can take less than is desired of it: when its level reaches a limit, or its pump can't lift more.
//
// The numbers behind the members are those of the rows that solute packages know them by: MNW2INFO has a column for
// each well, MNWNOD one for each node.
struct Mnw2 {
  enum Loss { NONE, THIEM, SKIN, GENERAL, SPECIFYCWC };

  // What stands between the water in the well and the aquifer.
  struct Screen {
    double Rw = 0;                // radius of the well
    double Rskin = 0, Kskin = 0;  // SKIN: outer radius and hydraulic conductivity of a disturbed zone
    double B = 0, C = 0, P = 0;   // GENERAL: the flow Q costs the head B Q + C Q^P
    double CWC = 0;               // SPECIFYCWC
  };
  struct Interval {
    double Ztop, Zbotm;
    Screen screen;
  };

  // A well's way into a cell: the screen of a node that is listed, or the open intervals that reach into it.
  struct Opening {
    Screen screen;
    int first = 0, last = -1;  // in `intervals`
    bool composite() const { return last > first; }
  };

  struct HeadLimit {
    double Hlim = 0;                // water level that the pump doesn't pass
    int QCUT = 0;                   // Qfrcmn and Qfrcmx are: above 0 rates, below 0 parts of Qdes; 0 without them
    double Qfrcmn = 0, Qfrcmx = 0;  // the pump is turned off when it gets less than the first, and on again when it
                                    // could get more than the second
  };
  struct Mass {  // of solute
    double present = 0, total = 0;
  };
  // The open part of a cell that isn't open over its whole thickness, and what it costs.
  struct OpenPart {
    double PP = 1;  // as given, for listed nodes
    bool placed = false;
    double PPZTOP = 0, PPZBOT = 0;  // its ends, from the first time step on
    double b = 0, loss = 0;         // the loss of head per flow at the thickness b
    bool converged = false;
  };
  // A node of a well that doesn't go straight down: the well runs from the middle of one cell to that of the next.
  struct Bend {
    std::array<double, 3> at{};               // the middle of the cell: along the row, along the column, elevation
    double lengthAbove = 0, lengthBelow = 0;  // inside the cell, towards the node before and the one behind
    double CWCabove = 0, CWCbelow = 0;
    double casing = 0;           // what lies between the two cells on the way to the next node
    double tilt = 0, angle = 0;  // of that way, in degrees: from the vertical, and on the map
  };

  struct Well : WellFlow {
    std::string WELLID;  // 20 characters
    Loss LOSSTYPE = NONE;
    bool byIntervals = false;  // given by open intervals instead of nodes
    int Qlimit = 0;            // there is a head limit: above 0 the same for all stress periods
    HeadLimit limit;
    int PUMPLOC = 0;  // 0 the pump hangs at the first node
    Place pump{};
    bool PPFLAG = false;
    std::vector<OpenPart> open;  // by node, with PPFLAG
    std::vector<Bend> bends;     // by node, when the well isn't vertical
    bool bendsPlaced = false;    // their middles are known
    int firstStep = 0;           // the time step in which the well was used first
    bool nonlinear = false;      // its losses depend on the flow
    int PUMPCAP = 0;             // entries that its capacity table was given

    double Cinj = 0;  // 12: concentration of the water that it injects in this stress period
    std::vector<double> aux;
    double concentration = 0;  // 31: of the water in the well
    bool routed = false;       // 32: all nodes lie in the subgrid of the solute
    Mass net, intoBorehole, outOfBorehole;

    bool vertical() const { return bends.empty(); }
  };

  int IN = 0;            // unit of the package's file
  int MNWMAX = 0;        // wells
  int IMNWCB = 0;        // cell-by-cell flows: above 0 the unit they are saved on, below 0 they are printed
  int MNWPRNT = 0;       // how much is printed, 0 to 2
  long MNW2NODEMAX = 0;  // nodes of all wells, at the most
  std::vector<std::string> AUXNAMES;  // upper case, at most 16 characters
  std::vector<Well> wells;
  std::unordered_map<std::string, std::size_t> byName;  // WELLID to position in `wells`
  std::vector<WellNode> nodes;                          // those of a well side by side, from the top down
  std::vector<Opening> openings;                        // of each node
  std::vector<Interval> intervals;
  bool toTell = false;  // the listing is still to say how the wells are connected in this time step

  std::span<WellNode> nodesOf(const Well& w) { return ::nodesOf(w, nodes); }
  std::span<const WellNode> nodesOf(const Well& w) const { return ::nodesOf(w, nodes); }
  std::string nameOf(const Well& w) const { return w.WELLID.substr(0, w.WELLID.find_last_not_of(' ') + 1); }
  int numberOf(const WellNode& n) const { return static_cast<int>(&n - nodes.data()) + 1; }
  const Opening& openingOf(const WellNode& n) const { return openings[static_cast<std::size_t>(&n - nodes.data())]; }
};

std::unique_ptr<Mnw2> GWF1MNW2AL(int IN, const Grid& grid, Space& space, Units& units);
// `transport` tells that the run has solutes: then the records of wells have a concentration.
void GWF1MNW2RP(Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units);
void GWF1MNW2AD(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units);
void GWF1MNW2FM(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, Flow& flow, Units& units);
void learn(Mnw2& mnw2);  // once an iteration, when the heads are solved
// `traced` tells that somebody asks for the flow inside the boreholes.
void GWF1MNW2BD(Mnw2& mnw2, bool traced, const FlowPackage& aquifer, const Time& time, const Flow& flow, Budget& budget,
                Units& units);
void GWF1MNW2OT(const Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                const BudgetSaving& saving, Units& units);
// What the levels of its wells answer to small changes, once a time step is solved.
std::vector<FollowingLevel> followingLevels(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                                            Units& units);

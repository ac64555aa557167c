#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "state/budget.h"
#include "state/space.h"
#include "state/time.h"
#include "wells/mnw1lines.h"
#include "wells/wellflow.h"

// Wells that are open to several cells, in the older of two forms: the input is a text with keywords. Water flows as in
// MNW2 wells, but a cell gives it as long as it has any, wherever its bottom is.
//
// The well table has a row for each node, those of a well one after another. Solute packages know it as MNW1WELLS; the
// numbers behind the members are its columns.
struct Mnw1 {
  explicit Mnw1(int IN) : IN(IN), lines(IN) {}

  struct Row {
    std::string site = "NO-PRINT";  // 32 characters at most
    double rate = 0;                // as given with the row
    double QWVAL = -1;              // 4: concentration of injected water, or a quality to be averaged
    double RW = 0;                  // radius of the well; below 0 the conductance between cell and well
    double SKIN = 0;                // skin factor, or the linear loss where LOSSEXP is in use
    double CP = 0;                  // nonlinear loss CP |Q|^LOSSEXP
    int QWGROUP = 0;                // rows whose qualities are averaged
    double quality = -1;            // 11: that average; or the concentration that solute packages found
  };
  struct Well : WellFlow {
    double HREF = 0;                   // level from which drawdown is counted
    bool cut = false;                  // the pump is turned off and on again:
    double QOFFFRAC = 0, QONFRAC = 0;  // when it could get less than this part of Qdes, and more than that
    int WELLNUM = 0;                   // 18: wells count from 1
    double quality = 0;                // 12
    bool routed = false;               // all nodes lie in the subgrid of the solute
    int lastRow() const { return firstNode + NNODES; }  // 7, as a number from 1
  };
  struct Output {
    int unit = 0;
    bool ALLTIME = false;  // in every time step, not only when the listing has the table
  };

  int IN;
  Mnw1Lines lines;
  int mxwel2 = 0;          // rows of the well table, at the most
  int MNW1CB = 0;          // cell-by-cell flows: above 0 the unit they are saved on, below 0 they are printed
  int MNW1NOPRINT = 0;     // not 0: the well table isn't printed
  int QFREEZEITER = 9999;  // outer iteration from which the flows stay as they are
  int REFPERIOD = 1;       // last stress period whose first heads are taken for reference levels
  double LOSSEXP = 0;
  std::string MNW1PREFIX;  // of the files of sites
  Output WEL1, BYNODE, QSUM;

  std::vector<Well> wells;
  std::vector<WellNode> nodes;
  std::vector<Row> rows;  // of each node
  std::vector<double> REFHEADS;
  double REFHEADMAX = 0;  // the largest of them, whatever its sign

  // What the file of a site will hold. It lasts through the whole run, so it is no more than numbers.
  struct History {
    std::vector<int> cells;       // of the well that was there first
    std::vector<double> records;  // one after another: how many nodes, time, level, quality, the flow of each node
  };
  std::map<std::string, History> sites;
  bool writesSites() const { return BYNODE.unit != 0 && QSUM.unit != 0; }

  std::span<WellNode> nodesOf(const Well& w) { return ::nodesOf(w, nodes); }
  std::span<const WellNode> nodesOf(const Well& w) const { return ::nodesOf(w, nodes); }
  std::string nameOf(const Well& w) const {
    const std::string& site = rowOf(nodesOf(w)[0]).site;
    return site == "NO-PRINT" ? std::to_string(w.WELLNUM) : site;
  }
  Row& rowOf(const WellNode& n) { return rows[static_cast<std::size_t>(&n - nodes.data())]; }
  const Row& rowOf(const WellNode& n) const { return rows[static_cast<std::size_t>(&n - nodes.data())]; }
};

std::unique_ptr<Mnw1> GWF1MNW1AL(int IN, const std::string& nameFile, const Grid& grid, Space& space, Units& units);
void GWF1MNW1RP(Mnw1& mnw1, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units);
void GWF1MNW1AD(Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow);
void GWF1MNW1FM(Mnw1& mnw1, const FlowPackage& aquifer, Flow& flow);
void learn(Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow);  // once an iteration, when the heads are solved
bool atRest(const Mnw1& mnw1, const Flow& flow, double HCLOSE);
void GWF1MNW1BD(Mnw1& mnw1, const FlowPackage& aquifer, const Time& time, const Flow& flow, Budget& budget, Units& units);
void GWF1MNW1OT(Mnw1& mnw1, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow,
                const BudgetSaving& saving, Units& units);
void GWF1MNW1SITEOT(const Mnw1& mnw1, Units& units);  // after the last stress period

// Finds the conductances of a well.
void connectMnw1Well(Mnw1& mnw1, Mnw1::Well& well, const FlowPackage& aquifer, const Flow& flow);
// What the levels of its wells answer to small changes, once a time step is solved.
std::vector<FollowingLevel> followingLevels(const Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow);

#pragma once
#include <memory>
#include <vector>

#include "links/brqrouting.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// BRANQO: water runs through a network of channels, and between them and the aquifer beneath their nodes.
//
// The channels have a step of their own, some hours long, and each time step of the aquifer holds a whole number of them. In
// every iteration they run all of these anew, from where they stood at its start, so that they come to rest with the heads.
struct Brq {
  static constexpr int MXBRANCH = 5, MXNODE = 300, MXJUNCTION = 5;

  // Nodes of all branches have one row of numbers, from 0.
  using ByNode = std::vector<double>;

  struct Branch {
    int first = 0, NNODE = 0;  // its nodes
    double FRACIN = 0;         // part of the water at its upper junction that it gets
    int IUPJ = 0, IDNJ = 0;    // upper and lower junction
    int node(int J) const { return first + J - 1; }  // J from 1, as users count
    int last() const { return first + NNODE - 1; }
  };
  // What lies between a node and the aquifer. Water that seeps there has the channel above the node for a bed.
  struct Bed {
    double BEDTOP = 0, BEDTHICK = 0, BEDK = 0;  // length, length, length/second
    int cell = -1;                              // below 0: none
  };
  // Water in the channels at some time.
  struct State {
    std::vector<std::vector<Parcel>> parcels;  // by branch
    ByNode QLATPREV;  // what enters at each node
    ByNode VSUB;      // volume of the subreach below it
  };
  // A time step of the aquifer, by branch step where it says so.
  struct Passage {
    State end;
    std::vector<ByNode> QNODEK, VSUBK;  // by branch step: discharges, volumes of subreaches
    ByNode HCSUM, RHSSUM;  // the aquifer gives HCSUM · head + RHSSUM, length³/second, summed over the branch steps
  };

  int IN = 0;                // unit of the network, which goes on with what enters in every branch step
  int OUTUNIT = 0;           // unit that the flow at every node is written on
  std::vector<Branch> branches;
  std::vector<int> order;    // in which water runs through them
  int NJUNCT = 0;            // junctions 1 to NJUNCT are within the network; all others are its ends
  std::vector<ChannelNode> nodes;
  std::vector<char> IPRNODE;  // the listing has the node
  std::vector<Bed> beds;
  int ISTARTSTEP = 0, NODEOUTINT = 1;
  double BRANCHDT = 0;       // length of a branch step, hours
  double QTOL = 0;
  double BRCLOCK = 0;        // hours
  int IBRQCB = 0;
  bool IBRQDEBUG = false, IBACKDIFF = false;  // the head counts at the end of the time step, not in the course of it

  std::vector<ByNode> BCQ;   // by branch step of the time step: what enters at each node from outside
  double perTimeUnit = 0;    // makes a mean in the model's time unit of a sum over the branch steps
  State start;               // of the time step
  std::vector<ByNode> seen;  // volumes that the last iteration has left: the seepage follows from them; empty in the first
  Passage passage;           // of the last iteration

  ChannelNodes channel(const Branch& b) const { return ChannelNodes(nodes).subspan(b.first, b.NNODE); }
  int NSUBSTEP() const { return static_cast<int>(BCQ.size()); }
  int stepNumber() const { return static_cast<int>(BRCLOCK / BRANCHDT + 0.501) - ISTARTSTEP + 1; }  // in messages
};

// IN is the unit of the network, GROUNDUNIT that of the beds; the flows at all nodes go to the unit after that.
std::unique_ptr<Brq> GWF1BRQ1AL(int IN, int GROUNDUNIT, const Grid& grid, Units& units);
void GWF1BRQ1AD(Brq& brq, const Time& time, Units& units);
void GWF1BRQ1FM(Brq& brq, const Time& time, Flow& flow, Units& units);
void learn(Brq& brq);  // once an iteration, when the heads aren't at rest: the next one begins with other volumes
// The channels are as full as they were for the seepage that made them so.
bool atRest(const Brq& brq, double HCLOSE);
void GWF1BRQ1BD(Brq& brq, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);

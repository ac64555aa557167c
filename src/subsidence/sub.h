#pragma once
#include <memory>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "solvers/solver.h"
#include "state/budget.h"
#include "subsidence/arrayoutputs.h"
#include "subsidence/interbeds.h"

// Subsidence: interbeds of clay inside of layers give up water when the head falls, are compressed, and the land sinks.
//
// A no-delay system is a set of thin interbeds in one layer: they drain as soon as the head in the aquifer falls. A delay
// system has thick ones, from which water comes slowly. The head in half of such a bed is known at NN nodes, from its contact
// with the aquifer to its middle. A bed gives water elastically until its head is lower than ever before; then it is crushed,
// and gives more.
struct Sub {
  struct Delay {
    int layer = 0;
    // By column and row:
    std::vector<Real> RNB;     // equal beds in a cell; there are none below 1
    std::vector<Real> DZ;      // distance between two nodes
    std::vector<Real> DCOMP;   // compaction, length
    std::vector<int> DZONE;    // material
    std::vector<Real> flow;    // water that they release in this time step, length³/time
    std::size_t firstNode = 0; // of all its beds
    // What all its beds have released since the start and in this time step, volume and volume/time.
    double volume = 0, rate = 0;
    bool hasBeds(int t) const { return RNB[t] >= 1; }
  };
  struct Zone { Real K = 0, SSE = 0, SSV = 0; };  // vertical conductivity, elastic and inelastic specific storage

  int IN = 0;               // unit of the package's file
  int SBCBUNIT = 0;         // above 0 the unit that cell-by-cell flows are saved on
  int SBOCCOUNT = 0;        // output records
  int zones = 0;            // materials of delay beds
  int NN = 0;               // nodes in half a bed
  Real HEADACCEL = 0;       // SIP: part of the last change of the aquifer's head that beds see in advance
  Real DBRELAX = 1;         // part of their own change that the heads in beds make
  int DBMINITER = 0;        // SIP: iterations in which all beds are solved, at rest or not
  int RSTSAVEUNIT = 0, RSTREADUNIT = 0;  // restart records

  std::vector<Interbeds> noDelay;
  std::vector<Delay> delay;
  Numbered<Zone> ZONEPROP;

  // Nodes, bed after bed: delay systems in order, in each of them rows, then columns.
  std::vector<Real> DBHEAD;  // head now
  std::vector<Real> DBHOLD;  // at the start of the time step
  std::vector<Real> DBCRIT;  // critical head
  std::vector<Real> found;   // heads that belong to the last equation
  const Solver* movedBy = nullptr;  // that has moved the aquifer's heads since: SIP knows how far

  ArrayOutputs outputs;
};

std::unique_ptr<Sub> GWF1SUB1AL(int IN, const Grid& grid, const Time& time, bool sensitivities, Units& units);
void GWF1SUB1RP(Sub& sub, const FlowPackage& package, const Time& time, const Flow& flow, Units& units);
void GWF1SUB1RPSS(Sub& sub, const FlowPackage& package, const Time& time, const Flow& flow);
void GWF1SUB1AD(Sub& sub);
void GWF1SUB1FM(Sub& sub, const Grid& grid, const Time& time, Flow& flow);
// Once an iteration is solved. Without a solver when a search has moved the heads.
void learn(Sub& sub, const Solver* solver);
void GWF1SUB1BD(Sub& sub, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void GWF1SUB1OT(Sub& sub, const Grid& grid, const Time& time, Units& units);
void GWF1SUB1SAVERST(const Sub& sub, Units& units);  // after the last time step

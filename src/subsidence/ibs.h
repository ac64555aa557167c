#pragma once
#include <array>
#include <memory>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/space.h"
#include "subsidence/arrayoutputs.h"
#include "subsidence/interbeds.h"

// Interbed storage: one set of interbeds in a layer, which give water as soon as the head falls. SUB does the same and more.
struct Ibs {
  int IN = 0;             // unit of the package's file
  int IBCBUNIT = 0;       // above 0 the unit that cell-by-cell flows are saved on
  bool IBOCFLAG = false;  // every transient time step has a record of output flags
  // Of each transient time step: print subsidence, compaction, critical head; save them.
  std::vector<std::array<int, 6>> flags;
  std::size_t shown = 0;  // steps
  std::vector<Interbeds> layers;

  ArrayFormat subsidence, compaction, criticalHead;
};

std::unique_ptr<Ibs> GWF1IBS6AL(int IN, int SUB, const Grid& grid, Space& space, int& NOTICECOUNT, Units& units);
void GWF1IBS6RP(Ibs& ibs, const FlowPackage& package, const Time& time, const Flow& flow, Units& units);
void GWF1IBS6RPSS(Ibs& ibs, const FlowPackage& package, const Time& time, const Flow& flow, Units& units);
void GWF1IBS6FM(Ibs& ibs, const Grid& grid, const Time& time, Flow& flow);
void GWF1IBS6BD(Ibs& ibs, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void GWF1IBS6OT(Ibs& ibs, const Grid& grid, const Time& time, Units& units);

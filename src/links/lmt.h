#pragma once
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/outside.h"
#include "state/time.h"

// The link file: every flow of every time step, for a program that computes the transport of solutes.
//
// A header tells which packages there are. Then each time step has a record for every kind of flow: its own header (period,
// step, columns, rows, layers, a name of 16 characters), then an array, a plane with layers, or a list of cells.
struct Lmt {
  // Units of the packages that the header names, 0 for those that the model doesn't have.
  struct Packages {
    int WEL = 0, DRN = 0, RCH = 0, EVT = 0, RIV = 0, GHB = 0, STR = 0, RES = 0, FHB = 0, DRT = 0, ETS = 0, IBS = 0, LAK = 0,
        MNW1 = 0;
  };
  int LINKUNIT = 333;
  bool LINKHEADER = false;  // extended: for models with more packages than the first ones
  bool LINKFORMAT = false;  // formatted text in place of binary records
  bool ALLSTEADY = false;   // storage has no records
};

// Reads the options and begins the file. IN is the unit of the package's file.
Lmt GWF1LMT6RP(int IN, const Lmt::Packages& packages, bool firstPass, const Time& time, const Flow& flow, Units& units);

// Warns of packages that the file has no record for.
void warnOfMissingWater(const std::vector<OutsideWater>& packages, Units& units);

// The records of a time step: flows between cells, then the water of each package.
void announceLink(const Lmt& lmt, const Time& time, Units& units);
void GWF1LMT6FLOWS(const Lmt& lmt, const FlowPackage& package, const Time& time, const Flow& flow, Units& units);
void writeWater(const Lmt& lmt, const std::vector<OutsideWater>& packages, const Grid& grid, const Time& time, Units& units);

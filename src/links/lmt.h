#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/time.h"

struct Wel;
struct Drn;
struct Riv;
struct Ghb;
struct Rch;
struct Evt;
struct Ets;
struct Res;
struct Str;
struct Fhb;
struct Drt;
struct Mnw1;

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

// The records of a time step, in this order. Streams stand in the place of rivers in a standard file.
void announceLink(const Lmt& lmt, const Time& time, Units& units);
void GWF1LMT6FLOWS(const Lmt& lmt, const FlowPackage& package, const Time& time, const Flow& flow, Units& units);
void GWF1LMT6WEL(const Lmt& lmt, const Wel& wel, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6DRN(const Lmt& lmt, const Drn& drn, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6RCH(const Lmt& lmt, const Rch& rch, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6EVT(const Lmt& lmt, const Evt& evt, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6ETS(const Lmt& lmt, const Ets& ets, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6RIV(const Lmt& lmt, const Riv& riv, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6GHB(const Lmt& lmt, const Ghb& ghb, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6STR(const Lmt& lmt, const Str& str, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6RES(const Lmt& lmt, const Res& res, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6FHB(const Lmt& lmt, const Fhb& fhb, const Grid& grid, const Time& time, Units& units);
void GWF1LMT6MNW(const Lmt& lmt, const Mnw1& mnw1, const Grid& grid, const Time& time, const Flow& flow, Units& units);
void GWF1LMT6DRT(const Lmt& lmt, const Drt& drt, const Grid& grid, const Time& time, Units& units);

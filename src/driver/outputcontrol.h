#pragma once
#include <string>

#include "records/units.h"
#include "state/budget.h"
#include "state/cells.h"
#include "state/time.h"

// What is printed and saved in each time step, and how.
struct OutputControl {
  struct Layer {  // IOFLG: what is wanted of a layer in this step
    bool printHead = false, printDrawdown = false, saveHead = false, saveDrawdown = false, saveIbound = false;
  };
  Numbered<Layer> IOFLG;
  bool HDOUTFLAG = false;  // some head, drawdown or IBOUND output is wanted in this step
  bool BUDPRFLAG = false;  // the budget table is
  BudgetSaving saving;     // cell-by-cell flows

  int HEADPRFMT = 0, DDNPRFMT = 0;                            // print codes
  int HEADSAVEUNIT = 0, DDNSAVEUNIT = 0, IBNDSAVEUNIT = 0;    // 0 for no saving
  std::string CHEDFM, DDNSAVEFMT, IBNDSAVEFMT = "(20I4)";     // formats of saved text; blank for binary
  bool HEADSAVELABEL = false, DDNSAVELABEL = false, IBNDSAVELABEL = false;  // a label before each array of saved text
  int CBCOPTION = 1;        // 1 full arrays, 2 compact records

  int IN = 0;                       // unit of the OC file, 0 for the default output
  int OCPERIOD = 9999, OCSTEP = 9999;  // time step of the next block; 9999 when none is left, -1 in the numeric form
  bool DDREFNEXT = false;           // that block makes its heads the new reference of drawdown
  bool DDREFSTEP = false;           // this step does
};

void SGWF1BAS6OCAL(OutputControl& oc, int IN, int NLAY, bool FREEFLAG, Units& units);
void GWF1BAS6OCRP(OutputControl& oc, const Time& time, bool converged, bool XSECFLAG, bool FREEFLAG, Units& units);

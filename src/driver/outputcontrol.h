#pragma once
#include <string>

#include "records/units.h"
#include "state/budget.h"
#include "state/cells.h"
#include "state/time.h"

// What is printed and saved in each time step, and how: the OC file.
//
// It has one of two forms. In the word form, options of the whole run come first; then blocks follow, each for one time
// step that wants output. In the numeric form, every time step has a record of flags. Either way the file is read forward,
// step by step. Without it, heads and the budget table are printed at the end of each stress period.
struct OutputControl {
  struct Layer {  // IOFLG: what is wanted of a layer in this step
    bool printHead = false, printDrawdown = false, saveHead = false, saveDrawdown = false, saveIbound = false;
  };
  Numbered<Layer> IOFLG;   // with XSECTION the first entry speaks for the whole section
  bool HDOUTFLAG = false;  // some head, drawdown or IBOUND output is wanted in this step
  bool BUDPRFLAG = false;  // the budget table is
  BudgetSaving saving;     // cell-by-cell flows

  int HEADPRFMT = 0, DDNPRFMT = 0;                          // print codes; below 0 for strips
  int HEADSAVEUNIT = 0, DDNSAVEUNIT = 0, IBNDSAVEUNIT = 0;  // 0 for no saving
  // Formats of arrays that are saved as text, 20 characters; all blank for binary records.
  std::string CHEDFM = std::string(20, ' '), DDNSAVEFMT = std::string(20, ' '), IBNDSAVEFMT = "(20I4)              ";
  bool HEADSAVELABEL = false, DDNSAVELABEL = false, IBNDSAVELABEL = false;  // a label line before each of them
  int CBCOPTION = 1;  // form of cell-by-cell flows: 1 full arrays, 2 compact records

  int IN = 0;                          // unit of the OC file, 0 for the default output
  bool everyStep = false;              // the numeric form
  int OCPERIOD = 9999, OCSTEP = 9999;  // time step of the next block; 9999 when none is left
  bool DDREFNEXT = false;              // that block makes its heads the new reference of drawdown
  bool DDREFSTEP = false;              // this step does
};

// The options of the whole run, up to the first block. IN is 0 without an OC file.
OutputControl SGWF1BAS6OCAL(int IN, int NLAY, bool FREEFLAG, Units& units);
// What is wanted of the time step that was just solved.
void GWF1BAS6OCRP(OutputControl& oc, const Time& time, bool converged, bool XSECFLAG, bool FREEFLAG, Units& units);

#pragma once
#include <array>
#include <cstddef>
#include <string>
#include <vector>

#include "records/units.h"
#include "state/budget.h"
#include "state/cells.h"
#include "state/time.h"

// What is printed and saved in each time step, and how: the OC file.
//
// It has one of two forms. In the word form, options of the whole run come first; then blocks follow, each for one time
// step that wants output. In the numeric form, every time step has a record of flags. Either way the file is read whole
// before the first time step: a mistake in it, or a file that can't take the results, shows at once and not after hours.
// Without it, heads and the budget table are printed at the end of each stress period.
struct OutputControl {
  struct Layer {  // IOFLG: what is wanted of a layer in this step
    bool printHead = false, printDrawdown = false, saveHead = false, saveDrawdown = false, saveIbound = false;
  };
  Numbered<Layer> IOFLG;   // with XSECTION the first entry speaks for the whole section
  bool HDOUTFLAG = false;  // some head, drawdown or IBOUND output is wanted in this step
  bool BUDPRFLAG = false;  // the budget table is
  BudgetSaving saving;     // cell-by-cell flows
  bool DDREFSTEP = false;  // the heads of this step become the new reference of drawdown

  int HEADPRFMT = 0, DDNPRFMT = 0;                          // print codes; below 0 for strips
  int HEADSAVEUNIT = 0, DDNSAVEUNIT = 0, IBNDSAVEUNIT = 0;  // 0 for no saving
  // Formats of arrays that are saved as text, 20 characters; all blank for binary records.
  std::string CHEDFM = std::string(20, ' '), DDNSAVEFMT = std::string(20, ' '), IBNDSAVEFMT = "(20I4)              ";
  bool HEADSAVELABEL = false, DDNSAVELABEL = false, IBNDSAVELABEL = false;  // a label line before each of them
  int CBCOPTION = 1;  // form of cell-by-cell flows: 1 full arrays, 2 compact records

  struct Request {  // a line of a block
    std::string text;         // such as "PRINT HEAD"
    bool Layer::* wanted;     // nullptr when the text says all
    std::vector<int> layers;  // none for all of them
  };
  struct Block {
    int OCPERIOD, OCSTEP;  // the time step that it is for
    bool DDREFERENCE;
    std::vector<Request> requests;
  };
  struct Flags {  // of a time step in the numeric form
    int INCODE, HDOUTFLAG, BUDPRFLAG, ICBCFL;
    std::vector<std::array<int, 4>> layers;  // none: those of the step before; one entry speaks for all layers
  };
  enum { Default, Blocks, EveryStep } form = Default;
  std::vector<Block> blocks;
  std::vector<Flags> flags;
  std::size_t next = 0;  // the block or the flags that come next
};

// Reads the OC file. IN is 0 when there is none.
OutputControl SGWF1BAS6OCAL(int IN, int NLAY, const Time& time, bool XSECFLAG, bool FREEFLAG, Units& units);
// What is wanted of the time step that was just solved.
void GWF1BAS6OCRP(OutputControl& oc, const Time& time, bool converged, bool XSECFLAG, Units& units);

// What is going to be saved in some time step or other.
struct SavedLater {
  bool heads = false, drawdowns = false, status = false, flows = false;
};
SavedLater savedLater(OutputControl oc, Time time);

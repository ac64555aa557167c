#pragma once
#include <memory>
#include <vector>

#include "surface/lak.h"
#include "surface/sfr.h"

// Gages write down what stream reaches and lakes do, a line for each time step, each into a file of its own. When the run
// has solutes, they know the concentrations, too.
struct Gage {
  struct Station {
    int segment = 0, reach = 0;  // of a stream
    int lake = 0;                // or a lake
    int UNIT = 0;                // of its file
    int OUTTYPE = 0;             // what it writes
    bool hasType = false;        // it is given: lakes can go without
    bool located = false;        // there is such a reach or lake
  };
  int IN = 0;       // unit of the package's file
  int NUMGAGE = 0;
  std::vector<Station> stations;
};

// ---- Phases. `sfr` and `lak` are null where there are no streams or lakes. ----

// Nothing when there is nothing to measure.
std::unique_ptr<Gage> GWF1GAGEAL(int IN, const Sfr* sfr, const Lak* lak, Space& space, Units& units);
void GWF1GAGERP(Gage& gage, Units& units);
// Looks for the reaches and lakes, and begins the files.
void GWF1GAGELOC(Gage& gage, const Sfr* sfr, const Lak* lak, const Grid& grid, Units& units);
// A line in each file. While solute moves there is one for each move, which ends at TIME.
void SGWF1GAGESFROT(const Gage& gage, const Sfr& sfr, double TIME, const BudgetSaving& saving, const Flow& flow,
                    Units& units);
void SGWF1GAGELAKOT(const Gage& gage, const Lak& lak, double TIME, const Time& time, Units& units);

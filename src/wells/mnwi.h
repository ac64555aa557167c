#pragma once
#include <memory>
#include <vector>

#include "wells/mnw2.h"

// Files that tell how MNW2 wells fare: one for each well that is observed, and some that hold all of them.
struct Mnwi {
  struct Observed {
    std::size_t well;              // its place in Mnw2::wells
    int unit = 0;                  // of its file
    int QNDflag = 0, QBHflag = 0;  // above 0: with the flows of its nodes, and those in the borehole
    int solute = 0;      // besides the concentration of the well: 1 masses, 2 the concentrations at its nodes, 3 both
    double QCumu = 0;    // volume since the start of the simulation
    bool begun = false;  // the file has its heading
  };

  int IN = 0;                                    // unit of the package's file
  int Wel1flag = 0, QSUMflag = 0, BYNDflag = 0;  // units of the files with all wells; 0 without them
  int MNWOBS = 0;                                // observed wells
  std::vector<Observed> observed;
  bool begun = false;  // the files with all wells have their headings
};

std::unique_ptr<Mnwi> GWF1MNWIAL(int IN, const Mnw2* mnw2, Space& space, Units& units);
void GWF1MNWIRP(Mnwi& mnwi, const Mnw2& mnw2, bool transport, Units& units);
// Once for each time step.
void GWF1MNWIOT(Mnwi& mnwi, const Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time,
                const Flow& flow, Units& units);
// The files of observed wells alone: solutes have a record for each move. DELT is the time whose water they haven't told
// yet.
void writeObserved(std::vector<Mnwi::Observed>& observed, const Mnw2& mnw2, bool transport, double TIME, double DELT,
                   Units& units);

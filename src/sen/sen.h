#pragma once
#include <vector>

#include "obs/observations.h"
#include "state/cells.h"
#include "state/grid.h"
#include "state/real.h"
#include "util/parameters.h"

// How heads, flows and paths answer to the values of parameters. For each parameter and time step the flow equation,
// differentiated with respect to the parameter, is solved with the matrix that the heads left behind.
//
// The parameters of the SEN file stand first in the table of parameters, in its order: a position here is one there.
struct Sen {
  int IN = 0;
  int NPLIST = 1;   // parameters in the file
  int ISENALL = 0;  // below 0 none is looked at, only values are replaced; 0 the file decides; above 0 all are
  int IUHEAD = 0;   // above 0: first of the scratch units that keep the arrays; otherwise they stay in memory
  int MXSEN = 0;    // how many parameters there may be with sensitivities
  int IPRINTS = 0;  // 1 shows them in every time step, 0 when output control says so
  int ISENSU = 0, ISENPU = 0, ISENFM = 0;  // unit where they are saved, unit where they are printed, print code

  struct Listed {
    int ISENS = 0;  // above 0: sensitivities are computed, and the parameter is estimated where parameters are
    int LN = 0;     // above 0: estimated as its natural logarithm
    Real BLOWLIM = 0, BUPLIM = 0;        // reasonable limits
    Real BSCAL = 0;                      // scales sensitivities where the value is smaller
    double BSTART = 0;                   // value before the first pass, or its logarithm
    double HCLOSES = 0, RCLOSES = 0;     // closure criteria of its equation
  };
  std::vector<Listed> list;
  std::vector<int> IESTLIST;  // those with ISENS above 0: positions in the list, from 0
  int NPE() const { return static_cast<int>(IESTLIST.size()); }

  double SENSCONVMULT = 1;  // relaxes the closure criteria while an estimation is far from its end
  ObservationSensitivities OBSSENS;  // of the last pass that computed them
};

// What one simulation keeps for its sensitivity equations: each pass begins with zero.
struct HeadSensitivities {
  Cells<double> SNEW;                // of the parameter at hand: what the head of every cell changes with its value
  std::vector<Cells<Real>> SENSARR;  // by estimated parameter, at the end of the last time step; empty with scratch units
  std::vector<Real> SENDISC;         // by parameter and time step: discrepancy of the equation's budget in percent
  bool allConverged = true;
};

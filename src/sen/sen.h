#pragma once
#include <memory>
#include <vector>

#include "flow/derivatives.h"
#include "obs/observations.h"
#include "records/units.h"
#include "solvers/manygradients.h"
#include "solvers/solver.h"
#include "state/cells.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/real.h"
#include "state/space.h"
#include "state/time.h"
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
  bool estimates = false;  // the run looks for the best values: sensitivities are neither printed nor saved
  bool computes() const { return ISENALL >= 0; }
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
  std::vector<int> ISENS() const;  // of all that are listed
  std::vector<int> IESTLIST;  // those with ISENS above 0: positions in the list, from 0
  int NPE() const { return static_cast<int>(IESTLIST.size()); }

  std::vector<int> scratch;  // units of the scratch files, by estimated parameter
  double SENSCONVMULT = 1;  // relaxes the closure criteria while an estimation is far from its end
  ObservationSensitivities OBSSENS;  // of the last pass that computed them
};

// What one simulation keeps for its sensitivity equations: each pass begins with zero.
struct HeadSensitivities {
  HeadSensitivities(const Sen& sen, const Grid& grid, const Time& time, Units& units);

  Cells<double> SNEW;                  // of the parameter at hand: what the head of every cell changes with its value
  std::vector<Cells<double>> SENSARR;  // by estimated parameter, at the end of the last time step; empty with scratch files
  std::vector<Real> SENDISC;           // by time step and parameter: discrepancy of the equation's budget in percent
  bool allConverged = true;

  // What holds for all parameters of the present time step.
  ConductanceChanges changes;     // but for the part that is made for each of them
  Cells<Real> storage;            // what a cell releases with its head at the start of the step; in transient periods
  bool conducts = false;          // the parameter at hand has a part in conductances
  bool thicknessFollows = false;  // some layer conducts less as its head sinks
  bool headsLimited = false;      // cells below another can have their head below their top
  bool followsHeads() const { return thicknessFollows || headsLimited || !changes.crossFlows.empty(); }

  // Parameters that are solved for at once: what was found of those from `firstTogether` on.
  std::unique_ptr<ManyGradients> gradients;
  std::vector<Cells<double>> together;
  int firstTogether = 0;
};
// SNEW is taken from its place before the equation of estimated parameter IP is solved, and brought back afterwards.
void SSEN1BAS6GETPAR(const Sen& sen, int IP, HeadSensitivities& s, Units& units);
void SSEN1BAS6STORE(const Sen& sen, int IP, HeadSensitivities& s, Units& units);

// ---- The SEN file ----

int SSEN1BAS6DEFAULTS(int IN, Units& units);  // looks ahead at ISENALL
std::unique_ptr<Sen> SEN1BAS6AL(int IN, bool estimation, const Grid& grid, const Time& time, Space& space, Units& units);
void SEN1BAS6RP(Sen& sen, Parameters& parameters, Units& units);  // the parameters; closes the file

// Once the solver is known: closure criteria, starting values. Time after the last observation is left out: whole periods
// only when heads or stages are given that run from the start of a period to its end.
void SEN1BAS6MS(Sen& sen, const Parameters& parameters, const Solver& solver, bool DE4, const Observations* obs,
                bool wholePeriods, Time& time, int& NOTICECOUNT, Units& units);
// Once every package has defined its parameters. CHEDFM is the format of saved heads.
void SEN1BAS6CP(const Sen& sen, const Parameters& parameters, const std::string& CHEDFM, Units& units);

// What the largest discrepancy of a sensitivity equation was in this pass, and where.
void SSEN1BAS6DISC(const Sen& sen, const HeadSensitivities& sensitivities, const Parameters& parameters, const Time& time,
                   Units& units);

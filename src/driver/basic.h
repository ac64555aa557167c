#pragma once
#include <array>
#include <string>

#include "driver/namefile.h"
#include "driver/outputcontrol.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"

// The basic package: cell status, starting heads and time steps. What it prints and saves is in output.h.
struct Basic {
  std::array<std::string, 2> HEADING{std::string(80, ' '), std::string(80, ' ')};
  bool XSECFLAG = false;  // the model is one cross-section: its arrays are given as one array whose rows are the layers
};

// Heading and options; then cell status and starting heads. Both begin every pass of a run.
void GWF1BAS6AL(Basic& basic, const NameFile& names, const Grid& grid, const Time& time, Flow& flow, Space& space,
                Units& units);
void GWF1BAS6RP(const Basic& basic, const NameFile& names, const Grid& grid, const Time& time, Flow& flow,
                OutputControl& oc, Units& units);
void GWF1BAS6ST(Time& time, Units& units);  // start of stress period time.KPER
void GWF1BAS6AD(Time& time, Flow& flow);    // start of time step time.KSTP
void GWF1BAS6FM(Flow& flow);                // start of an outer iteration
bool UZEROCHECK(const Cells<double>& rightSide, const Cells<double>& heads);  // is there anything to solve?

#pragma once
#include "driver/namefile.h"
#include "driver/runstamps.h"
#include "records/units.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

// What is read once for a name file: its entries, the grid and the stress periods. All of it is echoed to GLOBAL.

// Opens the listed files; reads the options and the header of the discretization file.
void GLO1BAS6DF(Clock::time_point start, NameFile& names, Grid& grid, Time& time, Units& units);
// Reads the confining-bed flags and the numbers of zone and multiplier arrays; counts the space of the flow grid.
void GLO1BAS6AL(const NameFile& names, Grid& grid, Parameters& parameters, Space& space, Units& units);
// Reads widths, elevations, stress periods, then zone and multiplier arrays.
void GLO1BAS6RP(const NameFile& names, Grid& grid, Time& time, Parameters& parameters, Units& units);

// The processes that run beside the flow simulation.
struct Processes {
  bool observation = false, sensitivity = false, estimation = false;
  int ISENALL = 0;   // below 0 no sensitivities are calculated after all, above 0 those of all parameters
  int MAXITER = 0;   // regression iterations
};
// What a run calculates, from the least to the most.
enum class SensitivityMode {
  Neither = -3,             // heads and flows alone
  SensitivitiesOnly = -2,
  ObservationsOnly = -1,
  Both = 0,
  Estimation = 1,
};
SensitivityMode SGLO1BAS6IPAR(const Processes& processes, Units& units);

// How many array elements are in use.
void USPACEGX(Space& space, Units& units);        // flow grid
void USPACEX(Space& space, long XHS, Units& units);  // packages defined once, and heads' sensitivities
void USPACERX(const Space& space, Units& units);  // packages defined in every pass
[[noreturn]] void allocationFailed(const Space& space, Units& units);

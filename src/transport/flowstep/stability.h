#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// The moves that the cell-distance criterion CELDIS asks for.
struct CeldisLimit {
  double TIMV = 0;
  int NTIMV = 1;
  Axis LIMDIR = COLUMN;  // the direction that sets the limit
};

// Finds the fastest solute, and prints or saves velocities when they are due.
CeldisLimit VELO(const Grid& grid, const Time& time, const Flow& flow, Transport& transport, Units& units);

// Divides the flow time step into moves, as the strictest of all criteria wants it.
void QSL1STABCK(const Time& time, const CeldisLimit& celdis, const DispersionLimit& dispersion, Transport& transport,
                Units& units);

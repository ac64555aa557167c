#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// The main input from record 6 on, which each pass of the run reads again.
void QSL1BASRP(const Grid& grid, const Time& time, const Flow& flow, Transport& transport, Units& units);

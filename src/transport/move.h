#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// One move of the solute, from its start to its reports.
void MVOT(const Grid& grid, const Time& time, const Flow& flow, Transport& transport, Units& units);

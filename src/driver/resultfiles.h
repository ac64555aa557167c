#pragma once
#include "driver/outputcontrol.h"
#include "records/units.h"
#include "state/grid.h"
#include "state/time.h"

struct Sen;

// Before the first time step, which may take hours: stops the run when a file is missing for results that output control
// asks for, or can't take them, and tells what to add to the name file. Where nothing is asked for that is a warning. Then all
// that the listing says so far can be read.
void requireResultFiles(const OutputControl& oc, const Grid& grid, const Time& time, Units& units, const Sen* sen = nullptr);

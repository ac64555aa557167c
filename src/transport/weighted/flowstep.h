#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// What weighted particles need to know of the flow time step.

// The first weights, right after the particles were made: those of a cell share its water.
void PTWT1INIT(Transport& transport, Units& units);

// In every time step, once its flows and moves are known: how much each cell holds, which sources are strong, and what
// flows through the faces of their cells. Water that comes with new stresses or into dry cells gets its particles.
void PTWT1SRC(const FlowPackage& flowPackage, const Time& time, Transport& transport, Units& units);

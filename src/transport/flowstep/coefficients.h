#pragma once
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// Dispersion coefficients of the flow time step, their print, and the moves that it asks for. They
// are made of the flows between cells, before packages place water on faces.
DispersionLimit DSP1FM(const Time& time, Transport& transport, Units& units);

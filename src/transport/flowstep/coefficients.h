#pragma once
#include "records/units.h"
#include "state/space.h"
#include "state/time.h"
#include "stress/hfb.h"
#include "transport/transport.h"

// Dispersion coefficients of the flow time step, their print, and the move length that explicit dispersion allows. They
// are made of the flows between cells, before packages place water on faces. `hfb` is null without flow barriers.
DispersionLimit DSP1FM(const Time& time, const Hfb* hfb, Transport& transport, Units& units);

// Flow barriers with dispersion properties of their own (CHFB): room for them, and their input in each pass.
void QSL1CHFBAL(const Hfb& hfb, const QslFiles& files, const Subgrid& subgrid, Space& space, Units& units);
void QSL1CHFBRP(const Hfb& hfb, const Grid& grid, const Flow& flow, const QslFiles& files, const Subgrid& subgrid,
                Dispersion& dispersion, Units& units);

#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "stress/hfb.h"
#include "transport/state/dispersion.h"
#include "transport/state/files.h"
#include "transport/state/subgrid.h"

// Flow barriers with dispersion properties of their own (CHFB): room for them, and their input in each pass.
void QSL1CHFBAL(const Hfb& hfb, const QslFiles& files, const Subgrid& subgrid, Space& space, Units& units);
void QSL1CHFBRP(const Hfb& hfb, const Grid& grid, const Flow& flow, const QslFiles& files, const Subgrid& subgrid,
                Dispersion& dispersion, Units& units);

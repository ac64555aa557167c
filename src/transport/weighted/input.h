#pragma once
#include "records/units.h"
#include "state/space.h"
#include "state/time.h"
#include "transport/transport.h"

// Weak sources whose cells keep their volume as those of strong ones do (VBAL).
void QSL1VBALRP(Qsl& qsl, Units& units);

// Cells that are held at a concentration (CCBD): their room, and their input at the start of a stress period.
void QSL1CCBDAL(const Qsl& qsl, Space& space, Units& units);
void QSL1CCBDRP(const Time& time, Transport& transport, Units& units);

// The room for weighted particles, as the listings count it.
void PTWT1AL(const Qsl& qsl, Space& space, Units& units);

#pragma once
#include "records/units.h"
#include "state/flow.h"
#include "state/space.h"
#include "transport/transport.h"

// Observation wells: the OBS file names cells whose head and concentration are written after every move.

void QSL1OBSDF(int IN, TransportOptions& options, Units& units);
void QSL1OBSAL(const TransportOptions& options, Space& space, Units& units);
void QSL1OBSRP(int IN, const Subgrid& subgrid, const TransportOptions& options, TransportOutputs& outputs,
               Units& units);
void QSL1OBSOT(const Flow& flow, const Transport& transport, Units& units);

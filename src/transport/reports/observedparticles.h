#pragma once
#include "records/units.h"
#include "state/space.h"
#include "transport/transport.h"

struct Mnw2;

// Particle observations: the PTOB file names cells, and wells that are open to several of them. Every particle found
// there is written, with what sinks take from it.

void QSL1PTOBDF(int IN, TransportOptions& options, Units& units);
void QSL1PTOBAL(const Qsl& qsl, Space& space, Units& units);
void QSL1PTOBRP(int IN, const Subgrid& subgrid, const TransportOptions& options, TransportOutputs& outputs,
                Units& units);  // once, when transport begins
void QSL1PTMNWRP(const Mnw2* mnw2, const Subgrid& subgrid, TransportOutputs& outputs,
                 Units& units);  // in each stress period

// In each move, before particles travel and afterwards. Wells that are open to several cells take their water before.
void PTOBWRITE(const Transport& transport, bool beforeAdvection, Units& units);

#pragma once
#include "records/units.h"
#include "state/space.h"
#include "state/time.h"
#include "transport/transport.h"

// How concentrations change, by cell (PCT, GAM0, GAM1) and on the whole (MEAN), after each move whose report is due.

bool hasStatistics(const QslFiles& files);
void QSL1PCTAL(const Qsl& qsl, Space& space, Units& units);
void QSL1PCTOT(const Time& time, Transport& transport, Units& units);

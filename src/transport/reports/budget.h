#pragma once
#include <functional>

#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// Adds what entered, left and decayed in a move, and finds the mass that is stored now.
void QSL1BDMOC(Transport& transport);

// What came and left with the water of packages and constant heads alone; `leaving` tells the concentration of a sink.
void accountSources(Transport& transport, const std::function<double(const SourceTerm&)>& leaving);

// The budget in the listing of transport.
void QSL1BDOT(const Transport& transport, const Time& time, Units& units);

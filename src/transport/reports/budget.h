#pragma once
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// The concentration with which water has left a cell in this move.
double leavingConcentration(int cell, Leaves leaves, const Transport& transport);

// Adds what entered, left and decayed in a move, and finds the mass that is stored now.
void QSL1BDMOC(Transport& transport);

// The budget in the listing of transport.
void QSL1BDOT(const Transport& transport, const Time& time, Units& units);

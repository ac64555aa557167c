#pragma once
#include <span>

#include "records/units.h"
#include "state/grid.h"
#include "state/time.h"
#include "transport/transport.h"

// Concentrations, in the listing or on CNCA and CNCB, and the solute budget. Once before the first move, where IMOV is
// 0, and then after each move whose report is due.
void QSL1CNOT(const Grid& grid, const Time& time, const Transport& transport, Units& units);

// The values of a layer as text files have them, each row on lines of its own.
void writeRows(int unit, std::span<const Real> layer, const Subgrid& subgrid, Units& units);

#pragma once
#include "records/units.h"
#include "transport/state/files.h"
#include "transport/state/options.h"

// Reads the QSL name file on unit IN, which lists the files of solute transport, and opens all of them. It has a method,
// too: the file of that entry is the main input.
void QSL1NAMDF(int IN, QslFiles& files, Method& method, Units& units);

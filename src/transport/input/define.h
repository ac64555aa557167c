#pragma once
#include <memory>

#include "records/units.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "transport/transport.h"

// Solute transport is switched on by the file type QSL, a name file of its own.

// Reads it, opens what it lists, and reads the first records of the main input and of the option files.
std::unique_ptr<Qsl> QSL1BASDF(int IN, const std::vector<std::string_view>& waterTypes, const Grid& grid, const Time& time,
                               Units& units);

// The largest number of particles, NPMAX, when the user names none: sources make more than there are at the start, above all
// weighted ones.
int roomForParticles(double atStart, int cells, const TransportOptions& options);

// Counts the room for its arrays.
void QSL1BASAL(const Qsl& qsl, const Grid& grid, Space& space, Units& units);

// For another pass of the run: takes the input back to where the define phase left it.
void QSL1REWIND(const QslFiles& files, Units& units);

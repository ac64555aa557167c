#pragma once
#include <algorithm>
#include <array>
#include <numeric>

#include "transport/state/moves.h"
#include "transport/state/options.h"
#include "transport/state/particles.h"
#include "transport/state/sources.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// How particles without weights come and go with the water of sources and sinks, and across the boundary of the subgrid.

// Water that comes into a cell from elsewhere than the cells around it.
struct NewWater {
  std::array<double, 6> through{};  // its faces that lead to no other cell, by Side
  double inside = 0;                // below 0 it vanishes there
  double leaves = 0;                // there and through these faces, unless the flow grid goes on
  double goesOn = 0;                // through those where it does

  double entering() const { return std::accumulate(through.begin(), through.end(), 0.0); }
  double all() const { return entering() + std::max(inside, 0.0); }
};
NewWater newWater(int cell, const Subgrid& subgrid, const Water& water, const Sources& sources);

// Where the new particle with this number begins. Each is far from those before it, however many there are: from the same few places they
// would follow the same few paths, and never come to the cells between these.
std::array<double, 3> placeOf(double number, int cell, const NewWater& newWater, const Water& water);

// Once in a flow time step: finds Particles::exchange.
void findExchange(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Sources& sources, const Moves& moves,
                  Particles& particles);

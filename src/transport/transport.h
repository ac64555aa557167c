#pragma once
#include <memory>
#include <optional>

#include "state/grid.h"
#include "transport/state/budget.h"
#include "transport/state/dispersion.h"
#include "transport/state/files.h"
#include "transport/state/moves.h"
#include "transport/state/options.h"
#include "transport/state/outputs.h"
#include "transport/state/particles.h"
#include "transport/state/reactions.h"
#include "transport/state/solute.h"
#include "transport/state/sources.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

struct ImplicitDispersion;
struct WeightedParticles;

// Solute transport as the define phase leaves it: what is read once for a name file. It outlives the passes of the run.
struct Qsl {
  QslFiles files;
  Subgrid subgrid;
  TransportOptions options;
  std::optional<Dk> dk;  // with their switches alone
  std::optional<Dp> dp;
  std::optional<Densities> densities;  // with the IPDL or IPDA file
  Cells<char> IVBAL;                   // with the VBAL file, see WeightedParticles
};

// Solute transport in one pass of the run.
//
// When the flow of a time step is known, it is handed over: `water` and `sources` say what moves, `dispersion` how it
// spreads. Then the step is divided into `moves`. Each of them carries the solute on, lets it enter and leave, react
// and spread, and accounts for it.
//
// Routines that the driver calls take the Transport. Those behind them take the groups that they need, `const` where
// they only read.
struct Transport {
  Transport(const Qsl& qsl, const Grid& grid);
  ~Transport();

  const QslFiles& files;
  Subgrid subgrid;           // where solute moves
  TransportOptions options;  // what the user chose by number

  // In each flow time step:
  Water water;
  Sources sources;
  Dispersion dispersion;
  Moves moves;

  // In each move:
  Solute solute;
  Particles particles;
  std::optional<Dk> dk;  // simple reactions, when their file is listed
  std::optional<Dp> dp;  // double porosity, likewise
  SoluteBudget budget;

  // What one method alone needs, set with that method:
  std::unique_ptr<ImplicitDispersion> implicit;
  std::unique_ptr<WeightedParticles> weighted;

  TransportOutputs outputs;
};

#pragma once
#include <cstdint>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/state/dispersion.h"
#include "transport/state/options.h"
#include "transport/state/sources.h"
#include "transport/state/subgrid.h"
#include "transport/weighted/balance.h"
#include "transport/weighted/late.h"
#include "transport/weighted/overlap.h"

// Particles with weights (MOCWT and MOCWTI).
//
// A particle stands for a volume of water. Where the rock holds solute back, what is sorbed travels along, so the
// volume counts RF times: weight times concentration is all the solute that a particle has. Water that enters a cell
// makes its particles heavier, or new ones; water that leaves makes them lighter. So the particles of a cell weigh as
// much as it holds, its concentration is their solute over their weight, and nothing gets lost.

// Random numbers from 0 to below 1. The same seed gives the same ones.
class RandomNumbers {
 public:
  explicit RandomNumbers(int seed = 0) : seed(static_cast<std::uint32_t>(seed)) {}
  double next() {
    seed = 69069 * seed + 1;
    return (seed >> 8) / 16777216.0;
  }

 private:
  std::uint32_t seed;
};

struct WeightedParticles {
  // ---- From move to move, by cell ----

  Cells<double> CELVOL;    // what the particles of the cell should weigh
  Cells<double> SUMWT;     // what they weigh. Their solute is Particles::SUMMASS
  Cells<double> WTDEFIC;   // water that sinks could not take yet, 0 or below
  Cells<double> MNWDEFIC;  // the same of wells that are open to several layers
  Cells<double> rockLacks;  // what more the rock above the water table should have kept: the particles had too little then
  Cells<int> NPCELL0;      // particles of the cell at the start
  Cells<Real> CCBDCONC;    // the concentration that it is held at, below 0 for none; empty without the CCBD file
  Cells<char> IVBAL;       // 1 where a weak source keeps its volume as a strong one does; empty without the VBAL file

  int emptyCells = 0;  // active cells without particles: NZERO, but C has taken that name
  int NPLAST = 0;      // places in the table of particles at the end of the last move

  // Positions of new particles, with IRAND; faces through which water passes.
  RandomNumbers places, faces{1002};

  // ---- In each flow time step ----

  // Water that crosses the boundary of the subgrid where the flow grid goes on: into the cell and out of it (0 or
  // below), length³/time, and the solute that comes with it, mass/time.
  Cells<double> BDYSRC, BDYSNK, BDYMAS;
  Cells<std::uint8_t> outside;  // the faces where that is so, a bit for each Side
  bool leadsOut(int cell, Side side) const { return outside[cell] >> static_cast<int>(side) & 1; }

  Cells<double> SNKMNW;  // what wells that are open to several layers take before particles move, 0 or below
  Cells<int> IBOUNDOLD;  // status of the cells in the step before

  // A strong source drives away most of the water that flows through its cell. Particles that begin there are replaced
  // when they have left (Particles::ISRCFLAG marks the cells). With ISRCFIX the cell keeps its volume, too: new particles leave it
  // where too few do.
  Cells<char> keepsVolume;

  LateWater accounts;    // of the faces
  Overlap overlap;       // what belongs to a cell and lies beside it
  Cells<double> stored;  // by how much storage changes CELVOL in the step

  // ---- In each move ----

  // Solute that leaves a cell, 0 or below: across the boundary of the subgrid, through the sinks inside, and through
  // wells that are open to several layers.
  Cells<double> SNKMASBDY, SNKMASINT, SNKMASMNW;

  std::vector<CellBalance> cells;
  Cells<double> dues;     // what they should weigh in the end
  Cells<Real> lowest, highest;  // concentrations of their particles

  // The dispersion coefficients, but none to cells with hardly any weight: these take no part in dispersion.
  Dispersion dispersion;

  // Flows out of a cell that take solute along, but those of SNKMNW, 0 or below. With the AGE option evaporated water
  // has its age.
  double carryingSinks(int cell, const Sources& sources, const TransportOptions& options) const {
    return sources.SNKFLO[cell] - SNKMNW[cell] + (options.AGER ? std::min(sources.ETFLOW[cell], 0.0) : 0);
  }

  bool isHeld(int cell) const { return !CCBDCONC.empty() && CCBDCONC[cell] >= 0; }

  // What the particles of a cell should weigh, with the water that it owes. `ahead` is the part of the flow time step that is
  // left.
  double due(int cell, double ahead) const {
    return CELVOL[cell] - ahead * stored[cell] - WTDEFIC[cell] - MNWDEFIC[cell] + rockLacks[cell];
  }

  WeightedParticles(const Subgrid& subgrid, const Cells<char>& IVBAL);
};

// How much of the water of a cell its particles stand for: all of it, if they have no weights.
inline double partThere(const WeightedParticles* w, int cell) { return w ? w->SUMWT[cell] / w->CELVOL[cell] : 1; }

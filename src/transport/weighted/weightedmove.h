#pragma once
#include <vector>

#include "records/units.h"
#include "state/flow.h"
#include "transport/particles/track.h"
#include "transport/transport.h"
#include "transport/weighted/balance.h"
#include "transport/weighted/weighted.h"

// A move of weighted particles, step by step.
//
// Particles travel first. Then the account of each cell is brought in order: water of sources comes in, strong sources
// keep their volume, and sinks take theirs. All that changes weights is written down as a Share for each cell, so that
// the particles need to be visited but twice.
class WeightedMove {
 public:
  WeightedMove(const Flow& flow, Transport& transport, Units& units);
  void run();

 private:
  // ---- ahead.cpp: before particles travel ----
  void bringSourceWater();
  void takeForWells();

  // ---- travel.cpp ----
  enum class Fate { Arrives, Returns, Leaves };
  void travelAll();
  void carry(int ip);
  Fate travel(int ip, Particle& particle, int& last);
  void bookWay(double weight) {
    for (const Step& step : way) w.accounts.carry(step.cell, step.side, weight);
  }
  void arrive(int ip, int from, Particle particle);
  void count(int ip, const Particle& particle) {  // where it is now
    const int n = particle.cell;
    cells[n].SUMWT += particle.PTWT;
    cells[n].SUMMASS += particle.PTWT * particle.PCONC;
    cells[n].see(particle.PCONC);
    ++particles.NPCELL[n];
    if (particle.IPTPND == GROWS) growing[n] = ip;
  }
  void replace(int from, int IPTPND);
  void pullToBoundary(Particle& particle);
  void decay(Particle& particle, int cell);
  void giveBack(int cell, Particle particle);

  // ---- sources.cpp: what comes into the cells ----
  void placeReturned();
  void addSourceWater();
  void replaceOutflow();
  void spreadReturned();
  void mixStrongSources();
  Side drawSide(const std::array<double, 6>& flows, double sum);

  // ---- sinks.cpp: what leaves them ----
  void takeSinks();
  void takeFrom(int cell);
  void bookSinks(int cell, double inside, double across, double taken);
  void shareOut(bool atEnd);

  // ---- catchup.cpp: faces that particles have crossed too late, or too early ----
  void catchUp();

  // ---- mover.cpp: the end of the move ----
  void placeStranded();
  void leaveBehind();
  int receiverOf(int dryCell) const;
  void lump();
  bool isCrowded(int cell) const { return particles.NPCELL[cell] > w.NPCELL0[cell] + 8; }
  void compact();
  void bookDecay();
  void averageCells();

  // To all particles of a cell, or to a new one.
  void giveTo(int cell, double weight, double mass, Share& share) {
    if (particles.NPCELL[cell] > 0) cells[cell].give(weight, mass, particles.NPCELL[cell], share);
    else if (weight > 0) addOne(cell, weight, mass);
  }
  void addOne(int cell, double weight, double mass);  // one particle

  const Flow& flow;
  Transport& t;
  const Subgrid& subgrid;
  const TransportOptions& options;
  const Water& water;
  const Sources& sources;
  const double TIMV;
  const bool decays;  // solute, or it grows older
  Particles& particles;
  WeightedParticles& w;
  Units& units;
  const Tracker tracker;

  // The table of particles: first those that were there at the start; from NP0 to `replaced` those that take the place
  // of others; from `newcomers` on those that don't get the first share.
  const int NP0;
  int replaced = 0, newcomers = 0;

  std::vector<int> light;  // particles that are, in crowded cells, in the end

  // Where strong sources send water, by cell: the particle that it gathers in. Its IPTPND tells.
  static constexpr int GROWS = Particle::AWAY - 1;
  std::vector<int> growing;

  std::vector<CellBalance>& cells;
  std::vector<int> fed, returned;  // cells that get source water, and that get water back
  std::vector<double> ahead;  // by cell: the part of its water that is left to travel; empty when nothing takes any
  int stranded = 0;           // particles found in dry cells
  std::vector<std::pair<int, int>> strandedWays;  // from a dry cell to the one that receives them

  // Faces that the present particle has crossed.
  struct Step {
    int cell;
    Side side;  // at which it has left that
  };
  std::vector<Step> way;
};

#pragma once
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/cells.h"
#include "state/flow.h"
#include "state/followinglevel.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "stress/areal.h"
#include "surface/sfr.h"

// The stage that is asked for by the heads of an iteration.
struct StageSearch {
  double stage = 0, previous = 0;
  int passes = 0;
  bool closed = false;
  enum { Within, Below, Above } solution = Within;  // of the balance: between the bounds or beyond them
};

// Lakes. A lake covers cells of the grid, which are no-flow cells, and has one stage. That follows from its water:
//
//   change of volume = precipitation − evaporation + runoff + streams in − streams out − withdrawal − seepage.
//
// The seepage runs through the lakebed, into or out of the aquifer cells below the lake and beside it.
struct Lak {
  // Where a lake touches a cell of the aquifer.
  struct Interface {
    int cell = 0;
    int lake = 0;
    int type = 0;            // where the lake lies, seen from the cell: see below
    bool deepest = false;    // the lake reaches down to the bottom of the grid: the cell is one of its own
    Real leakance = 0;       // of the lakebed, 1/time
    double conductance = 0;  // length²/time; beside the lake for each unit of height, length/time
    double inAquifer = 0;    // part of its resistance that lies in the aquifer, not in the lakebed
    double bottom = 0;       // elevation of the lakebed; beside the lake that of the cell's bottom
    double top = 0;          // of the cell
    double area = 0;         // that the lake has above the cell

    // The aquifer in this iteration
    int ground = 0;          // the cell that gets the water: the first active one from `cell` downward
    double h = 0;            // its head; the lakebed where there is a dry cell in between
    double C = 0;            // length²/time; 0 where nothing can flow

    double seepage = 0;      // in this time step, out of the lake, length³/time
    bool isBed() const { return type == BELOW; }
  };
  // Where the lake lies: above the cell, or in the column or row beside it.
  static constexpr int COLUMN_BEFORE = 1, NEXT_COLUMN = 2, NEXT_ROW = 3, ROW_BEFORE = 4, BELOW = 6;

  // Where the water of a lake comes from and goes to: length³/time in a time step, length³ since the start.
  struct Flows {
    double precipitation = 0, evaporation = 0, runoff = 0;
    double fromAquifer = 0, toAquifer = 0;
    double fromStreams = 0, toStreams = 0;
    double withdrawal = 0;  // below 0 water is brought to the lake
    double fromLakes = 0;   // over the sills between connected lakes; below 0 to them
    double received() const {
      return precipitation + runoff + fromAquifer + fromStreams + std::max(-withdrawal, 0.) + std::max(fromLakes, 0.);
    }
    double gain() const {
      return received() - evaporation - toAquifer - toStreams - std::max(withdrawal, 0.) + std::min(fromLakes, 0.);
    }
    void add(const Flows& rate, double DELT);  // to volumes
  };

  struct Lake {
    // Read
    double LAKSTGINIT = 0;              // stage at the start of the simulation
    double LAKSSMIN = 0, LAKSSMAX = 0;  // a steady-state stage lies between them
    Real PRECIP = 0, EVAP = 0;          // length/time
    Real RUNOFF = 0;                    // length³/time; below 0 the part of the precipitation that runs off
    Real WITHDRAW = 0;                  // length³/time

    // Where it lies
    std::vector<int> interfaces;                // numbers of its interfaces
    std::vector<int> LAKSEGIN, LAKSEGOUT;  // segments that end in it, and that begin in it
    double LAKBOTTOM = 0;                  // its deepest point
    double LAKAREA = 0;                    // when it is full

    double LAKSTAGE = 0, LAKSTGOLD = 0;  // now, and at the start of the time step
    double LAKVOL = 0, LAKVOLOLD = 0;
    double LAKVOLINIT = 0;
    double supply = 0;       // the most that it can give to streams that ask for it, length³/time
    double share = 1;        // of the seepage that it would lose it has so much to give
    double spilled = 0;      // that it gets from connected lakes, length³/time; below 0 it gives that
    int level = 0;           // the lake whose level it has, mostly itself; 0 while water runs over its sill
    StageSearch search;
    bool outOfBounds = false;  // it balances at no stage between them
    double step = 0;         // by how much the stage moved in this iteration, while its water balances
    double left = 0;         // stage that the last iteration has left
    static constexpr int mostViolations = 10;
    int violations = 0;      // iterations, one after another, out of bounds
    Flows rates, volumes;    // in this time step, since the start

    // Solute, when the run has it
    double LAKCONCINIT = 0;               // concentration at the start of the simulation
    Real CPPT = 0, CRNF = 0, CAUG = 0;    // concentrations of PRECIP, of RUNOFF, of water that is brought to the lake
    double LAKCONC = 0, LAKCONCOLD = 0;   // now, and at the start of the move
    double released = 0;                  // concentration of the water that leaves it in this move
    double residue = 0;  // solute beyond LAKCONC · volume: on the bed of a dry lake, or what came otherwise than foreseen

    double conductance = 0;  // of all its interfaces
    bool exists() const { return LAKAREA > 0; }  // in this stress period
    bool isDry() const { return LAKSTAGE - LAKBOTTOM < 1e-7; }
  };

  // Lakes that spill into each other: sublakes around a center lake, each with a sill between the two.
  struct System {
    int center = 0;
    struct Sublake { int lake = 0; Real LAKSILL = 0; };
    std::vector<Sublake> sublakes;
  };

  // A level that follows the heads while the solver looks for them: that of a lake, or of several.
  struct Level {
    std::vector<int> lakes;
    struct Face { int number; double conductance; };  // interfaces through which the water moves
    std::vector<Face> faces;
    double stiffness = 0;  // what the lakes lose for each unit that it rises, length²/time
    double floor = -INFINITY;  // the next bed or sill below: there the balance of the lakes becomes another one
  };

  int IN = 0;             // unit of the package's file
  bool FREEFLAG = false;  // it is in free form
  bool solute = false;    // lakes have concentrations
  int NLAKES = 0;
  int CBUNIT = 0;         // above 0 the seepage is saved there; below 0 it is printed
  Real THETA = 0;         // weight of the stage at the end of a transient time step; the rest is that of its start
  int NSSITR = 0;         // iterations of the stage
  Real SSCNCR = 0;        // and their closure
  Real SURFDEPTH = 0;     // height of the undulations of the lakebed

  Numbered<Lake> lakes;
  std::vector<Interface> interfaces;
  std::vector<System> systems;
  std::vector<Level> levels;        // of this iteration
  bool configured = false;          // some stress period had lakes
  int LAKPRTFLAG = 0;               // above 0 the budgets of the lakes are not printed in this stress period

  double weight(const Time& time) const { return time.steady() ? 1 : THETA; }
};

// ---- Phases. `sfr` is null where there are no streams. ----

// Nothing when the file says that there are no lakes. `solute` tells that the run has solute transport.
std::unique_ptr<Lak> GWF1LAK3ALP(int IN, bool FREEFLAG, bool solute, const Grid& grid, const Time& time, Space& space,
                                 Units& units);
void GWF1LAK3RPS(Lak& lak, const FlowPackage& flowPackage, const Time& time, const Flow& flow, Units& units);
// Finds out which segments begin and end in which lake.
void GWF1LAK3SFR2RPS(Lak& lak, const Sfr& sfr, Units& units);
void GWF1LAK3AD(Lak& lak, Sfr* sfr, const Time& time);
// Where a lake stands above the cells of the aquifer, nothing reaches the highest active one from the air.
void SGWF1LAK3FLAG(const Lak& lak, ArealPackage& package, const Grid& grid);
void GWF1LAK3FM(Lak& lak, const Sfr* sfr, const Grid& grid, const Time& time, Flow& flow);
void learn(Lak& lak, Sfr* sfr);  // the next equations begin with these stages
void tellStages(Lak& lak, int KOUTER, Units& units);  // once an iteration
// What the stages answer to small changes, once a time step is solved.
std::vector<FollowingLevel> followingLevels(Lak& lak, const Sfr* sfr, const Grid& grid, const Time& time, const Flow& flow);
// Whether lakes, streams and aquifer agree, as far as the solver's HCLOSE and SSCNCR ask for it.
bool lakesAtRest(const Lak& lak, const Sfr* sfr, double HCLOSE);
// A steady-state lake has found no stage within its bounds for many iterations.
bool isBeyondBounds(const Lak& lak);
void tellBeyondBounds(const Lak& lak, Units& units);
std::string whatIsOpen(const Lak& lak, const Sfr* sfr, double HCLOSE);  // when a time step ends before they do
// BUDPRFLAG: the budget table is printed in this time step.
void GWF1LAK3BD(Lak& lak, const Sfr* sfr, bool BUDPRFLAG, const Grid& grid, const Time& time, Flow& flow,
                Budget& budget, Units& units);

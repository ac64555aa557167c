#pragma once
#include <memory>
#include <span>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/cells.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/inflow.h"
#include "state/space.h"
#include "state/time.h"
#include "stress/streamleaps.h"
#include "surface/channel.h"
#include "surface/unsaturated.h"
#include "util/parameters.h"

// Streamflow routing. A stream network is made of segments, each a row of reaches, one reach to a cell. Water enters a
// segment at its upper end: as a given inflow, as all that its tributaries bring, or as a diversion from another
// segment or a lake. In every reach
//
//   outflow = inflow + runoff + precipitation − evaporation − leakage,
//
// the mean of inflow and outflow tells how deep the water is, and its stage drives the leakage into the cell below.
// Where the water table lies deep, the leakage can be tracked on its way down through unsaturated ground.
struct Sfr {
  struct Reach {
    int cell = 0;                 // as the user places it
    int segment = 0, number = 0;  // its segment, and its number there, from 1 at the upper end

    // The bed
    Real length = 0, slope = 0;
    Real top = 0, thickness = 0, K = 0;  // elevation; conductivity, length/time
    Real WIDTH = 0, DEPTH = 0;           // where they are given
    double bottom() const { return double{top} - thickness; }

    // The water, as it was routed last. Flows are in length³/time.
    double depth = 0, width = 0, stage = 0;
    double root = 1;         // cube root of the depth
    double conductance = 0;  // of the wetted bed, length²/time
    double inflow = 0, runoff = 0, precipitation = 0, evaporation = 0;  // runoff below 0 is taken out of the stream
    double leakage = 0;                                                 // out of the stream; below 0 into it
    double outflow = 0;
    double COUT = 0;  // concentration of the water that leaves it, when the run has solutes

    // What the last iteration has left: the search for the depth begins there.
    struct Left { double stage = 0, root = 1; } left;
    Swing drying{.down = true};

    // The aquifer
    int ground = 0;        // the cell it exchanges water with: the first active one from `cell` downward
    double intoCell = 0;   // what that cell gets: the leakage, unless there is unsaturated ground in between
    Inflow lost;                // the leakage as the cell's equation has it: `rate` at the head `level`
    double headDifference = 0;  // that drives the leakage; 0 where there can't be any
    double gradient() const { return headDifference / thickness; }

    // Unsaturated ground between the bed and the water table. It is looked at in subcells side by side.
    struct Subcell {
      double width = 0;
      double infiltration = 0;  // length/time
      Waves waves;
      double storage = 0;       // length³
    };
    Soil soil;
    double THINIT = 0;              // water content at the start of the simulation
    std::vector<Subcell> subcells;  // none where leakage reaches the aquifer at once
    double recharge = 0, storageChange = 0;  // of all subcells in this time step, length³/time
    double storage() const {
      double sum = 0;
      for (const Subcell& c : subcells) sum += c.storage;
      return sum;
    }
  };

  // What the file says of a segment.
  struct SegmentRecord {
    int NSEG = 0;
    int SEGOUTTO = 0;    // segment that gets its outflow; below 0 a lake, 0 none
    int SEGDIVFROM = 0;  // segment that it is diverted from; below 0 a lake, 0 none
    int IPRIOR = 0;      // how much a diversion takes from its source: see divertedFlow
    Real QINFLOW = 0, QRUNOFF = 0;       // length³/time
    Real QETSTREAM = 0, QPPTSTREAM = 0;  // length/time
    Real SEGCONCIN = 0, SEGCONCRUN = 0, SEGCONCPPT = 0;  // concentrations of QINFLOW, QRUNOFF and QPPTSTREAM
    Channel channel;
    struct End {
      Real BEDK = 0, BEDTHK = 0, BEDTOP = 0, WIDTH = 0, DEPTH = 0;
      Real THSAT = 0, THINIT = 0, BCEPS = 0, UZK = 0;
    } up, down;
  };
  struct Segment : SegmentRecord {
    std::span<Reach> reaches;      // downstream
    double length = 0;
    int ISEGDEF = 0;               // records that described it in this stress period
    std::vector<int> tributaries;  // numbers of segments
    std::vector<int> diversions;
    double diverted = 0;           // what it got from the segment it is diverted from
    bool refused = false;          // it wants all or nothing, and more than its source has: it gets nothing
    Swing refusal;
    double outflow = 0;            // what leaves it at its lower end, without what is diverted there
    struct Left { double diverted = 0, outflow = 0; } left;  // by the last iteration: water can run in a circle

    // From the lake in which it begins. The lake package says what there is, the streams take one or the other.
    double lakeSupply = 0;         // the most that the lake can give in this time step
    double LAKSPECOUT = 0;         // of that, what QINFLOW asks for
    double LAKSTAGEOUT = 0;        // what runs over the outlet while QINFLOW asks for nothing

    bool headwater() const { return SEGDIVFROM == 0 && tributaries.empty(); }
    double SEGCOUT() const { return reaches.back().COUT; }
  };

  int IN = 0;                      // unit of the package's file
  int NSTRM = 0, NSS = 0;          // reaches, segments
  int NSFRPAR = 0, NPARSEG = 0;    // named parameters, and the segment records that they have together
  Real MANNCONST = 0;              // constant of Manning's equation: 1 for meters and seconds
  Real DLEAK = 0;                  // closure of the leakage of a reach
  int SFRCBCUNIT = 0;              // above 0 the leakage is saved there; -1 prints the reaches
  int SFROUTUNIT = 0;              // above 0 the reaches are printed there; below 0 their outflows are saved there
  int ISFROPT = 0;                 // 1 to 3 give the bed by reach, 0, 4 and 5 by segment; 2 to 5 have soils, too
  bool solute = false;             // segments have concentrations
  bool lakes = false;              // the run has a file of lakes
  bool UZACTIVE = false;           // leakage is tracked through unsaturated ground
  int NTRAILWAVES = 0;             // waves that one fall of the infiltration makes
  int NUZCELLS = 0;                // subcells beneath a cross section
  int NWAVESETS = 0;               // times NTRAILWAVES: waves that a subcell can have

  std::vector<Reach> reaches;      // those of a segment one after another, downstream
  Numbered<Segment> segments;
  std::vector<int> order;          // segments in the order in which water runs
  std::vector<SegmentRecord> defined;  // those of parameters; the first has number NSS + 1

  // Reaches without a depth in this iteration, and the last two steps of the search for it.
  struct Unclosed { int segment, number; double step, previous; };
  std::vector<Unclosed> unclosed;

  // Of the stress period
  int NSEGREC = 0, INPRTFLG = 0, OUTPRTFLG = 0;

  // Unsaturated ground beneath all streams: what came in from above, what stayed, what reached the water table.
  struct Unsaturated {
    double infiltration = 0, storage = 0, recharge = 0;
    void add(const Unsaturated& rate, double DELT) {
      infiltration += rate.infiltration * DELT;
      storage += rate.storage * DELT;
      recharge += rate.recharge * DELT;
    }
  };
  Unsaturated volumes, rates;      // since the start of the simulation; in this time step
};

// ---- Phases ----

// Nothing when the file says that there are no streams. `lakes` tells that the lake package is in use, `solute` that the
// run has solute transport.
std::unique_ptr<Sfr> GWF1SFR2AL(int IN, bool lakes, bool solute, Space& space, Units& units);
void GWF1SFR2RPPA(Sfr& sfr, const FlowPackage& flowPackage, bool HUF, const Time& time, int ITERP, const Flow& flow,
                  Parameters& parameters, Units& units);
void GWF1SFR2RPSS(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow, Parameters& parameters, Units& units);
// Stops a run that asks for sensitivities which streams can't give. IESTLIST has the positions of their parameters.
void GWF1SFR2SEN(const Sfr& sfr, const Parameters& parameters, std::span<const int> IESTLIST, Units& units);
void GWF1SFR2AD(Sfr& sfr);
void GWF1SFR2FM(Sfr& sfr, const Grid& grid, const Time& time, Flow& flow);
void learn(Sfr& sfr, const Flow& flow, Units& units);  // once an iteration: the next one begins with what the streams carried
// BUDPRFLAG: the budget table is printed in this time step.
void GWF1SFR2BD(Sfr& sfr, bool BUDPRFLAG, const Grid& grid, const Time& time, const Flow& flow, Budget& budget,
                int& NOTICECOUNT, Units& units);

// ---- For lakes and gages ----

// Stops a run whose segments name lakes that aren't among the NLAKES there are. Once in a stress period.
void requireLakes(const Sfr& sfr, int NLAKES, Units& units);

// What runs from a lake with the given stage into a segment, and how that grows with the stage.
struct LakeOutflow { double flow = 0, slope = 0; };
LakeOutflow lakeOutflow(const Sfr& sfr, const Sfr::Segment& segment, double stage);

// Mean water content of the unsaturated ground beneath a reach, in 20 layers from the bed down to the water table: in
// all subcells, and in the first one.
struct WaterContent { double depth, theta, first; };
std::vector<WaterContent> waterContents(const Sfr::Reach& reach);

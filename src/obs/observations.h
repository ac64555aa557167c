#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "obs/weights.h"
#include "records/units.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"

// What was measured, and what the model gives in its place.
//
// All observations stand in one list: heads first, then the flows through drains, rivers, general-head boundaries,
// streams, constant-head cells and drains with return flow, and last the places where particles were found. Users count
// them from 1 in this order, the source from 0. The measured side is read once and never changes; what a simulation
// makes of it is in SimulatedValues, which every pass begins anew.

// When an observation was made: between the ends of two time steps. Steps count through all periods from 1; step 0 is
// the start of the simulation.
struct ObservationTime {
  int OBSSTEP = 0;     // the step before
  double OBSFRAC = 0;  // how far the next one had come, 0 to 1; 0 when the value is that of the end of OBSSTEP
  Real OBSTIME = -1;   // since the start of the simulation

  // The part that the end of a time step has in the observed value.
  double weightOf(int step) const { return step == OBSSTEP ? 1 - OBSFRAC : step == OBSSTEP + 1 ? OBSFRAC : 0; }
  int lastStep() const { return OBSFRAC > 0 ? OBSSTEP + 1 : OBSSTEP; }  // when its value is complete
};

// Finds the time step of an observation that was made TOFFSET after the start of period IREFSP. A flow within the first
// step of the simulation is that of its end, since there is none before.
ObservationTime UOBSTI(const std::string& OBSNAM, int IREFSP, double TOFFSET, bool isFlow, const Time& time, int IOUT,
                       Units& units);

struct Observation {
  std::string OBSNAM;  // 12 characters
  Real OBSVAL = 0;     // as measured
  int PLOTSYM = 0;
  ObservationTime when;
};

// The parts that a cell and its neighbours have in the value at a place between their middles.
struct HeadWeights {
  int HOBROWDIR = 0, HOBCOLDIR = 0;  // the neighbouring row and column: -1, 1, or 0 for none
  double cell = 0.25, byColumn = 0.25, byRow = 0.25, diagonal = 0.25;
};

struct HeadObservation {
  struct Part {
    int layer;
    Real proportion;
  };
  std::vector<Part> layers;  // one, unless the well is open to several
  bool isMultilayer = false;
  int row = 0, column = 0;
  Real ROFF = 0, COFF = 0;  // from the middle of the cell, as parts of its size; up with the row and the column
  HeadWeights weights;      // while no cell is dry
  int reference = -1;       // the observation from which a change of head is counted, -1 for a head
  Real OBSWT = 1;           // weight: 1 / variance
};

enum class BoundaryKind { Drain, River, GeneralHead, Stream, ConstantHead, ReturnDrain };

// Cells of one boundary whose flows were measured together.
struct FlowGroup {
  struct Part {
    Place place;  // of a stream: layer is the segment, row the reach
    Real factor;  // the part of its flow that counts
  };
  BoundaryKind boundary;
  int first = 0, count = 0;  // its observations in the combined list
  std::vector<Part> cells;
};

// An input file of flows.
struct FlowFile {
  BoundaryKind boundary;
  int IN = 0;
  int groups = 0, cells = 0, flows = 0;  // how many it has, by its first record
  bool IOWTQ = false;                    // it gives a full covariance matrix
  int OBSFIRST = 0, count = 0;           // its observations in the combined list
};

struct Paths;

struct Observations {
  Observations();
  ~Observations();

  std::string OUTBASE = "NONE";  // data sets have this name and a suffix; NONE for no data sets
  int OBSSCALE = 0;              // below 0 composite, 0 unscaled, 1 dimensionless, 2 one-percent sensitivities, 3 both
  bool OBSALLFILES = false;      // the extended set of data sets
  int PARVALUNIT = 0;            // file of parameter values, of which estimation makes a table; 0 without one
  bool writesDataSets() const { return OUTBASE != "NONE"; }

  int HOB = 0;  // unit of the head observations, 0 without them
  int NH = 0, MOBS = 0, MAXM = 0;
  std::vector<FlowFile> flowFiles;
  long NADV = 0;                                        // coordinates of places on the paths of particles
  long NQ() const { return total(&FlowFile::groups); }  // of all files together
  long NQC() const { return total(&FlowFile::cells); }
  long NQT() const { return total(&FlowFile::flows); }
  int ND() const { return static_cast<int>(list.size()); }
  int NDMH() const { return ND() - NH; }  // all but the heads

  std::vector<Observation> list;
  std::vector<HeadObservation> heads;  // the first NH of the list
  std::vector<FlowGroup> flowGroups;
  std::unique_ptr<Paths> paths;  // of particles, when some were found
  WeightMatrix weights;          // of all that aren't heads
  // What the space report counts for sensitivities and estimation, as if a forward run had one of each.
  struct Estimation {
    bool isOn = false;
    long MAXITER = 1, NPLIST = 1, prior = 0;  // iterations, listed parameters, and what is known of them before
  } estimation;
  int IPRN = 0;                  // print code of the weight matrix, that of the file read last; below 0 not shown
  int OBSLASTSTEP = 0;           // the last time step that an observation needs

 private:
  long total(int FlowFile::*count) const {
    long sum = 0;
    for (const FlowFile& f : flowFiles) sum += f.*count;
    return sum;
  }
};

// Adds an observation, and makes OBSLASTSTEP follow.
void addObservation(const Observation& o, Observations& obs);

// What one simulation gives for the observations.
struct SimulatedValues {
  explicit SimulatedValues(const Observations& obs);

  std::vector<double> OBSSIM;        // a change of head is a head until its reference is known, too
  std::vector<bool> omitted;         // the model can't say: cells are dry
  std::vector<double> highest;       // by head observation: it is below this when its cell is dry
  std::vector<HeadWeights> weights;  // by head observation
  std::vector<bool> changed;         // these weights leave out neighbours that are dry
  // By group of flows: the places of its cells in the list of their package, as they were found in this time step.
  std::vector<std::vector<int>> entries;
  int omittedHeads = 0;
};

// What the simulated values change with the value of each estimated parameter; with its logarithm where that is estimated.
struct ObservationSensitivities {
  int NPE = 0;                 // parameters
  std::vector<double> values;  // observation after observation
  std::vector<double> open;    // by parameter: so much can be wrong of what a head changes with its value
  ObservationSensitivities() = default;
  ObservationSensitivities(int NPE, int ND)
      : NPE(NPE), values(static_cast<std::size_t>(NPE) * static_cast<std::size_t>(ND)), open(static_cast<std::size_t>(NPE)) {}
  double& operator()(int parameter, int observation) { return values[static_cast<std::size_t>(observation) * NPE + parameter]; }
  double operator()(int parameter, int observation) const {
    return values[static_cast<std::size_t>(observation) * NPE + parameter];
  }
};

// Data sets: files whose name is OUTBASE and a suffix. Returns the unit, the first free one from `from` on, or 0 when
// the file can't be written. A file that the run uses already is left alone.
int openDataSet(const Observations& obs, std::string_view suffix, int from, Units& units);

// ---- The process as a whole ----

std::unique_ptr<Observations> OBS1BAS6AL(int IN, bool sensitivities, Units& units);
// Counts what the packages before it in the file have declared; `before` is the space that was taken without
// observations.
void OBS1BAS6AC(const Observations& obs, const Space& before, Space& space, Units& units);
void OBS1BAS6CK(const Observations& obs, Units& units);
void SOBS1BAS6WCM(Observations& obs, Units& units);  // variances become weights
void writeWeights(const Observations& obs, Units& units);  // "._wt", of the extended set

#pragma once
#include <memory>
#include <string>
#include <vector>

#include "driver/basic.h"
#include "driver/namefile.h"
#include "driver/outputcontrol.h"
#include "driver/runstamps.h"
#include "flow/flowpackage.h"
#include "records/units.h"
#include "solvers/solver.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

struct Lpf;
struct Huf;
struct Wel;
struct Drn;
struct Riv;
struct Evt;
struct Ghb;
struct Rch;
struct Fhb;
struct Res;
struct Str;
struct Sfr;
struct Lak;
struct Gage;
struct Chd;
struct Hfb;
struct Ets;
struct Drt;
struct Ibs;
struct Sub;
struct Swt;
struct Mnw1;
struct Mnw2;
struct Mnwi;
struct Brq;
struct Hyd;
struct Lmt;
struct Sip;
struct De4;
struct Sor;
struct Pcg;
struct Qsl;
struct Transport;

struct Answers;
struct Observations;
struct SimulatedValues;
struct Residuals;
struct Sen;
struct HeadSensitivities;
struct Pes;

struct Run;

// All that one simulation of the model makes, from its first stress period to the last. A run that estimates parameters
// simulates the model again and again, each time with a new Pass, so that nothing reaches from one into the next.
struct Pass {
  Pass(const Run& run, int ITERP);
  ~Pass();

  const int ITERP;  // number of the pass, from 1
  Time time;        // as the run read it; here it advances
  Space space;      // what the run counted, and then the packages below
  Flow flow;
  Budget budget;
  Basic basic;
  OutputControl output;
  bool hasVariableHeads = false;  // the model does, as far as its user knows
  std::vector<bool> noFlow;       // by cell: it is a no-flow cell from the start, and no dry one

  std::unique_ptr<Easing> easing;  // of this time step's equation, once heads had to be searched for
  std::unique_ptr<FlowPackage> flowPackage;  // the layer flow package, of which there is always one

  // Packages: in the pass when their pointer is set.
  std::unique_ptr<Wel> wel;
  std::unique_ptr<Drn> drn;
  std::unique_ptr<Riv> riv;
  std::unique_ptr<Evt> evt;
  std::unique_ptr<Ghb> ghb;
  std::unique_ptr<Rch> rch;
  std::unique_ptr<Fhb> fhb;
  std::unique_ptr<Res> res;
  std::unique_ptr<Str> str;
  std::unique_ptr<Sfr> sfr;
  std::unique_ptr<Lak> lak;
  std::unique_ptr<Gage> gage;
  std::unique_ptr<Chd> chd;
  std::unique_ptr<Hfb> hfb;
  std::unique_ptr<Ets> ets;
  std::unique_ptr<Drt> drt;
  std::unique_ptr<Ibs> ibs;
  std::unique_ptr<Sub> sub;
  std::unique_ptr<Swt> swt;
  std::unique_ptr<Mnw1> mnw1;
  std::unique_ptr<Mnw2> mnw2;
  std::unique_ptr<Mnwi> mnwi;
  std::unique_ptr<Brq> brq;
  std::unique_ptr<Hyd> hyd;
  std::unique_ptr<Lmt> lmt;
  std::unique_ptr<Transport> transport;

  // What this simulation gives for the observations: in use when the run has them.
  std::unique_ptr<SimulatedValues> simulated;
  std::unique_ptr<Residuals> residuals;              // after its last time step
  std::unique_ptr<HeadSensitivities> sensitivities;  // when the pass computes them
  std::unique_ptr<Answers> answers;                  // and what follows the heads then
  bool headsConverged = true;  // in all time steps so far; a run that estimates parameters goes on without
};

// Everything that belongs to one name file. A new Run for each, so that nothing reaches from one model into the next.
struct Run {
  explicit Run(Units& units);
  ~Run();

  Units& units;
  NameFile names;
  Clock::time_point start = Clock::now();
  int NOTICECOUNT = 0;
  Grid grid;
  Time time;  // the stress periods; see Pass for where the simulation stands
  Parameters parameters;
  Space space;

  // Packages that are read once: in the run when their pointer is set. Each pass makes its flow package of the one that is
  // here; when there is but one pass, it takes that itself.
  std::unique_ptr<Lpf> lpf;
  std::unique_ptr<Huf> huf;
  std::unique_ptr<Sip> sip;
  std::unique_ptr<De4> de4;
  std::unique_ptr<Sor> sor;
  std::unique_ptr<Pcg> pcg;
  std::unique_ptr<Qsl> qsl;
  std::vector<Solver*> solvers;  // those in use, usually one; each outer iteration calls them in this order

  std::unique_ptr<Observations> observations;  // what was measured, when the run has observations
  std::unique_ptr<Sen> sen;  // the parameters whose sensitivities are asked for, or whose values are replaced
  std::unique_ptr<Pes> pes;  // when they are estimated

  std::unique_ptr<Pass> pass;  // the present one
  bool severalPasses = false;   // so what has been read has to be kept
};

// Runs the model that a name file describes, from its first line to the end of the last time step.
void simulate(const std::string& nameFile, Units& units);

/*
 * Sets up what belongs to the run as a whole: grid and time, flow packages, solvers, parameters
 * and observations. Names, grid and time come first, as the rest needs them, and packages take
 * their space before they read their data. Calls use what earlier ones left in Run, so their order
 * matters: observations, for instance, are counted before PES1BAS6RP is told their number.
 */
#include "driver/global.h"
#include "driver/phases.h"
#include "driver/solute.h"
#include "flow/huf.h"
#include "flow/lpf.h"
#include "obs/observations.h"
#include "sen/pes.h"
#include "sen/sen.h"
#include "solvers/de4.h"
#include "solvers/lmg.h"
#include "solvers/pcg.h"
#include "solvers/sip.h"
#include "solvers/sor.h"
#include "transport/transport.h"

Run::Run(Units& units) : units(units) {}
Run::~Run() = default;

namespace {

// Lists the solvers in use. Several of them share one limit of outer iterations, the one that was read last: DE4's,
// when it is among them. SOR and PCG report it when they read their second record.
void gatherSolvers(Run& r) {
  for (Solver* s : std::initializer_list<Solver*>{r.sip.get(), r.de4.get(), r.sor.get(), r.pcg.get()})
    if (s) r.solvers.push_back(s);
  // The list runs SIP, DE4, SOR, PCG, so without DE4 its last entry is the solver whose input was
  // read last.
  const int MXITER = r.de4 ? r.de4->MXITER : r.solvers.back()->MXITER;
  for (Solver* s : r.solvers) s->MXITER = MXITER;
}

}  // namespace

void define(Run& r) {
  Units& units = r.units;
  GLO1BAS6DF(r.start, r.names, r.grid, r.time, units);
  defineSolute(r);
  GLO1BAS6AL(r.names, r.grid, r.parameters, r.space, units);
  USPACEGX(r.space, units);
  GLO1BAS6RP(r.names, r.grid, r.time, r.parameters, units);

  const bool FREEFLAG = r.names.FREEFLAG;
  // A unit of 0 means that there is no such package. Its pointer then stays null, which the later
  // steps test.
  if (int IN = r.names.unit("LPF"))
    r.lpf = GWF1LPF1AL(IN, r.grid, r.time, r.names.unit("SEN") > 0, r.space, units);
  if (int IN = r.names.unit("HUF2")) {
    r.huf = GWF1HUF2AL(IN, r.grid, r.time, r.space, units);
    GWF1HUF2LVDA1AL(*r.huf, r.names.unit("LVDA"), r.space, units);
    GWF1HUF2KDEP1AL(*r.huf, r.names.unit("KDEP"), r.space, units);
  }
  if (int IN = r.names.unit("SIP")) r.sip = SIP5AL(IN, r.grid, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("DE4")) r.de4 = DE45AL(IN, r.grid, r.space, units);
  if (int IN = r.names.unit("SOR")) r.sor = SOR5AL(IN, r.grid, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("PCG")) r.pcg = PCG2AL(IN, r.grid, FREEFLAG, r.space, units);
  if (r.names.unit("LMG")) LMGAL(units);
  if (int IN = r.names.unit("SEN")) r.sen = SEN1BAS6AL(IN, r.names.unit("PES") > 0, r.grid, r.time, r.space, units);
  // PES counts only where SEN estimates; otherwise r.pes stays null, and the run isn't marked for
  // several passes.
  if (int IN = r.names.unit("PES"); IN && r.sen->estimates) r.pes = PES1BAS6AL(IN, r.sen->NPLIST, r.space, units);
  r.severalPasses = r.pes != nullptr;
  countSolute(r);
  countObservations(r);
  // Space for the sensitivities is counted only if they are computed and IUHEAD is 0 or less.
  const bool inMemory = r.sen && r.sen->computes() && r.sen->IUHEAD <= 0;
  USPACEX(r.space, inMemory ? Space::elements(r.sen->MXSEN, r.grid.nodes()) : 0, units);
  if (r.sen) SEN1BAS6RP(*r.sen, r.parameters, units);
  if (r.pes) {
    const Observations& obs = *r.observations;
    PES1BAS6RP(*r.pes, *r.sen, r.parameters, static_cast<int>(obs.NH + obs.NQT() + obs.NADV), units);
    if (!r.pes->IPES) r.sen->ISENALL = -1;  // sets of values are simulated, nothing more
  }
  readObservations(r);
  if (r.sip) SIP5RP(*r.sip, FREEFLAG, units);
  if (r.de4) DE45RP(*r.de4, units);
  // SOR and PCG report the shared limit as they read on below, so it has to be settled here, once
  // all solvers exist.
  gatherSolvers(r);
  if (r.sor) SOR5RP(*r.sor, FREEFLAG, units);
  if (r.pcg) PCG2RP(*r.pcg, r.grid, FREEFLAG, units);
  if (r.sen && r.sen->computes()) {
    const bool wholePeriods = r.names.unit("CHD") > 0 || r.names.unit("RES") > 0;
    SEN1BAS6MS(*r.sen, r.parameters, *r.solvers.back(), r.de4 != nullptr, r.observations.get(), wholePeriods, r.time,
               r.NOTICECOUNT, units);
  }
  if (r.lpf) GWF1LPF1RPGD(*r.lpf, r.grid, r.time, r.parameters, units);
  // Only the parameters in IESTLIST are held to this, and only once GWF1LPF1RPGD has read the
  // package's data.
  if (r.lpf && r.sen)
    for (int i : r.sen->IESTLIST) requireHarmonicMean(*r.lpf, r.parameters.table[i], r.parameters, units);
  if (r.huf) {
    GWF1HUF2RPGD(*r.huf, r.parameters, units);
    GWF1HUF2LVDA1RPGD(*r.huf, r.sen && r.sen->computes(), r.parameters, units);
    GWF1HUF2KDEP1RPGD(*r.huf, r.parameters, units);
    readPathsInUnits(r);
  }
}

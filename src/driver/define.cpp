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
  if (int IN = r.names.unit("LPF")) r.lpf = GWF1LPF1AL(IN, r.grid, r.time, r.space, units);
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
  countSolute(r);
  countObservations(r);
  USPACEX(r.space, units);
  readObservations(r);
  if (r.sip) SIP5RP(*r.sip, FREEFLAG, units);
  if (r.de4) DE45RP(*r.de4, units);
  gatherSolvers(r);
  if (r.sor) SOR5RP(*r.sor, FREEFLAG, units);
  if (r.pcg) PCG2RP(*r.pcg, r.grid, FREEFLAG, units);
  if (r.lpf) GWF1LPF1RPGD(*r.lpf, r.grid, r.time, r.parameters, units);
  if (r.huf) {
    GWF1HUF2RPGD(*r.huf, r.parameters, units);
    GWF1HUF2LVDA1RPGD(*r.huf, r.names.unit("SEN") > 0, r.parameters, units);
    GWF1HUF2KDEP1RPGD(*r.huf, r.parameters, units);
    readPathsInUnits(r);
  }
}

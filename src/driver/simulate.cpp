// The order of a whole run, from top to bottom: define → pass → stress period → time step → iterate → budget → output.
// The order in which packages are called differs from phase to phase, and each order is meant.

#include "driver/global.h"
#include "driver/output.h"
#include "driver/run.h"
#include "flow/bcf.h"
#include "flow/lpf.h"
#include "solvers/de4.h"
#include "solvers/lmg.h"
#include "solvers/pcg.h"
#include "solvers/sip.h"
#include "solvers/sor.h"
#include "stress/chd.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/fhb.h"
#include "stress/ghb.h"
#include "stress/hfb.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "stress/wel.h"

Run::Run(Units& units) : units(units) {}
Run::~Run() = default;

const FlowPackage* Run::flowPackage() const {
  if (bcf) return bcf.get();
  return lpf.get();
}

namespace {

// Lists the solvers in use. Several of them share one limit of outer iterations, the one that was read last: DE4's,
// when it is among them. SOR and PCG report it when they read their second record.
void gatherSolvers(Run& r) {
  for (Solver* s : std::initializer_list<Solver*>{r.sip.get(), r.de4.get(), r.sor.get(), r.pcg.get()})
    if (s) r.solvers.push_back(s);
  const int MXITER = r.de4 ? r.de4->MXITER : r.solvers.back()->MXITER;
  for (Solver* s : r.solvers) s->MXITER = MXITER;
}

// What is read once for a name file and holds for all passes.
void define(Run& r) {
  Units& units = r.units;
  GLO1BAS6DF(r.start, r.names, r.grid, r.time, units);
  GLO1BAS6AL(r.names, r.grid, r.parameters, r.space, units);
  r.flow = Flow(r.grid);
  r.budget.BUFF = r.grid.cells<Real>();
  USPACEGX(r.space, units);
  GLO1BAS6RP(r.names, r.grid, r.time, r.parameters, units);

  const bool FREEFLAG = r.names.FREEFLAG;
  if (int IN = r.names.unit("LPF")) r.lpf = GWF1LPF1AL(IN, r.grid, r.time, r.space, units);
  if (int IN = r.names.unit("SIP")) r.sip = SIP5AL(IN, r.grid, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("DE4")) r.de4 = DE45AL(IN, r.grid, r.space, units);
  if (int IN = r.names.unit("SOR")) r.sor = SOR5AL(IN, r.grid, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("PCG")) r.pcg = PCG2AL(IN, r.grid, FREEFLAG, r.space, units);
  if (r.names.unit("LMG")) LMGAL(units);
  USPACEX(r.space, units);
  if (r.sip) SIP5RP(*r.sip, FREEFLAG, units);
  if (r.de4) DE45RP(*r.de4, units);
  gatherSolvers(r);
  if (r.sor) SOR5RP(*r.sor, FREEFLAG, units);
  if (r.pcg) PCG2RP(*r.pcg, r.grid, FREEFLAG, units);
  if (r.lpf) GWF1LPF1RPGD(*r.lpf, r.grid, r.time, r.parameters, units);
}

// What every pass of the run reads anew: cell status, starting heads, and the packages' data that hold for all periods.
void preparePass(Run& r, int ITERP) {
  Units& units = r.units;
  GWF1BAS6AL(r.basic, r.names, r.grid, r.time, r.flow, r.space, units);
  const bool FREEFLAG = r.names.FREEFLAG;
  if (int IN = r.names.unit("BCF6")) r.bcf = GWF1BCF6AL(IN, FREEFLAG, r.grid, r.time, r.space, units);
  if (int IN = r.names.unit("WEL")) r.wel = GWF1WEL6AL(IN, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("DRN")) r.drn = GWF1DRN6AL(IN, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("RIV")) r.riv = GWF1RIV6AL(IN, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("EVT")) r.evt = GWF1EVT6AL(IN, FREEFLAG, r.grid, r.space, units);
  if (int IN = r.names.unit("GHB")) r.ghb = GWF1GHB6AL(IN, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("RCH")) r.rch = GWF1RCH6AL(IN, FREEFLAG, r.grid, r.space, units);
  if (int IN = r.names.unit("FHB")) r.fhb = GWF1FHB1AL(IN, r.time, r.space, units);
  if (int IN = r.names.unit("STR")) r.str = GWF1STR6AL(IN, r.space, units);
  if (int IN = r.names.unit("CHD")) r.chd = GWF1CHD6AL(IN, FREEFLAG, r.space, units);
  if (int IN = r.names.unit("RES")) r.res = GWF1RES1AL(IN, r.grid, r.space, units);
  if (int IN = r.names.unit("HFB6")) r.hfb = GWF1HFB6AL(IN, r.space, units);
  if (int IN = r.names.unit("ETS")) r.ets = GWF1ETS1ALP(IN, FREEFLAG, r.grid, r.space, units);
  if (int IN = r.names.unit("DRT")) r.drt = GWF1DRT1AL(IN, FREEFLAG, r.space, units);
  USPACERX(r.space, units);
  if (units.ERRFLAG > 0) UERRSTOP(units);

  GWF1BAS6RP(r.basic, r.names, r.grid, r.time, r.flow, r.budget, r.output, units);
  if (r.bcf) GWF1BCF6RP(*r.bcf, r.grid, r.time, r.flow, units);
  units.forgetLastRead();
  if (r.lpf) GWF1LPF1RPPA(*r.lpf, r.grid, r.time, r.parameters, ITERP, r.flow, units);
  if (r.wel) GWF1WEL6RPPA(*r.wel, r.grid, ITERP, r.parameters, units);
  if (r.drn) GWF1DRN6RPPA(*r.drn, r.grid, ITERP, r.parameters, units);
  if (r.riv) GWF1RIV6RPPA(*r.riv, r.grid, ITERP, r.parameters, units);
  if (r.evt) GWF1EVT6RPPA(*r.evt, r.grid, ITERP, r.parameters, units);
  if (r.ghb) GWF1GHB6RPPA(*r.ghb, r.grid, ITERP, r.parameters, units);
  if (r.rch) GWF1RCH6RPPA(*r.rch, r.grid, ITERP, r.parameters, units);
  if (r.fhb) GWF1FHB1RP(*r.fhb, r.grid, r.flow.IBOUND, units);
  if (r.str) GWF1STR6RPPA(*r.str, r.grid, ITERP, r.parameters, units);
  if (r.chd) GWF1CHD6RPPA(*r.chd, r.grid, ITERP, r.parameters, units);
  if (r.hfb) GWF1HFB6RPPA(*r.hfb, r.flowPackage(), r.grid, ITERP, r.parameters, r.flow, units);
  if (r.ets) GWF1ETS1RPPA(*r.ets, r.grid, ITERP, r.parameters, units);
  if (r.drt) GWF1DRT1RPPA(*r.drt, r.grid, ITERP, r.parameters, units);
  units.forgetLastRead();
  if (ITERP == 1) GLO1BAS6CK(units.LIST, r.parameters, units);
}

// Length of the steps and stresses of the period that begins.
void preparePeriod(Run& r) {
  GWF1BAS6ST(r.time, r.units);
  if (r.wel) GWF1WEL6RPSS(*r.wel, r.grid, r.parameters, r.units);
  if (r.drn) GWF1DRN6RPSS(*r.drn, r.grid, r.parameters, r.units);
  if (r.riv) GWF1RIV6RPSS(*r.riv, r.grid, r.parameters, r.units);
  if (r.evt) GWF1EVT6RPSS(*r.evt, r.grid, r.parameters, r.units);
  if (r.ghb) GWF1GHB6RPSS(*r.ghb, r.grid, r.parameters, r.units);
  if (r.rch) GWF1RCH6RPLL(*r.rch, r.grid, r.parameters, r.units);
  if (r.res) GWF1RES1RPSS(*r.res, r.grid, r.time, r.flow.IBOUND, r.units);
  if (r.str) GWF1STR6RPSS(*r.str, r.grid, r.parameters, r.units);
  if (r.chd) GWF1CHD6RPSS(*r.chd, r.grid, r.parameters, r.flow.IBOUND, r.units);
  if (r.ets) GWF1ETS1RPSS(*r.ets, r.grid, r.parameters, r.units);
  if (r.drt) GWF1DRT1RPSS(*r.drt, r.grid, r.parameters, r.units);
  r.units.forgetLastRead();  // what goes wrong from here on is no fault of the input's last line
}

void advance(Run& r) {
  GWF1BAS6AD(r.time, r.flow);
  if (r.chd) GWF1CHD6AD(*r.chd, r.grid, r.time, r.flow, r.units);
  if (r.bcf) GWF1BCF6AD(*r.bcf, r.grid, r.time, r.flow);
  if (r.lpf) GWF1LPF1AD(*r.lpf, r.grid, r.time, r.flow);
  if (r.fhb) GWF1FHB1AD(*r.fhb, r.time, r.flow);
  if (r.res) GWF1RES1AD(*r.res, r.grid, r.time, r.units);
}

// The flow equation of every cell, for the heads of the last iteration.
void formulate(Run& r) {
  GWF1BAS6FM(r.flow);
  if (r.bcf) GWF1BCF6FM(*r.bcf, r.grid, r.time, r.flow, r.units);
  if (r.lpf) GWF1LPF1FM(*r.lpf, r.grid, r.time, r.flow, r.units);
  if (r.hfb) GWF1HFB6FM(*r.hfb, *r.flowPackage(), r.grid, r.flow);
  if (r.wel) GWF1WEL6FM(*r.wel, r.flow);
  if (r.drn) GWF1DRN6FM(*r.drn, r.flow);
  if (r.riv) GWF1RIV6FM(*r.riv, r.flow);
  if (r.evt) GWF1EVT6FM(*r.evt, r.grid, r.flow);
  if (r.ghb) GWF1GHB6FM(*r.ghb, r.flow);
  if (r.rch) GWF1RCH6FM(*r.rch, r.grid, r.flow);
  if (r.fhb) GWF1FHB1FM(*r.fhb, r.flow);
  if (r.res) GWF1RES1FM(*r.res, r.grid, r.flow);
  if (r.str) GWF1STR6FM(*r.str, r.flow);
  if (r.ets) GWF1ETS1FM(*r.ets, r.grid, r.flow);
  if (r.drt) GWF1DRT1FM(*r.drt, r.flow);
}

bool improveHeads(Run& r) {
  bool closed = false;  // as the last solver sees it
  for (Solver* s : r.solvers) {
    const SolveRequest heads{r.flow.HNEW, r.flow.RIGHTSIDE, s->HCLOSE, s->RCLOSE, s->IQUIET};
    const Solved solved = s->solve(heads, r.grid, r.time, r.flow, r.units);
    if (solved == Solved::Failed || r.units.ERRFLAG > 0) UERRSTOP(r.units);
    closed = solved == Solved::Closed;
  }
  return closed;
}

StepResult solveHeads(Run& r) {
  const int MXITER = r.solvers.front()->MXITER;
  int& KOUTER = r.flow.KOUTER;
  for (KOUTER = 1; KOUTER <= MXITER; ++KOUTER) {
    formulate(r);
    if (r.units.ERRFLAG > 0) UERRSTOP(r.units);
    if (!UZEROCHECK(r.flow.RIGHTSIDE, r.flow.HNEW)) return {.converged = true, .equationPresent = false};
    if (improveHeads(r)) return {.converged = true};
  }
  KOUTER = MXITER;
  return {.converged = false};
}

// Where the water of this time step came from and went to. The order of the calls is the order of the budget table.
void accountFlows(Run& r) {
  const BudgetSaving& saving = r.output.saving;
  r.budget.startStep();
  if (r.bcf) {
    SGWF1BCF6BDS(*r.bcf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    SGWF1BCF6BDCH(*r.bcf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    for (int face = 1; face <= 3; ++face)
      SGWF1BCF6BDFF(*r.bcf, face, r.grid, r.time, r.flow, saving, r.budget, r.units);
  }
  if (r.lpf) {
    SGWF1LPF1BDS(*r.lpf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    SGWF1LPF1BDCH(*r.lpf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    for (int face = 1; face <= 3; ++face)
      SGWF1LPF1BDFF(*r.lpf, face, r.grid, r.time, r.flow, saving, r.budget, r.units);
  }
  if (r.wel) GWF1WEL6BD(*r.wel, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.drn) GWF1DRN6BD(*r.drn, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.riv) GWF1RIV6BD(*r.riv, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.evt) GWF1EVT6BD(*r.evt, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.ghb) GWF1GHB6BD(*r.ghb, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.rch) GWF1RCH6BD(*r.rch, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.fhb) GWF1FHB1BD(*r.fhb, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.res) GWF1RES1BD(*r.res, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.str) GWF1STR6BD(*r.str, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.ets) GWF1ETS1BD(*r.ets, r.grid, r.time, r.flow, saving, r.budget, r.units);
  if (r.drt) GWF1DRT1BD(*r.drt, r.grid, r.time, r.flow, saving, r.budget, r.units);
}

void UPROGRESS(std::string_view solving, std::string_view what, Units& units) {
  units.write(units.LIST, "(/,1X,A,/,1X,A)"_f, solving, what);
}

void announceStep(const Run& r) {
  UPROGRESS("SOLVING FOR HEAD", " ", r.units);
  if (!r.names.SHOWPROGFLAG) return;
  r.units.write(0, "('+Solving:  Stress period: ',I5,4X,'Time step: ',I5,4X,'Ground-Water Flow Eqn.')"_f, r.time.KPER,
                r.time.KSTP);
}

[[noreturn]] void stopUnconverged(const Run& r) {
  UERRSTOP(r.units, "The heads of time step " + std::to_string(r.time.KSTP) + " in stress period " +
                        std::to_string(r.time.KPER) + " did not converge.\n");
}

void runStep(Run& r) {
  advance(r);
  announceStep(r);
  const StepResult result = solveHeads(r);

  GWF1BAS6OCRP(r.output, r.time, result.converged, r.basic.XSECFLAG, r.names.FREEFLAG, r.units);
  r.units.forgetLastRead();
  accountFlows(r);
  GWF1BAS6OT(result, r.basic, r.grid, r.time, r.flow, r.output, r.budget, r.units);
  r.units.flush(r.units.LIST);  // for whoever watches a long run, or has to end it
  if (!result.converged) stopUnconverged(r);
  requireFinite(r.budget, r.time, r.units.LIST, r.units);
}

void runPass(Run& r, int ITERP) {
  preparePass(r, ITERP);
  for (r.time.KPER = 1; r.time.KPER <= r.time.NPER; ++r.time.KPER) {
    preparePeriod(r);
    for (r.time.KSTP = 1; r.time.KSTP <= r.time.NSTEP[r.time.KPER]; ++r.time.KSTP) runStep(r);
  }
  if (r.names.SHOWPROGFLAG) r.units.write(0, "('+',77X)"_f);  // over the last progress line
}

}  // namespace

void simulate(const std::string& nameFile, Units& units) {
  Run r(units);
  r.names.path = nameFile;
  UERRFILEOPEN(units);
  units.open(Units::NAMEUNIT, nameFile, Form::Formatted, Status::Old, Action::Read);
  units.write(0, "(1X,'Using NAME file: ',A)"_f, nameFile);
  try {
    define(r);
    runPass(r, 1);
  } catch (const std::bad_alloc&) {
    allocationFailed(r.space, units);
  } catch (const std::length_error&) {
    allocationFailed(r.space, units);
  }
  UELAPSEDTIME(r.start, r.NOTICECOUNT, r.names, units);
  SGLO1BAS6CLOSE(units);
}

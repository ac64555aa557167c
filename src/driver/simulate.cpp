// The order of a whole run, from top to bottom: define → pass → stress period → time step → iterate → budget → output.
// The order in which packages are called differs from phase to phase, and each order is meant.
#include "driver/global.h"
#include "driver/run.h"
#include "flow/lpf.h"
#include "solvers/pcg.h"

Run::Run(Units& units) : units(units), start(Clock::now()) {}
Run::~Run() = default;

namespace {

// What is read once for a name file and holds for all passes.
void define(Run& r) {
  Units& units = r.units;
  GLO1BAS6DF(r.names, r.grid, r.time, units);
  GLO1BAS6AL(r.names, r.grid, r.parameters, r.space, units);
  USPACEGX(r.space, units);
  r.flow = Flow(r.grid);
  r.budget.BUFF = r.grid.cells<Real>();
  GLO1BAS6RP(r.names, r.grid, r.time, r.parameters, units);

  const bool FREEFLAG = r.names.FREEFLAG;
  if (int IN = r.names.unit("LPF")) r.lpf = GWF1LPF1AL(IN, r.grid, r.time, r.flow, r.space, units);
  if (int IN = r.names.unit("PCG")) r.pcg = PCG2AL(IN, r.grid, FREEFLAG, r.space, units);
  USPACEX(r.space, units);
  if (r.pcg) PCG2RP(*r.pcg, FREEFLAG, units);
  if (r.lpf) GWF1LPF1RPGD(*r.lpf, r.grid, r.time, r.parameters, units);
  if (r.lpf) r.flowPackage = r.lpf.get();
}

// What every pass of the run reads anew: cell status, starting heads, and the packages' data that hold for all periods.
void preparePass(Run& r, int ITERP) {
  Units& units = r.units;
  GWF1BAS6AL(r.basic, r.names, r.grid, r.time, r.flow, r.space, units);
  USPACERX(r.space, units);

  r.budget.BUDVAL.clear();
  GWF1BAS6RP(r.basic, r.names, r.grid, r.time, r.flow, r.output, units);
  if (r.lpf) GWF1LPF1RPPA(*r.lpf, r.grid, r.time, r.parameters, ITERP, r.flow, units);
  if (ITERP == 1) GLO1BAS6CK(units.LIST, r.parameters, units);
}

// Stresses of the period that begins.
void readPeriod(Run& r) {
  GWF1BAS6ST(r.time, r.units);
}

void advance(Run& r) {
  GWF1BAS6AD(r.time, r.flow);
  if (r.lpf) GWF1LPF1AD(*r.lpf, r.grid, r.time, r.flow);
}

// The flow equation of every cell, for the heads of the last iteration.
void formulate(Run& r) {
  GWF1BAS6FM(r.flow);
  if (r.lpf) GWF1LPF1FM(*r.lpf, r.grid, r.time, r.flow, r.units);
}

StepResult solveHeads(Run& r) {
  const std::initializer_list<Solver*> solvers = {r.sip.get(), r.de4.get(), r.sor.get(), r.pcg.get()};
  StepResult result;
  int MXITER = 0;
  for (Solver* s : solvers)
    if (s) MXITER = s->MXITER;

  for (r.flow.KOUTER = 1; r.flow.KOUTER <= MXITER && !result.converged; ++r.flow.KOUTER) {
    formulate(r);
    if (r.units.ERRFLAG > 0) UERRSTOP(r.units);
    result.equationPresent = UZEROCHECK(r.flow.RIGHTSIDE, r.flow.HNEW);
    if (!result.equationPresent) {
      result.converged = true;
      break;
    }
    for (Solver* s : solvers) {
      if (!s) continue;
      const SolveRequest heads{r.flow.HNEW, r.flow.RIGHTSIDE, s->HCLOSE, s->RCLOSE, s->IQUIET};
      const Solved solved = s->solve(heads, r.grid, r.time, r.flow, r.units);
      if (solved == Solved::Failed) UERRSTOP(r.units);
      result.converged = solved == Solved::Closed;
    }
  }
  return result;
}

// Where the water of this time step came from and went to.
void accountFlows(Run& r) {
  const BudgetSaving& saving = r.output.saving;
  r.budget.startStep();
  if (r.lpf) {
    SGWF1LPF1BDS(*r.lpf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    SGWF1LPF1BDCH(*r.lpf, r.grid, r.time, r.flow, saving, r.budget, r.units);
    for (int face = 1; face <= 3; ++face)
      SGWF1LPF1BDFF(*r.lpf, face, r.grid, r.time, r.flow, saving, r.budget, r.units);
  }
}

void runStep(Run& r) {
  advance(r);
  r.units.write(r.units.LIST, "(1X,/,1X,'SOLVING FOR HEAD',1X)"_f);
  if (r.names.SHOWPROGFLAG)
    r.units.write(0, "('+Solving:  Stress period: ',I5,4X,'Time step: ',I5,4X,'Ground-Water Flow Eqn.')"_f, r.time.KPER,
                  r.time.KSTP);
  const StepResult result = solveHeads(r);
  GWF1BAS6OCRP(r.output, r.time, result.converged, r.basic.XSECFLAG, r.names.FREEFLAG, r.units);
  accountFlows(r);
  GWF1BAS6OT(result, r.basic, r.grid, r.time, r.flow, r.output, r.budget, r.units);
  if (!result.converged) UERRSTOP(r.units);
}

void runPass(Run& r, int ITERP) {
  preparePass(r, ITERP);
  for (r.time.KPER = 1; r.time.KPER <= r.time.NPER; ++r.time.KPER) {
    readPeriod(r);
    for (r.time.KSTP = 1; r.time.KSTP <= r.time.NSTEP[r.time.KPER]; ++r.time.KSTP) runStep(r);
  }
}

}  // namespace

void simulate(const std::string& nameFile, Units& units) {
  Run r(units);
  r.names.path = nameFile;
  UERRFILEOPEN(units);
  define(r);
  runPass(r, 1);
  UELAPSEDTIME(r.start, r.NOTICECOUNT, r.names, units);
  SGLO1BAS6CLOSE(r.names, units);
}

// The order of a whole run: define → pass → stress period → time step → iterate → budget → output. Each phase has a file
// of its own, see phases.h.

#include <stdexcept>

#include "driver/global.h"
#include "driver/phases.h"
#include "driver/resultfiles.h"
#include "driver/solute.h"
#include "sen/sen.h"
#include "solvers/report.h"
#include "stress/drn.h"
#include "stress/riv.h"
#include "subsidence/sub.h"
#include "surface/lak.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

namespace {

void announceStep(const Run& r) {
  UPROGRESS("SOLVING FOR HEAD", " ", r.units);
  if (!r.names.SHOWPROGFLAG) return;
  r.units.showProgress(
      formatText("('+Solving:  Stress period: ',I5,4X,'Time step: ',I5,4X,'Ground-Water Flow Eqn.')"_f,
                 r.pass->time.KPER, r.pass->time.KSTP));
}

// Such a drain or river takes more than a nearly empty cell can give. Once that is dry, the water around it rises again, and may have no other
// outlet.
template <class Outlet>
std::string whichAreTooLow(std::string_view what, const StressList<Outlet>* list, Real Outlet::* level, const Pass& p, const Grid& grid) {
  if (!list) return "";
  const auto isTooLow = [&](const Outlet& o) { return o.*level < grid.bottomOf(o.cell) && p.flowPackage->LAYFLOWTYPE(grid.layerOf(o.cell)); };
  const auto count = std::ranges::count_if(list->active, isTooLow);
  if (count == 0) return "";
  const Place at = grid.place(std::ranges::find_if(list->active, isTooLow)->cell);
  return std::string(what) + " that lie below the bottoms of their cells: " + std::to_string(count) + ". The first is in layer " +
         std::to_string(at.layer) + ", row " + std::to_string(at.row) + ", column " + std::to_string(at.column) + ".\n";
}

[[noreturn]] void stopUnconverged(const Run& r) {
  const Pass& p = *r.pass;
  const Solver& solver = *r.solvers.back();
  const double HCLOSE = solver.HCLOSE;
  if (p.lak) tellBeyondBounds(*p.lak, r.units);
  const auto open = [&] {
    const bool heads = std::abs(solver.lastChange().value) > HCLOSE || std::abs(solver.lastResidual().value) > solver.RCLOSE;
    const std::string lakes = p.lak && !lakesAtRest(*p.lak, p.sfr.get(), HCLOSE) ? whatIsOpen(*p.lak, p.sfr.get(), HCLOSE) : "";
    if (!heads && !lakes.empty()) return lakes;
    if (!heads && p.mnw1 && !atRest(*p.mnw1, p.flow, HCLOSE)) return whatIsOpen(*p.mnw1, p.flow, HCLOSE);
    if (!heads && p.mnw2 && !atRest(*p.mnw2, p.flow, HCLOSE)) return whatIsOpen(*p.mnw2, p.flow, HCLOSE);
    return lakes + whatIsOpen(solver, r.grid);
  };
  UERRSTOP(r.units, "The heads of time step " + std::to_string(p.time.KSTP) + " in stress period " +
                        std::to_string(p.time.KPER) + " did not converge.\n" +
                        open() + whichAreTooLow("Drains", p.drn.get(), &Drain::elevation, p, r.grid) +
                        whichAreTooLow("Rivers", p.riv.get(), &RiverReach::stage, p, r.grid));
}

// Once: a model without any water to move looks like one that has been solved.
void tellWhenAllIsDry(Run& r) {
  Pass& p = *r.pass;
  if (!p.hasVariableHeads || p.flow.anyVariableHead()) return;
  p.hasVariableHeads = false;
  r.units.write(0, "(1X,'No cell with a variable head is left: all went dry, or nothing conducts water to them')"_f);
}

// Those of an earlier run stay until this one has its first heads: much that is wrong with the input is found by solving for them.
void replaceResults(Run& r) {
  if (r.pass->ITERP > 1 || r.pass->time.stepCount > 1) return;
  r.units.replaceFiles();
  startDataSets(r);
}

void runStep(Run& r) {
  Pass& p = *r.pass;
  advance(r);
  announceStep(r);
  StepResult result = solveHeads(r);
  replaceResults(r);
  if (!result.converged) result.converged = goesOnUnconverged(r);
  tellWhenAllIsDry(r);

  GWF1BAS6OCRP(p.output, p.time, result.converged, p.basic.XSECFLAG, r.units);
  accountFlows(r);
  compareBudget(p.budget, p.time);
  writeLinks(r);
  showResults(r, result);
  r.units.flush();  // for whoever watches a long run, or has to end it
  moveSolute(r, result.converged);
  if (!result.converged) stopUnconverged(r);
  requireFinite(p.budget, p.time, r.units.LIST, r.units);
  observe(r);
  solveSensitivities(r);
}

}  // namespace

void runPass(Run& r, int ITERP) {
  r.pass.reset();  // before there is another: each takes the memory of a flow grid
  r.pass = std::make_unique<Pass>(r, ITERP);
  preparePass(r);
  Time& time = r.pass->time;
  ToldCells told;
  for (time.KPER = 1; time.KPER <= time.NPER; ++time.KPER) {
    preparePeriod(r);
    if (time.KPER == 1) requireResultFiles(r.pass->output, r.grid, time, r.units, r.sen.get());
    for (time.KSTP = 1; time.KSTP <= time.NSTEP[time.KPER]; ++time.KSTP) runStep(r);
    tellDryCells(r, told);
  }
  warnOfBudget(r.pass->budget, r.grid, r.units.LIST, r.units);
  if (r.pass->sensitivities) SSEN1BAS6DISC(*r.sen, *r.pass->sensitivities, r.parameters, time, r.units);
  if (r.pass->mnw1) GWF1MNW1SITEOT(*r.pass->mnw1, r.units);
}

void simulate(const std::string& nameFile, Units& units) {
  Run r(units);
  r.names.path = nameFile;
  UERRFILEOPEN(units);
  units.open(Units::NAMEUNIT, nameFile, Form::Formatted, Status::Old, Action::Read);
  units.write(0, "(1X,'Using NAME file: ',A)"_f, nameFile);
  try {
    define(r);
    runPasses(r);
    if (r.pass->sub) GWF1SUB1SAVERST(*r.pass->sub, units);
    endSolute(r);
  } catch (const std::bad_alloc&) {
    allocationFailed(r.pass ? r.pass->space : r.space, units);
  } catch (const std::length_error&) {
    allocationFailed(r.pass ? r.pass->space : r.space, units);
  }
  UELAPSEDTIME(r.start, r.NOTICECOUNT, r.names, units);
  SGLO1BAS6CLOSE(units);
  requireEstimates(r);
}

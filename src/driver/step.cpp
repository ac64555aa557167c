#include <algorithm>

#include "driver/headsearch.h"
#include "driver/phases.h"
#include "driver/regions.h"
#include "flow/easing.h"
#include "flow/flowterms.h"
#include "links/brq.h"
#include "solvers/levelfollower.h"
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
#include "subsidence/ibs.h"
#include "subsidence/sub.h"
#include "subsidence/swt.h"
#include "surface/lak.h"
#include "surface/sfr.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

void advance(Run& r) {
  Pass& p = *r.pass;
  GWF1BAS6AD(p.time, p.flow);
  if (p.chd) GWF1CHD6AD(*p.chd, r.grid, p.time, p.flow, r.units);
  p.flowPackage->advance(p.time, p.flow);
  if (p.fhb) GWF1FHB1AD(*p.fhb, p.time, p.flow);
  if (p.res) GWF1RES1AD(*p.res, r.grid, p.time, r.units);
  if (p.evt) forgetCourses(*p.evt);
  if (p.str) GWF1STR6AD(*p.str);
  if (p.sfr) GWF1SFR2AD(*p.sfr);
  if (p.sub) GWF1SUB1AD(*p.sub);
  if (p.ets) forgetCourses(*p.ets);
  if (p.brq) GWF1BRQ1AD(*p.brq, p.time, r.units);
  if (p.mnw1) GWF1MNW1AD(*p.mnw1, *p.flowPackage, p.flow);
  if (p.mnw2) GWF1MNW2AD(*p.mnw2, *p.flowPackage, p.time, p.flow, r.units);
  if (p.lak) GWF1LAK3AD(*p.lak, p.sfr.get(), p.time);
  if (p.lak && p.rch) SGWF1LAK3FLAG(*p.lak, *p.rch, r.grid);
  if (p.lak && p.evt) SGWF1LAK3FLAG(*p.lak, *p.evt, r.grid);
}

namespace {

// The flow equation of every cell, for the heads of the last iteration.
void formulate(Run& r, Pass& p) {
  GWF1BAS6FM(p.flow);
  p.flowPackage->formulate(p.time, p.flow, r.units);
  if (p.hfb) GWF1HFB6FM(*p.hfb, *p.flowPackage, p.flow);
  if (p.wel) GWF1WEL6FM(*p.wel, p.flow);
  if (p.drn) GWF1DRN6FM(*p.drn, p.flow);
  if (p.riv) GWF1RIV6FM(*p.riv, p.flow);
  if (p.evt) GWF1EVT6FM(*p.evt, r.grid, p.flow);
  if (p.ghb) GWF1GHB6FM(*p.ghb, p.flow);
  if (p.rch) GWF1RCH6FM(*p.rch, r.grid, p.flow);
  if (p.fhb) GWF1FHB1FM(*p.fhb, p.flow);
  if (p.res) GWF1RES1FM(*p.res, r.grid, p.flow);
  if (p.str) GWF1STR6FM(*p.str, p.flow);
  if (p.ibs) GWF1IBS6FM(*p.ibs, r.grid, p.time, p.flow);
  if (p.sub) GWF1SUB1FM(*p.sub, r.grid, p.time, p.flow);
  if (p.swt) GWF1SWT1FM(*p.swt, r.grid, p.time, p.flow);
  if (p.sfr) GWF1SFR2FM(*p.sfr, r.grid, p.time, p.flow);
  if (p.lak) GWF1LAK3FM(*p.lak, p.sfr.get(), r.grid, p.time, p.flow);
  if (p.ets) GWF1ETS1FM(*p.ets, r.grid, p.flow);
  if (p.drt) GWF1DRT1FM(*p.drt, p.flow);
  if (p.brq) GWF1BRQ1FM(*p.brq, p.time, p.flow, r.units);
  if (p.mnw1) GWF1MNW1FM(*p.mnw1, *p.flowPackage, p.flow);
  if (p.mnw2) GWF1MNW2FM(*p.mnw2, *p.flowPackage, p.time, p.flow, r.units);
}

// In steady state.
void holdRegions(Run& r, Pass& p, Regions& regions) {
  for (int looks = 0; looks < 20 && moveUnheld(regions, *p.flowPackage, p.flow); ++looks) formulate(r, p);
}

void makeEquations(Run& r, Pass& p, Regions& regions) {
  formulate(r, p);
  if (p.flow.easing) easeEquation(*p.flowPackage, p.time, p.flow);
  else if (p.time.steady() && p.flow.MXITER > 1) holdRegions(r, p, regions);
  if (r.units.ERRFLAG > 0) UERRSTOP(r.units);
}

// What streams, beds of clay, lakes and wells take from heads for the next equations. They were moved by `solver`, or by a search without one.
void learnLevels(Run& r, Pass& p, const Solver* solver) {
  if (p.str) learn(*p.str, p.flow);
  if (p.sub) learn(*p.sub, solver);
  if (p.sfr) learn(*p.sfr, p.flow, r.units);
  if (p.lak) learn(*p.lak, p.sfr.get());
  if (p.mnw1) learn(*p.mnw1, *p.flowPackage, p.flow);
  if (p.mnw2) learn(*p.mnw2);
}

// And all others, once an iteration is solved; only the channel network waits until the step is to go on.
void learn(Run& r, Pass& p, const Cells<double>& before) {
  learnLevels(r, p, r.solvers.front());
  if (p.lak) tellStages(*p.lak, p.flow.KOUTER, r.units);
  if (p.evt) learn(*p.evt, before, r.grid, p.flow);
  if (p.ets) learn(*p.ets, before, r.grid, p.flow);
}

bool improveHeads(Run& r, Pass& p, LevelFollower& follower) {
  const bool leavesOut = takeOutLoneCells(r.grid, p.flow, &r.units);
  const bool levelsStay = !p.flow.levels.empty() && !(r.solvers.size() == 1 && r.solvers.front()->followsLevels());
  bool closed = false;  // as the last solver sees it
  for (Solver* s : r.solvers) {
    const SolveRequest heads{p.flow.HNEW, p.flow.RIGHTSIDE, p.flow.KOUTER, s->HCLOSE, s->RCLOSE, 2};
    const Cells<double> before = levelsStay ? p.flow.HNEW : Cells<double>{};
    Solved solved = s->solve(heads, r.grid, p.time, p.flow, r.units);
    closed = solved == Solved::Closed;
    if (levelsStay && solved != Solved::Failed) solved = follower.follow(before, s->HCLOSE, r.grid, p.time, p.flow, r.units);
    if (solved == Solved::Failed || r.units.ERRFLAG > 0) {
      explainFailure(r);
      UERRSTOP(r.units);
    }
    closed &= solved == Solved::Closed || p.flow.MXITER == 1;
  }
  return closed && (!leavesOut || p.flow.KOUTER == p.flow.MXITER);
}

void reportSolution(Run& r, const Regions& regions, bool closed) {
  const Pass& p = *r.pass;
  tellSealed(regions, r.grid, p.flow, r.units);
  for (const Solver* s : r.solvers) s->report(p.flow.KOUTER, s->IQUIET, closed, r.grid, p.time, r.units);
}

bool wellsAtRest(const Pass& p, double HCLOSE) {
  return (!p.mnw1 || atRest(*p.mnw1, p.flow, HCLOSE)) && (!p.mnw2 || atRest(*p.mnw2, p.flow, HCLOSE));
}

// Everything but lakes. Channels and water that falls between layers keep no time step from its end that has no iterations left.
bool othersAtRest(const Pass& p, const Cells<double>& before, double HCLOSE) {
  const Flow& flow = p.flow;
  return wellsAtRest(p, HCLOSE) && p.flowPackage->atRest(flow) &&
         (flow.KOUTER == flow.MXITER || ((flow.easing || leakageRests(*p.flowPackage, before, flow)) && (!p.brq || atRest(*p.brq, HCLOSE))));
}

void tellWhatIsOpen(const Pass& p, double HCLOSE, Units& units) {
  if (!wellsAtRest(p, HCLOSE))
    units.write(units.LIST, "(/,' THE HEADS ARE AT REST, BUT NOT THE FLOWS OF WELLS THROUGH SEVERAL LAYERS:',/,"
                            "' THE SOLVER NEEDS MORE OUTER ITERATIONS. DE4 MAKES THEM WHEN IFREQ IS 3.')"_f);
  if (!p.flowPackage->atRest(p.flow))
    units.write(units.LIST, "(/,' THE HEADS ARE AT REST, BUT CELLS ARE DRY THAT THE WATER AROUND THEM SHOULD MAKE WET')"_f);
}

}  // namespace

// The user's solver looks for the heads first, and alone: each iteration makes the equations for the heads of the last one, and solves them.
// Where it doesn't get there, or comes to rest where heads can't be, they are searched for (see headsearch.h). From then on they only follow
// streams, lakes and wells, and the solver confirms what was found.
StepResult solveHeads(Run& r) {
  Pass& p = *r.pass;
  const int MXITER = r.solvers.front()->MXITER;
  const double HCLOSE = r.solvers.back()->HCLOSE;
  int& KOUTER = p.flow.KOUTER;
  p.flow.MXITER = MXITER;
  LevelFollower follower;
  Regions regions;
  HeadSearch search(r);
  Cells<double> before = r.grid.cells<double>();  // heads that an iteration begins with
  const auto make = [&] { makeEquations(r, p, regions); };
  const auto remake = [&] { learnLevels(r, p, nullptr), make(); };  // in the same iteration, once a search has moved the heads
  bool closed = false, isWrong = false;
  for (KOUTER = 1; KOUTER <= MXITER; ++KOUTER) {
    make();
    if (!UZEROCHECK(p.flow.RIGHTSIDE, p.flow.HNEW)) return {.converged = true, .equationPresent = false};
    if (isWrong || (!search.hasFound() && search.isDue(before))) search.find(before, remake, make);
    else if (search.hasFound()) search.follow(before, remake);
    const bool lakesRest = !p.lak || lakesAtRest(*p.lak, p.sfr.get(), HCLOSE);
    std::ranges::copy(p.flow.HNEW.all(), before.all().begin());
    closed = improveHeads(r, p, follower);
    const bool rests = closed && lakesRest && othersAtRest(p, before, HCLOSE);
    const bool isBeyond = closed && !rests && p.lak && isBeyondBounds(*p.lak);
    isWrong = (rests || isBeyond) && search.isWrong(before, make);  // as long as nothing is learnt, the same equations can be made again
    search.keep(before);
    learn(r, p, before);
    if (rests && !isWrong) {
      reportSolution(r, regions, closed);
      return {.converged = true};
    }
    if (isBeyond && !isWrong) break;
    if (p.brq) learn(*p.brq);
  }
  KOUTER = std::min(KOUTER, MXITER);
  reportSolution(r, regions, closed);
  if (closed) tellWhatIsOpen(p, HCLOSE, r.units);
  return {.converged = false};
}

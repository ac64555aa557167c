/*
 * Works out the water budget of a solved time step, package by package, and then shows gages and
 * multi-node wells. accountFlows starts the step in the Budget that all terms share and calls the
 * packages that the pass has. At its end it calls readGages and showWells itself, unless a solute
 * has to be waited for; then they are left for later.
 */
#include "driver/phases.h"
#include "driver/solute.h"
#include "flow/flowbudget.h"
#include "links/brq.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/fhb.h"
#include "stress/ghb.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "stress/wel.h"
#include "subsidence/ibs.h"
#include "subsidence/sub.h"
#include "subsidence/swt.h"
#include "surface/gage.h"
#include "surface/lak.h"
#include "surface/sfr.h"
#include "wells/mnw1.h"
#include "wells/mnwi.h"

// The order of the calls is the order of the budget table.
void accountFlows(Run& r) {
  Pass& p = *r.pass;
  Units& units = r.units;
  Budget& budget = p.budget;
  // The calls below add to what this begins, so it goes first.
  budget.startStep(p.output.saving);
  // These three come from the flow package itself, so unlike the others they need no test.
  storageBudget(*p.flowPackage, p.time, p.flow, budget, units);
  constantHeadBudget(*p.flowPackage, p.time, p.flow, budget, units);
  saveFaceFlows(*p.flowPackage, p.time, p.flow, budget, units);
  if (p.wel) GWF1WEL6BD(*p.wel, r.grid, p.time, p.flow, budget, units);
  if (p.drn) GWF1DRN6BD(*p.drn, r.grid, p.time, p.flow, budget, units);
  if (p.riv) GWF1RIV6BD(*p.riv, r.grid, p.time, p.flow, budget, units);
  if (p.evt) GWF1EVT6BD(*p.evt, r.grid, p.time, p.flow, budget, units);
  if (p.ghb) GWF1GHB6BD(*p.ghb, r.grid, p.time, p.flow, budget, units);
  if (p.rch) GWF1RCH6BD(*p.rch, r.grid, p.time, p.flow, budget, units);
  if (p.fhb) GWF1FHB1BD(*p.fhb, r.grid, p.time, p.flow, budget, units);
  if (p.res) GWF1RES1BD(*p.res, r.grid, p.time, p.flow, budget, units);
  if (p.str) GWF1STR6BD(*p.str, r.grid, p.time, p.flow, budget, r.NOTICECOUNT, units);
  if (p.ibs) GWF1IBS6BD(*p.ibs, r.grid, p.time, p.flow, budget, units);
  if (p.sub) GWF1SUB1BD(*p.sub, r.grid, p.time, p.flow, budget, units);
  if (p.swt) GWF1SWT1BD(*p.swt, r.grid, p.time, p.flow, budget, units);
  if (p.sfr) GWF1SFR2BD(*p.sfr, p.output.BUDPRFLAG, r.grid, p.time, p.flow, budget, r.NOTICECOUNT, units);
  // Lakes are given the streams as well, or null in a pass without SFR.
  if (p.lak) GWF1LAK3BD(*p.lak, p.sfr.get(), p.output.BUDPRFLAG, r.grid, p.time, p.flow, budget, units);
  if (p.ets) GWF1ETS1BD(*p.ets, r.grid, p.time, p.flow, budget, units);
  if (p.drt) GWF1DRT1BD(*p.drt, r.grid, p.time, p.flow, budget, units);
  if (p.brq) GWF1BRQ1BD(*p.brq, r.grid, p.time, p.flow, budget, units);
  if (p.mnw1) GWF1MNW1BD(*p.mnw1, *p.flowPackage, p.time, p.flow, budget, units);
  // With a solute, wells are traced even if none is observed. p.mnwi is tested before its MNWOBS,
  // as it may be null.
  const bool traced = r.qsl || (p.mnwi && p.mnwi->MNWOBS > 0);
  if (p.mnw2) GWF1MNW2BD(*p.mnw2, traced, *p.flowPackage, p.time, p.flow, budget, units);

  // Those that know concentrations wait for the solute.
  if (!soluteMoves(r)) readGages(r, p.time.TOTIM);
  // The two tests differ: gages wait only while soluteMoves holds, wells whenever r.qsl is there
  // at all.
  if (!r.qsl) showWells(r);
}

// The gage package shows nothing by itself: stream gages need SFR, and lake gages need LAK.
void readGages(Run& r, double TIME) {
  const Pass& p = *r.pass;
  if (!p.gage) return;
  if (p.sfr) SGWF1GAGESFROT(*p.gage, *p.sfr, TIME, p.budget.saving, p.flow, r.units);
  if (p.lak) SGWF1GAGELAKOT(*p.gage, *p.lak, TIME, p.time, r.units);
}

void showWells(Run& r) {
  Pass& p = *r.pass;
  // This is false in calls from accountFlows, which come only without r.qsl.
  const bool solute = r.qsl != nullptr;
  const BudgetSaving& saving = p.budget.saving;
  if (p.mnw1) GWF1MNW1OT(*p.mnw1, solute, *p.flowPackage, p.time, p.flow, saving, r.units);
  if (p.mnw2) GWF1MNW2OT(*p.mnw2, solute, *p.flowPackage, p.time, p.flow, saving, r.units);
  if (p.mnwi) GWF1MNWIOT(*p.mnwi, *p.mnw2, solute, *p.flowPackage, p.time, p.flow, r.units);
}

#include "driver/phases.h"
#include "driver/solute.h"
#include "links/hyd.h"
#include "sen/sen.h"
#include "stress/chd.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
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

void preparePeriod(Run& r) {
  Pass& p = *r.pass;
  Units& units = r.units;
  const ReadingPhase reading(units);
  GWF1BAS6ST(p.time, units);
  if (p.ibs) GWF1IBS6RPSS(*p.ibs, *p.flowPackage, p.time, p.flow, units);
  if (p.sub) GWF1SUB1RPSS(*p.sub, *p.flowPackage, p.time, p.flow);
  if (p.swt) GWF1SWT1RPSS(*p.swt, r.grid, p.time, p.flow, units);
  if (p.wel) GWF1WEL6RPSS(*p.wel, r.grid, p.flow.IBOUND, r.parameters, units);
  if (p.drn) GWF1DRN6RPSS(*p.drn, r.grid, r.parameters, units);
  if (p.riv) GWF1RIV6RPSS(*p.riv, r.grid, r.parameters, units);
  if (p.evt) GWF1EVT6RPSS(*p.evt, r.grid, r.parameters, p.flow.IBOUND, units);
  if (p.ghb) GWF1GHB6RPSS(*p.ghb, r.grid, r.parameters, units);
  if (p.rch) GWF1RCH6RPLL(*p.rch, r.grid, r.parameters, p.flow.IBOUND, units);
  if (p.res) GWF1RES1RPSS(*p.res, r.grid, p.time, p.flow.IBOUND, units);
  if (p.str) GWF1STR6RPSS(*p.str, r.grid, r.parameters, units);
  if (p.chd) GWF1CHD6RPSS(*p.chd, r.grid, r.parameters, p.flow.IBOUND, units);
  if (p.sfr) GWF1SFR2RPSS(*p.sfr, r.grid, p.time, p.flow, r.parameters, units);
  if (p.sfr && p.sensitivities) GWF1SFR2SEN(*p.sfr, r.parameters, r.sen->IESTLIST, units);
  if (p.lak) GWF1LAK3RPS(*p.lak, *p.flowPackage, p.time, p.flow, units);
  if (p.lak && p.sfr) GWF1LAK3SFR2RPS(*p.lak, *p.sfr, units);
  if (p.gage && p.time.KPER == 1) GWF1GAGELOC(*p.gage, p.sfr.get(), p.lak.get(), r.grid, units);
  if (p.ets) GWF1ETS1RPSS(*p.ets, r.grid, r.parameters, p.flow.IBOUND, units);
  if (p.drt) GWF1DRT1RPSS(*p.drt, r.grid, r.parameters, units);
  if (p.mnw1) GWF1MNW1RP(*p.mnw1, *p.flowPackage, p.time, p.flow, units);
  const bool solute = r.qsl != nullptr;
  if (p.mnw2) GWF1MNW2RP(*p.mnw2, solute, *p.flowPackage, p.time, p.flow, units);
  if (p.mnwi && p.time.KPER == 1) GWF1MNWIRP(*p.mnwi, *p.mnw2, solute, units);
  if (p.hyd && p.time.KPER == 1) {
    if (p.str) GWF1HYDSTRRP(*p.hyd, *p.str, r.grid, units);
    GWF1HYDOT(*p.hyd, 0, p.ibs.get(), p.str.get(), r.grid, p.time, p.flow, units);
  }
  beginSolute(r);
}

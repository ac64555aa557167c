#include "driver/answers.h"
#include "driver/global.h"
#include "driver/phases.h"
#include "driver/solute.h"
#include "flow/bcf.h"
#include "flow/easing.h"
#include "flow/huf.h"
#include "flow/lpf.h"
#include "links/brq.h"
#include "links/hyd.h"
#include "links/lmt.h"
#include "obs/residuals.h"
#include "sen/sen.h"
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
#include "surface/gage.h"
#include "surface/lak.h"
#include "surface/sfr.h"
#include "transport/transport.h"
#include "wells/mnw1.h"
#include "wells/mnwi.h"

Pass::Pass(const Run& run, int ITERP) : ITERP(ITERP), time(run.time), space(run.space), flow(run.grid) {}
Pass::~Pass() = default;

namespace {

template <class Package>
std::unique_ptr<FlowPackage> ownOf(std::unique_ptr<Package>& read, bool severalPasses) {
  return severalPasses ? std::make_unique<Package>(*read) : std::move(read);
}

// The packages, each with the first record of its file.
void allocatePackages(Run& r, Pass& p) {
  Units& units = r.units;
  const bool FREEFLAG = r.names.FREEFLAG, solute = r.qsl != nullptr;
  GWF1BAS6AL(p.basic, r.names, r.grid, p.time, p.flow, p.space, units);
  if (int IN = r.names.unit("BCF6")) p.flowPackage = GWF1BCF6AL(IN, FREEFLAG, r.grid, p.time, p.space, units);
  if (r.lpf) p.flowPackage = ownOf(r.lpf, r.severalPasses);
  if (r.huf) p.flowPackage = ownOf(r.huf, r.severalPasses);
  if (int IN = r.names.unit("WEL")) p.wel = GWF1WEL6AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("DRN")) p.drn = GWF1DRN6AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("RIV")) p.riv = GWF1RIV6AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("EVT")) p.evt = GWF1EVT6AL(IN, FREEFLAG, r.grid, p.space, units);
  if (int IN = r.names.unit("GHB")) p.ghb = GWF1GHB6AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("RCH")) p.rch = GWF1RCH6AL(IN, FREEFLAG, r.grid, p.space, units);
  if (int IN = r.names.unit("FHB")) p.fhb = GWF1FHB1AL(IN, p.time, p.space, units);
  if (int IN = r.names.unit("STR")) p.str = GWF1STR6AL(IN, p.space, units);
  if (int IN = r.names.unit("IBS")) p.ibs = GWF1IBS6AL(IN, r.names.unit("SUB"), r.grid, p.space, r.NOTICECOUNT, units);
  if (int IN = r.names.unit("SUB")) p.sub = GWF1SUB1AL(IN, r.grid, p.time, r.names.unit("SEN") > 0, units);
  if (int IN = r.names.unit("SWT"))
    units.write(units.LIST, "('SWT -- SUBSIDENCE FOR WATER-TABLE PACKAGE, VERSION 1,',' 05/26/06',"
                            "' INPUT READ FROM UNIT',I3)"_f, IN);
  if (int IN = r.names.unit("CHD")) p.chd = GWF1CHD6AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("RES")) p.res = GWF1RES1AL(IN, r.grid, p.space, units);
  if (int IN = r.names.unit("HFB6")) p.hfb = GWF1HFB6AL(IN, p.space, units);
  if (int IN = r.names.unit("SFR")) p.sfr = GWF1SFR2AL(IN, r.names.unit("LAK") > 0, solute, p.space, units);
  if (int IN = r.names.unit("LAK")) p.lak = GWF1LAK3ALP(IN, FREEFLAG, solute, r.grid, p.time, p.space, units);
  if (int IN = r.names.unit("GAGE")) p.gage = GWF1GAGEAL(IN, p.sfr.get(), p.lak.get(), p.space, units);
  if (int IN = r.names.unit("ETS")) p.ets = GWF1ETS1ALP(IN, FREEFLAG, r.grid, p.space, units);
  if (int IN = r.names.unit("DRT")) p.drt = GWF1DRT1AL(IN, FREEFLAG, p.space, units);
  if (int IN = r.names.unit("HYD")) p.hyd = GWF1HYDAL(IN, p.space, units);
  if (int IN = r.names.unit("BRQ")) p.brq = GWF1BRQ1AL(IN, r.names.unit("BRQG"), r.grid, units);
  if (int IN = r.names.unit("MNW1")) p.mnw1 = GWF1MNW1AL(IN, r.names.path, r.grid, p.space, units);
  if (int IN = r.names.unit("MNW2")) p.mnw2 = GWF1MNW2AL(IN, r.grid, p.space, units);
  if (int IN = r.names.unit("MNWI")) p.mnwi = GWF1MNWIAL(IN, p.mnw2.get(), p.space, units);
  allocateSolute(r);
  USPACERX(p.space, units);
  if (units.ERRFLAG > 0) UERRSTOP(units);
}

// What holds for the whole pass: first the aquifer, then what acts on it.
void readAquifer(Run& r, Pass& p) {
  const ReadingPhase reading(r.units);
  GWF1BAS6RP(p.basic, r.names, r.grid, p.time, p.flow, p.output, r.units);
  p.hasVariableHeads = p.flow.anyVariableHead();
  r.units.forgetLastRead();  // what is amiss in arrays made from parameters is no fault of the output control
  p.flowPackage->prepare(p.time, r.parameters, p.ITERP, p.flow, r.units);
  p.noFlow.resize(r.grid.nodes());
  for (int n = 0; n < r.grid.nodes(); ++n) p.noFlow[n] = p.flow.IBOUND[n] == 0;
}

// A SEN file that only gives values may list parameters of packages that the run doesn't use.
void checkParameters(Run& r, const Pass& p) {
  const bool allUsed = r.sen && (r.sen->computes() || r.pes);
  GLO1BAS6CK(r.units.LIST, allUsed, r.parameters, r.units);
  if (allUsed) SEN1BAS6CP(*r.sen, r.parameters, p.output.CHEDFM, r.units);
}

void readPackages(Run& r, Pass& p) {
  Units& units = r.units;
  const ReadingPhase reading(units);
  const int ITERP = p.ITERP;
  if (p.wel) GWF1WEL6RPPA(*p.wel, r.grid, ITERP, r.parameters, units);
  if (p.drn) GWF1DRN6RPPA(*p.drn, r.grid, ITERP, r.parameters, units);
  if (p.riv) GWF1RIV6RPPA(*p.riv, r.grid, ITERP, r.parameters, units);
  if (p.evt) GWF1EVT6RPPA(*p.evt, r.grid, ITERP, r.parameters, units);
  if (p.ghb) GWF1GHB6RPPA(*p.ghb, r.grid, ITERP, r.parameters, units);
  if (p.rch) GWF1RCH6RPPA(*p.rch, r.grid, ITERP, r.parameters, units);
  if (p.fhb) GWF1FHB1RP(*p.fhb, r.grid, p.flow.IBOUND, units);
  if (p.sfr)
    GWF1SFR2RPPA(*p.sfr, *p.flowPackage, r.names.unit("HUF2") > 0, p.time, ITERP, p.flow, r.parameters, units);
  if (p.str) GWF1STR6RPPA(*p.str, r.grid, ITERP, r.parameters, units);
  if (p.ibs) GWF1IBS6RP(*p.ibs, *p.flowPackage, p.time, p.flow, units);
  if (p.sub) GWF1SUB1RP(*p.sub, *p.flowPackage, p.time, p.flow, units);
  if (int IN = r.names.unit("SWT")) p.swt = GWF1SWT1ALRP(IN, r.grid, p.time, r.names.unit("SEN") > 0, p.flow, units);
  if (p.chd) GWF1CHD6RPPA(*p.chd, r.grid, ITERP, r.parameters, units);
  if (p.hfb) GWF1HFB6RPPA(*p.hfb, p.flowPackage.get(), r.grid, ITERP, r.parameters, p.flow, units);
  if (p.ets) GWF1ETS1RPPA(*p.ets, r.grid, ITERP, r.parameters, units);
  if (p.drt) GWF1DRT1RPPA(*p.drt, r.grid, ITERP, r.parameters, units);
  if (p.gage) GWF1GAGERP(*p.gage, units);
  if (ITERP == 1) checkParameters(r, p);
  if (p.hyd) GWF1HYDBASRP(*p.hyd, r.grid, p.flow, units);
  if (p.hyd && p.ibs) GWF1HYDIBSRP(*p.hyd, *p.ibs, r.grid, units);
}

}  // namespace

void preparePass(Run& r) {
  Pass& p = *r.pass;
  allocatePackages(r, p);
  readAquifer(r, p);
  readPackages(r, p);
  prepareSolute(r);
  startObservations(r);
  startSensitivities(r);
  startEstimation(r);
}

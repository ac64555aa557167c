#include "driver/solute.h"

#include "driver/phases.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ghb.h"
#include "stress/riv.h"
#include "stress/wel.h"
#include "transport/dispersion/implicit.h"
#include "transport/ellam/ellam.h"
#include "transport/flowstep/barriers.h"
#include "transport/flowstep/coefficients.h"
#include "transport/flowstep/faceflows.h"
#include "transport/flowstep/newwater.h"
#include "transport/flowstep/stability.h"
#include "transport/flowstep/thickness.h"
#include "transport/input/define.h"
#include "transport/input/prepare.h"
#include "transport/move.h"
#include "transport/particles/start.h"
#include "transport/reactions/dp.h"
#include "transport/reports/budget.h"
#include "transport/reports/concentrations.h"
#include "transport/reports/mnwo.h"
#include "transport/reports/observedparticles.h"
#include "transport/reports/statistics.h"
#include "transport/reports/wells.h"
#include "transport/sources/packages.h"
#include "transport/weighted/flowstep.h"
#include "transport/weighted/input.h"
#include "wells/mnwi.h"

namespace {

// The packages of the flow model that bring water and take it.
std::vector<std::string_view> waterTypes(const NameFile& names) {
  std::vector<std::string_view> types;
  for (std::size_t row = 0; row < CUNIT.size(); ++row)
    if (CUNIT[row].role == FileRole::Water && names.IUNIT[row] > 0) types.push_back(CUNIT[row].type);
  return types;
}

// How much water the cells hold, and the particles that carry solute in it.
void fillCells(Run& r, Pass& p, Transport& t) {
  const bool first = p.time.KPER == t.options.IPERQSL;
  QSL1THCKAD(*p.flowPackage, p.time, p.flow, t.subgrid, t.water);
  if (p.time.KSTP == 1 && (first || p.time.steady())) {
    startThickness(*p.flowPackage, p.time, p.flow, t.subgrid, t.water, r.units);
    thickenFilms(r.grid, t.subgrid, t.water);
    QSL1PTSTART(p.time, t, r.units);
    if (first && t.ellam) startEllam(t);
    if (first && t.weighted) PTWT1INIT(t, r.units);
    if (first && t.dp) QSL1DPMASS0(t.subgrid, t.options, t.water, *t.dp, t.budget);
  }
  if (!p.time.steady()) UPDATE(*p.flowPackage, p.time, t.subgrid, t.options, p.flow, t.water, r.units);
  thickenFilms(r.grid, t.subgrid, t.water);
  if (t.dp) shiftPores(t.subgrid, t.water, *t.dp, t.budget);
}

// Where the water flows, and what the packages add to it.
DispersionLimit takeFlows(Run& r, Pass& p, Transport& t) {
  Units& units = r.units;
  if (p.fhb) QSL1FHB1HD(*p.fhb, r.grid, p.time, t, units);
  QSL1SRCINIT(*p.flowPackage, t);
  QSL1SGBFLX(*p.flowPackage, p.flow, t.subgrid, t.water);
  addFallenWater(*p.flowPackage, p.time, p.flow, t);
  const DispersionLimit limit = t.options.disperses() ? DSP1FM(p.time, t, units) : DispersionLimit{};
  if (t.files.has("BFLX")) QSL1CHBFLX(r.grid, p.flow, t, units);
  for (const OutsideWater& water : p.budget.water) takeWater(water, r.grid, p.time, p.flow, t, units);
  return limit;
}

void divideStep(Run& r, Pass& p, Transport& t, const DispersionLimit& dispersion) {
  const CeldisLimit celdis = VELO(r.grid, p.time, p.flow, t, r.units);
  QSL1STABCK(p.time, celdis, dispersion, t, r.units);
  if (t.implicit)
    QSL1MOCIMPFM(t.subgrid, t.options, t.water, t.dispersion, t.moves, t.solute, *t.implicit);
  if (t.ellam) prepareEllam(p.time, t, r.units);
  else if (!t.weighted) emptyDriedCells(p.time, t);
  if (t.weighted) PTWT1SRC(*p.flowPackage, p.time, t, r.units);
}

}  // namespace

void defineSolute(Run& r) {
  const int IN = r.names.unit("QSL");
  if (IN <= 0) return;
  r.qsl = QSL1BASDF(IN, waterTypes(r.names), r.grid, r.time, r.units);
}

void countSolute(Run& r) {
  if (!r.qsl) return;
  QSL1BASAL(*r.qsl, r.grid, r.space, r.units);
  if (r.qsl->options.PTWTFLAG()) PTWT1AL(*r.qsl, r.space, r.units);
  if (r.qsl->files.has("OBS")) QSL1OBSAL(r.qsl->options, r.space, r.units);
  if (r.qsl->files.has("PTOB")) QSL1PTOBAL(*r.qsl, r.space, r.units);
  QSL1BFLXAL(r.qsl->files, r.qsl->options, r.space, r.units);
  QSL1PCTAL(*r.qsl, r.space, r.units);
}

void allocateSolute(Run& r) {
  if (!r.qsl) return;
  Pass& p = *r.pass;
  p.transport = std::make_unique<Transport>(*r.qsl, r.grid);
  if (r.qsl->files.has("CCBD")) QSL1CCBDAL(*r.qsl, p.space, r.units);
  p.transport->others = {p.sfr.get(), p.lak.get(), p.mnw1.get(), p.mnw2.get()};
  if (p.mnw1) QSL1MNW1AL(*p.mnw1, p.space, r.units);
  if (p.mnw2) QSL1MNW2AL(*p.mnw2, p.space, r.units);
  if (r.qsl->files.has("MNWO")) QSL1MNWOAL(*p.mnw2, r.qsl->options, p.space, r.units);
  if (p.rch) QSL1CRCH5AL(*p.rch, r.qsl->files, r.qsl->subgrid, p.space, r.units);
  if (p.hfb) QSL1CHFBAL(*p.hfb, r.qsl->files, r.qsl->subgrid, p.space, r.units);
}

void prepareSolute(Run& r) {
  Pass& p = *r.pass;
  if (!p.transport) return;
  Transport& t = *p.transport;
  if (p.wel) requireFlows(p.wel->CBCALLOC, "WELL", r.units);
  if (p.drn) requireFlows(p.drn->CBCALLOC, "DRAIN", r.units);
  if (p.riv) requireFlows(p.riv->CBCALLOC, "RIVER", r.units);
  if (p.ghb) requireFlows(p.ghb->CBCALLOC, "GENERAL HEAD", r.units);
  if (p.drt) requireFlows(p.drt->CBCALLOC, "DRT", r.units);
  if (p.ITERP > 1) QSL1REWIND(t.files, r.units);
  if (p.hfb) QSL1CHFBRP(*p.hfb, r.grid, p.flow, t.files, t.subgrid, t.dispersion, r.units);
  QSL1RP(*p.flowPackage, p.time, p.flow, t, r.units);
}

void beginSolute(Run& r) {
  Pass& p = *r.pass;
  if (!p.transport) return;
  Transport& t = *p.transport;
  if (p.chd) QSL1CHD6RP(*p.chd, r.grid, p.time, t, r.units);
  if (p.rch) QSL1CRCH5RP(*p.rch, p.time, t, r.units);
  if (t.files.has("CCBD")) QSL1CCBDRP(p.time, t, r.units);
  const bool first = p.time.KPER == t.options.IPERQSL;
  if (t.files.has("PTOB")) {
    if (first) QSL1PTOBRP(t.files.unit("PTOB"), t.subgrid, t.options, t.outputs, r.units);
    QSL1PTMNWRP(p.mnw2.get(), t.subgrid, t.outputs, r.units);
  }
  if (!first) return;
  if (t.files.has("MNWO")) QSL1MNWORP(t, r.units);
  Time before = p.time;  // the first step
  before.KSTP = 0;
  QSL1CNOT(r.grid, before, t, r.units);
  if (t.dp && t.dp->DPOUTPUT != 0) QSL1DP6OT(before, t, r.units);
  if (t.files.has("OBS")) QSL1OBSOT(p.flow, t, r.units);
}

bool soluteMoves(const Run& r) {
  const Transport* t = r.pass->transport.get();
  return t && r.pass->time.KPER >= t->options.IPERQSL;
}

namespace {

void moveThroughStep(Run& r, bool converged) {
  Pass& p = *r.pass;
  Transport& t = *p.transport;
  if (!converged) {
    r.units.writeFree(r.units.IOUTQSL);
    r.units.writeFree(r.units.IOUTQSL, "*** FLOW MODEL FAILED TO CONVERGE; TRANSPORT MODEL NOT CALLED ***");
    return;
  }
  fillCells(r, p, t);
  const DispersionLimit dispersion = takeFlows(r, p, t);
  divideStep(r, p, t, dispersion);
  for (t.moves.IMOV = 1; t.moves.IMOV <= t.moves.NMOV; ++t.moves.IMOV) {
    MVOT(r.grid, p.time, p.flow, t, r.units);
    if (p.mnwi) writeObserved(p.mnwi->observed, *p.mnw2, true, t.moves.SUMTCH, 0, r.units);
    readGages(r, t.moves.SUMTCH);
  }
}

}  // namespace

void moveSolute(Run& r, bool converged) {
  if (!r.pass->transport) return;
  if (soluteMoves(r)) moveThroughStep(r, converged);
  showWells(r);
}

void endSolute(Run& r) {
  const Transport* t = r.pass->transport.get();
  if (!t || t->moves.NMOV == 0) return;
  r.units.write(0, "(//)"_f);
  warnOfBudget(*t, r.units);
}

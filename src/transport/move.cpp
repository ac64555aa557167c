#include "transport/move.h"

#include "transport/dispersion/explicit.h"
#include "transport/dispersion/implicit.h"
#include "transport/dispersion/limits.h"
#include "transport/ellam/ellam.h"
#include "transport/flowstep/newwater.h"
#include "transport/particles/mover.h"
#include "transport/particles/start.h"
#include "transport/reactions/age.h"
#include "transport/reactions/dk.h"
#include "transport/reactions/dp.h"
#include "transport/reports/budget.h"
#include "transport/reports/concentrations.h"
#include "transport/reports/massbalance.h"
#include "transport/reports/observedparticles.h"
#include "transport/reports/statistics.h"
#include "transport/reports/wells.h"
#include "transport/sources/boreholes.h"
#include "transport/sources/lakes.h"
#include "transport/state/schedule.h"
#include "transport/weighted/mover.h"
#include "transport/weighted/weighted.h"

namespace {

// On the screen, where each line takes the place of the one before. Where nobody watches, one for a time step is enough.
void showProgress(const Time& time, const Moves& moves, Units& units) {
  if (units.isWatched() ? !units.progressIsDue() && !lastOfRun(moves, time) : moves.IMOV > 1) return;
  units.showProgress(formatText("(' MOVE ',I7,' OF ',I7,'; STEP ',I7,' OF ',I7,'; PERIOD ',I5,' OF ',I5)"_f,
                                moves.IMOV, moves.NMOV, time.KSTP, time.NSTEP[time.KPER], time.KPER, time.NPER));
}

void MVOTSTART(const Time& time, Moves& moves, Solute& solute, Particles& particles) {
  moves.SUMTCH = moves.last() ? double{time.TOTIM} : moves.SUMTCH + moves.TIMV;
  solute.CONCOLD = solute.CONC;
  particles.NPOLD = particles.NPCELL;
  particles.NPCELL.fill(0);
}

// What sources, reactions and dispersion change, with each in its own way from the mean concentrations. Weighted
// particles have the water of sources already.
void changeExplicitly(Transport& t) {
  if (!t.weighted) SMOC5SRC(t.options, t.sources, t.moves, t.particles, t.solute, t.budget);
  if (t.dk && t.dk->grows()) QSL1DKMOC(t.subgrid, t.water, t.moves, *t.dk, t.weighted.get(), t.solute, t.budget);
  if (t.dp) QSL1DPMOC(t.subgrid, t.water, t.moves, *t.dp, t.weighted.get(), t.solute, t.budget);
  if (!t.options.disperses()) return;
  if (t.weighted)
    disperseWeights(t.subgrid, t.options, t.water, t.moves, t.weighted->CELVOL, t.weighted->SUMWT, presentCells(t),
                    t.solute);
  else
    SMOC5DSP(t.subgrid, t.options, t.water, t.moves, t.dispersion, t.solute);
}

// Solute spreads only between the cells that have weighted particles, and these change by what they weigh: more or less
// than their cell holds. So each move has equations of its own.
Dispersion& formulateWeights(Transport& t) {
  const WeightedParticles& w = *t.weighted;
  Dispersion& dispersion = presentCells(t);
  QSL1MOCIMPFM(t.subgrid, t.options, t.water, dispersion, t.moves, t.solute, *t.implicit);
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    double& diagonal = t.implicit->IMPDIAG[n];
    if (w.SUMWT[n] > 0) diagonal += (w.SUMWT[n] - w.CELVOL[n]) / t.subgrid.areaOf(n);
    if (w.isHeld(n)) diagonal *= 1e12;  // it doesn't change
  }
  return dispersion;
}

// Particles of a held cell pay for what it gives to the cells around. They get it back (holdConcentrations).
void chargeHeldCells(const Dispersion& dispersion, Transport& t) {
  const WeightedParticles& w = *t.weighted;
  const ImplicitDispersion& implicit = *t.implicit;
  Cells<Real>& DCONC = t.solute.DCONC;
  std::vector<std::pair<int, double>> changes;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (!w.isHeld(n) || w.SUMWT[n] <= 0) continue;
    double spread = 0;
    for (Axis axis : AXES) {
      const Cells<Real>& D = dispersion.DISP[axis][axis];
      const int step = t.subgrid.step(highSide(axis));
      spread += double{D[n]} * DCONC[n + step] + double{D[n - step]} * DCONC[n - step];
    }
    const double gained = implicit.IMPRHS[n] + t.options.FDTMTH * t.moves.TIMV * spread;
    changes.emplace_back(n, gained * t.subgrid.areaOf(n) / w.SUMWT[n]);
  }
  for (const auto& [n, change] : changes) DCONC[n] = static_cast<Real>(change);
}

// PTWT1CONC wants to know what would change if the particles filled their cell.
void relateToCells(const WeightedParticles& w, Cells<Real>& DCONC) {
  for (int n = 0; n < DCONC.size(); ++n)
    if (w.SUMWT[n] > 0) DCONC[n] *= w.SUMWT[n] / w.CELVOL[n];
}

// The last solution can still have cells out of which cross terms take too much. That goes back the way it came. Held cells have no limits:
// they have paid already.
void limitSolution(Dispersion& dispersion, Transport& t) {
  const WeightedParticles* const w = t.weighted.get();
  Solute& s = t.solute;
  Cells<double> &change = dispersion.change, &after = dispersion.after, &before = t.implicit->changed;
  if (change.empty()) change = after = t.subgrid.cells<double>();
  bool any = false;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const bool isHeld = w && w->isHeld(n);
    const double holds = t.water.IBOUND[n] == 0 ? 0 : w ? w->SUMWT[n] / t.subgrid.areaOf(n) : double{s.RF[n]} * t.water.POROS[n] * t.water.THCK[n];
    change[n] = holds > 0 ? t.moves.TIMV / holds : 0;
    after[n] = before[n] = isHeld ? (s.possible.least + s.possible.most) / 2 : s.CONC[n] + s.DCONC[n];
    any |= change[n] != 0 && after[n] < s.possible.least;
  }
  if (!any) return;
  limitFluxes(t.subgrid, s.possible, change, dispersion.crossFlux, after);
  for (int n = 0; n < t.subgrid.nodes(); ++n) s.DCONC[n] += after[n] - before[n];
}

void changeImplicitly(Transport& t, Units& units) {
  ImplicitDispersion& implicit = *t.implicit;
  Dispersion& dispersion = t.weighted ? formulateWeights(t) : t.dispersion;
  if (t.weighted)
    implicit.IMPEXPL.fill(0);
  else
    SMOCIMPSRC(t.subgrid, t.options, t.sources, t.moves, t.particles, t.solute, implicit, t.budget);
  if (t.dk && t.dk->grows()) QSL1DKMOCIMP(t.subgrid, t.water, t.moves, *t.dk, t.weighted.get(), t.solute, implicit, t.budget);
  if (t.dp) QSL1DPMOCIMP(t.subgrid, t.options, t.water, t.moves, *t.dp, t.weighted.get(), t.solute, implicit);
  solveDispersion(t.subgrid, t.options, t.water, dispersion, t.moves, implicit, t.solute, units);
  if (t.dp) MOCIMPDPCOR(t.subgrid, t.options, t.water, t.moves, t.weighted.get(), t.solute, *t.dp, t.budget);
  if (t.weighted) chargeHeldCells(dispersion, t);
  if (implicit.crossed) limitSolution(dispersion, t);
  if (t.weighted) relateToCells(*t.weighted, t.solute.DCONC);
}

void report(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  t.ellam ? QSL1BDELL(t) : QSL1BDMOC(t);
  QSL1CNOT(grid, time, t, units);
  if (t.weighted) QSL1MBRPOT(time, t, units);
  QSL1PCTOT(time, t, units);
  if (t.dp && t.dp->DPOUTPUT != 0) QSL1DP6OT(time, t, units);
  if (t.files.has("OBS")) QSL1OBSOT(flow, t, units);
  if (!t.outputs.boreholes.empty())
    writeObserved(t.outputs.boreholes, *t.others.mnw2, true, t.moves.SUMTCH, t.moves.TIMV, units);
  writeParticles(time, t, units);
  if (t.weighted && !lastOfRun(t.moves, time)) refillCells(t, units);
}

void carryOn(const Flow& flow, Transport& t, Units& units) {
  if (t.weighted) {
    MOVEWT(flow, t, units);
    return findPossible(t.subgrid, t.water, t.sources, t.solute);
  }
  MOVE(t, units);
  if (t.files.has("PTOB")) PTOBWRITE(t, false, units);
}

void moveParticles(const Flow& flow, Transport& t, Units& units) {
  if (t.moves.IMOV == 1 && !t.weighted) startWettedCells(t);
  if (t.options.AGER) {
    const double increment = t.moves.TIMV * *t.options.AGER;
    if (t.weighted) QSL1AGEMOCWT(increment, t.water, t.solute, t.particles, t.budget);
    else QSL1AGEMOC(increment, t.subgrid, t.water, t.solute, t.particles, t.budget);
  }
  carryOn(flow, t, units);
  t.solute.DCONC.fill(0);
  t.implicit ? changeImplicitly(t, units) : changeExplicitly(t);
  t.weighted ? PTWT1CONC(t) : SMOC5CONC(t.options, t.water, t.sources, t.moves, t.solute, t.particles);
}

}  // namespace

void MVOT(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  showProgress(time, t.moves, units);
  MVOTSTART(time, t.moves, t.solute, t.particles);
  releaseFromLakes(grid, time, t);
  MNWROUTE(t);
  t.sources.sumSolute();
  t.ellam ? moveEllam(t, units) : moveParticles(flow, t, units);
  if (t.weighted) mixOverlap(t);
  MNWENDMOVE(t);
  QSL1LAKSFR(grid, time, t, units);
  report(grid, time, flow, t, units);
}

#include "transport/move.h"

#include "transport/dispersion/explicit.h"
#include "transport/dispersion/implicit.h"
#include "transport/ellam/ellam.h"
#include "transport/particles/mover.h"
#include "transport/particles/start.h"
#include "transport/reactions/age.h"
#include "transport/reactions/dk.h"
#include "transport/reactions/dp.h"
#include "transport/reports/budget.h"
#include "transport/reports/concentrations.h"
#include "transport/reports/statistics.h"
#include "transport/reports/wells.h"

namespace {

// On the screen, where each move takes the line of the one before.
void showProgress(const Time& time, const Moves& moves, Units& units) {
  units.showProgress(formatText("(' MOVE ',I7,' OF ',I7,'; STEP ',I7,' OF ',I7,'; PERIOD ',I5,' OF ',I5)"_f,
                                moves.IMOV, moves.NMOV, time.KSTP, time.NSTEP[time.KPER], time.KPER, time.NPER));
}

void MVOTSTART(const Time& time, Moves& moves, Solute& solute, Particles& particles) {
  moves.SUMTCH = moves.last() ? double{time.TOTIM} : moves.SUMTCH + moves.TIMV;
  solute.CONCOLD = solute.CONC;
  particles.NPOLD = particles.NPCELL;
  particles.NPCELL.fill(0);
}

// What sources, reactions and dispersion change, with each in its own way from the mean concentrations.
void changeExplicitly(Transport& t) {
  SMOC5SRC(t.subgrid, t.options, t.water, t.sources, t.moves, t.solute, t.budget);
  if (t.dk && t.dk->grows()) QSL1DKMOC(t.subgrid, t.water, t.moves, *t.dk, t.solute, t.budget);
  if (t.dp) QSL1DPMOC(t.subgrid, t.water, t.moves, *t.dp, t.solute, t.budget);
  if (t.options.disperses()) SMOC5DSP(t.subgrid, t.options, t.water, t.moves, t.dispersion, t.solute);
}

void changeImplicitly(Transport& t, Units& units) {
  ImplicitDispersion& implicit = *t.implicit;
  SMOCIMPSRC(t.subgrid, t.options, t.water, t.sources, t.moves, t.solute, implicit, t.budget);
  if (t.dk && t.dk->grows()) QSL1DKMOCIMP(t.subgrid, t.water, t.moves, *t.dk, t.solute, implicit, t.budget);
  if (t.dp) QSL1DPMOCIMP(t.subgrid, t.options, t.water, t.moves, *t.dp, t.solute, implicit);
  solveDispersion(t.subgrid, t.options, t.water, t.dispersion, t.moves, implicit, t.solute, units);
  if (t.dp) MOCIMPDPCOR(t.subgrid, t.options, t.water, t.moves, t.solute, *t.dp, t.budget);
}

void moveParticles(Transport& t, Units& units) {
  if (t.options.AGER)
    QSL1AGEMOC(t.moves.TIMV * *t.options.AGER, t.subgrid, t.water, t.solute, t.particles, t.budget);
  MOVE(t.files, t.subgrid, t.options, t.water, t.sources, t.moves, t.dk ? &*t.dk : nullptr, t.solute, t.particles,
       units);
  t.solute.DCONC.fill(0);
  t.implicit ? changeImplicitly(t, units) : changeExplicitly(t);
  SMOC5CONC(t.water, t.solute, t.particles);
}

void report(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  t.ellam ? QSL1BDELL(t) : QSL1BDMOC(t);
  QSL1CNOT(grid, time, t, units);
  QSL1PCTOT(time, t, units);
  if (t.dp && t.dp->DPOUTPUT != 0) QSL1DP6OT(time, t, units);
  if (t.files.has("OBS")) QSL1OBSOT(flow, t, units);
  writeParticles(time, t, units);
}

}  // namespace

void MVOT(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  showProgress(time, t.moves, units);
  MVOTSTART(time, t.moves, t.solute, t.particles);
  t.ellam ? moveEllam(t, units) : moveParticles(t, units);
  report(grid, time, flow, t, units);
}

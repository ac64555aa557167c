#include "transport/ellam/ellam.h"

#include <cmath>

#include "transport/dispersion/limits.h"
#include "transport/ellam/range.h"
#include "transport/reports/budget.h"

Ellam::Ellam(const Subgrid& s)
    : around(s), C(s), room(s), earlier{Earlier{C, C, C}, {C, C, C}, {C, C, C}, {C, C, C}}, tracked{-1, {}, {}, {}, room},
      system(around, s.nodes()), spreads(s), equations(s, around), grows(s), stays(s), levelling(s), leaving(s) {}

void ELLMATVEC(Transport& t) {
  Ellam& e = *t.ellam;
  e.stored = {};
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    t.solute.CONC[n] = t.water.IBOUND[n] == 0 ? t.options.CONCINACT : static_cast<Real>(e.C[n]);
    const double mass = e.room[n] * e.C[n], dissolved = t.solute.RFFLAG ? mass / t.solute.RF[n] : mass;
    e.stored.dissolved += dissolved;
    e.stored.sorbed += mass - dissolved;
  }
}

void ELLSYSTEM(Transport& t) {
  Ellam& e = *t.ellam;
  double* diagonal = e.system[e.around.middle()];
  for (int n = 0; n < t.subgrid.nodes(); ++n) diagonal[n] = t.water.IBOUND[n] == 0 ? 1 : e.spreads[n] + e.room[n];
}

namespace {

// Where solute spreads far, the last digits of what spreads are many of what is there. All of it together is known.
void keepMass(const NodeValues& room, const std::vector<double>& mass, NodeValues& C) {
  double lacks = 0, there = 0;
  for (int n = 0; n < C.size(); ++n) {
    lacks += mass[n] - room[n] * C[n];
    there += room[n] * std::abs(C[n]);
  }
  if (there == 0) return;
  for (int n = 0; n < C.size(); ++n) C[n] += lacks / there * std::abs(C[n]);
}

void ELLGMRES(const std::vector<double>& mass, Ellam::Earlier& earlier, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const auto& [last, before, first] = earlier;  // they show where the next one leads: that halves the work of the solver
  for (int n = 0; t.moves.IMOV > 3 && n < e.C.size(); ++n) e.C[n] = 3 * (last[n] - before[n]) + first[n];
  const auto [IERR, ITER, ERR] = e.equations.SSDGMR(mass.data(), 1e-9, 10'000, e.C);
  if (IERR == 0) {
    keepMass(e.room, mass, e.C);
    std::rotate(earlier.begin(), earlier.end() - 1, earlier.end());
    earlier[0] = e.C;
    return;
  }
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT);
  units.writeFree(IOUT, "*** ERROR IN SOLVER ***");
  units.writeFree(IOUT, "MOVE", t.moves.IMOV, " OUT OF", t.moves.NMOV);
  units.writeFree(IOUT, "IN SSDGMR, IERR=", IERR);
  if (IERR == 1) units.writeFree(IOUT, "Max number((NRMAX+1)*MAXL) of linear iterations performed");
  else units.writeFree(IOUT, "GMRES failed to reduce last residual in MAXL iterations.  The iteration has stalled.");
  USTOP();
}

// The mass at the nodes spreads for half of a move.
void spread(std::vector<double>& mass, std::span<Ellam::Earlier> earlier, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  if (!t.options.disperses()) {
    for (int n = 0; n < e.C.size(); ++n) e.C[n] = e.room[n] > 0 ? mass[n] / e.room[n] : 0;
    return;
  }
  for (Ellam::Earlier& each : earlier) {
    ELLGMRES(mass, each, t, units);
    for (int n = 0; n < e.C.size(); ++n) mass[n] = e.room[n] * e.C[n];
  }
}

// What was in the cells. On its way it decays and ages as it would have done there.
void leave(Transport& t, double remains, double aged, Units& units) {
  Ellam& e = *t.ellam;
  t.budget[SoluteTerm::Decay].add((remains - 1) * (e.stored.dissolved + e.stored.sorbed));
  std::vector<double> mass(static_cast<std::size_t>(e.C.size()));
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    e.C[n] *= remains;
    mass[n] = e.room[n] * e.C[n];
  }
  if (t.options.disperses()) spread(mass, std::span(e.earlier).first(2), t, units);
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    e.leaving.C[n] = t.water.IBOUND[n] == 0 ? 0 : e.C[n] + aged;
    t.budget[SoluteTerm::AgeMass].in += aged * e.room[n];
  }
  e.leaving.findRises(t.subgrid, t.water);
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double part = e.room[n] / e.tracked.room[n];
    e.leaving.C[n] *= part;
    for (NodeValues& rises : e.leaving.rises) rises[n] *= part;
  }
  e.fromCells.add(e.leaving, e.ELLRHS.data());
}

// What comes with water from outside.
void enter(Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<double> rates;
  for (int cell : e.entering.cells) rates.push_back(t.sources.SRCMASS[cell]);
  for (int i : e.entering.faces) {
    const auto& [cell, side, flow] = t.water.boundary[i];
    rates.push_back(flow * t.sources.CPRIME(cell, side, t.subgrid));
  }
  e.entering.arrivals.add(rates.data(), e.ELLRHS.data());
  for (std::size_t i = 0; i < rates.size(); ++i) t.budget.SRCTERMDECAY += rates[i] * e.entering.lost[i];
  t.budget.SRCTERMAGE += e.entering.age;
}

// Where more has arrived than belongs there it moves on. What sinks have taken too much on its way is back in their cells before.
void settle(Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<double> water = e.arrives;
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    const int cell = e.sinks[i].cell;
    const double passed = e.takenOnTheWay(e.arrives)[i], tooMuch = passed + t.sources.SNKFLO[cell] * t.moves.TIMV;
    if (tooMuch <= 0) continue;
    for (std::vector<double>* arrived : {&water, &e.ELLRHS}) {
      double& taken = e.takenOnTheWay(*arrived)[i];
      const double back = tooMuch / passed * taken;
      taken -= back;
      (*arrived)[cell] += back;
    }
  }
  e.levelling.moveOn(t.subgrid, water, e.ELLRHS);
  e.ELLOUTMASS = e.ELLRHS[t.subgrid.nodes()];
  if (t.options.AGER)
    for (int n = 0; n < t.subgrid.nodes(); ++n) e.ELLRHS[n] += t.sources.ETFLOW[n] * t.moves.TIMV * t.solute.CONCOLD[n];
}

// What sinks still lack they take from their cells: half of it from the water that was there before the move, but no more of that than is
// left when all has moved, else concentrations would swing. The rest comes from all that is there now.
void ELLCELLLOOP2(Transport& t) {
  Ellam& e = *t.ellam;
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    auto& [cell, lingers, CONC] = e.sinks[i];
    const double wants = -t.sources.SNKFLO[cell] * t.moves.TIMV, lacks = std::max(0.0, wants - e.takenOnTheWay(e.arrives)[i]);
    const double before = std::min(lacks / 2, lingers * (e.room[cell] - e.grows[cell])), after = lacks - before;
    double &there = e.ELLRHS[cell], &taken = e.takenOnTheWay(e.ELLRHS)[i];
    const double old = before * e.C[cell], mass = old + (there - old) * after / (e.room[cell] + after);
    there -= mass;
    taken += mass;
    CONC = wants > 0 ? taken / wants : e.C[cell];  // a steady state may take no time
  }
}

// Where water evaporates its solute stays behind, but not its age.
void keepWithin(const Range& range, Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<double> thickened(static_cast<std::size_t>(t.subgrid.nodes()));
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double takesAge = t.options.AGER ? t.sources.ETFLOW[n] * t.moves.TIMV : 0;
    thickened[n] = std::max(0.0, (e.room[n] - e.grows[n] + e.stays[n] + takesAge) / e.room[n]);
  }
  keepWithin(range, t.subgrid, t.water, e.around, e.room, thickened, e.C);
}

}  // namespace

void moveEllam(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const double remains = std::exp(-t.options.DECAY * t.moves.TIMV), aged = t.options.AGER ? t.moves.TIMV * *t.options.AGER : 0;
  findPossible(t.subgrid, t.water, t.sources, t.solute);
  Range range = t.solute.possible;
  for (double C : {range.least, range.most}) range.add(remains * C + aged);
  e.ELLRHS.assign(e.entering.aged.begin(), e.entering.aged.end());
  leave(t, remains, aged, units);
  enter(t);
  settle(t);
  for (int n = 0; n < e.room.size(); ++n) e.room[n] += e.grows[n];
  ELLCELLLOOP2(t);
  ELLSYSTEM(t);
  spread(e.ELLRHS, std::span(e.earlier).last(2), t, units);
  for (std::size_t i = 0; i < e.arrives.size(); ++i) e.arrives[i] += e.arrivesMore[i];
  e.levelling.toNextMove();
  keepWithin(range, t);
  ELLMATVEC(t);
  for (int n = 0; n < t.subgrid.nodes(); ++n) t.solute.CAVG[n] = (double{t.solute.CONCOLD[n]} + t.solute.CONC[n]) / 2;
}

void QSL1BDELL(Transport& t) {
  t.budget.dissolved.present = t.ellam->stored.dissolved;
  t.budget.sorbed.present = t.ellam->stored.sorbed + t.budget.rock.mass;
  accountSources(t, [&](const SourceTerm& s) {
    if (s.term != SoluteTerm::Evapotranspiration) return t.ellam->ofSink(s.cell);
    return t.options.AGER ? double{t.solute.CONCOLD[s.cell]} : 0;
  });
  t.budget[SoluteTerm::SubgridBoundary].out -= t.ellam->ELLOUTMASS;
}

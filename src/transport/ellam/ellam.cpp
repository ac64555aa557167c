#include "transport/ellam/ellam.h"

#include <cmath>

#include "transport/ellam/range.h"
#include "transport/ellam/spreading.h"
#include "transport/reports/budget.h"

Ellam::Ellam(const Subgrid& s)
    : around(s), C(s), room(s), earlier{C, C}, followed{0, {}, {}, {}, room}, system(around, s.nodes()), spreads(s),
      equations(s, around), grows(s), stays(s), levelling(s), leaving(s) {}

namespace {

// What the cells hold.
void ELLMATVEC(const Solute& solute, Ellam& e) {
  e.stored = {};
  for (int n = 0; n < e.C.size(); ++n) {
    const double mass = e.room[n] * e.C[n], dissolved = solute.RFFLAG ? mass / solute.RF[n] : mass;
    e.stored.dissolved += dissolved;
    e.stored.sorbed += mass - dissolved;
  }
}

// What a cell holds for a unit of concentration at its node when the flow time step ends.
double ELLNODEMASS(const Transport& t, int n) { return t.water.poreVolume(n, t.subgrid) * t.solute.RF[n]; }

void showConcentrations(Transport& t) {
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    t.solute.CONC[n] = t.water.IBOUND[n] == 0 ? t.options.CONCINACT : static_cast<Real>(t.ellam->C[n]);
}

}  // namespace

void startEllam(Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    e.C[n] = t.solute.CONC[n];
    e.room[n] = ELLNODEMASS(t, n);
  }
  ELLMATVEC(t.solute, e);
  t.budget.dissolved.initial = e.stored.dissolved;
  t.budget.sorbed.initial = e.stored.sorbed;
}

namespace {

// Water that comes to each cell in a move and isn't taken by sinks nor flows on.
void findWhatStays(Transport& t) {
  NodeValues& stays = t.ellam->stays;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    stays[n] = 0;
    if (t.water.IBOUND[n] == 0) continue;
    double Q = t.sources.SRCFLO[n] + t.sources.SNKFLO[n];
    for (Side side : SIDES)
      if (t.subgrid.has(n, side) && t.water.IBOUND[n + t.subgrid.step(side)] != 0) Q += t.water.inflow(n, side);
    stays[n] = Q * t.moves.TIMV;
  }
  for (const Water::BoundaryFace& face : t.water.boundary)
    if (t.water.IBOUND[face.cell] != 0) stays[face.cell] += face.flow * t.moves.TIMV;
}

// The cells hold what they held. What goes into storage makes room for itself, bit by bit through all moves. The rest of a
// change is there at once: a new steady state, the rock above a rising water table, a cell that becomes wet.
void ELLINIT(Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    e.grows[n] = 0;
    if (t.water.IBOUND[n] == 0) continue;
    const double last = ELLNODEMASS(t, n), before = e.room[n];
    const double stored = t.moves.NMOV * (e.stays[n] + t.sources.ETFLOW[n] * t.moves.TIMV);
    e.room[n] = std::clamp(last - stored, std::min(before, last), std::max(before, last));
    if (e.room[n] > 0) e.C[n] *= before / e.room[n];
    e.grows[n] = (last - e.room[n]) / t.moves.NMOV;
  }
  showConcentrations(t);
}

// No water gets on by another ten thousandth of a cell in a move.
bool flowsAsBefore(const Transport& t) {
  constexpr double little = 1e-4;
  const Ellam::Followed& then = t.ellam->followed;
  const double TIMV = t.moves.TIMV;
  if (std::abs(then.TIMV - TIMV) > 1e-9 * TIMV) return false;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (then.water.IBOUND[n] != t.water.IBOUND[n]) return false;
    if (t.water.IBOUND[n] == 0) continue;
    const double room = ELLNODEMASS(t, n), SRCFLO = t.sources.SRCFLO[n], SNKFLO = t.sources.SNKFLO[n];
    if ((then.SRCFLO[n] > 0) != (SRCFLO > 0) || (then.SNKFLO[n] < 0) != (SNKFLO < 0)) return false;
    double most = std::max({std::abs(then.SRCFLO[n] - SRCFLO), std::abs(then.SNKFLO[n] - SNKFLO),
                            std::abs(then.room[n] - room) / TIMV});
    for (Axis axis : AXES) {
      const Through &a = then.water.flows[n][axis], &b = t.water.flows[n][axis];
      most = std::max({most, std::abs(a.low - b.low), std::abs(a.high - b.high)});
    }
    if (!(most * TIMV <= little * room)) return false;
  }
  for (std::size_t i = 0; i < t.water.boundary.size(); ++i)
    if ((then.water.boundary[i].flow > 0) != (t.water.boundary[i].flow > 0)) return false;
  return true;
}

void followWater(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV;
  e.followed = {TIMV, t.water, t.sources.SRCFLO, t.sources.SNKFLO, e.room};
  for (int n = 0; n < t.subgrid.nodes(); ++n) e.followed.room[n] = ELLNODEMASS(t, n);
  const Ways ways(t.subgrid, t.water, t.sources, t.solute, units);
  Points points(t.options, t.water);
  e.fromCells = ELLSUBCELL(t.subgrid, t.water, t.solute, t.moves, e.around, ways, points);
  e.entering = ELLCELLLOOP(t.subgrid, t.options, t.water, t.solute, t.sources, t.moves, ways, points);
  e.sinks.clear();
  for (int cell : ways.sinks()) e.sinks.push_back({.cell = cell});

  e.system.clear();
  if (t.options.disperses()) ELLDSP27(t.subgrid, t.dispersion, TIMV, e.around, e.system);
  std::copy_n(e.system[e.around.middle()], e.spreads.size(), e.spreads.data());
}

// Uniform water tells how much arrives where.
void levelWater(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const std::size_t nodes = static_cast<std::size_t>(t.subgrid.nodes());
  std::vector<double> flows;
  for (int cell : e.entering.cells) flows.push_back(t.sources.SRCFLO[cell]);
  for (int i : e.entering.faces) flows.push_back(t.water.boundary[i].flow);
  e.arrives = e.entering.arrivingWater(flows);
  e.arrivesMore.assign(e.arrives.size(), 0);
  const auto bring = [&](const NodeValues& water, std::vector<double>& arrives) {
    for (int n = 0; n < t.subgrid.nodes(); ++n)
      e.leaving[n] = t.water.IBOUND[n] == 0 ? 0 : water[n] / e.followed.room[n];
    e.fromCells.add(e.leaving.data(), arrives.data());
  };
  bring(e.room, e.arrives);
  bring(e.grows, e.arrivesMore);

  NodeValues surplus(t.subgrid), more(t.subgrid);
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    surplus[n] = e.arrives[n] - e.room[n] - e.stays[n];
    more[n] = e.arrivesMore[n] - e.grows[n];
  }
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    const int n = e.sinks[i].cell;
    surplus[n] += e.arrives[nodes + 1 + i] + t.sources.SNKFLO[n] * t.moves.TIMV;
    more[n] += e.arrivesMore[nodes + 1 + i];
  }
  e.levelling.plan(t.subgrid, t.water, t.moves.TIMV, e.followed.room, surplus, more, units);
}

// How much each sink takes on its way, before and after the move.
void ELLCELLLOOP2(Transport& t) {
  Ellam& e = *t.ellam;
  double* onTheWay = e.arrives.data() + t.subgrid.nodes() + 1;
  for (Ellam::Sink& sink : e.sinks) {
    const double passed = *onTheWay++, rest = -t.sources.SNKFLO[sink.cell] * t.moves.TIMV - passed;
    sink.givesBack = rest < 0 ? -rest / passed : 0;
    // Half of each, but of the old water no more than is there: else concentrations would swing from move to move.
    sink.before = std::min(std::max(rest, 0.0) / 2, e.room[sink.cell]);
    sink.after = std::max(rest, 0.0) - sink.before;
  }
}

// The equations of the present move, whose cells then have grown.
void ELLSYSTEM(Transport& t) {
  Ellam& e = *t.ellam;
  double* diagonal = e.system[e.around.middle()];
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    diagonal[n] = t.water.IBOUND[n] == 0 ? 1 : e.spreads[n] + e.room[n] + e.grows[n];
  for (const Ellam::Sink& sink : e.sinks) diagonal[sink.cell] += sink.after;
}

}  // namespace

void prepareEllam(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  findWhatStays(t);
  ELLINIT(t);
  const bool known = flowsAsBefore(t);
  if (!known) followWater(t, units);
  levelWater(t, units);
  if (known) return;
  ELLCELLLOOP2(t);
  ELLSYSTEM(t);
  e.equations.take(e.system);
}

namespace {

// Solute that comes with water in the move.
void enter(Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<double> rates;
  for (int cell : e.entering.cells) rates.push_back(t.sources.SRCMASS[cell]);
  for (int i : e.entering.faces) {
    const Water::BoundaryFace& face = t.water.boundary[i];
    rates.push_back(face.flow * t.sources.CPRIME(face.cell, face.side, t.subgrid));
  }
  e.entering.arrivals.add(rates.data(), e.ELLRHS.data());
  for (std::size_t i = 0; i < rates.size(); ++i) t.budget.SRCTERMDECAY += rates[i] * e.entering.lost[i];
}

// Three moves in a row show where the next one leads. That halves the work of the solver.
void guess(int IMOV, Ellam& e) {
  auto& [last, before] = e.earlier;
  for (int n = 0; n < e.C.size(); ++n) {
    const double now = e.C[n];
    if (IMOV > 2) e.C[n] = 3 * (now - last[n]) + before[n];
    before[n] = last[n];
    last[n] = now;
  }
}

void ELLGMRES(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  if (!t.options.disperses()) {
    const double* diagonal = e.system[e.around.middle()];
    for (int n = 0; n < t.subgrid.nodes(); ++n) e.C[n] = e.ELLRHS[n] / diagonal[n];
    return;
  }
  const auto [IERR, ITER, ERR] = e.equations.SSDGMR(e.ELLRHS.data(), 1e-13, 10'000, e.C);
  if (IERR == 0) return;
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT);
  units.writeFree(IOUT, "*** ERROR IN SOLVER ***");
  units.writeFree(IOUT, "MOVE", t.moves.IMOV, " OUT OF", t.moves.NMOV);
  units.writeFree(IOUT, "IN SSDGMR, IERR=", IERR);
  if (IERR == 1) units.writeFree(IOUT, "Max number((NRMAX+1)*MAXL) of linear iterations performed");
  else units.writeFree(IOUT, "GMRES failed to reduce last residual in MAXL iterations.  The iteration has stalled.");
  USTOP();
}

void goToNextMove(Ellam& e) {
  for (int n = 0; n < e.room.size(); ++n) e.room[n] += e.grows[n];
  for (std::size_t i = 0; i < e.arrives.size(); ++i) e.arrives[i] += e.arrivesMore[i];
  e.levelling.toNextMove();
}

// Evaporating water leaves its solute behind, but not its age.
void keepWithin(const Range& range, Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<double> thickened(static_cast<std::size_t>(t.subgrid.nodes()));
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double evaporates = t.options.AGER ? t.sources.ETFLOW[n] * t.moves.TIMV : 0;
    thickened[n] = std::max(0.0, (e.room[n] - e.grows[n] + e.stays[n] + evaporates) / e.room[n]);
  }
  keepWithin(range, t.subgrid, t.water, e.around, e.room, thickened, e.C);
}

}  // namespace

void moveEllam(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const int nodes = t.subgrid.nodes();
  const double TIMV = t.moves.TIMV, remains = std::exp(-t.options.DECAY * TIMV);
  const double aged = t.options.AGER ? TIMV * *t.options.AGER : 0;
  Range range;
  for (int cell : e.entering.cells) range.add(t.sources.SRCMASS[cell] / t.sources.SRCFLO[cell], remains);
  for (int i : e.entering.faces)
    range.add(t.sources.CPRIME(t.water.boundary[i].cell, t.water.boundary[i].side, t.subgrid), remains);
  e.ELLRHS.assign(e.entering.aged.begin(), e.entering.aged.end());
  t.budget.SRCTERMAGE += e.entering.age;

  // What decays and ages on its way does so wherever it goes.
  t.budget[SoluteTerm::Decay].add((remains - 1) * (e.stored.dissolved + e.stored.sorbed));
  for (int n = 0; n < nodes; ++n) {
    if (t.water.IBOUND[n] == 0) {
      e.leaving[n] = 0;
      e.ELLRHS[n] = remains * e.C[n];
      continue;
    }
    const double C = remains * e.C[n] + aged;
    t.budget[SoluteTerm::AgeMass].in += aged * e.room[n];
    e.leaving[n] = C * e.room[n] / e.followed.room[n];
    if (e.room[n] > 0) range.add(C);
  }
  e.fromCells.add(e.leaving.data(), e.ELLRHS.data());
  enter(t);

  ELLCELLLOOP2(t);
  std::vector<double> water = e.arrives;
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    const std::size_t place = nodes + 1 + i;
    for (std::vector<double>* all : {&water, &e.ELLRHS}) {
      const double back = e.sinks[i].givesBack * (*all)[place];
      (*all)[place] -= back;
      (*all)[e.sinks[i].cell] += back;
    }
  }
  e.levelling.moveOn(t.subgrid, water, e.ELLRHS);
  e.ELLOUTMASS = e.ELLRHS[nodes];

  double* taken = e.ELLRHS.data() + nodes + 1;
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    const double mass = e.sinks[i].before * e.C[e.sinks[i].cell];
    e.ELLRHS[e.sinks[i].cell] -= mass;
    taken[i] += mass;
  }
  if (t.options.AGER)
    for (int n = 0; n < nodes; ++n) e.ELLRHS[n] += t.sources.ETFLOW[n] * TIMV * e.C[n];
  ELLSYSTEM(t);
  guess(t.moves.IMOV, e);
  ELLGMRES(t, units);
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    Ellam::Sink& sink = e.sinks[i];
    sink.CONC = (taken[i] + sink.after * e.C[sink.cell]) / (-t.sources.SNKFLO[sink.cell] * TIMV);
  }
  goToNextMove(e);
  keepWithin(range, t);
  showConcentrations(t);
  for (int n = 0; n < nodes; ++n) t.solute.CAVG[n] = (double{t.solute.CONCOLD[n]} + t.solute.CONC[n]) / 2;
  ELLMATVEC(t.solute, e);
}

void QSL1BDELL(Transport& t) {
  t.budget.dissolved.present = t.ellam->stored.dissolved;
  t.budget.sorbed.present = t.ellam->stored.sorbed;
  accountSources(t, [&](const SourceTerm& s) {
    if (s.term != SoluteTerm::Evapotranspiration) return t.ellam->ofSink(s.cell);
    return t.options.AGER ? double{t.solute.CONCOLD[s.cell]} : 0;
  });
  for (const Water::BoundaryFace& b : t.water.boundary)
    if (b.flow > 0)
      t.budget[SoluteTerm::SubgridBoundary].in +=
          b.flow * t.sources.CPRIME(b.cell, b.side, t.subgrid) * t.moves.TIMV;
  t.budget[SoluteTerm::SubgridBoundary].out -= t.ellam->ELLOUTMASS;
}

#include <cmath>

#include "transport/ellam/ellam.h"
#include "transport/ellam/spreading.h"
#include "transport/flowstep/newwater.h"

namespace {

// What a cell holds for a unit of concentration at its node when the flow time step ends.
double ELLNODEMASS(const Transport& t, int n) { return t.water.poreVolume(n, t.subgrid) * t.solute.RF[n]; }

// Cells that go dry keep what their water doesn't take along when it falls to those below.
void leaveDriedCells(const Time& time, Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] != 0 || e.room[n] == 0) continue;
    t.budget.leaveOnRock(n, e.room[n], e.room[n] * e.C[n]);
    e.room[n] = e.C[n] = 0;
  }
  takeFallenWater(t, time, [&](int n, double volume, int) {
    const double C = t.solute.CONC[n];
    if (t.budget.rock.left[n].room > 0) return t.budget.takeFromRock(n, volume, C);
    t.budget.find(volume * C, 1);  // solute begins with this step
    return volume * C;
  });
}

// Cells without room have no water yet.
void startNewCells(Transport& t) {
  Ellam& e = *t.ellam;
  std::vector<int> cells;
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (t.water.IBOUND[n] != 0 && e.room[n] == 0) cells.push_back(n);
  if (cells.empty()) return;
  t.sources.sumSolute();
  startWettedCells(cells, t.subgrid, t.water, t.sources, t.solute);
  for (int n : cells) e.C[n] = t.solute.CONC[n];
}

// What a change of the water table does at once. In a transient step rock comes into the water, or leaves it, with all that
// clings to it. A new steady state finds solute where no water was, and elsewhere changes the water alone.
void shiftWaterTable(const Time& time, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  bool thinned = false;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double RF = t.solute.RF[n], room = ELLNODEMASS(t, n), change = room - e.room[n];
    if (!time.steady()) {
      const double rock = change * (1 - 1 / RF), mass = e.room[n] * e.C[n];
      if (rock < 0) t.budget.leaveOnRock(n, -rock, -rock * e.C[n]);
      else if (rock > 0) e.C[n] = (mass + t.budget.takeFromRock(n, rock, e.C[n])) / (e.room[n] + rock);
      e.room[n] += rock;
    } else if (e.room[n] == 0) {
      t.budget.find(room * e.C[n], RF);
      e.room[n] = room;
    } else {
      thinned |= std::abs(change) > 1e-6 * room;
    }
  }
  if (thinned) warnOfNewVolumes("", units);
}

// What goes into storage makes room for itself, bit by bit through all moves. Other changes are there at once, and leave the cells what
// they held.
void ELLINIT(const Time& time, Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    e.grows[n] = e.stays[n] = 0;
    if (t.water.IBOUND[n] == 0) continue;
    const double last = ELLNODEMASS(t, n);
    if (time.steady()) e.C[n] *= e.room[n] / last, e.room[n] = last;
    e.grows[n] = (last - e.room[n]) / t.moves.NMOV;
    e.stays[n] = e.grows[n] - t.sources.ETFLOW[n] * t.moves.TIMV;
  }
  ELLMATVEC(t);
}

// ---- Where the water goes ----

// No water gets on by another ten thousandth of a cell in a move.
bool flowsAsBefore(const Transport& t) {
  constexpr double little = 1e-4;
  const Ellam::Tracked& then = t.ellam->tracked;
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

void trackWater(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV;
  e.tracked = {TIMV, t.water, t.sources.SRCFLO, t.sources.SNKFLO, e.room};
  for (int n = 0; n < t.subgrid.nodes(); ++n) e.tracked.room[n] = ELLNODEMASS(t, n);
  const Ways ways(t.subgrid, t.water, t.sources, t.solute, units);
  Points points(t.options, t.water);
  e.fromCells = ELLSUBCELL(t.subgrid, t.water, t.solute, t.moves, ways, points);
  e.entering = ELLCELLLOOP(t.subgrid, t.options, t.water, t.solute, t.sources, t.moves, ways, points);
  e.sinks.clear();
  for (int cell : ways.sinks()) e.sinks.push_back({cell, e.fromCells.lingers(cell) / e.tracked.room[cell]});

  e.system.clear();
  if (t.options.disperses()) ELLDSP27(t.subgrid, t.dispersion, TIMV / 4, e.around, e.system);
  std::copy_n(e.system[e.around.middle()], e.spreads.size(), e.spreads.data());
}

// Uniform water of 1 tells how much arrives where, and so what has to move on.
void levelWater(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  std::vector<double> flows;
  for (int cell : e.entering.cells) flows.push_back(t.sources.SRCFLO[cell]);
  for (int i : e.entering.faces) flows.push_back(t.water.boundary[i].flow);
  e.arrives = e.entering.arrivingWater(std::move(flows));
  e.arrivesMore.assign(e.arrives.size(), 0);
  const auto bring = [&](const NodeValues& water, std::vector<double>& arrives) {
    for (int n = 0; n < t.subgrid.nodes(); ++n)
      e.leaving.C[n] = t.water.IBOUND[n] == 0 ? 0 : water[n] / e.tracked.room[n];
    e.fromCells.add(e.leaving.C, arrives.data());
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
    surplus[n] += e.takenOnTheWay(e.arrives)[i] + t.sources.SNKFLO[n] * t.moves.TIMV;
    more[n] += e.takenOnTheWay(e.arrivesMore)[i];
  }
  e.levelling.plan(t.subgrid, t.water, t.moves.TIMV, e.tracked.room, surplus, more, units);
}

}  // namespace

void startEllam(Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    e.C[n] = t.solute.CONC[n];
    e.room[n] = ELLNODEMASS(t, n);
  }
  const Cells<Real> CONC = t.solute.CONC;
  ELLMATVEC(t);
  t.solute.CONC = CONC;  // the water of cells that have just fallen dry has theirs
  t.budget.dissolved.initial = e.stored.dissolved;
  t.budget.sorbed.initial = e.stored.sorbed;
}

void prepareEllam(const Time& time, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  leaveDriedCells(time, t);
  startNewCells(t);
  shiftWaterTable(time, t, units);
  ELLINIT(time, t);
  const bool known = flowsAsBefore(t);
  if (!known) trackWater(t, units);
  levelWater(t, units);
  ELLSYSTEM(t);
  if (!known) e.equations.take(e.system);
}

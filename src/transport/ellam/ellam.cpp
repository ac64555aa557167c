#include "transport/ellam/ellam.h"

#include <cmath>

#include "transport/ellam/field.h"
#include "transport/ellam/spreading.h"
#include "transport/reports/budget.h"

Ellam::Ellam(const Subgrid& s)
    : around(s), C(s), nodeMass(static_cast<std::size_t>(s.nodes())), strandedMass(nodeMass.size()),
      ELLCOEF(around, s.nodes()), system(ELLCOEF), equations(s, around) {}

namespace {

void ELLMATVEC(Ellam& e) {
  NodeValues product = e.C;
  e.ELLCOEF.multiply(e.C, product);
  std::copy_n(product.data(), product.size(), e.nodeMass.begin());
}

struct Stored {
  double dissolved = 0, sorbed = 0;
  double all() const { return dissolved + sorbed; }
};
Stored stored(const Transport& t) {
  Stored sum;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const double mass = t.ellam->nodeMass[n] + t.ellam->strandedMass[n], dissolved = mass / t.solute.RF[n];
    sum.dissolved += dissolved;
    sum.sorbed += mass - dissolved;
  }
  return sum;
}

void ELLGMRES(const std::vector<double>& b, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const auto [IERR, ITER, ERR] = e.equations.SSDGMR(b, 1e-13, 10'000, e.C);
  if (IERR != 0) {
    const int IOUT = units.IOUTQSL;
    units.writeFree(IOUT);
    units.writeFree(IOUT, "*** ERROR IN SOLVER ***");
    units.writeFree(IOUT, "MOVE", std::max(t.moves.IMOV, 1), " OUT OF", t.moves.NMOV);
    units.writeFree(IOUT, "IN SSDGMR, IERR=", IERR);
    if (IERR == 1) units.writeFree(IOUT, "Max number((NRMAX+1)*MAXL) of linear iterations performed");
    else units.writeFree(IOUT, "GMRES failed to reduce last residual in MAXL iterations.  The iteration has stalled.");
    USTOP();
  }
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    t.solute.CONC[n] = t.water.IBOUND[n] == 0 ? t.options.CONCINACT : static_cast<Real>(e.C[n]);
}

}  // namespace

void startEllam(Transport& t) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) e.C[n] = t.water.IBOUND[n] == 0 ? 0 : double{t.solute.CONC[n]};
  ELLNODEMASS(t.subgrid, t.water, t.solute, e.around, e.ELLCOEF);
  ELLMATVEC(e);
  const Stored initial = stored(t);
  t.budget.dissolved.initial = initial.dissolved;
  t.budget.sorbed.initial = initial.sorbed;
}

void ELLINIT(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const bool wet = t.water.IBOUND[n] != 0;
    double &from = wet ? e.strandedMass[n] : e.nodeMass[n], &to = wet ? e.nodeMass[n] : e.strandedMass[n];
    to += from;
    from = 0;
    if (!wet) e.C[n] = 0;
  }
  ELLNODEMASS(t.subgrid, t.water, t.solute, e.around, e.ELLCOEF);
  e.equations.take(e.ELLCOEF);
  ELLGMRES(e.nodeMass, t, units);
}

void prepareEllam(Transport& t) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV;
  const Ways ways(t.subgrid, t.options, t.water, t.sources, t.moves, t.solute);
  e.fromCells = ELLSUBCELL(t.subgrid, t.options, t.water, t.solute, t.moves, e.around, ways);
  e.entering = ELLCELLLOOP(t.subgrid, t.options, t.water, t.solute, t.sources, t.moves, ways);

  e.system = e.ELLCOEF;
  double* diagonal = e.system[e.around.middle()];
  // Uniform water tells how much of it the sinks take on its way.
  e.ELLRHS = e.entering.water;
  e.fromCells.add(std::vector<double>(e.nodeMass.size(), 1.0).data(), e.ELLRHS.data());
  e.sinks.clear();
  for (std::size_t i = 0; i < ways.sinks().size(); ++i) {
    const int n = ways.sinks()[i];
    const double rest = std::max(0.0, -t.sources.SNKFLO[n] * TIMV - e.ELLRHS[ways.sink(static_cast<int>(i))]);
    e.sinks.push_back({n, rest, 0});
    diagonal[n] += rest / 2;
  }
  if (t.options.disperses()) ELLDSP27(t.subgrid, t.dispersion, TIMV, e.around, e.system);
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
  for (double rate : rates) t.budget.SRCTERMDECAY += rate * e.entering.lost;
}

}  // namespace

void moveEllam(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV, remains = std::exp(-t.options.DECAY * TIMV);
  const double aged = t.options.AGER ? TIMV * *t.options.AGER : 0;
  e.ELLRHS.assign(e.entering.aged.begin(), e.entering.aged.end());
  t.budget.SRCTERMAGE += e.entering.age;

  // What decays and ages on its way does so wherever it goes.
  const Stored before = stored(t);
  t.budget[SoluteTerm::Decay].add((remains - 1) * before.all());
  for (double& mass : e.strandedMass) mass *= remains;
  NodeValues leaving = e.C;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    leaving[n] = remains * e.C[n] + aged;
    t.budget[SoluteTerm::AgeMass].in += aged * t.solute.RF[n] * t.water.poreVolume(n, t.subgrid);
  }
  e.fromCells.add(leaving.data(), e.ELLRHS.data());
  enter(t);
  e.ELLOUTMASS = e.ELLRHS[t.subgrid.nodes()];

  // Of the water that stays in their cell, sinks take half with the concentration before, half with the one to come.
  double* taken = e.ELLRHS.data() + t.subgrid.nodes() + 1;
  const auto takeHalf = [&] {
    for (std::size_t i = 0; i < e.sinks.size(); ++i) taken[i] += e.sinks[i].rest / 2 * e.C[e.sinks[i].cell];
  };
  takeHalf();
  for (const Ellam::Sink& sink : e.sinks) e.ELLRHS[sink.cell] -= sink.rest / 2 * e.C[sink.cell];
  if (t.options.AGER)
    for (int n = 0; n < t.subgrid.nodes(); ++n) e.ELLRHS[n] += t.sources.ETFLOW[n] * TIMV * e.C[n];
  ELLGMRES(e.ELLRHS, t, units);
  takeHalf();
  for (std::size_t i = 0; i < e.sinks.size(); ++i)
    e.sinks[i].CONC = taken[i] / (-t.sources.SNKFLO[e.sinks[i].cell] * TIMV);
  ELLMATVEC(e);
}

void QSL1BDELL(Transport& t) {
  const Stored present = stored(t);
  t.budget.dissolved.present = present.dissolved;
  t.budget.sorbed.present = present.sorbed;
  std::vector<double> ofSinks(t.ellam->nodeMass.size());
  for (const Ellam::Sink& sink : t.ellam->sinks) ofSinks[sink.cell] = sink.CONC;
  accountSources(t, [&](const SourceTerm& s) {
    if (s.term != SoluteTerm::Evapotranspiration) return ofSinks[s.cell];
    return t.options.AGER ? double{t.solute.CONCOLD[s.cell]} : 0;
  });
  for (const Water::BoundaryFace& b : t.water.boundary)
    if (b.flow > 0)
      t.budget[SoluteTerm::SubgridBoundary].in +=
          b.flow * t.sources.CPRIME(b.cell, b.side, t.subgrid) * t.moves.TIMV;
  t.budget[SoluteTerm::SubgridBoundary].out -= t.ellam->ELLOUTMASS;
}

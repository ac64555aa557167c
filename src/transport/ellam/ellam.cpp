#include "transport/ellam/ellam.h"

#include <cmath>

#include "transport/ellam/field.h"
#include "transport/ellam/spreading.h"
#include "transport/reports/budget.h"

Ellam::Ellam(const Subgrid& s)
    : around(s), C(s), earlier{C, C}, nodeMass(s), strandedMass(s), ELLCOEF(around, s.nodes()), system(ELLCOEF),
      equations(s, around), leaving(s) {}

namespace {

// What the cells hold.
void ELLMATVEC(const Solute& solute, Ellam& e) {
  e.ELLCOEF.multiply(e.C, e.nodeMass);
  e.stored = {};
  for (int n = 0; n < e.C.size(); ++n) {
    const double mass = e.nodeMass[n] + e.strandedMass[n], dissolved = solute.RFFLAG ? mass / solute.RF[n] : mass;
    e.stored.dissolved += dissolved;
    e.stored.sorbed += mass - dissolved;
  }
}

void ELLGMRES(const double* b, int IMOV, Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const auto [IERR, ITER, ERR] = e.equations.SSDGMR(b, 1e-13, 10'000, e.C);
  if (IERR != 0) {
    const int IOUT = units.IOUTQSL;
    units.writeFree(IOUT);
    units.writeFree(IOUT, "*** ERROR IN SOLVER ***");
    units.writeFree(IOUT, "MOVE", IMOV, " OUT OF", t.moves.NMOV);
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
  ELLMATVEC(t.solute, e);
  t.budget.dissolved.initial = e.stored.dissolved;
  t.budget.sorbed.initial = e.stored.sorbed;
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
  ELLGMRES(e.nodeMass.data(), 1, t, units);
}

namespace {

// No water gets on by another ten thousandth of a cell in a move.
bool isSame(const Ellam::Seen& a, const Ellam::Seen& b) {
  constexpr double little = 1e-4;
  if (a.IBOUND.empty() || std::abs(a.TIMV - b.TIMV) > 1e-9 * b.TIMV || a.boundary.size() != b.boundary.size()) return false;
  for (int n = 0; n < b.room.size(); ++n) {
    if (a.IBOUND[n] != b.IBOUND[n]) return false;
    if (b.IBOUND[n] == 0) continue;
    const double enough = little * b.room[n] / b.TIMV;
    double most = std::max({std::abs(a.SRCFLO[n] - b.SRCFLO[n]), std::abs(a.SNKFLO[n] - b.SNKFLO[n]),
                            std::abs(a.room[n] - b.room[n]) / b.TIMV});
    for (Axis axis : AXES)
      most = std::max({most, std::abs(a.flows[n][axis].low - b.flows[n][axis].low),
                       std::abs(a.flows[n][axis].high - b.flows[n][axis].high)});
    if (!(most <= enough)) return false;
    if ((a.SRCFLO[n] > 0) != (b.SRCFLO[n] > 0) || (a.SNKFLO[n] < 0) != (b.SNKFLO[n] < 0)) return false;
  }
  for (std::size_t i = 0; i < b.boundary.size(); ++i)
    if ((a.boundary[i] > 0) != (b.boundary[i] > 0)) return false;
  return true;
}

}  // namespace

void prepareEllam(Transport& t) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV;
  Ellam::Seen now{TIMV, t.water.IBOUND, t.water.flows, {}, t.sources.SRCFLO, t.sources.SNKFLO, t.subgrid.cells<double>()};
  for (const auto& face : t.water.boundary) now.boundary.push_back(face.flow);
  for (int n = 0; n < t.subgrid.nodes(); ++n) now.room[n] = t.water.poreVolume(n, t.subgrid) * t.solute.RF[n];
  if (isSame(e.seen, now)) {
    e.equations.take(e.system);
    return;
  }
  e.seen = std::move(now);
  const Ways ways(t.subgrid, t.water, t.sources, t.solute);
  Points points(t.subgrid, t.options, t.water, t.solute, TIMV, e.around);
  e.fromCells = ELLSUBCELL(t.subgrid, t.water, t.solute, t.moves, e.around, ways, points);
  e.entering = ELLCELLLOOP(t.subgrid, t.options, t.water, t.solute, t.sources, t.moves, ways, points);

  e.system = e.ELLCOEF;
  double* diagonal = e.system[e.around.middle()];
  // Uniform water tells how much of it the sinks take on its way.
  e.ELLRHS = e.entering.water;
  e.fromCells.add(std::vector<double>(static_cast<std::size_t>(t.subgrid.nodes()), 1.0).data(), e.ELLRHS.data());
  e.levelling.plan(t.subgrid, t.water, t.solute, t.sources, t.moves, ways, e.ELLRHS);
  e.sinks.clear();
  for (std::size_t i = 0; i < ways.sinks().size(); ++i) {
    const int n = ways.sinks()[i];
    const double rest = std::max(0.0, -t.sources.SNKFLO[n] * TIMV - e.ELLRHS[ways.sink(static_cast<int>(i))]);
    // Half of each, but of the old water no more than is there: else concentrations would swing from move to move.
    const double before = std::min(rest / 2, t.water.poreVolume(n, t.subgrid) * t.solute.RF[n]);
    e.sinks.push_back({n, before, rest - before});
    diagonal[n] += rest - before;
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

// Concentrations of all that moves. Where water evaporates they can get higher.
struct Range {
  double least = 1e300, most = -1e300;
  void add(double C) { least = std::min(least, C), most = std::max(most, C); }
};
Range rangeOf(const Transport& t, double remains) {
  const Ellam& e = *t.ellam;
  Range range;
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (t.water.IBOUND[n] != 0) range.add(e.leaving[n]);
  const auto enters = [&](double C) { range.add(C), range.add(remains * C); };
  for (int cell : e.entering.cells) enters(t.sources.SRCMASS[cell] / t.sources.SRCFLO[cell]);
  for (int i : e.entering.faces) enters(t.sources.CPRIME(t.water.boundary[i].cell, t.water.boundary[i].side, t.subgrid));
  return range;
}

// Beside a sharp front a cell can have come out of that range. Then the cells around it give it the rest, or take it, as far
// as they are within.
void keepWithin(const Range& range, Transport& t) {
  Ellam& e = *t.ellam;
  const Subgrid& s = t.subgrid;
  for (int pass = 0; pass < 20; ++pass) {
    bool moved = false;
    for (int n = 0; n < s.nodes(); ++n) {
      if (t.water.IBOUND[n] == 0) continue;
      const auto surplus = [&](int m, double sign) {  // over the least, or under the most
        const double limit = sign > 0 ? range.least : range.most;
        return sign * (e.C[m] - limit * e.levelling.thickened(m)) * e.ELLCOEF[e.around.middle()][m];
      };
      const double sign = surplus(n, 1) < 0 ? 1 : -1, lacks = -surplus(n, sign);
      if (lacks <= 0) continue;
      const Place p = s.own(n);
      const auto forAround = [&](auto visit) {
        for (int place = 0; place < e.around.size(); ++place) {
          const auto& [d, step] = e.around[place];
          const int column = p.column + d[COLUMN], row = p.row + d[ROW], layer = p.layer + d[LAYER];
          if (column < 1 || column > s.NSCOL || row < 1 || row > s.NSROW || layer < 1 || layer > s.NSLAY) continue;
          if (step != 0 && t.water.IBOUND[n + step] != 0) visit(n + step, std::max(surplus(n + step, sign), 0.0));
        }
      };
      double all = 0;
      forAround([&](int, double has) { all += has; });
      if (all <= 0) continue;
      const double part = std::min(1.0, lacks / all);
      forAround([&](int m, double has) { e.C[m] -= sign * part * has / e.ELLCOEF[e.around.middle()][m]; });
      e.C[n] += sign * part * all / e.ELLCOEF[e.around.middle()][n];
      moved = true;
    }
    if (!moved) break;
  }
  for (int n = 0; n < s.nodes(); ++n)
    if (t.water.IBOUND[n] != 0) t.solute.CONC[n] = static_cast<Real>(e.C[n]);
}

}  // namespace

void moveEllam(Transport& t, Units& units) {
  Ellam& e = *t.ellam;
  const double TIMV = t.moves.TIMV, remains = std::exp(-t.options.DECAY * TIMV);
  const double aged = t.options.AGER ? TIMV * *t.options.AGER : 0;
  e.ELLRHS.assign(e.entering.aged.begin(), e.entering.aged.end());
  t.budget.SRCTERMAGE += e.entering.age;

  // What decays and ages on its way does so wherever it goes.
  t.budget[SoluteTerm::Decay].add((remains - 1) * (e.stored.dissolved + e.stored.sorbed));
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    e.leaving[n] = remains * e.C[n];
    e.strandedMass[n] *= remains;
    if (aged == 0 || t.water.IBOUND[n] == 0) continue;
    e.leaving[n] += aged;
    t.budget[SoluteTerm::AgeMass].in += aged * t.solute.RF[n] * t.water.poreVolume(n, t.subgrid);
  }
  const Range range = rangeOf(t, remains);
  e.fromCells.add(e.leaving.data(), e.ELLRHS.data());
  enter(t);
  e.levelling.moveOn(t.subgrid, e.ELLRHS);
  e.ELLOUTMASS = e.ELLRHS[t.subgrid.nodes()];

  double* taken = e.ELLRHS.data() + t.subgrid.nodes() + 1;
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    const double mass = e.sinks[i].before * e.C[e.sinks[i].cell];
    e.ELLRHS[e.sinks[i].cell] -= mass;
    taken[i] += mass;
  }
  if (t.options.AGER)
    for (int n = 0; n < t.subgrid.nodes(); ++n) e.ELLRHS[n] += t.sources.ETFLOW[n] * TIMV * e.C[n];
  guess(t.moves.IMOV, e);
  ELLGMRES(e.ELLRHS.data(), t.moves.IMOV, t, units);
  for (std::size_t i = 0; i < e.sinks.size(); ++i) {
    Ellam::Sink& sink = e.sinks[i];
    sink.CONC = (taken[i] + sink.after * e.C[sink.cell]) / (-t.sources.SNKFLO[sink.cell] * TIMV);
  }
  keepWithin(range, t);
  for (int n = 0; n < t.subgrid.nodes(); ++n) t.solute.CAVG[n] = (double{t.solute.CONCOLD[n]} + t.solute.CONC[n]) / 2;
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

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "obs/adv.h"
#include "util/printers.h"
#include "util/words.h"

Observations::Observations() = default;
Observations::~Observations() = default;

// ---- The OBS file ----

int openDataSet(const Observations& obs, std::string_view suffix, int from, Units& units) {
  const std::string path = obs.OUTBASE + std::string(suffix);
  const int unit = units.firstFree(from);
  const char* why = "ANOTHER UNIT USES THE FILE";
  if (units.unitOf(path) == 0 && units.tryOpen(unit, path, Form::Formatted, Status::Replace, Action::ReadWrite, &why))
    return unit;
  units.write(0, "(/,1X,'WARNING: ',A,' CAN''T BE WRITTEN: ',A)"_f, path, why);
  return 0;
}

namespace {

void readDataSetOptions(Observations& obs, Words& record, Units& units) {
  const int IOUT = units.GLOBAL;
  if (upper(obs.OUTBASE) == "NONE") {
    obs.OUTBASE = "NONE";
    units.write(IOUT, "(' OBSERVATION GRAPH-DATA OUTPUT FILES WILL',' NOT BE PRINTED')"_f);
    return;
  }
  units.write(IOUT, "(' OBSERVATION GRAPH-DATA OUTPUT FILES',/,' WILL BE PRINTED AND NAMED USING THE BASE: ',A)"_f,
              obs.OUTBASE);
  obs.OBSALLFILES = record.keyword() == "ALLFILES";
  if (obs.OBSALLFILES) units.write(IOUT, "(' THE EXTENDED SET OF OUTPUT FILES WILL BE PRINTED')"_f);
}

void openParameterValues(Observations& obs, Units& units) {
  if (!obs.writesDataSets()) return;
  obs.PARVALUNIT = openDataSet(obs, "._b", 1, units);
  if (obs.PARVALUNIT > 0) return;
  units.write(units.GLOBAL,
              "(/,' WARNING: ERROR IN OPENING PARAMETER-VALUE OUTPUT FILE',/,"
              "'   -- TABLE OF PARAMETER VALUES AND STATISTICS FOR ALL ',' ITERATIONS WILL NOT BE',/,"
              "'   PRODUCED (OBS1BAS6AL)',/)"_f);
}

void announceScaling(int OBSSCALE, Units& units) {
  const int IOUT = units.GLOBAL;
  if (OBSSCALE < 0) units.write(IOUT, "(' COMPOSITE SCALED SENSITIVITIES WILL BE PRINTED')"_f);
  if (OBSSCALE == 0) units.write(IOUT, "(' UNSCALED OBSERVATION SENSITIVITIES WILL BE PRINTED')"_f);
  if (OBSSCALE == 1 || OBSSCALE == 3)
    units.write(IOUT, "(' DIMENSIONLESS SCALED OBSERVATION SENSITIVITIES WILL BE',' PRINTED')"_f);
  if (OBSSCALE == 2 || OBSSCALE == 3)
    units.write(IOUT, "(' ONE-PERCENT SCALED OBSERVATION SENSITIVITIES WILL BE',' PRINTED')"_f);
}

}  // namespace

std::unique_ptr<Observations> OBS1BAS6AL(int IN, bool sensitivities, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(/,' OBS1BAS6 -- OBSERVATION PROCESS, ','VERSION 1.0, 4/27/99',/,' INPUT READ FROM UNIT ',I3)"_f,
              IN);
  auto obs = std::make_unique<Observations>();
  Words record(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  obs->OUTBASE = record.word();
  obs->OBSSCALE = record.integer();
  readDataSetOptions(*obs, record, units);
  openParameterValues(*obs, units);
  if (sensitivities) announceScaling(obs->OBSSCALE, units);
  return obs;
}

// ---- Counts ----

void OBS1BAS6AC(const Observations& obs, const Space& before, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  const long NH = obs.NH, NDMH = obs.NQT() + obs.NADV, ND = NH + NDMH;
  if (ND == 0) {
    units.write(IOUT,
                "(1X,'ERROR: THE OBSERVATION PROCESS IS ACTIVE, BUT',' NO OBSERVATIONS HAVE BEEN READ',/,"
                "'   -- STOP EXECUTION (OBS1BAS6AC)')"_f);
    USTOP();
  }
  const long matrix = Space::elements(NDMH + 1, NDMH + 1);
  const auto& [isOn, MAXITER, NPLIST, prior] = obs.estimation;
  // Of each observation: fraction, simulated and observed value, weight, time, and two places in tables; its sensitivities
  // twice. Of each simulation sums of squares.
  space.X += 7 * (ND + 1) + 3 * prior + 2 * Space::elements(ND + 1, NPLIST) + 2 * matrix + (isOn ? 2 : 3) * (MAXITER + 1) +
             5 * obs.NQC();
  space.Z += matrix + NDMH + 1;
  space.IX += 3 * (ND + 1 + prior) + 4 * obs.NQ() + obs.NQT();
  units.write(IOUT,
              "(/,1X,I10,' ELEMENTS IN X ARRAY ARE USED FOR OBSERVATIONS',/,"
              "1X,I10,' ELEMENTS IN Z ARRAY ARE USED FOR OBSERVATIONS',/,"
              "1X,I10,' ELEMENTS IN IX ARRAY ARE USED FOR OBSERVATIONS')"_f,
              space.X - before.X, space.Z - before.Z, space.IX - before.IX);
  units.write(IOUT, "(/,' COMMON ERROR VARIANCE FOR ALL OBSERVATIONS SET TO: ',G15.4)"_f, 1.);
}

namespace {

void warnOfNamesakes(const Observations& obs, Units& units) {
  std::vector<std::string> names;
  const int coordinates = obs.paths ? obs.paths->KTDIM : 1, paths = obs.ND() - static_cast<int>(obs.NADV);
  for (int k = 0; k < obs.ND(); k += k < paths ? 1 : coordinates)  // those of a place share its name
    names.push_back(upper(obs.list[k].OBSNAM));
  std::ranges::sort(names);
  bool any = false;
  for (std::size_t i = 1; i < names.size(); ++i) {
    if (names[i] != names[i - 1]) continue;
    any = true;
    units.write(units.GLOBAL, "(/,1X,'*** Duplicate OBSNAM: ',A)"_f, names[i]);
  }
  if (any)
    units.write(units.GLOBAL,
                "(/,1X,'*** WARNING:  THE OBSERVATION DATA SET CONTAINS',' DUPLICATE OBSERVATION NAMES.')"_f);
}

}  // namespace

void OBS1BAS6CK(const Observations& obs, Units& units) {
  const int IOUT = units.GLOBAL;
  warnOfNamesakes(obs, units);
  long cells = 0, flows = 0;
  for (const FlowGroup& g : obs.flowGroups) {
    cells += static_cast<long>(g.cells.size());
    flows += g.count;
  }
  const long NQC = obs.NQC(), NQT = obs.NQT();
  const bool tooMany = cells > NQC || flows > NQT;
  if (tooMany)
    units.write(IOUT,
                "(/,' NUMBER OF NODES IN THE NQ CELL GROUPS, ',I5,' > NQC (',I5,')  OR  NUMBER FLOW OBSERVATIONS',I5,"
                "' > NQT (',I5,') -- STOP EXECUTION (OBS1BAS6CK)',/)"_f,
                cells, NQC, flows, NQT);
  if (cells < NQC) units.write(IOUT, "(/,' NQC CAN BE REDUCED FROM',I5,' TO',I5)"_f, NQC, cells);
  if (flows < NQT)
    units.write(IOUT,
                "(/,' NQT CAN BE REDUCED FROM',I5,' TO',I5,/,/,"
                "' NQT (SUM OF NQTRV, NQTDR, NQTGB, AND NQTST) IS ',I5,' BUT NEEDS TO ',/,"
                "'EQUAL THE ACTUAL TOTAL NUMBER OF FLOW OBSERVATIONS,',I5,' -- STOP EXECUTION (OBS1BAS6CK)')"_f,
                NQT, flows, NQT, flows);
  if (tooMany || flows < NQT) USTOP();
}

// ---- Weights ----

namespace {

void printMatrix(std::string_view title, const WeightMatrix& m, double (WeightMatrix::*element)(int, int) const,
                 int IPRN, Units& units) {
  std::vector<Real> values;
  for (int i = 0; i < m.size(); ++i)
    for (int j = 0; j < m.size(); ++j) values.push_back(static_cast<Real>((m.*element)(i, j)));
  units.write(units.GLOBAL, "(/,/,6X,A,/,6X,75('-'))"_f, title);
  UPRINT2DREAL(values, std::string(16, ' '), 0, 0, m.size(), m.size(), 0, IPRN, units.GLOBAL, units);
}

void writeWeightVector(const Observations& obs, int unit, Units& units) {
  units.write(unit, "(1X,'VECTOR',/,I10)"_f, obs.ND());
  for (const HeadObservation& o : obs.heads) units.write(unit, "(1X,G14.7)"_f, o.OBSWT);
  for (int i = 0; i < obs.NDMH(); ++i) units.write(unit, "(1X,G14.7)"_f, obs.weights.WTQ(i, i));
}

// By their places in the matrix of all observations, counted column after column.
void writeWeightMatrix(const Observations& obs, int unit, Units& units) {
  const long ND = obs.ND(), NH = obs.NH, NDMH = obs.NDMH();
  struct Element {
    long place;
    double weight;
  };
  std::vector<Element> elements;
  for (long i = 0; i < NH; ++i) elements.push_back({i + 1 + ND * i, obs.heads[i].OBSWT});
  for (int j = 0; j < NDMH; ++j)
    for (int i = 0; i < NDMH; ++i)
      if (const double weight = obs.weights.WTQ(i, j)) elements.push_back({NH + i + 1 + ND * (NH + j), weight});
  units.write(unit, "(1X,'COMPRESSEDMATRIX',/,3I15)"_f, elements.size(), ND, ND);
  for (const auto& [place, weight] : elements) units.write(unit, "(I20,5X,G15.7)"_f, place, weight);
}

}  // namespace

void SOBS1BAS6WCM(Observations& obs, Units& units) {
  WeightMatrix& weights = obs.weights;
  weights.invert(units);
  const bool isMatrix = weights.OBSFULLCOV && weights.size() > 1;
  if (weights.OBSFULLCOV && obs.IPRN >= 0) {
    if (isMatrix) printMatrix("WEIGHT MATRIX FOR HEAD DEP. FLOWS", weights, &WeightMatrix::WTQ, obs.IPRN, units);
    printMatrix("SQUARE-ROOT OF FLOW WEIGHT MATRIX", weights, &WeightMatrix::WTQSQRT, obs.IPRN, units);
  }
}

void writeWeights(const Observations& obs, Units& units) {
  const bool isMatrix = obs.weights.OBSFULLCOV && obs.weights.size() > 1;
  if (!obs.OBSALLFILES || (obs.weights.OBSFULLCOV && !isMatrix)) return;
  const int unit = openDataSet(obs, "._wt", 7, units);
  if (unit == 0) return;
  isMatrix ? writeWeightMatrix(obs, unit, units) : writeWeightVector(obs, unit, units);
  units.close(unit);
}

// ---- Observation times ----

namespace {

// Looks for the moment t, counted from the start of period p, among the time steps of that period. Before it there were
// `steps`. What was measured at the end of a step belongs to it, however the lengths of the steps are rounded. Nothing
// when t lies behind the period.
std::optional<ObservationTime> within(const Time& time, int p, int steps, double t, double rounding) {
  const double PERLEN = time.PERLEN[p], TSMULT = time.TSMULT[p];
  const int NSTEP = time.NSTEP[p];
  double step = TSMULT == 1 ? PERLEN / NSTEP : PERLEN * (1 - TSMULT) / (1 - std::pow(TSMULT, NSTEP)), start = 0;
  for (int n = 1; n <= NSTEP; ++n, start += step, step *= TSMULT) {
    const double end = n < NSTEP ? start + step : PERLEN, tolerance = std::max(rounding, 1e-6 * step);
    if (t > end + tolerance) continue;
    if (time.SSFLAG[p] != 0) return ObservationTime{steps + n, 0};
    if (t <= start + tolerance) return ObservationTime{steps + n - 1, 0};
    return ObservationTime{steps + n - 1, t >= end - tolerance ? 1 : (t - start) / (end - start)};
  }
  return {};
}

}  // namespace

ObservationTime UOBSTI(const std::string& OBSNAM, int IREFSP, double TOFFSET, bool isFlow, const Time& time, int IOUT,
                       Units& units) {
  if (IREFSP < 1 || IREFSP > time.NPER) {
    units.write(IOUT,
                "(/,' REFERENCE STRESS PERIOD (IREFSP) WAS SPECIFIED AS ',I5,', BUT IT MUST BE',/,"
                "' BETWEEN 1 AND NPER (OF THE DISCRETIZATION INPUT FILE)',/,' -- STOP EXECUTION (UOBSTI)')"_f,
                IREFSP);
    USTOP();
  }
  if (!(TOFFSET >= 0)) {
    units.write(IOUT, "(/,' TOFFSET IS NEGATIVE FOR OBSERVATION \"',A,'\" -- STOP EXECUTION (UOBSTI)')"_f, OBSNAM);
    USTOP();
  }
  const double rounding = 4 * std::numeric_limits<Real>::epsilon() * TOFFSET;
  double before = 0, passed = 0;
  int steps = 0;
  for (int p = 1; p < IREFSP; ++p) {
    before += time.PERLEN[p];
    steps += time.NSTEP[p];
  }
  for (int p = IREFSP; p <= time.NPER; ++p) {
    std::optional<ObservationTime> found = within(time, p, steps, TOFFSET - passed, rounding);
    passed += time.PERLEN[p];
    steps += time.NSTEP[p];
    if (!found && p == time.NPER && TOFFSET - passed < 1e-6 * time.PERLEN[p]) found = ObservationTime{steps, 0};
    if (!found) continue;
    if (isFlow && found->OBSSTEP == 0) *found = {1, 0};
    found->OBSTIME = static_cast<Real>(before + TOFFSET);
    return *found;
  }
  units.write(IOUT,
              "(/,' TIME SPECIFIED FOR OBSERVATION \"',A,'\" IS AFTER END OF SIMULATION',/,"
              "' -- STOP EXECUTION (UOBSTI)')"_f,
              OBSNAM);
  USTOP();
}

void addObservation(const Observation& o, Observations& obs) {
  obs.list.push_back(o);
  obs.OBSLASTSTEP = std::max(obs.OBSLASTSTEP, o.when.lastStep());
}

SimulatedValues::SimulatedValues(const Observations& obs)
    : OBSSIM(obs.list.size()), omitted(obs.list.size()), highest(obs.heads.size(), INFINITY), changed(obs.heads.size()),
      entries(obs.flowGroups.size()) {
  for (const HeadObservation& o : obs.heads) weights.push_back(o.weights);
}

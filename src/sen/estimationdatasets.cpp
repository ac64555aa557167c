#include "sen/estimationdatasets.h"

#include <algorithm>
#include <cmath>

#include "sen/parametertables.h"

void writePasses(const Pes& pes, const Sen& sen, const Observations& obs, const Parameters& parameters, Units& units) {
  if (!obs.writesDataSets()) return;
  const int unit = openDataSet(obs, "._pa", 1, units);
  if (unit == 0)
    return units.write(units.GLOBAL, "(/,' WARNING: ERROR IN OPENING FILE: ',A,' (SPES1GAU1PR)')"_f,
                       obs.OUTBASE + "._pa");
  for (int k = 0; k < sen.NPE(); ++k) {
    units.write(unit, "(1X,'PARAMETER: ',A,/,1X,'ITERATION   ESTIMATE')"_f, nameOf(sen, parameters, k));
    for (std::size_t pass = 0; pass < pes.PARVALIT.size(); ++pass)
      units.write(unit, "(1X,I5,6X,G14.7)"_f, pass + 1, pes.PARVALIT[pass][sen.IESTLIST[k]]);
  }
  units.close(unit);
}

void SPES1BAS6SSWR(const Pes& pes, int unit, Units& units) {
  if (unit == 0) return;
  units.write(unit, "(1X,'ITERATION',2X,A)"_f,
              pes.prior.count() > 0 ? "SSWR-(TOTAL FOR ALL OBSERVATIONS AND PRIOR INFORMATION)"
                                    : "SSWR-(TOTAL FOR ALL OBSERVATIONS)");
  for (std::size_t i = 0; i < pes.SSWRIT.size(); ++i)
    units.write(unit, "(1X,I5,6X,G14.7)"_f, i + 1, pes.SSWRIT[i].withPrior);
}

namespace {

using Values = std::span<const double>;

// Collects values and writes them in one record, whose format goes on with further lines.
class Row {
 public:
  Row(int unit, Units& units) : unit(unit), units(units) {}
  Row& add(double value) {
    values.push_back(value);
    return *this;
  }
  template <class Value>
  Row& add(int first, int end, Value value) {
    for (int i = first; i < end; ++i) values.push_back(value(i));
    return *this;
  }
  void write(const Format& f) {
    if (!values.empty()) units.write(unit, f, Values(values));
    values.clear();
  }

 private:
  const int unit;
  Units& units;
  std::vector<double> values;
};

void writeNames(int count, int perLine, auto name, int unit, Units& units) {
  std::string line;
  for (int k = 0; k < count; ++k) {
    line += name(k) + ' ';
    if ((k + 1) % perLine != 0 && k + 1 < count) continue;
    units.write(unit, "(A)"_f, line);
    line.clear();
  }
}

void lowerTriangle(const SquareMatrix& A, const Format& f, Row& row) {
  for (int j = 0; j < A.size; ++j) row.add(j, A.size, [&](int i) { return A(i, j); }).write(f);
}

// The names of the estimated parameters, and what they were in the last simulation.
void writeEstimateNames(const Fit& fit, int unit, Units& units) {
  writeNames(
      fit.sen.NPE(), 6, [&](int k) { return nameOf(fit.sen, fit.parameters, k); }, unit, units);
}

int openFor(std::string_view program, std::string_view routine, const Observations& obs, std::string_view suffix,
            Units& units) {
  const int unit = openDataSet(obs, suffix, 1, units);
  if (unit > 0) return unit;
  for (const int IOUT : {units.GLOBAL, Units::ERRUNIT})
    units.write(IOUT,
                "(' ERROR OPENING FILE ON UNIT ',I5,' FOR ',A,' INPUT',/,' TRYING TO OPEN FILE: \"',A,'\"',/,"
                "' -- STOP EXECUTION (',A,')')"_f,
                units.firstFree(), program, obs.OUTBASE + std::string(suffix), routine);
  units.ERRFLAG = 1;
  return 0;
}

}  // namespace

// ---- Residuals ----

void PES1BAS6RS(const Fit& fit, Units& units) {
  const Pes& pes = fit.pes;
  const Sen& sen = fit.sen;
  const Observations& obs = fit.obs;
  const SimulatedValues& simulated = fit.simulated;
  if (!obs.writesDataSets()) return;
  const int unit = openDataSet(obs, "._rs", 1, units);
  if (unit == 0)
    return units.write(0, "(/,' WARNING: UNABLE TO OPEN INPUT FILE FOR RESIDUAL ANALYSIS PROGRAM -- (PES1BAS6RS)')"_f);
  const int NPE = sen.NPE(), IPR = pes.prior.IPR();
  const auto omitted =
      static_cast<int>(std::count(simulated.omitted.begin(), simulated.omitted.begin() + obs.NH, true));
  units.write(unit, "(7I5,I10,1P,E25.16)"_f, NPE, obs.ND() - omitted, obs.NH - omitted, obs.NDMH(), pes.prior.MPR(),
              IPR, 4, 10059, pes.ERRVAR);
  writeEstimateNames(fit, unit, units);
  Row row(unit, units);
  lowerTriangle(pes.VCOVMAT, "(1P,16E25.16)"_f, row);
  for (int k = 0; k < obs.NH; ++k)
    if (!simulated.omitted[k]) row.add(std::sqrt(double{obs.heads[k].OBSWT}));
  row.write("(1P,16E15.8)"_f);
  for (int j = 0; j < obs.NDMH(); ++j)
    row.add(0, obs.NDMH(), [&](int i) { return obs.weights.WTQSQRT(j, i); }).write("(1P,16E15.8)"_f);
  for (int j = 0; j < obs.ND(); ++j)
    if (j >= obs.NH || !simulated.omitted[j])
      row.add(0, NPE, [&](int k) { return sen.OBSSENS(k, j); }).write("(1P,16E15.8)"_f);
  for (const PriorInformation::Equation& e : pes.prior.equations)
    row.add(0, NPE, [&](int k) { return e.PRM[sen.IESTLIST[k]]; }).add(std::sqrt(e.WTPRI)).write("(1P,8E15.8)"_f);
  std::vector<int> positions;
  for (const PriorInformation::Value& v : pes.prior.values)
    positions.push_back(static_cast<int>(std::ranges::find(sen.IESTLIST, v.IPLPTR) - sen.IESTLIST.begin()) + 1);
  if (IPR > 0) units.write(unit, "(16I5)"_f, std::span<const int>(positions));
  for (int i = 0; i < IPR; ++i) row.add(0, IPR, [&](int j) { return pes.prior.WTPRICS(i, j); }).write("(1P,8E15.8)"_f);
  units.close(unit);
}

// ---- Predictions ----

void PES1BAS6YC(const Fit& fit, Units& units) {
  const Pes& pes = fit.pes;
  const Sen& sen = fit.sen;
  const Observations& obs = fit.obs;
  const SimulatedValues& simulated = fit.simulated;
  const Parameters& parameters = fit.parameters;
  if (!obs.writesDataSets()) return;
  const std::string suffix = "._y" + std::to_string(pes.IYCFLG);
  const int unit = openFor("LIMRA-2000", "PES1BAS6YC", obs, suffix, units);
  if (unit == 0) return;
  Row row(unit, units);
  if (pes.IYCFLG == 0) {
    units.write(unit,
                "(I10,2X,'Item 1: NDCALIB',/,I10,2X,'Item 2: MPR',/,I10,2X,'Item 3: IPR',/,I10,2X,'Item 4: IDIF')"_f,
                obs.ND(), pes.prior.MPR(), pes.prior.IPR(), 0);
    std::string line;
    for (int k = 0; k < sen.NPE(); ++k) {
      line += " " + nameOf(sen, parameters, k);
      if (k % 6 < 5 && k + 1 < sen.NPE()) continue;
      units.write(unit, "(A)"_f, line);
      line.clear();
    }
    lowerTriangle(pes.VCOVMAT, "(1P,16E13.6)"_f, row);
    return units.close(unit);
  }
  if (pes.IYCFLG == 1) units.write(unit, "(4I10,2X,'Item 1: NVAR NOBS NHT IFSTAT')"_f, sen.NPE(), obs.ND(), obs.NH, 0);
  writeNames(
      obs.ND(), 6, [&](int k) { return obs.list[k].OBSNAM; }, unit, units);
  std::vector<int> symbols;
  for (const Observation& o : obs.list) symbols.push_back(o.PLOTSYM);
  units.write(unit, "(16I5)"_f, std::span<const int>(symbols));
  units.write(unit, "(6G13.6)"_f, Values(simulated.OBSSIM));
  row.add(0, obs.NH, [&](int k) { return double{obs.heads[k].OBSWT}; }).write("(8G15.8)"_f);
  row.add(0, obs.NDMH(), [&](int k) { return obs.weights.WTQ(k, k); }).write("(8G15.8)"_f);
  for (int j = 0; j < obs.ND(); ++j)
    row.add(0, sen.NPE(), [&](int k) { return sen.OBSSENS(k, j); }).write("(6G13.6)"_f);
  units.close(unit);
}

// ---- Linearity ----

namespace {

// On the edge of the region in which the parameters lie together, as far as each of them can be from its estimate on
// either side.
void writeSets(const Fit& fit, Row& row) {
  const Pes& pes = fit.pes;
  const Sen& sen = fit.sen;
  const Parameters& parameters = fit.parameters;
  const std::vector<double> b = regressionValues(sen, parameters);
  for (int q = 0; q < sen.NPE(); ++q)
    for (const int side : {-1, 1}) {
      const double deviation = pes.PARSD(q);
      const double step = deviation > 0 ? side * std::sqrt(sen.NPE() * pes.FSTAT) / deviation : 0;
      row.add(0, sen.NPE(),
              [&](int k) {
                const int p = sen.IESTLIST[k];
                const double value = b[p] + step * pes.VCOVMAT(q, k);
                return sen.list[p].LN > 0 ? std::exp(value) : value;
              })
          .write("(8G13.6)"_f);
    }
}

}  // namespace

void PES1BAS6BE(const Fit& fit, Units& units) {
  const Pes& pes = fit.pes;
  const Sen& sen = fit.sen;
  const Observations& obs = fit.obs;
  const SimulatedValues& simulated = fit.simulated;
  const Parameters& parameters = fit.parameters;
  if (!obs.writesDataSets()) return;
  const int unit = openFor("NOLIN-2000", "PES1BAS6BE", obs, "._b1", units);
  if (unit == 0) return;
  const int NPE = sen.NPE(), IPR = pes.prior.IPR();
  Row row(unit, units);
  units.write(unit, "(5I10,1X,G13.6)"_f, NPE, obs.ND(), obs.NDMH(), pes.prior.MPR(), IPR, pes.ERRVAR);
  writeEstimateNames(fit, unit, units);
  units.write(unit, "(6G13.6)"_f, Values(estimates(sen, parameters)));
  writeNames(
      obs.ND(), 6, [&](int k) { return obs.list[k].OBSNAM; }, unit, units);
  units.write(unit, "(6G13.6)"_f, Values(simulated.OBSSIM));
  row.add(0, obs.ND(), [&](int k) { return double{obs.list[k].OBSVAL}; }).write("(6G13.6)"_f);
  row.add(0, obs.NH, [&](int k) { return double{obs.heads[k].OBSWT}; }).write("(8G15.8)"_f);
  for (int i = 0; i < obs.NDMH(); ++i)
    row.add(0, obs.NDMH(), [&](int j) { return obs.weights.WTQ(i, j); }).write("(8G15.8)"_f);
  for (int i = 0; i < obs.ND(); ++i) row.add(0, NPE, [&](int k) { return sen.OBSSENS(k, i); }).write("(6G13.6)"_f);
  for (const PriorInformation::Equation& e : pes.prior.equations)
    row.add(0, NPE, [&](int k) { return e.PRM[sen.IESTLIST[k]]; }).add(e.value).add(e.WTPRI).write("(8G15.8)"_f);
  std::vector<int> positions, LN;
  for (const PriorInformation::Value& v : pes.prior.values) positions.push_back(v.IPLPTR + 1);
  if (IPR > 0) units.write(unit, "(8I10)"_f, std::span<const int>(positions));
  row.add(0, IPR, [&](int i) { return pes.prior.values[i].PRIORVAL; }).write("(8G13.6)"_f);
  for (int i = 0; i < IPR; ++i) row.add(0, IPR, [&](int j) { return pes.prior.WTPRIC(i, j); }).write("(8G13.6)"_f);
  for (const int p : sen.IESTLIST) LN.push_back(sen.list[p].LN);
  units.write(unit, "(8I10)"_f, std::span<const int>(LN));
  units.write(unit, "(' THE PARAMETER SETS FOLLOW')"_f);
  writeSets(fit, row);
  units.close(unit);
}

namespace {

[[noreturn]] void noSets(const Format& f, std::string_view path, Units& units) {
  for (const int IOUT : {units.GLOBAL, Units::ERRUNIT}) units.write(IOUT, f, path);
  USTOP();
}

}  // namespace

void Replay::open() {
  const std::string path = obs.OUTBASE + "._b1";
  sets = units.firstFree();
  if (!obs.writesDataSets() || !units.tryOpen(sets, path, Form::Formatted, Status::Old, Action::Read))
    noSets(
        "(/,' THERE IS NO FILE \"',A,'\"',/,' RUN THE MODEL WITH IBEFLG = 1 FIRST -- STOP EXECUTION (PES1BAS6BE)')"_f,
        path, units);
  std::string line;
  do {
    if (units.tryReadLine(sets, line) != Outcome::Read)
      noSets("(/,/,' PARAMETER SETS NOT FOUND IN NOLIN.DAT -- STOP EXECUTION',/,' THE FILE IS \"',A,'\"')"_f, path,
             units);
  } while (!line.starts_with(" THE"));
  answers = openFor("NOLIN-2000", "PES1BAS6BE", obs, "._b2", units);
  if (answers == 0) USTOP();
}

bool Replay::next(const SimulatedValues& simulated, Parameters& parameters) {
  const int NPE = sen.NPE();
  if (done == 0) open();
  if (done > 0) {
    units.write(answers, "(8G13.6)"_f, Values(estimates(sen, parameters)));
    units.write(answers, "(6G13.6)"_f, Values(simulated.OBSSIM));
  }
  if (done++ == 2 * NPE) return false;
  const ReadingPhase reading(units);
  std::vector<Real> values(static_cast<std::size_t>(NPE));
  units.read(sets, "(8F13.0)"_f, std::span<Real>(values));
  for (int k = 0; k < NPE; ++k) parameters.table[sen.IESTLIST[k]].B = values[k];
  return true;
}

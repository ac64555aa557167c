#include "sen/parametersummary.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "sen/parametertables.h"

double studentsT(int DOF) {
  constexpr double first[] = {12.706, 4.303, 3.182, 2.776, 2.571, 2.447, 2.365, 2.306, 2.262, 2.228,
                              2.201,  2.179, 2.160, 2.145, 2.131, 2.120, 2.110, 2.101, 2.093, 2.086,
                              2.080,  2.074, 2.069, 2.064, 2.060, 2.056, 2.052, 2.048, 2.045, 2.042};
  constexpr struct {
    int DOF;
    double t;
  } more[] = {{30, 2.042}, {40, 2.021}, {60, 2.000}, {120, 1.980}, {240, 1.970}, {500, 1.960}};
  if (DOF <= 30) return first[std::max(DOF, 1) - 1];
  for (int i = 1; i < 6; ++i)
    if (DOF <= more[i].DOF)
      return more[i - 1].t + (more[i].t - more[i - 1].t) * (DOF - more[i - 1].DOF) / (more[i].DOF - more[i - 1].DOF);
  return 1.96;
}

namespace {

// Physical limits of parameters that are estimated by their logarithms can leave the range of 4-byte numbers.
constexpr double LARGESTEXPONENT = 29, LARGESTLIMIT = 9.9e28;

struct Estimate {
  std::string name;
  int LN = 0;
  bool isLogarithm = false;
  double value = 0, deviation = 0, upper = 0, lower = 0;  // in regression space, with logarithms to the base 10
  double B = 0, upperB = 0, lowerB = 0;                   // physical
  double BUPLIM = 0, BLOWLIM = 0;                         // the user's limits
  int outside = 0, allOutside = 0;  // of these limits lie the estimate and its interval: 1 above, -1 below
};

Estimate estimateOf(const Pes& pes, const Sen& sen, const Parameters& parameters, int k, double t) {
  const int p = sen.IESTLIST[k];
  const Sen::Listed& l = sen.list[p];
  Estimate e{.name = nameOf(sen, parameters, k), .LN = l.LN, .isLogarithm = l.LN > 0};
  e.B = parameters.table[p].B;
  e.value = e.isLogarithm ? std::log10(e.B) : e.B;
  e.deviation = e.isLogarithm ? pes.PARSD(k) / std::numbers::ln10 : pes.PARSD(k);
  e.upper = e.value + t * e.deviation;
  e.lower = e.value - t * e.deviation;
  const auto physical = [&](double x) {
    return !e.isLogarithm ? x : x < LARGESTEXPONENT ? std::pow(10, x) : LARGESTLIMIT;
  };
  e.upperB = physical(e.upper);
  e.lowerB = physical(e.lower);
  e.BUPLIM = l.BUPLIM;
  e.BLOWLIM = l.BLOWLIM;
  e.outside = e.B < e.BLOWLIM ? -1 : e.B > e.BUPLIM ? 1 : 0;
  e.allOutside = e.lowerB >= e.BUPLIM ? 1 : e.upperB <= e.BLOWLIM ? -1 : 0;
  return e;
}

// Tables have up to five parameters side by side.
class Summary {
 public:
  Summary(std::span<const Estimate> estimates, Units& units) : all(estimates), units(units), IOUT(units.GLOBAL) {
    anyLogarithm = std::ranges::any_of(all, &Estimate::isLogarithm);
  }

  void print() {
    units.write(IOUT, "(/,/,1X,17('_'),/,/,' PARAMETER SUMMARY',/,1X,17('_'),/)"_f);
    for (std::size_t first = 0; first < all.size(); first += 5) {
      block = all.subspan(first, std::min<std::size_t>(5, all.size() - first));
      regressionTable();
    }
    if (!anyLogarithm) return;
    units.write(IOUT, "(/,2(1X,72('-'),/))"_f);
    for (std::size_t first = 0; first < all.size(); first += 5) {
      block = all.subspan(first, std::min<std::size_t>(5, all.size() - first));
      physicalTable();
    }
    if (std::ranges::any_of(all, [](const Estimate& e) { return e.isLogarithm && e.upper >= LARGESTEXPONENT; }))
      units.write(IOUT,
                  "(/,' *** WARNING: ONE OR MORE CONFIDENCE LIMIT(S) FOR LOG-TRANSFORMED PARAMETER(S)',/,"
                  "'              ARTIFICIALLY LIMITED TO 0.99E29 TO AVOID NUMERIC OVERFLOW ***')"_f);
    units.write(IOUT, "()"_f);
  }

 private:
  void heading(std::string_view title) {
    units.write(IOUT, "(1X,72('_'),/,/,A,/,1X,72('_'),/)"_f, title);
    std::string names = " PARAMETER:" + std::string(7, ' '), marks = " * = LOG TRNS:" + std::string(8, ' ');
    for (const Estimate& e : block) {
      names += " " + e.name;
      if (&e != &block[0]) marks += std::string(10, ' ');
      marks += e.isLogarithm ? '*' : ' ';
    }
    units.write(IOUT, "(A,/,A)"_f, names, marks);
  }

  void row(std::string_view label, double Estimate::*value) {
    std::vector<double> values;
    for (const Estimate& e : block) values.push_back(e.*value);
    units.write(IOUT, "(A,5(1X,1P,E10.2))"_f, label, std::span<const double>(values));
  }

  void variation() {
    std::string line(18, ' ');
    for (const Estimate& e : block) {
      if (&e != &block[0]) line += ' ';
      line += e.value == 0 ? "    --    " : formatText("(1P,E10.2)"_f, e.deviation / std::abs(e.value));
    }
    units.write(IOUT, "(' COEF. OF VAR. (STD. DEV. / FINAL VALUE); \"--\" IF FINAL VALUE = 0.0',/,A)"_f, line);
  }

  void limits() {
    row("     REASONABLE\n    UPPER LIMIT  ", &Estimate::BUPLIM);
    row("     REASONABLE\n    LOWER LIMIT  ", &Estimate::BLOWLIM);
    std::vector<int> outside, allOutside;
    for (const Estimate& e : block) {
      outside.push_back(e.outside);
      allOutside.push_back(e.allOutside);
    }
    units.write(IOUT, "(/,' ESTIMATE ABOVE (1)',/,' BELOW(-1)LIMITS',I9,4I11)"_f, std::span<const int>(outside));
    units.write(IOUT, "(' ENTIRE CONF. INT.',/,' ABOVE(1)BELOW(-1)',I7,4I11)"_f, std::span<const int>(allOutside));
  }

  void regressionTable() {
    heading(anyLogarithm ? " PARAMETER VALUES IN \"REGRESSION\" SPACE --- LOG TRANSFORMED AS APPLICABLE"
                         : " PHYSICAL PARAMETER VALUES --- NONE OF THE PARAMETERS IS LOG TRANSFORMED");
    units.write(IOUT, "(/)"_f);
    row(" UPPER 95% C.I.  ", &Estimate::upper);
    row(" FINAL VALUES    ", &Estimate::value);
    row(" LOWER 95% C.I.  ", &Estimate::lower);
    units.write(IOUT, "()"_f);
    row(" STD. DEV.       ", &Estimate::deviation);
    units.write(IOUT, "()"_f);
    variation();
    units.write(IOUT, "()"_f);
    if (anyLogarithm) return;
    limits();
    units.write(IOUT, "()"_f);
  }

  void physicalTable() {
    heading(" PHYSICAL PARAMETER VALUES --- EXP10 OF LOG TRANSFORMED PARAMETERS");
    units.write(IOUT, "()"_f);
    row(" UPPER 95% C.I.  ", &Estimate::upperB);
    row(" FINAL VALUES    ", &Estimate::B);
    row(" LOWER 95% C.I.  ", &Estimate::lowerB);
    units.write(IOUT, "()"_f);
    limits();
  }

  const std::span<const Estimate> all;
  std::span<const Estimate> block;
  bool anyLogarithm;
  Units& units;
  const int IOUT;
};

void warnOfLimits(std::span<const Estimate> estimates, Units& units) {
  if (std::ranges::all_of(estimates, [](const Estimate& e) { return e.allOutside == 0; })) return;
  units.write(units.GLOBAL,
              "(' SOME PARAMETER VALUES ARE OUTSIDE THEIR USER-SPECIFIED REASONABLE',/,"
              "' RANGES TO A STATISTICALLY SIGNIFICANT EXTENT, BASED ON LINEAR THEORY.',/,"
              "' THIS IMPLIES THAT THERE ARE PROBLEMS WITH THE OBSERVATIONS, THE MODEL',/,"
              "' DOES NOT ADEQUATELY REPRESENT THE PHYSICAL SYSTEM, THE DATA ARE NOT',/,"
              "' CONSISTENT WITH THEIR SIMULATED EQUIVALENTS, OR THE SPECIFIED MINIMUM',/,"
              "' AND/OR MAXIMUM ARE NOT REASONABLE.  CHECK YOUR DATA, CONCEPTUAL MODEL,',/,' AND MODEL DESIGN.',/)"_f);
}

void writeEstimates(std::span<const Estimate> estimates, const Observations& obs, Units& units) {
  if (!obs.writesDataSets()) return;
  const int unit = openDataSet(obs, "._pc", 1, units);
  if (unit == 0) return;
  for (const Estimate& e : estimates)
    units.write(unit, "(A,2X,I5,2X,5(G14.7,2X))"_f, e.name, e.LN, e.B, e.BLOWLIM, e.BUPLIM, e.lowerB, e.upperB);
  units.close(unit);
}

// ---- Correlations ----

// Pairs whose correlation is at least `from` and below `to`; returns whether there are any.
bool listPairs(const SquareMatrix& r, double from, double to, std::string_view title, const Sen& sen,
               const Parameters& parameters, Units& units) {
  units.write(units.GLOBAL, "(/,A,/,5X,'PARAMETER   PARAMETER   CORRELATION')"_f, title);
  bool any = false;
  for (int i = 0; i < r.size; ++i)
    for (int j = i + 1; j < r.size; ++j) {
      const double size = std::abs(r(i, j));
      if (size < from || size >= to) continue;
      any = true;
      units.write(units.GLOBAL, "(5X,A,2X,A,2X,F8.2)"_f, nameOf(sen, parameters, i), nameOf(sen, parameters, j),
                  r(i, j));
    }
  return any;
}

void adviseOnCorrelation(Units& units) {
  units.write(
      units.GLOBAL,
      "(/,' CORRELATIONS GREATER THAN 0.95 COULD INDICATE THAT THERE IS NOT ENOUGH',/,"
      "' INFORMATION IN THE OBSERVATIONS AND PRIOR USED IN THE REGRESSION TO ESTIMATE',/,"
      "' PARAMETER VALUES INDIVIDUALLY.',/,"
      "' TO CHECK THIS, START THE REGRESSION FROM SETS OF INITIAL PARAMETER VALUES',/,"
      "' THAT DIFFER BY MORE THAT TWO STANDARD DEVIATIONS FROM THE ESTIMATED ',/,"
      "' VALUES.  IF THE RESULTING ESTIMATES ARE WELL WITHIN ONE STANDARD DEVIATION',/,"
      "' OF THE PREVIOUSLY ESTIMATED VALUE, THE ESTIMATES ARE PROBABLY',/,"
      "' DETERMINED INDEPENDENTLY WITH THE OBSERVATIONS AND PRIOR USED IN',/,"
      "' THE REGRESSION.  OTHERWISE, YOU MAY ONLY BE ESTIMATING THE RATIO',/,"
      "' OR SUM OF THE HIGHLY CORRELATED PARAMETERS.',/,' THE INITIAL PARAMETER VALUES ARE IN THE SEN FILE.')"_f);
}

}  // namespace

void SPES1BAS6PARSUM(const Pes& pes, const Sen& sen, const Observations& obs, int DOF, const Parameters& parameters,
                     Units& units) {
  std::vector<Estimate> estimates;
  for (int k = 0; k < sen.NPE(); ++k) estimates.push_back(estimateOf(pes, sen, parameters, k, studentsT(DOF)));
  Summary(estimates, units).print();
  writeEstimates(estimates, obs, units);
  warnOfLimits(estimates, units);
  if (sen.NPE() < 2) return;

  const SquareMatrix& r = pes.PARCORR;
  units.write(units.GLOBAL, "(/,10X,37('-'),/,10X,'CORRELATION MATRIX FOR THE PARAMETERS',/,10X,37('-'))"_f);
  UPRINTPARMAT(r, sen, parameters, pes.IPRCOV, units.GLOBAL, units);
  writeParameterMatrix(r, "._mc", sen, obs, parameters, units);
  const bool high =
      listPairs(r, .95, INFINITY, " THE CORRELATION OF THE FOLLOWING PARAMETER PAIRS >= .95", sen, parameters, units);
  listPairs(r, .90, .95, " THE CORRELATION OF THE FOLLOWING PARAMETER PAIRS IS BETWEEN .90 AND .95", sen, parameters,
            units);
  listPairs(r, .85, .90, " THE CORRELATION OF THE FOLLOWING PARAMETER PAIRS IS BETWEEN .85 AND .90", sen, parameters,
            units);
  if (high) adviseOnCorrelation(units);
}

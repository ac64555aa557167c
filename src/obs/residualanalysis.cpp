#include "obs/residualanalysis.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "util/words.h"

namespace {

struct NormalValue {
  double z, probability;
};

// The cumulative normal distribution, with the digits that printed tables give.
std::vector<NormalValue> makeNORMTABLE() {
  std::vector<NormalValue> table;
  const auto add = [&](double z, double digits) {
    const double scale = std::pow(10., digits), probability = std::erfc(-z / std::sqrt(2.)) / 2;
    table.push_back({z, std::floor(probability * scale + 0.5) / scale});
  };
  add(0, 4);
  for (int i = 3; i <= 40; ++i) add(i / 20., i > 26 && i < 40 ? 5 : 4);
  for (int i = 21; i <= 30; ++i) add(i / 10., 4);
  for (int i = 7; i <= 10; ++i) add(i / 2., 8);
  table.push_back({5.5, 1});
  return table;
}

// The value below which a normal deviate lies with the probability p.
double normalDeviate(double p) {
  static const std::vector<NormalValue> NORMTABLE = makeNORMTABLE();
  const double upper = p < 0.5 ? 1 - p : p, sign = p < 0.5 ? -1 : 1;
  if (upper == 1) return sign * 5.5;
  for (std::size_t j = 0; j + 1 < NORMTABLE.size(); ++j) {
    const NormalValue &a = NORMTABLE[j], &b = NORMTABLE[j + 1];
    if (a.probability <= upper && upper < b.probability)
      return sign * (a.z + (upper - a.probability) / (b.probability - a.probability) * (b.z - a.z));
  }
  USTOP("ERROR IN SOBS1BAS6UN -- RNORM NOT FOUND");
}

struct Ordered {
  int observation;
  double weighted, deviate;
};

// In increasing order; of equal residuals the later one stands first.
std::vector<Ordered> inOrder(const Residuals& all, std::size_t count) {
  std::vector<Ordered> list;
  for (std::size_t i = 0; i < count; ++i) list.push_back({all.OBSUSED[i], all.weighted[i], 0});
  std::ranges::sort(list, [](const Ordered& a, const Ordered& b) {
    return a.weighted != b.weighted ? a.weighted < b.weighted : a.observation > b.observation;
  });
  const double n = static_cast<double>(list.size());
  for (std::size_t i = 0; i < list.size(); ++i) list[i].deviate = normalDeviate((static_cast<double>(i) + 0.5) / n);
  return list;
}

// Squared, between the ordered residuals and their deviates; 0 when there is none.
double correlationOf(const std::vector<Ordered>& list) {
  const auto sum = [&](auto value) {
    return std::accumulate(list.begin(), list.end(), 0., [&](double s, const Ordered& o) { return s + value(o); });
  };
  const double mean =
      list.empty() ? 0 : sum([](const Ordered& o) { return o.weighted; }) / static_cast<double>(list.size());
  const double A = sum([&](const Ordered& o) { return o.deviate * (o.weighted - mean); });
  const double P = sum([&](const Ordered& o) { return (o.weighted - mean) * (o.weighted - mean); });
  const double Q = sum([](const Ordered& o) { return o.deviate * o.deviate; });
  return P * Q > 0 ? A * A / (P * Q) : 0;
}

}  // namespace

// ---- Runs ----

void SOBS1BAS6RUNS(const Residuals& all, int IOUT, Units& units) {
  const double u = all.notNegative, v = all.negative, R = all.runs, d = 2 * u * v, f = u + v;
  const int used = static_cast<int>(all.weighted.size());
  units.write(IOUT,
              "(/,' STATISTICS FOR ALL RESIDUALS :',/,' AVERAGE WEIGHTED RESIDUAL  :',E10.3,/,"
              "' # RESIDUALS >= 0. :',I7,/,' # RESIDUALS < 0.  :',I7,/,' NUMBER OF RUNS  :',I5,'  IN',I5,"
              "' OBSERVATIONS')"_f,
              used > 0 ? all.sum / used : 0, all.notNegative, all.negative, all.runs, used);
  if (!(d > 0 && d > f)) return units.write(IOUT, "(/,' COULD NOT CALCULATE THE RUNS STATISTIC')"_f);
  const double expected = d / f + 1, sigma = std::sqrt(d * (d - f) / (f * f * (f - 1)));
  if (std::abs(expected - R) < 1e-30)
    return units.write(IOUT, "(/,' THE NUMBER OF RUNS EQUALS THE EXPECTED NUMBER OF RUNS')"_f);
  const double tooFew = (R + 0.5 - expected) / sigma, tooMany = (R - 0.5 - expected) / sigma;
  const Format& note =
      "(/,' INTERPRETING THE CALCULATED RUNS STATISTIC VALUE OF ',G13.3,/,"
      "' NOTE: THE FOLLOWING APPLIES ONLY IF ',/,'        # RESIDUALS >= 0 . IS GREATER THAN 10 AND ',/,"
      "'        # RESIDUALS < 0.   IS GREATER THAN 10')"_f;
  if (tooFew < 0) {
    units.write(IOUT, note, tooFew);
    units.write(IOUT,
                "(' THE NEGATIVE VALUE MAY INDICATE TOO FEW RUNS:',/,"
                "'    IF THE VALUE IS LESS THAN -1.28,',' THERE IS LESS THAN A 10 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM,',/,"
                "'    IF THE VALUE IS LESS THAN -1.645,',' THERE IS LESS THAN A 5 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM,',/,"
                "'    IF THE VALUE IS LESS THAN -1.96,',' THERE IS LESS THAN A 2.5 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM.',/)"_f);
  }
  if (tooMany > 0) {
    units.write(IOUT, note, tooMany);
    units.write(IOUT,
                "(' THE POSITIVE VALUE MAY INDICATE TOO MANY RUNS:',/,"
                "'    IF THE VALUE IS GREATER THAN 1.28,',' THERE IS LESS THAN A 10 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM,',/,"
                "'    IF THE VALUE IS GREATER THAN 1.645,',' THERE IS LESS THAN A 5 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM,',/,"
                "'    IF THE VALUE IS GREATER THAN 1.96,',' THERE IS LESS THAN A 2.5 PERCENT',/,"
                "7X,'CHANCE THE VALUES ARE RANDOM.',/)"_f);
  }
}

// ---- Normal distribution ----

void SOBS1BAS6UN(const Observations& obs, const Residuals& all, int unit, Units& units) {
  for (const Ordered& o : inOrder(all, all.weighted.size()))
    units.write(unit, "(G15.7,1X,G15.7,1X,I5,2X,A)"_f, o.weighted, o.deviate, all.symbolOf(o.observation, obs),
                all.nameOf(o.observation, obs));
}

namespace {

// Which correlations are too small for residuals with a normal distribution.
struct CriticalValues {
  double N, fivePercent, tenPercent;
};
constexpr CriticalValues criticalValues[] = {
    {35, .943, .952}, {50, .953, .963}, {51, .954, .964}, {53, .957, .964},  {55, .958, .965}, {57, .961, .966},
    {59, .962, .967}, {61, .963, .968}, {63, .964, .970}, {65, .965, .971},  {67, .966, .971}, {69, .966, .972},
    {71, .967, .972}, {73, .968, .973}, {75, .969, .973}, {77, .969, .974},  {79, .970, .975}, {81, .970, .975},
    {83, .971, .976}, {85, .972, .977}, {87, .972, .977}, {89, .972, .977},  {91, .973, .978}, {93, .973, .979},
    {95, .974, .979}, {97, .975, .979}, {99, .976, .980}, {131, .980, .983}, {200, .987, .989}};

CriticalValues criticalValuesFor(int items) {
  const CriticalValues& last = std::end(criticalValues)[-1];
  if (items <= criticalValues[0].N) return criticalValues[0];
  if (items >= last.N) return last;
  const CriticalValues* b = criticalValues;
  while (b->N < items) ++b;
  const CriticalValues& a = b[-1];
  const double t = (items - a.N) / (b->N - a.N);
  return {double(items), a.fivePercent + t * (b->fivePercent - a.fivePercent),
          a.tenPercent + t * (b->tenPercent - a.tenPercent)};
}

// The sum of observations and prior information.
void SOBS1BAS6CORRCRIT(int items, int IOUT, Units& units) {
  const CriticalValues critical = criticalValuesFor(items);
  units.write(IOUT,
              "(/,' ----------------------------------------','----------------------------------',/,"
              "' COMMENTS ON THE INTERPRETATION OF THE CORRELATION ','BETWEEN',/,"
              "' WEIGHTED RESIDUALS AND NORMAL ORDER STATISTICS:')"_f);
  if (items < 35)
    units.write(IOUT,
                "(/,1X,'Generally, IF the reported CORRELATION is LESS than the',' critical value,',/,"
                "' at the ','selected significance level (usually 5 or 10%), the ','hypothesis',/,"
                "' that the ','weighted residuals are INDEPENDENT AND NORMALLY ','DISTRIBUTED',/,"
                "' would be REJECTED.  HOWEVER, ','in this case, conditions are outside of',/,"
                "' the range of',' published critical values as discussed below.',/,/,"
                "1X,'The sum of the number of observations and prior',' information items is ',I5,/,"
                "1X,'which is less than',' 35, the minimum value for which critical values are',/,"
                "1X,'published.  Therefore, the critical values',' for the 5 and 10% significance',/,"
                "1X,'levels are less than ',F5.3,' and ',F5.3,', respectively.',/,/,"
                "' CORRELATIONS GREATER than these critical values',' indicate that, probably, the ',/,"
                "1X,'weighted residuals ARE',' INDEPENDENT AND NORMALLY DISTRIBUTED.',/,/,"
                "1X,'Correlations LESS than these critical values MAY BE ','ACCEPTABLE, and',/,"
                "' rejection of the hypothesis',' is not necessarily warranted.',/,/,"
                "' The Kolmogorov-Smirnov test can be used',' to further evaluate the residuals.')"_f,
                items, critical.fivePercent, critical.tenPercent);
  else if (items <= 200)
    units.write(IOUT,
                "(/,' The critical value for correlation at the 5%',' significance level is ',F5.3,/,/,"
                "1X,'IF the reported CORRELATION is GREATER than the 5% critic','al value, ACCEPT',/,"
                "1X,'the hypothesis that the weighted',' residuals are INDEPENDENT AND NORMALLY',/,"
                "1X,'DISTRIBUTED at',' the 5% significance level.  The probability that this   ',/,"
                "' conclusion is wrong is less than 5%.',/,/,"
                "' IF the reported correlation IS LESS THAN the 5% critical',' value REJECT the',/,"
                "' hypothesis that the weighted residuals',' are INDEPENDENT AND NORMALLY',/,"
                "' DISTRIBUTED at the 5%',' significance level.',/,/,"
                "' The',' analysis can also be done using the 10% significance level.',/,"
                "' The associated critical value is ',F5.3)"_f,
                critical.fivePercent, critical.tenPercent);
  else
    units.write(IOUT,
                "(/,1X,'Generally, IF the reported CORRELATION is GREATER than the',' critical value,',/,"
                "' at the ','selected significance level (usually 5 or 10%), the ','hypothesis',/,"
                "' that the ','weighted residuals are INDEPENDENT AND NORMALLY ','DISTRIBUTED',/,"
                "' would be ACCEPTED.  HOWEVER, ','in this case, conditions are outside of',/,"
                "' the range of',' published critical values as discussed below.',/,/,"
                "1X,'The sum of the number of observations and prior',' information items is ',I5,/,"
                "1X,'which is greater than',' 200, the maximum value for which critical values are',/,"
                "1X,'published.  Therefore, the critical values',' for the 5 and 10% significance',/,"
                "1X,'levels are greater than ',F5.3,' and ',F5.3,', respect','ively.',/,/,"
                "' CORRELATIONS GREATER THAN these critical values',' suggest that, probably,',/,"
                "' the weighted residuals ARE',' INDEPENDENT AND NORMALLY DISTRIBUTED.',/,/,"
                "1X,'Correlations LESS THAN these critical values clearly',' indicate that we CAN',/,"
                "1X,'REJECT the hypothesis.',/,/,"
                "1X,'The Kolmogorov-Smirnov test can be used',' to further evaluate the residuals.')"_f,
                items, critical.fivePercent, critical.tenPercent);
  units.write(IOUT, "(' ----------------------------------------','----------------------------------',/)"_f);
}

void printCorrelations(double correlation, double withPrior, int items, int IOUT, Units& units) {
  if (correlation > 0)
    units.write(IOUT,
                "(/,' CORRELATION BETWEEN ORDERED WEIGHTED RESIDUALS AND',' NORMAL ORDER STATISTICS',/,"
                "' FOR OBSERVATIONS =',G13.3)"_f,
                correlation);
  else
    units.write(IOUT,
                "(/,' COULD NOT CALCULATE THE CORRELATION BETWEEN ORDERED',' WEIGHTED RESIDUALS AND',/,"
                "' NORMAL ORDER STATISTICS (EQ.38 OF TEXT)')"_f);
  if (withPrior > 0)
    units.write(IOUT,
                "(/,' CORRELATION BETWEEN ORDERED WEIGHTED RESIDUALS AND',' NORMAL ORDER STATISTICS',/,"
                "' FOR OBSERVATIONS AND',' PRIOR INFORMATION =',G13.3)"_f,
                withPrior);
  SOBS1BAS6CORRCRIT(items, IOUT, units);
}

// The observations that the model misses most, and what they have in the sum of squares.
void printExtremes(const Observations& obs, const Residuals& all, const std::vector<Ordered>& list, int IOUT,
                   Units& units) {
  const double objective = all.SSWR.withPrior;
  units.write(IOUT,
              "(/,1X,'SMALLEST AND LARGEST WEIGHTED RESIDUALS',/,/,6X,'SMALLEST WEIGHTED RESIDUALS',6X,'|',7X,"
              "'LARGEST WEIGHTED RESIDUALS',/,16X,'WEIGHTED   PERCENT OF  |',17X,'WEIGHTED   PERCENT OF',/,"
              "1X,'NAME',11X,'RESIDUAL    OBJ FUNC   |  NAME',11X,'RESIDUAL    OBJ FUNC')"_f);
  const auto percent = [&](const Ordered& o) { return objective > 0 ? 100 * o.weighted * o.weighted / objective : 0; };
  const int correlated = obs.ND() + static_cast<int>(all.prior.equations.size());  // the first of these, if any
  const auto name = [&](const Ordered& o) {
    std::string text = padded(upper(all.nameOf(o.observation, obs)), 12);
    if (o.observation >= correlated) text.back() = '*';
    return text;
  };
  const std::size_t n = list.size(), rows = n >= 10 ? 5 : n / 2;
  for (std::size_t i = 0; i < rows; ++i) {
    const Ordered &small = list[i], &large = list[n - 1 - i];
    units.write(IOUT, "(1X,A,2X,G10.3,3X,F6.2,5X,'|',2X,A,2X,G10.3,3X,F6.2)"_f, name(small), small.weighted,
                percent(small), name(large), large.weighted, percent(large));
  }
  if (!all.prior.correlated.empty())
    units.write(IOUT, "(/,1X,'* WEIGHTED RESIDUAL ASSOCIATED WITH CORRELATED ','PRIOR INFORMATION')"_f);
}

void printOrdered(const std::vector<Ordered>& list, std::string_view title, Units& units) {
  std::vector<double> values;
  for (const Ordered& o : list) values.push_back(o.weighted);
  units.write(units.LIST, "(/,A,/,' NUMBER OF RESIDUALS INCLUDED:',I10)"_f, title, values.size());
  if (!values.empty()) units.write(units.LIST, "((3X,7G11.3))"_f, std::span<const double>(values));
}

}  // namespace

void OBS1BAS6ORDRES(const Observations& obs, const Residuals& all, Units& units) {
  const std::size_t prior = all.prior.size();
  std::vector<Ordered> list = inOrder(all, all.weighted.size() - prior);
  printOrdered(list, " ORDERED DEPENDENT-VARIABLE WEIGHTED RESIDUALS", units);
  const double correlation = correlationOf(list);
  double withPrior = 0;
  if (prior > 0) {
    list = inOrder(all, all.weighted.size());
    printOrdered(list, " ORDERED WEIGHTED RESIDUALS", units);
    withPrior = correlationOf(list);
  }
  printExtremes(obs, all, list, units.GLOBAL, units);
  SOBS1BAS6RUNS(all, units.GLOBAL, units);
  const int items = obs.ND() + static_cast<int>(prior);
  printCorrelations(correlation, withPrior, items, units.GLOBAL, units);
  if (units.LIST != units.GLOBAL) printCorrelations(correlation, withPrior, items, units.LIST, units);
}

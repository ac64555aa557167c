/*
 * Prints the budget table and the time summary, and judges how well the budget adds up. Table and
 * checks read the first BUDCOUNT terms of BUDVAL, so the step's flows must be accounted for
 * before. compareBudget keeps the worst gap and the largest flow so far in the Budget itself;
 * warnOfBudget draws on both, so it belongs after the last step that is to count. requireFinite
 * stops the run at a number that isn't finite.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "driver/output.h"

namespace {

// A number in its 17 columns: in plain digits from 0.1 up to `limit`, with an exponent beyond.
std::string number(double value, double size, double limit) {
  // A limit near 1E12 leaves 12 digits, the point and 4 decimals, just 17 columns. 0 is below 0.1
  // but stays plain; NaN fails the comparisons and gets the exponent form.
  if (value == 0 || (size >= 0.1 && size < limit)) return formatText("(F17.4)"_f, value);
  return formatText("(1PE17.4)"_f, value);
}
// The value is its own size here, so a negative amount counts as below 0.1 and gets an exponent.
std::string amount(double value) { return number(value, value, 9.99999E11); }
std::string difference(double value) { return number(value, std::abs(value), 9.99999E10); }  // leaves room for a sign

// An inflow of 102 and an outflow of 98 give 100 * 4 / 100 = 4 percent. Inflow without outflow
// gives 200. A mean of 0 can't be divided by and counts as no discrepancy.
double percentDiscrepancy(double in, double out) {
  const double mean = (in + out) / 2;
  return mean == 0 ? 0 : 100 * (in - out) / mean;
}

}  // namespace

void SGWF1BAS6BUDGETOT(const Budget& budget, const Time& time, int IOUT, Units& units) {
  const std::span terms(budget.BUDVAL.data(), budget.BUDCOUNT);
  if (terms.empty()) return;
  double volumeIn = 0, volumeOut = 0, rateIn = 0, rateOut = 0;
  for (const Budget::Term& t : terms) {
    volumeIn += t.volumeIn;
    volumeOut += t.volumeOut;
    rateIn += t.rateIn;
    rateOut += t.rateOut;
  }

  units.write(IOUT, "('1',/,2X,'VOLUMETRIC BUDGET FOR ENTIRE MODEL AT END OF',' TIME STEP',I3,' IN STRESS PERIOD',I4,/,"
                    "2X,78('-'))"_f, time.KSTP, time.KPER);
  units.write(IOUT, "(1X,/,5X,'CUMULATIVE VOLUMES',6X,'L**3',7X,'RATES FOR THIS TIME STEP',6X,'L**3/T',/,"
                    "5X,18('-'),17X,24('-'),//,11X,'IN:',38X,'IN:',/,11X,'---',38X,'---')"_f);
  const Format& line = "(1X,3X,A16,' =',A17,6X,A16,' =',A17)"_f;
  for (const Budget::Term& t : terms) units.write(IOUT, line, t.BUDNAM, amount(t.volumeIn), t.BUDNAM, amount(t.rateIn));
  units.write(IOUT, "(1X,/,12X,'TOTAL IN =',A,14X,'TOTAL IN =',A)"_f, amount(volumeIn), amount(rateIn));
  units.write(IOUT, "(1X,/,10X,'OUT:',37X,'OUT:',/,10X,4('-'),37X,4('-'))"_f);
  for (const Budget::Term& t : terms) units.write(IOUT, line, t.BUDNAM, amount(t.volumeOut), t.BUDNAM, amount(t.rateOut));
  units.write(IOUT, "(1X,/,11X,'TOTAL OUT =',A,13X,'TOTAL OUT =',A)"_f, amount(volumeOut), amount(rateOut));
  units.write(IOUT, "(1X,/,12X,'IN - OUT =',A,14X,'IN - OUT =',A)"_f, difference(volumeIn - volumeOut),
              difference(rateIn - rateOut));
  units.write(IOUT, "(1X,/,1X,'PERCENT DISCREPANCY =',F15.2,5X,'PERCENT DISCREPANCY =',F15.2,/,/,/)"_f,
              percentDiscrepancy(volumeIn, volumeOut), percentDiscrepancy(rateIn, rateOut));
}

void compareBudget(Budget& budget, const Time& time) {
  Rates rates;
  for (const Budget::Term& t : std::span(budget.BUDVAL.data(), budget.BUDCOUNT)) rates.in += t.rateIn, rates.out += t.rateOut;
  const double missing = std::abs(rates.in - rates.out), percent = percentDiscrepancy(rates.in, rates.out);
  // Steps that add up count here, too: this is the measure by which warnOfBudget judges the worst
  // gap.
  budget.largest = std::max(budget.largest, (rates.in + rates.out) / 2);
  // Among gaps above 1 percent the largest rate wins, not the largest percentage: 5 missing at 2
  // percent replaces 1 missing at 50.
  if (std::abs(percent) > 1 && missing > budget.worst.missing) budget.worst = {missing, percent, time.KSTP, time.KPER};
}

// What is next to nothing beside other flows counts for nothing; so does what is left of water at rest: 1e-12 lengths a unit of
// time on the whole grid.
void warnOfBudget(const Budget& budget, const Grid& grid, int IOUT, Units& units) {
  const Budget::Gap& worst = budget.worst;
  const auto sum = [](const Numbered<Real>& widths) { return std::accumulate(widths.begin(), widths.end(), 0.); };
  // With a largest flow of 2000 on a grid of 1000 by 1000, the bounds are 0.2 and 1e-6, so a gap
  // of 0.1 goes unmentioned.
  if (worst.missing <= std::max(1e-4 * budget.largest, 1e-12 * sum(grid.DELR) * sum(grid.DELC))) return;
  units.warn(IOUT, "('THE VOLUMETRIC BUDGET DOES NOT ADD UP. IT IS WORST IN TIME STEP',I4,' OF STRESS PERIOD',I5,"
                   "', WHERE IN - OUT IS',F8.2,' PERCENT')"_f,
             worst.KSTP, worst.KPER, worst.percent);
}

void requireFinite(const Budget& budget, const Time& time, int IOUT, Units& units) {
  const auto require = [&](double value, std::string_view what) {
    if (std::isfinite(value)) return;
    units.write(IOUT, "(/,1X,A,' IS NOT A FINITE NUMBER AT THE END OF TIME STEP',I4,' IN STRESS PERIOD',I5)"_f, what,
                time.KSTP, time.KPER);
    USTOP();
  };
  require(time.TOTIM, "THE TOTAL TIME");
  // One sum tests all four numbers, since infinity or NaN in any of them carries through, and
  // opposite infinities give NaN.
  for (const Budget::Term& t : std::span(budget.BUDVAL.data(), budget.BUDCOUNT))
    require(double{t.volumeIn} + t.volumeOut + t.rateIn + t.rateOut, "THE BUDGET TERM \"" + t.BUDNAM + '"');
}

void SGWF1BAS6TIMEOT(const Time& time, int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,/,/,10X,'TIME SUMMARY AT END OF TIME STEP ',I3,' IN STRESS PERIOD ',I4)"_f, time.KSTP,
              time.KPER);
  // A factor of 0 means that times are printed without conversion; an ITIMEUNIT out of range gets
  // it, too. The year here has 365.25 days of 86400 seconds, which must match the division by
  // 365.25 below, so that one year comes out as 1.
  const double secondsIn[] = {0, 1, 60, 3600, 86400, 31557600};  // by ITIMEUNIT
  const double factor = time.ITIMEUNIT >= 0 && time.ITIMEUNIT <= 5 ? secondsIn[time.ITIMEUNIT] : 0;
  if (factor == 0) {
    units.write(IOUT, "(21X,'     TIME STEP LENGTH =',G15.6,/,21X,'   STRESS PERIOD TIME =',G15.6,/,"
                      "21X,'TOTAL SIMULATION TIME =',G15.6)"_f, time.DELT, time.PERTIME, time.TOTIM);
    return;
  }

  units.write(IOUT, "(19X,' SECONDS     MINUTES      HOURS',7X,'DAYS        YEARS',/,20X,59('-'))"_f);
  const auto write = [&](const char* title, double value) {
    const double seconds = value * factor, minutes = seconds / 60, hours = minutes / 60, days = hours / 24;
    units.write(IOUT, "(1X,A18,1P,5G12.5)"_f, title, seconds, minutes, hours, days, days / 365.25);
  };
  write("  TIME STEP LENGTH", time.DELT);
  write("STRESS PERIOD TIME", time.PERTIME);
  write("        TOTAL TIME", time.TOTIM);
}

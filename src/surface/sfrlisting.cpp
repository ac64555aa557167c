/*
 * Writes two tables: a line for each reach with its flows, water level and bed, and the budget of
 * the unsaturated ground beneath them. Both only read what the accounting has left in the reaches,
 * the rates and the volumes, so they must come after it. The budget sets cumulative volumes beside
 * the rates of the step and works out the totals of each column by itself.
 */
#include "surface/sfrlisting.h"

#include <cmath>

void printReaches(const Sfr& sfr, const Grid& grid, const Time& time, int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,/,/,1X,A,'   PERIOD ',I6,'   STEP ',I8,/)"_f, "STREAM LISTING  ", time.KPER, time.KSTP);
  // The same flag picks the heading here and the last columns of each line below; the two have to
  // change together.
  if (sfr.UZACTIVE)
    units.write(IOUT, "(' LAYER ROW COL. STREAM  RCH.   FLOW INTO    STREAM     FLOW OUT OF   OVRLND.    DIRECT     ',"
                      "'STREAM      STREAM      STREAM     STREAM  STREAMBED   FLOW TO   CHNG. UNSAT. ',/,"
                      "16X,'SEG.NO.  NO.   STRM. RCH.    LOSS       STRM. RCH.   RUNOFF     PRECIP       ET         ',"
                      "'HEAD        DEPTH      WIDTH  CONDCTNC.   WAT. TAB.   STORAGE',/)"_f);
  else
    units.write(
        IOUT,
        "(' LAYER ROW COL. STREAM  RCH.  FLOW INTO     FLOW TO   FLOW OUT OF   OVRLND.     DIRECT     ',"
        "'STREAM       STREAM     STREAM     STREAM   STREAMBED  STREAMBED',/,"
        "16X,'SEG.NO.  NO.  STRM. RCH.    AQUIFER    STRM. RCH.    RUNOFF     PRECIP       ET          HEAD    ',"
        "'   DEPTH      WIDTH   CONDCTNC.   GRADIENT',/)"_f);
  for (const Sfr::Reach& r : sfr.reaches) {
    // Names the cell that exchanges water with the reach, which can lie below the reach's own.
    const Place p = grid.place(r.ground);
    const double ground[] = {r.recharge, r.storageChange}, gradient = r.gradient();
    // The colon in the last group ends the line when the values run out. Three values always
    // follow the stage, then either recharge and storage change, which fill all five places, or
    // the gradient alone, which leaves one unused.
    units.write(IOUT, "(1X,I3,I5,I5,I6,I6,3X,1PE11.4,1X,E11.4,2X,E11.4,3(1X,E10.3),1X,E12.5,5(:,1X,E10.3))"_f, p.layer,
                p.row, p.column, r.segment, r.number, r.inflow, r.leakage, r.outflow, r.runoff, r.precipitation,
                r.evaporation, r.stage, r.depth, r.width, r.conductance,
                sfr.UZACTIVE ? std::span<const double>(ground) : std::span<const double>(&gradient, 1));
  }
}

namespace {

std::string number(double value, double limit) {
  const double size = std::abs(value);
  // Small and very large values go to exponent form, where four decimals would lose digits or the
  // width run out: 1234.5 is plain, 0.05 isn't. Practically nothing is shown as a plain zero.
  const bool plain = size <= 1e-20 || (size >= 0.1 && size < limit);
  return plain ? formatText("(F18.4)"_f, value) : formatText("(1PE18.4)"_f, value);
}
std::string amount(double value) { return number(value, 9.99999e11); }
// Switches to exponents ten times earlier than amount: 5e11 is plain there but not here.
std::string difference(double value) { return number(value, 9.99999e10); }

// The two columns of the table. Water that comes out of storage counts as coming in.
struct Total {
  double in, out;
  // An infiltration of 2 and a recharge of 5 with a storage change of -3 give 5 on both sides.
  explicit Total(const Sfr::Unsaturated& u)
      : in(u.infiltration + std::max(-u.storage, 0.)), out(u.recharge + std::max(u.storage, 0.)) {}
  // The error in percent of the mean of both sides: 10 in and 9 out give 100 / 9.5, about 10.5.
  // Without any flow it is 0 instead of a division by zero.
  double discrepancy() const {
    const double sum = in + out;
    return std::abs(sum) > 1e-20 ? 100 * (in - out) / (sum / 2) : 0;
  }
};

}  // namespace

void SGWF1SFR2UZOT(const Sfr& sfr, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  units.write(
      IOUT,
      "('1',/,2X,'VOLUMETRIC BUDGET FOR UNSATURATED ZONE BENEATH STREAMS AT END OF TIME STEP',I4,' STRESS PERIOD',"
      "I4,/,2X,96('-'))"_f,
      time.KSTP, time.KPER);
  units.write(IOUT, "(1X,/,4X,'CUMULATIVE VOLUMES',13X,'L**3',4X,'RATES FOR THIS TIME STEP',9X,'L**3/T',/,"
                    "4X,18('-'),21X,24('-'),/,/,11X)"_f);
  const auto row = [&](std::string_view name, double volume, double rate) {
    units.write(IOUT, "(3X,A18,' =',A,5X,A18,' =',A)"_f, name, amount(volume), name, amount(rate));
  };
  const Sfr::Unsaturated &v = sfr.volumes, &r = sfr.rates;
  // Counts only what entered the unsaturated ground; leakage that went directly into a cell isn't
  // part of this budget.
  row("       STREAM LOSS", v.infiltration, r.infiltration);
  row(" CHANGE IN STORAGE", v.storage, r.storage);
  row("    RECHARGE TO GW", v.recharge, r.recharge);
  // Each column is balanced by itself, so an error of earlier steps shows in the volumes even when
  // the rates of this step agree.
  const Total volumes(v), rates(r);
  units.write(IOUT, "(1X,/,13X,'TOTAL IN =',A,15X,'TOTAL IN =',A)"_f, amount(volumes.in), amount(rates.in));
  units.write(IOUT, "(1X,/,12X,'TOTAL OUT =',A,14X,'TOTAL OUT =',A)"_f, amount(volumes.out), amount(rates.out));
  units.write(IOUT, "(1X,/,13X,'IN - OUT =',A,15X,'IN - OUT =',A)"_f, difference(volumes.in - volumes.out),
              difference(rates.in - rates.out));
  units.write(IOUT, "(1X,/,1X,' PERCENT DISCREPANCY =',1X,F15.2,5X,' PERCENT DISCREPANCY =',2X,F15.2,/,/,/)"_f,
              volumes.discrepancy(), rates.discrepancy());
}

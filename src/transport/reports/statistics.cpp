/*
 * Measures how far concentrations have moved and writes it by cell and as means and variances.
 * QSL1PCTOT fills three fields for the whole subgrid: the change in percent since the last report,
 * and the relative change since the start and since the last report. It writes those whose files
 * are open, gives all three to writeMoments, and finally keeps the present concentrations as the
 * base of the next report.
 */
#include "transport/reports/statistics.h"

#include "transport/reports/concentrations.h"
#include "transport/state/schedule.h"

namespace {

// Change of c relative to r, or to itself when it has sunk.
double relativeChange(double c, double r) {
  // A rise is divided by the old value and a fall by the new one, so both directions weigh the
  // same: from 2 to 3 gives 0.5, and from 3 to 2 gives -0.5. A rise from 0 falls through and gives
  // 1; a concentration that has dropped to 0 gives 0.
  if (c >= r && r > 0) return (c - r) / r;
  return c > 0 ? (c - r) / c : 0;
}

struct Statistic {
  int unit;
  Cells<Real> values;
  std::string_view heading, saved, notEnabled;  // in its file and in the listing
};

struct Moments {
  double mean = 0, variance = 0;
  bool varies = false;  // a single cell has no variance
};
Moments moments(const Cells<Real>& values) {
  const double N = values.size();
  Moments m;
  for (Real v : values.all()) m.mean += v / N;
  // The variance divides by N - 1, so a single cell has to stop here. For the values 1 and 3 the
  // mean is 2 and the variance 2.
  if (N < 2) return m;
  for (Real v : values.all()) m.variance += (v - m.mean) * (v - m.mean) / (N - 1);
  m.varies = true;
  return m;
}

void announce(int unit, std::string_view saved, std::string_view notEnabled, Units& units) {
  if (unit >= 1) units.write(units.IOUTQSL, "(A,I3)"_f, saved, unit);
  else units.writeFree(units.IOUTQSL, notEnabled);
}

void writeMoments(int MEAN, std::span<const Statistic> statistics, const Time& time, const Moves& moves,
                  Units& units) {
  units.write(MEAN, "('MEANS AND VARS AT IMOV=',I5,', KSTP=',I5,', KPER=',I5,', SUMTCH=',1P,E10.4)"_f, moves.IMOV,
              time.KSTP, time.KPER, moves.SUMTCH);
  // Relies on the order of the array in QSL1PCTOT: percent, change since the start, change since
  // the last report.
  const Moments P = moments(statistics[0].values), G0 = moments(statistics[1].values),
                G1 = moments(statistics[2].values);
  units.writeFree(MEAN, "Mean percent change =", P.mean);
  units.writeFree(MEAN, "Mean gamma zero     =", G0.mean);
  units.writeFree(MEAN, "Mean gamma n        =", G1.mean);
  if (!P.varies) return;
  units.writeFree(MEAN, "Var percent change  =", P.variance);
  units.writeFree(MEAN, "Var gamma zero      =", G0.variance);
  units.writeFree(MEAN, "Var gamma n         =", G1.variance);
}

}  // namespace

bool hasStatistics(const QslFiles& files) {
  return files.has("PCT") || files.has("GAM0") || files.has("GAM1") || files.has("MEAN");
}

void QSL1PCTAL(const Qsl& qsl, Space& space, Units& units) {
  if (!hasStatistics(qsl.files)) return;
  const long elements = 2L * qsl.subgrid.nodes();
  space.X += elements;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY PCT')"_f, elements);
}

void QSL1PCTOT(const Time& time, Transport& t, Units& units) {
  if (!hasStatistics(t.files) || !due(t.options.NPNTCL, t.moves, time)) return;
  const Subgrid& s = t.subgrid;
  const Cells<Real>&CONC = t.solute.CONC, &C0 = t.outputs.initial;
  Cells<Real>& CP = t.outputs.previous;
  Statistic statistics[] = {
      {t.files.unit("PCT"), s.cells<Real>(), "PERCENT CHANGE AT NODES IN SUBGRID LAYER ",
       "PERCENT CHANGE DATA WILL BE SAVED ON UNIT ", "Percent change output not enabled"},
      {t.files.unit("GAM0"), s.cells<Real>(), "GAMMA0         AT NODES IN SUBGRID LAYER ",
       "GAMMA0 DATA WILL BE SAVED ON UNIT ", "Gamma0 output not enabled"},
      {t.files.unit("GAM1"), s.cells<Real>(), "GAMMA1         AT NODES IN SUBGRID LAYER ",
       "GAMMA1 DATA WILL BE SAVED ON UNIT ", "Gamma1 output not enabled"}};
  for (int n = 0; n < s.nodes(); ++n) {
    // Always relative to the old value, unlike the two below: from 50 to 40 is -20 percent here,
    // but -0.25 in the third field. Where there was nothing before, the change is set to 0.
    statistics[0].values[n] = CP[n] > 0 ? 100 * (double{CONC[n]} - CP[n]) / CP[n] : 0;
    statistics[1].values[n] = relativeChange(CONC[n], C0[n]);
    statistics[2].values[n] = relativeChange(CONC[n], CP[n]);
  }

  const int MEAN = t.files.unit("MEAN");
  for (int k = 1; k <= s.NSLAY; ++k) {
    for (const Statistic& st : statistics) {
      if (t.moves.IMOV == 1) announce(st.unit, st.saved, st.notEnabled, units);
      // A field without a file is left out here, but it still counts in the means and variances.
      if (st.unit < 1) continue;
      if (t.moves.IMOV == 1)
        units.write(st.unit, "(A,I4,', IMOV=',I5,', KSTP=',I5,', KPER=',I5,', SUMTCH=',1P,E10.4)"_f, st.heading, k,
                    t.moves.IMOV, time.KSTP, time.KPER, t.moves.SUMTCH);
      writeRows(st.unit, st.values.layer(k), s, units);
    }
    if (t.moves.IMOV == 1)
      announce(MEAN, "MEANS AND VARIANCES DATA WILL BE SAVED ON UNIT ", "Means and variances output not enabled",
               units);
  }
  if (MEAN >= 1) writeMoments(MEAN, statistics, time, t.moves, units);
  // Must come last, since the fields above need the old values. Moves without a report return
  // early and leave `previous` alone, so changes run from report to report and not from move to
  // move.
  CP = CONC;
}

/*
 * Scales the sensitivities of the observations, prints them in tables and writes them to data
 * sets. OBS1BAS6ST() opens the data sets, lets the unscaled, dimensionless and one-percent values
 * pass through the same two routines for printing and writing, and closes the data sets again.
 * OBSSCALE chooses what is printed, while the units in `open` decide what is written. The
 * composite values are computed in any case, because the caller gets them back.
 */
#include "obs/sensitivitytables.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "util/parameters.h"

namespace {

class SensitivityTables {
 public:
  SensitivityTables(Observations& obs, const SimulatedValues& simulated, std::span<const SoughtParameter> sought,
                    const ObservationSensitivities& S, int IOUT, Units& units)
      : obs(obs), simulated(simulated), sought(sought), NPE(static_cast<int>(sought.size())), S(S), IOUT(IOUT),
        units(units) {}

  // Either the whole set of files is open afterwards or none is. The fourth, with unscaled values,
  // is wanted only with OBSALLFILES; its unit otherwise stays 0.
  void openDataSets() {
    if (!obs.writesDataSets()) return;
    constexpr std::string_view suffixes[] = {"._sc", "._sd", "._s1", "._su"};
    const std::size_t count = obs.OBSALLFILES ? 4 : 3;
    for (std::size_t i = 0; i < count; ++i) open[i] = openDataSet(obs, suffixes[i], 50, units);
    if (std::count(open.begin(), open.begin() + count, 0) == 0) return;
    // Sets the units back to 0 too, so that the later calls of write() do nothing.
    closeDataSets();  // empty, as other tables that can't be written together
    obs.OUTBASE = "NONE";
    units.write(IOUT, "(/,' WARNING: ERROR IN OPENING OUTPUT FILE(S)',/,' -- NO OBSERVATION-SENSITIVITY OUTPUT FILES',"
                      "' WILL BE PRODUCED (OBS1BAS6ST)',/)"_f);
  }

  void closeDataSets() {
    for (int& unit : open) {
      if (unit != 0) units.close(unit);
      unit = 0;
    }
  }

  void unscaled() {
    if (obs.OBSSCALE == 0) print(S, "(/,' SENSITIVITIES')"_f, {});
    write(open[3], S);
  }

  std::vector<double> dimensionless(bool isPrinted) {
    ObservationSensitivities D(NPE, obs.ND());
    std::vector<double> composite(sought.size());
    for (int j = 0; j < NPE; ++j) {
      double sum = 0;
      for (int i = 0; i < obs.ND(); ++i) {
        // An omitted observation gets 0, not what its dry cells would give. With respect to a
        // logarithm, S already contains the factor B, so scale() is 1 there.
        D(j, i) = simulated.omitted[i] ? 0 : weighted(j, i) * sought[j].scale();
        sum += D(j, i) * D(j, i);
      }
      // Omitted observations still count in ND and so lower the value: 3, 4, 0 and one omitted
      // give the root of 25 / 4, which is 2.5.
      composite[j] = std::sqrt(sum / obs.ND());
    }
    if (isPrinted) print(D, "(/,' DIMENSIONLESS SCALED SENSITIVITIES',' (SCALED BY B*(WT**.5))')"_f, composite);
    write(open[1], D);
    if (open[0] != 0)
      for (int j = 0; j < NPE; ++j) units.write(open[0], "(1X,A,1X,G14.7)"_f, name(j), composite[j]);
    return composite;
  }

  void onePercent(bool isPrinted) {
    ObservationSensitivities P(NPE, obs.ND());
    // A sensitivity of 0.2 to a parameter of 50 gives 0.2 * 50 / 100 = 0.1. If BSCAL were 80, it
    // would replace the 50 and give 0.16.
    for (int i = 0; i < obs.ND(); ++i)
      for (int j = 0; j < NPE; ++j) P(j, i) = simulated.omitted[i] ? 0 : S(j, i) * sought[j].scale() / 100;
    if (isPrinted) print(P, "(/,' ONE-PERCENT SCALED SENSITIVITIES',' (SCALED BY B/100.0)')"_f, {});
    write(open[2], P);
  }

  void printComposite(const std::vector<double>& composite) {
    units.write(IOUT, "(/,2X,'PARAMETER    COMPOSITE SCALED SENSITIVITY',/,2X,'----------   ----------------------------')"_f);
    for (int j = 0; j < NPE; ++j) units.write(IOUT, "(2X,A,4X,1P,E12.5)"_f, name(j), composite[j]);
  }

 private:
  std::string name(int j) const { return nameColumns(sought[j].parameter->PARNAM); }

  double weighted(int j, int i) const {
    if (i < obs.NH) return S(j, i) * std::sqrt(double{obs.heads[i].OBSWT});
    // The weights count from 0 behind the heads: with NH = 10, observation 12 is number 2 there.
    // Covariances may bring in other observations of the list, so the second function keeps out
    // omitted ones.
    return obs.weights.weighted(i - obs.NH, [&](int l) { return S(j, obs.NH + l); },
                                [&](int l) { return !simulated.omitted[obs.NH + l]; });
  }

  // In blocks of five parameters, each with the composite values below it where there are any.
  void print(const ObservationSensitivities& table, const Format& heading, std::span<const double> composite) {
    // Twelve parameters make blocks of 5, 5 and 2, each with its own heading.
    for (int first = 0; first < NPE; first += 5) {
      const auto count = static_cast<std::size_t>(std::min(5, NPE - first));
      std::string names;
      for (int j = first; j < first + static_cast<int>(count); ++j) names += "  " + name(j);
      units.write(IOUT, heading);
      units.write(IOUT, "(/,9X,'PARAMETER:',1X,A,/,' OBS #  OBSERVATION')"_f, names);
      // The values of one observation lie side by side in the table, parameter after parameter, so
      // a block is a span that begins at i * NPE + first.
      for (int i = 0; i < obs.ND(); ++i)
        units.write(IOUT, "(1X,I5,2X,A,5(2X,G10.3))"_f, i + 1, obs.list[i].OBSNAM,
                    std::span<const double>(&table.values[static_cast<std::size_t>(i) * NPE + first], count));
      if (composite.empty()) continue;
      units.write(IOUT, "(/,7X,' COMPOSITE SCALED SENSITIVITIES ','((SUM OF THE SQUARED VALUES)/ND)**.5',/,20X,5(2X,G10.3))"_f,
                  composite.subspan(first, count));
    }
  }

  void write(int unit, const ObservationSensitivities& table) {
    if (unit == 0) return;
    std::string names;
    // Two blanks, a name of ten columns and three blanks make 15, as wide as 1X,G14.7 below.
    for (int j = 0; j < NPE; ++j) names += "  " + name(j) + "   ";
    units.write(unit, "(' OBSERVATION  SYMBOL',A)"_f, names);
    for (int i = 0; i < obs.ND(); ++i)
      units.write(unit, "(1X,A,1X,I6,500(1X,G14.7))"_f, obs.list[i].OBSNAM, obs.list[i].PLOTSYM,
                  std::span<const double>(&table.values[static_cast<std::size_t>(i) * NPE], sought.size()));
  }

  Observations& obs;
  const SimulatedValues& simulated;
  const std::span<const SoughtParameter> sought;
  const int NPE;
  const ObservationSensitivities& S;
  const int IOUT;
  Units& units;
  // In the order of the suffixes: composite, dimensionless, one-percent, unscaled values; 0 where
  // there is no file.
  std::array<int, 4> open{};  // units of the data sets
};

}  // namespace

void SOBS1BAS6BSCAL(std::span<const SoughtParameter> sought, int IOUT, Units& units) {
  std::vector<std::string> names;
  for (const SoughtParameter& p : sought)
    if (p.usesBSCAL()) names.push_back(nameColumns(p.parameter->PARNAM));
  if (names.empty()) return;
  units.write(IOUT, "(/,' FOR THE SCALING OF THE SENSITIVITIES BELOW, B IS REPLACED BY',/,"
                    "' BSCAL (THE ALTERNATE SCALING FACTOR) FOR PARAMETER(S):')"_f);
  std::string line = "   ";
  for (std::size_t n = 0; n < names.size(); ++n) {
    line += "  " + names[n];
    // A line is printed after every sixth name and after the last: eight names make lines of six
    // and two.
    if ((n + 1) % 6 != 0 && n + 1 != names.size()) continue;
    units.write(IOUT, "(A)"_f, line);
    line.clear();
  }
}

std::vector<double> OBS1BAS6ST(Observations& obs, const SimulatedValues& simulated, std::span<const SoughtParameter> sought,
                               const ObservationSensitivities& OBSSENS, int ITERP, int IOUT, Units& units) {
  const int OBSSCALE = obs.OBSSCALE;
  // Asked before openDataSets(), which may turn data sets off: the composite values are then still
  // printed, though their file is missing. A negative OBSSCALE prints them without the tables.
  const bool showsComposite = OBSSCALE < 0 || OBSSCALE == 1 || OBSSCALE == 3 || obs.writesDataSets();
  SensitivityTables tables(obs, simulated, sought, OBSSENS, IOUT, units);
  tables.openDataSets();
  units.write(IOUT, "(1X,/,'OBSERVATION SENSITIVITY TABLE(S) FOR PARAMETER','-ESTIMATION ITERATION ',I5)"_f, ITERP);
  tables.unscaled();
  if (OBSSCALE < 0 || OBSSCALE == 1 || OBSSCALE == 3) SOBS1BAS6BSCAL(sought, IOUT, units);
  const std::vector<double> composite = tables.dimensionless(OBSSCALE == 1 || OBSSCALE == 3);
  if (showsComposite) tables.printComposite(composite);
  // With OBSSCALE 3 the names appear a second time, since each scaled table has its own list
  // before it.
  if (OBSSCALE == 2 || OBSSCALE == 3) SOBS1BAS6BSCAL(sought, IOUT, units);
  tables.onePercent(OBSSCALE == 2 || OBSSCALE == 3);
  tables.closeDataSets();
  return composite;
}

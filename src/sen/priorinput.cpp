/*
 * Reads prior information on parameters, in two kinds, and turns it into weights in regression
 * space. An equation is read word by word, and its statistic becomes a variance whose inverse is
 * the weight. Correlated values come as a list of names and a matrix, which is scaled to variances
 * and covariances and then inverted. Faults in an equation stop the run at once, while those in
 * the list of correlated values are collected. An equation is also compared with the correlated
 * values, so these must be read first if a parameter used in both is to be noticed.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "obs/weights.h"
#include "sen/prior.h"
#include "util/printers.h"
#include "util/words.h"

namespace {

// Natural logarithms are ln10 times those of base 10, so a variance changes by the square of it.
constexpr double ln10 = std::numbers::ln10;

// Position of a parameter in the list, from 0; -1 when it isn't there.
int positionOf(std::string_view name, const Sen& sen, const Parameters& parameters) {
  for (std::size_t p = 0; p < sen.list.size(); ++p)
    if (sameName(parameters.table[p].PARNAM, name)) return static_cast<int>(p);
  return -1;
}

// Recorded in the error file, too, which is then kept at the end of the run.
template <class... T>
void recordWarning(Units& units, const Format& f, const T&... items) {
  for (const int IOUT : {units.GLOBAL, Units::ERRUNIT}) units.write(IOUT, f, items...);
  // A flag that is already set stays as it is, so a warning doesn't replace what was recorded
  // before.
  if (units.ERRFLAG == 0) units.ERRFLAG = -1;
}

// ---- Equations ----

class EquationReader {
 public:
  // One reader serves all equations: e and terms are filled anew by each read(), and a copy of the
  // finished equation goes to prior.
  EquationReader(PriorInformation& prior, int IN, const Sen& sen, const Parameters& parameters, Units& units)
      : prior(prior), IN(IN), sen(sen), parameters(parameters), units(units), IOUT(units.GLOBAL) {}

  // Takes a record such as EQ1 5.0 = 2 * K1 + K2 STAT 0.1 1 3, which has the name, the value, the
  // terms up to STAT, then the statistic, its flag and the plot symbol.
  void read() {
    const std::optional<Words> line = nextLine();
    Words record = *line;
    e = {.EQNAM = padded(record.keyword(), 10), .PRM = std::vector<double>(sen.list.size())};
    const double value = record.real();
    if (record.word() != "=") notFound("=");
    terms.clear();
    // The loop leaves at least one term behind, because STAT is taken for a parameter name as long
    // as there is none. The uses of terms[0] rely on that.
    while (readTerm(record)) {
    }
    const double statistic = record.real();
    const int STATFLAG = record.integer();
    e.PLOTSYM = record.integer();
    units.write(IOUT, "(1X,A,1P,2(2X,G11.4),2X,A,2X,G11.4,3X,I2,4X,I4)"_f, e.EQNAM, value, e.PRM[terms[0]],
                nameOf(terms[0]), statistic, STATFLAG, e.PLOTSYM);
    // The checks come before the arithmetic: varianceOf would take an unknown flag for that of a
    // standard deviation, and a logarithm needs a value above 0.
    checkFlag(STATFLAG);
    printOtherTerms();
    if (e.isLogarithm) requirePositive(value);
    const double variance =
        e.isLogarithm ? varianceOfLogarithm(statistic, STATFLAG, value) : varianceOf(statistic, STATFLAG, value);
    checkVariance(variance);
    e.WTPRI = 1 / variance;
    e.value = e.isLogarithm ? std::log(value) : value;
    prior.equations.push_back(e);
  }

 private:
  std::optional<Words> nextLine() {
    std::string line;
    do {
      // In a do loop, continue goes to the condition: a line that was read ends the loop unless it
      // is blank.
      if (units.tryReadLine(IN, line, 200) == Outcome::Read) continue;
      units.write(IOUT, "(' END-OF-FILE REACHED DURING ATTEMPT TO READ PRIOR INFORMATION--STOP EXECUTION')"_f);
      USTOP();
    } while (isBlank(line));
    return Words(line, IN, IOUT, units);
  }

  [[noreturn]] void notFound(std::string_view symbol) {
    units.write(IOUT,
                "(1X,'\"',A,'\"',' SYMBOL NOT FOUND IN PRIOR-INFORMATION EQUATION \"',A,'\"',/,' -- STOP EXECUTION')"_f,
                symbol, e.EQNAM);
    USTOP();
  }

  // A coefficient with an asterisk, or none, and a name. False when the word STAT ends the terms.
  bool readTerm(Words& record) {
    std::string word = record.keyword();
    if (word == "STAT" && !terms.empty()) return false;
    double coefficient = 1;
    if (word == "+" || word == "-") {
      if (word == "-") coefficient = -1;
      word = record.keyword();
    }
    double number = 0;
    // The word is moved to the right end of a field of 20 columns and tried as a number; when that
    // fails, or the number isn't finite, it is a name. For "- 2.5 * K1" the sign gives -1 and the
    // number makes it -2.5; a number must be followed by an asterisk.
    if (!word.empty() && word.size() <= 20 &&
        scanText(std::string(20 - word.size(), ' ') + word, "(F20.0)"_f, number) && std::isfinite(number)) {
      coefficient *= number;
      if (record.word() != "*") notFound("*");
      word = record.keyword();
    }
    // Only STAT may end the terms, so a record that runs out of words is reported as lacking it.
    if (word.empty()) notFound("STAT");
    addTerm(coefficient, word);
    return true;
  }

  void addTerm(double coefficient, const std::string& name) {
    const int p = positionOf(name, sen, parameters);
    if (p < 0) {
      units.write(IOUT,
                  "(' PARAMETER NAME \"',A,'\" IN PRIOR-INFORMATION EQUATION \"',A,'\"',/,"
                  "' NOT FOUND -- STOP EXECUTION (SPES1BAS6PI)')"_f,
                  name, e.EQNAM);
      USTOP();
    }
    // This must come before the coefficient is stored, since a coefficient that isn't 0 tells that
    // the parameter has already occurred in this equation.
    warnOfSecondUse(p);
    e.PRM[p] = coefficient;
    // Each parameter is kept once, so a repeated one isn't counted as a second parameter below.
    if (std::ranges::find(terms, p) == terms.end()) terms.push_back(p);
    if (sen.list[p].LN > 0) e.isLogarithm = true;
    // The logarithm of a sum isn't the sum of logarithms, so such a parameter has to stand alone.
    // Testing after each term finds the conflict whichever of the parameters comes first.
    if (!e.isLogarithm || terms.size() == 1) return;
    units.write(IOUT,
                "(' PRIOR-INFORMATION EQUATION \"',A,'\" CONTAINS A LOG-TRANSFORMED PARAMETER',/,"
                "' AND MORE THAN ONE PARAMETER',/,' -- STOP EXECUTION (SPES1BAS6PI)')"_f,
                e.EQNAM);
    USTOP();
  }

  void warnOfSecondUse(int p) {
    if (std::ranges::any_of(prior.values, [&](const auto& v) { return v.IPLPTR == p; }))
      recordWarning(units,
                    "(/,' WARNING: THE SAME PARAMETER (',A,') HAS BEEN SPECIFIED',/,"
                    "' IN MORE THAN ONE TYPE OF PRIOR INFORMATION.  THIS USUALLY',/,' IS A MISTAKE.')"_f,
                    nameOf(p));
    // The present equation isn't in prior.equations until read() has finished it, so its own
    // coefficients are looked at separately.
    if (e.PRM[p] == 0 && std::ranges::none_of(prior.equations, [&](const auto& other) { return other.PRM[p] != 0; }))
      return;
    recordWarning(units,
                  "(/,1X,48('*'),/,' *  WARNING: PARAMETER \"',A,'\" IS USED IN  *',/,"
                  "' *  MORE THAN ONE PRIOR-INFORMATION EQUATION    *',/,1X,48('*'),/)"_f,
                  nameOf(p));
  }

  void printOtherTerms() {
    // The first term is already on the equation's own line. The others are sorted in a copy, by
    // position in the list, so terms keeps the order of the equation.
    std::vector<int> others(terms.begin() + 1, terms.end());
    std::ranges::sort(others);
    for (const int p : others) units.write(IOUT, "(9X,'Additional term:',1X,1P,G11.4,2X,A)"_f, e.PRM[p], nameOf(p));
  }

  void checkFlag(int STATFLAG) {
    // With a logarithm, 10 to 12 are brought down to 0 to 2. Without one, 11 stays 11 and is
    // refused.
    const int flag = e.isLogarithm && STATFLAG >= 10 ? STATFLAG - 10 : STATFLAG;
    if (flag >= 0 && flag <= 2) return;
    units.write(IOUT, "(/,' *** ERROR: PRIOR-INFORMATION EQUATION \"',A,'\" USES AN INVALID VALUE OF')"_f, e.EQNAM);
    units.write(IOUT,
                e.isLogarithm
                    ? "(' STAT-FLAG (STAT-FLAG = ',I5,').  FOR AN',/,' EQUATION CONTAINING A LOG-TRANSFORMED',/,"
                      "' PARAMETER, STAT-FLAG MUST BE 0, 1, 2, 10, 11, OR 12.')"_f
                    : "(' STAT-FLAG (STAT-FLAG = ',I5,').  FOR AN EQUATION CONTAINING PARAMETERS',/,"
                      "' THAT ARE NOT LOG-TRANSFORMED, STAT-FLAG MUST BE 0, 1, OR 2.')"_f,
                STATFLAG);
    units.write(IOUT, "(' -- STOP EXECUTION (SPES1BAS6PI)')"_f);
    USTOP();
  }

  void requirePositive(double value) {
    // The logarithm of the value is taken in read() and that of the parameter in regressionValues,
    // so both must be positive. Reading the SEN file lets a value of 0 or less pass when the
    // parameter isn't estimated.
    if (value > 0 && parameters.table[terms[0]].B > 0) return;
    units.write(IOUT,
                "(/,' ERROR: PRIOR-INFORMATION EQUATION \"',A,'\" IS ABOUT THE LOGARITHM OF A PARAMETER:',/,"
                "' BOTH VALUES MUST BE > 0 -- STOP EXECUTION (SPES1BAS6PI)')"_f,
                e.EQNAM);
    USTOP();
  }

  // The statistic is a variance for flag 0, a standard deviation for 1 and a coefficient of
  // variation for 2. With s = 0.1 and a value of 50 these give 0.1, 0.01 and 5 * 5 = 25. Squaring
  // removes the sign of a negative value.
  static double varianceOf(double s, int STATFLAG, double value) {
    const double deviation = STATFLAG == 2 ? s * value : s;
    return STATFLAG == 0 ? s : deviation * deviation;
  }

  // Flags from 10 on are about the logarithm to the base 10, others about the value itself.
  static double varianceOfLogarithm(double s, int STATFLAG, double value) {
    // With flag 12, s = 0.1 and a value of 100, the deviation is 0.1 * 2 = 0.2, and the variance
    // 0.04 * 5.302 = 0.212 in natural logarithms.
    if (STATFLAG >= 10) return varianceOf(s, STATFLAG - 10, std::log10(value)) * ln10 * ln10;
    // This is the relation for a lognormal quantity whose mean is the value. A coefficient of
    // variation of 0.5 gives ln(1 + 0.25) = 0.223; log1p stays accurate when the ratio is tiny.
    return std::log1p(varianceOf(s, STATFLAG, value) / (value * value));
  }

  void checkVariance(double V) {
    // Written as a negation so that NaN is refused, too. A value of 1 with flag 12 also ends here,
    // since its logarithm is 0 and so is the variance.
    if (!(V > 0) || std::isinf(V)) {
      units.write(
          IOUT,
          "(/,' ERROR: THE VARIANCE FOR EQUATION \"',A,'\"  EVALUATES AS ',A,/,' -- STOP EXECUTION (SPES1BAS6PI)')"_f,
          e.EQNAM, V == 0 ? "ZERO" : "NO POSITIVE NUMBER");
      USTOP();
    }
    if (V >= 1e-23) return;
    units.write(IOUT,
                "(/,' WARNING: THE VARIANCE CALCULATED FOR EQUATION \"',A,'\"',/,' IS ',1P,G11.4,/,"
                "' SUCH SMALL VARIANCES CAN LEAD TO COMPUTATIONAL PROBLEMS.',/,"
                "' TRY TO REDEFINE THE PARAMETER(S) SUCH THAT THE VARIANCE IS',/,' AT LEAST ',G11.4)"_f,
                e.EQNAM, V, 1e-23);
  }

  std::string nameOf(int p) const { return nameColumns(parameters.table[p].PARNAM); }

  PriorInformation& prior;
  const int IN;
  const Sen& sen;
  const Parameters& parameters;
  Units& units;
  const int IOUT;
  PriorInformation::Equation e;
  std::vector<int> terms;  // parameters in the order of the equation
};

}  // namespace

// The list of parameters must be complete by now: PRM gets a place for each listed parameter, and
// names are looked up there.
void SPES1BAS6PI(PriorInformation& prior, int MPR, int IN, const Sen& sen, const Parameters& parameters, Units& units) {
  units.write(units.GLOBAL,
              "(/,1X,' EQUATIONS OF PRIOR INFORMATION ON PARAMETERS',/,/,2X,'EQUATION',5X,'PRIOR',6X,"
              "'----EQUATION TERMS-----',15X,'STAT-   PLOT',/,4X,'NAME',6X,'ESTIMATE',4X,'COEFFICIENT  PARAMETER',4X,"
              "'STATISTIC   FLAG   SYMBOL',/,1X,10('-'),2(2X,11('-')),2X,10('-'),2X,11('-'),2X,5('-'),2X,6('-'))"_f);
  EquationReader reader(prior, IN, sen, parameters, units);
  for (int m = 0; m < MPR; ++m) reader.read();
}

// ---- Correlated values ----

namespace {

void readValues(PriorInformation& prior, int IPR, int IN, const Sen& sen, const Parameters& parameters,
                InputErrors& errors, Units& units) {
  for (int t = 0; t < IPR; ++t) {
    PriorInformation::Value v{.name = std::string(10, ' ')};
    units.readFree(IN, v.name, v.PRIORVAL, v.PLOTSYM);
    v.name = nameColumns(v.name);
    v.IPLPTR = positionOf(v.name, sen, parameters);
    // An unknown name is kept with position -1, so that the values still match the rows of the
    // matrix that follows.
    if (v.IPLPTR < 0)
      errors.add("(/,1X,'\"',A,'\" IN ITEM 7 IS NOT DEFINED AS A PARAMETER -- STOP EXECUTION (SPES1BAS6WR)',/)"_f,
                 v.name);
    units.write(units.GLOBAL, "(1X,A,2X,I7)"_f, v.name, v.PLOTSYM);
    prior.values.push_back(v);
  }
  for (PriorInformation::Value& v : prior.values) {
    // Already reported above, and -1 can't be used as an index.
    if (v.IPLPTR < 0) continue;
    const Sen::Listed& p = sen.list[v.IPLPTR];
    if (p.ISENS < 1)
      errors.add("(/,' CAN NOT USE AN UNESTIMATED PARAMETER',I5,' -- STOP EXECUTION (SPES1BAS6WR)',/)"_f, v.IPLPTR + 1);
    if (p.LN < 1) continue;
    // The logarithm replaces the value that was read, so from here on PRIORVAL is in regression
    // space like the parameter it is compared with.
    if (v.PRIORVAL > 0)
      v.PRIORVAL = std::log(v.PRIORVAL);
    else
      errors.add(
          "(/,' PARAMETER IS LOG-TRANSFORMED - VALUE MUST BE > 0 FOR PRIOR',I5,"
          "' -- STOP EXECUTION (SPES1BAS6WR)',/)"_f,
          v.IPLPTR + 1);
  }
}

// Variances and covariances, of logarithms where parameters are estimated as such: those of base 10 are given.
SquareMatrix readCovariances(const PriorInformation& prior, int IN, const Sen& sen, Units& units) {
  int flag;
  units.readFree(IN, flag);
  if (flag == 0)
    units.write(units.GLOBAL,
                "(/,' CORRELATED PRIOR INFORMATION STATISTICS',/,"
                "' DIAGONAL TERMS ARE VARIANCES; OFF-DIAGONALS ARE COVARIANCES',/)"_f);
  if (flag == 1)
    units.write(units.GLOBAL,
                "(/,/,' CORRELATED PRIOR INFORMATION STATISTICS',/,"
                "' DIAGONAL TERMS ARE COEFFICIENTS OF VARIATION; OFF-DIAGONALS ARE CORRELATION COEFFICIENTS',/)"_f);
  const int IPR = prior.IPR();
  SquareMatrix A(IPR);
  for (int i = 0; i < IPR; ++i) {
    const auto row = std::span(A.values).subspan(static_cast<std::size_t>(i) * IPR, static_cast<std::size_t>(IPR));
    units.readFree(IN, row);
    units.write(units.GLOBAL, "((1X,6G13.6))"_f, std::span<const double>(row));
  }
  const auto unit = [&](int i) {  // by which row and column i are multiplied
    const PriorInformation::Value& v = prior.values[i];
    // A prior value of 0 has no coefficient of variation, so the diagonal then serves as the
    // standard deviation itself. PRIORVAL may already be a natural logarithm here, and so ln10 is
    // needed for variances only.
    if (flag == 1) return v.PRIORVAL == 0 ? A(i, i) : A(i, i) * std::abs(v.PRIORVAL);
    return flag == 0 && v.IPLPTR >= 0 && sen.list[v.IPLPTR].LN > 0 ? ln10 : 1;
  };
  std::vector<double> scale;
  // All scales are taken before the matrix is changed, because they are read from the diagonal
  // that the next loop overwrites.
  for (int i = 0; i < IPR; ++i) scale.push_back(unit(i));
  // With values 50 and -10, coefficients of variation 0.1 and 0.2 and a correlation of 0.5, the
  // scales are 5 and 2, which gives variances 25 and 4 and a covariance of 5.
  for (int i = 0; i < IPR; ++i)
    for (int j = 0; j < IPR; ++j) A(i, j) = (flag == 1 && i == j ? 1 : A(i, j)) * scale[i] * scale[j];
  return A;
}

void printMatrix(std::string_view title, const SquareMatrix& A, Units& units) {
  const std::vector<Real> values(A.values.begin(), A.values.end());
  units.write(units.GLOBAL, "(/,/,6X,A,/,6X,75('-'))"_f, title);
  UPRINT2DREAL(values, std::string(16, ' '), 0, 0, A.size, A.size, 0, 20, units.GLOBAL, units);
}

}  // namespace

void SPES1BAS6WR(PriorInformation& prior, int IPR, int IN, const Sen& sen, const Parameters& parameters,
                 InputErrors& errors, Units& units) {
  units.write(units.GLOBAL, "(/,/,' NIPR NAME',3X,'PLOT-SYMBOL',/,1X,10('-'),2X,11('-'))"_f);
  readValues(prior, IPR, IN, sen, parameters, errors, units);
  const SquareMatrix covariances = readCovariances(prior, IN, sen, units);
  // The matrix has been read even if names were wrong, so the file stands behind it and reading
  // can go on to collect more mistakes. The weights then stay unset.
  if (errors.any()) return;
  InverseRoot r = UMATSQRT(covariances, "COVARIANCE MATRIX OF PRIOR INFORMATION", units);
  prior.WTPRIC = std::move(r.inverse);
  prior.WTPRICS = std::move(r.root);
  prior.PRIORLOGDET = r.logDeterminant;
  printMatrix("WEIGHT MATRIX FOR CORRELATED PRIOR", prior.WTPRIC, units);
  printMatrix("SQUARE-ROOT OF WEIGHT MATRIX FOR CORRELLATED PRIOR", prior.WTPRICS, units);
}

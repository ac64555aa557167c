#include "sen/estimationreport.h"

#include <algorithm>
#include <cmath>

#include "sen/estimationdatasets.h"
#include "sen/leastsquares.h"
#include "sen/parametersummary.h"
#include "sen/parametertables.h"

// ---- While it runs ----

void SPES1BAS6STARTPR(const Pes& pes, const Sen& sen, const Parameters& parameters, Units& units) {
  if (pes.IOSTAR == 1) return;
  units.write(0, "(/,' STARTING VALUES OF REGRESSION PARAMETERS :',/)"_f);
  printEstimates(sen, parameters, estimates(sen, parameters), 0, units);
}

void testSumOfSquares(Pes& pes, Units& units) {
  const std::size_t n = pes.SSWRPASS.size();
  if (n < 3 || pes.IFO != 0 || (pes.SOSC <= 0 && pes.SOSR <= 0)) return;
  const double now = pes.SSWRPASS[n - 1].withPrior, S1 = pes.SSWRPASS[n - 2].withPrior,
               S2 = pes.SSWRPASS[n - 3].withPrior;
  const auto change = [](double a, double b) { return a == b ? 0 : std::abs(a - b) / a; };
  const double d = change(now, S1) + change(S1, S2);
  if (pes.SOSC > d) {
    pes.IFO = 2;
    units.write(units.GLOBAL,
                "(/,' PARAMETER ESTIMATION CONVERGED BECAUSE SUM OF',' SQUARED, WEIGHTED RESIDUALS',/,"
                "4X,'HAS NOT CHANGED',F7.4,' PERCENT IN 2 ITERATIONS',/)"_f,
                100 * pes.SOSC);
  } else if (pes.SOSR > d) {
    units.write(units.GLOBAL,
                "(/,' ADD R MATRIX OF EQUATION (51) TO EQUATION','  (50) OF TEXT FOR ALL SUBSEQUENT',/,"
                "4X,'ITERATIONS BECAUSE THE SUM OF SQUARED, WEIGHTED',' RESIDUALS HAS NOT CHANGED',/,"
                "4X,'MORE THAN',F7.4,' PERCENT IN 2 ITERATIONS')"_f,
                100 * pes.SOSR);
    pes.SOSR = -pes.SOSR;
  }
}

void checkComposite(const std::vector<double>& composite, const Sen& sen, const Parameters& parameters, bool estimating,
                    Units& units) {
  const int IOUT = units.GLOBAL;
  if (std::ranges::find(composite, 0) == composite.end()) return;
  units.write(IOUT, "(1X)"_f);
  for (int k = 0; k < sen.NPE(); ++k)
    if (composite[k] == 0)
      units.write(IOUT, "(1X,'*** ',A,': COMPOSITE SCALED SENSITIVITY = 0.0 FOR',' PARAMETER \"',A,'\"')"_f,
                  estimating ? "ERROR" : "WARNING", nameOf(sen, parameters, k));
  if (estimating) {
    units.write(IOUT,
                "(/,1X,'PARAMETER(S) LISTED IN ERROR(S) ABOVE',' APPARENTLY IS (ARE) UNUSED.  TO ALLOW',/,"
                "' PARAMETER ESTIMATION TO CONTINUE, ELIMINATE PARAMETER(S)',' OR SET ISENS <= 0 IN',/,"
                "' THE SENSITIVITY PROCESS INPUT FILE.')"_f);
    USTOP();
  }
  units.write(IOUT,
              "(/,1X,'PARAMETER(S) LISTED IN WARNING(S) ABOVE',' APPARENTLY IS (ARE) UNUSED.',/,"
              "' EXECUTION TIME',' CAN BE SAVED',' BY TURNING OFF CALCULATION OF SENSITIVITIES',/,"
              "' FOR LISTED PARAMETER(S).')"_f);
}

void printSums(const Pes& pes, const Sen& sen, const Parameters& parameters, int ITERPE, Units& units) {
  const int IOUT = units.GLOBAL;
  if (pes.IFO != 0) return;
  if (ITERPE == 1) {
    units.write(IOUT, "(/,' STARTING VALUES OF REGRESSION PARAMETERS :',/)"_f);
    printEstimates(sen, parameters, estimates(sen, parameters), IOUT, units);
  }
  const SumsOfSquares& now = pes.SSWRPASS.back();
  units.write(IOUT,
              "(/,' SUMS OF SQUARED, WEIGHTED RESIDUALS:',/,'   ALL DEPENDENT VARIABLES: ',G12.5,/,"
              "'   DEP. VARIABLES PLUS PARAMETERS: ',G12.5)"_f,
              now.observations, now.withPrior);
}

void SPES1BAS6SETWARN(const Pes& pes, int ITERP, const Time& time, const Grid& grid, const Flow& flow, Units& units) {
  const int NCOL = grid.NCOL, plane = grid.plane();
  double positive = 0, negative = 0;
  const auto add = [&](double rate) { (rate > 0 ? positive : negative) += std::abs(rate); };
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const auto from = [&](int neighbour, double conductance) {
      if (conductance != 0 && flow.IBOUND[neighbour] < 0) add((flow.HNEW[neighbour] - flow.HNEW[n]) * conductance);
    };
    from(n - 1, flow.CONDROW[n - 1]);
    from(n + 1, flow.CONDROW[n]);
    from(n - NCOL, flow.CONDCOL[n - NCOL]);
    from(n + NCOL, flow.CONDCOL[n]);
    from(n - plane, flow.CONDVERT[n - plane]);
    from(n + plane, flow.CONDVERT[n]);
    add(-flow.RIGHTSIDE[n]);
    add(flow.HCOEF[n] * flow.HNEW[n]);
  }
  units.write(units.GLOBAL,
              "(/,1X,'*** WARNING: FOR ',A,'PARAMETER SET NUMBER ',I4,', SOLUTION DID NOT CONVERGE',/,"
              "1X,'IN SOLVING FOR HEADS IN TIME STEP ',I4,' OF STRESS PERIOD ',I4,/,"
              "1X,'SUM OF POSITIVE RATES=',1P,E12.5,'    SUM OF NEGATIVE RATES=',E12.5)"_f,
              pes.IPES ? "" : "THE LINEARITY MEASURE, ", ITERP, time.KSTP, time.KPER, positive, negative);
  const double mean = (positive + negative) / 2;
  if (mean != 0)
    units.write(units.GLOBAL, "(1X,'              PERCENT DISCREPANCY=',F8.2)"_f, 100 * (positive - negative) / mean);
}

void SPES1BAS6SETERR(const Sen& sen, const Parameters& parameters, int set, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,1X,'PARAMETER SET NUMBER ',I3,' OF THE LINEARITY MEASURE OF NOLIN-2000, WITH VALUES:')"_f, set);
  std::string line;
  for (std::size_t p = 0; p < sen.list.size(); ++p) {
    line += formatText("(3X,A,' = ',G12.5)"_f, nameColumns(parameters.table[p].PARNAM), parameters.table[p].B);
    if (p % 2 == 0 && p + 1 < sen.list.size()) {
      line += std::string(24, ' ');
      continue;
    }
    units.write(IOUT, "(A)"_f, line);
    line.clear();
  }
  units.write(IOUT,
              "(/,1X,'THIS SET OF PARAMETER VALUES PRODUCES A PROBLEM THAT THE',' SELECTED SOLVER',/,"
              "1X,'PACKAGE CANNOT SOLVE. IF HYDRAULIC-CONDUCTIVITY OR CONDUCTANCE',' PARAMETERS ARE',/,"
              "1X,'NEGATIVE, LOG-TRANSFORM THESE PARAMETERS, RERUN THE REGRESSION,',' AND CALCULATE',/,"
              "1X,'THE LINEARITY MEASURE AGAIN. OTHERWISE, TRY A DIFFERENT SOLVER.',/,"
              "1X,'IF THAT FAILS, NO VALUE CAN BE OBTAINED FOR THE LINEARITY',/,"
              "1X,'MEASURE AND THE MODEL NEEDS TO BE RATED AS VERY NONLINEAR.')"_f);
}

// ---- The summary of all passes ----

namespace {

void printEnd(const Pes& pes, Units& units) {
  const int IOUT = units.GLOBAL;
  if (pes.IFO == 0)
    return units.write(IOUT,
                       "(/,1X,'PARAMETER ESTIMATION DID NOT CONVERGE IN THE ','ALLOTTED NUMBER OF ITERATIONS')"_f);
  units.write(IOUT, "(/,1X,'*** PARAMETER ESTIMATION CONVERGED BY SATISFYING',' THE ',A,' CRITERION ***')"_f,
              pes.IFO == 1 ? "TOL" : "SOSC");
}

class PassSummary {
 public:
  PassSummary(const Pes& pes, const Sen& sen, const Parameters& parameters, Units& units)
      : pes(pes), sen(sen), parameters(parameters), units(units), IOUT(units.GLOBAL) {}

  void print() {
    if (pes.IPRINT >= 1)
      units.write(IOUT,
                  "(/,/,' SUMMARY OF PARAMETER VALUES AND STATISTICS FOR',/,"
                  "'      ALL PARAMETER-ESTIMATION ITERATIONS')"_f);
    for (std::size_t k = 0; k < passes(); ++k) printPass(k);
    units.write(IOUT, "(/,1X,71('-'))"_f);
    printChanges();
    printSums();
    printEnd(pes, units);
    units.write(IOUT, "(/,1X,71('-'))"_f);
  }

 private:
  std::size_t passes() const { return pes.SSWRPASS.size(); }
  bool isFinal(std::size_t k) const { return k >= pes.updates.size(); }  // no update has followed it
  std::string nameOf(int p) const { return nameColumns(parameters.table[p].PARNAM); }

  void printPass(std::size_t k) {
    const bool each = pes.IPRINT > 0;
    if (each) units.write(IOUT, "(/,1X,71('-'))"_f);
    if (!each && !isFinal(k)) return;
    if (isFinal(k))
      units.write(IOUT, "(/,1X,'FINAL PARAMETER VALUES AND STATISTICS:')"_f);
    else
      units.write(IOUT, "(/,1X,'PARAMETER-ESTIMATION ITERATION: ',I4)"_f, k + 1);
    units.write(IOUT, "(/,1X,'PARAMETER NAME(S) AND VALUE(S):',/)"_f);
    std::vector<double> values;
    for (const int p : sen.IESTLIST) values.push_back(pes.PARVALIT[k][p]);
    printEstimates(sen, parameters, values, IOUT, units);
    const SumsOfSquares& s = pes.SSWRPASS[k];
    units.write(IOUT,
                "(/,1X,'SUMS OF SQUARED WEIGHTED',' RESIDUALS:',/,3X,'OBSERVATIONS',3X,'PRIOR INFO.',4X,'TOTAL',/,"
                "1X,3(2X,G10.3,2X))"_f,
                s.observations, s.withPrior - s.observations, s.withPrior);
    if (isFinal(k)) return;
    const Pes::Update& u = pes.updates[k];
    units.write(IOUT,
                "(/,1X,'PARAMETER UPDATE:',/,1X,'MAX CHANGE   MAX CALC.',4X,'AMP OR',/,"
                "1X,'PARAMETER',5X,'CHANGE',7X,'AGMX',/,1X,A,2X,G10.3,2X,G10.3)"_f,
                nameOf(u.NPAR), u.DMX, u.AMPIT);
  }

  void printChanges() {
    units.write(IOUT,
                "(/,' SELECTED STATISTICS FROM MODIFIED GAUSS-NEWTON ITERATIONS',/,/,"
                "8X,'MAX. PARAMETER CALC. CHANGE   MAX. CHANGE     DAMPING',/,"
                "' ITER.     PARNAM     MAX. CHANGE',7X,'ALLOWED      PARAMETER',/,"
                "' -----   ----------  ',13('-'),3X,13('-'),2X,12('-'))"_f);
    for (std::size_t k = 0; k < pes.updates.size(); ++k) {
      const Pes::Update& u = pes.updates[k];
      units.write(IOUT, "(1X,I4,4X,A,2X,G13.6,3X,G13.6,2X,G12.5)"_f, k + 1, nameOf(u.NPAR), u.DMX, u.DMXALLOW,
                  u.DAMPIT);
    }
  }

  void printSums() {
    units.write(IOUT,
                "(/,1X,'SUMS OF SQUARED WEIGHTED RESIDUALS FOR EACH',' ITERATION',/,/,"
                "8X,' SUMS OF SQUARED WEIGHTED RESIDUALS',/,"
                "1X,'ITER.',2X,'OBSERVATIONS',2X,'PRIOR INFO. ',5X,'TOTAL')"_f);
    for (std::size_t k = 0; k < passes(); ++k) {
      const SumsOfSquares& s = pes.SSWRIT[k];
      const std::string row = isFinal(k) ? "FINAL" : formatText("(I5)"_f, k + 1);
      units.write(IOUT, "(1X,A,3(2X,G12.5))"_f, row, s.observations, s.withPrior - s.observations, s.withPrior);
    }
  }

  const Pes& pes;
  const Sen& sen;
  const Parameters& parameters;
  Units& units;
  const int IOUT;
};

// Values that let cells go dry get rid of measurements, and the sum of squares falls.
void compareOmissions(const Pes& pes, Units& units) {
  const auto sum = [](const SumsOfSquares& s) { return s.withPrior + s.ofOmitted; };
  const SumsOfSquares& last = pes.SSWRPASS.back();
  const auto best = std::ranges::min_element(pes.SSWRPASS, {}, sum);
  if (best->omitted >= last.omitted || sum(*best) >= sum(last)) return;
  for (const int IOUT : {units.GLOBAL, 0}) {
    if (IOUT == 0 && pes.IOSTAR == 1) continue;
    units.write(IOUT,
                "(/,1X,'ITERATION',I4,' FITTED BETTER: DRY CELLS LEFT OUT',I5,' OBSERVATIONS THEN,',/,"
                "1X,'AND',I5,' IN THE LAST SIMULATION')"_f,
                best - pes.SSWRPASS.begin() + 1, best->omitted, last.omitted);
  }
}

void SPES1GAU1PR(const Pes& pes, const Sen& sen, const Observations& obs, const Parameters& parameters, Units& units) {
  PassSummary(pes, sen, parameters, units).print();
  compareOmissions(pes, units);
  writePasses(pes, sen, obs, parameters, units);
}

// ---- Statistics ----

// Between weighted measured and calculated values.
class Correlation {
 public:
  void add(double a, double b) {
    ++n;
    sumA += a, sumB += b;
    sumAA += a * a, sumBB += b * b, sumAB += a * b;
  }
  double R() const {
    const double product = (n * sumAA - sumA * sumA) * (n * sumBB - sumB * sumB);
    return product > 0 ? (n * sumAB - sumA * sumB) / std::sqrt(product) : 100;
  }

 private:
  double n = 0, sumA = 0, sumB = 0, sumAA = 0, sumBB = 0, sumAB = 0;
};

struct Correlations {
  double observations, withPrior;
};
Correlations SPES1BAS6CORR(const Observations& obs, const SimulatedValues& simulated, const PriorResiduals& prior) {
  Correlation c;
  for (int k = 0; k < obs.ND(); ++k) {
    if (simulated.omitted[k]) continue;
    const auto weighted = [&](auto value) {
      if (k < obs.NH) return std::sqrt(double{obs.heads[k].OBSWT}) * value(k);
      return obs.weights.weighted(
          k - obs.NH, [&](int i) { return value(obs.NH + i); }, [&](int i) { return !simulated.omitted[obs.NH + i]; });
    };
    c.add(weighted([&](int i) { return double{obs.list[i].OBSVAL}; }),
          weighted([&](int i) { return simulated.OBSSIM[i]; }));
  }
  const double observations = c.R();
  for (const PriorResidual& e : prior.equations) c.add(e.root * e.measured, e.root * e.calculated);
  for (const PriorResidual& v : prior.correlated) c.add(v.weightedMeasured, v.weightedCalculated);
  return {observations, c.R()};
}

// Compares models with different parameters: the smaller, the better.
void printLikelihood(const Pes& pes, int NPE, const FinalPass& f, Units& units) {
  double L = f.obs.weights.LOGDETWT - pes.prior.PRIORLOGDET;
  int n = f.obs.NDMH() + pes.prior.count();
  for (int k = 0; k < f.obs.NH; ++k) {
    if (f.simulated.omitted[k]) continue;
    L += std::log(f.obs.heads[k].OBSWT);
    ++n;
  }
  for (const PriorInformation::Equation& e : pes.prior.equations) L += std::log(e.WTPRI);
  const double MLOF = 1.837877065266679 * n + f.residuals.SSWR.withPrior - L;
  units.write(units.GLOBAL,
              "(/,'  MAX LIKE OBJ FUNC = ',G11.5,/,'  AIC STATISTIC---- = ',G11.5,/,'  BIC STATISTIC---- = ',G11.5)"_f,
              MLOF, MLOF + 2 * NPE, MLOF + NPE * std::log(n));
}

void formVariances(Pes& pes) {
  SquareMatrix factors = pes.LSQMAT;
  factor(factors);
  const SquareMatrix A = inverse(factors);
  pes.VCOVMAT = pes.PARCORR = SquareMatrix(A.size);
  for (int i = 0; i < A.size; ++i)
    for (int j = 0; j < A.size; ++j) {
      pes.VCOVMAT(i, j) = A(i, j) * pes.ERRVAR / (pes.SCLVEC[i] * pes.SCLVEC[j]);
      pes.PARCORR(i, j) = i == j ? 1 : A(i, j) / std::sqrt(A(i, i) * A(j, j));
    }
}

void printStatistics(Pes& pes, const Sen& sen, const FinalPass& f, int DOF, const Parameters& parameters,
                     Units& units) {
  const int IOUT = units.GLOBAL;
  formVariances(pes);
  units.write(IOUT, "(/,10X,'VARIANCE-COVARIANCE MATRIX FOR THE PARAMETERS',/,10X,45('-'))"_f);
  UPRINTPARMAT(pes.VCOVMAT, sen, parameters, pes.IPRCOV, IOUT, units);
  writeParameterMatrix(pes.VCOVMAT, "._mv", sen, f.obs, parameters, units);
  if (pes.LPRINT != 0) SPES1BAS6EIG(pes, sen, f.ITERPE, parameters, units);
  SPES1BAS6PARSUM(pes, sen, f.obs, DOF, parameters, units);
  const Correlations R = SPES1BAS6CORR(f.obs, f.simulated, f.residuals.prior);
  units.write(
      IOUT,
      "(/,/,'  LEAST-SQUARES OBJ FUNC (DEP.VAR. ONLY)- = ',G11.5,/,'  LEAST-SQUARES OBJ FUNC (W/PARAMETERS)-- = ',"
      "G11.5,/,'  CALCULATED ERROR VARIANCE-------------- = ',G11.5,/,"
      "'  STANDARD ERROR OF THE REGRESSION------- = ',G11.5)"_f,
      f.residuals.SSWR.observations, f.residuals.SSWR.withPrior, pes.ERRVAR, std::sqrt(pes.ERRVAR));
  units.write(
      IOUT,
      "('  CORRELATION COEFFICIENT---------------- = ',G11.5,/,'       W/PARAMETERS---------------------- = ',G11.5,/,"
      "'  ITERATIONS----------------------------- = ',I7)"_f,
      R.observations, R.withPrior, f.ITERPE);
  printLikelihood(pes, sen.NPE(), f, units);
}

}  // namespace

void PES1BAS6OT(Pes& pes, const Sen& sen, const FinalPass& f, int SSUNIT, const Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  const bool ended = f.ITERPE == pes.MAXITER;
  if (pes.IFO == 0 && ended) {
    if (f.obs.PARVALUNIT > 0) {
      units.write(f.obs.PARVALUNIT, "(' FINAL PARAMETER ESTIMATES:')"_f);
      writeParameterValues(sen, parameters, f.obs.PARVALUNIT, units);
    }
    for (std::size_t p = 0; p < sen.list.size(); ++p) pes.PARVALIT.back()[p] = parameters.table[p].B;
  }
  if (pes.IFO >= 1 || ended) SPES1GAU1PR(pes, sen, f.obs, parameters, units);
  if (pes.singular) {
    units.write(IOUT, "(/,/,' LEAST SQUARES COEFFICIENT MATRIX SINGULAR -- ','STOP EXECUTION (PES1BAS6OT)')"_f);
    for (const int k : pes.untold)
      units.write(IOUT, "(' WHAT WAS MEASURED TELLS NOTHING ABOUT ',A,': IT HAS KEPT A VALUE OF',G12.5)"_f,
                  parameters.table[sen.IESTLIST[k]].PARNAM, parameters.table[sen.IESTLIST[k]].B);
    if (pes.untold.empty() && pes.mixed > 0)
      units.write(IOUT, "(' WHAT WAS MEASURED DOES NOT TELL ',A,' FROM PARAMETERS THAT ARE LISTED BEFORE IT')"_f,
                  parameters.table[sen.IESTLIST[pes.mixed]].PARNAM);
    if (!pes.untold.empty() && f.residuals.SSWR.omitted > 0) units.write(IOUT, "(1X,A)"_f, WETTERGUESS);
    USTOP();
  }
  if (pes.IFO == 0) {
    if (ended)
      units.write(IOUT,
                  "(/,/,' MAXIMUM NUMBER OF PARAMETER ESTIMATION ITERATIONS',' EXCEEDED',/,"
                  "' -- STOP EXECUTION (PES1BAS6OT)')"_f);
    return;
  }
  const int omitted = static_cast<int>(std::ranges::count(f.simulated.omitted, true));
  const int DOF = f.obs.ND() + pes.prior.count() - omitted - sen.NPE();
  if (DOF <= 0)
    return units.write(IOUT,
                       "(/,' THE OBSERVATIONS THAT ARE NOT OMITTED ARE NO MORE THAN THE PARAMETERS:',/,"
                       "' NO STATISTICS CAN BE CALCULATED (PES1BAS6OT)')"_f);
  pes.ERRVAR = f.residuals.SSWR.withPrior / DOF;
  printStatistics(pes, sen, f, DOF, parameters, units);
  if (SSUNIT > 0) units.write(SSUNIT, "(1X,'STANDARD ERROR OF THE REGRESSION: ',G14.7)"_f, std::sqrt(pes.ERRVAR));
}

void SPES1BAS6PR(const Pes& pes, bool allConverged, Units& units) {
  if (!allConverged)
    units.write(units.GLOBAL,
                "(/,' **** IN LAST PARAMETER ITERATION, THE SOLVER DID NOT CONVERGE',' FOR HEADS AND(OR)',/,"
                "6X,'SENSITIVITIES.  RESULTS MAY BE UNRELIABLE.',/,"
                "'      SEARCH ABOVE FOR: ','\"SOLUTION DID NOT CONVERGE\"')"_f);
  printEnd(pes, units);
}

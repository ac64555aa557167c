#include "sen/gaussnewton.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "sen/normalequations.h"
#include "sen/parametertables.h"

namespace {

// ---- How far a parameter may go ----

// The change that a parameter should make, and the part of it that MAX-CHANGE lets pass. The kinds are measured apart:
// U in regression space, P a parameter that grows and is estimated by its logarithm, N one that falls.
struct Change {
  char kind = 'U';
  int parameter = -1;   // position in the list
  double size = -1;     // larger for larger changes of this kind
  double fraction = 0;  // of the value, with its sign
  double OSCCHG = 0;    // the same in regression space
  double factor = 1;
  double allowed = 0;  // MAX-CHANGE, or more for a parameter that has become much smaller than it was
};

double allowedChange(double MAXCHANGE, double partOfStart) {
  if (MAXCHANGE < 0.4 || partOfStart == 0) return MAXCHANGE;
  return std::max(MAXCHANGE, 1 / (std::pow(1 + MAXCHANGE, 4) * partOfStart));
}

// A logarithm near 0 is that of a value near 1, and nothing small.
double partOf(double b, double d, bool isLogarithm) {
  const double size = std::abs(b);
  return (isLogarithm && size < 1) || size == 0 ? d : d / size;
}

Change changeOf(int parameter, double b, double d, const Sen::Listed& p, const Pes& pes) {
  const double inRegressionSpace = partOf(b, d, p.LN > 0), MAXCHANGE = pes.MAXCHANGE;
  if (p.LN < 1 || pes.IAP == 1) {
    const double f = inRegressionSpace, allowed = allowedChange(MAXCHANGE, p.BSTART == 0 ? 0 : b / p.BSTART);
    return {'U', parameter, std::abs(f), f, f, f == 0 ? 1 : std::min(1., allowed / std::abs(f)), allowed};
  }
  const double fraction = std::expm1(std::min(d, 709.));  // MAX-CHANGE lets less pass than a number can hold
  if (d < 0) {
    const double factor = MAXCHANGE < 1 ? std::min(1., std::log1p(-MAXCHANGE) / d) : 1;
    return {'N', parameter, -d, fraction, inRegressionSpace, factor, MAXCHANGE};
  }
  const double allowed = allowedChange(MAXCHANGE, std::exp(b - p.BSTART));
  return {'P', parameter, d, fraction, inRegressionSpace, d == 0 ? 1 : std::min(1., std::log1p(allowed) / d), allowed};
}

[[noreturn]] void changeTooLarge(double d, const std::string& name, Units& units) {
  units.write(units.GLOBAL,
              "(/,' ERROR: CALCULATED PARAMETER CHANGE OF ',G12.5,/,' FOR LOG-TRANSFORMED PARAMETER \"',A,"
              "'\" IS TOO LARGE FOR ',/,' CALCULATION OF EXPONENTIAL -- STOP EXECUTION (PES1GAU1AP)')"_f,
              d, name);
  USTOP();
}

// The largest change of each kind, and the one that has to be shortened most.
struct Kind {
  Change largest, tightest;
};
using Kinds = std::array<Kind, 3>;  // U, P, N

Kinds changes(const Pes& pes, const Sen& sen, const std::vector<double>& b, const Parameters& parameters,
              Units& units) {
  Kinds kinds;
  for (int k = 0; k < sen.NPE(); ++k) {
    const int p = sen.IESTLIST[k];
    const double d = pes.PARCHG[k];
    const Change c = changeOf(p, b[p], d, sen.list[p], pes);
    if (!std::isfinite(d)) changeTooLarge(d, nameOf(sen, parameters, k), units);
    Kind& kind = kinds[c.kind == 'U' ? 0 : c.kind == 'P' ? 1 : 2];
    if (c.size > kind.largest.size) kind.largest = c;
    if (kind.tightest.parameter < 0 || c.factor < kind.tightest.factor) kind.tightest = c;
  }
  return kinds;
}

// What decides about the update.
struct Control {
  Change largest, controlling;
  double DAMP = 1, OSCCHG = 0, oscillation = 1;
};

Control controlOf(const Kinds& kinds, double MAXCHANGE) {
  const Kind *largest = nullptr, *tightest = nullptr;
  for (const Kind& kind : kinds) {
    if (kind.largest.parameter < 0) continue;
    if (!largest || std::abs(kind.largest.fraction) > std::abs(largest->largest.fraction)) largest = &kind;
    if (!tightest || kind.tightest.factor < tightest->tightest.factor) tightest = &kind;
  }
  Control c{.largest = largest->largest,
            .controlling = tightest->tightest,
            .DAMP = tightest->tightest.factor,
            .OSCCHG = tightest->largest.OSCCHG};
  if (c.DAMP < 1) return c;
  c.controlling = c.largest;
  c.controlling.allowed = MAXCHANGE;
  c.OSCCHG = c.largest.OSCCHG;
  return c;
}

// A parameter that swings to and fro is slowed down.
void damp(Control& c, const Pes& pes, int ITERPE) {
  const double before = pes.DAMP * pes.OSCCHG;
  if (ITERPE < 2 || pes.updates.empty() || c.controlling.parameter != pes.updates.back().NPAR || before == 0) return;
  const double s = c.OSCCHG / before, factor = s < -1 ? 0.5 / std::abs(s) : (3 + s) / (3 + std::abs(s));
  if (c.DAMP <= factor) return;
  c.DAMP = c.oscillation = factor;
}

// ---- The update ----

void printHeading(Units& units) {
  units.write(units.GLOBAL,
              "(/,1X,71('-'),/,' PARAMETER VALUES AND STATISTICS FOR ALL PARAMETER-','ESTIMATION ITERATIONS',/,1X,"
              "71('-'),/,/,5X,'MODIFIED GAUSS-NEWTON CONVERGES IF THE ABSOLUTE',' VALUE OF THE MAXIMUM',/,"
              "' FRACTIONAL PARAMETER CHANGE (MAX CALC. CHANGE) IS',' LESS THAN TOL OR IF THE',/,"
              "' SUM OF SQUARED, WEIGHTED RESIDUALS CHANGES LESS',' THAN SOSC OVER TWO',/,"
              "' PARAMETER-ESTIMATION ITERATIONS.')"_f);
}

void report(const Control& c, const Pes& pes, const Parameters& parameters, int ITERPE, int IOUT, Units& units) {
  const auto name = [&](const Change& change) { return nameColumns(parameters.table[change.parameter].PARNAM); };
  const auto kind = [](const Change& change) { return std::string(1, change.kind); };
  units.write(IOUT,
              "(/,' MODIFIED GAUSS-NEWTON PROCEDURE FOR',' PARAMETER-ESTIMATION ITERATION NO. = ',I5,/,/,"
              "' VALUES FROM SOLVING THE NORMAL EQUATION :',/,2X,' MARQUARDT PARAMETER ------------------- = ',G11.5,/,"
              "2X,' MAX. FRAC. PAR. CHANGE (TOL=',G10.3,') = ',G11.5,/,"
              "2X,'      OCCURRED FOR PARAMETER  \"',A,'\" TYPE ',A,/)"_f,
              ITERPE, pes.AMP, pes.TOL, c.largest.fraction, name(c.largest), kind(c.largest));
  units.write(IOUT,
              "(' CALCULATION OF DAMPING PARAMETER',/,2X,' MAX-CHANGE SPECIFIED: ',G9.2,'   USED: ',G9.2,/,"
              "2X,' OSCILL. CONTROL FACTOR (1, NO EFFECT)-- = ',G11.5,/,"
              "2X,' DAMPING PARAMETER (RANGE 0 TO 1) ------ = ',G11.5,/,"
              "2X,'      CONTROLLED BY PARAMETER \"',A,'\" TYPE ',A,/)"_f,
              pes.MAXCHANGE, c.controlling.allowed, c.oscillation, c.DAMP, name(c.controlling), kind(c.controlling));
}

// Values that have become unreasonable start anew from a small one.
void PES1GAU1CN(const Pes& pes, const Sen& sen, Parameters& parameters, Units& units) {
  for (const int i : sen.IESTLIST) {
    Parameters::Parameter& p = parameters.table[i];
    const bool isLogarithm = sen.list[i].LN > 0;
    const double BSTART = sen.list[i].BSTART, first = isLogarithm ? std::exp(BSTART) : BSTART;
    const bool mayBeNegative = canBeNegative(p.PARTYP) || std::ranges::find(pes.IPNG, i) != pes.IPNG.end();
    if (p.B > first / 1e6 || (mayBeNegative && !isLogarithm)) continue;
    const Real before = std::exchange(p.B, static_cast<Real>(first / 100));
    if (isLogarithm)
      units.write(units.GLOBAL, "('  LN PARAMETER \"',A,'\" <= 0 : NOT ','PHYSICALLY OR MATHEMATICALLY REASONABLE.')"_f,
                  nameColumns(p.PARNAM));
    else
      units.write(units.GLOBAL, "('  PARAMETER \"',A,'\" < 0 : NOT PHYSICALLY REASONABLE.')"_f, nameColumns(p.PARNAM));
    units.write(units.GLOBAL, "('  ESTIMATED VALUE OF ',G13.6,' CHANGED TO ',G13.6,' (PES1GAU1CN)',/)"_f, before, p.B);
  }
}

void update(Pes& pes, const Sen& sen, const Control& c, std::vector<double>& b, Parameters& parameters) {
  for (int k = 0; k < sen.NPE(); ++k) {
    const int p = sen.IESTLIST[k];
    pes.PARCHG[k] *= c.DAMP;
    b[p] += pes.PARCHG[k];
    parameters.table[p].B = static_cast<Real>(sen.list[p].LN > 0 ? std::exp(b[p]) : b[p]);
  }
  pes.DAMP = c.DAMP;
  pes.OSCCHG = c.OSCCHG;
  pes.updates.push_back({c.largest.fraction, c.largest.parameter, c.controlling.parameter, pes.AMP, c.controlling.allowed,
                         c.DAMP, c.oscillation < 1});
}

}  // namespace

void PES1GAU1AP(Pes& pes, const Sen& sen, const Observations& obs, const SimulatedValues& simulated, int ITERPE,
                Parameters& parameters, Units& units) {
  if (ITERPE == 1) printHeading(units);
  std::vector<double> b = regressionValues(sen, parameters);
  formNormalEquations(pes, sen, obs, simulated, b, ITERPE);
  solveNormalEquations(pes, units);
  if (pes.IFO >= 1 && !pes.untold.empty()) pes.singular = true;  // their variances have no end
  if (pes.singular || pes.IFO >= 1) return;

  Control control = controlOf(changes(pes, sen, b, parameters, units), pes.MAXCHANGE);
  damp(control, pes, ITERPE);
  update(pes, sen, control, b, parameters);
  const bool screen = pes.IOSTAR != 1;
  report(control, pes, parameters, ITERPE, units.GLOBAL, units);
  if (screen) report(control, pes, parameters, ITERPE, 0, units);
  PES1GAU1CN(pes, sen, parameters, units);
  for (const int k : pes.untold)
    units.warn(units.GLOBAL, "('WHAT WAS MEASURED TELLS NOTHING ABOUT ',A,' NOW: IT KEEPS ITS VALUE')"_f,
               parameters.table[sen.IESTLIST[k]].PARNAM);
  for (const int IOUT : {units.GLOBAL, 0}) {
    if (IOUT == 0 && !screen) continue;
    units.write(IOUT, "(' UPDATED ESTIMATES OF REGRESSION PARAMETERS :',/)"_f);
    printEstimates(sen, parameters, estimates(sen, parameters), IOUT, units);
  }
  if (pes.TOL < std::abs(control.largest.fraction)) return;
  pes.IFO = 1;
  units.write(units.GLOBAL, "(/,' *** PARAMETER ESTIMATION CONVERGED BY SATISFYING THE',' TOL CRITERION ***',/)"_f);
}

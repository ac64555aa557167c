/*
 * Reads the options and cell arrays of the DK reactions and works out zero-order growth or loss
 * for a move. QSL1DKDF sets the flags in Dk, and QSL1DKRP then reads just the arrays that these
 * flags ask for, so it has to come second. In a move QSL1DKMOC changes DCONC directly, while
 * QSL1DKMOCIMP adds to IMPEXPL for the implicit equations. Both get the amount from growth() and
 * account for it with book(), so that solute and budget rest on one figure.
 */
#include "transport/reactions/dk.h"

#include <algorithm>

#include "transport/weighted/weighted.h"
#include "util/arrays.h"

namespace {

// Stops at the first active cell with a factor below 1, where the sorbed share (RF - 1) / RF would
// turn negative. Inactive cells may hold any value. A NaN is refused too, since it fails the >=
// test.
void refuseRetardation(const Subgrid& subgrid, const Water& water, const Cells<Real>& RF, Units& units) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0 || RF[n] >= 1) continue;
    const Place p = subgrid.place(n);
    units.write(units.IOUTQSL, "(/,' *** ERROR ***   RETARDATION FACTOR',1P,G11.4,' IN LAYER',I4,', ROW',I5,', COLUMN',"
                               "I5,': MUST BE 1 OR ABOVE')"_f, RF[n], p.layer, p.row, p.column);
    USTOP();
  }
}

// How dissolved and sorbed solute add to the concentration of a cell.
struct Growth {
  // Changes of concentration over the whole move, not rates. Either is negative for a loss.
  double dissolved, sorbed;
  double sum() const { return dissolved + sorbed; }
};
// Splits the change by where the solute sits: 1 / RF of it is dissolved, the rest sorbed. With RF
// = 2, TIMV = 10 and a rate of 0.3 for both, each part is 1.5 and the sum is 3, the same as
// without sorption. The flags are tested before the arrays are indexed, because an array that was
// not asked for stays empty.
Growth growth(const Dk& dk, double RF, double TIMV, int n) {
  const double rate = dk.DKGROW ? double{dk.DKZO[n]} : 0, sorbedRate = dk.DKGROWS ? double{dk.DKZS[n]} : rate;
  return {TIMV * rate / RF, TIMV * sorbedRate * (RF - 1) / RF};
}
// Without a rate of its own, sorbed growth goes to the same term as dissolved growth.
void book(const Growth& growth, const Dk& dk, double volume, SoluteBudget& budget) {  // `volume` with RF
  budget[SoluteTerm::ZeroOrderGrowth].add(growth.dissolved * volume);
  budget[dk.DKGROWS ? SoluteTerm::ZeroOrderGrowthSorbed : SoluteTerm::ZeroOrderGrowth].add(growth.sorbed * volume);
}

}  // namespace

// An option is on only if its number is exactly 1. DECAY is changed in place for the caller.
Dk QSL1DKDF(int IN, Real& DECAY, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,' INPUT FOR DK OPTIONS READ FROM UNIT',I10)"_f, IN);
  int DKRETARD, DKTIMEVAR, DKDECAY, DKDECAYS, DKGROW, DKGROWS;
  units.readFree(IN, DKRETARD, DKTIMEVAR, DKDECAY, DKDECAYS, DKGROW, DKGROWS);
  const auto echo = [&](int option, const Format& on, const Format& off) {
    units.write(IOUT, option == 1 ? on : off);
    return option == 1;
  };
  // The budget prefers a nonzero DECAY to the rates of the cells, so it has to be zero for these
  // to count. The second call finds it zero already and writes no second message.
  const auto replaceUniformDecay = [&](bool replaces) {
    if (!replaces || DECAY == 0) return;
    DECAY = 0;
    units.write(IOUT, "('  UNIFORM DECAY FROM MOC INPUT FILE RESET TO ZERO')"_f);
  };

  Dk dk;
  dk.DKRETARD = echo(DKRETARD, "(' SPATIALLY-VARIABLE RETARDATION FACTOR',/,"
                               "'  LAYER-CONSTANT RETARDATION FACTORS FROM MOC INPUT FILE',' WILL NOT BE USED')"_f,
                     "(' NO SPATIALLY-VARIABLE RETARDATION FACTOR')"_f);
  if (echo(DKTIMEVAR, "(' DECAY AND GROWTH RATES CHANGE FOR EACH STRESS PERIOD')"_f,
           "(' DECAY AND GROWTH RATES DO NOT CHANGE IN TIME')"_f))
    units.warn(IOUT, "('THE RATES ARE READ ONCE: THEY STAY THE SAME IN ALL STRESS PERIODS')"_f);
  dk.DKDECAY = echo(DKDECAY, "(' SPATIALLY-VARIABLE FIRST-ORDER DECAY')"_f,
                    "(' NO SPATIALLY-VARIABLE FIRST-ORDER DECAY')"_f);
  replaceUniformDecay(dk.DKDECAY);
  dk.DKDECAYS = echo(DKDECAYS, "(' DISTINCT SPATIALLY-VARIABLE FIRST-ORDER',' DECAY FOR SORBED SOLUTE',/,"
                               "'  SORBED MASS DECAYS AT DIFFERENT RATE THAN DISSOLVED')"_f,
                     "(' NO DISTINCT SPATIALLY-VARIABLE FIRST-ORDER',' DECAY FOR SORBED SOLUTE',/,"
                     "'  SORBED MASS DECAYS AT SAME RATE AS DISSOLVED')"_f);
  replaceUniformDecay(dk.DKDECAYS);
  dk.DKGROW = echo(DKGROW, "(' SPATIALLY-VARIABLE ZERO-ORDER GROWTH')"_f,
                   "(' NO SPATIALLY-VARIABLE ZERO-ORDER GROWTH')"_f);
  dk.DKGROWS = echo(DKGROWS, "(' DISTINCT SPATIALLY-VARIABLE ZERO-ORDER',' GROWTH FOR SORBED SOLUTE',/,"
                             "'  SORBED MASS GROWS AT DIFFERENT RATE THAN DISSOLVED')"_f,
                    "(' NO DISTINCT SPATIALLY-VARIABLE ZERO-ORDER',' GROWTH FOR SORBED SOLUTE',/,"
                    "'  SORBED MASS GROWS AT SAME RATE AS DISSOLVED')"_f);
  units.write(IOUT, "(1X)"_f);
  return dk;
}

// The order of the reads is the order of the data in the file: RF for all layers first, then the
// rates layer by layer.
void QSL1DKRP(int IN, const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dk& dk,
              Cells<Real>& RF, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,' SIMPLE REACTION (DK) PACKAGE INPUT')"_f);
  // Cells are allocated at the first layer read. Layer k of the subgrid is layer SGLAY1 + k - 1 of
  // the flow grid.
  const auto read = [&](Cells<Real>& A, std::string_view LABEL, int k) {
    if (A.empty()) A = subgrid.cells<Real>();
    UREAD2DREAL(A.layer(k), LABEL, subgrid.NSROW, subgrid.NSCOL, subgrid.SGLAY1 + k - 1, IN, IOUT, units);
  };
  const auto warnOfLoss = [&](const Cells<Real>& A, int k, std::string_view name, std::string_view zero) {
    if (options.QSLMETHOD() == 1 || std::ranges::none_of(A.layer(k), [](Real rate) { return rate < 0; })) return;
    units.write(IOUT, "(' **** WARNING **** Zero-order loss (',A,'<0) ','is nonlinear and may cause oscillation and "
                      "negative ','concentrations',/,'   Zero-order loss will be set to ',A,' where Conc < 0')"_f,
                name, zero);
  };
  for (int k = 1; dk.DKRETARD && k <= subgrid.NSLAY; ++k) read(RF, "  SPACE VAR. RETARD FCTR", k);
  if (dk.DKRETARD) refuseRetardation(subgrid, water, RF, units);
  for (int k = 1; k <= subgrid.NSLAY; ++k) {
    if (dk.DKDECAY) read(dk.DKLAMBDA, " FIRST-ORDER DECAY COEF.", k);
    if (dk.DKDECAYS) read(dk.DKLAMBDAS, "FIRST-ORDER SORBED DECAY", k);
    if (dk.DKGROW) {
      read(dk.DKZO, "  ZERO-ORDER GROWTH RATE", k);
      warnOfLoss(dk.DKZO, k, "DKZO", "zero");
    }
    if (dk.DKGROWS) {
      read(dk.DKZS, "ZERO-ORDER SORBED GROWTH", k);
      warnOfLoss(dk.DKZS, k, "DKZS", "0.0");
    }
  }
}

void QSL1DKMOC(const Subgrid& subgrid, const Water& water, const Moves& moves, const Dk& dk,
               const WeightedParticles* w, Solute& solute, SoluteBudget& budget) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    // Includes what earlier steps of this move have already put into DCONC, so the limit below
    // depends on the order of the calls.
    const double C = double{solute.CONC[n]} + solute.DCONC[n];
    Growth change = growth(dk, solute.RF[n], moves.TIMV, n);
    if (change.sum() < 0) {  // no more is lost than there is
      if (C <= 0) continue;
      // Both parts shrink alike. With C = 2 and a change of -3 dissolved and -1 sorbed, the part
      // is 0.5, the loss -1.5 and -0.5, and C ends at 0.
      const double part = std::min(1.0, C / -change.sum());
      change = {part * change.dissolved, part * change.sorbed};
    }
    // Concentration and budget take the same part, or they would no longer agree.
    const double part = partThere(w, n);
    solute.DCONC[n] += part * change.sum();
    book(change, dk, part * water.poreVolume(n, subgrid) * solute.RF[n], budget);
  }
}

void QSL1DKMOCIMP(const Subgrid& subgrid, const Water& water, const Moves& moves, const Dk& dk,
                  const WeightedParticles* w, const Solute& solute, ImplicitDispersion& implicit, SoluteBudget& budget) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const Growth change = growth(dk, solute.RF[n], moves.TIMV, n);
    // The result of the equations is not known yet, so loss is judged by CONC at the start of the
    // move.
    if (water.IBOUND[n] == 0 || (change.sum() < 0 && solute.CONC[n] <= 0)) continue;
    const double volume = partThere(w, n) * water.poreVolume(n, subgrid) * solute.RF[n];
    // The equations are for a unit of area, hence the division of the mass by the area of the
    // cell.
    implicit.IMPEXPL[n] += change.sum() * volume / subgrid.areaOf(n);
    book(change, dk, volume, budget);
  }
}

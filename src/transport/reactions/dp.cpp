/*
 * Follows the solute in immobile pores: reads their properties, exchanges solute with the mobile
 * water in each move, applies decay and growth, and reports the result. The state lives in Dp,
 * where DPCONC is the concentration and room the pore volume below the water table. shiftPores has
 * to set room before a move, which uses it as the volume for the budget. An explicit move is done
 * by QSL1DPMOC alone; an implicit one needs QSL1DPMOCIMP before the equations are solved and
 * MOCIMPDPCOR after.
 */
#include "transport/reactions/dp.h"

#include <algorithm>

#include "transport/reports/concentrations.h"
#include "transport/reports/slices.h"
#include "transport/state/schedule.h"
#include "transport/weighted/weighted.h"
#include "util/arrays.h"

namespace {

// The immobile water of a cell over a move, where C goes to C' and exchange and decay see the mean of both:
//
//   C' − C = exchange · (mobile − (C + C')/2) − decay · (C + C')/2 + growth
struct Immobile {
  // C is the concentration at the start of the move. The other three are multiplied by TIMV
  // already: exchange and decay are plain fractions, growth is a concentration.
  double C, exchange, decay, growth;  // all three in a move

  // Divides by DPPOR, so takesPart() must have accepted the cell. DPEXCH is a parameter because
  // the callers scale it first.
  Immobile(const Dp& dp, double TIMV, double DPEXCH, int n)
      : C(dp.DPCONC[n]), exchange(TIMV * DPEXCH / dp.DPPOR[n]), decay(dp.DPFIRST ? TIMV * dp.DPDECAY[n] : 0),
        growth(dp.DPZERO ? TIMV * dp.DPZO[n] : 0) {}
  // Weight of the old concentration, from moving the C half of the mean to the right-hand side.
  double before() const { return 1 - (exchange + decay) / 2; }
  // Weight of C' on the left-hand side. It is at least 1 as long as exchange and decay are not
  // negative.
  double after() const { return 1 + (exchange + decay) / 2; }
  // With C = 0, mobile = 10, exchange = 1 and no reactions, C' is 10 / 1.5 = 6.67. The mean is
  // then 3.33, and 1 · (10 - 3.33) gives 6.67 again.
  double end(double mobile) const { return (exchange * mobile + before() * C + growth) / after(); }  // C'
};

bool takesPart(const Water& water, const Dp& dp, int n) { return water.IBOUND[n] != 0 && dp.DPPOR[n] != 0; }

// Keeps the new concentration and accounts for the reactions. Returns the mean of the move.
double conclude(const Immobile& immobile, double end, double volume, int n, Dp& dp, SoluteBudget& budget) {
  // Decay is booked on the mean because the equation for C' uses it too. From C = 4 to 2 with
  // decay 0.1 and a volume of 5, the loss is 0.1 · 3 · 5 = 1.5.
  const double mean = (immobile.C + end) / 2;
  if (dp.DPZERO) budget[SoluteTerm::ImmobileGrowth].add(immobile.growth * volume);
  if (dp.DPFIRST) budget[SoluteTerm::ImmobileDecay].add(-immobile.decay * mean * volume);
  dp.DPCONC[n] = end;
  // Adds up over the cells, so callers reset it before their loop.
  budget.immobile.present += end * volume;
  return mean;
}

// Overwrites the porosity that was read, which makes takesPart() false for these cells from then
// on. shiftPores does not call this, so a cell that becomes inactive later keeps its porosity and
// can take part again.
void clearInactive(const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dp& dp) {
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] != 0) continue;
    dp.DPCONC[n] = options.CONCINACT;
    dp.DPEXCH[n] = dp.DPPOR[n] = 0;
  }
}

// The result for a layer on CNCA, or else in the listing; on CNCB.
void print(int k, const Time& time, const Transport& transport, Units& units) {
  const Subgrid& s = transport.subgrid;
  const Moves& moves = transport.moves;
  const int CNCA = transport.files.unit("CNCA"), IOUT = units.IOUTQSL;
  const std::span<const Real> C = transport.dp->DPCONC.layer(k);
  if (CNCA <= 0) return printSlice(C, "DOUBLE POROSTY C", transport.options.ICONFM, k, time, s, units);
  // The notice appears once, with the first layer of the initial output.
  if (k == 1 && moves.IMOV == 0)
    units.write(IOUT, "('DOUBLE POROSITY CONCENTRATION DATA WILL BE SAVED ON ','UNIT ',I3,' IN ASCII FORMAT')"_f, CNCA);
  units.write(CNCA, "('DOUBLE POROSITY CONCENTRATIONS AT NODES IN SUBGRID.  ','IMOV=',I5,', KSTP=',I5,', KPER=',I5,"
                    "', SUMTCH=',1P,E10.4)"_f, moves.IMOV, time.KSTP, time.KPER, moves.SUMTCH);
  units.writeFree(CNCA, "SUBGRID LAYER ", k);
  writeRows(CNCA, C, s, units);
}
void save(int k, const Time& time, const Transport& transport, Units& units) {
  const Subgrid& s = transport.subgrid;
  const Moves& moves = transport.moves;
  const int CNCB = transport.files.unit("CNCB");
  if (CNCB <= 0) return;
  if (k == 1 && moves.IMOV == 0)
    units.write(units.IOUTQSL, "('DOUBLE POROSITY CONCENTRATION DATA WILL BE SAVED ON ','UNIT ',I3,"
                               "' IN BINARY FORMAT')"_f, CNCB);
  // The header goes before the values of each layer. SUMTCH is narrowed to Real first, which fixes
  // the width of its field in the record.
  units.writeBinary(CNCB, time.KSTP, time.KPER, static_cast<Real>(moves.SUMTCH), time.TOTIM, "DOUBLE POROSTY C",
                    s.NSCOL, s.NSROW, k);
  units.writeBinary(CNCB, transport.dp->DPCONC.layer(k));
}

}  // namespace

Dp QSL1DP6DF(int IN, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,' INPUT FOR DP OPTIONS READ FROM UNIT',I10)"_f, IN);
  int DPFIRST, DPZERO, DPTIMEVAR;
  Dp dp;
  units.readFree(IN, DPFIRST, DPZERO, DPTIMEVAR, dp.DPOUTPUT);
  dp.DPFIRST = DPFIRST == 1;
  dp.DPZERO = DPZERO == 1;
  // Any number outside 0 to 3 counts as 0, which also keeps the index into output[] in range.
  if (dp.DPOUTPUT < 0 || dp.DPOUTPUT > 3) dp.DPOUTPUT = 0;
  units.write(IOUT, dp.DPFIRST ? "(' FIRST-ORDER REACTION IN DOUBLE POROSITY')"_f
                               : "(' NO FIRST-ORDER REACTION IN DOUBLE POROSITY')"_f);
  units.write(IOUT, dp.DPZERO ? "(' ZERO-ORDER REACTION IN DOUBLE POROSITY')"_f
                              : "(' NO ZERO-ORDER REACTION IN DOUBLE POROSITY')"_f);
  if (DPTIMEVAR == 1) {
    units.write(IOUT, "(' DOUBLE POROSITY COEFFICIENTS WILL CHANGE IN TIME.')"_f);
    units.warn(IOUT, "('THE COEFFICIENTS ARE READ ONCE: THEY STAY THE SAME IN ALL STRESS PERIODS')"_f);
  } else {
    units.write(IOUT, "(' DOUBLE POROSITY COEFFICIENTS WILL NOT CHANGE IN TIME.')"_f);
  }
  const FormatText output[] = {
      "(' DOUBLE POROSITY CONCENTRATIONS WILL NOT BE PRINTED ','OR SAVED',/)"_f,
      "(' DOUBLE POROSITY CONCENTRATIONS WILL BE PRINTED ','USING CONCENTRATION FORMATS AND FREQUENCY',/)"_f,
      "(' DOUBLE POROSITY CONCENTRATIONS WILL BE SAVED USING ','CONCENTRATION SAVE FREQUENCY',/)"_f,
      "(' DOUBLE POROSITY CONCENTRATIONS WILL BE PRINTED AND ','SAVED USING CONCENTRATION FORMATS AND FREQUENCY',"
      "/)"_f};
  units.write(IOUT, output[dp.DPOUTPUT]);
  return dp;
}

void QSL1DP6RP(int IN, const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dp& dp,
               Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,' DOUBLE POROSITY PACKAGE INPUT')"_f);
  const auto read = [&](Cells<Real>& A, std::string_view LABEL, int k) {
    if (A.empty()) A = subgrid.cells<Real>();
    UREAD2DREAL(A.layer(k), LABEL, subgrid.NSROW, subgrid.NSCOL, subgrid.SGLAY1 + k - 1, IN, IOUT, units);
  };
  for (int k = 1; k <= subgrid.NSLAY; ++k) {
    read(dp.DPCONC, "DOUBLE POROSITY T=0 CONC", k);
    read(dp.DPPOR, "DOUBLE POROSITY POROSITY", k);
  }
  // A second pass over the layers, since the file has concentration and porosity of all layers
  // before the first exchange coefficient.
  for (int k = 1; k <= subgrid.NSLAY; ++k) {
    read(dp.DPEXCH, "DBL PORO XCHNG RATE COEF", k);
    if (dp.DPFIRST) read(dp.DPDECAY, "DOUBLE PORSTY DECAY COEF", k);
    if (!dp.DPZERO) continue;
    read(dp.DPZO, "DP ZERO-ORDR GROWTH RATE", k);
    if (options.QSLMETHOD() != 1 && std::ranges::any_of(dp.DPZO.layer(k), [](Real rate) { return rate < 0; }))
      units.write(IOUT, "(' **** WARNING **** Zero-order loss (DPZO<0) ','is nonlinear and may cause oscillation and "
                        "negative ','concentrations',/,'   Zero-order loss will be set to 0.0 where Conc < 0')"_f);
  }
  // Has to follow the reads, which would otherwise overwrite the cleared values.
  clearInactive(subgrid, options, water, dp);
}

void QSL1DPMASS0(const Subgrid& subgrid, const TransportOptions& options, const Water& water, Dp& dp,
                 SoluteBudget& budget) {
  clearInactive(subgrid, options, water, dp);
  shiftPores(subgrid, water, dp, budget);
}

// Compares the pore volume below the water table with that of the last call and moves solute for
// the difference. A cell that takes no part has no room, so all its solute leaves.
void shiftPores(const Subgrid& subgrid, const Water& water, Dp& dp, SoluteBudget& budget) {
  if (dp.room.empty()) dp.room = subgrid.cells<double>(), budget.pores.left = subgrid.cells<SoluteBudget::AboveWater::Left>();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double before = dp.room[n], C = dp.DPCONC[n];
    const double room = takesPart(water, dp, n) ? subgrid.areaOf(n) * water.THCK[n] * dp.DPPOR[n] : 0;
    // The concentration in the remaining pores stays as it is. If room falls from 10 to 6 at C =
    // 2, a volume of 4 leaves with a mass of 8.
    if (room < before) budget.pores.leave(n, before - room, (before - room) * C);
    // Mixes the old mass with what take() returns for the added volume. With 2 at C = 3 and a mass
    // of 9 for 3 more, the result is 15 / 5 = 3.
    if (room > before) dp.DPCONC[n] = (before * C + budget.pores.take(n, room - before, C, budget.immobile)) / room;
    dp.room[n] = room;
  }
}

// Explicit exchange: the mobile side is held at CAVG while the immobile side is solved for, then
// the mobile side gets the opposite amount through DCONC.
void QSL1DPMOC(const Subgrid& subgrid, const Water& water, const Moves& moves, Dp& dp,
               const WeightedParticles* w, Solute& solute, SoluteBudget& budget) {
  // Starts from the solute in pores above the water table, which the loop over the cells does not
  // count.
  budget.immobile.present = budget.pores.mass;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (!takesPart(water, dp, n)) continue;
    const double DPEXCH = partThere(w, n) * dp.DPEXCH[n];
    Immobile immobile(dp, moves.TIMV, DPEXCH, n);
    const double mobile = solute.CAVG[n];
    double end = immobile.end(mobile);
    if (immobile.growth < 0 && end < 0) {  // no more is lost than there is
      // Takes back just enough loss for C' to be 0. With C = 1, growth = -3 and nothing else, C'
      // would be -2; growth becomes -1, and that is also what the budget gets.
      immobile.growth -= end * immobile.after();
      end = 0;
    }
    const double mean = conclude(immobile, end, dp.room[n], n, dp, budget);
    // Immobile water gains TIMV · DPEXCH · (mobile - mean) for a unit of aquifer volume, and
    // mobile water loses the same, spread over POROS · RF. With 0.02, mean 3, mobile 8, POROS 0.25
    // and RF 2, DCONC changes by -0.1 / 0.5 = -0.2.
    solute.DCONC[n] += moves.TIMV * DPEXCH * (mean - mobile) / (water.POROS[n] * double{solute.RF[n]});
  }
}

// The exchange sees the mobile concentration CAVG + FDTMTH·ΔC, and ΔC is what the equations are solved for.
void QSL1DPMOCIMP(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                  const Dp& dp, const WeightedParticles* w, const Solute& solute, ImplicitDispersion& implicit) {
  // Dp stays unchanged here, so that MOCIMPDPCOR can start from the same C once the equations are
  // solved.
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (!takesPart(water, dp, n)) continue;
    const double DPEXCH = partThere(w, n) * dp.DPEXCH[n];
    Immobile immobile(dp, moves.TIMV, DPEXCH, n);
    // Loss is judged by the concentration at the start, which is known before the solution.
    // MOCIMPDPCOR has the same test, and the two must agree or the exchange would differ between
    // both sides.
    if (immobile.growth < 0 && immobile.C <= 0) immobile.growth = 0;
    const double mean = (immobile.C + immobile.end(solute.CAVG[n])) / 2;
    // The mean is linear in the mobile concentration, and this is its slope. With exchange 1 and
    // no decay it is 1 / (2 · 1.5) = 1/3, so only 2/3 of a rise in mobile concentration widens the
    // difference.
    const double follows = immobile.exchange / (2 * immobile.after());  // what the mean gains from a higher mobile one
    const double e = moves.TIMV * DPEXCH * water.THCK[n];
    implicit.IMPEXPL[n] += e * (mean - solute.CAVG[n]);
    // The part of the exchange that is proportional to ΔC goes to the diagonal, with its sign
    // turned. It is added only for a new matrix, whereas IMPEXPL gets its part in each call.
    if (implicit.isNew) implicit.IMPDIAG[n] += options.FDTMTH * e * (1 - follows);
  }
}

// Needs DCONC as the equations have left it. The mobile side has its share of the exchange from
// them already, so only the immobile side and the budget change here.
void MOCIMPDPCOR(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Moves& moves,
                 const WeightedParticles* w, const Solute& solute, Dp& dp, SoluteBudget& budget) {
  budget.immobile.present = budget.pores.mass;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (!takesPart(water, dp, n)) continue;
    const double DPEXCH = partThere(w, n) * dp.DPEXCH[n];
    Immobile immobile(dp, moves.TIMV, DPEXCH, n);
    if (immobile.growth < 0 && immobile.C <= 0) immobile.growth = 0;
    // The same mobile concentration, CAVG + FDTMTH·ΔC, that the equations assumed, now with ΔC
    // known.
    const double end = immobile.end(options.FDTMTH * double{solute.DCONC[n]} + solute.CAVG[n]);
    conclude(immobile, end, dp.room[n], n, dp, budget);
  }
}

void QSL1DP6OT(const Time& time, const Transport& transport, Units& units) {
  const int DPOUTPUT = transport.dp->DPOUTPUT;
  // The initial state, at IMOV 0, is written in any case; later moves only when due.
  if (transport.moves.IMOV > 0 && !due(transport.options.NPNTCL, transport.moves, time)) return;
  for (int k = 1; k <= transport.subgrid.NSLAY; ++k) {
    if (DPOUTPUT != 2) print(k, time, transport, units);
    if (DPOUTPUT != 1) save(k, time, transport, units);
  }
}

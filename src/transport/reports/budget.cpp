/*
 * Keeps the account of solute mass and prints it. After a move QSL1BDMOC sets the mass present and
 * adds to the totals of each source, sink and reaction, by one path for weighted particles and
 * another for the rest. Inflow counts as positive and outflow as negative, so totals can simply be
 * added. balanceOf turns the account into a residual and percentages without changing it, and both
 * the listing of QSL1BDOT and the check of warnOfBudget build on that.
 */
#include "transport/reports/budget.h"

#include <algorithm>
#include <cmath>

#include "transport/ellam/ellam.h"
#include "transport/particles/mover.h"
#include "transport/weighted/weighted.h"

// ---- Account of a move ----

namespace {

// Replaces the mass present instead of adding to it. A pore volume of 10 with CONC = 2 and RF =
// 1.5 holds 20 dissolved and 0.5 · 20 = 10 sorbed. Solute in budget.rock is outside the cells'
// water and is added to the sorbed mass.
void storeMass(const Transport& t, SoluteBudget& budget) {
  double dissolved = 0, sorbed = 0;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double mass = t.water.poreVolume(n, t.subgrid) * t.solute.CONC[n];
    dissolved += mass;
    if (t.solute.RFFLAG) sorbed += (t.solute.RF[n] - 1) * mass;
  }
  budget.dissolved.present = dissolved;
  budget.sorbed.present = sorbed + budget.rock.mass;
}

// First-order decay of what was there when the move began.
void decay(const Transport& t, SoluteBudget& budget) {
  // A uniform DECAY has precedence over rates by cell. Once the next line is passed with DECAY at
  // zero, t.dk is sure to exist, and the loop relies on that.
  const double DECAY = t.options.DECAY, TIMV = t.moves.TIMV;
  if (DECAY == 0 && !(t.dk && t.dk->decays())) return;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    // The dissolved part of what decays in this cell; RF times it is the whole.
    const double RF = t.solute.RF[n], mass = t.particles.decaying[n] / RF;
    if (DECAY != 0) {
      // expm1 keeps its digits when DECAY · TIMV is tiny, where exp(x) - 1 would round to nothing.
      // With DECAY · TIMV = 0.1 the factor is -0.0952, so 100 of mass loses 9.52.
      budget[SoluteTerm::Decay].add(std::expm1(-DECAY * TIMV) * RF * mass);
      continue;
    }
    // Dissolved and sorbed solute are in balance all the time: both fall at the rate of the whole.
    const double rate = t.dk->rate(n, RF), lost = rate != 0 ? -std::expm1(-rate * TIMV) / rate : TIMV;
    // `lost` is the time that, at the starting mass, would give the same loss: for a rate of 0.1
    // over a move of 10 it is (1 - 1/e) / 0.1 = 6.32, and for a rate of zero just TIMV. Each part
    // then loses its own rate times this time times its mass.
    const double dissolved = t.dk->DKDECAY ? double{t.dk->DKLAMBDA[n]} : 0;
    const double sorbed = t.dk->DKDECAYS ? double{t.dk->DKLAMBDAS[n]} : dissolved;
    budget[SoluteTerm::FirstOrderDecay].add(-dissolved * lost * mass);
    budget[SoluteTerm::FirstOrderDecaySorbed].add(-sorbed * lost * (RF - 1) * mass);
  }
}

// What sinks have taken from the particles of a cell, for each unit of water.
double takenFromParticles(int n, Leaves leaves, const Transport& t) {
  // Solute taken divided by water taken. AsBefore uses the flow and mass of SNKMNW and SNKMASMNW,
  // other sinks those of SNKINT's kind through carryingSinks(). Flow and mass must come from the
  // same pair.
  const WeightedParticles& w = *t.weighted;
  const bool ahead = leaves == Leaves::AsBefore;
  const double Q = ahead ? w.SNKMNW[n] : w.carryingSinks(n, t.sources, t.options);
  const double taken = Q * t.moves.TIMV;  // 0 in a steady state that takes no time
  return taken < 0 ? (ahead ? w.SNKMASMNW : w.SNKMASINT)[n] / taken : 0;
}

// With weighted particles the account is of what they have brought, carried away and lost.
void accountWeights(const Transport& t, SoluteBudget& budget) {
  const WeightedParticles& w = *t.weighted;
  const double TIMV = t.moves.TIMV;
  // Reset because the loop adds to them. The totals in and out are not reset and go on from
  // earlier moves.
  budget.dissolved.present = budget.sorbed.present = 0;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    // SUMMASS covers dissolved and sorbed solute together, so it is divided by RF here, unlike the
    // mass in storeMass, which starts from the pore water.
    const double mass = t.particles.SUMMASS[n], dissolved = mass / t.solute.RF[n];
    budget.dissolved.present += dissolved;
    budget.sorbed.present += mass - dissolved;
    // Outflow across the boundary is the mass the particles lost there, not flow times a
    // concentration.
    budget[SoluteTerm::SubgridBoundary].out += w.SNKMASBDY[n];
  }
  budget.sorbed.present += budget.rock.mass;
  for (const Water::BoundaryFace& b : t.water.boundary)
    if (b.flow > 0 && t.water.IBOUND[b.cell] != 0)
      budget[SoluteTerm::SubgridBoundary].in += b.flow * t.sources.CPRIME(b.cell, b.side, t.subgrid) * TIMV;
  for (const SourceTerm& s : t.sources.terms) {
    // A source brings water at its own concentration; a sink takes the concentration found for its
    // cell. Since s.flow is negative for a sink, the mass in `out` is negative as well.
    SoluteBudget::Term& term = budget[s.term];
    if (s.flow > 0) term.in += s.flow * s.concentration * TIMV;
    else term.out += s.flow * leavingConcentration(s.cell, s.leaves, t) * TIMV;
  }
}

}  // namespace

// The order of the tests matters: clean water carries nothing with any method, and the methods
// with their own record of what sinks took come before the general one. ELLAM makes no difference
// between the remaining kinds of Leaves.
double leavingConcentration(int n, Leaves leaves, const Transport& t) {
  if (leaves == Leaves::Clean) return 0;
  if (t.weighted) return takenFromParticles(n, leaves, t);
  if (t.ellam) return t.ellam->ofSink(n);
  return leaves == Leaves::AsBefore ? double{t.solute.CONCOLD[n]} : takenBySinks(n, t.options, t.solute, t.particles);
}

// Books sources and sinks, but only the inflow across the subgrid boundary; its outflow is left to
// the caller. `leaving` is asked only for terms without inflow, so it need not handle sources.
void accountSources(Transport& t, const std::function<double(const SourceTerm&)>& leaving) {
  for (const SourceTerm& s : t.sources.terms)
    t.budget[s.term].add(s.flow * (s.flow > 0 ? s.concentration : leaving(s)) * t.moves.TIMV);
  for (const Water::BoundaryFace& b : t.water.boundary)
    t.budget[SoluteTerm::SubgridBoundary].in += std::max(b.flow, 0.0) * t.sources.CPRIME(b.cell, b.side, t.subgrid) * t.moves.TIMV;
}

// Meant for one call in each move, since a second one would add the same masses to the totals
// again. The weighted account is complete in itself and skips the steps below.
void QSL1BDMOC(Transport& t) {
  if (t.weighted) return accountWeights(t, t.budget);
  storeMass(t, t.budget);
  decay(t, t.budget);
  accountSources(t, [&](const SourceTerm& s) { return leavingConcentration(s.cell, s.leaves, t); });
  // The outflow that accountSources leaves open, at the concentration that the exchange of the
  // cell takes.
  for (const Water::BoundaryFace& b : t.water.boundary)
    if (b.flow < 0) t.budget[SoluteTerm::SubgridBoundary].out += b.flow * t.particles.exchange[b.cell].takes * t.moves.TIMV;
}

// ---- Listing ----

namespace {

// One row of the listing, used for both the IN and the OUT table. An empty text leaves the row out
// of that table.
struct Line {
  SoluteTerm term;
  std::string_view in, out;  // the same text for both, as a rule
  bool shown = true;
};

// Chooses the rows and their order. It has no effect on the totals: balanceOf adds terms whether
// or not they are shown.
std::vector<Line> linesOf(const Transport& t) {
  using enum SoluteTerm;
  const TransportOptions& options = t.options;
  // Without the package an empty one stands in, so that its flags can be asked without a test.
  const Dk dk = t.dk.value_or(Dk{});
  const Dp dp = t.dp.value_or(Dp{});
  const bool all = !t.options.PTWTFLAG();  // weighted particles show only what there can be
  const auto both = [](SoluteTerm term, std::string_view text, bool shown = true) -> Line {
    return {term, text, text, shown};
  };
  return {
      both(Decay, "                DECAY = ", all || t.options.DECAY != 0),
      both(ConstantHead, "        CONSTANT HEAD = "),
      both(SubgridBoundary, "     SUBGRID BOUNDARY = ", all || t.subgrid.SGSMALLER()),
      both(Recharge, "             RECHARGE = ", all || options.has("RCH")),
      both(Wells, "                WELLS = ", all || options.has("WEL")),
      both(Rivers, "               RIVERS = ", all || options.has("RIV")),
      both(Drains, "               DRAINS = ", all || options.has("DRN")),
      both(GeneralHeads, "GENL. HEAD-DEP. BDYS. = ", all || options.has("GHB")),
      both(Evapotranspiration, "   EVAPOTRANSPIRATION = ", all || options.has("EVT") || options.has("ETS")),
      both(SpecifiedFlow, " SPECIFIED FLOW (FHB) = ", all || options.has("FHB")),
      {Streams, "LOSING STREAM REACHES = ", " GAINING STREAM RCHS. = ", options.has("SFR")},
      {Lakes, "    LOSING LAKE CELLS = ", "   GAINING LAKE CELLS = ", options.has("LAK")},
      both(ZeroOrderGrowth, "    ZERO-ORDER GROWTH = ", dk.DKGROW),
      both(FirstOrderDecay, "    FIRST-ORDER DECAY = ", dk.DKDECAY),
      both(ZeroOrderGrowthSorbed, "0-ORDER GROWTH SORBED = ", dk.DKGROWS),
      both(FirstOrderDecaySorbed, " 1-ORDER DECAY SORBED = ", dk.DKDECAYS),
      {AgeMass, "    AGE-MASS INCREASE = ", "", t.options.AGER.has_value()},
      both(ImmobileGrowth, " DP ZERO-ORDER GROWTH = ", dp.DPZERO),
      both(ImmobileDecay, " DP FIRST-ORDER DECAY = ", dp.DPFIRST),
      {DrainReturns, " DRAIN RETURNS(DRT)   = ", " DRAINS (DRT)         = ", options.has("DRT")},
      both(MultiNodeWells, "     MULTI-NODE WELLS = ", options.has("MNW2")),
      both(ConstantConcentration, "   CONSTANT-CONC BDYS = ", t.files.has("CCBD")),
      both(DriedCells, "  CELLS THAT FELL DRY = ", t.budget[DriedCells].out != 0),
  };
}

void printHeading(const Transport& t, const Time& time, Units& units) {
  const int IOUT = units.IOUTQSL;
  const SoluteBudget& b = t.budget;
  if (t.weighted) units.writeFree(IOUT);
  else units.write(IOUT, "(/,/,10X,'SOLUTE BUDGET AND MASS BALANCE FOR TRANSPORT SUBGRID',/)"_f);
  units.write(IOUT, "(6X,'VALUES CALCULATED AT END OF: ',/,15X,'STRESS PERIOD  ',I6,'  OUT OF ',I6,/,"
                    "14X,'FLOW TIME STEP  ',I6,'  OUT OF ',I6,/,4X,'TRANSPORT TIME INCREMENT  ',I6,'  OUT OF ',I6,/)"_f,
              time.KPER, time.NPER, time.KSTP, time.NSTEP[time.KPER], t.moves.IMOV, t.moves.NMOV);
  units.write(IOUT, "(6X,'ELAPSED TIME = ',1P,E11.4)"_f, t.moves.SUMTCH);
  if (t.options.has("MNW2")) {
    // Shown only here in the heading. This term has no row in the tables, and balanceOf passes
    // over it.
    const auto& external = b[SoluteTerm::ExternalMultiNodeWells];
    units.write(IOUT, "(/,'     External MNW mass flux (based on wellhead flow) (L**3)(M/VOL)',/,"
                      "'     -------------------------------------------------------------',/,"
                      "'       Cumulative mass flux into aquifer by MNWs   = ',1P,E11.4,/,"
                      "'       Cumulative mass flux out of aquifer by MNWs = ',E11.4,/)"_f, external.in, external.out);
  }
  units.write(IOUT, "(/,6X,'CHEMICAL MASS IN STORAGE: ',/,"
                    "10X,'INITIAL:   MASS DISSOLVED = ',1P,E11.4,5X,'MASS SORBED = ',E11.4,/,"
                    "10X,'PRESENT:   MASS DISSOLVED = ',E11.4,5X,'MASS SORBED = ',E11.4)"_f,
              b.dissolved.initial, b.sorbed.initial, b.dissolved.present, b.sorbed.present);
  if (t.dp)
    units.write(IOUT, "(10X,'INITIAL:MASS DOUBLE POROS = ',1P,E11.4,/,10X,'PRESENT:MASS DOUBLE POROS = ',E11.4)"_f,
                b.immobile.initial, b.immobile.present);
}

// Prints whichever percentages balanceOf has set, which may be both, one or none.
void printDiscrepancy(const Balance& sum, std::string_view basis, Units& units) {
  const int IOUT = units.IOUTQSL;
  const auto print = [&](std::optional<double> percent, std::string_view relativeTo) {
    if (percent)
      units.write(IOUT, "(5X,'  PERCENT DISCREPANCY = ',1P,E11.4,' RELATIVE TO ',A,A,/)"_f, *percent, relativeTo,
                  basis);
  };
  print(sum.ofFlux, sum.fluxIsIn ? "MASS FLUX IN" : "MASS FLUX OUT");
  print(sum.ofInitial, "INITIAL MASS STORED");
  if (!sum.tiny) return;
  units.writeFree(IOUT, "***NOTE*** THE CHANGE IN MASS STORED IS LESS THAN 7 ORDERS OF MAGNITUDE SMALLER");
  units.writeFree(IOUT, "THAN THE MASS DISSOLVED.  THEREFORE, WITH SINGLE-PRECISION, IT MAY NOT BE ");
  units.writeFree(IOUT, "POSSIBLE TO ACCURATELY COMPUTE SOLUTE BUDGET AND MASS BALANCE RESIDUAL NUMBERS.");
}

}  // namespace

// The residual is what came in and went out, less the change in storage. With 50 in, -20 out and
// 29 more in storage it is 1, or 2 percent of the 50.
Balance balanceOf(const Transport& t) {
  const SoluteBudget& b = t.budget;
  Balance sum;
  // Age added to source water has no term of its own in the loop, so the sum starts with it.
  sum.in = b.SRCTERMAGE;
  for (std::size_t i = 0; i < SOLUTETERMS; ++i) {
    const auto term = static_cast<SoluteTerm>(i);
    if (term == SoluteTerm::ExternalMultiNodeWells) continue;
    sum.in += b[term].in;
    sum.out += b[term].out;
  }
  sum.stored = b.dissolved.present - b.dissolved.initial + (b.sorbed.present - b.sorbed.initial);
  sum.initial = b.dissolved.initial + b.sorbed.initial;
  // The immobile pores count towards both storage and initial mass, as their exchange with mobile
  // water is not a term and would otherwise appear as residual.
  if (t.dp) sum.stored += b.immobile.present - b.immobile.initial, sum.initial += b.immobile.initial;
  sum.residual = b.SRCTERMDECAY + sum.out + sum.in - sum.stored;

  // Sizes without sign, only for comparing the two flows. Decay of the source terms counts with
  // the inflow.
  const double in = std::abs(sum.in) + b.SRCTERMDECAY, out = std::abs(sum.out);
  const bool passes = in != 0 || out != 0;
  // A change in storage this small drowns in single-precision rounding: with 1e6 dissolved,
  // anything under 0.1. The percentage of the flux is then withheld.
  sum.tiny = passes && 1e-7 * b.dissolved.present > std::abs(sum.stored);
  sum.fluxIsIn = out < in;
  // Keeps its sign, so a percentage relative to outflow has the opposite sign to the residual.
  const double flux = sum.fluxIsIn ? sum.in : sum.out;
  const bool isRounding = std::abs(flux) < 1e-15 * sum.initial;  // as at the far edge of a plume
  if (passes && !sum.tiny && flux != 0 && !isRounding) sum.ofFlux = 100 * sum.residual / flux;
  // Added when the flux says little about the error: none at all, a tiny change, or less than half
  // the initial mass. With 1000 at the start and a flux of 300 both percentages can appear; with
  // 600 only that of the flux.
  if (b.dissolved.initial != 0 && (!passes || sum.tiny || std::max(in, out) / sum.initial < 0.5))
    sum.ofInitial = 100 * sum.residual / sum.initial;
  return sum;
}

// Measures the residual against the largest of inflow, outflow and initial mass, which is milder
// than the percentages in the listing. With 80 in, 100 at the start and a residual of 15 it gives
// 15 percent and warns.
void warnOfBudget(const Transport& t, Units& units) {
  const Balance sum = balanceOf(t);
  const double most = std::max({std::abs(sum.in), std::abs(sum.out), sum.initial});
  const double percent = 100 * std::abs(sum.residual) / most;
  // Written as a negation so that 0 / 0, from a run without any solute, also returns here.
  if (!(percent > 10)) return;
  const bool equalParts = t.options.particles() && !t.weighted;
  units.warn(units.IOUTQSL, "('THE SOLUTE BUDGET OF THIS RUN IS OFF BY',F8.1,' PERCENT',/,1X,A)"_f, percent,
             equalParts ? "MORE PARTICLES IN A CELL CAN HELP. MOCWT, MOCWTI AND ELLAM LOSE NOTHING"
                        : "LOOK FOR OTHER WARNINGS ABOVE, AND AT THE BUDGET OF THE FLOW MODEL");
  // The same warning in short on unit 0, besides the one in the listing.
  units.write(0, "(' WARNING: the solute budget is off by',F8.1,' percent.',A)"_f, percent,
              equalParts ? " More particles or the method MOCWT help." : "");
}

// Only reads the account, so it can be called after any move. Order and spacing of the writes make
// up the listing.
void QSL1BDOT(const Transport& t, const Time& time, Units& units) {
  const int IOUT = units.IOUTQSL;
  const SoluteBudget& b = t.budget;
  const Balance sum = balanceOf(t);
  const std::vector<Line> lines = linesOf(t);
  // Skips empty texts, as for the OUT side of the age row.
  const auto print = [&](std::string_view text, double mass) {
    if (!text.empty()) units.write(IOUT, "(5X,A,1P,E11.4)"_f, text, mass);
  };
  printHeading(t, time, units);
  units.write(IOUT, "(/,15X,'CHANGE IN MASS STORED = ',1P,E11.4,/,/)"_f, sum.stored);

  units.write(IOUT, "(/,/,5X,'CUMULATIVE SOLUTE MASS  (L**3)(M/VOL)',/,5X,'----------------------',/,/,"
                    "10X,'IN:',/,10X,'---')"_f);
  for (const Line& line : lines)
    if (line.shown) print(line.in, b[line.term].in);
  units.write(IOUT, "(/,5X,'             TOTAL IN = ',1P,E11.4,/)"_f, sum.in);
  units.write(IOUT, "(/,/,9X,'OUT:',/,9X,'----')"_f);
  for (const Line& line : lines)
    if (line.shown) print(line.out, b[line.term].out);
  // Weighted particles end the listing here, with labels of their own and the source-term decay
  // only if there is decay.
  if (t.weighted) {
    units.write(IOUT, "(/,5X,'TOTAL OUT:WEIGHTED PTS= ',1P,E11.4,/)"_f, sum.out);
    if (t.options.DECAY != 0) units.write(IOUT, "(/,5X,'    SOURCE-TERM DECAY = ',1P,E11.4,/)"_f, b.SRCTERMDECAY);
    units.write(IOUT, "(/,/,3X,'PARTICLE-BASED RESIDUAL = ',1P,E11.4,/)"_f, sum.residual);
    return printDiscrepancy(sum, ", BASED ON PTS.", units);
  }
  units.write(IOUT, "(/,5X,'            TOTAL OUT = ',1P,E11.4,/)"_f, sum.out);

  units.write(IOUT, "(/,5X,'    SOURCE-TERM DECAY = ',1P,E11.4,/)"_f, b.SRCTERMDECAY);
  if (t.options.AGER) units.write(IOUT, "(/,5X,'    SOURCE-TERM AGE   = ',1P,E11.4,/)"_f, b.SRCTERMAGE);
  units.write(IOUT, "(/,/,5X,'             RESIDUAL = ',1P,E11.4,/)"_f, sum.residual);
  printDiscrepancy(sum, "", units);
  units.write(IOUT, "(/)"_f);
}

#include "transport/reports/budget.h"

#include <algorithm>
#include <cmath>

// ---- Account of a move ----

namespace {

void storeMass(const Transport& t, SoluteBudget& budget) {
  double dissolved = 0, sorbed = 0;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double mass = t.water.poreVolume(n, t.subgrid) * t.solute.CONC[n];
    dissolved += mass;
    if (t.solute.RFFLAG) sorbed += (t.solute.RF[n] - 1) * mass;
  }
  budget.dissolved.present = dissolved;
  budget.sorbed.present = sorbed;
}

// First-order decay of what was there when the move began.
void decay(const Transport& t, SoluteBudget& budget) {
  const double DECAY = t.options.DECAY, TIMV = t.moves.TIMV;
  if (DECAY == 0 && !(t.dk && t.dk->decays())) return;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const double RF = t.solute.RF[n], mass = t.water.poreVolume(n, t.subgrid) * t.solute.CONCOLD[n];
    if (DECAY != 0) {
      budget[SoluteTerm::Decay].add(std::expm1(-DECAY * TIMV) * RF * mass);
      continue;
    }
    // Dissolved and sorbed solute are in balance all the time: both fall at the rate of the whole.
    const double rate = t.dk->rate(n, RF), lost = rate != 0 ? -std::expm1(-rate * TIMV) / rate : TIMV;
    const double dissolved = t.dk->DKDECAY ? double{t.dk->DKLAMBDA[n]} : 0;
    const double sorbed = t.dk->DKDECAYS ? double{t.dk->DKLAMBDAS[n]} : dissolved;
    budget[SoluteTerm::FirstOrderDecay].add(-dissolved * lost * mass);
    budget[SoluteTerm::FirstOrderDecaySorbed].add(-sorbed * lost * (RF - 1) * mass);
  }
}

}  // namespace

void accountSources(Transport& t, const std::function<double(const SourceTerm&)>& leaving) {
  for (const SourceTerm& s : t.sources.terms)
    t.budget[s.term].add(s.flow * (s.flow > 0 ? s.concentration : leaving(s)) * t.moves.TIMV);
}

void QSL1BDMOC(Transport& t) {
  const bool isExplicit = t.options.QSLMETHOD() == 1;
  const auto leaving = [&](int n, Leaves leaves) -> double {
    if (leaves == Leaves::Clean) return 0;
    const double before = t.solute.CONCOLD[n];
    return leaves == Leaves::WithCell && isExplicit ? before : (before + t.solute.CONC[n]) / 2;
  };

  storeMass(t, t.budget);
  decay(t, t.budget);
  accountSources(t, [&](const SourceTerm& s) { return leaving(s.cell, s.leaves); });
  for (const Water::BoundaryFace& b : t.water.boundary) {
    const double CONC = b.flow > 0 ? t.sources.CPRIME(b.cell, b.side, t.subgrid) : leaving(b.cell, Leaves::WithCell);
    t.budget[SoluteTerm::SubgridBoundary].add(b.flow * CONC * t.moves.TIMV);
  }
}

// ---- Listing ----

namespace {

struct Line {
  SoluteTerm term;
  std::string_view in, out;  // the same text for both, as a rule
  bool shown = true;
};

std::vector<Line> linesOf(const Transport& t) {
  using enum SoluteTerm;
  const FlowTypes& types = t.options.flowTypes;
  const Dk dk = t.dk.value_or(Dk{});
  const Dp dp = t.dp.value_or(Dp{});
  const auto both = [](SoluteTerm term, std::string_view text, bool shown = true) -> Line {
    return {term, text, text, shown};
  };
  return {
      both(Decay, "                DECAY = "),
      both(ConstantHead, "        CONSTANT HEAD = "),
      both(SubgridBoundary, "     SUBGRID BOUNDARY = "),
      both(Recharge, "             RECHARGE = "),
      both(Wells, "                WELLS = "),
      both(Rivers, "               RIVERS = "),
      both(Drains, "               DRAINS = "),
      both(GeneralHeads, "GENL. HEAD-DEP. BDYS. = "),
      both(Evapotranspiration, "   EVAPOTRANSPIRATION = "),
      both(SpecifiedFlow, " SPECIFIED FLOW (FHB) = "),
      {Streams, "LOSING STREAM REACHES = ", " GAINING STREAM RCHS. = ", types.SFR},
      {Lakes, "    LOSING LAKE CELLS = ", "   GAINING LAKE CELLS = ", types.LAK},
      both(ZeroOrderGrowth, "    ZERO-ORDER GROWTH = ", dk.DKGROW),
      both(FirstOrderDecay, "    FIRST-ORDER DECAY = ", dk.DKDECAY),
      both(ZeroOrderGrowthSorbed, "0-ORDER GROWTH SORBED = ", dk.DKGROWS),
      both(FirstOrderDecaySorbed, " 1-ORDER DECAY SORBED = ", dk.DKDECAYS),
      {AgeMass, "    AGE-MASS INCREASE = ", "", t.options.AGER.has_value()},
      both(ImmobileGrowth, " DP ZERO-ORDER GROWTH = ", dp.DPZERO),
      both(ImmobileDecay, " DP FIRST-ORDER DECAY = ", dp.DPFIRST),
      {DrainReturns, " DRAIN RETURNS(DRT)   = ", " DRAINS (DRT)         = ", types.DRT},
      both(MultiNodeWells, "     MULTI-NODE WELLS = ", types.MNW2),
  };
}

// The whole account of the subgrid.
struct Balance {
  double in = 0, out = 0, stored = 0, residual = 0;  // stored: how much more there is than at the start
  double initial = 0;
};
Balance balanceOf(const Transport& t) {
  const SoluteBudget& b = t.budget;
  Balance sum{.in = b.SRCTERMAGE};
  for (std::size_t i = 0; i < SOLUTETERMS; ++i) {
    const auto term = static_cast<SoluteTerm>(i);
    if (term == SoluteTerm::ExternalMultiNodeWells || term == SoluteTerm::ConstantConcentration) continue;
    sum.in += b[term].in;
    sum.out += b[term].out;
  }
  sum.stored = b.dissolved.present - b.dissolved.initial + (b.sorbed.present - b.sorbed.initial);
  sum.initial = b.dissolved.initial + b.sorbed.initial;
  if (t.dp) sum.stored += b.immobile.present - b.immobile.initial, sum.initial += b.immobile.initial;
  sum.residual = b.SRCTERMDECAY + sum.out + sum.in - sum.stored;
  return sum;
}

void printHeading(const Transport& t, const Time& time, Units& units) {
  const int IOUT = units.IOUTQSL;
  const SoluteBudget& b = t.budget;
  units.write(IOUT, "(/,/,10X,'SOLUTE BUDGET AND MASS BALANCE FOR TRANSPORT SUBGRID',/)"_f);
  units.write(IOUT, "(6X,'VALUES CALCULATED AT END OF: ',/,15X,'STRESS PERIOD  ',I6,'  OUT OF ',I6,/,"
                    "14X,'FLOW TIME STEP  ',I6,'  OUT OF ',I6,/,4X,'TRANSPORT TIME INCREMENT  ',I6,'  OUT OF ',I6,/)"_f,
              time.KPER, time.NPER, time.KSTP, time.NSTEP[time.KPER], t.moves.IMOV, t.moves.NMOV);
  units.write(IOUT, "(6X,'ELAPSED TIME = ',1P,E11.4)"_f, t.moves.SUMTCH);
  if (t.options.flowTypes.MNW2) {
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

// How large the residual is beside what passed, and beside what was there.
void printDiscrepancy(const SoluteBudget& b, const Balance& sum, Units& units) {
  const auto print = [&](double whole, std::string_view relativeTo) {
    units.write(units.IOUTQSL, "(5X,'  PERCENT DISCREPANCY = ',1P,E11.4,' RELATIVE TO ',A,/)"_f,
                100 * sum.residual / whole, relativeTo);
  };
  const double in = std::abs(sum.in) + b.SRCTERMDECAY, out = std::abs(sum.out);
  const bool passes = in != 0 || out != 0, tiny = passes && 1e-7 * b.dissolved.present > std::abs(sum.stored);
  if (passes && !tiny) {
    if (out < in) print(sum.in, "MASS FLUX IN");
    else if (out > 0) print(sum.out, "MASS FLUX OUT");
  }
  if (b.dissolved.initial != 0 && (!passes || tiny || std::max(in, out) / sum.initial < 0.5))
    print(sum.initial, "INITIAL MASS STORED");
  if (!tiny) return;
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT, "***NOTE*** THE CHANGE IN MASS STORED IS LESS THAN 7 ORDERS OF MAGNITUDE SMALLER");
  units.writeFree(IOUT, "THAN THE MASS DISSOLVED.  THEREFORE, WITH SINGLE-PRECISION, IT MAY NOT BE ");
  units.writeFree(IOUT, "POSSIBLE TO ACCURATELY COMPUTE SOLUTE BUDGET AND MASS BALANCE RESIDUAL NUMBERS.");
}

}  // namespace

void QSL1BDOT(const Transport& t, const Time& time, Units& units) {
  const int IOUT = units.IOUTQSL;
  const SoluteBudget& b = t.budget;
  const Balance sum = balanceOf(t);
  const std::vector<Line> lines = linesOf(t);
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
  units.write(IOUT, "(/,5X,'            TOTAL OUT = ',1P,E11.4,/)"_f, sum.out);

  units.write(IOUT, "(/,5X,'    SOURCE-TERM DECAY = ',1P,E11.4,/)"_f, b.SRCTERMDECAY);
  if (t.options.AGER) units.write(IOUT, "(/,5X,'    SOURCE-TERM AGE   = ',1P,E11.4,/)"_f, b.SRCTERMAGE);
  units.write(IOUT, "(/,/,5X,'             RESIDUAL = ',1P,E11.4,/)"_f, sum.residual);
  printDiscrepancy(b, sum, units);
  units.write(IOUT, "(/)"_f);
}

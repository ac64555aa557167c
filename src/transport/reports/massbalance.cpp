/*
 * Turns the solute budget into one row of numbers for each call. totalsOf makes the columns that
 * MBRP and MBIT share, and addTerms appends the single terms, which go to MBIT alone. Nothing ties
 * a value to its heading but its position, so the order of values in both functions must follow
 * the words in `totals` and `terms`.
 */
#include "transport/reports/massbalance.h"

#include <vector>

#include "transport/reports/budget.h"

namespace {

// The first three words stand for the integers KPER, KSTP and IMOV, which are written apart; the
// other 15 match the values of totalsOf.
constexpr std::string_view totals =
    "  StressPed FlowTS TransportTS Tot.TIME DISS_INIT DISS_PRES SORB_INIT SORB_PRES DP_INIT DP_PRES DELTA_MASS "
    "MASS_IN MASS_OUT SRC_DECAY CUMU_MASS_IN CUMU_MASS_OUT RESIDUAL %_ERROR";
constexpr std::string_view terms =
    " DECAY CH_IN CH_OUT SUBGRID_IN SUBGRID_OUT RECH_IN RECH_OUT WEL_IN WEL_OUT RIV_IN RIV_OUT DRN_IN DRN_OUT GHB_IN "
    "GHB_OUT EVT FHB_IN FHB_OUT ZERO_GROWTH ZERO_DECAY FIRST_GROWTH FIRST_DECAY ZERO_GROW_SORB ZERO_DECAY_SORB "
    "FIRST_GROW_SORB FIRST_DECAY_SORB AGE_MASS DP_ZERO_GROWTH DP_FIRST_DECAY SFR_IN SFR_OUT LAK_IN LAK_OUT DRT_IN "
    "DRT_OUT MNW_IN MNW_OUT MNW_BH MNW_IN_NET MNW_OUT_NET CCBD_IN CCBD_OUT";

// A later steady period is what the cumulative columns are for.
bool showsCumulative(const Time& time) {
  // The first period doesn't count, so a run with a single period shows 0 in the cumulative
  // columns.
  for (int period = 2; period <= time.NPER; ++period)
    if (time.SSFLAG[period] != 0) return true;
  return false;
}

std::vector<double> totalsOf(const Time& time, const Transport& t) {
  const SoluteBudget& b = t.budget;
  const Balance sum = balanceOf(t);
  const bool cumulative = showsCumulative(time);
  // The last value is the error in percent of the flux, or of the initial mass where there is no
  // flux measure. A 0 can therefore also mean that neither measure exists.
  return {t.moves.SUMTCH, b.dissolved.initial, b.dissolved.present, b.sorbed.initial, b.sorbed.present,
          b.immobile.initial, b.immobile.present, sum.stored, sum.in, sum.out, b.SRCTERMDECAY,
          cumulative ? sum.in : 0, cumulative ? sum.out : 0, sum.residual,
          sum.ofFlux.value_or(sum.ofInitial.value_or(0))};
}

void addTerms(const SoluteBudget& b, std::vector<double>& values) {
  using enum SoluteTerm;
  const auto in = [&](SoluteTerm term) { values.push_back(b[term].in); };
  const auto out = [&](SoluteTerm term) { values.push_back(b[term].out); };
  // The fold over the comma runs from left to right, so each term gives its `in` and then its
  // `out`, as the headings expect.
  const auto both = [&](auto... term) { (..., (in(term), out(term))); };
  values.push_back(b[Decay].in + b[Decay].out);
  both(ConstantHead, SubgridBoundary, Recharge, Wells, Rivers, Drains, GeneralHeads);
  out(Evapotranspiration);
  both(SpecifiedFlow, ZeroOrderGrowth, FirstOrderDecay, ZeroOrderGrowthSorbed, FirstOrderDecaySorbed);
  in(AgeMass);
  in(ImmobileGrowth);
  out(ImmobileDecay);
  both(Streams, Lakes, DrainReturns, MultiNodeWells);
  values.push_back(b.MNWBH);
  both(ExternalMultiNodeWells, ConstantConcentration);
}

}  // namespace

void QSL1MBRPOT(const Time& time, const Transport& t, Units& units) {
  const int MBRP = t.files.unit("MBRP"), MBIT = t.files.unit("MBIT");
  if (MBRP <= 0 && MBIT <= 0) return;
  const bool first = time.KPER == t.options.IPERQSL && time.KSTP == 1 && t.moves.IMOV == 1;
  const auto write = [&](int unit, std::string_view header, const std::vector<double>& values) {
    if (unit <= 0) return;
    if (first) {
      units.write(unit, "('  MASS BALANCE REPORT (MBRP) FILE FOR SOLUTE #',I3,"
                        "'.   SEE DOCUMENTATION FOR EXPLANATION OF ABBREVIATIONS.')"_f, 1);
      units.write(unit, "(A)"_f, header);
    }
    // There is room for 58 reals on a line; the full row has 57, 15 totals and 42 terms. More than
    // one further column would break the row over two lines.
    units.write(unit, "(3I6,1P,58E18.5)"_f, time.KPER, time.KSTP, t.moves.IMOV, std::span<const double>(values));
  };
  std::vector<double> values = totalsOf(time, t);
  write(MBRP, totals, values);
  // MBRP must be written before this, because the terms are added to the same vector.
  addTerms(t.budget, values);
  write(MBIT, std::string(totals) + std::string(terms), values);
}

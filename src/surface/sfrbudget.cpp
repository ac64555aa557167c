/*
 * Closes the accounts of the streams for a time step. Water is routed through the network once
 * more, and the leakage of each reach enters its cell either directly or by way of the unsaturated
 * ground, whose waves move on here. The sums gather in the rates for the budget and in sfr.rates,
 * which are then added to the cumulative volumes. The warnings compare outflows between segments
 * and so need the finished routing; listing and saving come last, when the values they read have
 * been set.
 */
#include <cmath>

#include "stress/streamleaps.h"
#include "surface/sfrground.h"
#include "surface/sfrlisting.h"
#include "surface/sfrreach.h"
#include "surface/sfrrouting.h"
#include "util/budgetrecords.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

namespace {

constexpr std::string_view LEAKAGE = "  STREAM LEAKAGE", OUTFLOW = "STREAMFLOW OUT  ";

// Moves the water in the ground beneath a reach through the time step.
void SGWF1SFR2UZBD(Sfr& sfr, Reach& r, const Below& below, Real DELT, Rates& rates) {
  // The whole leakage goes one way: into the ground if that is unsaturated, else straight into the
  // cell. The old storage must be read before the waves move.
  const double sinking = below.unsaturated ? r.leakage : 0, direct = r.leakage - sinking, before = r.storage();
  // Runs even when nothing sinks, since water already on its way goes on draining. Dividing by
  // DELT turns the returned volume into a rate.
  const double recharge = SGWF1SFR2UZCELL(r.subcells, r, sinking, below.h, DELT, sfr.NTRAILWAVES) / DELT;
  for (Reach::Subcell& c : r.subcells) c.storage = storedWater(c.waves, r.soil) * c.width * r.length;
  r.intoCell = recharge + direct;
  // Recharge can still arrive while the stream gains water, so the two may differ in sign and are
  // given separately.
  rates.add(recharge);
  rates.add(direct);
  r.recharge = recharge;
  const double change = r.storage() - before;
  r.storageChange = std::abs(change) > 1e-12 * before ? change / DELT : 0;  // what is less are rounding errors
  sfr.rates.infiltration += sinking;
  sfr.rates.storage += r.storageChange;
  sfr.rates.recharge += recharge;
}

// Accounts for a reach whose outflow is known.
void account(Sfr& sfr, Reach& r, const Below& below, const Time& time, Rates& rates) {
  r.depth = r.outflow > 0 ? r.stage - r.top : 0;
  // A head below the bottom of the bed no longer counts: stage 10, bottom 8 and head 5 give 2, not
  // 5.
  r.headDifference = below.leaks ? r.stage - std::max(below.h, r.bottom()) : 0;
  r.intoCell = r.leakage;
  r.recharge = r.storageChange = 0;
  if (!below.leaks) return;
  // Replaces the intoCell, recharge and storageChange set above, which therefore have to come
  // first.
  if (!r.subcells.empty() && !time.steady()) return SGWF1SFR2UZBD(sfr, r, below, time.DELT, rates);
  rates.add(r.leakage);
  if (r.subcells.empty()) return;
  // In a steady step what sinks arrives at once as recharge, so the storage change stays 0.
  r.recharge = below.unsaturated ? r.leakage : 0;
  spread(r.recharge, r.subcells, r);  // a transient period can begin with what flows now
  sfr.rates.infiltration += r.recharge;
  sfr.rates.recharge += r.recharge;
}

// ---- Warnings ----

void checkRelease(Segment& s, Units& units) {
  const int IOUT = units.LIST;
  if (s.QINFLOW < 0) {
    units.write(IOUT, "(/,5X,'*** WARNING *** NEGATIVE LAKE DIVERSION NOT ALLOWED; SEG = ',I6,/,"
                      "10X,'SFR2BD CODE WILL ASSUME FLOW = 0.0',/)"_f, s.NSEG);
    s.QINFLOW = 0;
  }
  if (s.LAKSPECOUT > 0 && s.LAKSPECOUT < s.QINFLOW)
    units.write(IOUT,
                "(/,5X,'*** WARNING *** SPECIFIED OUTFLOW VOLUME FOR TIME STEP IS GREATER THAN VOLUME IN LAKE ',I5,/,/,"
                "' RATE HAS BEEN DECREASED TO ',1PE15.7)"_f,
                -s.SEGDIVFROM, s.LAKSPECOUT);
}

void checkInflow(const Sfr& sfr, const Segment& s, Units& units) {
  // A QINFLOW of -5 with tributaries that bring 2 and 1 sums to -2 and is reported; no flow is
  // changed here.
  double sum = s.QINFLOW;
  for (const int t : s.tributaries) sum += sfr.segments[t].outflow;
  if (sum < 0)
    units.write(units.LIST, "(/,/,2X,'*** WARNING *** FLOW INTO DIVERSIONARY STREAM SEGMENT No. ',I6,' WAS NEGATIVE; "
                            "FLOWIN RE-SET = 0.0',/)"_f, s.NSEG);
}

void noteSwings(const Sfr& sfr, int& NOTICECOUNT, Units& units) {
  for (const Segment& s : sfr.segments) {
    // The diversion was refused although its source has enough water after all.
    if (s.refused && s.QINFLOW <= sfr.segments[s.SEGDIVFROM].outflow) noteRefusal(s.NSEG, NOTICECOUNT, units);
    if (s.channel.ICALC != 0) continue;
    // Neither dry nor full: with top 100 and DEPTH 2 a stage of 101 is noted, while 100 and 102
    // are not.
    for (const Reach& r : s.reaches)
      if (r.stage > r.top && r.stage < double{r.top} + r.DEPTH) noteDrying(s.NSEG, r.number, NOTICECOUNT, units);
  }
}

// ---- Output ----

OutsideWater waterOf(const Sfr& sfr, std::string_view TEXT, double Reach::*flow) {
  OutsideWater water{"SFR", TEXT};
  for (const Reach& r : sfr.reaches)
    water.flows.push_back({.cell = r.ground, .flow = r.*flow, .side = Side::Upper, .follows = true});
  return water;
}

// Saves what each reach gives, by cell or one reach after another.
void save(const OutsideWater& water, int UNIT, int ICBCFL, const Grid& grid, const Time& time, Units& units) {
  if (ICBCFL == 1) saveByCell(water, UNIT, grid, time, units);
  else saveList(water, UNIT, grid, time, units);
}

}  // namespace

void GWF1SFR2BD(Sfr& sfr, bool BUDPRFLAG, const Grid& grid, const Time& time, const Flow& flow, Budget& budget,
                int& NOTICECOUNT, Units& units) {
  Rates rates;
  // The accounts add to these reach by reach, so they must start from zero.
  sfr.rates = {};
  const auto work = [&](Reach& r, const Segment& s) {
    const Below below = lookBelow(r, sfr, grid, time, flow);
    shareWaterAtLast(r, s, below);
    account(sfr, r, below, time, rates);
  };
  route(sfr, work, [](const Segment&, bool) {});  // the heads belong to what the last iteration has decided
  noteSwings(sfr, NOTICECOUNT, units);
  for (Segment& s : sfr.segments) {
    if (s.SEGDIVFROM < 0) checkRelease(s, units);
    if (s.SEGDIVFROM == 0) checkInflow(sfr, s, units);
  }
  sfr.volumes.add(sfr.rates, time.DELT);
  budget.add(waterOf(sfr, LEAKAGE, &Reach::intoCell), rates, time.DELT);

  const int ICBCFL = budget.saving.ICBCFL;
  const bool flows = ICBCFL != 0, leakage = flows && (sfr.SFRCBCUNIT > 0 || sfr.SFRCBCUNIT == -1),
             print = sfr.OUTPRTFLG <= 0;
  if (print && flows && sfr.SFRCBCUNIT == -1) printReaches(sfr, grid, time, units.LIST, units);
  if (print && flows && sfr.SFROUTUNIT > 0) printReaches(sfr, grid, time, sfr.SFROUTUNIT, units);
  // Relies on budget.add above having put the leakage at the back of budget.water.
  if (flows && sfr.SFRCBCUNIT > 0) save(budget.water.back(), sfr.SFRCBCUNIT, ICBCFL, grid, time, units);
  if (sfr.UZACTIVE && (leakage || (sfr.SFRCBCUNIT == -1 && BUDPRFLAG))) SGWF1SFR2UZOT(sfr, time, units);
  if (print && leakage) units.write(units.LIST, "(/)"_f);
  // The sign of SFROUTUNIT chooses the form: 40 gets the listing above, -40 has the outflows saved
  // to unit 40.
  if (flows && sfr.SFROUTUNIT < 0) save(waterOf(sfr, OUTFLOW, &Reach::outflow), -sfr.SFROUTUNIT, ICBCFL, grid, time, units);
}

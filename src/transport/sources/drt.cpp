/*
 * Adds drains as sinks, and the water they give back as sources. Both kinds share one list of
 * flows: an entry whose `by` is 0 is a drain, any other is a return. Drains pass through
 * EntriesInSubgrid first, then returns are added in a second pass.
 */
#include "transport/sources/entries.h"
#include "transport/sources/packages.h"

namespace {

// Without a text for `unknown`, no concentration column is looked for. Only layouts 0 and 2 can
// occur, so the other headings are blank.
const EntryTexts texts = {
    .term = SoluteTerm::DrainReturns,
    .label = " DRT-SNK",
    .noIFACE = " IFACE NOT DEFINED: ALL DRAIN RETURNS APPLIED AS DISTRIBUTED SINKS",
    .intoAquifer = "(/,' *** WARNING -- DRT FLUX IS INTO AQUIFER AT  DRAIN NUMBER ',I4,'  ***',/)"_f,
    .skipped = "(' WARNING:',I6,' DRAIN NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "(/,/,' DRAIN RETURNS WITHIN SUBGRID THIS STRESS PERIOD',/)"_f,
    .columns = "  DRAIN NO.   LAYER      ROW     COLUMN",
    .further = {"", "", "    IFACE", ""},
    .dashes = {40, 0, 50, 0},
    .entry = "(1X,I6,3I10,A)"_f,
};

// What a drain gives back has the concentration of its own cell as the last move left it.
bool addReturn(const OutsideFlow& back, const Grid& grid, Transport& t) {
  // `by` holds the drain's cell number counted from 1, which leaves 0 free to mark drains.
  const int from = t.subgrid.cell(grid.place(back.by - 1)), to = t.subgrid.cell(grid.place(back.cell));
  if (back.flow == 0 || to < 0) return true;
  if (from >= 0) t.sources.add({texts.term, to, back.flow, t.solute.CONC[from]});
  return from >= 0;
}

}  // namespace

void QSL1DRT1BD(const OutsideWater& drt, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  EntriesInSubgrid entries(texts, drt.AUXNAMES, grid, flow, t, units);
  if (time.KPER == t.options.IPERQSL && time.KSTP == 1) entries.announceColumns();
  if (drt.flows.empty()) return;
  requireFlows(drt.CBCALLOC, "DRT", units);
  int number = 0, unknown = 0;
  for (std::size_t n = 0; n < drt.flows.size(); ++n)
    if (drt.flows[n].by == 0) entries.take(++number, drt.flows[n], drt.aux(n), time.KSTP == 1 && !drt.NOPRINT);
  entries.finish();
  // The test of `by` comes first, so addReturn is called for returns only; each failure adds 1.
  for (const OutsideFlow& f : drt.flows) unknown += f.by != 0 && !addReturn(f, grid, t);
  if (unknown > 0)
    units.write(units.IOUTQSL, "(' WARNING:',I6,' DRAINS OUTSIDE SUBGRID RETURN WATER INTO IT, WHICH IS LEFT OUT')"_f,
                unknown);
}

#include "stress/drt.h"

#include "transport/sources/entries.h"
#include "transport/sources/packages.h"

namespace {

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

// What drains give back has the concentration of their own cell as the last move left it.
void addReturns(const Drt& drt, const Grid& grid, Transport& t, Units& units) {
  int unknown = 0;
  for (const ReturnDrain& d : drt.active) {
    if (d.returnFlow == 0) continue;
    const int from = t.subgrid.cell(grid.place(d.cell)), to = t.subgrid.cell(grid.place(d.returnCell));
    if (to >= 0 && from >= 0) t.sources.add({texts.term, to, d.returnFlow, t.solute.CONC[from]});
    unknown += to >= 0 && from < 0;
  }
  if (unknown > 0)
    units.write(units.IOUTQSL, "(' WARNING:',I6,' DRAINS OUTSIDE SUBGRID RETURN WATER INTO IT, WHICH IS LEFT OUT')"_f,
                unknown);
}

}  // namespace

void QSL1DRT1BD(const Drt& drt, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  EntriesInSubgrid entries(texts, drt.AUXNAMES, grid, time, flow, t, units);
  if (time.KPER == t.options.IPERQSL && time.KSTP == 1) entries.announceColumns();
  if (drt.active.size() == 0) return;
  if (!drt.CBCALLOC) {
    units.writeFree(units.IOUTQSL, " ERROR, CBCALLOCATE OPTION MUST BE SPECIFIED IN DRT INPUT DATA");
    USTOP();
  }
  for (int n = 0; n < drt.active.size(); ++n)
    entries.take({n + 1, drt.active[n].cell, 0, drt.active[n].flow}, drt.active.aux(n), time.KSTP == 1 && !drt.NOPRINT);
  entries.finish();
  addReturns(drt, grid, t, units);
}

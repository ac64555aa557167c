#include "transport/sources/entries.h"
#include "transport/sources/packages.h"

// Packages whose entries stand in a list: wells, drains, rivers, general heads, specified flows.

namespace {

const EntryTexts wells = {
    .term = SoluteTerm::Wells,
    .label = "    WELL",
    .noCONC = " WARNING, NO CONCENTRATION DATA READ FOR WELL NODES",
    .noIFACE = " IFACE NOT DEFINED: ALL WELLS APPLIED AS DISTRIBUTED SOURCES/SINKS",
    .unknown = "(' ERROR:',I6,' SOURCE WELL NODES WITHIN SUBGRID, BUT NO CONCENTRATION DATA, STOPPING')"_f,
    .skipped = "(' WARNING:',I6,' WELL NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "(/,'  WELL CONCENTRATIONS FOR THIS STRESS PERIOD',/,"
             "'  (ONLY FOR WELL NODES WITHIN TRANSPORT SUBGRID)',/)"_f,
    .columns = "  WELL NO.  LAYER    ROW   COLUMN    VOL/T   ",
    .further = {"", " SOURCE CONC    MASS/T", "  IFACE    ", " SOURCE CONC    MASS/T     IFACE"},
    .dashes = {68, 68, 68, 76},
    .entry = "(1X,I6,3I8,A)"_f, .gap = "  ", .showsRate = true, .face = "(I8)"_f,
};

const EntryTexts drains = {
    .term = SoluteTerm::Drains,
    .label = "   DRAIN",
    .noIFACE = " IFACE NOT DEFINED: ALL DRAINS APPLIED AS DISTRIBUTED SINKS",
    .intoAquifer = "(/,' *** WARNING -- DRAIN FLUX IS INTO AQUIFER AT  DRAIN NUMBER ',I4,'  ***',/)"_f,
    .skipped = "(' WARNING:',I6,' DRAIN NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "(/,/,' DRAINS WITHIN SUBGRID THIS STRESS PERIOD',/)"_f,
    .columns = "  DRAIN NO.   LAYER      ROW     COLUMN",
    .further = {"", "", "   IFACE", ""},
    .dashes = {40, 0, 48, 0},
    .entry = "(1X,I6,3I10,A)"_f,
};

const EntryTexts rivers = {
    .term = SoluteTerm::Rivers,
    .label = "   RIVER",
    .noCONC = " WARNING, NO CONCENTRATION DATA READ FOR RIVER NODES",
    .noIFACE = " IFACE NOT DEFINED: ALL RIVERS APPLIED AS DISTRIBUTED SOURCES/SINKS",
    .unknown = "(' ERROR,',I6,' SOURCE RIVER NODES WITHIN SUBGRID, BUT NO CONCENTRATION DATA, STOPPING')"_f,
    .skipped = "(' WARNING:',I6,' RIVER NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "(/,/,'   RIVER CONCENTRATIONS FOR THIS STRESS PERIOD')"_f,
    .columns = "   RIVER SEG NO.  LAYER      ROW     COLUMN ",
    .further = {"", " SOURCE CONC", "    IFACE", " SOURCE CONC    IFACE"},
    .dashes = {55, 55, 64, 64},
    .entry = "(1X,4I10,A)"_f, .gap = "  ",
};

const EntryTexts generalHeads = {
    .term = SoluteTerm::GeneralHeads,
    .label = "     GHB",
    .noCONC = " WARNING, NO CONCENTRATION DATA READ FOR GENERAL HEAD NODES",
    .noIFACE = " IFACE NOT DEFINED: ALL GENERAL HEAD NODES APPLIED AS DISTRIBUTED SOURCES/SINKS",
    .unknown = "(' ERROR:',I6,' SOURCE GEN. HEAD NODES WITHIN SUBGRID, BUT NO CONCENTRATION DATA, STOPPING')"_f,
    .skipped = "(' WARNING:',I6,' GHB NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "(/,/,' GHB CONCENTRATIONS FOR THIS STRESS PERIOD',/,'  ONLY FOR GHB NODES WITHIN TRANSPORT SUBGRID',/)"_f,
    .columns = "       GHB NO.    LAYER      ROW     COLUMN   ",
    .further = {"", "SOURCE CONC", "  IFACE", "SOURCE CONC    IFACE"},
    .dashes = {56, 56, 65, 65},
    .entry = "(1X,4I10,A)"_f, .gap = "   ",
};

const EntryTexts specifiedFlows = {
    .term = SoluteTerm::SpecifiedFlow,
    .label = "FHB FLOW",
    .noCONC = " WARNING, NO CONCENTRATION DATA READ FOR FHB FLOW NODES",
    .noIFACE = " IFACE NOT DEFINED: ALL FHB FLOW CELLS APPLIED AS DISTRIBUTED SOURCES/SINKS",
    .unknown = "(' ERROR:',I6,' SOURCE FHB NODES WITHIN SUBGRID, BUT NO CONCENTRATION DATA, STOPPING')"_f,
    .skipped = "(' WARNING:',I6,' FHB NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f,
    .title = "('  FHB CONCENTRATIONS FOR THIS STRESS PERIOD',/,"
             "'  ONLY FOR FHB FLOW NODES WITHIN TRANSPORT SUBGRID',/)"_f,
    .columns = "  FHB NO.       LAYER       ROW    COLUMN    VOL/T  ",
    .further = {"", "   SOURCE CONC   MASS/T", "   IFACE", "   SOURCE CONC   MASS/T    IFACE"},
    .dashes = {80, 80, 80, 90},
    .entry = "(1X,4I10,A)"_f, .showsRate = true,
};

void takeList(const OutsideWater& water, std::string_view input, const EntryTexts& texts, bool announce, const Grid& grid,
              const Time& time, const Flow& flow, Transport& t, Units& units) {
  requireFlows(water.CBCALLOC, input, units);
  EntriesInSubgrid entries(texts, water.AUXNAMES, grid, flow, t, units);
  if (announce) entries.announceColumns();
  for (std::size_t n = 0; n < water.flows.size(); ++n)
    entries.take(static_cast<int>(n) + 1, water.flows[n], water.aux(n), time.KSTP == 1 && !water.NOPRINT);
  entries.finish();
}

bool begins(const Time& time, const Transport& t) { return time.KPER == t.options.IPERQSL && time.KSTP == 1; }

}  // namespace

void requireFlows(bool CBCALLOC, std::string_view input, Units& units) {
  if (CBCALLOC) return;
  units.writeFree(units.IOUTQSL, " ERROR, CBCALLOCATE OPTION MUST BE SPECIFIED IN ", input, " INPUT DATA");
  USTOP();
}

void QSL1WEL6BD(const OutsideWater& wel, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  takeList(wel, "WELL", wells, time.KSTP == 1, grid, time, flow, t, units);
}

void QSL1DRN6BD(const OutsideWater& drn, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  takeList(drn, "DRAIN", drains, begins(time, t), grid, time, flow, t, units);
}

void QSL1RIV6BD(const OutsideWater& riv, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  takeList(riv, "RIVER", rivers, begins(time, t), grid, time, flow, t, units);
}

void QSL1GHB6BD(const OutsideWater& ghb, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  takeList(ghb, "GENERAL HEAD", generalHeads, begins(time, t), grid, time, flow, t, units);
}

void QSL1FHB1BD(const OutsideWater& fhb, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  takeList(fhb, "", specifiedFlows, begins(time, t), grid, time, flow, t, units);
}

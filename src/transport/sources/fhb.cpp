#include "stress/fhb.h"

#include "transport/sources/entries.h"
#include "transport/sources/packages.h"

namespace {

const EntryTexts texts = {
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

}  // namespace

void QSL1FHB1BD(const Fhb& fhb, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  const Fhb::Kind& flows = fhb.flows;
  std::vector<std::string> NAMES;
  for (const Fhb::Auxiliary& a : flows.AUX) NAMES.push_back(a.name);
  EntriesInSubgrid entries(texts, NAMES, grid, time, flow, t, units);
  if (time.KPER == t.options.IPERQSL && time.KSTP == 1) entries.announceColumns();
  std::vector<Real> aux(NAMES.size());
  for (int c = 0; c < static_cast<int>(flows.cells.size()); ++c) {
    for (std::size_t i = 0; i < aux.size(); ++i) aux[i] = flows.AUX[i].now[c];
    const double Q = flows.cells[c].flow;
    entries.take({c + 1, flows.cells[c].cell, Q, Q}, aux, time.KSTP == 1);
  }
  entries.finish();
}

#include "surface/laklisting.h"
#include "surface/laksystems.h"
#include "util/budgetrecords.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

constexpr std::string_view BUDNAM = "   LAKE  SEEPAGE";

// A dry lake needs no ground that could take its water.
void requireAquifer(const Lak& lak, const Grid& grid, Units& units) {
  for (const Interface& f : lak.interfaces) {
    if (f.ground < grid.nodes() || f.conductance == 0 || lak.lakes[f.lake].isDry()) continue;
    const Place p = grid.place(f.cell);
    units.write(units.LIST, "(1X,'ERROR - NO AQUIFER UNDER LAKE CELL ',4I5)"_f, &f - lak.interfaces.data() + 1,
                p.column, p.row, p.layer);
    USTOP();
  }
}

// ---- Water ----

// What streams brought, and what they took, as they were routed last.
void askStreams(Lak::Flows& rates, const Lake& lake, const Sfr* sfr) {
  for (const int n : lake.LAKSEGIN) rates.fromStreams += sfr->segments[n].outflow;
  for (const int n : lake.LAKSEGOUT) rates.toStreams += sfr->segments[n].reaches.front().inflow;
}

// Finds all flows of a lake. Since its stage was found, the heads have moved a little, and the stage follows them.
void account(Lake& lake, Lak& lak, const Sfr* sfr, const Time& time) {
  const double weight = lak.weight(time);
  const LakeWater water = waterAt(lake.LAKSTAGE, lake, weight, lak);
  lake.rates = water.rates;
  lake.rates.fromLakes = lake.spilled;
  askStreams(lake.rates, lake, sfr);
  const double held = time.steady() ? 0 : lake.LAKVOLOLD / time.DELT;
  const double share = lake.isDry() ? ration(lake.rates, held) : 1;
  lake.conductance = 0;
  for (const int n : lake.interfaces) {
    Interface& f = lak.interfaces[n];
    const double Q = seepage(f, lake.LAKSTAGE, lake, weight, lak).at(f.h);
    f.seepage = Q > 0 ? share * Q : Q;
    lake.conductance += f.C;
  }
  if (!time.steady()) {
    const double excess = lake.LAKVOLOLD + lake.rates.gain() * time.DELT - water.volume;
    lake.LAKSTAGE = std::max(lake.LAKSTAGE + excess / (water.area - water.slope * time.DELT), lake.LAKBOTTOM);
  }
  lake.LAKVOL = volumeAt(lake.LAKSTAGE, lake, lak);
}

// ---- Output ----

// Constant-head cells get no water from packages.
double intoCell(const Interface& f, const Flow& flow) { return f.C > 0 && flow.IBOUND[f.ground] > 0 ? f.seepage : 0; }

void print(const Interface& f, int number, const Grid& grid, const Time& time, Units& units) {
  const Place p = grid.place(f.cell);
  units.write(units.LIST, "(1X,A,'   PERIOD',I3,'   STEP',I3,'   NODE',I4,'   LAYER',I3,'   ROW',I4,'   COL',I4,"
                          "'   RATE',G15.7)"_f,
              BUDNAM, time.KPER, time.KSTP, number, p.layer, p.row, p.column, f.seepage);
}

OutsideWater waterOf(const Lak& lak, const Flow& flow) {
  OutsideWater water{"LAK", BUDNAM, {}, {"IFACE"}};
  for (const Interface& f : lak.interfaces) {
    water.flows.push_back(
        {.cell = f.C > 0 ? f.ground : f.cell, .flow = intoCell(f, flow), .side = sideOf(f), .follows = true});
    water.values.push_back(static_cast<Real>(f.type));
  }
  return water;
}

void saveSeepage(const Lak& lak, const OutsideWater& water, const BudgetSaving& saving, const Grid& grid, const Time& time,
                 Units& units) {
  const FlowOutput output(lak.CBUNIT, saving);
  if (output.print) {
    units.write(units.LIST, "(/)"_f);
    for (const Interface& f : lak.interfaces)
      print(f, static_cast<int>(&f - lak.interfaces.data()) + 1, grid, time, units);
  }
  if (output.saveArray) saveByCell(water, lak.CBUNIT, grid, time, units);
  if (output.saveList) saveList(water, lak.CBUNIT, true, grid, time, units);
}

// The no-flow cells of a lake show its stage as their head, as far up as the water stands.
void showStages(const Lak& lak, const Grid& grid, Flow& flow) {
  for (const Interface& f : lak.interfaces) {
    if (!f.isBed()) continue;
    const double stage = lak.lakes[f.lake].LAKSTAGE;
    for (int cell = f.deepest ? f.cell : f.cell - grid.plane(); cell >= 0; cell -= grid.plane())
      if (flow.IBOUND[cell] == 0) flow.HNEW[cell] = stage > grid.bottomOf(cell) ? stage : flow.HNOFLO;
  }
}

}  // namespace

void GWF1LAK3BD(Lak& lak, const Sfr* sfr, bool BUDPRFLAG, const Grid& grid, const Time& time, Flow& flow,
                Budget& budget, Units& units) {
  if (!lak.interfaces.empty()) {
    followLast(lak, flow);
    lookAtAquifer(lak, grid, flow);
    requireAquifer(lak, grid, units);
    for (Lake& lake : lak.lakes) {
      lake.rates = {};
      if (lake.exists()) account(lake, lak, sfr, time);
    }
    if (!time.steady()) connectLakes(lak, time, units);
    for (Lake& lake : lak.lakes) lake.volumes.add(lake.rates, time.DELT);
    reportDryLakes(lak, grid, flow, units);
    if (BUDPRFLAG && lak.LAKPRTFLAG <= 0) printBudgets(lak, time, units);
    showStages(lak, grid, flow);
  }
  OutsideWater water = waterOf(lak, flow);
  saveSeepage(lak, water, budget.saving, grid, time, units);
  budget.add(std::move(water), time.DELT);
}

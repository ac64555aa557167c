#include "flow/flowbudget.h"

#include "util/budgetrecords.h"

void storageBudget(const FlowPackage& package, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  constexpr auto TEXT = "         STORAGE";
  if (time.steady()) return budget.add(TEXT, {}, time.DELT);
  const Grid& grid = package.grid;
  const bool saved = FlowOutput(package.CBUNIT, budget.saving).saves();
  Cells<Real> released = saved ? grid.cells<Real>() : Cells<Real>();

  if (const auto& [cells, first, rate] = flow.stranded; cells > 0) {
    const Place at = grid.place(first);
    units.warn(units.LIST, "('CELLS THAT FELL DRY, WITH NONE BELOW THEM TO TAKE THEIR WATER:',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,"
                           "', COLUMN',I6,/,' A VOLUME OF',1P,G13.5,' IS LOST')"_f, cells, at.layer, at.row, at.column, rate * time.DELT);
  }

  Rates rates;
  for (int n = 0; n < grid.nodes(); ++n) {
    const double Q = package.fromStorage(n, time, flow);
    if (Q == 0) continue;
    if (saved) released[n] = Q;
    rates.add(Q);
  }
  saveCells(TEXT, package.CBUNIT, budget.saving, released, grid, time, units);
  budget.add(TEXT, rates, time.DELT);
}

namespace {

constexpr auto CONSTANTHEAD = "   CONSTANT HEAD";

// What a constant-head cell gives to its neighbours; the budget of the model has nothing of what passes between two of them.
double flowOut(int n, const FlowPackage& package, const Flow& flow, Rates& rates) {
  const auto through = [&](Face face, int cell) { return package.flowThrough(face, cell, flow); };
  const double falls = flow.falling.empty() ? 0 : flow.falling[n - package.grid.plane()];
  if (falls != 0) rates.add(-falls);
  return -falls + sumOut(n, package, flow, through, [&](int neighbour, double Q) {
    if (flow.IBOUND[neighbour] > 0) rates.add(Q);
  });
}

void printFlows(const FlowPackage& package, const Time& time, Units& units) {
  if (package.constantHeads.empty()) return;
  units.write(units.LIST, package.texts.constantHeads, CONSTANTHEAD, time.KPER, time.KSTP);
  for (const auto& [cell, flow] : package.constantHeads) {
    const Place at = package.grid.place(cell);
    units.write(units.LIST, package.texts.constantHead, at.layer, at.row, at.column, flow);
  }
}

}  // namespace

void constantHeadBudget(FlowPackage& package, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  const Grid& grid = package.grid;
  Rates rates;
  package.constantHeads.clear();
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] < 0) package.constantHeads.push_back({n, flowOut(n, package, flow, rates)});

  const FlowOutput output(package.CBUNIT, budget.saving);
  if (output.print) printFlows(package, time, units);
  if (output.saveList) {
    UBDSV2(CONSTANTHEAD, package.CBUNIT, static_cast<int>(package.constantHeads.size()), grid, time, units);
    for (const auto& [cell, Q] : package.constantHeads) saveEntry(package.CBUNIT, cell, Q, units);
  }
  if (output.saveArray)
    UBUDSV(CONSTANTHEAD, package.CBUNIT, sumByCell(package.constantHeads, grid).all(), grid, time, units);
  budget.add(CONSTANTHEAD, rates, time.DELT);
}

void saveFaceFlows(const FlowPackage& package, const Time& time, const Flow& flow, const Budget& budget, Units& units) {
  const Grid& grid = package.grid;
  if (!FlowOutput(package.CBUNIT, budget.saving).saves()) return;
  const struct { Face face; const char* TEXT; int cells; } directions[] = {
      {Face::Right, "FLOW RIGHT FACE ", grid.NCOL},
      {Face::Front, "FLOW FRONT FACE ", grid.NROW},
      {Face::Lower, "FLOW LOWER FACE ", grid.NLAY}};
  for (const auto& [face, TEXT, cells] : directions) {
    if (cells == 1) continue;
    Cells<Real> flows = grid.cells<Real>();
    for (int n = 0; n < grid.nodes(); ++n) flows[n] = accountedFlow(package, face, n, flow);
    saveCells(TEXT, package.CBUNIT, budget.saving, flows, grid, time, units);
  }
}

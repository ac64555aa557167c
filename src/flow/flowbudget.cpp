#include "flow/flowbudget.h"

#include <algorithm>

#include "flow/flowterms.h"
#include "util/budgetrecords.h"

namespace {

// The head that draws water from the layer above: never below the top of a layer that the head can fall below.
struct HeadFromAbove {
  HeadFromAbove(const FlowPackage& package, int k, const Grid& grid, const Flow& flow)
      : HNEW(flow.HNEW.layer(k).data()), TOP(package.headLimitedByTop(k) ? grid.top(k).data() : nullptr) {}
  double operator()(int t) const { return TOP ? std::max(HNEW[t], static_cast<double>(TOP[t])) : HNEW[t]; }
  const double* HNEW;
  const Real* TOP;
};

}  // namespace

void storageBudget(const FlowPackage& package, const Grid& grid, const Time& time, const Flow& flow,
                   const BudgetSaving& saving, Budget& budget, Units& units) {
  constexpr auto TEXT = "         STORAGE";
  if (time.steady()) return budget.add(TEXT, {}, time.DELT);

  Rates rates;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const Storage storage(package, k, grid, time, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const double Q = flow.IBOUND[n] > 0 ? storage(t).at(flow.HNEW[n]) : 0;
      budget.BUFF[n] = Q;
      rates.add(Q);
    }
  }
  saveCells(TEXT, package.CBUNIT, saving, budget.BUFF, grid, time, units);
  budget.add(TEXT, rates, time.DELT);
}

void constantHeadBudget(const FlowPackage& package, const Format& heading, const Format& line, const Grid& grid,
                        const Time& time, const Flow& flow, const BudgetSaving& saving, Budget& budget, Units& units) {
  constexpr auto TEXT = "   CONSTANT HEAD";
  const FlowOutput output(package.CBUNIT, saving);
  const int plane = grid.plane(), NCOL = grid.NCOL;
  const Cells<int>& IBOUND = flow.IBOUND;
  const Cells<double>& HNEW = flow.HNEW;
  const Cells<Real>&CR = flow.CONDROW, &CC = flow.CONDCOL, &CV = flow.CONDVERT;

  budget.BUFF.fill(0);
  if (output.saveList) {
    const auto cells = std::count_if(IBOUND.all().begin(), IBOUND.all().end(), [](int status) { return status < 0; });
    UBDSV2(TEXT, package.CBUNIT, static_cast<int>(cells), grid, time, units);
  }

  Rates rates;
  bool headed = false;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const HeadFromAbove here(package, k, grid, flow), below(package, std::min(k + 1, grid.NLAY), grid, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < plane; ++t, ++n) {
      if (IBOUND[n] >= 0) continue;
      double total = 0;
      const auto face = [&](int neighbour, double conductance, double fall) {
        if (conductance == 0 || IBOUND[neighbour] == 0) return;  // no neighbour there, or one without flow
        if (IBOUND[neighbour] < 0 && !flow.CHTOCHFLAG) return;
        const double Q = fall * conductance;
        total += Q;
        if (IBOUND[neighbour] > 0) rates.add(Q);
      };
      const double h = HNEW[n];
      face(n - 1, CR[n - 1], h - HNEW[n - 1]);
      face(n + 1, CR[n], h - HNEW[n + 1]);
      face(n - NCOL, CC[n - NCOL], h - HNEW[n - NCOL]);
      face(n + NCOL, CC[n], h - HNEW[n + NCOL]);
      face(n - plane, CV[n - plane], here(t) - HNEW[n - plane]);
      face(n + plane, CV[n], h - below(t));
      budget.BUFF[n] = total;

      if (output.saveList) saveEntry(package.CBUNIT, n, total, units);
      if (!output.print) continue;
      if (!headed) units.write(units.LIST, heading, TEXT, time.KPER, time.KSTP);
      headed = true;
      const Place at = grid.place(n);
      units.write(units.LIST, line, at.layer, at.row, at.column, total);
    }
  }
  if (output.saveArray) UBUDSV(TEXT, package.CBUNIT, budget.BUFF.all(), grid, time, units);
  budget.add(TEXT, rates, time.DELT);
}

void faceFlows(const FlowPackage& package, int face, const Grid& grid, const Time& time, const Flow& flow,
               const BudgetSaving& saving, Budget& budget, Units& units) {
  struct Direction {
    const char* TEXT;
    int cells, step;  // along this direction; to the next cell
    const Cells<Real>& conductance;
  };
  const Direction directions[] = {{"FLOW RIGHT FACE ", grid.NCOL, 1, flow.CONDROW},
                                  {"FLOW FRONT FACE ", grid.NROW, grid.NCOL, flow.CONDCOL},
                                  {"FLOW LOWER FACE ", grid.NLAY, grid.plane(), flow.CONDVERT}};
  const auto& [TEXT, cells, step, conductance] = directions[face - 1];
  if (package.CBUNIT <= 0 || saving.ICBCFL == 0 || cells == 1) return;

  for (int k = 1; k <= grid.NLAY; ++k) {
    const HeadFromAbove below(package, std::min(k + 1, grid.NLAY), grid, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const bool counts = conductance[n] != 0 && (flow.CHTOCHFLAG || flow.IBOUND[n] > 0 || flow.IBOUND[n + step] > 0);
      const double next = face == 3 ? below(t) : flow.HNEW[n + step];
      budget.BUFF[n] = counts ? (flow.HNEW[n] - next) * conductance[n] : 0;
    }
  }
  saveCells(TEXT, package.CBUNIT, saving, budget.BUFF, grid, time, units);
}

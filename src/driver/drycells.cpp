#include <algorithm>
#include <vector>

#include "driver/phases.h"
#include "flow/wetting.h"
#include "stress/fhb.h"
#include "stress/ghb.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "surface/sfr.h"

namespace {

// What a package can't bring, since cells have gone dry: as much as would come if their heads stood at their bottoms.
struct Missing {
  std::vector<int> cells;
  double rate = 0;

  void add(int cell, double Q) {
    if (Q > 0) cells.push_back(cell), rate += Q;
  }
};

class DryCells {
 public:
  DryCells(const Run& r, ToldCells& told) : grid(r.grid), pass(*r.pass), units(r.units), told(told) {}

  template <class Entry>
  void tell(const StressList<Entry>& list) const {
    Missing missing;
    for (const Entry& e : list.active)
      if (isDry(e.cell)) missing.add(e.cell, inflow(e, grid.bottomOf(e.cell)).at(grid.bottomOf(e.cell)));
    tell(list.texts.package, missing);
  }

  template <class Package>
  void tellAreal(std::string_view type, const Package& package) const {
    Missing missing;
    for (int spot = 0; spot < grid.plane(); ++spot) {
      const int cell = cellBelow(spot, package);
      if (isDry(cell)) missing.add(cell, inflow(package, spot, grid.bottomOf(cell)).at(grid.bottomOf(cell)));
    }
    tell(type, missing);
  }

  void tell(const Fhb& fhb) const {
    Missing missing;
    for (const Fhb::Cell& c : fhb.flows.cells)
      if (isDry(c.cell)) missing.add(c.cell, c.value);
    tell("FHB", missing);
  }

  // What can't leave a stream runs on in it.
  template <class Reaches, class CellOf>
  void tellStreams(std::string_view type, const Reaches& reaches, CellOf cellOf) const {
    Missing missing;
    for (const auto& reach : reaches)
      if (isDry(cellOf(reach)) && reach.conductance > 0) missing.add(cellOf(reach), reach.inflow);
    missing.rate = 0;
    tell(type, missing);
  }

  // A dry cell conducts nothing, and only a wettable one comes back. So water that stands in the layer above it can't seep down to
  // a water table below, as it would if one layer took the place of the two; and water around it that stands higher can't flow into it,
  // nor reach a spring there.
  void tellCutOffWater() const {
    const int layer = grid.plane();
    std::vector<int> above, around;
    for (int n = 0; n < grid.nodes(); ++n) {
      if (!isDry(n)) continue;
      if (!pass.flowPackage->canBecomeWet(n) && waterEnters(n, grid, pass.flow)) around.push_back(n);
      int next = n;
      while (isDry(next)) next += layer;
      if (next >= grid.nodes() || pass.flow.IBOUND[next] == 0) continue;
      if (n >= layer && pass.flow.IBOUND[n - layer] != 0) above.push_back(n);
    }
    tellMore(above, told.above, "DRY CELLS THAT CUT OFF THE WATER ABOVE THEM FROM THAT BELOW", "ONE LAYER IN PLACE OF TWO LETS IT PASS");
    tellMore(around, told.around, "DRY CELLS INTO WHICH THE WATER AROUND THEM WOULD FLOW", "A WETTABLE LAYER LETS IT IN");
  }

 private:
  bool isDry(int cell) const { return cell >= 0 && cell < grid.nodes() && pass.flow.IBOUND[cell] == 0 && !pass.noFlow[cell]; }

  // Where all of a column is dry, its highest cell that once had water.
  int cellBelow(int spot, const ArealPackage& package) const {
    int cell = package.cell(spot, grid, pass.flow.IBOUND);
    if (package.OPTION != 3 || cell < grid.nodes() || (!package.underLake.empty() && package.underLake[spot])) return cell;
    for (cell = spot; cell < grid.nodes() && pass.noFlow[cell];) cell += grid.plane();
    return cell;
  }

  void tell(std::string_view type, Missing& missing) const {
    auto& cells = missing.cells;
    if (cells.empty()) return;
    const Place p = grid.place(cells.front());
    std::ranges::sort(cells);
    cells.erase(std::unique(cells.begin(), cells.end()), cells.end());
    const auto& water = pass.budget.water;
    const auto same = std::ranges::find(water, type, &OutsideWater::type);
    const double all = missing.rate + (same == water.end() ? 0 : same->rates().in), part = all > 0 ? missing.rate / all : 0;
    ToldCells::Lost& known = told.lost[type];
    if (cells.size() <= known.cells && part <= known.part + 0.01) return;
    known = {std::max(cells.size(), known.cells), std::max(part, known.part)};
    units.warn(units.LIST, "('DRY OR CUT-OFF CELLS THAT GET NO WATER FROM ',A,':',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,"
                           "', COLUMN',I6)"_f, type,
               cells.size(), p.layer, p.row, p.column);
    if (missing.rate == 0) return;
    units.write(units.LIST, "(' A RATE OF',1P,G13.5,' IS LOST,',0P,F6.1,' PERCENT OF ALL')"_f, missing.rate, 100 * part);
  }

  void tellMore(const std::vector<int>& cells, std::size_t& most, std::string_view what, std::string_view remedy) const {
    if (cells.size() <= most) return;
    most = cells.size();
    const Place p = grid.place(cells.front());
    units.warn(units.LIST, "(A,':',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6,/,1X,A)"_f, what, cells.size(),
               p.layer, p.row, p.column, remedy);
  }

  const Grid& grid;
  const Pass& pass;
  Units& units;
  ToldCells& told;
};

}  // namespace

void tellDryCells(const Run& r, ToldCells& told) {
  const Pass& p = *r.pass;
  const DryCells dry(r, told);
  if (p.riv) dry.tell(*p.riv);
  if (p.ghb) dry.tell(*p.ghb);
  if (p.rch) dry.tellAreal("RCH", *p.rch);
  if (p.fhb) dry.tell(*p.fhb);
  if (p.res) dry.tellAreal("RES", *p.res);
  if (p.str) dry.tellStreams("STR", p.str->active, [](const StreamReach& reach) { return reach.cell; });
  if (p.sfr) dry.tellStreams("SFR", p.sfr->reaches, [](const Sfr::Reach& reach) { return reach.ground; });
  dry.tellCutOffWater();
}

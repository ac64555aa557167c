#include "driver/regions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

namespace {

constexpr int HIGHEST = 1024;  // depths above the land: what doesn't answer below that never will
// Of a sum, as a part of what it is made of: what goes in and out was read with these digits.
constexpr double ROUNDING = std::max(1e-9, 10. * std::numeric_limits<Real>::epsilon());

struct Region {
  std::vector<int> cells;
  bool given = false;              // it has a neighbour with a given head
  double inflow = 0, largest = 0;  // what comes in at the heads of now; the sum of all it is made of
  double outlets = 0;              // by how much less comes in when all heads are higher by 1
  int holder = -1;                 // the cell that most of it depends on, of those without a level that cells share
  double depth = 0;                // the largest distance from the land down to the bottom of a cell
};

double land(int n, const Grid& grid) { return grid.top(1)[static_cast<std::size_t>(n % grid.plane())]; }

// What the levels that cells share hold of each cell: no more than the differences between their heads.
struct Levels {
  Cells<double> held;  // empty without any
  std::vector<std::pair<int, std::size_t>> ofCells;  // cells and their levels, in the order of the cells
  std::vector<char> seen;  // by level: all of its cells belong to a region
};
Levels levelsOf(const Grid& grid, const Flow& flow) {
  Levels levels;
  if (flow.levels.empty()) return levels;
  levels.held = grid.cells<double>();
  levels.seen.resize(flow.levels.size());
  for (std::size_t m = 0, i = 0; i < flow.levels.size(); ++i) {
    const SharedLevel& level = flow.levels[i];
    double sum = 0;
    for (std::size_t k = m; k < level.end; ++k) sum += flow.members[k].conductance;
    for (; m < level.end; ++m) {
      const auto& [cell, conductance] = flow.members[m];
      levels.held[cell] += conductance * sum / level.stiffness;
      levels.ofCells.emplace_back(cell, i);
    }
  }
  std::ranges::sort(levels.ofCells);
  return levels;
}

// The region of a cell; `seen` gets all that belong to it. Water moves through a lake or a well, too.
Region regionOf(int first, Levels& levels, Cells<char>& seen, const Grid& grid, const Flow& flow) {
  Region region{.cells = {first}};
  double most = 0;
  seen[first] = true;
  const auto add = [&](int m) {
    if (flow.IBOUND[m] <= 0 || std::exchange(seen[m], true)) return;
    region.cells.push_back(m);
  };
  const auto addThoseThatShare = [&](int n) {
    auto of = std::ranges::lower_bound(levels.ofCells, n, {}, &std::pair<int, std::size_t>::first);
    for (; of != levels.ofCells.end() && of->first == n; ++of) {
      const std::size_t level = of->second;
      if (std::exchange(levels.seen[level], true)) continue;
      for (std::size_t m = level == 0 ? 0 : flow.levels[level - 1].end; m < flow.levels[level].end; ++m) add(flow.members[m].cell);
    }
  };
  const int row = grid.NCOL, layer = grid.plane();
  for (std::size_t i = 0; i < region.cells.size(); ++i) {
    const int n = region.cells[i];
    const auto visit = [&](int m, Real conductance) {
      if (conductance == 0) return;
      if (flow.IBOUND[m] < 0) region.given = true;
      add(m);
    };
    visit(n - 1, flow.CONDROW[n - 1]), visit(n + 1, flow.CONDROW[n]);
    visit(n - row, flow.CONDCOL[n - row]), visit(n + row, flow.CONDCOL[n]);
    visit(n - layer, flow.CONDVERT[n - layer]), visit(n + layer, flow.CONDVERT[n]);
    if (!levels.held.empty() && levels.held[n] != 0) addThoseThatShare(n);
    const double byHead = flow.HCOEF[n] * flow.HNEW[n];
    region.inflow += byHead - flow.RIGHTSIDE[n], region.largest += std::abs(byHead) + std::abs(flow.RIGHTSIDE[n]);
    region.outlets -= flow.HCOEF[n];
    if (-flow.HCOEF[n] > most && (levels.held.empty() || levels.held[n] == 0)) most = -flow.HCOEF[n], region.holder = n;
    region.depth = std::max(region.depth, land(n, grid) - grid.bottomOf(n));
  }
  return region;
}

// Dry cells beside the region can become wet and let its water out.
bool mayFindOutlet(const Region& region, const FlowPackage& package, const Flow& flow) {
  const int row = package.grid.NCOL, layer = package.grid.plane(), nodes = package.grid.nodes();
  const auto canOpen = [&](int m) { return m >= 0 && m < nodes && flow.IBOUND[m] == 0 && package.canBecomeWet(m); };
  return std::ranges::any_of(region.cells, [&](int n) {
    return canOpen(n - 1) || canOpen(n + 1) || canOpen(n - row) || canOpen(n + row) || canOpen(n - layer) || canOpen(n + layer);
  });
}

void takeOut(const std::vector<Region>& sealed, std::set<int>& told, const Grid& grid, Flow& flow, Units& units) {
  for (const Region& region : sealed) {
    const Place at = grid.place(region.cells.front());
    const auto known = told.size();
    told.insert(region.cells.begin(), region.cells.end());
    if (told.size() > known)
      units.warn(units.LIST, "('CELLS FROM WHICH NO WATER CAN FLOW OUT:',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6,/,"
                             "' THEY BECOME NO-FLOW CELLS, AND A RATE OF',1P,G13.5,' FROM OUTSIDE IS LEFT OUT')"_f,
                 region.cells.size(), at.layer, at.row, at.column, region.inflow);
    for (const int n : region.cells) flow.takeOut(n, flow.HNOFLO);
  }
}

}  // namespace

bool moveUnheld(Regions& regions, const FlowPackage& package, Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  int active = 0;
  std::uint64_t which = 1;  // as many can fall dry as become wet
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0) ++active, which += (n + 1ULL) * (n + 1ULL) * 0x9E3779B97F4A7C15ULL;
  const bool held = std::ranges::all_of(regions.holders, [&](int n) { return n >= 0 && flow.HCOEF[n] < 0; });
  const bool same = which == regions.active && flow.levels.size() == regions.levels && regions.above == 0;
  if (held && same) return false;
  regions.active = which;
  regions.levels = flow.levels.size();
  regions.holders.clear();
  const int above = std::exchange(regions.above, 0);

  Levels levels = levelsOf(grid, flow);
  Cells<char> seen = grid.cells<char>();
  std::vector<Region> sealed;
  std::size_t sealedCells = 0;
  bool moved = false;
  for (int first = 0; first < grid.nodes(); ++first) {
    if (flow.IBOUND[first] <= 0 || seen[first]) continue;
    Region region = regionOf(first, levels, seen, grid, flow);
    if (region.given) continue;
    if (!levels.held.empty()) {
      const double rounding = 1e-6 * region.outlets;
      for (const int n : region.cells) region.outlets -= levels.held[n];
      if (region.outlets < rounding) region.outlets = 0;
    }
    if (region.outlets > 0) regions.holders.push_back(region.holder);
    const double error = ROUNDING * region.largest;
    const bool outOfTouch = region.outlets <= 0 && region.inflow > error;
    const bool overdrawn = region.outlets == 0 && region.inflow < -error;
    if (outOfTouch && above < HIGHEST) regions.above = std::max(1, 2 * above);
    if (overdrawn) regions.active = 0;  // what answers now shows next time
    moved |= outOfTouch || overdrawn;
    for (const int n : region.cells) {
      if (outOfTouch) flow.HNEW[n] = above == HIGHEST ? land(n, grid) : std::max(flow.HNEW[n], land(n, grid) + above * region.depth);
      if (overdrawn && flow.RIGHTSIDE[n] > 0) flow.HNEW[n] = std::min<double>(flow.HNEW[n], grid.bottomOf(n) - 1);
    }
    if (!outOfTouch || above < HIGHEST || mayFindOutlet(region, package, flow)) continue;
    sealedCells += region.cells.size();
    sealed.push_back(std::move(region));
  }
  if (sealedCells < static_cast<std::size_t>(active)) takeOut(sealed, regions.sealed, grid, flow, units);
  return moved;
}

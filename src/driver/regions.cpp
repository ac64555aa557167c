#include "driver/regions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace {

constexpr int HIGHEST = 1024;  // depths above the land: what doesn't answer below that never will
// Of a sum, as a part of what it is made of: what goes in and out was read with these digits.
constexpr double ROUNDING = std::max(1e-9, 10. * std::numeric_limits<Real>::epsilon());

struct Region {
  std::vector<int> cells;
  bool given = false;              // the head of one is given
  double inflow = 0, largest = 0;  // what comes in at the heads of now; the sum of all it is made of
  double byHead = 0, byLevels = 0; // how much less comes in when all heads are higher by 1; and what of that ends when levels follow
  int holder = -1;                 // the cell that most of it depends on, of those without such a level
  double depth = 0;                // the largest distance from the land down to the bottom of a cell

  bool answers() const { return byHead - byLevels > 1e-6 * byHead; }
};

double land(int n, const Grid& grid) { return grid.top(1)[static_cast<std::size_t>(n % grid.plane())]; }

// Cells that water can move between are joined.
class Joined {
 public:
  explicit Joined(int nodes) : lower(static_cast<std::size_t>(nodes)) { std::iota(lower.begin(), lower.end(), 0); }
  int first(int n) {  // of all that are joined with it
    while (lower[n] != n) n = lower[n] = lower[lower[n]];
    return n;
  }
  void join(int n, int m) {
    n = first(n), m = first(m);
    lower[std::max(n, m)] = std::min(n, m);
  }

 private:
  std::vector<int> lower;  // one of them; the first has itself
};

// By their first cells. Water moves through a lake or a well, too.
std::map<int, Region> findRegions(const Grid& grid, const Flow& flow) {
  Joined joined(grid.nodes());
  for (const Face face : FACES)
    for (int n = 0, m = stepTo(face, grid); m < grid.nodes(); ++n, ++m)
      if (conductances(face, flow)[n] != 0) joined.join(n, m);
  std::map<int, double> byLevel;
  forLevels(flow, [](int) { return 1; }, [&](const SharedLevel& level, auto cells, double sum) {
    for (const auto& [n, C] : cells) byLevel[n] += C * sum / level.stiffness, joined.join(n, cells.front().cell);
  });

  std::map<int, Region> regions;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] == 0) continue;
    Region& region = regions[joined.first(n)];
    if (flow.IBOUND[n] < 0) region.given = true;
    if (region.given) continue;
    region.cells.push_back(n);
    const double Q = flow.HCOEF[n] * flow.HNEW[n];
    region.inflow += Q - flow.RIGHTSIDE[n], region.largest += std::abs(Q) + std::abs(flow.RIGHTSIDE[n]);
    region.byHead -= flow.HCOEF[n];
    if (const auto level = byLevel.find(n); level != byLevel.end()) region.byLevels += level->second;
    else if (flow.HCOEF[n] < 0 && (region.holder < 0 || flow.HCOEF[n] < flow.HCOEF[region.holder])) region.holder = n;
    region.depth = std::max(region.depth, land(n, grid) - grid.bottomOf(n));
  }
  return regions;
}

// Dry cells beside the region can become wet and let its water out.
bool mayFindOutlet(const Region& region, const FlowPackage& package, const Flow& flow) {
  const int row = package.grid.NCOL, layer = package.grid.plane(), nodes = package.grid.nodes();
  const auto canOpen = [&](int m) { return m >= 0 && m < nodes && flow.IBOUND[m] == 0 && package.canBecomeWet(m); };
  return std::ranges::any_of(region.cells, [&](int n) {
    return canOpen(n - 1) || canOpen(n + 1) || canOpen(n - row) || canOpen(n + row) || canOpen(n - layer) || canOpen(n + layer);
  });
}

}  // namespace

bool moveUnheld(Regions& regions, const FlowPackage& package, Flow& flow) {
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

  std::vector<Region> sealed;
  std::size_t sealedCells = 0;
  bool moved = false;
  for (auto& [first, region] : findRegions(grid, flow)) {
    if (region.given) continue;
    if (region.answers()) regions.holders.push_back(region.holder);
    const double error = ROUNDING * region.largest;
    const bool outOfTouch = !region.answers() && region.inflow > error;
    const bool overdrawn = !region.answers() && region.inflow < -error;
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
  if (sealedCells == static_cast<std::size_t>(active)) return moved;
  for (const Region& region : sealed) {
    for (const int n : region.cells) flow.takeOut(n, flow.HNOFLO), regions.sealed.erase(n);
    regions.sealed[region.cells.front()] = {region.cells.size(), region.inflow};
  }
  return moved;
}

void tellSealed(const Regions& regions, const Grid& grid, const Flow& flow, Units& units) {
  for (const auto& [first, region] : regions.sealed) {
    if (flow.IBOUND[first] != 0) continue;
    const Place at = grid.place(first);
    units.warn(units.LIST, "('CELLS FROM WHICH NO WATER CAN FLOW OUT:',I8,'. THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6,/,"
                           "' THEY BECOME NO-FLOW CELLS, AND A RATE OF',1P,G13.5,' FROM OUTSIDE IS LEFT OUT')"_f,
               region.cells, at.layer, at.row, at.column, region.inflow);
  }
}

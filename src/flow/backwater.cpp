#include "flow/backwater.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "flow/wetting.h"

namespace {

constexpr double STEEP = 0.1;  // fall of the head to the next cell, as a part of the water's thickness
constexpr double FILM = 1e-3;  // water that may end where none comes from outside, as a part of the cell's height

struct Flows {
  double rate, byHead;
};

// The steep cells of a layer with nothing below them. Cells have their numbers in the layer, from 0.
class Slopes {
 public:
  Slopes(int layer, const FlowPackage& package, const Cells<double>& before, Flow& flow);
  bool any() const;
  void follow();

 private:
  struct Cell {
    double solved;        // head, as the solver has it
    double more;          // water from above that the solver didn't know of
    double K;             // conductivity; 0 where nobody asked yet
    double was, now;      // transmissivity that the solver had, and that of the new head
    unsigned char lower;  // steep neighbors that are to come first
    bool steep;
  };
  struct Way {  // from a cell to a lower neighbor
    int to;              // -1: up into the next layer
    double solved;       // flow, as the solver has it
    double conductance;  // of a way up; else per unit of what both transmissivities conduct one after the other
    double level, T;     // head and transmissivity at its end
    Flows at(double h, double from, double fromByHead) const;  // flow for a head and the transmissivity that belongs to it
  };
  struct Ways {
    std::array<Way, 5> all;
    int count = 0;
    const Way* begin() const { return all.data(); }
    const Way* end() const { return all.data() + count; }
  };

  template <class Visit>
  void forNeighbors(int t, Visit visit) const {  // those that water flows to or comes from
    const auto ask = [&](int m, double conductance) {
      if (conductance != 0) visit(m, conductance);
    };
    ask(t - 1, toColumn[t - 1]), ask(t + 1, toColumn[t]);
    ask(t - NCOL, toRow[t - NCOL]), ask(t + NCOL, toRow[t]);
  }
  bool isSteep(int t) const;
  void sort();
  Ways waysFrom(int t) const;
  void findHead(int t);
  void partWater(int t);

  double solved(int t) const { return cells[t].steep ? cells[t].solved : HNEW[t]; }
  double height(int t) const { return double{TOP[t]} - BOT[t]; }
  double fullAt(int t) const { return hasTop ? double{TOP[t]} : INFINITY; }
  double transmissivity(int t, double h) const {
    return cells[t].K * std::max(std::min(h, fullAt(t)) - BOT[t], THINNEST_FILM * height(t));
  }
  void look(int t);

  const FlowPackage& package;
  const int NCOL, plane, first;  // the layer's first cell
  const bool hasTop;             // its water can be no thicker than the cell
  const Real *const TOP, *const BOT, *const toColumn, *const toRow, *const toUpper, *const toLower;
  const Real *const HCOEF, *const RIGHTSIDE;
  const int* const IBOUND;
  const double* const before;
  double* const HNEW;
  Zeros<Cell> cells;
  std::vector<int> order;  // the steep cells, each after its lower neighbors
};

Slopes::Slopes(int k, const FlowPackage& package, const Cells<double>& heads, Flow& flow)
    : package(package), NCOL(package.grid.NCOL), plane(package.grid.plane()), first(package.grid.cell(1, 1, k)),
      hasTop(package.headLimitedByTop(k)), TOP(package.grid.top(k).data()), BOT(package.grid.bottom(k).data()),
      toColumn(flow.CONDROW.data() + first), toRow(flow.CONDCOL.data() + first), toUpper(flow.CONDVERT.data() + first - plane),
      toLower(flow.CONDVERT.data() + first), HCOEF(flow.HCOEF.data() + first), RIGHTSIDE(flow.RIGHTSIDE.data() + first),
      IBOUND(flow.IBOUND.data() + first), before(heads.data() + first), HNEW(flow.HNEW.data() + first) {}

bool Slopes::isSteep(int t) const {
  if (IBOUND[t] <= 0 || toLower[t] != 0) return false;
  const double h = HNEW[t], little = STEEP * std::max(0., std::min(h, before[t]) - BOT[t]);
  bool steep = false;
  forNeighbors(t, [&](int m, double) { steep |= std::abs(HNEW[m] - h) > little; });
  return steep;
}

bool Slopes::any() const {
  for (int t = 0; t < plane; ++t)
    if (isSteep(t)) return true;
  return false;
}

void Slopes::sort() {
  std::vector<int> steep;
  for (int t = 0; t < plane; ++t)
    if (isSteep(t)) steep.push_back(t);
  if (steep.empty()) return;
  cells.resize(static_cast<std::size_t>(plane));
  for (const int t : steep) cells[t].steep = true, cells[t].solved = HNEW[t];
  order.reserve(steep.size());
  for (const int t : steep) {
    Cell& x = cells[t];
    look(t);
    forNeighbors(t, [&](int m, double) { look(m), x.lower += cells[m].steep && cells[m].solved < x.solved; });
    if (x.lower == 0) order.push_back(t);
  }
  for (std::size_t i = 0; i < order.size(); ++i) {
    const int t = order[i];
    forNeighbors(t, [&](int m, double) {
      if (cells[m].steep && cells[m].solved > cells[t].solved && --cells[m].lower == 0) order.push_back(m);
    });
  }
}

void Slopes::look(int t) {
  Cell& x = cells[t];
  if (x.K != 0) return;
  const auto K = package.conductivity(first + t);
  x.K = K && K->alongRow > 0 ? K->alongRow : 1;
  x.was = transmissivity(t, before[t]), x.now = transmissivity(t, HNEW[t]);
}

Slopes::Ways Slopes::waysFrom(int t) const {
  Ways ways;
  const double from = cells[t].solved, T = cells[t].was;
  forNeighbors(t, [&](int m, double C) {
    const double level = solved(m);
    if (level >= from) return;
    const Cell& lower = cells[m];
    ways.all[ways.count++] = {m, C * (from - level), C * (T + lower.was) / (T * lower.was), HNEW[m], lower.now};
  });
  const double C = toUpper[t];
  if (C == 0) return ways;
  const int upper = t - plane;
  const double hung = std::max(0., fullAt(t) - before[t]), q = C * (from - HNEW[upper] + hung);  // see limitLeakage
  if (q > 0) ways.all[ways.count++] = {-1, q, C, std::max<double>(HNEW[upper], package.grid.bottomOf(first + upper)) - hung, 0};
  return ways;
}

Flows Slopes::Way::at(double h, double from, double fromByHead) const {
  const double fall = h - level;
  if (to < 0) return {conductance * fall, conductance};
  const double part = T / (from + T), C = conductance * from * part;
  return {C * fall, C + conductance * part * part * fromByHead * fall};
}

void Slopes::findHead(int t) {
  Cell& x = cells[t];
  const Ways ways = waysFrom(t);
  const double slope = -HCOEF[t], bottom = BOT[t], top = TOP[t];
  if (ways.count == 0 && slope == 0) {  // rain runs into a hollow and doesn't leave it: the solver isn't there yet
    if (RIGHTSIDE[t] <= 0 && x.solved <= bottom) HNEW[t] = before[t];
    return;
  }
  double out = 0;
  for (const Way& way : ways) out += way.solved;
  // Less water than was to leave it, and a well would have to empty the cell, though it would draw more from its neighbors then.
  const double wanted = slope * x.solved + out + (ways.count == 0 ? 0 : std::max(x.more, -out));
  const double size = std::abs(slope * x.solved) + out;
  const double full = fullAt(t), K = x.K;
  const auto surplus = [&](double h) {
    Flows sum{slope * h - wanted, slope};
    for (const Way& way : ways) {
      const Flows q = way.at(h, K * (std::min(h, full) - bottom), h < full ? K : 0);
      sum.rate += q.rate, sum.byHead += q.byHead;
    }
    return sum;
  };
  double low = bottom + 2 * THINNEST_FILM * height(t), high = std::max(x.solved, top), h = std::clamp(HNEW[t], low, high);
  if (surplus(low).rate >= 0)
    h = std::min(HNEW[t], low);
  else if (surplus(high).rate <= 0)
    h = high;
  else
    for (int i = 0; i < 50; ++i) {
      const Flows s = surplus(h);
      if (std::abs(s.rate) <= 1e-9 * size) break;
      (s.rate < 0 ? low : high) = h;
      const double next = h - s.rate / s.byHead;
      h = next > low && next < high ? next : (low + high) / 2;
    }
  const bool ends = x.solved < bottom && h < before[t] && h - bottom < FILM * height(t);
  const bool getsWater = -slope * x.solved > RIGHTSIDE[t] || toUpper[t] != 0;
  if (ends && !getsWater) return;
  HNEW[t] = h;
  x.now = transmissivity(t, h);
}

void Slopes::partWater(int t) {
  const Cell& x = cells[t];
  const Ways ways = waysFrom(t);
  std::array<double, 5> parts;
  const double h = HNEW[t], thickness = x.now / x.K;
  double sum = 0, total = x.more + HCOEF[t] * (h - x.solved);
  for (int i = 0; i < ways.count; ++i) {
    const Way& way = ways.all[i];
    const double ground = way.to < 0 ? 0 : std::clamp((h - way.level) / thickness - 1, 0., 1.);
    parts[i] = (1 - ground) * way.solved + ground * way.at(h, x.now, 0).rate;
    sum += parts[i], total += way.solved;
  }
  if (sum <= 0) return;
  for (int i = 0; i < ways.count; ++i)
    if (const Way& way = ways.all[i]; way.to >= 0) cells[way.to].more += parts[i] * std::max(0., total) / sum - way.solved;
}

void Slopes::follow() {
  sort();
  for (const int t : order) findHead(t);
  for (std::size_t i = order.size(); i-- > 0;) partWater(order[i]);
  for (const int t : order) findHead(t);
}

template <class Use>
void forLayers(const FlowPackage& package, Use use) {
  for (int k = 1; k <= package.grid.NLAY; ++k)
    if (package.LAYFLOWTYPE(k) && package.hasHarmonicMean(k)) use(k);
}

}  // namespace

void followSlopes(const FlowPackage& package, const Cells<double>& before, Flow& flow) {
  forLayers(package, [&](int k) { Slopes(k, package, before, flow).follow(); });
}

bool hasSlopes(const FlowPackage& package, Flow& flow) {
  bool any = false;
  forLayers(package, [&](int k) { any = any || Slopes(k, package, flow.HNEW, flow).any(); });
  return any;
}

void fillDryColumns(const FlowPackage& package, Flow& flow) {
  const Grid& grid = package.grid;
  const auto land = grid.top(1);
  std::vector<char> wet(land.size());
  for (int n = 0; n < grid.nodes(); ++n) {
    const bool canBeDry = flow.IBOUND[n] > 0 && package.LAYFLOWTYPE(grid.layerOf(n));
    if (flow.IBOUND[n] != 0 && (!canBeDry || flow.HNEW[n] > grid.bottomOf(n))) wet[n % grid.plane()] = true;
  }
  for (int n = 0; n < grid.nodes(); ++n)
    if (flow.IBOUND[n] > 0 && !wet[n % grid.plane()]) flow.HNEW[n] = land[n % grid.plane()];
}

#include "flow/backwater.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "flow/interblock.h"
#include "flow/wetting.h"

namespace {

constexpr double STEEP = 0.1;  // fall of the head to the next cell, as a part of the water's thickness
constexpr double FILM = 1e-3;  // water that may end where none comes from outside, as a part of the cell's height

struct Flows {
  double rate, byHead;
};

// What two transmissivities conduct together, but for widths and lengths, and what that changes with the first.
Flows conducted(Mean mean, double a, double b) {
  if (mean == Mean::Logarithmic) return {logarithmicMean(a, b), logarithmicMeanByFirst(a, b)};
  const double part = b / (a + b);
  return {a * part, part * part};
}

// The head between two others at which a cell has no surplus, but for an error. The upper one where it never has any, and nothing
// where it always has.
template <class Surplus, class IsClose>
std::optional<double> findBalance(Surplus surplus, double error, double h, double low, double high, IsClose isClose) {
  for (int i = 0; i < 50; ++i) {
    const Flows s = surplus(h);
    if (std::abs(s.rate) <= error) break;
    (s.rate < 0 ? low : high) = h;
    const double next = h - s.rate / s.byHead;
    if (next > low && next < high) {
      if (isClose(std::exchange(h, next), next)) break;
    } else if (s.rate < 0 && surplus(high).rate <= 0) {
      return high;
    } else if (s.rate > 0 && surplus(low).rate >= 0) {
      return std::nullopt;
    } else {
      h = (low + high) / 2;
    }
  }
  return h;
}

}  // namespace

// A layer. Cells have their numbers in it, from 0.
class Slopes::Layer {
 public:
  Layer(int layer, const FlowPackage& package, const Cells<double>& before, Flow& flow);
  bool hasSteep() const;
  void findHeads(Slopes& slopes);  // with its arrays

 private:
  struct Way {  // from a cell to a lower neighbor
    int to;              // -1: up into the next layer
    double solved;       // flow, as the solver has it
    double conductance;  // of a way up; else per unit of what both transmissivities conduct together
    double level, T;     // head and transmissivity at its end
    Flows at(double h, double from, double fromByHead, Mean mean) const;  // flow for a head and the transmissivity that belongs to it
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
  bool isGentle(int first, int end) const;
  bool isSteep(int t) const;
  template <class Visit>
  void forSteep(Visit visit) const {
    constexpr int STRETCH = 64;  // most ground is gentle, and so many cells are passed over at once
    for (int first = 0; first < plane; first += STRETCH) {
      const int end = std::min(first + STRETCH, plane);
      if (isGentle(first, end)) continue;
      for (int t = first; t < end; ++t)
        if (isSteep(t)) visit(t);
    }
  }
  void look(int t);
  void climb(const std::vector<int>& steep, std::vector<int>& order, std::vector<int>& ready);
  Ways waysFrom(int t);
  void findHead(int t, double guess, double accuracy);  // a part of the water's thickness
  void partWater(int t);

  double height(int t) const { return double{TOP[t]} - BOT[t]; }
  double fullAt(int t) const { return hasTop ? double{TOP[t]} : INFINITY; }
  double transmissivity(int t, double K, double h) const {
    return K * std::max(std::min(h, fullAt(t)) - BOT[t], THINNEST_FILM * height(t));
  }

  const FlowPackage& package;
  const int NCOL, plane, first;  // the layer's first cell
  const bool hasTop;             // its water can be no thicker than the cell
  const Mean mean;
  const Real *const TOP, *const BOT, *const toColumn, *const toRow, *const toUpper, *const toLower;
  const Real *const HCOEF, *const RIGHTSIDE;
  const int* const IBOUND;
  const double* const before;
  double* const HNEW;
  Cell* cells = nullptr;  // those of Slopes
  unsigned char* waiting = nullptr;
};

Slopes::Layer::Layer(int k, const FlowPackage& package, const Cells<double>& heads, Flow& flow)
    : package(package), NCOL(package.grid.NCOL), plane(package.grid.plane()), first(package.grid.cell(1, 1, k)),
      hasTop(package.headLimitedByTop(k)), mean(package.meanOf(k)), TOP(package.grid.top(k).data()), BOT(package.grid.bottom(k).data()),
      toColumn(flow.CONDROW.data() + first), toRow(flow.CONDCOL.data() + first), toUpper(flow.CONDVERT.data() + first - plane),
      toLower(flow.CONDVERT.data() + first), HCOEF(flow.HCOEF.data() + first), RIGHTSIDE(flow.RIGHTSIDE.data() + first),
      IBOUND(flow.IBOUND.data() + first), before(heads.data() + first), HNEW(flow.HNEW.data() + first) {}

// No head falls by much between these cells and those around them, whether water flows there or not.
bool Slopes::Layer::isGentle(int from, int end) const {
  double falls = 0;
  for (int t = from; t < end; ++t) {
    const double h = HNEW[t], thickness = std::min(h, before[t]) - BOT[t];
    const double alongRow = std::max(std::abs(HNEW[t - 1] - h), std::abs(HNEW[t + 1] - h));
    const double alongColumn = std::max(std::abs(HNEW[t - NCOL] - h), std::abs(HNEW[t + NCOL] - h));
    const double fall = std::max(alongRow, alongColumn);
    falls += fall > STEEP * thickness ? fall : 0;
  }
  return falls == 0;
}

bool Slopes::Layer::isSteep(int t) const {
  const double h = HNEW[t], little = STEEP * std::max(0., std::min(h, before[t]) - BOT[t]);
  const auto falls = [&](int m) { return std::abs(HNEW[m] - h) > little; };
  if (!(falls(t - 1) | falls(t + 1) | falls(t - NCOL) | falls(t + NCOL))) return false;
  if (IBOUND[t] <= 0 || toLower[t] != 0) return false;
  bool steep = false;
  forNeighbors(t, [&](int m, double) { steep |= falls(m); });
  return steep;
}

bool Slopes::Layer::hasSteep() const {
  bool any = false;
  forSteep([&](int) { any = true; });
  return any;
}

void Slopes::Layer::look(int t) {
  const auto K = package.conductivity(first + t);
  const double k = K && K->alongRow > 0 ? K->alongRow : 1;
  cells[t] = {.solved = HNEW[t], .more = 0, .K = k, .was = transmissivity(t, k, before[t]), .now = transmissivity(t, k, HNEW[t])};
}

Slopes::Layer::Ways Slopes::Layer::waysFrom(int t) {
  Ways ways;
  const double from = cells[t].solved, T = cells[t].was;
  forNeighbors(t, [&](int m, double C) {
    if (waiting[m] == UNKNOWN) {
      if (HNEW[m] >= from) return;
      look(m), waiting[m] = KNOWN;
    }
    const Cell& lower = cells[m];
    if (lower.solved >= from) return;
    ways.all[ways.count++] = {m, C * (from - lower.solved), C / conducted(mean, T, lower.was).rate, HNEW[m], lower.now};
  });
  const double C = toUpper[t];
  if (C == 0) return ways;
  const int upper = t - plane;
  const double hung = std::max(0., fullAt(t) - before[t]), q = C * (from - HNEW[upper] + hung);  // see limitLeakage
  if (q > 0) ways.all[ways.count++] = {-1, q, C, std::max<double>(HNEW[upper], package.grid.bottomOf(first + upper)) - hung, 0};
  return ways;
}

Flows Slopes::Layer::Way::at(double h, double from, double fromByHead, Mean mean) const {
  const double fall = h - level;
  if (to < 0) return {conductance * fall, conductance};
  const Flows both = conducted(mean, from, T);
  return {conductance * both.rate * fall, conductance * (both.rate + both.byHead * fromByHead * fall)};
}

void Slopes::Layer::findHead(int t, double guess, double accuracy) {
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
      const Flows q = way.at(h, K * (std::min(h, full) - bottom), h < full ? K : 0, mean);
      sum.rate += q.rate, sum.byHead += q.byHead;
    }
    return sum;
  };
  const auto isClose = [&](double last, double next) {
    const double change = std::abs(next - last) / (last - bottom);  // what is left is about its square, but for a kink at the top
    return change * change <= accuracy && (next < full) == (last < full);
  };
  const double low = bottom + 2 * THINNEST_FILM * height(t), high = std::max(x.solved, top);
  const auto found = findBalance(surplus, 1e-12 * size, std::clamp(guess, low, high), low, high, isClose);
  const double h = found.value_or(std::min(HNEW[t], low));
  const bool ends = x.solved < bottom && h < before[t] && h - bottom < FILM * height(t);
  const bool getsWater = -slope * x.solved > RIGHTSIDE[t] || toUpper[t] != 0;
  if (ends && !getsWater) return;
  HNEW[t] = h;
  x.now = transmissivity(t, K, h);
}

void Slopes::Layer::partWater(int t) {
  const Cell& x = cells[t];
  const Ways ways = waysFrom(t);
  std::array<double, 5> parts;
  const double h = HNEW[t], thickness = x.now / x.K;
  double sum = 0, total = x.more + HCOEF[t] * (h - x.solved);
  for (int i = 0; i < ways.count; ++i) {
    const Way& way = ways.all[i];
    const double ground = way.to < 0 ? 0 : std::clamp((h - way.level) / thickness - 1, 0., 1.);
    parts[i] = (1 - ground) * way.solved + ground * way.at(h, x.now, 0, mean).rate;
    sum += parts[i], total += way.solved;
  }
  if (sum <= 0) return;
  for (int i = 0; i < ways.count; ++i)
    if (const Way& way = ways.all[i]; way.to >= 0) cells[way.to].more += parts[i] * std::max(0., total) / sum - way.solved;
}

// Finds the heads from the lowest cells upwards. It goes on beside the last cell while it can: what it needs is at hand there.
void Slopes::Layer::climb(const std::vector<int>& steep, std::vector<int>& order, std::vector<int>& ready) {
  for (const int lowest : steep) {
    if (waiting[lowest] != 0) continue;
    ready.push_back(lowest);
    while (!ready.empty()) {
      const int t = ready.back();
      ready.pop_back();
      order.push_back(t);
      waiting[t] = KNOWN;
      findHead(t, before[t], 1e-2);
      forNeighbors(t, [&](int m, double) {
        if (waiting[m] < KNOWN && cells[m].solved > cells[t].solved && --waiting[m] == 0) ready.push_back(m);
      });
    }
  }
}

void Slopes::Layer::findHeads(Slopes& slopes) {
  std::vector<int>&steep = slopes.steep, &order = slopes.order;
  steep.clear(), order.clear();
  forSteep([&](int t) { steep.push_back(t); });
  if (steep.empty()) return;
  slopes.cells.resize(static_cast<std::size_t>(plane));
  slopes.waiting.assign(static_cast<std::size_t>(plane), UNKNOWN);
  cells = slopes.cells.data(), waiting = slopes.waiting.data();
  for (const int t : steep) look(t), waiting[t] = 0;
  for (const int t : steep)
    forNeighbors(t, [&](int m, double) { waiting[t] += waiting[m] != UNKNOWN && HNEW[m] < HNEW[t]; });
  climb(steep, order, slopes.ready);
  for (std::size_t i = order.size(); i-- > 0;) partWater(order[i]);
  for (const int t : order) findHead(t, HNEW[t], 1e-6);
}

namespace {

template <class Use>
void forLayers(const FlowPackage& package, Use use) {
  for (int k = 1; k <= package.grid.NLAY; ++k)
    if (package.LAYFLOWTYPE(k) && package.meanOf(k) != Mean::Arithmetic) use(k);
}

}  // namespace

void Slopes::findHeads(const FlowPackage& package, const Cells<double>& before, Flow& flow) {
  forLayers(package, [&](int k) { Layer(k, package, before, flow).findHeads(*this); });
}

bool hasSlopes(const FlowPackage& package, Flow& flow) {
  bool any = false;
  forLayers(package, [&](int k) { any = any || Slopes::Layer(k, package, flow.HNEW, flow).hasSteep(); });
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

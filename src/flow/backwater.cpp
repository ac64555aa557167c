#include "flow/backwater.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "flow/wetting.h"

namespace {

constexpr double STEEP = 0.1;  // fall of the head to the next cell, as a part of the water's thickness

// What two transmissivities conduct one after the other, up to a factor, and how much more when the first is higher by 1.
double inTurn(double T, double next) { return T * next / (T + next); }
double inTurnByFirst(double T, double next) { return next / (T + next) * (next / (T + next)); }

struct Flows {
  double rate, byHead;
};

// The cells where the head falls steeply, and what is known of their neighbors.
class Slopes {
 public:
  Slopes(const FlowPackage& package, const Cells<double>& before, Flow& flow);
  void findHeads() {
    for (const int n : order) findHead(n);
  }
  void partWater() {
    for (std::size_t i = order.size(); i-- > 0;) partWater(order[i]);
  }

 private:
  struct Cell {
    double bottom, top;
    double K;         // conductivity
    double was, now;  // transmissivity that the solver had, and that of the new head; 0 where nobody asked yet
    double more;      // water that comes from above, and that the solver didn't know of
    bool steep, sorted;
    bool fed;  // water comes from outside into it or into cells above it
  };
  struct Way {  // from a cell to a lower neighbour
    int to;
    bool up;             // into the layer above
    double conductance;  // of a way up; else per unit of `inTurn`
    double level;        // head at its end
    double solved;       // flow, as the solver has it
  };
  struct Ways {
    std::array<Way, 5> all;
    int count = 0;
    const Way* begin() const { return all.data(); }
    const Way* end() const { return all.data() + count; }
  };

  template <class Visit>
  void forNeighbors(int n, Visit visit) const {  // those that water flows to or comes from
    const auto ask = [&](int m, double conductance) {
      if (conductance != 0) visit(m, conductance);
    };
    ask(n - 1, flow.CONDROW[n - 1]), ask(n + 1, flow.CONDROW[n]);
    ask(n - grid.NCOL, flow.CONDCOL[n - grid.NCOL]), ask(n + grid.NCOL, flow.CONDCOL[n]);
  }
  bool isSteep(int n, double bottom) const;
  void look(int n);
  void sort(int first);
  void feed(int n);
  Ways waysFrom(int n) const;
  Flows through(const Way& way, double h, double T, double TByHead) const;
  void findHead(int n);
  void partWater(int n);

  const FlowPackage& package;
  const Grid& grid;
  const Cells<double>& before;
  Flow& flow;
  Cells<double> solved;
  Zeros<Cell> cells;
  std::vector<int> order;  // the steep cells, each after its lower neighbours
};

Slopes::Slopes(const FlowPackage& package, const Cells<double>& before, Flow& flow)
    : package(package), grid(package.grid), before(before), flow(flow) {
  std::vector<int> steep;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k) || !package.hasHarmonicMean(k)) continue;
    const Real* BOT = grid.bottom(k).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if (flow.IBOUND[n] > 0 && flow.CONDVERT[n] == 0 && isSteep(n, BOT[t])) steep.push_back(n);
  }
  if (steep.empty()) return;
  solved = flow.HNEW;
  cells.resize(static_cast<std::size_t>(grid.nodes()));
  for (const int n : steep) {
    look(n);
    cells[n].steep = true;
    forNeighbors(n, [&](int m, double) { look(m); });
    if (flow.CONDVERT[n - grid.plane()] != 0) look(n - grid.plane());
  }
  order.reserve(steep.size());
  for (const int n : steep) sort(n);
  for (std::size_t i = order.size(); i-- > 0;) feed(order[i]);
}

// Where no water comes from outside, there is nothing to pass on but errors of the solver: such a cell may run dry.
void Slopes::feed(int n) {
  const auto getsWater = [&](int m) { return flow.IBOUND[m] < 0 || flow.HCOEF[m] * solved[m] > flow.RIGHTSIDE[m]; };
  Cell& x = cells[n];
  x.fed |= getsWater(n) || flow.CONDVERT[n - grid.plane()] != 0;
  forNeighbors(n, [&](int m, double) {
    if (solved[m] >= solved[n]) x.fed |= !cells[m].steep && getsWater(m);
  });
  forNeighbors(n, [&](int m, double) {
    if (solved[m] < solved[n]) cells[m].fed |= x.fed;
  });
}

bool Slopes::isSteep(int n, double bottom) const {
  const double h = flow.HNEW[n], little = STEEP * std::max(0., std::min(h, before[n]) - bottom);
  bool steep = false;
  forNeighbors(n, [&](int m, double) { steep |= std::abs(flow.HNEW[m] - h) > little; });
  return steep;
}

void Slopes::look(int n) {
  Cell& x = cells[n];
  if (x.was != 0) return;
  const int k = grid.layerOf(n);
  const bool follows = package.LAYFLOWTYPE(k);
  x.bottom = grid.bottomOf(n);
  x.top = follows && !package.headLimitedByTop(k) ? INFINITY : grid.topOf(n);
  const auto K = package.conductivity(n);
  x.K = K && K->alongRow > 0 ? K->alongRow : 1;
  x.was = x.now = x.K * ((follows ? std::min(before[n], x.top) : x.top) - x.bottom);
}

// Puts a cell into the order, and before it all that lie below.
void Slopes::sort(int first) {
  std::vector<int> way{first};
  while (!way.empty()) {
    const int n = way.back();
    int lower = -1;
    if (!cells[n].sorted)
      forNeighbors(n, [&](int m, double) {
        if (cells[m].steep && !cells[m].sorted && solved[m] < solved[n]) lower = m;
      });
    if (lower >= 0) {
      way.push_back(lower);
      continue;
    }
    way.pop_back();
    if (!cells[n].sorted) order.push_back(n);
    cells[n].sorted = true;
  }
}

Slopes::Ways Slopes::waysFrom(int n) const {
  Ways ways;
  const Cell& x = cells[n];
  forNeighbors(n, [&](int m, double C) {
    if (solved[m] >= solved[n]) return;
    ways.all[ways.count++] = {m, false, C / inTurn(x.was, cells[m].was), flow.HNEW[m], C * (solved[n] - solved[m])};
  });
  const int upper = n - grid.plane();
  const double C = flow.CONDVERT[upper];
  if (C == 0) return ways;
  const double hung = std::max(0., x.top - before[n]), q = C * (solved[n] - solved[upper] + hung);  // see limitLeakage
  if (q > 0) ways.all[ways.count++] = {upper, true, C, std::max(flow.HNEW[upper], cells[upper].bottom) - hung, q};
  return ways;
}

Flows Slopes::through(const Way& way, double h, double T, double TByHead) const {
  const double fall = h - way.level;
  if (way.up) return {way.conductance * fall, way.conductance};
  const double next = cells[way.to].now, C = way.conductance * inTurn(T, next);
  return {C * fall, C + way.conductance * inTurnByFirst(T, next) * TByHead * fall};
}

void Slopes::findHead(int n) {
  Cell& x = cells[n];
  if (!x.fed) return;
  const Ways ways = waysFrom(n);
  const double slope = -flow.HCOEF[n], top = grid.topOf(n), film = THINNEST_FILM * (top - x.bottom);
  if (ways.count == 0 && slope == 0) {  // rain runs into a hollow and doesn't leave it: the solver isn't there yet
    if (flow.RIGHTSIDE[n] <= 0 && solved[n] <= x.bottom) flow.HNEW[n] = before[n];
    return;
  }
  double out = 0;
  for (const Way& way : ways) out += way.solved;
  // Less water than was to leave it, and a well would have to empty the cell, though it would draw more from its neighbors then.
  const double wanted = slope * solved[n] + out + (ways.count == 0 ? 0 : std::max(x.more, -out)), size = std::abs(slope * solved[n]) + out;
  const auto surplus = [&](double h) {
    Flows sum{slope * h - wanted, slope};
    for (const Way& way : ways) {
      const Flows q = through(way, h, x.K * (std::min(h, x.top) - x.bottom), h < x.top ? x.K : 0);
      sum.rate += q.rate, sum.byHead += q.byHead;
    }
    return sum;
  };
  double low = x.bottom + 2 * film, high = std::max(solved[n], top), h = std::clamp(flow.HNEW[n], low, high);
  if (surplus(low).rate >= 0)
    h = std::min(flow.HNEW[n], low);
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
  flow.HNEW[n] = h;
  x.now = x.K * std::max(std::min(h, x.top) - x.bottom, film);
}

void Slopes::partWater(int n) {
  const Cell& x = cells[n];
  const Ways ways = waysFrom(n);
  std::array<double, 5> parts;
  double sum = 0, total = x.more + flow.HCOEF[n] * (flow.HNEW[n] - solved[n]);
  for (int i = 0; i < ways.count; ++i) {
    const Way& way = ways.all[i];
    const double fall = flow.HNEW[n] - way.level, ground = way.up ? 0 : std::clamp(fall * x.K / x.now - 1, 0., 1.);
    parts[i] = (1 - ground) * way.solved + ground * through(way, flow.HNEW[n], x.now, 0).rate;
    sum += parts[i], total += way.solved;
  }
  if (sum <= 0) return;
  for (int i = 0; i < ways.count; ++i)
    cells[ways.all[i].to].more += parts[i] * std::max(0., total) / sum - ways.all[i].solved;
}

}  // namespace

void followSlopes(const FlowPackage& package, const Cells<double>& before, Flow& flow) {
  Slopes slopes(package, before, flow);
  slopes.findHeads();
  slopes.partWater();
  slopes.findHeads();
}

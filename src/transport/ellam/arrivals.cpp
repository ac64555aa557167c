#include "transport/ellam/arrivals.h"

#include <cmath>
#include <numeric>
#include <optional>

#include "transport/ellam/field.h"

void Arrivals::add(const double* units, double* arrived) const {
  for (std::size_t from = 0; from + 1 < start.size(); ++from) {
    const double u = units[from];
    if (u == 0) continue;
    for (std::size_t i = start[from]; i < start[from + 1]; ++i) arrived[to[i]] += part[i] * u;
  }
}

namespace {

// Adds up what comes to each node, where few of them get anything.
class Sums {
 public:
  explicit Sums(const Ways& ways) : sum(static_cast<std::size_t>(ways.places())), seen(sum.size()) {}

  void add(int node, double part) {
    if (!seen[node]) nodes.push_back(node);
    seen[node] = 1;
    sum[node] += part;
  }
  void moveTo(Arrivals& arrivals) {  // as what comes from the next place; then begins anew
    for (int node : nodes) {
      arrivals.to.push_back(node);
      arrivals.part.push_back(sum[node]);
      sum[node] = 0;
      seen[node] = 0;
    }
    nodes.clear();
    arrivals.start.push_back(arrivals.to.size());
  }

 private:
  std::vector<double> sum;
  std::vector<char> seen;
  std::vector<int> nodes;
};

// ---- From the cells ----

// What leaves the cells of a layer: from each cell a few rows, one for each node that it comes to. A row tells what a
// unit of concentration brings there, for the nodes around the cell.
struct Departures {
  std::vector<std::size_t> start;  // by cell, and the end
  std::vector<int> node;
  std::vector<double> parts;

  void clear() {
    start.assign(1, 0);
    node.clear();
    parts.clear();
  }
};

class Follower {
 public:
  Follower(const Subgrid& subgrid, const Water& water, const Solute& solute, double TIMV, const Around& around,
           const Ways& ways, Points& points)
      : subgrid(subgrid), water(water), solute(solute), TIMV(TIMV), around(around), ways(ways), points(points),
        field(subgrid, water, around) {}

  void follow(int cell, Departures& all) {
    const std::size_t first = all.node.size(), size = around.size();
    if (water.IBOUND[cell] != 0) {
      moments.clear();
      const double room = water.poreVolume(cell, subgrid) * solute.RF[cell];
      points.forEach(cell, [&](TrackedPoint point, double part) {
        findCorners(point, part * room);
        shares.clear();
        ways.ELLMOVE(point, TIMV, shares);
        ways.evaltf(point, shares);
        for (const auto& [to, share] : shares) {
          double* row = rowOf(to, first, all);
          for (const Corner& c : corners) row[c.place] += share * c.w;
        }
      });
      all.parts.resize(all.node.size() * size);
      const std::span<const Field::Weight> weights = field.weights(cell);
      for (std::size_t row = first; row < all.node.size(); ++row) {
        const double* moment = &moments[(row - first) * size];
        double* parts = &all.parts[row * size];
        const double sum = std::accumulate(moment, moment + size, 0.0);
        for (std::size_t node = 0; node < size; ++node) parts[node] = sum * field.shift()[node];
        for (const auto& [point, node, w] : weights) parts[node] += moment[point] * w;
      }
    }
    all.start.push_back(all.node.size());
  }

 private:
  // The concentration of a point lies between those at eight corners of the lattice.
  void findCorners(const TrackedPoint& point, double whole) {
    std::array<double, 3> away;
    std::array<int, 3> side;
    for (Axis axis : AXES) {
      away[axis] = 2 * std::abs(point.at[axis] - 0.5);
      side[axis] = point.at[axis] > 0.5 ? 1 : -1;
    }
    for (int n = 0; n < 8; ++n) {
      const int x = n & 1, y = n >> 1 & 1, z = n >> 2;
      corners[n] = {around.at({x * side[COLUMN], y * side[ROW], z * side[LAYER]}),
                    whole * (x ? away[COLUMN] : 1 - away[COLUMN]) * (y ? away[ROW] : 1 - away[ROW]) *
                        (z ? away[LAYER] : 1 - away[LAYER])};
    }
  }

  double* rowOf(int node, std::size_t first, Departures& all) {
    std::size_t row = all.node.size();
    while (row > first && all.node[row - 1] != node) --row;
    if (row > first) return &moments[(row - 1 - first) * around.size()];
    all.node.push_back(node);
    moments.resize(moments.size() + around.size());
    return &moments[moments.size() - around.size()];
  }

  const Subgrid& subgrid;
  const Water& water;
  const Solute& solute;
  const double TIMV;
  const Around& around;
  const Ways& ways;
  Points& points;
  Field field;
  struct Corner {
    int place;
    double w;
  };
  std::array<Corner, 8> corners;
  Shares shares;
  std::vector<double> moments;  // of the rows of a cell, by points of its lattice
};

}  // namespace

// The concentration at a node counts in its own cell and in those around it. So when a layer and the next one have been
// followed, all is known of its nodes.
Arrivals ELLSUBCELL(const Subgrid& s, const Water& water, const Solute& solute, const Moves& moves,
                    const Around& around, const Ways& ways, Points& points) {
  Follower follower(s, water, solute, moves.TIMV, around, ways, points);
  std::array<Departures, 3> layers;
  Sums sums(ways);
  Arrivals arrivals;
  const auto collect = [&](int j, int i, int k) {
    for (int place = 0; place < around.size(); ++place) {
      const auto& d = around[place].d;
      const int column = j + d[COLUMN], row = i + d[ROW], layer = k + d[LAYER];
      if (column < 0 || column >= s.NSCOL || row < 0 || row >= s.NSROW || layer < 0 || layer >= s.NSLAY) continue;
      const Departures& from = layers[layer % 3];
      const std::size_t cell = row * s.NSCOL + column;
      for (std::size_t n = from.start[cell]; n < from.start[cell + 1]; ++n)
        if (const double part = from.parts[n * around.size() + around.opposite(place)]; part != 0)
          sums.add(from.node[n], part);
    }
    sums.moveTo(arrivals);
  };
  for (int k = 0; k <= s.NSLAY; ++k) {
    if (k < s.NSLAY) {
      layers[k % 3].clear();
      for (int n = 0; n < s.plane(); ++n) follower.follow(k * s.plane() + n, layers[k % 3]);
    }
    if (k == 0) continue;
    for (int i = 0; i < s.NSROW; ++i)
      for (int j = 0; j < s.NSCOL; ++j) collect(j, i, k - 1);
  }
  return arrivals;
}

// ---- With water from outside ----

namespace {

// Water that comes in all through a move. The move is divided into parts, and for the water of each part a point stands
// that sets out in its middle.
class Inflow {
 public:
  Inflow(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Solute& solute, double TIMV,
         const Ways& ways, Entering& entering)
      : subgrid(subgrid), options(options), water(water), solute(solute), TIMV(TIMV), ways(ways), sums(ways),
        entering(entering) {}

  // For what comes next into a cell: so much water. The parts are longer than the time in which it fills half of the
  // cell only when the user wants it so. Returns their length.
  double begin(int cell, double flow) {
    Q = flow;
    const double cells = Q * TIMV / (water.poreVolume(cell, subgrid) * solute.RF[cell]);
    const int wanted = cells < 500 ? static_cast<int>(2 * cells) + 1 : 1000;
    interval = TIMV / (options.refinesTime ? std::max(options.NT, wanted) : options.NT);
    entering.lost.push_back(0);
    entering.flows.push_back(flow);
    return interval;
  }

  void follow(TrackedPoint point, double part) {
    shares.clear();
    for (double T = interval / 2; T < TIMV; T += interval) {
      ways.ELLMOVE(point, T < interval ? T : interval, shares);
      ways.evaltf(point, shares);
      const double comes = part * interval, remains = comes * std::exp(-options.DECAY * T);
      const double age = options.AGER ? T * *options.AGER * Q * comes : 0;
      entering.lost.back() += remains - comes;
      entering.age += age;
      for (const auto& [to, share] : shares) {
        sums.add(to, share * remains);
        entering.aged[to] += share * age;
        entering.water[to] += share * Q * comes;
      }
    }
  }
  void finish() { sums.moveTo(entering.arrivals); }

 private:
  const Subgrid& subgrid;
  const TransportOptions& options;
  const Water& water;
  const Solute& solute;
  const double TIMV;
  const Ways& ways;
  double Q = 0, interval = 0;
  Shares shares;
  Sums sums;
  Entering& entering;
};

}  // namespace

std::vector<double> Entering::arrivingWater(std::vector<double> now) const {
  std::vector<double> all = water;
  for (std::size_t i = 0; i < now.size(); ++i) now[i] -= flows[i];
  arrivals.add(now.data(), all.data());
  return all;
}

Entering ELLCELLLOOP(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     const Solute& solute, const Sources& sources, const Moves& moves, const Ways& ways,
                     Points& points) {
  Entering entering;
  entering.aged.resize(static_cast<std::size_t>(ways.places()));
  entering.water.resize(entering.aged.size());
  Inflow inflow(subgrid, options, water, solute, moves.TIMV, ways, entering);
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (sources.SRCFLO[n] <= 0 || water.IBOUND[n] == 0) continue;
    entering.cells.push_back(n);
    inflow.begin(n, sources.SRCFLO[n]);
    points.forEach(n, [&](const TrackedPoint& point, double part) { inflow.follow(point, part); });
    inflow.finish();
  }
  for (std::size_t i = 0; i < water.boundary.size(); ++i) {
    const auto& [cell, side, flow] = water.boundary[i];
    if (flow <= 0) continue;
    entering.faces.push_back(static_cast<int>(i));
    // A point on the face stands for the water that crosses it in its part of the move.
    const double length = flow / (water.poreVolume(cell, subgrid) * solute.RF[cell]) * inflow.begin(cell, flow);
    const Axis axis = axisOf(side);
    const auto follow = [&](TrackedPoint point, double part) {
      point.size[axis] = length;
      inflow.follow(point, part);
    };
    points.forEach(cell, follow, side);
    inflow.finish();
  }
  return entering;
}

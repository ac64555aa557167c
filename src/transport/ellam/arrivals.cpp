#include "transport/ellam/arrivals.h"

#include <cmath>

#include "transport/ellam/field.h"

void Arrivals::add(const double* units, double* arrived) const {
  for (std::size_t from = 0; from + 1 < start.size(); ++from) {
    const double u = units[from];
    if (u == 0) continue;
    for (std::size_t i = start[from]; i < start[from + 1]; ++i) arrived[to[i]] += part[i] * u;
  }
}

namespace {

using Parts = std::array<int, 3>;  // of a cell, by axis

// Calls use(position) for the middle of each part of a cell.
template <class Use>
void forPoints(const Parts& parts, Use use) {
  for (int k = 0; k < parts[LAYER]; ++k)
    for (int i = 0; i < parts[ROW]; ++i)
      for (int j = 0; j < parts[COLUMN]; ++j)
        use(std::array<double, 3>{(j + 0.5) / parts[COLUMN], (i + 0.5) / parts[ROW], (k + 0.5) / parts[LAYER]});
}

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
  Follower(const Subgrid& subgrid, const TransportOptions& options, const Water& water, const Solute& solute,
           double TIMV, const Around& around, const Ways& ways)
      : subgrid(subgrid), water(water), solute(solute), TIMV(TIMV), around(around), ways(ways),
        field(subgrid, water, around) {
    forPoints({options.NSC, options.NSR, options.NSL}, [&](const std::array<double, 3>& at) {
      Point point{at, {}};
      for (int corner = 0; corner < 8; ++corner) {
        std::array<int, 3> d{};
        double w = 1;
        for (Axis axis : AXES) {
          const double away = 2 * std::abs(at[axis] - 0.5);
          if (corner >> axis & 1) d[axis] = at[axis] > 0.5 ? 1 : -1;
          w *= corner >> axis & 1 ? away : 1 - away;
        }
        point.lattice[corner] = {around.at(d), w};
      }
      points.push_back(point);
    });
  }

  void follow(int cell, Departures& all) {
    const std::size_t first = all.node.size(), size = around.size();
    if (water.IBOUND[cell] != 0) {
      moments.clear();
      for (const Point& from : points) {
        TrackedPoint point{cell, from.at};
        shares.clear();
        ways.ELLMOVE(point, TIMV, shares);
        ways.evaltf(point, shares);
        for (const auto& [node, part] : shares) {
          double* row = rowOf(node, first, all);
          for (const auto& [place, w] : from.lattice) row[place] += part * w;
        }
      }
      const double each = water.poreVolume(cell, subgrid) * solute.RF[cell] / static_cast<double>(points.size());
      all.parts.resize(all.node.size() * size);
      const std::span<const Field::Weight> weights = field.weights(cell);
      for (std::size_t row = first; row < all.node.size(); ++row)
        for (const auto& [point, node, w] : weights)
          all.parts[row * size + node] += each * moments[(row - first) * size + point] * w;
    }
    all.start.push_back(all.node.size());
  }

 private:
  // A tracked point, and how its concentration lies between eight points of the lattice.
  struct Point {
    std::array<double, 3> at;
    struct Corner {
      int place;
      double w;
    };
    std::array<Corner, 8> lattice;
  };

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
  Field field;
  std::vector<Point> points;
  Shares shares;
  std::vector<double> moments;  // of the rows of a cell, by points of its lattice
};

}  // namespace

// The concentration at a node counts in its own cell and in those around it. So when a layer and the next one have been
// followed, all is known of its nodes.
Arrivals ELLSUBCELL(const Subgrid& s, const TransportOptions& options, const Water& water, const Solute& solute,
                    const Moves& moves, const Around& around, const Ways& ways) {
  Follower follower(s, options, water, solute, moves.TIMV, around, ways);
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

// Follows points from which water spreads all the time. For the water that comes in each of NT parts of a move one of them
// stands, which sets out in the middle of that part.
class Inflow {
 public:
  Inflow(const TransportOptions& options, const Moves& moves, const Ways& ways, Entering& entering)
      : options(options), interval(moves.TIMV / options.NT), ways(ways), sums(ways), entering(entering) {}

  void follow(TrackedPoint point, double part, double Q) {
    shares.clear();
    for (int n = 0; n < options.NT; ++n) {
      ways.ELLMOVE(point, n == 0 ? interval / 2 : interval, shares);
      ways.evaltf(point, shares);
      const double T = (n + 0.5) * interval, solute = part * interval * std::exp(-options.DECAY * T);
      const double water = part * interval * Q, age = options.AGER ? T * *options.AGER * water : 0;
      entering.age += age;
      for (const auto& [to, share] : shares) {
        sums.add(to, share * solute);
        entering.aged[to] += share * age;
        entering.water[to] += share * water;
      }
    }
  }
  void finish() { sums.moveTo(entering.arrivals); }

 private:
  const TransportOptions& options;
  const double interval;
  const Ways& ways;
  Shares shares;
  Sums sums;
  Entering& entering;
};

}  // namespace

Entering ELLCELLLOOP(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     const Solute& solute, const Sources& sources, const Moves& moves, const Ways& ways) {
  Entering entering;
  entering.aged.resize(static_cast<std::size_t>(ways.places()));
  entering.water.resize(entering.aged.size());
  for (int n = 0; n < options.NT; ++n)
    entering.lost += std::expm1(-options.DECAY * (n + 0.5) * moves.TIMV / options.NT) * moves.TIMV / options.NT;
  Inflow inflow(options, moves, ways, entering);
  const Parts parts{options.NSC, options.NSR, options.NSL};
  const auto spread = [&](int cell, const Parts& parts, double Q, auto place) {
    const double part = 1.0 / (parts[COLUMN] * parts[ROW] * parts[LAYER]);
    forPoints(parts, [&](const std::array<double, 3>& at) {
      TrackedPoint point{cell, at};
      place(point);
      inflow.follow(point, part, Q);
    });
    inflow.finish();
  };
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (sources.SRCFLO[n] <= 0 || water.IBOUND[n] == 0) continue;
    entering.cells.push_back(n);
    spread(n, parts, sources.SRCFLO[n], [](auto&) {});
  }
  for (std::size_t i = 0; i < water.boundary.size(); ++i) {
    const Water::BoundaryFace& face = water.boundary[i];
    if (face.flow <= 0) continue;
    const Axis axis = axisOf(face.side);
    Parts onFace = parts;
    onFace[axis] = 1;
    entering.faces.push_back(static_cast<int>(i));
    // A point on the face stands for the water that crosses it in its part of the move.
    const double speed = face.flow / (water.poreVolume(face.cell, subgrid) * solute.RF[face.cell]);
    spread(face.cell, onFace, face.flow, [&](TrackedPoint& point) {
      point.at[axis] = isHigh(face.side) ? 1 : 0;
      point.size[axis] = speed * moves.TIMV / options.NT * parts[axis];
    });
  }
  return entering;
}

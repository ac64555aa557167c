#include "transport/ellam/arrivals.h"

#include <cmath>

void Arrivals::add(const double* units, double* arrived) const {
  for (std::size_t from = 0; from + 1 < start.size(); ++from) {
    const double u = units[from];
    if (u == 0) continue;
    for (std::size_t i = start[from]; i < start[from + 1]; ++i) arrived[to[i]] += part[i] * u;
  }
}

// ---- From the cells ----

void Departures::add(const NodeValues& even, double* arrived) const {
  for (int n = 0; n < even.size(); ++n)
    for (std::size_t i = start[n]; i < start[n + 1]; ++i) arrived[parts[i].to] += parts[i].mean * even[n];
}

void Departures::add(const Field& field, double* arrived) const {
  const auto& [x, y, z] = field.rises;
  for (int n = 0; n < field.C.size(); ++n)
    for (std::size_t i = start[n]; i < start[n + 1]; ++i) {
      const Part& p = parts[i];
      arrived[p.to] += p.mean * field.C[n] + p.rising[COLUMN] * x[n] + p.rising[ROW] * y[n] + p.rising[LAYER] * z[n];
    }
}

Departures ELLSUBCELL(const Subgrid& subgrid, const Water& water, const Solute& solute, const Moves& moves, const Ways& ways,
                      Points& points) {
  Departures all;
  Shares shares;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const std::size_t first = all.parts.size();
    const auto partTo = [&](int to) -> Departures::Part& {
      for (std::size_t i = all.parts.size(); i > first; --i)
        if (all.parts[i - 1].to == to) return all.parts[i - 1];
      return all.parts.emplace_back(Departures::Part{.to = to});
    };
    const double room = water.poreVolume(n, subgrid) * solute.RF[n];
    if (water.IBOUND[n] != 0)
      points.forEach(n, [&](TrackedPoint point, double part) {
        const std::array<double, 3> at = point.at;
        shares.clear();
        ways.ELLMOVE(point, moves.TIMV, shares);
        ways.evaltf(point, shares);
        for (const auto& [to, share] : shares) {
          Departures::Part& p = partTo(to);
          const double arrives = share * part * room;
          p.mean += arrives;
          for (Axis axis : AXES) p.rising[axis] += arrives * (at[axis] - 0.5);
        }
      });
    all.start.push_back(all.parts.size());
  }
  return all;
}

double Departures::lingers(int cell) const {
  for (std::size_t i = start[cell]; i < start[cell + 1]; ++i)
    if (parts[i].to == cell) return parts[i].mean;
  return 0;
}

// ---- With water from outside ----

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

  void track(TrackedPoint point, double part) {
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
    points.forEach(n, [&](const TrackedPoint& point, double part) { inflow.track(point, part); });
    inflow.finish();
  }
  for (std::size_t i = 0; i < water.boundary.size(); ++i) {
    const auto& [cell, side, flow] = water.boundary[i];
    if (flow <= 0) continue;
    entering.faces.push_back(static_cast<int>(i));
    // A point on the face stands for the water that crosses it in its part of the move.
    const double length = flow / (water.poreVolume(cell, subgrid) * solute.RF[cell]) * inflow.begin(cell, flow);
    const Axis axis = axisOf(side);
    const auto track = [&](TrackedPoint point, double part) {
      point.size[axis] = length;
      inflow.track(point, part);
    };
    points.forEach(cell, track, side);
    inflow.finish();
  }
  return entering;
}

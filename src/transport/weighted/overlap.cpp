#include "transport/weighted/overlap.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

Overlap::Overlap(const Subgrid& subgrid) : all(subgrid.cells<double>()), pressure(all), weight(all), C(all) {
  through.fill(all);
  for (Axis axis : AXES) step[axis] = subgrid.step(highSide(axis));
}

void Overlap::connect(const Subgrid& subgrid, const Water& water) {
  const auto inflow = [&](int n, Side side) {  // from another cell
    return subgrid.has(n, side) && water.IBOUND[n] != 0 && water.IBOUND[n + subgrid.step(side)] != 0 ? water.inflow(n, side) : 0;
  };
  std::vector<char> isEnd(static_cast<std::size_t>(subgrid.nodes()));
  for (int n = 0; n < subgrid.nodes(); ++n) {
    double in = 0, out = 0;
    for (Side side : SIDES) (inflow(n, side) > 0 ? in : out) += std::abs(inflow(n, side));
    isEnd[n] = std::min(in, out) < 0.1 * std::max(in, out);
  }
  ends.clear();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (!isEnd[n]) continue;
    std::array<double, 6> Q{};
    for (Side side : SIDES) {  // another end gets something when there is nobody else
      const double flow = std::abs(inflow(n, side));
      if (flow > 0) Q[static_cast<int>(side)] = isEnd[n + subgrid.step(side)] ? 1e-6 * flow : flow;
    }
    for (Side side : SIDES) {
      const int i = static_cast<int>(side);
      if (Q[i] > 0) ends.push_back({n, n + subgrid.step(side), Q[i] / std::accumulate(Q.begin() + i, Q.end(), 0.0)});
    }
  }

  all.fill(0);
  for (int n = 0; n < subgrid.nodes(); ++n)
    for (Axis axis : AXES) {
      const int next = n + step[axis];
      const double root = std::sqrt(std::abs(inflow(n, highSide(axis))));
      const double G = through[axis][n] = root > 0 && !isEnd[n] && !isEnd[next] ? root : 0;
      if (G > 0) all[n] += G, all[next] += G;
    }
  for (double& sum : all.all())
    if (sum > 0) sum = 1 / sum;
}

void Overlap::fillEnds(Cells<double>& surplus) {
  for (const End& e : ends) {
    const double W = std::clamp(surplus[e.cell] * e.part, -weight[e.next] / 2, weight[e.cell] / 2);
    if (W == 0) continue;
    const int from = W > 0 ? e.cell : e.next, to = W > 0 ? e.next : e.cell;
    C[to] += (C[from] - C[to]) * std::abs(W) / (weight[to] + std::abs(W));
    weight[e.cell] -= W, surplus[e.cell] -= W;
    weight[e.next] += W, surplus[e.next] += W;
  }
}

// Forward and backward through the cells, each time with what is still too much there.
void Overlap::findPressure(const Cells<double>& surplus, int rounds) {
  const auto find = [&](int n) {
    double left = surplus[n];
#pragma GCC unroll 3
    for (Axis axis : AXES) left += beyond(n - step[axis], axis) - beyond(n, axis);
    pressure[n] += left * all[n];
    return all[n] > 0 ? std::abs(left) : 0;
  };
  double before = std::numeric_limits<double>::infinity();
  for (int i = 0; i < rounds; ++i) {
    double sum = 0;
    for (int n = 0; n < pressure.size(); ++n) find(n);
    for (int n = pressure.size(); n-- > 0;) sum += find(n);
    if (sum > 0.95 * before) break;  // what is left now is everywhere
    before = sum;
  }
}

void Overlap::mix(Cells<double>& surplus, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
                  Cells<Real>& CONC) {
  for (int n = 0; n < C.size(); ++n) {
    weight[n] = SUMWT[n];
    C[n] = SUMWT[n] > 0 ? SUMMASS[n] / SUMWT[n] : 0;
  }
  fillEnds(surplus);
  findPressure(surplus, rounds);
  for (int n = 0; n < C.size(); ++n) {
    double own = weight[n], others = 0, solute = 0;
    const auto exchange = [&](double W, int next) {
      own -= std::max(W, 0.0);
      const double comes = weight[next] > 0 ? std::max(-W, 0.0) : 0;
      others += comes, solute += comes * C[next];
    };
#pragma GCC unroll 3
    for (Axis axis : AXES) {
      const int before = n - step[axis];
      exchange(beyond(n, axis), n + step[axis]);
      exchange(-beyond(before, axis), before);
    }
    own = std::max(own, 0.0);
    if (own + others > 0) CONC[n] = static_cast<Real>((own * C[n] + solute) / (own + others));
  }
}

#pragma once
#include <algorithm>
#include <cmath>

#include "flow/huf.h"
#include "flow/saturatedlayer.h"

// How the parts of hydrogeologic units in a cell add up to what it conducts and stores. The cells of the model are built
// from this, and so is what they change with a parameter.

// Where a cluster applies, and by what it multiplies the value of its parameter: 0 outside of its zones.
struct ClusterFactor {
  ClusterFactor(const Parameters::Cluster& c, const Parameters& parameters)
      : zones(c.zones), M(c.multiplier ? parameters.MULTARRAY[c.multiplier].values.data() : nullptr),
        Z(c.zone ? parameters.ZONEARRAY[c.zone].values.data() : nullptr) {}
  double operator[](int t) const {
    if (Z && std::ranges::find(zones, Z[t]) == zones.end()) return 0;
    return M ? M[t] : 1;
  }

 private:
  const std::vector<int>& zones;
  const Real* M;
  const int* Z;
};

// Calls work(cluster's number of a unit or layer, factor) for the clusters of a parameter.
template <class Work>
void forClusters(const Parameters::Parameter& p, const Parameters& parameters, Work work) {
  for (int c = p.first; c <= p.last; ++c)
    work(parameters.PARCLUSTER[c].layer, ClusterFactor(parameters.PARCLUSTER[c], parameters));
}

inline double valueOf(const Huf& huf, int u, Huf::Property m, int t) {
  const std::vector<Real>& A = huf.values[u].of[static_cast<std::size_t>(m)];
  return A.empty() ? 0 : A[t];
}

inline double decayOf(const Huf& huf, const Huf::Part& p, int t, double top, double bottom) {
  if (p.decay == 0) return 1;
  const double surface = huf.kdep->GRNDSURF[t];
  return UHUF2KDEPF(p.decay, surface - top, surface - bottom);
}

inline double decayAt(const Huf& huf, const Huf::Part& p, int t, double z) {
  return p.decay == 0 ? 1 : std::pow(10, -p.decay * (huf.kdep->GRNDSURF[t] - z));
}

// Calls work(part, top) for the parts in cell n that lie below `top`, which cuts one of them.
template <class Work>
void forSaturatedParts(const Huf& huf, int n, double top, Work work) {
  for (const Huf::Part& p : huf.partsOf(n))
    if (const double A = std::min<double>(p.top, top); A > p.bottom) work(p, A);
}

// Where the vertical conductivity falls with depth, a unit has one mean for all that lies between two middles.
inline bool inOnePiece(const Huf& huf, const Huf::Part& p) { return p.decay != 0 && huf.HGU[p.unit].isRatio(); }

// Down to where water from layer k meets resistance in the next: the middle of a full cell, the top of one with a water table.
inline double lowerEnd(const Huf& huf, int k, int t, double upperHalf) {
  const double between = huf.grid.bottom(k)[t];
  return between - upperHalf * (between - huf.grid.bottom(k + 1)[t]) / 2;
}

// Calls work(part, A, B) for what lies between layer k and the next at a spot, from the elevation A down to B: from the
// middle of the water in the one to `lower` in the other.
template <class Work>
void forPartsBetween(const Huf& huf, int k, const SaturatedLayer& layer, int t, double lower, Work work) {
  const Grid& grid = huf.grid;
  const int n = grid.cell(1, 1, k) + t, below = n + grid.plane();
  const double between = layer.BOT[t], upper = (layer.top(t) + between) / 2;
  const auto visit = [&](const Huf::Part& p, double A, double B) {
    if (A > B) work(p, A, B);
  };
  for (const Huf::Part& p : huf.partsOf(n)) {
    const double bottom = double{huf.HGU[p.unit].top[t]} - huf.HGU[p.unit].thickness[t];
    visit(p, std::min<double>(p.top, upper), inOnePiece(huf, p) ? std::max(bottom, lower) : p.bottom);
  }
  for (const Huf::Part& p : huf.partsOf(below)) {
    if (inOnePiece(huf, p) && huf.HGU[p.unit].top[t] > between) continue;  // it was counted above
    visit(p, p.top, std::max<double>(p.bottom, lower));
  }
}

// Storage coefficients of the topmost active cells (SYTP) take the place of all others there, unless a layer has a water
// table.
inline bool storesAtTheTop(const Huf& huf, const Parameters& parameters) {
  return parameters.hasType("SYTP") && std::ranges::all_of(huf.LTHUF, [](int type) { return type == 0; });
}

// By column and row, -1 where all cells are inactive.
inline std::vector<int> topmostCells(const Grid& grid, const Flow& flow) {
  std::vector<int> topmost(grid.plane(), -1);
  for (int n = grid.nodes() - 1; n >= 0; --n)
    if (flow.IBOUND[n] != 0) topmost[n % grid.plane()] = n;
  return topmost;
}

// The head of a dry cell means nothing: its water is at its bottom.
inline double headOf(int cell, const Grid& grid, const Flow& flow) {
  return flow.IBOUND[cell] != 0 ? flow.HNEW[cell] : double{grid.bottomOf(cell)};
}

// What is released between two heads from a body that lies between two elevations and yields S per unit of height. While the
// new head is in it, the flow follows the head.
inline Inflow released(double S, double HOLD, double HNEW, double bottom, double top) {
  const double old = std::clamp(HOLD, bottom, top);
  if (bottom < HNEW && HNEW <= top) return {.slope = S, .level = old};
  return {.rate = S * (old - std::clamp(HNEW, bottom, top))};
}

// What a parameter changes of the part of a unit at a spot between the elevations A and B.
class PartChange {
 public:
  PartChange(const Parameters::Parameter& parameter, const Parameters& parameters, const Huf& huf);

  double factor(const Huf::Part& p, int t) const { return F[p.unit].empty() ? 0 : F[p.unit][t]; }
  Horizontal transmissivity(const Huf::Part& p, int t, double A, double B) const;
  Horizontal transmissivity(const Huf::Part& p, int t, double A, double B, double step) const;  // when its value grows by that
  double resistance(const Huf::Part& p, int t, double A, double B) const;

 private:
  double decay(const Huf::Part& p, int t, double A, double B) const;
  const Huf& huf;
  const std::string type;
  std::vector<std::vector<Real>> F;  // by unit, one value per column and row: by what the parameter is multiplied
};

// What SGWF1HUF2HKUNIT changes with the parameter, when the heads change by s.
double unitConductanceChange(const PartChange& parts, const Huf& huf, int u, int cell, int next, const Flow& flow,
                             const Cells<double>& s);

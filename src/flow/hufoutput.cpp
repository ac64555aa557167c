// Heads in hydrogeologic units, and what flows through each of them.

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "flow/hufparts.h"
#include "flow/interblock.h"
#include "util/budgetrecords.h"
#include "util/sheets.h"

namespace {

using Property = Huf::Property;
using Planes2 = std::vector<std::vector<Real>>;  // by unit, one value per column and row

double decayOf(const Huf& huf, int u, int t, double top, double bottom) {
  const std::vector<Real>& decay = huf.values[u].decay;
  if (decay.empty() || decay[t] == 0) return 1;
  const double surface = huf.kdep->GRNDSURF[t];
  return UHUF2KDEPF(decay[t], surface - top, surface - bottom);
}

// One spot of the map: the column of cells below it.
struct Spot {
  const Huf& huf;
  const Flow& flow;
  int t;

  int cell(int k) const { return (k - 1) * huf.grid.plane() + t; }
  bool active(int k) const { return flow.IBOUND[cell(k)] != 0; }
  double head(int k) const { return flow.HNEW[cell(k)]; }
  double top(int k) const { return huf.grid.top(k)[t]; }
  double bottom(int k) const { return huf.grid.bottom(k)[t]; }
  double waterTop(int k) const { return huf.LTHUF[k] != 0 ? std::min(head(k), top(k)) : top(k); }
  bool hasWaterTable(int k) const { return active(k) && waterTop(k) < top(k); }
  double middle(int k) const { return (top(k) + bottom(k)) / 2; }
  double node(int k) const { return (waterTop(k) + bottom(k)) / 2; }
  double nextNode(int k) const { return (bottom(k) + bottom(k + 1)) / 2; }  // of the full cell below
  double down(int k) const {  // flow per area from layer k to the next
    return huf.flowThrough(Face::Lower, cell(k), flow) / huf.grid.areaOf(t);
  }
};

// The layers between whose nodes a unit lies; none when it lies across no pair of them.
struct Layers { int first = 0, last = 0; };

Layers SGWF1HUF2UNITLAY(const Spot& s, double T, double B) {
  const int NLAY = s.huf.grid.NLAY;
  int first = 0;
  for (int k = 1; k < NLAY && first == 0; ++k) {
    if (!s.active(k) || !s.active(k + 1)) continue;
    if (T > s.node(k) && B >= s.node(k)) return {};
    if (T > s.node(k) || T >= s.nextNode(k)) first = k;
  }
  if (first == 0) return {};
  for (int k = first; k < NLAY; ++k) {
    const bool lowest = k == NLAY - 1;
    // A cell below that is not full has its node lower: what lies between belongs to this pair.
    const double lower = lowest ? s.nextNode(k) : std::min(s.nextNode(k), s.node(k + 1));
    if (s.node(k) >= B && B >= lower) return {first, k};
    if (lowest && s.nextNode(k) > B) return s.nextNode(k) >= T ? Layers{} : Layers{first, NLAY};
  }
  return {};
}

// ---- Heads ----

// Units from the lowest to the highest. One that is missing in the first corner of the grid finds its place by those that it
// meets elsewhere.
std::vector<int> orderOf(const Huf& huf) {
  std::vector<int> order(huf.HGU.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](int u) { return huf.HGU[u].top[0]; });
  const auto above = [&](int u, int v, int t) { return huf.HGU[u].top[t] > huf.HGU[v].top[t]; };
  for (std::size_t p = 0; p < order.size(); ++p) {
    if (huf.HGU[order[p]].thickness[0] != 0) continue;
    for (int t = 0; t < huf.grid.plane(); ++t) {
      if (huf.HGU[order[p]].thickness[t] <= 0) continue;
      if (p > 0 && above(order[p - 1], order[p], t)) std::swap(order[p - 1], order[p]);
      else if (p + 1 < order.size() && above(order[p], order[p + 1], t)) std::swap(order[p], order[p + 1]);
    }
  }
  return order;
}

// How steeply the head falls in a unit through which q flows downwards; nothing is known where nothing conducts.
double gradient(const Huf& huf, int u, int t, double q) {
  const Huf::Unit& unit = huf.HGU[u];
  double K = valueOf(huf, u, Property::VK, t);
  if (unit.isRatio()) {
    const double top = unit.top[t];
    K = K != 0 ? valueOf(huf, u, Property::HK, t) * decayOf(huf, u, t, top, top - unit.thickness[t]) / K : 0;
  }
  return K > 0 ? q / K : 0;
}

// From the highest unit down; each hands the head at its bottom to the next.
void headsOfSpot(const Spot& s, const std::vector<int>& order, Planes2& HGUHEAD) {
  const Huf& huf = s.huf;
  const int NLAY = huf.grid.NLAY, t = s.t;
  double handed = NAN;  // the head at the top of the unit, as the one above it left it; unknown at first
  for (int g = static_cast<int>(order.size()) - 1; g >= 0; --g) {
    const int u = order[g];
    const double T = huf.HGU[u].top[t], D = huf.HGU[u].thickness[t], B = T - D, M = T - D / 2;
    Real& head = HGUHEAD[u][t];
    head = s.flow.HNOFLO;
    if (D == 0) continue;
    const auto [L1, L2] = SGWF1HUF2UNITLAY(s, T, B);
    if (L1 == 0) {
      handed = NAN;
      continue;
    }
    const auto below = [&](int layer) { return s.down(std::min(layer, NLAY - 1)); };
    int k = L1;
    while (k < NLAY && s.bottom(k) > M) ++k;  // the layer that holds the middle
    if (s.hasWaterTable(k) && M >= s.middle(k)) {  // water falls through the upper half of such a cell
      head = s.head(k);
      handed = s.head(k) - std::max(0., s.middle(k) - B) * gradient(huf, u, t, below(k));
      continue;
    }
    if (L1 == L2) {
      const double fall = gradient(huf, u, t, below(L1));
      const double top = std::isnan(handed) ? s.head(L1) - (s.middle(L1) - T) * fall : handed;
      head = top - D / 2 * fall;
      handed = top - D * fall;
    } else {
      k = std::min(k, L2);
      const double q = M > s.middle(k) ? (k == 1 ? s.down(k) : s.down(k - 1)) : below(k);
      head = s.head(k) + (M - s.middle(k)) * gradient(huf, u, t, q);
      handed = s.head(L2) - (s.middle(L2) - B) * gradient(huf, u, t, below(L2));
    }
  }
}

Planes2 SGWF1HUF2HDHGU(const Huf& huf, const Flow& flow) {
  Planes2 heads(huf.HGU.size(), std::vector<Real>(huf.grid.plane()));
  const std::vector<int> order = orderOf(huf);
  for (int t = 0; t < huf.grid.plane(); ++t) headsOfSpot({huf, flow, t}, order, heads);
  return heads;
}

void showHeads(const Huf& huf, const HeadFormats& formats, const Time& time, const Flow& flow, Units& units) {
  constexpr auto TEXT = "     HEAD IN HGU";
  const Grid& grid = huf.grid;
  const Planes2 heads = SGWF1HUF2HDHGU(huf, flow);
  for (int u = 0; u < static_cast<int>(heads.size()); ++u) {
    units.write(units.LIST, "('1',/,2X,'HEAD AT END OF TIME STEP',I3,' IN STRESS PERIOD',I3,/,"
                            "2X,'IN HYDROGEOLOGIC UNIT',I3,' WITH NAME ',A,/,2X,71('-'))"_f,
                time.KSTP, time.KPER, u + 1, huf.HGU[u].HGUNAM);
    printSheet(formats.HEADPRFMT, {TEXT, grid.NCOL, grid.NROW, 0}, heads[u], time, units);
    if (u == 0)
      units.write(units.LIST, "(1X,/,1X,'HEAD IN HYDROGEOLOGIC UNITS WILL BE SAVED ','ON UNIT ',I4,"
                              "' AT END OF TIME STEP',I3,', STRESS PERIOD',I3)"_f,
                  huf.IOHUFHEADS, time.KSTP, time.KPER);
    saveSheet({huf.IOHUFHEADS, formats.CHEDFM}, {TEXT, grid.NCOL, grid.NROW, u + 1}, heads[u], time, units);
  }
}

// ---- Flows ----

// The part of a unit between two elevations; slivers are none.
struct Slice {
  double top = 0, bottom = 0;
  double thickness() const { return top - bottom; }
};
Slice sliceOf(const Huf& huf, int u, int t, double top, double bottom) {
  const Huf::Unit& unit = huf.HGU[u];
  const Slice s{std::min<double>(unit.top[t], top), std::max<double>(unit.top[t] - unit.thickness[t], bottom)};
  return unit.thickness[t] >= Huf::ABSENT && s.thickness() >= Huf::ABSENT ? s : Slice{};
}

Horizontal transmissivity(const Huf& huf, int u, int t, const Slice& s) {
  const double T = s.thickness() * valueOf(huf, u, Property::HK, t) * decayOf(huf, u, t, s.top, s.bottom);
  return {T, T * valueOf(huf, u, Property::HANI, t)};
}

// The elevations of a unit at a spot.
Slice extentOf(const Huf& huf, int u, int t) {
  const Huf::Unit& unit = huf.HGU[u];
  return {unit.top[t], double{unit.top[t]} - unit.thickness[t]};
}

// What fills the place of a unit that is missing beside a cell: calls work(other unit, its part there). The spot t lies beside
// the spot `from`, in layer k.
template <class Work>
void forUnitsInPlace(const Huf& huf, int u, int from, int t, int k, const Flow& flow, Work work) {
  const Spot s{huf, flow, t};
  const Slice place = extentOf(huf, u, from);
  const double top = std::min(place.top, s.waterTop(k)), bottom = std::max(place.bottom, s.bottom(k));
  for (int v = 0; v < static_cast<int>(huf.HGU.size()); ++v)
    if (const Slice part = sliceOf(huf, v, t, top, bottom); part.thickness() > 0) work(v, part);
}

Slice sliceBeside(const Huf& huf, int u, int t, int k, const Flow& flow) {
  const Spot s{huf, flow, t};
  return sliceOf(huf, u, t, s.waterTop(k), s.bottom(k));
}

// What conducts beside a cell in which a unit is b thick: the unit itself, or where it is missing what fills its place.
// transmissivity(unit, spot, slice) tells what a slice of a unit does, or what that changes.
template <class Transmissivity>
Horizontal transmissivityBeside(const Huf& huf, int u, int from, int t, int k, double b, const Flow& flow,
                                Transmissivity transmissivity) {
  if (const Slice slice = sliceBeside(huf, u, t, k, flow); slice.thickness() > 0) return transmissivity(u, t, slice);
  Horizontal sum;
  forUnitsInPlace(huf, u, from, t, k, flow, [&](int v, const Slice& part) {
    const Slice whole = extentOf(huf, v, t);
    const Horizontal T = transmissivity(v, t, whole);
    const double share = std::min(b, part.thickness()) / whole.thickness();
    sum.alongRow += share * T.alongRow, sum.alongColumn += share * T.alongColumn;
  });
  return sum;
}

// Of a unit in a cell and beside it, in the direction in which the cells lie.
template <class Transmissivity>
std::array<double, 2> onBothSides(const Huf& huf, int u, int cell, int next, const Flow& flow, Transmissivity transmissivity) {
  const int k = huf.grid.layerOf(cell), t = cell % huf.grid.plane();
  const Slice own = sliceBeside(huf, u, t, k, flow);
  if (own.thickness() <= 0) return {};
  const Horizontal T = transmissivity(u, t, own),
                   T2 = transmissivityBeside(huf, u, t, next % huf.grid.plane(), k, own.thickness(), flow, transmissivity);
  const bool right = std::abs(next - cell) == 1 && huf.grid.place(cell).row == huf.grid.place(next).row;
  return right ? std::array{T.alongRow, T2.alongRow} : std::array{T.alongColumn, T2.alongColumn};
}

// mean(0, 1, width of the face, length of the cell, length of the next one)
template <class Mean>
double betweenCells(const Grid& grid, int cell, int next, Mean mean) {
  const Place at = grid.place(cell), beside = grid.place(next);
  if (at.row == beside.row) return mean(0, 1, grid.DELC[at.row], grid.DELR[at.column], grid.DELR[beside.column]);
  return mean(0, 1, grid.DELR[at.column], grid.DELC[at.row], grid.DELC[beside.row]);
}

}  // namespace

double SGWF1HUF2HKUNIT(const Huf& huf, int u, int cell, int next, const Flow& flow) {
  const std::array<double, 2> T = onBothSides(huf, u, cell, next, flow, [&](int v, int t, const Slice& slice) {
    return transmissivity(huf, v, t, slice);
  });
  return betweenCells(huf.grid, cell, next, HarmonicMean{T.data()});
}

namespace {

// Where the unit is missing beside the cell, as much of the others counts as the unit is thick, or as there is in its place:
// either can follow a water table, which rises by s.
double heightChangeBeside(const Huf& huf, int u, int cell, int next, const Flow& flow, const Cells<double>& s) {
  const int k = huf.grid.layerOf(cell), plane = huf.grid.plane(), t = cell % plane, beside = next % plane;
  const Slice own = sliceBeside(huf, u, t, k, flow);
  if (own.thickness() <= 0 || sliceBeside(huf, u, beside, k, flow).thickness() > 0) return 0;
  const SaturatedLayer layer(huf, k, flow);
  const auto rise = [&](const Slice& slice, int n) {
    return layer.hasWaterTable(n % plane) && slice.top == flow.HNEW[n] ? s[n] : 0;
  };
  const bool alongRow = huf.grid.place(cell).row == huf.grid.place(next).row;
  double change = 0;
  forUnitsInPlace(huf, u, t, beside, k, flow, [&](int v, const Slice& part) {
    const Slice whole = extentOf(huf, v, beside);
    const Horizontal T = transmissivity(huf, v, beside, whole);
    const double higher = own.thickness() < part.thickness() ? rise(own, cell) : rise(part, next);
    change += higher / whole.thickness() * (alongRow ? T.alongRow : T.alongColumn);
  });
  return change;
}

}  // namespace

double unitConductanceChange(const PartChange& parts, const Huf& huf, int u, int cell, int next, const Flow& flow,
                             const Cells<double>& s) {
  const int k = huf.grid.layerOf(cell);
  const SaturatedLayer layer(huf, k, flow);
  const auto change = [&](int v, int t, const Slice& slice) {
    const double HK = valueOf(huf, v, Property::HK, t), HANI = valueOf(huf, v, Property::HANI, t);
    Huf::Part part{};
    part.unit = v;
    part.HK = static_cast<Real>(HK);
    part.HKCOL = static_cast<Real>(HK * HANI);
    part.decay = huf.values[v].decay.empty() ? 0 : huf.values[v].decay[t];
    Horizontal dT = parts.transmissivity(part, t, slice.top, slice.bottom);
    if (!layer.hasWaterTable(t) || slice.top != layer.HNEW[t]) return dT;
    const double rise = s[huf.grid.cell(1, 1, k) + t] * decayAt(huf, part, t, slice.top);
    dT.alongRow += rise * HK, dT.alongColumn += rise * HK * HANI;
    return dT;
  };
  ChangingTransmissivity both(2);
  const auto set = [](std::vector<double>& to, const std::array<double, 2>& from) { to.assign(from.begin(), from.end()); };
  set(both.T, onBothSides(huf, u, cell, next, flow, [&](int v, int t, const Slice& slice) {
        return transmissivity(huf, v, t, slice);
      }));
  set(both.dT, onBothSides(huf, u, cell, next, flow, change));
  both.dT[1] += heightChangeBeside(huf, u, cell, next, flow, s);
  return betweenCells(huf.grid, cell, next, both.whole());
}

namespace {

// Does water between two cells count? What passes between constant heads does so when the user says it.
bool counts(int a, int b, const Flow& flow) {
  const int A = flow.IBOUND[a], B = flow.IBOUND[b];
  return A != 0 && B != 0 && (flow.CHTOCHFLAG || A > 0 || B > 0);
}

// From a cell to one beside it, through a unit that lies in the cell.
double throughUnit(const Huf& huf, int u, int cell, int next, const Flow& flow) {
  return counts(cell, next, flow) ? (flow.HNEW[cell] - flow.HNEW[next]) * SGWF1HUF2HKUNIT(huf, u, cell, next, flow) : 0;
}

bool lies(const Huf& huf, int u, int cell, const Flow& flow) {
  const int k = huf.grid.layerOf(cell), t = cell % huf.grid.plane();
  const Spot s{huf, flow, t};
  return s.active(k) && sliceOf(huf, u, t, s.waterTop(k), s.bottom(k)).thickness() > 0;
}

// All that a unit takes from the constant-head cells at a spot: horizontally in each layer, and through its top and bottom.
double fromConstantHeads(const Huf& huf, int u, int t, const Flow& flow) {
  const Grid& grid = huf.grid;
  std::vector<int> cells;
  for (int k = 1; k <= grid.NLAY; ++k)
    if (const int n = (k - 1) * grid.plane() + t; lies(huf, u, n, flow)) cells.push_back(n);
  double sum = 0;
  for (const int n : cells) {
    if (flow.IBOUND[n] >= 0) continue;
    const Place at = grid.place(n);
    if (at.column > 1) sum += throughUnit(huf, u, n, n - 1, flow);
    if (at.column < grid.NCOL) sum += throughUnit(huf, u, n, n + 1, flow);
    if (at.row > 1) sum += throughUnit(huf, u, n, n - grid.NCOL, flow);
    if (at.row < grid.NROW) sum += throughUnit(huf, u, n, n + grid.NCOL, flow);
    if (n == cells.front() && at.layer > 1 && counts(n, n - grid.plane(), flow))
      sum -= huf.flowThrough(Face::Lower, n - grid.plane(), flow);
    if (n == cells.back() && at.layer < grid.NLAY && counts(n, n + grid.plane(), flow))
      sum += huf.flowThrough(Face::Lower, n, flow);
  }
  return sum;
}

// Upwards through the bottom of a unit.
double throughBottom(const Huf& huf, int u, int t, const Flow& flow) {
  const Huf::Unit& unit = huf.HGU[u];
  if (unit.thickness[t] == 0) return 0;
  const Spot s{huf, flow, t};
  const int L2 = SGWF1HUF2UNITLAY(s, unit.top[t], double{unit.top[t]} - unit.thickness[t]).last;
  if (L2 == 0 || L2 >= huf.grid.NLAY || !counts(s.cell(L2), s.cell(L2 + 1), flow)) return 0;
  return -huf.flowThrough(Face::Lower, s.cell(L2), flow);
}

// The records of a budget file, with units in place of layers.
void saveByUnit(const Huf& huf, std::string_view TEXT, const Planes2& flows, const Time& time, const Budget& budget,
                Units& units) {
  const int NHGU = static_cast<int>(huf.HGU.size()), UNIT = huf.IOHUFFLWS;
  if (budget.saving.ICBCFL == 1)
    units.write(units.LIST, "(1X,'UBUDSV SAVING \"',A,'\" ON UNIT',I3,' AT TIME STEP',I3,', STRESS PERIOD ',I4)"_f, TEXT,
                UNIT, time.KSTP, time.KPER);
  else
    units.write(units.LIST, "(1X,'SGWF1HUF2FLOT SAVING \"',A,'\" ON UNIT',I4,' AT TIME STEP',I3,', STRESS PERIOD',I3)"_f,
                TEXT, UNIT, time.KSTP, time.KPER);
  units.writeBinary(UNIT, time.KSTP, time.KPER, TEXT, huf.grid.NCOL, huf.grid.NROW, NHGU);
  if (budget.saving.ICBCFL == 2) units.writeBinary(UNIT, 1, time.DELT, time.PERTIME, time.TOTIM);
  for (const std::vector<Real>& plane : flows) units.writeBinary(UNIT, plane);
}

template <class FlowOf>
Planes2 byUnit(const Huf& huf, FlowOf flowOf) {
  Planes2 flows(huf.HGU.size(), std::vector<Real>(huf.grid.plane()));
  for (int u = 0; u < static_cast<int>(flows.size()); ++u)
    for (int t = 0; t < huf.grid.plane(); ++t) flows[u][t] = flowOf(u, t);
  return flows;
}

void saveFlows(const Huf& huf, const Time& time, const Flow& flow, const Budget& budget, Units& units) {
  const Grid& grid = huf.grid;
  if (budget.saving.ICBCFL == 0) return;
  if (budget.saving.ICBCFL == 1)
    saveByUnit(huf, "   CONSTANT HEAD", byUnit(huf, [&](int u, int t) { return fromConstantHeads(huf, u, t, flow); }), time,
               budget, units);
  const auto alongLayers = [&](Face face) {
    return byUnit(huf, [&](int u, int t) {
      const Place at = grid.place(t);
      double sum = 0;
      if (face == Face::Right ? at.column == grid.NCOL : at.row == grid.NROW) return sum;
      for (int n = t; n < grid.nodes(); n += grid.plane())
        if (lies(huf, u, n, flow)) sum += throughUnit(huf, u, n, n + stepTo(face, grid), flow);
      return sum;
    });
  };
  saveByUnit(huf, "FLOW RIGHT FACE ", alongLayers(Face::Right), time, budget, units);
  saveByUnit(huf, "FLOW FRONT FACE ", alongLayers(Face::Front), time, budget, units);
  if (grid.NLAY > 1)
    saveByUnit(huf, "FLOW LOWER FACE ", byUnit(huf, [&](int u, int t) { return throughBottom(huf, u, t, flow); }), time,
               budget, units);
}

}  // namespace

void GWF1HUF2OT(const Huf& huf, const HeadFormats& formats, const Time& time, const Flow& flow, const Budget& budget,
                Units& units) {
  if (huf.IOHUFHEADS > 0) showHeads(huf, formats, time, flow, units);
  if (huf.IOHUFFLWS > 0) saveFlows(huf, time, flow, budget, units);
}

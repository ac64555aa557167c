// What conductances and storage change with parameters of hydrogeologic units, and with heads: for sensitivities.

#include <numbers>

#include "flow/hufparts.h"
#include "flow/interblock.h"

// Differentiates the conductances, cell conductivities, cross flows and storage flows of a HUF
// model, by a parameter or by head. PartChange first turns a parameter's clusters into a factor
// per unit and cell; the Huf methods then walk the parts of units in each cell, add up what
// transmissivity or resistance changes, and convert the sum to a change per face or cell.
// Transmissivities and vertical resistances have closed derivatives. With lvda, the horizontal
// faces are left to crossFlowsByParameter, which takes a difference of two sets of tensors
// instead.
double UHUF2KDEPD(double decay, double d1, double d2) {
  // With the depths d = d1 + u: the mean of −d ln 10 · 10^(−λd).
  const double L = d2 - d1, x = decay * std::numbers::ln10 * L, atTop = std::pow(10, -decay * d1);
  // As x goes to 0 the quotient becomes 0/0, and its limit is 1. With decay 0, d1 = 0 and d2 = 10,
  // mean is 1 and moment 0.5, so the result is −ln 10 · 5, about −11.5.
  const double mean = std::abs(x) < 1e-12 ? 1 : -std::expm1(-x) / x;
  // This is the mean of s·e^(−xs) for s from 0 to 1. The closed form subtracts nearly equal
  // numbers and divides by x², which loses digits for small x, so a series takes over below 0.01,
  // where its first dropped term is about x⁵/840.
  const double moment = std::abs(x) < 1e-2 ? 0.5 - x / 3 + x * x / 8 - x * x * x / 30 + x * x * x * x / 144
                                           : (-std::expm1(-x) - x * std::exp(-x)) / (x * x);
  return -std::numbers::ln10 * atTop * (d1 * mean + L * moment);
}

using Part = Huf::Part;

namespace {

// HK and KDEP are in both this list and the vertical one, so one parameter may change all three
// faces of a cell. A type in none of the three lists leaves every factor of a PartChange unset.
bool isHorizontal(std::string_view type) { return type == "HK" || type == "HANI" || type == "KDEP"; }
bool isVertical(std::string_view type) { return type == "HK" || type == "VK" || type == "VANI" || type == "KDEP"; }
bool isStorage(std::string_view type) { return type == "SS" || type == "SY"; }

}  // namespace

// ---- Parts of units ----

PartChange::PartChange(const Parameters::Parameter& parameter, const Parameters& parameters, const Huf& huf)
    : huf(huf), type(parameter.PARTYP), F(huf.HGU.size()) {
  if (!isHorizontal(type) && !isVertical(type) && !isStorage(type)) return;
  forClusters(parameter, parameters, [&](int u, const ClusterFactor& factor) {
    // Units count from 1 here but HGU and F from 0; a cluster with a number below 1 names no unit.
    if (u < 1) return;
    const std::vector<Real>& thickness = huf.HGU[u - 1].thickness;
    F[u - 1].resize(thickness.size());
    // Clusters that share a unit add up, because resize keeps what an earlier cluster put there.
    // Cells where the unit has no thickness stay 0.
    for (int t = 0; t < static_cast<int>(thickness.size()); ++t)
      if (factor[t] * thickness[t] > 0) F[u - 1][t] += static_cast<Real>(factor[t]);
  });
}

// Elevations become depths below GRNDSURF, so the top A gives the smaller depth. It reads kdep
// without a test, so call it for KDEP parameters alone.
double PartChange::decay(const Part& p, int t, double A, double B) const {
  const double surface = huf.kdep->GRNDSURF[t];
  return UHUF2KDEPD(p.decay, surface - A, surface - B);
}

// The derivative of conductivity times mean decay times thickness, from top A to bottom B. For HK
// with factor 1, 10 of thickness, no decay and a HANI of 2, it is 10 along rows and 20 along
// columns. HANI acts on columns alone.
Horizontal PartChange::transmissivity(const Part& p, int t, double A, double B) const {
  const double f = factor(p, t) * (A - B);
  if (f == 0 || !isHorizontal(type)) return {};
  if (type == "KDEP") return {p.HK * f * decay(p, t, A, B), p.HKCOL * f * decay(p, t, A, B)};
  const double w = f * decayOf(huf, p, t, A, B);
  if (type == "HANI") return {0, w * p.HK};
  return {w, w * valueOf(huf, p.unit, Huf::Property::HANI, t)};
}

Horizontal PartChange::transmissivity(const Part& p, int t, double A, double B, double step) const {
  // Transmissivity is linear in HK and in HANI, so step times the derivative is exact. Decay sits
  // in an exponent, so KDEP needs the difference of two means.
  if (type != "KDEP") {
    const Horizontal dT = transmissivity(p, t, A, B);
    return {step * dT.alongRow, step * dT.alongColumn};
  }
  const double surface = huf.kdep->GRNDSURF[t], d1 = surface - A, d2 = surface - B;
  const double w = (A - B) * (UHUF2KDEPF(p.decay + step * factor(p, t), d1, d2) - UHUF2KDEPF(p.decay, d1, d2));
  return {w * p.HK, w * p.HKCOL};
}

double PartChange::resistance(const Part& p, int t, double A, double B) const {
  const double f = factor(p, t);
  if (f == 0) return 0;
  // Where vertical conductivity is given directly, HK and decay do not enter it. Resistance is
  // then thickness times resistivity: with K = 2 and a thickness of 10 it is 5, and it changes by
  // −10 · 0.5² = −2.5 per unit of K.
  if (!huf.HGU[p.unit].isRatio())
    return type == "HK" || type == "KDEP" ? 0 : -f * (A - B) * p.resistivity * p.resistivity;
  // For a ratio the resistance is R · p.resistivity, with resistivity VANI / HK and the mean decay
  // F inside R. Hence HK divides it by −HK, VANI leaves R / HK, and KDEP brings in the derivative
  // of F over F.
  const double F = decayOf(huf, p, t, A, B), R = (A - B) / F;
  if (type == "KDEP") return -f * R * p.resistivity * decay(p, t, A, B) / F;
  return type == "HK" ? -f * R * p.resistivity / p.HK : f * R / p.HK;
}

// ---- Cells ----

namespace {

// The transmissivities of a layer along rows and columns, and their changes.
struct LayerChange {
  ChangingTransmissivity rows, columns;

  // Fills in the present transmissivities only; callers add to dT before they ask for
  // conductances. Inactive cells are passed over.
  LayerChange(const Huf& huf, int k, const SaturatedLayer& layer, const Flow& flow)
      : rows(huf.grid.plane()), columns(huf.grid.plane()) {
    for (int t = 0, n = huf.grid.cell(1, 1, k); t < huf.grid.plane(); ++t, ++n) {
      if (flow.IBOUND[n] == 0) continue;
      rows.T[t] = huf.HK[n] * layer.thickness(t);
      columns.T[t] = huf.HKCOL[n] * layer.thickness(t);
    }
  }
};

// A conductance is area over resistance, which changes by R.
double withResistance(double R, int upper, const Grid& grid, const Flow& flow) {
  const double C = flow.CONDVERT[upper];
  // From C = area / resistance follows dC = −area · R / resistance² = −C² · R / area. With area
  // 100 and resistance 5, C is 20, and R = −2.5 raises it by 400 · 2.5 / 100 = 10.
  return -C * C * R / grid.areaOf(upper);
}

// What the resistance of a part changes with the elevation of its top A.
double resistanceByTop(const Huf& huf, const Part& p, int t, double A, double B) {
  if (p.decay == 0 || !huf.HGU[p.unit].isRatio()) return p.resistivity;
  const double F = decayOf(huf, p, t, A, B);
  // With thickness b the resistance is resistivity · b / F, and F itself is an integral over b.
  // Raising A lengthens b but also changes the mean, which gives 2 / F − decay(A) / F². Without
  // decay this falls back to the plain resistivity.
  return p.resistivity * (2 - decayAt(huf, p, t, A) / F) / F;
}

}  // namespace

void Huf::conductancesByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Flow& flow,
                                  FaceValues& change) const {
  const std::string& type = parameter.PARTYP;
  if (!isHorizontal(type) && !isVertical(type)) return;
  const PartChange parts(parameter, parameters, *this);
  for (int k = 1; k <= grid.NLAY; ++k) {
    const SaturatedLayer layer(*this, k, flow);
    // With lvda the Right and Front changes come from crossFlowsByParameter, so they are not
    // touched here; the vertical part below still runs.
    if (isHorizontal(type) && !lvda) {
      LayerChange water(*this, k, layer, flow);
      for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
        if (flow.IBOUND[n] == 0) continue;
        forSaturatedParts(*this, n, layer.top(t), [&](const Part& p, double A) {
          const Horizontal dT = parts.transmissivity(p, t, A, p.bottom);
          water.rows.dT[t] += dT.alongRow;
          water.columns.dT[t] += dT.alongColumn;
        });
      }
      // A parameter can change the cells on both sides of a face at once, so the whole change is
      // taken, unlike the split by cell in conductancesByHead.
      conductAlongRows(water.rows.whole(), grid, change[Face::Right].layer(k));
      conductAlongColumns(water.columns.whole(), 1, grid, change[Face::Front].layer(k));
    }
    // The last layer has no layer below it, and k + 1 must not be asked for.
    if (!isVertical(type) || k == grid.NLAY) continue;
    const SaturatedLayer next(*this, k + 1, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      // No vertical connection, so there is no resistance to change.
      if (flow.CONDVERT[n] == 0) continue;
      double R = 0;
      forPartsBetween(*this, k, layer, t, ::lowerEnd(*this, k, t, next.upperHalf(t)),
                      [&](const Part& p, double A, double B) { R += parts.resistance(p, t, A, B); });
      change[Face::Lower][n] = static_cast<Real>(withResistance(R, n, grid, flow));
    }
  }
}

void Huf::conductivitiesByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Flow& flow,
                                    Cells<Conductivities>& change) const {
  const PartChange parts(parameter, parameters, *this);
  for (int k = 1; k <= grid.NLAY; ++k) {
    const SaturatedLayer layer(*this, k, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.IBOUND[n] == 0) continue;
      const double b = layer.thickness(t);
      Conductivities& c = change[n];
      forSaturatedParts(*this, n, layer.top(t), [&](const Part& p, double A) {
        const Horizontal dT = parts.transmissivity(p, t, A, p.bottom);
        // Changes are relative: dT over the cell's transmissivity HK · b. They are added to what
        // change already holds, so horizontal entries have to start at zero.
        if (HK[n] > 0) c.alongRow += dT.alongRow / (HK[n] * b);
        if (HKCOL[n] > 0) c.alongColumn += dT.alongColumn / (HKCOL[n] * b);
      });
      const auto K = isVertical(parameter.PARTYP) ? verticalConductivity(n) : std::nullopt;
      if (!K) continue;
      double dR = 0;
      for (const Part& p : partsOf(n)) dR += parts.resistance(p, t, p.top, p.bottom);
      // Relative again: resistance is thickness / K, so dK / K = −dR · K / thickness. With
      // thickness 10, K = 2 and dR = −2.5 that is 0.5, or 1 / K. The full cell counts here, not
      // just its saturated parts.
      c.vertical = c.fromAbove = -dR * *K / (double{grid.topOf(n)} - grid.bottomOf(n));
    }
  }
}

// A rising water table adds water to the part that it lies in, and half as much to what lies between two middles.
void Huf::conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const {
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (LTHUF[k] == 0) continue;
    const SaturatedLayer layer(*this, k, flow);
    LayerChange water(*this, k, layer, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.IBOUND[n] == 0 || !layer.hasWaterTable(t)) continue;
      for (const Part& p : partsOf(n)) {
        // The interval is open below and closed above, so a head right on the border of two parts
        // counts once, for the lower one. What the water table adds is the conductivity at its own
        // elevation.
        if (layer.HNEW[t] <= p.bottom || layer.HNEW[t] > p.top) continue;
        const double F = decayAt(*this, p, t, layer.HNEW[t]);
        water.rows.dT[t] += F * p.HK;
        water.columns.dT[t] += F * p.HKCOL;
      }
      if (k == grid.NLAY || flow.CONDVERT[n] == 0) continue;
      // Half the saturated thickness moves with the head: for HNEW 30 and BOT 10 the middle is 20,
      // and a head of 32 makes it 21, hence the division by 2 below. The test for equality is
      // exact, so this must yield the same double as the upper end that forPartsBetween starts
      // from.
      const double middle = (layer.HNEW[t] + layer.BOT[t]) / 2;
      double R = 0;
      forPartsBetween(*this, k, layer, t, lowerEnd[n], [&](const Part& p, double A, double B) {
        if (A == middle) R += resistanceByTop(*this, p, t, A, B) / 2;
      });
      first[Face::Lower][n] = static_cast<Real>(withResistance(R, n, grid, flow));
    }
    // The heads on the two sides of a face are separate unknowns, so the change by each is kept
    // apart.
    conductAlongRows(water.rows.first(), grid, first[Face::Right].layer(k));
    conductAlongRows(water.rows.other(), grid, other[Face::Right].layer(k));
    conductAlongColumns(water.columns.first(), 1, grid, first[Face::Front].layer(k));
    conductAlongColumns(water.columns.other(), 1, grid, other[Face::Front].layer(k));
  }
}

// ---- Anisotropy of variable direction ----

double Huf::crossFlow(Face face, int cell, const Cells<double>& heads, const Flow& flow) const {
  const double conductance = conductances(face, flow)[cell];
  // A zero conductance also ends the work before the neighbour's head is read.
  if (!lvda || face == Face::Lower || conductance == 0) return 0;
  const FaceFlows q = SGWF1HUF2LVDA1FLOW(*lvda, cell, grid, heads);
  // What remains of the tensor flow once the ordinary conductance term is taken off, so that term
  // is not counted twice.
  return (face == Face::Right ? q.east : q.south) - conductance * (heads[cell] - heads[cell + stepTo(face, grid)]);
}

void Huf::addCrossFlows(const Cells<double>& heads, const Flow& flow, Cells<double>& rightSide) const {
  if (!lvda) return;
  for (int k = 1; k <= grid.NLAY; ++k) ::addCrossFlows(*lvda, k, grid, heads, flow, rightSide);
}

namespace {

// The tensors when the value of a parameter grows by a step.
std::vector<Lvda::Tensor> SGWF1HUF2LVDA1DA(const Huf& huf, const Parameters::Parameter& parameter, double step,
                                           const Parameters& parameters, const Flow& flow) {
  const Grid& grid = huf.grid;
  // A copy, so lvda keeps its own tensors and inactive cells hold theirs, which gives them no
  // difference.
  std::vector<Lvda::Tensor> LVDADTENS = huf.lvda->LVDATENS;
  const bool turns = parameter.PARTYP == "LVDA";
  std::vector<double> turn(grid.nodes());
  if (turns)
    forClusters(parameter, parameters, [&](int k, const ClusterFactor& factor) {
      for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) turn[n] += factor[t] * step;
    });
  // For an LVDA parameter these parts add nothing and only the angle turns; for the other types
  // turn stays 0 and only T changes.
  const PartChange parts(parameter, parameters, huf);
  for (int k = 1; k <= grid.NLAY; ++k) {
    const SaturatedLayer layer(huf, k, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.IBOUND[n] == 0) continue;
      Horizontal T = huf.transmissivity(n, flow);
      forSaturatedParts(huf, n, layer.top(t), [&](const Part& p, double A) {
        const Horizontal dT = parts.transmissivity(p, t, A, p.bottom, step);
        T.alongRow += dT.alongRow, T.alongColumn += dT.alongColumn;
      });
      const Place at = grid.place(n);
      LVDADTENS[n] = tensorOf(T.alongRow, T.alongColumn, huf.lvda->LVDAANGLE[n] + turn[n],
                              double{grid.DELC[at.row]} / grid.DELR[at.column]);
    }
  }
  return LVDADTENS;
}

}  // namespace

// The tensors follow from the parameter in ways of their own, so a difference has to do. Tensors are doubles in both
// programs, so it can be small: one of 15 degrees would be wrong by half for an angle near 0.
void Huf::crossFlowsByParameter(const Parameters::Parameter& parameter, double usual, const Parameters& parameters,
                                const Flow& flow, FaceValues& change) const {
  const bool turns = parameter.PARTYP == "LVDA";
  if (!lvda || (!turns && !isHorizontal(parameter.PARTYP))) return;
  // For B = 200 the step is 0.002. A value of 0 would give no step, so usual sets the scale: 50
  // gives 0.0005, and without a positive usual the step is 0.00001.
  double step = turns ? 1e-3 : 1e-5 * parameter.B;
  if (step == 0) step = 1e-5 * (usual > 0 ? usual : 1);
  const std::vector<Lvda::Tensor> LVDADTENS = SGWF1HUF2LVDA1DA(*this, parameter, step, parameters, flow);
  for (int n = 0; n < grid.nodes(); ++n) {
    const FaceFlows dq = SGWF1HUF2LVDA1DF(*lvda, LVDADTENS, n, grid, flow.HNEW);
    // These are changes of flow at the present heads, not of conductance as in
    // conductancesByParameter, and they overwrite what was there.
    change[Face::Right][n] = static_cast<Real>(dq.east / step);
    change[Face::Front][n] = static_cast<Real>(dq.south / step);
  }
}

namespace {

// Storage coefficients of the topmost active cells.
void differentiateTop(const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                      const Time& time, const Flow& flow, Cells<Real>& change) {
  const std::vector<int> topmost = topmostCells(grid, flow);
  forClusters(parameter, parameters, [&](int, const ClusterFactor& factor) {
    for (int t = 0; t < grid.plane(); ++t) {
      const int n = topmost[t];
      // Columns with a negative index and cells of fixed head are passed over. With factor 1, area
      // 100, DELT 10 and a head falling from 5 to 3, a cell releases 100 / 10 · 2 = 20.
      if (n >= 0 && flow.IBOUND[n] > 0)
        change[n] += factor[t] * grid.areaOf(t) / time.DELT * (flow.HOLD[n] - flow.HNEW[n]);
    }
  });
}

}  // namespace

void Huf::storageByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Time& time,
                             const Flow& flow, Cells<Real>& change) const {
  const std::string& type = parameter.PARTYP;
  // Must come before anything divides by DELT or reads HOLD as the start of a step.
  if (time.steady()) return;
  const bool atTheTop = storesAtTheTop(*this, parameters);
  if (type == "SYTP" && atTheTop) return differentiateTop(parameter, parameters, grid, time, flow, change);
  if (!isStorage(type)) return;
  // When storage at the top applies, the topmost cells take no SS or SY from their units.
  // Otherwise −1 matches no cell.
  const std::vector<int> replaced = atTheTop ? topmostCells(grid, flow) : std::vector<int>(grid.plane(), -1);
  const PartChange parts(parameter, parameters, *this);
  for (int n = 0; n < grid.nodes(); ++n) {
    const int k = grid.layerOf(n), t = n % grid.plane();
    // Specific yield has no effect in a layer with LTHUF 0. Cells with IBOUND 0 do go on, with a
    // head from headOf.
    if (flow.IBOUND[n] < 0 || n == replaced[t] || (type == "SY" && LTHUF[k] == 0)) continue;
    const double HOLD = flow.HOLD[n], HNEW = headOf(n, grid, flow), TOP = grid.topOf(n), RATE = grid.areaOf(n) / time.DELT;
    double Q = 0;
    for (const Part& p : partsOf(n)) {
      const double S = parts.factor(p, t) * RATE;
      if (type == "SY")
        Q += released(S, HOLD, HNEW, p.bottom, p.top).at(HNEW);
      else
        Q += S * (double{p.top} - p.bottom) * (LTHUF[k] == 0 ? HOLD - HNEW : std::max(HOLD, TOP) - std::max(HNEW, TOP));
    }
    change[n] = static_cast<Real>(Q);
  }
}

// What the cells of the model conduct and store, put together from the units that lie in them.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "flow/easing.h"
#include "flow/flowterms.h"
#include "flow/hufparts.h"
#include "flow/interblock.h"
#include "util/printers.h"

double UHUF2KDEPF(double decay, double d1, double d2) {
  const double x = decay * std::numbers::ln10 * (d2 - d1), atTop = std::pow(10, -decay * d1);
  return std::abs(x) < 1e-12 ? atTop : -atTop * std::expm1(-x) / x;
}

// ---- Properties of units ----

namespace {

using Property = Huf::Property;

// Calls work(parameter, cluster number, factor) for all clusters of the parameters of a type.
template <class Work>
void forClusters(std::string_view type, const Parameters& parameters, Work work) {
  for (const Parameters::Parameter& p : parameters.table) {
    if (p.PARTYP != type) continue;
    forClusters(p, parameters, [&](int number, const ClusterFactor& factor) { work(p, number, factor); });
  }
}

[[noreturn]] void refuseAdditiveRatio(Units& units) {
  units.write(units.LIST, "(/,/,1X,'Additive VANI parameters not allowed! STOP EXECUTION(UHUF2POP)')"_f);
  USTOP();
}

// Adds the parameters of a type to the values of their units, target(unit). What has no thickness has no properties.
template <class Target>
void UHUF2POP(const Huf& huf, std::string_view type, const Parameters& parameters, Units& units, Target target) {
  forClusters(type, parameters, [&](const Parameters::Parameter& p, int u, const ClusterFactor& factor) {
    if (u < 1) return;
    const std::vector<Real>& thickness = huf.HGU[u - 1].thickness;
    std::vector<Real>& A = target(u - 1);
    A.resize(thickness.size());
    for (int t = 0; t < static_cast<int>(A.size()); ++t) {
      const double f = factor[t];
      if (f * thickness[t] <= 0) continue;
      if (type == "VANI" && A[t] != 0) refuseAdditiveRatio(units);
      A[t] += f * p.B;
    }
  });
}

// A property that no parameter gives takes the unit's flag, when that is a value.
void fillIn(std::vector<Real>& A, Real flag, int plane) {
  if (flag <= 0) return;
  if (A.empty()) A.resize(plane);
  std::ranges::replace(A, Real(0), flag);
}

void findProperties(Huf& huf, const Parameters& parameters, Units& units) {
  const int plane = huf.grid.plane();
  huf.values.assign(huf.HGU.size(), {});
  const auto populate = [&](std::string_view type, Property m) {
    UHUF2POP(huf, type, parameters, units,
             [&](int u) -> std::vector<Real>& { return huf.values[u].of[static_cast<std::size_t>(m)]; });
  };
  populate("HK", Property::HK);
  populate("HANI", Property::HANI);
  populate("VK", Property::VK);
  populate("VANI", Property::VK);
  UHUF2POP(huf, "KDEP", parameters, units, [&](int u) -> std::vector<Real>& { return huf.values[u].decay; });
  if (huf.ISIMTYPE != 0) {
    populate("SS", Property::SS);
    populate("SY", Property::SY);
    forClusters("SY", parameters, [&](const Parameters::Parameter&, int u, const ClusterFactor& factor) {
      if (u < 1) return;
      std::vector<char>& has = huf.values[u - 1].hasSY;
      has.resize(plane);
      for (int t = 0; t < plane; ++t) has[t] |= factor[t] > 0;
    });
  }
  for (std::size_t u = 0; u < huf.HGU.size(); ++u) {
    fillIn(huf.values[u].of[static_cast<std::size_t>(Property::VK)], huf.HGU[u].HGUVANI, plane);
    fillIn(huf.values[u].of[static_cast<std::size_t>(Property::HANI)], huf.HGU[u].HGUHANI, plane);
  }
}

// ---- Parts of units in cells ----

// Calls work(unit, cell, top, bottom) for the part of every unit in every cell that is in the model or can come into it.
template <class Work>
void forParts(const Huf& huf, const Flow& flow, Work work) {
  const Grid& grid = huf.grid;
  for (int u = 0; u < static_cast<int>(huf.HGU.size()); ++u) {
    const Huf::Unit& unit = huf.HGU[u];
    for (int k = 1; k <= grid.NLAY; ++k) {
      const auto TOP = grid.top(k), BOT = grid.bottom(k);
      for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
        if (unit.thickness[t] < Huf::ABSENT || (flow.IBOUND[n] == 0 && !huf.canBecomeWet(n))) continue;
        const Real top = std::min(unit.top[t], TOP[t]), bottom = std::max(unit.top[t] - unit.thickness[t], BOT[t]);
        if (top > bottom) work(u, n, top, bottom);
      }
    }
  }
}

Huf::Part partOf(const Huf& huf, int u, int t, Real top, Real bottom) {
  const double HK = valueOf(huf, u, Property::HK, t), VK = valueOf(huf, u, Property::VK, t);
  const std::vector<Real>& decay = huf.values[u].decay;
  const std::vector<char>& hasSY = huf.values[u].hasSY;
  const double resistivity = huf.HGU[u].isRatio() ? (HK != 0 ? VK / HK : NAN) : (VK != 0 ? 1 / VK : NAN);
  return {.unit = u, .top = top, .bottom = bottom, .HK = static_cast<Real>(HK),
          .HKCOL = static_cast<Real>(HK * valueOf(huf, u, Property::HANI, t)),
          .resistivity = static_cast<Real>(resistivity), .SY = static_cast<Real>(valueOf(huf, u, Property::SY, t)),
          .decay = decay.empty() ? 0 : decay[t], .hasSY = !hasSY.empty() && hasSY[t]};
}

void findParts(Huf& huf, const Flow& flow) {
  const Grid& grid = huf.grid;
  huf.first.assign(static_cast<std::size_t>(grid.nodes()) + 1, 0);
  forParts(huf, flow, [&](int, int n, Real, Real) { ++huf.first[n + 1]; });
  for (int n = 0; n < grid.nodes(); ++n) huf.first[n + 1] += huf.first[n];
  huf.parts.resize(huf.first.back());
  std::vector<std::size_t> next(huf.first.begin(), huf.first.end() - 1);
  forParts(huf, flow, [&](int u, int n, Real top, Real bottom) {
    huf.parts[next[n]++] = partOf(huf, u, n % grid.plane(), top, bottom);
  });
  huf.waterTop = huf.lowerEnd = grid.cells<double>();  // nothing was found with these parts yet
  huf.waterTop.fill(NAN);
}

// ---- Storage ----

void findStorage(Huf& huf, const Parameters& parameters, const Flow& flow) {
  const Grid& grid = huf.grid;
  huf.SCAP = grid.cells<Real>();
  for (int n = 0; n < grid.nodes(); ++n) {
    double S = 0;
    for (const Huf::Part& p : huf.partsOf(n))
      S += valueOf(huf, p.unit, Property::SS, n % grid.plane()) * (double{p.top} - p.bottom);
    huf.SCAP[n] = S * grid.areaOf(n);
  }
  if (!storesAtTheTop(huf, parameters)) return;
  const std::vector<int> topmost = topmostCells(grid, flow);
  for (int n : topmost)
    if (n >= 0) huf.SCAP[n] = 0;
  forClusters("SYTP", parameters, [&](const Parameters::Parameter& p, int, const ClusterFactor& factor) {
    for (int t = 0; t < grid.plane(); ++t)
      if (topmost[t] >= 0) huf.SCAP[topmost[t]] += factor[t] * p.B * grid.areaOf(t);
  });
}

Inflow operator+(const Inflow& a, const Inflow& b) {
  const double slope = a.slope + b.slope;
  return {a.rate + b.rate, slope, slope != 0 ? (a.slope * a.level + b.slope * b.level) / slope : 0};
}

}  // namespace

Inflow Huf::storage(int cell, const Time& time, const Flow& flow) const {
  const double RATE = 1.0 / time.DELT, S = SCAP[cell] * RATE, HOLD = flow.HOLD[cell], HNEW = headOf(cell, grid, flow);
  if (LTHUF[grid.layerOf(cell)] == 0) return {.slope = S, .level = HOLD};
  const double TOP = grid.topOf(cell);
  Inflow total = released(S, HOLD, HNEW, TOP, std::numeric_limits<double>::infinity());
  if (HOLD > TOP && HNEW > TOP) return total;
  const double area = grid.areaOf(cell) * RATE;
  for (const Part& p : partsOf(cell))
    if (p.SY != 0) total = total + released(p.SY * area, HOLD, HNEW, p.bottom, p.top);
  return total;
}

void Huf::storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const {
  for (int n = 0; n < grid.nodes(); ++n) {
    const double HOLD = flow.HOLD[n];
    if (flow.IBOUND[n] < 0) continue;
    double S = SCAP[n];
    if (LTHUF[grid.layerOf(n)] != 0 && HOLD <= grid.topOf(n)) {
      S = 0;
      for (const Part& p : partsOf(n))
        if (p.bottom < HOLD && HOLD <= p.top) S += p.SY * grid.areaOf(n);
    }
    change[n] = S / time.DELT;
  }
}

// ---- Conductances ----

namespace {

// HK and HKCOL of a layer: the mean over the saturated part of each cell.
void findConductivities(Huf& huf, int k, const Flow& flow) {
  const SaturatedLayer layer(huf, k, flow);
  for (int t = 0, n = huf.grid.cell(1, 1, k); t < huf.grid.plane(); ++t, ++n) {
    const double top = layer.waterTop(t);
    if (top == huf.waterTop[n]) continue;
    huf.HK[n] = huf.HKCOL[n] = 0;
    if (top == SaturatedLayer::NOTHING) continue;
    double T = 0, TCOL = 0;
    forSaturatedParts(huf, n, top, [&](const Huf::Part& p, double A) {
      const double w = (A - p.bottom) * decayOf(huf, p, t, A, p.bottom);
      T += w * p.HK;
      TCOL += w * p.HKCOL;
    });
    huf.HK[n] = T / layer.thickness(t);
    huf.HKCOL[n] = TCOL / layer.thickness(t);
  }
}

[[noreturn]] void refuseVertical(const Huf& huf, int u, int t, std::string_view what, Units& units) {
  const Place at = huf.grid.place(t);
  units.write(units.LIST, "(/,/,2X,A,' is zero in column ',I3,' of row ',I3,' of unit ',I3,"
                          "' and vertical conductance cannot be calculated',' (STOP SGWF1HUF2VKA)')"_f,
              what, at.column, at.row, u + 1);
  units.forgetLastRead();
  USTOP();
}

// What the height L of a part resists, whose conductivity is not as simple as that of others.
double unevenResistance(const Huf& huf, const Huf::Part& p, int t, double top, double L, Units& units) {
  const bool ratio = huf.HGU[p.unit].isRatio();
  if (std::isnan(p.resistivity)) refuseVertical(huf, p.unit, t, ratio ? "Horizontal K" : "Vertical K", units);
  const double F = ratio ? decayOf(huf, p, t, top, top - L) : 1;
  if (F == 0) refuseVertical(huf, p.unit, t, "MULTKDEP", units);
  return p.resistivity * L / F;
}

inline double resistance(const Huf& huf, const Huf::Part& p, int t, double top, double bottom, Units& units) {
  const double L = top - bottom;
  if (L <= 0) return 0;
  return p.decay == 0 && !std::isnan(p.resistivity) ? p.resistivity * L : unevenResistance(huf, p, t, top, L, units);
}

// VRES between layer k and the next.
void findResistances(Huf& huf, int k, const Flow& flow, Units& units) {
  const Grid& grid = huf.grid;
  const SaturatedLayer layer(huf, k, flow), next(huf, k + 1, flow);
  const bool isEased = flow.easing && next.convertible;  // that adds the upper half itself
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
    const double top = layer.waterTop(t);
    const double end = lowerEnd(huf, k, t, isEased ? 0 : next.upperHalf(t));
    const double lower = next.IBOUND[t] == 0 ? SaturatedLayer::NOTHING : end;
    if (top == huf.waterTop[n] && lower == huf.lowerEnd[n]) continue;
    huf.lowerEnd[n] = lower;
    huf.VRES[n] = 0;
    if (top == SaturatedLayer::NOTHING || lower == SaturatedLayer::NOTHING) continue;
    forPartsBetween(huf, k, layer, t, lower,
                    [&](const Huf::Part& p, double A, double B) { huf.VRES[n] += resistance(huf, p, t, A, B, units); });
  }
}

// Takes the cells of a layer out of the model to which nothing conducts.
int SGWF1HUF2ELIM(Huf& huf, int k, Flow& flow, Units& units) {
  const Grid& grid = huf.grid;
  int count = 0;
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
    if (flow.IBOUND[n] == 0 || huf.HK[n] != 0) continue;
    if (huf.LAYWT[k] == 0 && huf.VRES[n] != 0) continue;
    flow.takeOut(n, flow.HNOFLO);
    flow.CONDVERT[n] = flow.CONDVERT[n - grid.plane()] = 0;
    if (huf.LAYWT[k] != 0) huf.WETDRY[k][t] = 0;
    const Place at = grid.place(n);
    units.write(units.LIST, "(1X,'NODE (LAYER,ROW,COL)',3I4,"
                            "' ELIMINATED BECAUSE ALL HYDRAULIC CONDUCTIVITIES TO NODE ARE 0')"_f,
                at.layer, at.row, at.column);
    ++count;
  }
  return count;
}

void explainElimination(int count, Units& units) {
  if (count == 0) return;
  units.warn(units.LIST, "(I9,' CELLS ARE OUT OF THE MODEL: NOTHING CONDUCTS WATER TO THEM')"_f, count);
  units.write(units.LIST, "(/,'Nodes are often elminated for the following reasons:',/,/,"
                          "'1) Hydrogeologic units are not continuous throughout the ',"
                          "'model domain and gaps are present, or',/,"
                          "'2) The parameters do not define the hydraulic properties ',"
                          "'for the entire active model domain.',/,/,"
                          "'Check the HGU and parameter definition to make sure there ','are not problems.',/,/)"_f);
}

void SGWF1HUF2HARM(const Huf& huf, int k, std::vector<double>& T, std::vector<double>& U, Flow& flow) {
  conductAlongRows(HarmonicMean{T.data()}, huf.grid, flow.CONDROW.layer(k));
  conductAlongColumns(HarmonicMean{U.data()}, 1, huf.grid, flow.CONDCOL.layer(k));
}

void conductHorizontally(Huf& huf, int k, Flow& flow) {
  const Grid& grid = huf.grid;
  const SaturatedLayer layer(huf, k, flow);
  std::vector<double> T(grid.plane()), U(grid.plane());
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
    if (flow.IBOUND[n] == 0) continue;
    T[t] = huf.HK[n] * layer.thickness(t);
    U[t] = huf.HKCOL[n] * layer.thickness(t);
  }
  if (!huf.lvda) return SGWF1HUF2HARM(huf, k, T, U, flow);
  SGWF1HUF2LVDA1TK(*huf.lvda, k, T, U, grid);
  SGWF1HUF2LVDA1CD(*huf.lvda, k, grid);
}

void conductDownwards(const Huf& huf, int k, Flow& flow) {
  const Grid& grid = huf.grid;
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
    const bool open = flow.IBOUND[n] != 0 && flow.IBOUND[n + grid.plane()] != 0 && huf.VRES[n] > 0;
    flow.CONDVERT[n] = open ? grid.areaOf(t) / huf.VRES[n] : 0;
  }
}

// Makes the layers anew for which changed(k) holds, and the vertical conductances that lead to them.
template <class Changed>
void build(Huf& huf, Changed changed, Flow& flow, Units& units) {
  const int NLAY = huf.grid.NLAY;
  const auto touched = [&](int k) { return k < NLAY && (changed(k) || changed(k + 1)); };
  for (int k = 1; k <= NLAY; ++k) {
    if (changed(k)) findConductivities(huf, k, flow);
    if (touched(k)) findResistances(huf, k, flow, units);
  }
  for (int k = 1; k <= NLAY; ++k) {
    const SaturatedLayer layer(huf, k, flow);
    if (changed(k))
      for (int t = 0, n = huf.grid.cell(1, 1, k); t < huf.grid.plane(); ++t, ++n) huf.waterTop[n] = layer.waterTop(t);
  }
  int eliminated = 0;
  for (int k = 1; k <= NLAY; ++k)
    if (!flow.easing && (changed(k) || touched(k))) eliminated += SGWF1HUF2ELIM(huf, k, flow, units);
  explainElimination(eliminated, units);
  for (int k = 1; k <= NLAY; ++k) {
    if (changed(k)) conductHorizontally(huf, k, flow);
    if (touched(k)) conductDownwards(huf, k, flow);
  }
}

// Whether anything conducts to a cell doesn't depend on the head that it starts with. Time steps find out which cells are dry.
void buildFull(Huf& huf, Flow& flow, Units& units) {
  const Cells<double> HNEW = flow.HNEW;
  for (int n = 0; n < huf.grid.nodes(); ++n)
    if (flow.IBOUND[n] != 0) flow.HNEW[n] = std::max<double>(HNEW[n], huf.grid.topOf(n));
  build(huf, [](int) { return true; }, flow, units);
  for (int n = 0; n < huf.grid.nodes(); ++n)
    if (flow.IBOUND[n] != 0) flow.HNEW[n] = HNEW[n];
}

// ---- Echo ----

// What parameters of type VK give a unit that has no ratio to fall back on: its ratio isn't shown as a conductivity.
std::vector<Real> verticalConductivities(const Huf& huf, int u, const Parameters& parameters, Units& units) {
  std::vector<std::vector<Real>> VK(huf.HGU.size());
  UHUF2POP(huf, "VK", parameters, units, [&](int v) -> std::vector<Real>& { return VK[v]; });
  return VK[u];
}

void printProperty(const Huf& huf, int u, Property m, int code, const Parameters& parameters, Units& units) {
  const Grid& grid = huf.grid;
  const Huf::Unit& unit = huf.HGU[u];
  constexpr std::string_view labels[] = {"   HYD. COND. ALONG ROWS", "  HORIZ. ANI. (COL./ROW)",
                                         "     VERTICAL HYD. COND.", "        SPECIFIC STORAGE",
                                         "          SPECIFIC YIELD"};
  const std::string_view label = m == Property::VK && unit.HGUVANI > 0 ? " HORIZ. TO VERTICAL ANI."
                                                                       : labels[static_cast<std::size_t>(m)];
  std::vector<Real> A = m == Property::VK && unit.HGUVANI <= 0 ? verticalConductivities(huf, u, parameters, units)
                                                               : huf.values[u].of[static_cast<std::size_t>(m)];
  A.resize(grid.plane());
  units.write(units.LIST, "(/,/,1X,A,' FOR UNIT ',A)"_f, label, unit.HGUNAM);
  if (uniform(A)) {
    units.write(units.LIST, "(/,1X,A,' =',1P,G14.6)"_f, label, A[0]);
    return;
  }
  units.write(units.LIST, "(/,/,11X,A)"_f, label);
  UPRINT2DREAL(A, "                ", 0, 0, grid.NCOL, grid.NROW, 0, code, units.LIST, units);
}

void printProperties(const Huf& huf, const Parameters& parameters, Units& units) {
  for (int u = 0; u < static_cast<int>(huf.HGU.size()); ++u)
    for (std::size_t m = 0; m < Huf::PROPERTIES; ++m)
      if (const int code = huf.HGU[u].HGUPRN[m]; code > 0)
        printProperty(huf, u, static_cast<Property>(m), code, parameters, units);
}

void warnOfMissingAnisotropy(const Huf& huf, Units& units) {
  for (std::size_t u = 0; u < huf.HGU.size(); ++u) {
    if (huf.values[u].of[static_cast<std::size_t>(Property::HANI)].empty())
      units.warn(units.LIST, "('UNIT ',A,' HAS NO HORIZONTAL ANISOTROPY: IT CONDUCTS NOTHING ALONG COLUMNS')"_f,
                 huf.HGU[u].HGUNAM);
    if (huf.HGU[u].HGUVANI < 0 && huf.values[u].of[static_cast<std::size_t>(Property::VK)].empty())
      units.warn(units.LIST, "('UNIT ',A,' HAS NO VERTICAL ANISOTROPY: IT ADDS NO VERTICAL RESISTANCE')"_f,
                 huf.HGU[u].HGUNAM);
  }
}

}  // namespace

// ---- The phases ----

void GWF1HUF2RPPA(Huf& huf, const Time& time, const Parameters& parameters, Flow& flow, Units& units) {
  const Grid& grid = huf.grid;
  huf.HK = huf.HKCOL = huf.VRES = grid.cells<Real>();
  findProperties(huf, parameters, units);
  warnOfMissingAnisotropy(huf, units);
  if (huf.lvda) {
    huf.lvda->LVDAANGLE.fill(0);
    forClusters("LVDA", parameters, [&](const Parameters::Parameter& p, int k, const ClusterFactor& factor) {
      const auto angle = huf.lvda->LVDAANGLE.layer(k);
      for (int t = 0; t < grid.plane(); ++t) angle[t] += factor[t] * p.B;
    });
  }
  findParts(huf, flow);
  for (int k = 1; k <= grid.NLAY; ++k)
    if (huf.LTHUF[k] == 0) wetAndDry(huf.wetting, huf.WETDRY, huf, k, time, flow, units);
  buildFull(huf, flow, units);
  if (huf.ISIMTYPE != 0) findStorage(huf, parameters, flow);
  printProperties(huf, parameters, units);
}

void GWF1HUF2AD(Huf& huf, Flow& flow) { startFromBottom(huf.wetting, huf.grid, flow); }

namespace {

void requireYield(const Huf& huf, int n, const Flow& flow, Units& units) {
  const double TOP = huf.grid.topOf(n);
  if (flow.HOLD[n] > TOP && flow.HNEW[n] > TOP) return;
  for (const Huf::Part& p : huf.partsOf(n))
    if (p.hasSY) return;
  const Place at = huf.grid.place(n);
  units.write(units.LIST, "('Sy not defined for cell at (layer,row,column):',3(I4,','))"_f, at.layer, at.row, at.column);
  USTOP();
}

void addStorage(const Huf& huf, const Time& time, Flow& flow, Units& units) {
  const Grid& grid = huf.grid;
  if (time.steady()) return;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const auto SCAP = huf.SCAP.layer(k);
    if (huf.LTHUF[k] == 0) {
      addLayerStorage(LayerStorage(SCAP, SCAP, false, k, grid, time, flow), k, grid, flow);
      continue;
    }
    const auto storage = [&, first = grid.cell(1, 1, k)](int t) {
      requireYield(huf, first + t, flow, units);
      return huf.storage(first + t, time, flow);
    };
    addLayerStorage(storage, k, grid, flow);
  }
}

}  // namespace

void GWF1HUF2FM(Huf& huf, const Time& time, Flow& flow, Units& units) {
  const Grid& grid = huf.grid;
  for (int k = 1; k <= grid.NLAY; ++k)
    if (huf.LTHUF[k] != 0) wetAndDry(huf.wetting, huf.WETDRY, huf, k, time, flow, units);
  build(huf, [&](int k) { return huf.LTHUF[k] != 0; }, flow, units);
  if (huf.lvda)
    for (int k = 1; k <= grid.NLAY; ++k) SGWF1HUF2FMH(*huf.lvda, k, grid, flow);
  addStorage(huf, time, flow, units);
  dropStoredWater(huf, time, flow);
  if (flow.easing) easeConductances(huf, flow);
  limitLeakage(huf, flow);
}

// ---- What others may ask ----

double Huf::flowThrough(Face face, int cell, const Flow& flow) const {
  if (!lvda || face == Face::Lower || conductances(face, flow)[cell] == 0) return FlowPackage::flowThrough(face, cell, flow);
  const FaceFlows flows = SGWF1HUF2LVDA1FLOW(*lvda, cell, grid, flow.HNEW);
  return face == Face::Right ? flows.east : flows.south;
}

Horizontal Huf::transmissivity(int cell, const Flow& flow) const {
  const double b = saturatedThickness(cell, flow);
  return {HK[cell] * b, HKCOL[cell] * b};
}

std::optional<Horizontal> Huf::conductivity(int cell) const { return Horizontal{HK[cell], HKCOL[cell]}; }

FlowPackage::ConductingPart Huf::conductingPart(int cell, const Flow& flow) const {
  const int t = cell % grid.plane();
  const double h = flow.HNEW[cell];
  double full = 0, filled = 0, byHead = 0;
  for (const Part& p : partsOf(cell)) {
    const double top = std::clamp<double>(h, p.bottom, p.top);
    full += p.HK * (double{p.top} - p.bottom) * decayOf(*this, p, t, p.top, p.bottom);
    if (top > p.bottom) filled += p.HK * (top - p.bottom) * decayOf(*this, p, t, top, p.bottom);
    if (h > p.bottom && h < p.top) byHead += p.HK * decayAt(*this, p, t, h);
  }
  return {filled / full, byHead / full};
}

double Huf::stopAtBody(int cell, double from, double to) const {
  const double little = 1e-6 * (double{grid.topOf(cell)} - grid.bottomOf(cell));
  for (const Part& p : partsOf(cell)) {
    if (p.bottom <= grid.bottomOf(cell)) continue;
    if (from > p.bottom && to < p.bottom - little) to = p.bottom - little;
    if (from <= p.bottom && to > p.bottom + little) to = p.bottom + little;
  }
  return to;
}

namespace {

// What the parts of a cell resist above an elevation, for each unit of area.
double resistanceAbove(const Huf& huf, int cell, double lowest) {
  const int t = cell % huf.grid.plane();
  double R = 0;
  for (const Huf::Part& p : huf.partsOf(cell)) {
    const double bottom = std::max<double>(p.bottom, lowest);
    if (p.top > bottom) R += p.resistivity * (p.top - bottom) / (huf.HGU[p.unit].isRatio() ? decayOf(huf, p, t, p.top, bottom) : 1);
  }
  return R;
}

}  // namespace

std::optional<double> Huf::verticalConductivity(int cell) const {
  const double R = resistanceAbove(*this, cell, grid.bottomOf(cell));
  if (!(R > 0)) return {};
  return (double{grid.topOf(cell)} - grid.bottomOf(cell)) / R;
}

std::optional<double> Huf::conductanceOfUpperHalf(int cell) const {
  const double R = resistanceAbove(*this, cell, (double{grid.topOf(cell)} + grid.bottomOf(cell)) / 2);
  if (!(R > 0)) return {};
  return grid.areaOf(cell) / R;
}

std::optional<double> Huf::primaryStorage(int cell) const {
  if (ISIMTYPE == 0) return {};
  return SCAP[cell];
}

void Huf::refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const {
  const Place at = grid.place(cell);
  const double top = SaturatedLayer(*this, at.layer, flow).top(cell % grid.plane()), bottom = grid.bottomOf(cell);
  units.write(units.LIST, "(1X,/,1X,'CONSTANT-HEAD CELL WENT DRY',' -- SIMULATION ABORTED')"_f);
  units.writeFree(units.LIST, top, bottom, top - bottom);
  units.write(units.LIST, "(1X,'LAYER=',I2,'   ROW=',I3,'   COLUMN=',I3,'   ITERATION=',I3,'   TIME STEP=',I3,"
                          "'   STRESS PERIOD=',I3)"_f,
              at.layer, at.row, at.column, flow.KOUTER, time.KSTP, time.KPER);
  USTOP();
}

bool Huf::canBecomeWet(int cell) const { return isWettable(WETDRY, cell, grid); }

// ---- What the driver asks ----

void Huf::prepare(const Time& time, const Parameters& parameters, int, Flow& flow, Units& units) {
  GWF1HUF2RPPA(*this, time, parameters, flow, units);
}
void Huf::advance(const Time&, Flow& flow) { GWF1HUF2AD(*this, flow); }
void Huf::formulate(const Time& time, Flow& flow, Units& units) { GWF1HUF2FM(*this, time, flow, units); }

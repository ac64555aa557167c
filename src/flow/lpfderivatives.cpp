// What conductances and storage change with parameters and heads, for sensitivities.

#include <algorithm>

#include "flow/flowterms.h"
#include "flow/interblock.h"
#include "flow/lpf.h"
#include "flow/saturatedlayer.h"
#include "util/parameterarrays.h"

namespace {

using Plane = std::vector<double>;

// What the parameter's value is multiplied by in the cells of a layer; empty when it has no cluster there.
Plane factorsIn(int k, const Parameters::Parameter& p, const Parameters& parameters, const Grid& grid) {
  Plane F;
  forFactors(p, k, parameters, grid.plane(), [&](int t, Real factor) {
    F.resize(static_cast<std::size_t>(grid.plane()));
    F[t] += factor;
  });
  return F;
}

bool isConductivity(const std::string& type) {
  return type == "HK" || type == "HANI" || type == "VK" || type == "VANI" || type == "VKCB";
}

double anisotropy(const Lpf& lpf, int k, int t) { return lpf.CHANI[k] > 0 ? lpf.CHANI[k] : lpf.HANI[k][t]; }

void differentiateHorizontal(const Lpf& lpf, int k, const std::string& type, const Plane& F, const Flow& flow,
                             FaceValues& change) {
  const Grid& grid = lpf.grid;
  const SaturatedLayer water(lpf, k, flow);
  ChangingTransmissivity rows(grid.plane()), columns(grid.plane());
  for (int t = 0; t < grid.plane(); ++t) {
    const double b = water.thickness(t), A = anisotropy(lpf, k, t), K = std::max(0.0, double{lpf.HK[k][t]});
    rows.T[t] = K * b;
    columns.T[t] = K * b * A;
    rows.dT[t] = type == "HK" ? F[t] * b : 0;
    columns.dT[t] = type == "HK" ? F[t] * b * A : F[t] * b * K;
  }
  if (type == "HK") conductAlongRows(rows.whole(), grid, change[Face::Right].layer(k));
  conductAlongColumns(columns.whole(), 1, grid, change[Face::Front].layer(k));
}

// Conductance is area over resistance, which changes by `resistance` × area.
void addResistance(double resistance, int upper, const Grid& grid, const Flow& flow, FaceValues& change) {
  const double C = flow.CONDVERT[upper];
  change[Face::Lower][upper] -= C * C * resistance / grid.areaOf(upper);
}

void differentiateVertical(const Lpf& lpf, int k, const std::string& type, const Plane& F, const Flow& flow,
                           FaceValues& change) {
  const Grid& grid = lpf.grid;
  const SaturatedLayer water(lpf, k, flow);
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
    if (F[t] == 0 || flow.IBOUND[n] == 0) continue;
    if (type == "VKCB") {
      const double bed = double{grid.bottom(k)[t]} - grid.bedBottom(k)[t], K = lpf.VKCB[k][t];
      if (K > 0) addResistance(-bed * F[t] / (K * K), n, grid, flow, change);
      continue;
    }
    const double HK = lpf.HK[k][t], VKA = lpf.VKA[k][t];
    if (VKA <= 0 || HK <= 0) continue;
    const double resistivity = type == "VK" ? -F[t] / (VKA * VKA) : type == "VANI" ? F[t] / HK : -F[t] * VKA / (HK * HK);
    addResistance(water.thickness(t) / 2 * resistivity, n, grid, flow, change);
    if (k > 1) {
      const double upperHalf = water.upperHalf(t) * (double{grid.topOf(n)} - grid.bottomOf(n)) / 2;
      addResistance(upperHalf * resistivity, n - grid.plane(), grid, flow, change);
    }
  }
}

}  // namespace

void Lpf::conductancesByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Flow& flow,
                                  FaceValues& change) const {
  const std::string& type = p.PARTYP;
  if (!isConductivity(type)) return;
  const bool horizontal = type == "HK" || type == "HANI";
  for (int k = 1; k <= grid.NLAY; ++k) {
    const Plane F = factorsIn(k, p, parameters, grid);
    if (F.empty()) continue;
    if (horizontal) differentiateHorizontal(*this, k, type, F, flow, change);
    if (!horizontal || (type == "HK" && LAYVKA[k] != 0)) differentiateVertical(*this, k, type, F, flow, change);
  }
}

void Lpf::conductivitiesByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Flow&,
                                    Cells<Conductivities>& change) const {
  const std::string& type = p.PARTYP;
  if (!isConductivity(type)) return;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const Plane F = factorsIn(k, p, parameters, grid);
    const auto grow = [&](const Planes& of, auto work) {
      for (int t = 0, n = grid.cell(1, 1, k); t < static_cast<int>(F.size()); ++t, ++n)
        if (of[k][t] > 0) work(n, F[t] / of[k][t]);
    };
    // What lies between a cell and the one above it: the upper half of the one, and a confining bed.
    const auto growFromAbove = [&](int n, double part) {
      const double half = *FlowPackage::conductanceFromAbove(n);
      change[n].vertical += part;
      if (half > 0) change[n].fromAbove += part * *conductanceFromAbove(n) / half;
    };
    if (type == "HK")
      grow(HK, [&](int n, double part) {
        change[n].alongRow += part, change[n].alongColumn += part;
        if (LAYVKA[k] != 0) growFromAbove(n, part);
      });
    if (type == "HANI") grow(HANI, [&](int n, double part) { change[n].alongColumn += part; });
    if (type == "VK") grow(VKA, growFromAbove);
    if (type == "VANI") grow(VKA, [&](int n, double part) { growFromAbove(n, -part); });
    if (type == "VKCB" && k < grid.NLAY)
      grow(VKCB, [&](int n, double part) {
        const int below = n + grid.plane();
        const double half = *FlowPackage::conductanceFromAbove(below);
        if (half > 0) change[below].fromAbove += part * (1 - *conductanceFromAbove(below) / half);
      });
  }
}

void Lpf::conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const {
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (LAYTYP[k] == 0) continue;
    const SaturatedLayer water(*this, k, flow);
    const bool ownMean = LAYAVG[k] == 2;  // thickness has a mean of its own
    ChangingWithHead rows(grid.plane()), columns(grid.plane());
    Plane b(static_cast<std::size_t>(grid.plane()));
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      b[t] = water.thickness(t);
      const double K = std::max(0.0, double{HK[k][t]}), A = anisotropy(*this, k, t), height = ownMean ? b[t] > 0 : b[t];
      rows.x[t] = K * height;
      columns.x[t] = K * height * A;
      if (!water.hasWaterTable(t)) continue;
      rows.dx[t] = ownMean ? 1 : K;
      columns.dx[t] = ownMean ? 1 : K * A;
      const double VK = *verticalConductivity(n);
      if (VK > 0) addResistance(0.5 / VK, n, grid, flow, first);
    }
    const auto by = [&](auto meanOf) { differentiateByHead(meanOf, rows, columns, 1, k, grid, first, other); };
    if (LAYAVG[k] == 0) by([](const Plane& T) { return HarmonicMean{T.data()}; });
    if (LAYAVG[k] == 1) by([](const Plane& T) { return LogarithmicMean{T.data()}; });
    if (LAYAVG[k] == 2) by([&](const Plane& K) { return UnconfinedMean{K.data(), b.data()}; });
  }
}

// The storage that there would be if the parameter alone gave the coefficients, each per unit of its value.
void Lpf::storageByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Time& time,
                             const Flow& flow, Cells<Real>& change) const {
  if (time.steady() || (p.PARTYP != "SS" && p.PARTYP != "SY")) return;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (p.PARTYP == "SY" && LAYTYP[k] == 0) continue;
    const Plane F = factorsIn(k, p, parameters, grid);
    if (F.empty()) continue;
    std::vector<Real> S(F.size()), none(F.size());
    const auto TOP = grid.top(k), BOT = grid.bottom(k);
    for (int t = 0; t < grid.plane(); ++t) {
      const double height = p.PARTYP == "SS" ? double{TOP[t]} - BOT[t] : 1;
      S[t] = F[t] * height * grid.areaOf(t);
    }
    const LayerStorage storage = p.PARTYP == "SS" ? LayerStorage(S, none, headLimitedByTop(k), k, grid, time, flow)
                                                  : LayerStorage(none, S, true, k, grid, time, flow);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if (flow.IBOUND[n] >= 0 && F[t] != 0) change[n] = storage(t).at(storage.head(t));
  }
}

void requireHarmonicMean(const Lpf& lpf, const Parameters::Parameter& p, const Parameters& parameters, Units& units) {
  if (p.PARTYP != "HK" && p.PARTYP != "HANI") return;
  for (int c = p.first; c <= p.last; ++c) {
    const int k = parameters.PARCLUSTER[c].layer;
    if (lpf.LAYAVG[k] == 0) continue;
    units.write(units.GLOBAL,
                "(/,1X,'*** ERROR: Sensitivity for parameter ',A,' cannot be calculated',/,"
                "1X,'because interblock transmissivity averaging method for layer ',I3,' is',/,"
                "1X,'specified as ',A,'.  To calculate sensitivity for \"HK\" or \"HANI\" ',/,"
                "1X,'type parameters, specify averaging method as HARMONIC MEAN.',/,"
                "1X,'-- STOP EXECUTION (GWF1LPF1RPGD)')"_f,
                p.PARNAM, k, lpf.LAYAVG[k] == 1 ? "LOGARITHMIC" : "LOG-ARITH  ");
    USTOP();
  }
}

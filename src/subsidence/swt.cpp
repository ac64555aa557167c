#include "subsidence/swt.h"

#include <algorithm>

#include "state/inflow.h"
#include "subsidence/interbeds.h"
#include "subsidence/swtstress.h"
#include "util/budgetrecords.h"
#include "util/sheets.h"

// ---- Stresses ----

namespace {

constexpr double LOG10E = 0.4342942;  // from the natural logarithm to that of compression indices

// The weight of each cell is added to what lies above it: moist ground above the water table, full ground below.
void findWeights(Swt& swt, const Grid& grid, const Flow& flow) {
  for (int k = 1; k <= grid.NLAY; ++k) {
    const auto tops = grid.top(k), bottoms = grid.bottom(k);
    const Real* above = k == 1 ? swt.LOAD.data() : &swt.GEOSTRESS[grid.cell(1, 1, k - 1)];
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const double TOP = tops[t], BOT = bottoms[t];
      const double level = flow.IBOUND[n] == 0 ? BOT : std::clamp(flow.HNEW[n], BOT, TOP);
      swt.CENTERELEV[n] = (BOT + (level > BOT ? level : TOP)) / 2;
      swt.GEOSTRESS[n] = above[t] + (TOP - level) * swt.SGMOIST[t] + (level - BOT) * swt.SGSAT[t];
    }
  }
}

void findEffectiveStress(Swt& swt, const Grid& grid, const Flow& flow, Units& units) {
  for (int n = 0; n < grid.nodes(); ++n) {
    swt.EFFSTRESS[n] = flow.IBOUND[n] == 0 ? 0 : swt.GEOSTRESS[n] - flow.HNEW[n] + grid.bottomOf(n);
    if (swt.EFFSTRESS[n] >= 0) continue;
    const Place at = grid.place(n);
    units.write(units.LIST, "(' NEGATIVE EFFECTIVE STRESS VALUE AT (ROW,COL,LAY):',3I5,/,'   ABORTING...')"_f, at.row,
                at.column, at.layer);
    units.forgetLastRead();
    USTOP();
  }
}

// What the grains bear in the middle of the water, when they bear `stress` at the bottom.
double atCenter(double stress, double center, double BOT, double SGSAT) { return stress - (center - BOT) * (SGSAT - 1); }
double atCenter(const Swt& swt, int n, int t, const Grid& grid) {
  return atCenter(swt.EFFSTRESS[n], swt.CENTERELEV[n], grid.bottomOf(n), swt.SGSAT[t]);
}

// A cell that has water for the first time: its stress counts from now on, and storage follows from it.
void begin(Swt& swt, int n, const Grid& grid) {
  const int t = n % grid.plane();
  swt.known[n] = 1;
  swt.PCSTRESS[n] = swt.PCSOPT ? swt.EFFSTRESS[n] + swt.PCSOFFSET[n] : std::max(swt.EFFSTRESS[n], swt.PCSTRESS[n]);
  swt.EFFSTRESSOLD[n] = swt.EFFSTRESS[n];
  for (Swt::System& s : swt.systems) {
    if (s.layer != grid.layerOf(n)) continue;
    const double factor = swt.INDEXOPT ? (1 + s.VOID[t]) * atCenter(swt, n, t, grid) : LOG10E;
    s.CR[t] *= std::max(0.0, factor) * grid.areaOf(t);
    s.CC[t] *= std::max(0.0, factor) * grid.areaOf(t);
  }
}

void showStorage(const Swt& swt, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  const Time start = time;
  for (std::size_t i = 0; i < swt.systems.size(); ++i) {
    const Swt::System& s = swt.systems[i];
    const auto show = [&](const std::vector<Real>& C, std::string_view TEXT) {
      std::vector<Real> A(grid.plane());
      for (int t = 0, n = grid.cell(1, 1, s.layer); t < grid.plane(); ++t, ++n) {
        if (flow.IBOUND[n] == 0) continue;
        const double center = (1 + s.VOID[t]) * atCenter(swt, n, t, grid);
        const double divisor = grid.areaOf(t) * (swt.INDEXOPT ? LOG10E : center);
        A[t] = divisor > 0 ? C[t] / divisor : 0;
      }
      units.write(units.LIST, "(' The following array is for system',I4,' of compressible interbeds:')"_f,
                  static_cast<int>(i) + 1);
      printSheet(swt.storage.code, {TEXT, grid.NCOL, grid.NROW, s.layer}, A, start, units);
    };
    show(s.CR, swt.INDEXOPT ? "   EQUIVALENT Cr" : " EQUIVALENT Sske");
    show(s.CC, swt.INDEXOPT ? "   EQUIVALENT Cc" : " EQUIVALENT Sskv");
  }
}

}  // namespace

void startStresses(Swt& swt, std::string_view what, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  findWeights(swt, grid, flow);
  findEffectiveStress(swt, grid, flow, units);
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] > 0) begin(swt, n, grid);
    else if (swt.PCSOPT) swt.PCSTRESS[n] = 0;
  }
  swt.EFFSTRESS0 = swt.EFFSTRESS;
  swt.PCSTRESS0 = swt.PCSTRESS;
  swt.GEOSTRESS0 = swt.GEOSTRESS;

  Time start = time;
  start.KPER = start.KSTP = 1;
  const auto show = [&](const Swt::Print& print, const Cells<Real>& A, std::string_view TEXT) {
    for (int k = 1; print.flag >= 1 && k <= grid.NLAY; ++k) {
      units.write(units.LIST, "(/,' The following is a calculated (or recalculated) ',A)"_f, what);
      printSheet(print.code, {TEXT, grid.NCOL, grid.NROW, k}, A.layer(k), start, units);
    }
  };
  show(swt.center, swt.CENTERELEV, "CENTER ELEVATION");
  show(swt.geostatic, swt.GEOSTRESS, "GEOSTATIC STRESS");
  show(swt.effective, swt.EFFSTRESS, "EFFECTIVE STRESS");
  show(swt.preconsolidation, swt.PCSTRESS, "PRECONSOL STRESS");
  if (swt.storage.flag >= 1) showStorage(swt, grid, start, flow, units);
}

void GWF1SWT1RPSS(Swt& swt, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  if (time.KPER != 2 || time.SSFLAG[1] == 0) return;
  startStresses(swt, "SUB-WT array after the initial steady-state stress period:", grid, time, flow, units);
}

// ---- Storage ----

namespace {

// What a system releases while the effective stress changes. The geostatic stress is that of the last heads, the storage that
// of the stress at the start of the time step.
inline Inflow released(const Swt& swt, const Swt::System& s, int t, int n, double TOP, double BOT, const Time& time,
                       const Flow& flow) {
  if (!swt.known[n]) return {};
  const double h = flow.HNEW[n], start = swt.EFFSTRESSOLD[n], P = swt.PCSTRESS[n];
  const double center = atCenter(start, swt.CENTERELEV[n], BOT, swt.SGSAT[t]);
  if (center <= 0) return {};  // nothing rests on the grains
  const double fraction = swt.THICKOPT ? std::clamp((h - BOT) / (TOP - BOT), 0.0, 1.0) : 1;
  const double F = s.THICK[t] * fraction / (time.DELT * (1 + s.VOID[t]) * center), E = F * s.CR[t];
  const double V = swt.GEOSTRESS[n] - h + BOT > P ? F * s.CC[t] : E;
  return {.rate = E * (P - start), .slope = V, .level = swt.GEOSTRESS[n] + BOT - P};
}

}  // namespace

void GWF1SWT1FM(Swt& swt, const Grid& grid, const Time& time, Flow& flow) {
  if (time.steady()) return;
  findWeights(swt, grid, flow);
  for (const Swt::System& s : swt.systems) {
    const auto TOP = grid.top(s.layer), BOT = grid.bottom(s.layer);
    for (int t = 0, n = grid.cell(1, 1, s.layer); t < grid.plane(); ++t, ++n)
      if (flow.IBOUND[n] > 0) addInflow(released(swt, s, t, n, TOP[t], BOT[t], time, flow), n, flow);
  }
}

void GWF1SWT1BD(Swt& swt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  Rates rates;
  for (Swt::System& s : swt.systems)
    for (int t = 0, n = grid.cell(1, 1, s.layer); t < grid.plane(); ++t, ++n) {
      s.flow[t] = 0;
      if (time.steady() || flow.IBOUND[n] <= 0) continue;
      const double Q = released(swt, s, t, n, grid.topOf(n), grid.bottomOf(n), time, flow).at(flow.HNEW[n]);
      const double D = Q * time.DELT / grid.areaOf(t);
      s.flow[t] = Q;
      s.SYSCOMP[t] += D;
      rates.add(Q);
      if (!swt.VOIDOPT || s.THICK[t] <= 0) continue;
      const double strain = -D / s.THICK[t];
      s.VOID[t] = (1 + strain) * s.VOID[t] + strain;
      s.THICK[t] *= 1 + strain;
    }
  OutsideWater water = waterOf(swt.systems, "SWT", "INTERBED STORAGE", grid);
  if (FlowOutput(swt.SWCBUNIT, budget.saving).saves()) saveByCell(water, swt.SWCBUNIT, grid, time, units);
  budget.add(std::move(water), rates, time.DELT);

  // The stresses at the end of the step, with which the next one begins.
  findWeights(swt, grid, flow);
  findEffectiveStress(swt, grid, flow, units);
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    if (!swt.known[n] && !time.steady()) {
      begin(swt, n, grid);
      continue;
    }
    swt.PCSTRESS[n] = std::max(swt.PCSTRESS[n], swt.EFFSTRESS[n]);
    swt.EFFSTRESSOLD[n] = swt.EFFSTRESS[n];
  }
}

// ---- Output ----

namespace {

struct Show {
  Swt& swt;
  const Grid& grid;
  const Time& time;
  Units& units;

  // A layer, or a system in a layer.
  void operator()(int m, std::string_view TEXT, int layer, int number, std::span<const Real> values) const {
    swt.outputs.show(m, TEXT, layer, number, values, grid, time, units);
  }
  void layers(int m, std::string_view TEXT, const Cells<Real>& A, const Cells<Real>* start = nullptr) const {
    if (!swt.outputs.shows(m, time)) return;
    std::vector<Real> change;
    for (int k = 1; k <= grid.NLAY; ++k) {
      change.assign(A.layer(k).begin(), A.layer(k).end());
      for (std::size_t t = 0; start && t < change.size(); ++t) change[t] -= start->layer(k)[t];
      (*this)(m, TEXT, k, k, change);
    }
  }
  void systems(int m, std::string_view TEXT, std::vector<Real> Swt::System::* values) const {
    if (!swt.outputs.shows(m, time)) return;
    for (std::size_t n = 0; n < swt.systems.size(); ++n) {
      if (swt.outputs.prints(m, time))
        units.write(units.LIST, "(/,1X,' SYSTEM',I4,' OF SUBWT INTERBEDS:')"_f, static_cast<int>(n) + 1);
      (*this)(m, TEXT, swt.systems[n].layer, static_cast<int>(n) + 1, swt.systems[n].*values);
    }
  }
};

void showSubsidence(const Show& show) {
  std::vector<Real> sum(show.grid.plane());
  for (const Swt::System& s : show.swt.systems)
    for (std::size_t t = 0; t < sum.size(); ++t) sum[t] += s.SYSCOMP[t];
  if (show.swt.outputs.prints(1, show.time))
    show.units.write(show.units.LIST, "(' The following subsidence array is the sum',/,"
                                      "' of compaction values for all systems of interbeds:')"_f);
  show(1, "      SUBSIDENCE", 1, 1, sum);
  show.systems(3, "SYSTM COMPACTION", &Swt::System::SYSCOMP);
}

void showCompaction(const Show& show) {
  Cells<Real> A = show.grid.cells<Real>();
  const auto holds = [&](int k) {
    return std::ranges::any_of(show.swt.systems, [&](const Swt::System& s) { return s.layer == k; });
  };
  for (const Swt::System& s : show.swt.systems)
    for (int t = 0; t < show.grid.plane(); ++t) A.layer(s.layer)[t] += s.SYSCOMP[t];
  for (int k = 1; k <= show.grid.NLAY; ++k)
    if (holds(k)) show(2, "LAYER COMPACTION", k, k, A.layer(k));
  for (int n = show.grid.nodes() - show.grid.plane() - 1; n >= 0; --n) A[n] += A[n + show.grid.plane()];
  show.layers(4, "  Z DISPLACEMENT", A);  // the top of a layer sinks by all that is compressed below it
}

}  // namespace

void GWF1SWT1OT(Swt& swt, const Grid& grid, const Time& time, Units& units) {
  const Show show{swt, grid, time, units};
  if (swt.outputs.shows(1, time)) showSubsidence(show);
  if (swt.outputs.shows(2, time) || swt.outputs.shows(4, time)) showCompaction(show);
  show.layers(5, "PRECONSOL STRESS", swt.PCSTRESS);
  show.layers(6, "CHANGE IN PCSTRS", swt.PCSTRESS, &swt.PCSTRESS0);
  show.layers(7, "GEOSTATIC STRESS", swt.GEOSTRESS);
  show.layers(8, "CHANGE IN G-STRS", swt.GEOSTRESS, &swt.GEOSTRESS0);
  show.layers(9, "EFFECTIVE STRESS", swt.EFFSTRESS);
  show.layers(10, "CHANGE IN EFF-ST", swt.EFFSTRESS, &swt.EFFSTRESS0);
  show.systems(11, "      VOID RATIO", &Swt::System::VOID);
  show.systems(12, "       THICKNESS", &Swt::System::THICK);
  show.layers(13, "CENTER ELEVATION", swt.CENTERELEV);
}

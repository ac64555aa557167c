#include "transport/flowstep/coefficients.h"

#include <algorithm>
#include <cmath>

#include "transport/reports/slices.h"
#include "transport/state/schedule.h"

namespace {

using Three = std::array<double, 3>;

double harmonicMean(double a, double b) { return a > 0 && b > 0 ? 2 * a * b / (a + b) : 0; }

class Coefficients {
 public:
  explicit Coefficients(Transport& t) : s(t.subgrid), options(t.options), water(t.water), dispersion(t.dispersion) {}

  void clear() {
    for (Axis axis : AXES)
      for (Axis along : AXES) {
        if (along != axis && options.NODISP) continue;
        Cells<Real>& D = dispersion.DISP[axis][along];
        if (D.empty()) D = s.cells<Real>();
        D.fill(0);
      }
  }

  // What the aquifer or a barrier has on the way from a cell to the next one.
  struct Properties {
    double ALPHAL = 0, ALPHATH = 0, ALPHATV = 0, DIFFUS = 0;
  };

  // The way along an axis. Fluxes are flows for a unit of width there, and through the map for the vertical axis.
  void setFace(int n, Axis axis, const Properties& p) {
    const int m = n + s.step(highSide(axis));
    const Three q = fluxes(n, m, axis);
    const double size = std::hypot(q[COLUMN], q[ROW], q[LAYER]), G = gridFactor(n, m, axis);
    double D = p.DIFFUS != 0 ? p.DIFFUS * harmonicMean(room(n, axis), room(m, axis)) * G : 0;
    for (Axis along : AXES) {
      if (size < 1e-20) continue;
      const double ALPHAT = axis == LAYER || along == LAYER ? p.ALPHATV : p.ALPHATH;
      D += (along == axis ? p.ALPHAL : ALPHAT) * q[along] * q[along] / size * G;
      if (along == axis || options.NODISP) continue;
      dispersion.DISP[axis][along][n] =
          goesOn(n, m, along) ? (p.ALPHAL - ALPHAT) * q[axis] * q[along] / size * crossFactor(n, axis, along) : 0;
    }
    dispersion.DISP[axis][axis][n] = D;
  }

  bool passes(int n, Axis axis) const {  // there is water in this cell and in the next one
    return s.has(n, highSide(axis)) && water.IBOUND[n] != 0 && water.IBOUND[n + s.step(highSide(axis))] != 0;
  }

 private:
  double width(int n, Axis axis) const {
    const Place p = s.own(n);
    return axis == COLUMN ? s.DELR[p.column] : s.DELC[p.row];
  }
  // The area of a face across the axis, when faces are as high as a unit.
  double across(int n, Axis axis) const { return s.areaOf(n) / (axis == LAYER ? 1 : width(n, axis)); }

  Three fluxes(int n, int m, Axis axis) const {
    Three q;
    for (Axis along : AXES) {
      // On a horizontal way the fluxes of the layers count for all of its height, on a vertical one for a unit of it.
      const bool whole = axis != LAYER && along == LAYER, unit = axis == LAYER && along != LAYER;
      const auto mean = [&](int cell) {
        return water.flows[cell][along].mean() / (across(cell, along) * (unit ? double{water.THCK[cell]} : 1));
      };
      q[along] = along == axis ? water.flows[n][axis].high / across(n, axis)
                               : (mean(n) + mean(m)) / 2 * (whole ? double{water.THCK[n]} : 1);
    }
    return q;
  }

  double room(int n, Axis axis) const {  // for diffusion
    return water.POROS[n] * (axis == LAYER ? 1 : double{water.THCK[n]});
  }

  double distance(int n, int m, Axis axis) const {
    if (axis == LAYER) return (double{water.THCK[n]} + water.THCK[m]) / 2;
    return (width(n, axis) + width(m, axis)) / 2;
  }
  // ELLAM has its equations by cell, the others by area of the map.
  double gridFactor(int n, int m, Axis axis) const {
    const double G = 1 / distance(n, m, axis);
    return axis == LAYER || options.method == Method::ELLAM ? G : G * G;
  }
  // Thicknesses that are missing here come with the gradients.
  double crossFactor(int n, Axis axis, Axis along) const {
    const int below = n + s.step(Side::Lower);
    if (options.method == Method::ELLAM)
      return 0.25 / (along == LAYER ? distance(n, below, LAYER) : width(n, along));
    if (along == LAYER) return 0.5 / width(n, axis);
    if (axis != LAYER) return 0.25 / (width(n, axis) * width(n, along));
    return options.QSLMETHOD() == 1 ? 0.5 / width(n, along) : 0.25 / (width(n, along) * distance(n, below, LAYER));
  }

  bool goesOn(int n, int m, Axis along) const {  // water on both sides of the way
    for (Side side : {lowSide(along), highSide(along)})
      if (!s.has(n, side) || water.IBOUND[n + s.step(side)] == 0 || water.IBOUND[m + s.step(side)] == 0) return false;
    return true;
  }

  const Subgrid& s;
  const TransportOptions& options;
  const Water& water;
  Dispersion& dispersion;
};

void SDSP1PRIN(Coefficients& coefficients, const Transport& t) {
  const Subgrid& s = t.subgrid;
  const Dispersion& d = t.dispersion;
  for (int n = 0; n < s.nodes(); ++n) {
    const int k = n / s.plane() + 1;
    for (Axis axis : AXES) {
      if (!coefficients.passes(n, axis)) continue;
      Coefficients::Properties p{.DIFFUS = t.options.DIFFUS};
      if (!t.options.NODISP && axis == LAYER)
        p.ALPHAL = harmonicMean(d.ALPHAL[k], d.ALPHAL[k + 1]), p.ALPHATV = harmonicMean(d.ALPHATV[k], d.ALPHATV[k + 1]);
      else if (!t.options.NODISP)
        p.ALPHAL = d.ALPHAL[k], p.ALPHATH = d.ALPHATH[k], p.ALPHATV = d.ALPHATV[k];
      coefficients.setFace(n, axis, p);
    }
  }
}

void SDSP1HFB(Coefficients& coefficients, const Transport& t) {
  for (const Dispersion::Barrier& b : t.dispersion.CHFBPROP)
    if (b.cell >= 0 && coefficients.passes(b.cell, b.axis))
      coefficients.setFace(b.cell, b.axis, {b.ALPHAL, b.ALPHATH, b.ALPHATV, b.DIFFUS});
}

// Explicit dispersion may take no more out of a cell in a move than half of what is there.
DispersionLimit longestMove(const Time& time, const Transport& t) {
  double fastest = 1e-20;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    double sum = 0;
    for (Axis axis : AXES) {
      const Cells<Real>& D = t.dispersion.DISP[axis][axis];
      sum += std::max(D[n - t.subgrid.step(highSide(axis))], D[n]);
    }
    fastest = std::max(fastest, sum / (double{t.water.THCK[n]} * t.water.POROS[n] * t.solute.RF[n]));
  }
  const double TIMD = 0.5 / fastest;
  return {TIMD, wholeParts(time.DELT, TIMD) + 1};
}

// With ELLAM solute spreads by no more than two cells in a move, in the mean of all water. Else wells would take what was beside them long
// before. The fastest cell would tell nothing: it is mostly that of a well.
DispersionLimit farthestSpread(const Time& time, const Transport& t) {
  double spreads = 0, room = 0;
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0) continue;
    const Place at = t.subgrid.own(n);
    const auto& D = t.dispersion.DISP;
    spreads += D[COLUMN][COLUMN][n] * t.subgrid.DELC[at.row] + D[ROW][ROW][n] * t.subgrid.DELR[at.column];
    room += t.water.poreVolume(n, t.subgrid) * t.solute.RF[n];
  }
  return {.NTIMD = wholeParts(time.DELT * spreads, 2 * room) + 1};
}

void print(const Time& time, const Transport& t, Units& units) {
  constexpr struct { Axis axis, along; } order[] = {{COLUMN, COLUMN}, {ROW, ROW},   {LAYER, LAYER},
                                                    {COLUMN, ROW},    {ROW, COLUMN}, {COLUMN, LAYER},
                                                    {ROW, LAYER},     {LAYER, COLUMN}, {LAYER, ROW}};
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(' ',/,/,/,'DISPERSION EQUATION COEFFICIENTS',10X,'=(D-IJ)*(B)*(POROS)/(GRID FACTOR)')"_f);
  for (const auto& [axis, along] : order) {
    if (axis != along && t.options.NODISP) continue;
    const std::string name{"CRL"[axis], "CRL"[along]};
    units.write(IOUT, "(/,35X,A,' COEFFICIENT',/)"_f, name);
    for (int k = 1; k <= t.subgrid.NSLAY; ++k) {
      const int layer = t.subgrid.SGLAY1 + k - 1;
      if (axis != LAYER) units.write(IOUT, "(/,' FOR FLOW LAYER K=',I3,/)"_f, layer);
      else units.write(IOUT, "(/,' BETWEEN FLOW LAYERS K=',I3,'   AND K+1=',I3,/)"_f, layer, layer + 1);
      printSlice(t.dispersion.DISP[axis][along].layer(k), "DISP" + name + " IN DSP1FM", t.options.IDSPFM, layer, time,
                 t.subgrid, units);
    }
  }
}

}  // namespace

DispersionLimit DSP1FM(const Time& time, Transport& t, Units& units) {
  Coefficients coefficients(t);
  coefficients.clear();
  SDSP1PRIN(coefficients, t);
  SDSP1HFB(coefficients, t);
  if (dispersionDue(t.options.NPNTDL, time)) print(time, t, units);
  if (t.options.method == Method::ELLAM) return farthestSpread(time, t);
  return t.options.QSLMETHOD() == 1 ? longestMove(time, t) : DispersionLimit{};
}

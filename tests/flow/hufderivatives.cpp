/*
 * Holds the derivatives that the HUF package computes against central differences. For each one,
 * the same aquifer is built again twice, with one parameter or head moved a little up and down,
 * and the slope between the two is compared. A changed parameter takes effect only through
 * build(), since GWF1HUF2FM isn't given the parameters; for a changed head formulateHuf() is
 * enough.
 */
#include "aquifer.h"
#include "flow/huf.h"

namespace {

// Two layers of 3 by 2 cells, 60 and 40 high, cut by three units that dip along the rows. The upper layer has a water
// table, which lies in different units.
struct DippingRocks : Aquifer {
  std::unique_ptr<Huf> huf;

  DippingRocks() : Aquifer(3, 2, {100, 40, 0}) {
    makeTransient();
    // The third cell is full, with its head above the top at 100. The other heads of the upper
    // layer, 66 to 86, are water tables.
    for (int n = 0; n < grid.nodes(); ++n) flow.HNEW[n] = n == 2 ? 102 : 66 + 5 * (n % 5), flow.HOLD[n] = flow.HNEW[n] + 7;
    // Each unit begins where the one above ends: in the first column A goes from 100 to 85, B to
    // 45 and C to 0. So C reaches into the upper layer there, while B reaches into the lower one
    // in the other columns.
    const std::string dip = "INTERNAL 1 (FREE) -1\n", text =
        "0 -999 3 9 0 0\n1 0\n0 0\n"
        "A\nCONSTANT 100\n" + dip + "15 25 35\n15 25 35\n"
        "B\n" + dip + "85 75 65\n85 75 65\nCONSTANT 40\n"
        "C\n" + dip + "45 35 25\n45 35 25\n" + dip + "45 35 25\n45 35 25\n"
        "A 0 0\nB 1.5 10\nC .5 0\n"
        "K HK 4 2\nA NONE ALL\nB NONE ALL\n"
        "KC HK 2 1\nC NONE ALL\n"
        "HA HANI 2 1\nA NONE ALL\n"
        "V VK .5 2\nA NONE ALL\nC NONE ALL\n"
        "VA VANI 8 1\nB NONE ALL\n"
        "S SS 1e-3 3\nA NONE ALL\nB NONE ALL\nC NONE ALL\n"
        "YA SY .2 1\nA NONE ALL\n"
        "YB SY .1 1\nB NONE ALL\n"
        "YC SY .3 1\nC NONE ALL\n";
    huf = GWF1HUF2AL(files.input(11, text), grid, time, space, units);
    GWF1HUF2KDEP1AL(*huf, files.input(12, "1 0\nD KDEP .01 2\nA NONE ALL\nB NONE ALL\n"), space, units);
    GWF1HUF2RPGD(*huf, parameters, units);
    GWF1HUF2KDEP1RPGD(*huf, parameters, units);
    build();
  }

  void build() {
    GWF1HUF2RPPA(*huf, time, parameters, flow, units);
    formulateHuf();
  }
  // Aquifer::formulate knows only LPF and BCF, so HUF needs its own.
  void formulateHuf() {
    flow.KOUTER = 1;
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    GWF1HUF2FM(*huf, time, flow, units);
  }
  double storage(int n) const { return huf->storage(n, time, flow).at(flow.HNEW[n]); }
};

void expectSlope(double above, double below, double step, double derivative) {
  const double slope = (above - below) / (2 * step);
  // The absolute part is for derivatives of 0, where rounding may leave a tiny slope.
  EXPECT_NEAR(derivative, slope, 1e-6 * std::abs(slope) + 1e-9);
}

}  // namespace

TEST(HufDerivatives, ByParameter) {
  // YC is left out: C ends at 45 or lower, beneath all the water tables, so its yield changes
  // nothing and the sum below would stay 0.
  for (const std::string name : {"K", "KC", "HA", "V", "VA", "S", "YA", "YB", "D", "D at 0"}) {
    SCOPED_TRACE(name);
    DippingRocks at, above, below;
    Parameters::Parameter& parameter = *at.parameters.find(name.substr(0, name.find(' ')));
    if (name.ends_with('0')) parameter.B = 0, at.build();
    // At B = 0 a relative step would vanish, hence a fixed one.
    const double B = parameter.B, step = B != 0 ? 1e-4 * B : 1e-5;
    above.parameters.find(parameter.PARNAM)->B = static_cast<Real>(B + step), above.build();
    below.parameters.find(parameter.PARNAM)->B = static_cast<Real>(B - step), below.build();
    FaceValues change(at.grid);
    Cells<Real> stored = at.grid.cells<Real>();
    at.huf->conductancesByParameter(parameter, at.parameters, at.flow, change);
    at.huf->storageByParameter(parameter, at.parameters, at.time, at.flow, stored);
    double sum = 0;
    for (int n = 0; n < at.grid.nodes(); ++n) {
      for (const Face face : FACES) {
        expectSlope(conductances(face, above.flow)[n], conductances(face, below.flow)[n], step, change[face][n]);
        sum += std::abs(change[face][n]);
      }
      expectSlope(above.storage(n), below.storage(n), step, stored[n]);
      sum += std::abs(stored[n]);
    }
    // Without this, derivatives and slopes that are all 0 would pass.
    EXPECT_GT(sum, 0);
  }
}

// The head of every cell in turn.
TEST(HufDerivatives, ByHead) {
  DippingRocks at;
  FaceValues first(at.grid), other(at.grid);
  at.huf->conductancesByHead(at.flow, first, other);
  for (int n = 0; n < at.grid.nodes(); ++n) {
    SCOPED_TRACE(n);
    // The closest a water table comes to the boundary of a unit is 1, at 66 over 65, so no step
    // crosses a kink.
    const double step = 1e-4;
    DippingRocks above, below;
    above.flow.HNEW[n] += step, above.formulateHuf();
    below.flow.HNEW[n] -= step, below.formulateHuf();
    for (const Face face : FACES) {
      const auto slope = [&](int m, double derivative) {
        expectSlope(conductances(face, above.flow)[m], conductances(face, below.flow)[m], step, derivative);
      };
      slope(n, first[face][n]);
      // The conductance between two cells is stored with the first of them, so the head of n also
      // acts on a value kept at `before`.
      if (const int before = n - stepTo(face, at.grid); before >= 0) slope(before, other[face][before]);
    }
  }
}

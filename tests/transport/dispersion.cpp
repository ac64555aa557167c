#include "moving.h"
#include "transport/dispersion/fluxes.h"

// The middle one of three cells gives no more than it has when its mean concentration was higher than what is left.
TEST(Dispersion, LimitedByWhatIsThere) {
  for (const auto& [C, given] : {std::pair{0.5, 0.4}, {0.1, 0.1}, {0., 0.}, {-0.1, 0.}}) {
    Moving m(3, 1, 1);
    m.disperse(COLUMN, COLUMN, 0.05);
    m.t.solute.CAVG[1] = 1;
    m.t.solute.CONC[1] = C;
    m.t.solute.possible = {std::min(C, 0.), 1};
    SMOC5DSP(m.t.subgrid, m.t.options, m.t.water, m.t.moves, m.t.dispersion, m.t.solute);
    EXPECT_NEAR(m.t.solute.DCONC[1], -given, 1e-15);
    EXPECT_NEAR(m.t.solute.DCONC[0], given / 2, 1e-15);
    EXPECT_NEAR(m.t.solute.DCONC[2], given / 2, 1e-15);
  }
}

// Where C is the product of two coordinates, the cross terms bring the same to each inner cell: a gradient along each
// axis drives solute along the other. Coefficients are counted for 4 differences between rows and columns, and for
// slopes over a cell downward.
TEST(Dispersion, CrossTerms) {
  struct Case {
    Axis a, b;
    double change;
  };
  for (const Case& c : {Case{COLUMN, ROW, 8}, {COLUMN, LAYER, 4}, {ROW, LAYER, 4}})
    for (Method method : {Method::MOC, Method::MOCIMP}) {
      Moving m(5, 5, 5, {1, 1, 1}, {5, 5, 5}, method);
      const Subgrid& s = m.t.subgrid;
      m.disperse(c.a, c.b, 0.25e-3);
      // The implicit method has coefficients of the layers that hold the sum of both thicknesses.
      m.disperse(c.b, c.a, c.b == LAYER && method == Method::MOCIMP ? 0.125e-3 : 0.25e-3);
      for (int n = 0; n < s.nodes(); ++n) {
        const Place p = s.own(n);
        const int at[] = {p.column, p.row, p.layer};
        m.t.solute.CONC[n] = 100 + at[c.a] * at[c.b];
      }
      const double before = m.t.solute.CONC[s.cell({3, 3, 3})];
      m.start(1);
      m.move(1, 1);
      EXPECT_NEAR(m.t.solute.CONC[s.cell({3, 3, 3})] - before, c.change * 1e-3, 1e-6) << c.a << c.b;
    }
}

// Three rows at 1, 3 and 4. A row behind a barrier doesn't count; the gradient on the near side counts twice instead.
TEST(Dispersion, CrossTermsBesideBarriers) {
  struct Case {
    bool first, second;  // barriers between the rows
    double flux;
  };
  for (const Case& c : {Case{false, false, 2 * (4 - 1)}, {true, false, 4 * (4 - 3)}, {false, true, 4 * (3 - 1)},
                        {true, true, 0}}) {
    Moving m(2, 3, 1);
    Dispersion& dispersion = m.t.dispersion;
    m.disperse(COLUMN, ROW, 1);
    for (Cells<char>& barrier : dispersion.IHFB) barrier = m.t.subgrid.cells<char>();
    dispersion.IHFB[ROW][1] = c.first;  // of one column alone: that is enough
    dispersion.IHFB[ROW][2] = c.second;
    for (int n = 0; n < 6; ++n) m.t.solute.CAVG[n] = std::array{1, 3, 4}[n / 2];
    crossFluxes(m.t.subgrid, m.t.options, m.t.water, m.t.solute.CAVG, dispersion);
    EXPECT_EQ(dispersion.crossFlux[COLUMN][2], c.flux);
  }
}

// Clean water in a corner of the grid meets a plume, and solute spreads along the flow alone, across the grid. The plume behind
// the edge gets no more than is there, the corner never less than nothing.
TEST(Dispersion, CrossTermsAtACorner) {
  Moving m(5, 5, 1);
  for (Axis axis : {COLUMN, ROW}) m.disperse(axis, axis, 0.06);
  m.disperse(COLUMN, ROW, -0.06 / 4);
  m.disperse(ROW, COLUMN, -0.06 / 4);
  for (int n = 0; n < 25; ++n) m.t.solute.CONC[n] = n % 5 < 3 || n / 5 < 3;
  m.start(1);
  for (int i = 0; i < 20; ++i) {
    m.move(1, 1);
    double mass = 0;
    for (int n = 0; n < 25; ++n) {
      const double C = m.t.solute.CONC[n];
      EXPECT_TRUE(C > -1e-5 && C < 1.00001) << C << " in cell " << n << " after " << i + 1;
      mass += C;
    }
    EXPECT_NEAR(mass, 21, 1e-12);
  }
}

// A slug that travels and spreads for 30 days: cell means of the closed form 20, 25, 30... columns from its middle.
TEST(Dispersion, Slug) {
  const double expected[] = {0.2162, 0.3865, 0.4802, 0.4155, 0.2501, 0.1042};
  for (const auto& [method, width, error] : {std::tuple{Method::MOC, 0.2, 0.01}, {Method::MOCIMP, 0.02, 0.02}}) {
    Moving m(123, 1, 1, {1, 1, 2}, {1, 1, 122}, method);
    m.block.stream(COLUMN, 0.25);
    m.disperse(COLUMN, COLUMN, 0.25);
    for (int n = 30; n < 40; ++n) m.t.solute.CONC[n] = 1;
    m.start(1);
    m.move(61, 30. / 61);

    double mass = 0, x = 0, xx = 0;
    for (int n = 0; n < 121; ++n) {
      const double C = m.t.solute.CONC[n];
      mass += C, x += C * n, xx += C * n * n;
    }
    EXPECT_NEAR(mass, 10, 0.01);
    EXPECT_NEAR(x / mass - 34.5, 30, 0.01);
    EXPECT_NEAR(xx / mass - x / mass * x / mass, 68.25, width);
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(m.t.solute.CONC[54 + 5 * i], expected[i], error) << i;
  }
}

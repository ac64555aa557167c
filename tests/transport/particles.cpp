#include "moving.h"

// A front that enters a column: v = 1, D = 1, t = 50.
TEST(Particles, Front) {
  Moving m(102, 1, 1, {1, 1, 2}, {1, 1, 101});
  m.block.stream(COLUMN, 0.25);
  m.t.sources.CBDYLAT.fill(1);
  for (auto& D : m.t.dispersion.DISP)
    for (auto& d : D) d = m.t.subgrid.cells<Real>();
  for (int n = 0; n < 99; ++n) m.t.dispersion.DISP[COLUMN][COLUMN][n] = 0.25;
  m.start(4);
  m.move(112, 50. / 112);
  // The closed form for an inlet that passes the solute of the water alone.
  const double expected[][2] = {{29.5, 0.98115}, {39.5, 0.85545}, {44.5, 0.71012}, {49.5, 0.51937},
                                {54.5, 0.32431}, {59.5, 0.16872}, {69.5, 0.02472}};
  for (const auto& [x, C] : expected) EXPECT_NEAR(m.t.solute.CONC[static_cast<int>(x)], C, 0.01) << x;
}

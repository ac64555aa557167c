#include "solvers/pcg.h"

#include <gtest/gtest.h>

#include "solvers/equations.h"
#include "solvers/plainpcg.h"

namespace {

struct Settings {
  int MXITER, ITER1, IPRECOND;
  double DAMPFAC = 1, RELAXFAC = 1;
  int POLYOPT = 0;
  double closure = 1e-4;
};

Pcg solver(const Settings& s, const Grid& grid) {
  Pcg pcg;
  pcg.MXITER = s.MXITER, pcg.ITER1 = s.ITER1, pcg.IPRECOND = s.IPRECOND;
  pcg.HCLOSE = pcg.RCLOSE = s.closure;
  pcg.RELAXFAC = s.RELAXFAC, pcg.POLYOPT = s.POLYOPT, pcg.DAMPFAC = s.DAMPFAC;
  pcg.IQUIET = 2;
  pcg.prepare(grid);
  return pcg;
}

// Head 10 in the first cell, one unit of water a day taken from the last one, all conductances 1.
Equations smallModel() {
  Equations e(4, 3, 1);
  e.flow.IBOUND[0] = -1;
  e.flow.HNEW[0] = 10;
  e.flow.RIGHTSIDE[11] = 1;
  return e;
}

// Worked out independently.
TEST(Pcg, HistoryOfASmallModel) {
  const struct { int type; double change[3], residual[3]; int calls; std::size_t inner; } cases[] = {
      {1, {9.560, 0.1394, 0.007144}, {0.1064, -0.01883, 0.001922}, 2, 6},
      {2, {6.355, 7.527, 2.304}, {-2.064, -1.797, -0.3515}, 2, 8},
  };
  for (const auto& c : cases) {
    SolverFiles files;
    Equations e = smallModel();
    Pcg pcg = solver({20, 20, c.type}, e.grid);
    EXPECT_EQ(e.solve(pcg, files.units), Solved::Closed);
    EXPECT_EQ(e.flow.KOUTER, c.calls);
    ASSERT_EQ(pcg.history.size(), c.inner);
    for (std::size_t k = 0; k < 3; ++k) {
      EXPECT_NEAR(pcg.history[k].change.value, c.change[k], 6e-4 * std::abs(c.change[k]));
      EXPECT_NEAR(pcg.history[k].residual.value, c.residual[k], 6e-4 * std::abs(c.residual[k]));
    }
  }
}

// The heads meet the equations, and every inner iteration goes the way of the method as it is written down.
TEST(Pcg, RandomModels) {
  const struct { int columns, rows, layers; } grids[] = {{7, 6, 4}, {1, 9, 5}, {11, 1, 6}, {9, 8, 1}, {23, 1, 1}, {1, 17, 1},
                                                         {1, 1, 12}, {5, 5, 5}};
  const Settings settings[] = {{50, 7, 1}, {1, 400, 1}, {60, 20, 1, 0.8, 0.97}, {50, 30, 3}, {200, 9, 2}, {1, 900, 2},
                               {80, 40, 2, 0.7, 1, 2}};
  unsigned seed = 0;
  for (const auto& g : grids)
    for (Settings s : settings) {
      SCOPED_TRACE(testing::Message() << g.columns << "x" << g.rows << "x" << g.layers << " type " << s.IPRECOND << " MXITER "
                                      << s.MXITER << " seed " << seed + 1);
      SolverFiles files;
      Equations e = Equations::random(g.columns, g.rows, g.layers, ++seed);
      s.closure = 1e-9;
      Pcg pcg = solver(s, e.grid);
      const std::vector<double> heads = e.elimination();
      const PlainPcg plain(e, pcg);
      ASSERT_EQ(e.solve(pcg, files.units), Solved::Closed);
      EXPECT_LT(e.largestError(heads), 1e-6);
      // Rounding errors grow from one iteration to the next, so only the first ones can be compared.
      for (std::size_t k = 0; k < std::min({pcg.history.size(), plain.history.size(), std::size_t(8)}); ++k) {
        EXPECT_NEAR(pcg.history[k].change.value, plain.history[k].change, 1e-7 * plain.largestChange) << k;
        EXPECT_NEAR(pcg.history[k].residual.value, plain.history[k].residual, 1e-7 * plain.largestResidual) << k;
      }
    }
}

}  // namespace

#include "solvers/unsymmetric.h"

#include <gtest/gtest.h>

#include "solvers/equations.h"

namespace {

// What a cell gets from its neighbours isn't what they get from it. Two cells far apart share a level, and so do neighbours.
// Every so many cells have no coefficient of their own: they answer to their neighbours alone.
void findTheSolutionThatTheRightSideWasMadeFor(Equations e, double own, int without = 1'000'000, double tolerance = 1e-12, int steps = 200) {
  const int last = e.grid.nodes() - 1;
  for (const int n : {0, 1, last - 1, last}) e.flow.IBOUND[n] = 1;
  e.flow.levels = {{.end = 2, .stiffness = 5}, {.end = 4, .stiffness = 90}, {.end = 6, .stiffness = 20}};
  e.flow.members = {{0, 2}, {last, 3}, {last - 1, 40}, {last, 40}, {0, 10}, {1, 7}};

  UnsymmetricEquations u(e.grid);
  Cells<double> wanted = e.grid.cells<double>();
  for (int n = 0; n <= last; ++n)
    if (e.flow.IBOUND[n] > 0) wanted[n] = n % 7 - 3, u.own[n] = own;
  for (const Face face : FACES) {
    const auto f = static_cast<std::size_t>(face);
    for (int n = 0; n <= last; ++n) {
      const double C = conductances(face, e.flow)[n];
      const int m = n + stepTo(face, e.grid);
      if (C == 0 || e.flow.IBOUND[n] <= 0 || e.flow.IBOUND[m] <= 0) continue;
      u.ofOther[f][n] = -0.7 * C, u.ofFirst[f][n] = -1.2 * C;
      u.own[n] += C, u.own[m] += C;
      u.rightSide[n] += u.ofOther[f][n] * wanted[m], u.rightSide[m] += u.ofFirst[f][n] * wanted[n];
    }
  }
  for (int n = without; n <= last; n += without) u.own[n] = 0;
  for (int n = 0; n <= last; ++n) u.rightSide[n] += u.own[n] * wanted[n];
  for (std::size_t m = 0; const SharedLevel& level : e.flow.levels) {
    double rise = 0;
    for (std::size_t i = m; i < level.end; ++i) rise += e.flow.members[i].conductance * wanted[e.flow.members[i].cell] / level.stiffness;
    for (; m < level.end; ++m) u.rightSide[e.flow.members[m].cell] -= e.flow.members[m].conductance * rise;
  }

  u.solve(tolerance, steps, e.flow);
  for (int n = 0; n <= last; ++n) ASSERT_NEAR(u.x[n], wanted[n], 1e4 * tolerance) << n;
}

}  // namespace

// The grid is cut along its longer side; a strip is wide enough for one cut only.
TEST(UnsymmetricEquations, OfThickWater) {
  for (const auto& [columns, rows, layers] : {std::array{9, 7, 4}, {50, 2, 1}, {1, 40, 3}, {1, 1, 5}, {40, 35, 2}, {3, 3, 150}})
    findTheSolutionThatTheRightSideWasMadeFor(Equations::random(columns, rows, layers, 3), 4);
}
TEST(UnsymmetricEquations, OfAGridThatIsTooLargeToEliminate) {
  findTheSolutionThatTheRightSideWasMadeFor(Equations::random(50, 50, 26, 3), 4);
}
// Levels are eliminated together with the cells.
TEST(UnsymmetricEquations, AreSolvedAtOnce) {
  findTheSolutionThatTheRightSideWasMadeFor(Equations::random(40, 35, 2, 3), 4, 1'000'000, 1e-7, 1);
}
// Where thin water runs downhill, a cell can pass on the less the higher it stands.
TEST(UnsymmetricEquations, OfThinWaterOnSlopes) { findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, 3), -4); }
TEST(UnsymmetricEquations, OfCellsWithoutOwnCoefficients) {
  for (const unsigned seed : {1, 2, 4, 5, 7}) findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, seed), 4, 7);
}

#include "solvers/unsymmetric.h"

#include <gtest/gtest.h>

#include "solvers/equations.h"

namespace {

// What a cell gets from its neighbours isn't what they get from it. Two cells far apart share a level.
// Every so many cells have no coefficient of their own: they answer to their neighbours alone.
void findTheSolutionThatTheRightSideWasMadeFor(Equations e, double own, int without = 1'000'000) {
  const int last = e.grid.nodes() - 1;
  e.flow.IBOUND[0] = e.flow.IBOUND[last] = 1;
  e.flow.levels = {{.end = 2, .stiffness = 5}};
  e.flow.members = {{0, 2}, {last, 3}};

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
  const double rise = (2 * wanted[0] + 3 * wanted[last]) / 5;
  u.rightSide[0] -= 2 * rise, u.rightSide[last] -= 3 * rise;

  u.solve(1e-12, 200, e.flow);
  for (int n = 0; n <= last; ++n) ASSERT_NEAR(u.x[n], wanted[n], 1e-8) << n;
}

}  // namespace

// The grid is cut along its longer side; a strip is wide enough for one cut only.
TEST(UnsymmetricEquations, OfThickWater) {
  for (const auto& [columns, rows, layers] : {std::array{9, 7, 4}, {50, 2, 1}, {1, 40, 3}, {1, 1, 5}, {40, 35, 2}})
    findTheSolutionThatTheRightSideWasMadeFor(Equations::random(columns, rows, layers, 3), 4);
}
TEST(UnsymmetricEquations, OfAGridThatIsTooLargeToEliminate) {
  findTheSolutionThatTheRightSideWasMadeFor(Equations::random(60, 60, 12, 3), 4);
}
// Where thin water runs downhill, a cell can pass on the less the higher it stands.
TEST(UnsymmetricEquations, OfThinWaterOnSlopes) { findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, 3), -4); }
TEST(UnsymmetricEquations, OfCellsWithoutOwnCoefficients) {
  for (const unsigned seed : {1, 2, 4, 5, 7}) findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, seed), 4, 7);
}

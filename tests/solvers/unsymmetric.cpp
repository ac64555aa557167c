#include "solvers/unsymmetric.h"

#include <gtest/gtest.h>

#include "solvers/equations.h"

namespace {

// What a cell gets from its neighbours isn't what they get from it. Two cells far apart share a level.
void findTheSolutionThatTheRightSideWasMadeFor(Equations e, double own) {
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
  for (int n = 0; n <= last; ++n) u.rightSide[n] += u.own[n] * wanted[n];
  const double rise = (2 * wanted[0] + 3 * wanted[last]) / 5;
  u.rightSide[0] -= 2 * rise, u.rightSide[last] -= 3 * rise;

  u.solve(1e-12, 200, e.flow);
  for (int n = 0; n <= last; ++n) ASSERT_NEAR(u.x[n], wanted[n], 1e-8) << n;
}

}  // namespace

TEST(UnsymmetricEquations, OfThickWater) { findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, 3), 4); }
TEST(UnsymmetricEquations, OfAGridThatIsTooWideToFactor) { findTheSolutionThatTheRightSideWasMadeFor(Equations::random(11, 11, 11, 3), 4); }
// Where thin water runs downhill, a cell can pass on the less the higher it stands.
TEST(UnsymmetricEquations, OfThinWaterOnSlopes) { findTheSolutionThatTheRightSideWasMadeFor(Equations::random(9, 7, 4, 3), -4); }

/*
 * Checks the solver of the dispersion equations on small blocks with known couplings. Each test
 * builds a diagonal and couplings between neighbours, hands both to the equations with take, and
 * then calls solve, which fills x. One test puts x back into the equations, the other looks at the
 * count of iterations.
 */
#include "transport/dispersion/redblack.h"

#include <cmath>

#include "block.h"

// Blocks of all shapes, with couplings that differ much; each order of the cells leads to the same solution.
TEST(RedBlack, SolvesTheEquations) {
  for (const Place& size : {Place{1, 1, 1}, Place{1, 1, 2}, Place{1, 1, 9}, Place{1, 2, 2}, Place{1, 5, 4},
                            Place{1, 4, 5}, Place{3, 1, 4}, Place{2, 2, 2}, Place{4, 5, 6}, Place{5, 3, 7}})
    for (int IDIREC = 1; IDIREC <= 6; ++IDIREC) {
      Block block(size.column, size.row, size.layer);
      const Subgrid& s = block.transport.subgrid;
      unsigned seed = 1;
      // The seed starts at 1 for each block and order, so a failure can be repeated; values lie in
      // [0, 1).
      const auto random = [&] { return (seed = 69069 * seed + 1) / 4294967296.; };

      std::array<Cells<Real>, 3> D;
      Cells<double> diagonal = s.cells<double>(0.1), b = s.cells<double>();
      for (Axis axis : AXES) {
        D[axis] = s.cells<Real>();
        for (int n = 0; n < s.nodes(); ++n)
          if (s.has(n, highSide(axis))) {
            // Couplings run from 0.01 to 100. Half of each goes to the diagonals of both its
            // cells, as take gets the factor 0.5; the 0.1 from the start keeps the diagonal
            // dominant.
            D[axis][n] = std::pow(10, 4 * random() - 2);
            diagonal[n] += 0.5 * D[axis][n], diagonal[n + s.step(highSide(axis))] += 0.5 * D[axis][n];
          }
      }
      for (double& value : b.all()) value = random() - 0.5;

      Cells<Real> x = s.cells<Real>();
      RedBlackEquations equations(s, IDIREC);
      equations.take(diagonal, {&D[COLUMN], &D[ROW], &D[LAYER]}, 0.5);
      const auto outcome = equations.solve(b, 1e-12, 100, x);
      EXPECT_LE(outcome.iterations, 25);
      for (int n = 0; n < s.nodes(); ++n) {
        double rest = b[n] - diagonal[n] * x[n];
        for (Axis axis : AXES) {
          const int next = s.step(highSide(axis));
          rest += 0.5 * (D[axis][n] * x[n + next] + D[axis][n - next] * x[n - next]);
        }
        EXPECT_NEAR(rest, 0, 1e-10) << size.layer << size.row << size.column << ' ' << IDIREC;
      }
    }
}

TEST(RedBlack, GivesUpAfterMAXIT) {
  Block block(20, 20, 1);
  const Subgrid& s = block.transport.subgrid;
  const Cells<Real> none = s.cells<Real>();
  Cells<Real> D = s.cells<Real>(), x = s.cells<Real>();
  for (int n = 0; n < s.nodes(); ++n) D[n] = s.has(n, Side::Right);
  RedBlackEquations equations(s, 3);
  equations.take(s.cells<double>(2.1), {&D, &none, &none}, 1);
  // A tolerance of 0 keeps it going; one more than the limit of 2 tells of failure.
  EXPECT_EQ(equations.solve(s.cells<double>(1), 0, 2, x).iterations, 3);
}

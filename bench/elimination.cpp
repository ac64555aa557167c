// The exact elimination of equations that aren't symmetric against the sparse LU factorisation of a general library (UMFPACK),
// on one core.
#include <suitesparse/umfpack.h>

#include <cmath>

#include "aquifer.h"
#include "side.h"
#include "solvers/unsymmetric.h"

namespace {

// The flow equations of an aquifer whose cells get a fifth less from the next one than that gives.
struct Equations {
  // Must stay ahead of `ours`, which is constructed from its grid.
  Aquifer aquifer;
  UnsymmetricEquations ours;
  std::vector<int> starts, cells;  // by column, as the library wants them
  std::vector<double> coefficients, x;

  Equations(int columns, int rows, int layers) : aquifer(columns, rows, layers), ours(aquifer.grid) {
    const Grid& grid = aquifer.grid;
    const Flow& flow = aquifer.flow;
    // With signs turned round as for a positive diagonal; the conductances are added to it below.
    for (int n = 0; n < grid.nodes(); ++n) ours.own[n] -= flow.HCOEF[n], ours.rightSide[n] = -flow.RIGHTSIDE[n];
    for (const Face face : FACES)
      for (int n = 0; n < grid.nodes(); ++n) {
        const double C = conductances(face, flow)[n];
        if (C == 0) continue;
        ours.own[n] += C, ours.own[n + stepTo(face, grid)] += C;
        // With C = 5, both cells get 5 on the diagonal. The equation of cell n has −4 for the head
        // of the next cell, whose own equation has −5 for the head of n.
        ours.ofFirst[static_cast<std::size_t>(face)][n] = -C, ours.ofOther[static_cast<std::size_t>(face)][n] = -0.8 * C;
      }
    for (int n = 0; n < grid.nodes(); ++n) {
      // Column n takes the entries from starts[n] up to, but not including, starts[n + 1].
      starts.push_back(static_cast<int>(cells.size()));
      const auto add = [&](int row, double value) {
        // Cells at an edge have zero coefficients towards the outside, so this also keeps row
        // numbers beyond the grid out of the matrix.
        if (value != 0) cells.push_back(row), coefficients.push_back(value);
      };
      // The library wants the rows of a column in ascending order. So the farthest cell before n
      // comes first, then the nearer ones, n itself, and those after it. This needs FACES ordered
      // by growing step.
      for (std::size_t f = 3; f-- > 0;) add(n - stepTo(FACES[f], grid), ours.ofOther[f][n - stepTo(FACES[f], grid)]);
      add(n, ours.own[n]);
      for (std::size_t f = 0; f < 3; ++f) add(n + stepTo(FACES[f], grid), ours.ofFirst[f][n]);
    }
    // Closes the last column; there is one start more than there are cells.
    starts.push_back(static_cast<int>(cells.size()));
    x.resize(static_cast<std::size_t>(grid.nodes()));
  }
  // Analysis and factorisation are repeated in each round and their memory is given back at the
  // end. The null pointers choose the library's default settings.
  void solveByLibrary() {
    void *symbolic, *numeric;
    const int size = aquifer.grid.nodes();
    umfpack_di_symbolic(size, size, starts.data(), cells.data(), coefficients.data(), &symbolic, nullptr, nullptr);
    umfpack_di_numeric(starts.data(), cells.data(), coefficients.data(), symbolic, &numeric, nullptr, nullptr);
    umfpack_di_solve(UMFPACK_A, starts.data(), cells.data(), coefficients.data(), x.data(), ours.rightSide.data(), numeric, nullptr,
                     nullptr);
    umfpack_di_free_symbolic(&symbolic), umfpack_di_free_numeric(&numeric);
  }
};

void compare(int columns, int rows, int layers) {
  Equations e(columns, rows, layers);
  const SideBySide side([&] { e.ours.solve(1e-10, 100, e.aquifer.flow); }, [&] { e.solveByLibrary(); }, 5);
  double difference = 0;
  for (int n = 0; n < e.aquifer.grid.nodes(); ++n)
    difference = std::max(difference, std::abs(e.ours.x[n] - e.x[static_cast<std::size_t>(n)]));
  std::printf("%d x %d x %d: solutions differ by %.2g\n", columns, rows, layers, difference);
  side.print("  per cell, against sparse LU", e.aquifer.grid.nodes(), 1);
}

// As Newton steps in regional models need it: the library would take a minute.
void measure(int columns, int rows, int layers) {
  Equations e(columns, rows, layers);
  // This plan only supplies the count of multiplications; the measured solution doesn't use it.
  NestedElimination plan;
  plan.plan(e.aquifer.grid, e.aquifer.flow);
  const auto solve = [&] { e.ours.solve(1e-3, 100, e.aquifer.flow); };
  // Nothing to compare with, so the other side is empty and only our time is read.
  const double seconds = SideBySide(solve, [] {}, 3).ours;
  // For example, 2e10 multiplications in 4 s are 5 a ns.
  std::printf("%d x %d x %d: %.2f s, %.0f multiplications a ns\n", columns, rows, layers, seconds, 1e-9 * plan.work() / seconds);
}

}  // namespace

int main() {
  compare(30, 30, 1);
  compare(40, 30, 4);
  compare(300, 300, 1);
  compare(200, 200, 3);
  compare(2000, 10, 3);
  measure(630, 630, 1);
  measure(250, 250, 5);
  measure(630, 630, 2);
}

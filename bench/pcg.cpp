// The same flow equation solved by PCG and by the conjugate gradients with incomplete Cholesky of a general
// linear-algebra library (Eigen), on one core to the same residual. Both begin with the equations and end with heads.
#include <Eigen/IterativeLinearSolvers>
#include <Eigen/SparseCore>

#include "aquifer.h"
#include "side.h"
#include "solvers/pcg.h"

namespace {

using Matrix = Eigen::SparseMatrix<double>;
using Vector = Eigen::VectorXd;

// The same as −A·h = −b, which is positive definite.
void makeMatrix(const Grid& grid, const Flow& f, Matrix& A, Vector& b) {
  std::vector<Eigen::Triplet<double>> entries;
  std::vector<double> diagonal(static_cast<std::size_t>(grid.nodes()));
  // Each link is met once, from its first cell, but entered in both triangles, as the library's
  // solver is told to use both.
  const auto couple = [&](int n, int m, double conductance) {
    // Must come first: at the far edges m can lie beyond the last cell, and only the zero
    // conductance keeps it from being used as an index.
    if (conductance == 0) return;
    entries.emplace_back(n, m, -conductance);
    entries.emplace_back(m, n, -conductance);
    diagonal[static_cast<std::size_t>(n)] += conductance;
    diagonal[static_cast<std::size_t>(m)] += conductance;
  };
  b.resize(grid.nodes());
  for (int n = 0; n < grid.nodes(); ++n) {
    couple(n, n + 1, f.CONDROW[n]);
    couple(n, n + grid.NCOL, f.CONDCOL[n]);
    couple(n, n + grid.plane(), f.CONDVERT[n]);
    b[n] = -f.RIGHTSIDE[n];
  }
  // The conductances of a row cancel out, so without the −HCOEF of the first column the matrix
  // would be singular.
  for (int n = 0; n < grid.nodes(); ++n) entries.emplace_back(n, n, diagonal[static_cast<std::size_t>(n)] - f.HCOEF[n]);
  A.resize(grid.nodes(), grid.nodes());
  A.setFromTriplets(entries.begin(), entries.end());
}

void compare(int columns, int rows, int layers, int rounds) {
  const Aquifer aquifer(columns, rows, layers);
  const Grid& grid = aquifer.grid;
  const Flow& start = aquifer.flow;
  Time time;
  Units units;
  Matrix A;
  Vector b;
  makeMatrix(grid, start, A, b);

  Pcg pcg;
  pcg.MXITER = 1, pcg.ITER1 = 1000, pcg.RELAXFAC = 0.99;
  pcg.HCLOSE = 1, pcg.RCLOSE = 1e-5;
  pcg.IQUIET = 2;
  pcg.prepare(grid);
  Flow flow = start;
  Solved solved = Solved::Open;
  const auto ours = [&] {
    flow.HNEW = start.HNEW;
    solved = pcg.solve({flow.HNEW, flow.RIGHTSIDE, 1, pcg.HCLOSE, pcg.RCLOSE, pcg.IQUIET}, grid, time, flow, units);
  };
  // Run once ahead of the rounds, because the library's tolerance depends on the residual reached
  // here.
  ours();
  // A view of the heads as they are now, not a copy; it is made anew for each use, in case the
  // array has moved.
  const auto heads = [&] { return Eigen::Map<const Vector>(flow.HNEW.data(), grid.nodes()); };
  const double residual = (b - A * heads()).norm();

  Eigen::ConjugateGradient<Matrix, Eigen::Lower | Eigen::Upper,
                           Eigen::IncompleteCholesky<double, Eigen::Lower, Eigen::NaturalOrdering<int>>> cg;
  // The library measures its residual relative to the norm of b: to reach 1e-4 where b has norm
  // 1000, it needs 1e-7.
  cg.setTolerance(residual / b.norm());
  // The same 10 that the aquifer has as starting head, so both solvers set out from the same
  // place.
  const Vector guess = Vector::Constant(grid.nodes(), 10);
  Vector h;
  const SideBySide side(ours, [&] {
    // Includes the incomplete factorisation, so preconditioning is measured; makeMatrix isn't.
    cg.compute(A);
    h = cg.solveWithGuess(b, guess);
  }, rounds);

  const double iterations = static_cast<double>(pcg.history.size());
  // 0.05 s for 50 iterations over 100,000 cells would be 10 ns.
  std::printf("%d cells: %s after %.0f inner iterations, %.1f ns a cell and inner iteration; the library needs %d\n",
              grid.nodes(), solved == Solved::Closed ? "closed" : "NOT CLOSED", iterations,
              1e9 * side.ours / iterations / grid.nodes(), static_cast<int>(cg.iterations()));
  std::printf("  residual %.2g and %.2g, heads differ by %.2g\n", residual, (b - A * h).norm(),
              (h - heads()).cwiseAbs().maxCoeff());
  side.print("  per cell", grid.nodes(), 1);
}

}  // namespace

// From 9,000 to almost a million cells, with fewer rounds as they take longer.
int main() {
  compare(30, 30, 10, 9);
  compare(100, 100, 10, 5);
  compare(316, 316, 10, 3);
}

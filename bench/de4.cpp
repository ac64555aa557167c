// The direct solver against a plain elimination of the same band matrix, and against the sparse Cholesky factorisation
// of a general library (CHOLMOD), on thin grids and one core.
#include "solvers/de4.h"

#include <suitesparse/cholmod.h>

#include <cmath>

#include "aquifer.h"
#include "side.h"

namespace {

// Row by row, as one would write it down.
void eliminatePlainly(Band& A, const std::vector<int>& last) {
  // Only the upper half of the symmetric matrix is kept, so A(k, t) also serves as the entry of
  // row t below the pivot.
  for (int k = 0; k < static_cast<int>(last.size()); ++k) {
    const double pivot = A(k, k);
    for (int t = k + 1; t <= last[static_cast<std::size_t>(k)]; ++t) {
      if (A(k, t) == 0) continue;
      const double factor = A(k, t) / pivot;
      for (int c = t; c <= last[static_cast<std::size_t>(k)]; ++c) A(t, c) -= factor * A(k, c);
    }
    // Row k may be divided only now, as the updates above need its undivided values.
    for (int t = k + 1; t <= last[static_cast<std::size_t>(k)]; ++t) A(k, t) /= pivot;
  }
}

void band(int equations, int width) {
  std::vector<int> last(static_cast<std::size_t>(equations));
  // The last column that row e reaches. Of 20000 equations with width 300, row 0 ends at 299, and
  // the rows from 19700 on all end at 19999.
  for (int e = 0; e < equations; ++e) last[static_cast<std::size_t>(e)] = std::min(e + width - 1, equations - 1);
  Band start;
  start.start(last);
  std::mt19937 numbers(1);
  for (int e = 0; e < equations; ++e)
    for (int c = e; c <= last[static_cast<std::size_t>(e)]; ++c)
      start(e, c) = c == e ? 2 * width : -1e-9 * static_cast<double>(numbers());
  const std::vector<double> sizes(last.size(), width);
  Band ours, plain;
  // Both eliminate in place, so each round begins with a new copy of the matrix, and both times
  // include the copying.
  const SideBySide side([&] { ours = start, ours.eliminate(sizes); }, [&] { plain = start, eliminatePlainly(plain, last); },
                  5);
  // Compared with == and without tolerance: a different order of the operations that rounds
  // differently in one entry is enough to fail.
  bool same = true;
  for (int e = 0; e < equations; ++e)
    for (int c = e; c <= last[static_cast<std::size_t>(e)]; ++c) same = same && ours(e, c) == plain(e, c);
  std::printf("Band of %d equations, width %d: factors are %s\n", equations, width,
              same ? "the same, bit for bit" : "DIFFERENT");
  side.print("  per equation, against plain elimination", equations, 3);
}

// The constructor assembles the matrix once, outside the measured time; solve() then does
// analysis, factorisation and solution in each round.
struct Cholesky {
  cholmod_common common;
  cholmod_sparse* A;
  cholmod_dense* b;
  std::vector<double> heads;

  explicit Cholesky(const Aquifer& aquifer) {
    const Grid& grid = aquifer.grid;
    const Flow& f = aquifer.flow;
    cholmod_start(&common);
    const auto size = static_cast<std::size_t>(grid.nodes());
    // At most four entries a cell: its diagonal and the links to the next column, row and layer.
    // The 1 tells the library that the upper triangle stands for a symmetric matrix.
    cholmod_triplet* T = cholmod_allocate_triplet(size, size, 4 * size, 1, CHOLMOD_REAL, &common);
    const auto add = [&](int row, int column, double value) {
      static_cast<int*>(T->i)[T->nnz] = row, static_cast<int*>(T->j)[T->nnz] = column;
      // The count grows with the last of the three writes, so that row, column and value share one
      // index.
      static_cast<double*>(T->x)[T->nnz++] = value;
    };
    b = cholmod_allocate_dense(size, 1, size, CHOLMOD_REAL, &common);
    for (int n = 0; n < grid.nodes(); ++n) {
      const int row = grid.NCOL, layer = grid.plane();
      // All signs are turned round to make the matrix positive definite: an HCOEF of −5 adds 5 to
      // the diagonal. Cells at the near edges also read conductances before their own row, column
      // or layer, which must be zero there.
      add(n, n,
          f.CONDROW[n] + f.CONDROW[n - 1] + f.CONDCOL[n] + f.CONDCOL[n - row] + f.CONDVERT[n] + f.CONDVERT[n - layer] -
              f.HCOEF[n]);
      if (f.CONDROW[n] != 0) add(n, n + 1, -f.CONDROW[n]);
      if (f.CONDCOL[n] != 0) add(n, n + row, -f.CONDCOL[n]);
      if (f.CONDVERT[n] != 0) add(n, n + layer, -f.CONDVERT[n]);
      static_cast<double*>(b->x)[n] = -f.RIGHTSIDE[n];
    }
    A = cholmod_triplet_to_sparse(T, T->nnz, &common);
  }
  void solve() {
    cholmod_factor* L = cholmod_analyze(A, &common);
    cholmod_factorize(A, L, &common);
    cholmod_dense* h = cholmod_solve(CHOLMOD_A, L, b, &common);
    heads.assign(static_cast<double*>(h->x), static_cast<double*>(h->x) + A->nrow);
    cholmod_free_dense(&h, &common);
    cholmod_free_factor(&L, &common);
  }
};

void compare(int columns, int rows, int layers) {
  Aquifer a(columns, rows, layers);
  Time time;
  Units units;
  units.LIST = units.openScratch(Form::Formatted);
  Flow flow = a.flow;
  const auto ours = [&] {
    // A new solver for each round, so that preparation is measured as well and nothing is left
    // from the round before.
    De4 de4;
    de4.MXITER = 1;
    de4.MXUP = de4.MXLOW = de4.MXBW = a.grid.nodes();
    de4.prepare(a.grid);
    // The solver leaves its result in these heads, so they must be set back to the start.
    flow.HNEW = a.flow.HNEW;
    de4.solve({flow.HNEW, flow.RIGHTSIDE, 1, 0, 0, 3}, a.grid, time, flow, units);
  };
  Cholesky cholesky(a);
  const SideBySide side(
      ours, [&] { cholesky.solve(); }, 7);
  double difference = 0;
  for (int n = 0; n < a.grid.nodes(); ++n)
    difference = std::max(difference, std::abs(flow.HNEW[n] - cholesky.heads[static_cast<std::size_t>(n)]));
  std::printf("%d x %d x %d: heads differ by %.2g\n", columns, rows, layers, difference);
  side.print("  per cell, against sparse Cholesky", a.grid.nodes(), 1);
}

}  // namespace

int main() {
  band(20000, 300);
  compare(300, 300, 1);
  compare(1000, 60, 3);
}

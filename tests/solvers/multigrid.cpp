/*
 * Checks the multigrid solver against known solutions, iteration limits and small cases worked out
 * by hand. A run goes through four steps in a fixed order: allocate for a grid, assemble the flow
 * equations, iterate down to a tolerance, add the result to the heads. The iteration yields a
 * change of heads, not heads, and the flow sees it only with the last step. Later tests skip that
 * step and look at the levels, matrices and vector routines underneath.
 */
#include <cstring>

#include "solvers/equations.h"
#include "solvers/multigrid/gmg.h"
#include "solvers/multigrid/transfer.h"

namespace {

// The comparison with elimination runs through each pair from these two tables, ten for every
// grid, so a new kind of smoothing or coarsening is covered once it is listed here.
constexpr MgSmoothing smoothings[] = {MgSmoothing::IncompleteCholesky, MgSmoothing::GaussSeidel};
constexpr MgCoarsening coarsenings[] = {MgCoarsening::All, MgCoarsening::ColumnsAndRows, MgCoarsening::RowsAndLayers,
                                        MgCoarsening::ColumnsAndLayers, MgCoarsening::None};

std::unique_ptr<Gmg> solver(const Grid& grid, MgSmoothing smoothing = MgSmoothing::IncompleteCholesky,
                            MgCoarsening coarsening = MgCoarsening::All) {
  int megabytes;
  // The allocation only writes to megabytes, and no test needs the number. The object fits one
  // size of grid but can be assembled again and again, as some tests below do.
  return GMGALLOC(grid, smoothing, coarsening, 1, megabytes);
}

// One number for each cell, 1 and more, without any order.
void scramble(MGVECTOR& x) { MGVECFILL(x, 1, 2, 7); }

// From 4096 to 100000 cells the limits on iterations stay the same: 8 with equal conductances, 15
// with uneven ones.
TEST(Multigrid, WorkDoesNotGrowWithTheGrid) {
  const struct { int columns, rows, layers; } sizes[] = {{64, 64, 1}, {128, 128, 1}, {256, 256, 1}, {100, 100, 10}};
  for (const auto& size : sizes)
    for (const bool uneven : {false, true}) {  // conductances between 1 and 100
      SCOPED_TRACE(testing::Message() << size.columns << "x" << size.rows << "x" << size.layers << " uneven "
                                      << uneven);
      Units units;
      Equations e(size.columns, size.rows, size.layers);
      std::mt19937 numbers(3);
      // Dividing by 2^32 gives numbers from 0 up to but not including 1. The standard fixes the
      // sequence of mt19937, but not what its distributions make of it, so this way the equations
      // are the same with every library.
      const auto uniform = [&] { return static_cast<double>(numbers()) / 4294967296.0; };
      for (int n = 0; n < e.grid.nodes(); ++n) {
        // The exponent is uniform, so as many conductances lie between 1 and 10 as between 10 and
        // 100. Those at the grid's edge are 0 and remain so, as they are only multiplied.
        if (uneven)
          for (Cells<Real>* c : {&e.flow.CONDROW, &e.flow.CONDCOL, &e.flow.CONDVERT})
            (*c)[n] *= std::pow(100, uniform());
        // Between -0.7 and 0.3, on average -0.2. A negative right side is inflow, so on the whole
        // water enters everywhere and has to cross the grid to the one given head.
        e.flow.RIGHTSIDE[n] = uniform() - 0.7;
      }
      // Without a given head the matrix would be singular, since HCOEF is 0 in all cells.
      e.flow.IBOUND[0] = -1;
      const auto gmg = solver(e.grid);
      double norm;
      ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
      // The tolerance is relative to the norm at the start, so grids of all sizes have to gain the
      // same eight digits. The limit of 100 lies far above the expected counts, so that a slow
      // solver shows its true count.
      const GmgResult result = GMGSOLVE(*gmg, 1e-8 * norm, 100, 0, 0, units);
      EXPECT_LE(result.norm, 1e-8 * norm);
      EXPECT_LE(result.iterations, uneven ? 15 : 8);
    }
}

// The sizes include lines in each direction, odd numbers that don't halve evenly, and a single
// cell, which has no neighbour and therefore no equation to solve.
TEST(Multigrid, AgreesWithGaussianElimination) {
  const struct {
    int columns, rows, layers;
  } sizes[] = {{7, 6, 4},  {1, 9, 5},  {11, 1, 6}, {9, 8, 1}, {23, 1, 1},
               {1, 17, 1}, {1, 1, 12}, {5, 5, 5},  {1, 1, 1}, {2, 2, 2}};
  Units units;
  unsigned seed = 0;
  for (const auto& size : sizes) {
    const Equations random = Equations::random(size.columns, size.rows, size.layers, ++seed);
    // Elimination takes time with the cube of the number of cells, so it is done once for each
    // grid and not for each pair of settings.
    const std::vector<double> heads = random.elimination();
    for (MgSmoothing smoothing : smoothings)
      for (MgCoarsening coarsening : coarsenings) {
        SCOPED_TRACE(testing::Message() << size.columns << "x" << size.rows << "x" << size.layers << " smoothing "
                                        << int(smoothing) << " coarsening " << int(coarsening));
        // Assembly and update write to the flow, so each pair of settings needs its own copy of
        // the untouched equations.
        Equations e = random;
        const auto gmg = solver(e.grid, smoothing, coarsening);
        double norm;
        ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
        EXPECT_LE(GMGSOLVE(*gmg, 1e-11, 500, 0, 0, units).norm, 1e-11);
        // A factor of 1 adds the whole change. The error is then taken over all cells, so heads in
        // no-flow and constant-head cells must have stayed as they were.
        GMGUPDATE(*gmg, e.flow.HNEW, 1);
        EXPECT_LT(e.largestError(heads), 1e-7);
      }
  }
}

TEST(Multigrid, CellsWithoutEquation) {
  Units units;
  Equations e(5, 4, 2);
  e.flow.IBOUND[0] = -1, e.flow.HNEW[0] = 10;
  const int alone = e.grid.cell(3, 2, 1);
  // Only the conductances go; IBOUND is still 1. Assembly has to notice by itself that no water
  // can reach the cell, shut it off and give it the head passed in, -999.
  e.cutOff(alone);
  const auto gmg = solver(e.grid);
  double norm;
  ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, -999, norm));
  EXPECT_EQ(e.flow.IBOUND[alone], 0);
  EXPECT_EQ(e.flow.HNEW[alone], -999);
  EXPECT_NEAR(norm, std::sqrt(3 * 100.0), 1e-12);  // the three neighbours of the first cell miss 10 each
  // Cells 1, 5 and 20 all miss 10, and the first of them is reported.
  EXPECT_EQ(GMGRESIDUAL(*gmg).cell, 1);
  EXPECT_TRUE(GMGSOLVE(*gmg, 1e-12, 50, 0, 0, units).finite);
  const Largest change = GMGMAXCHANGE(*gmg);
  // Nothing is pumped, so all heads rise from 0 to the given 10. The update by half below
  // therefore ends at 5, and leaves the given head and the lone cell alone.
  EXPECT_NEAR(change.value, 10, 1e-9);
  GMGUPDATE(*gmg, e.flow.HNEW, 0.5);
  EXPECT_EQ(e.flow.HNEW[0], 10);
  EXPECT_EQ(e.flow.HNEW[alone], -999);
  EXPECT_NEAR(e.flow.HNEW[e.grid.nodes() - 1], 5, 1e-9);
}

TEST(Multigrid, WhatCannotBeSolvedIsNotClosed) {
  Units units;
  double norm;
  Equations lost(6, 6, 1);
  lost.flow.IBOUND[0] = -1;
  lost.flow.HNEW[8] = std::nan("");
  const auto gmg = solver(lost.grid);
  const bool factored = GMGASSEMBLE(*gmg, lost.flow, 0, norm);
  // The bad head may come to light in either step, and both count. After a failed assembly the &&
  // keeps the solver from being run.
  EXPECT_FALSE(factored && GMGSOLVE(*gmg, 1, 50, 0, 0, units).finite);

  Equations growing(6, 6, 1);  // the higher the head, the more flows in
  // A cell has at most four neighbours here, so 9 outweighs their conductances and turns the sign
  // of every diagonal: 9 - 4 = 5 where it should be below 0.
  growing.flow.HCOEF.fill(9);
  EXPECT_FALSE(GMGASSEMBLE(*gmg, growing.flow, 0, norm));
}

TEST(Multigrid, IterationsAndTheirLines) {
  SolverFiles files;
  Equations e(9, 9, 1);
  e.flow.IBOUND[0] = -1;
  const auto gmg = solver(e.grid);
  // The heads are never updated and stay 0, so the norm at the start is simply the right side of
  // the one cell, 1 or 0.
  const auto solve = [&](double rightSide, double tolerance, int limit, int IPRINT) {
    e.flow.RIGHTSIDE[70] = static_cast<Real>(rightSide);
    double norm;
    GMGASSEMBLE(*gmg, e.flow, 0, norm);
    return GMGSOLVE(*gmg, tolerance, limit, IPRINT, 10, files.units).iterations;
  };
  EXPECT_EQ(solve(1, 1e-9, 1, 1), 1);
  EXPECT_EQ(solve(1, 1e-9, 0, 3), 1);
  EXPECT_EQ(solve(1, 5, 9, 0), 1);  // small enough from the start, but one is always made
  EXPECT_EQ(files.listing(), "");
  // With nothing to solve the residual is exactly 0, the one case here without any iteration. The
  // line for iteration 0 is printed all the same.
  EXPECT_EQ(solve(0, 1e-9, 9, 2), 0);
  EXPECT_EQ(files.listing(), " ITER:   0  RES: 0.0000E+00  CFAC: 1.000\n");
  EXPECT_EQ(solve(1, 5, 9, 4), 1);
  EXPECT_NE(files.listing().find(" ITER:   0  RES: 1.0000E+00  CFAC: 1.000\n ITER:   1  RES: "), std::string::npos);
}

// Levels are stored from the coarsest to the finest. Halving rounds up, as in 10, 5, 3, 2 columns,
// and ends where only one direction has more than one cell: 2x1x1 stays, and 9x1x1 is not halved
// even once.
TEST(Multigrid, Levels) {
  const auto sizes = [](int columns, int rows, int layers, MgCoarsening coarsening) {
    MGHIERARCHY h;
    MGHIERCREATE(h, {columns, rows, layers}, MgSmoothing::GaussSeidel, coarsening);
    std::vector<MGDIMS> all;
    for (const MgLevel& level : h.levels) all.push_back(level.A.dims);
    return all;
  };
  using All = std::vector<MGDIMS>;
  EXPECT_EQ(sizes(10, 6, 3, MgCoarsening::All), (All{{2, 1, 1}, {3, 2, 1}, {5, 3, 2}, {10, 6, 3}}));
  EXPECT_EQ(sizes(10, 6, 3, MgCoarsening::ColumnsAndRows),
            (All{{1, 1, 3}, {2, 1, 3}, {3, 2, 3}, {5, 3, 3}, {10, 6, 3}}));
  EXPECT_EQ(sizes(3, 4, 2, MgCoarsening::RowsAndLayers), (All{{3, 1, 1}, {3, 2, 1}, {3, 4, 2}}));
  EXPECT_EQ(sizes(3, 4, 2, MgCoarsening::ColumnsAndLayers), (All{{1, 4, 1}, {2, 4, 1}, {3, 4, 2}}));
  EXPECT_EQ(sizes(3, 4, 2, MgCoarsening::None), (All{{3, 4, 2}}));
  EXPECT_EQ(sizes(9, 1, 1, MgCoarsening::All), (All{{9, 1, 1}}));
}

TEST(Multigrid, BetweenLevels) {
  MGVECTOR fine({5, 5, 1}), coarse({3, 3, 1});
  // With 0 as the last argument all values become the difference of the two bounds, here 1, so
  // that the sums below count cells.
  MGVECFILL(fine, 0, 1, 0);
  MGRESTRICT(coarse, fine);
  // Five columns make three pairs, the last with one column only, and rows likewise: 2·2 = 4 cells
  // inside, 2 along the edge, 1 in the corner, 25 together.
  const double covered[] = {4, 4, 2, 4, 4, 2, 2, 2, 1};
  for (int m = 0; m < 9; ++m) EXPECT_EQ(coarse[m], covered[m]);

  // The coarse value goes to each cell covered, and their sum comes back.
  scramble(coarse);
  MGVECTOR back({3, 3, 1});
  MGPROLONG(fine, coarse);
  MGRESTRICT(back, fine);
  for (int m = 0; m < 9; ++m) EXPECT_NEAR(back[m], covered[m] * coarse[m], 1e-14);

  // With whole pairs in all directions a coarse matrix is half of R·A·P, the fine one seen through coarse vectors.
  Equations e(8, 6, 4);
  // In C++ -n % 3 is 0, -1 or -2, so HCOEF never gets above 0. As it is below 0 in many cells, no
  // given head is needed.
  for (int n = 0; n < e.grid.nodes(); ++n)
    e.flow.CONDROW[n] *= Real(1 + n % 7), e.flow.CONDCOL[n] *= Real(1 + n % 5), e.flow.HCOEF[n] = Real(-n % 3);
  const auto gmg = solver(e.grid);
  double norm;
  ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
  const std::vector<MgLevel>& levels = gmg->hierarchy.levels;
  const MGMATRIX &A = levels.back().A, &K = levels[levels.size() - 2].A;
  MGVECTOR x(K.dims), Kx(K.dims), RAPx(K.dims), Px(A.dims), APx(A.dims);
  // A constant vector would make all flows between cells cancel and test the storage alone.
  scramble(x);
  MGMATAPPLY(Kx, x, K);
  MGPROLONG(Px, x);
  MGMATAPPLY(APx, Px, A);
  MGRESTRICT(RAPx, APx);
  for (int m = 0; m < K.dims.cells(); ++m) EXPECT_NEAR(Kx[m], 0.5 * RAPx[m], 1e-9);
}

// Columns and layers are halved here, rows are not. Where a row of the coarser grid covers more than one cell, its sums
// are halved, too:
//
//   A A F A     F has a given head, all conductances are 1
//   A A A A
TEST(Multigrid, CoarserGridBesideAGivenHead) {
  Equations e(4, 2, 1);
  e.flow.IBOUND[2] = -1;
  const auto gmg = solver(e.grid, MgSmoothing::IncompleteCholesky, MgCoarsening::ColumnsAndLayers);
  double norm;
  ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
  const std::vector<MgLevel>& levels = gmg->hierarchy.levels;
  const MGMATRIX& A = levels[levels.size() - 2].A;
  // Coarse cells 0 and 1 are columns 1-2 and 3-4 of the first row, 2 and 3 the same of the second.
  // The last has its storage from the face between F and the cell below it.
  const struct {
    double storage, toColumn, toRow;
  } cells[] = {{1, 1, 2},  // one face to F: it ties the cell to the given head, and to the column that F is in
               {1, 0, 0},  // beside F the last cell doesn't count for the next row
               {0, 1, 0},
               {1, 0, 0}};
  for (int m = 0; m < 4; ++m) {
    EXPECT_EQ(A.storage[m], 0.5 * cells[m].storage) << m;
    EXPECT_EQ(A.toColumn[m], 0.5 * cells[m].toColumn) << m;
    EXPECT_EQ(A.toRow[m], 0.5 * cells[m].toRow) << m;
  }
}

// From any guess to the same solution, without a change of the right side.
TEST(Multigrid, ConjugateGradientsFromAGuess) {
  SolverFiles files;
  Equations e(6, 5, 1);
  e.flow.HCOEF.fill(-1);
  const auto gmg = solver(e.grid);
  double norm;
  ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
  const MGMATRIX& A = gmg->hierarchy.finest().A;
  MGVECTOR expected(A.dims), b(A.dims), x(A.dims);
  scramble(expected);
  // The right side is made from a chosen solution, so the answer is known without elimination.
  MGMATAPPLY(b, expected, A);
  const MGVECTOR rightSide = b;
  MGVECFILL(x, -9, 9, 3);
  MGPCG cg(A.dims, false);
  cg.IOUT = 10;
  // The matrix and the preconditioner come in as functions that write to their first argument.
  // Conjugate gradients need both to be symmetric.
  const int iterations = MGPCGSOLVE(
      x, b, cg, [&](MGVECTOR& y, const MGVECTOR& v) { MGMATAPPLY(y, v, A); },
      [&](MGVECTOR& z, const MGVECTOR& r) { MGSGSSOLVE(z, r, A); }, files.units);
  EXPECT_LT(MGVECMAXDIFF(x, expected), 1e-9);
  EXPECT_EQ(MGVECMAXDIFF(b, rightSide), 0);
  const std::string lines = files.listing();
  // One line for the start and one for each iteration.
  EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), iterations + 1);
}

// A chain of n cells with conductance 1 and a fixed head at either end has the pivots 2, 3/2, 4/3, 5/4 ..., and its
// incomplete factor is complete.
TEST(Multigrid, FactorOfAChain) {
  Equations e(8, 1, 1);
  e.flow.IBOUND[0] = e.flow.IBOUND[7] = -1;
  const auto gmg = solver(e.grid, MgSmoothing::IncompleteCholesky, MgCoarsening::None);
  double norm;
  ASSERT_TRUE(GMGASSEMBLE(*gmg, e.flow, 0, norm));
  const MgLevel& chain = gmg->hierarchy.finest();
  // Each pivot is 2 less the inverse of the one before: 2 - 1/2 = 3/2, then 2 - 2/3 = 4/3, so the
  // k-th is (k + 1)/k. The smoother keeps the inverses.
  for (int k = 1; k <= 6; ++k) EXPECT_NEAR(1 / chain.smoother.inverse[k], (k + 1.0) / k, 1e-14);
  MGVECTOR s({8, 1, 1}), c = s, Ac = s;
  scramble(s);
  // As the factor is complete, applying it once already solves the equations but for rounding.
  MGMICSOLVE(c, s, chain.smoother, chain.A);
  MGMATAPPLY(Ac, c, chain.A);
  EXPECT_LT(MGVECMAXDIFF(Ac, s), 1e-14);
}

MGVECTOR vector(std::initializer_list<double> values) {
  MGVECTOR x({static_cast<int>(values.size()), 1, 1});
  std::copy(values.begin(), values.end(), x.values.data());
  return x;
}
std::string list(const MGVECTOR& x) {
  std::string text;
  // Rounded rather than cut off, so that 23.999 still reads 24.
  for (double value : x.values.all()) text += std::to_string(static_cast<int>(std::lround(value))) + " ";
  return text;
}

TEST(Multigrid, Vectors) {
  const MGVECTOR x = vector({10, 20, 30}), w = vector({1, 2, 3});
  // Each operation starts from a new 4, 5, 6, so the order of the checks doesn't matter.
  const auto after = [&](auto act) {
    MGVECTOR y = vector({4, 5, 6});
    act(y);
    return list(y);
  };
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECADD(y, x); }), "14 25 36 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECSUB(y, x); }), "-6 -15 -24 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECRSUB(y, x); }), "6 15 24 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECAXPY(y, 2, x); }), "24 45 66 ");
  // The factor belongs to y here, 10 + 2·4 = 18, and to x in the line above, 4 + 2·10 = 24.
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECXPAY(y, 2, x); }), "18 30 42 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECSCALE(y, 3); }), "12 15 18 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECMULT(y, x, w); }), "10 40 90 ");
  const int index[] = {3, 1, 2};
  // The indices count from 1: the first value is the third of x.
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECGATHER(y, x, index); }), "30 10 20 ");
  EXPECT_EQ(after([&](MGVECTOR& y) { MGVECFILL(y, 2, 5, 0); }), "3 3 3 ");
  // Vectors of different length are refused and y is left as it was; the dot product gives 0 for
  // them.
  EXPECT_EQ(after([&](MGVECTOR& y) { EXPECT_FALSE(MGVECADD(y, vector({1, 2}))); }), "4 5 6 ");
  EXPECT_EQ(MGVECDOT(x, w), 140);
  EXPECT_EQ(MGVECDOT(x, vector({1, 2})), 0);
  // The value comes back with its sign, and of two equally large ones the first wins.
  EXPECT_EQ(MGVECMAXABS(vector({-4, 4, 1})), -4);
}

TEST(Multigrid, Dumps) {
  // Two cells with conductance 1 between them and 2 to somewhere else: diagonals of 3.
  MGMATRIX A({2, 1, 1});
  A.toColumn[0] = 1, A.storage[0] = A.storage[1] = 2, A.active[0] = A.active[1] = 1;
  std::ostringstream dense, printed, grid, cells, binary;
  MGMATWRITEDENSE(
      dense, [&](MGVECTOR& y, const MGVECTOR& x) { MGMATAPPLY(y, x, A); }, A.dims, A.dims);
  const std::string bytes = dense.str();
  std::int32_t sizes[2];
  double columns[4];
  ASSERT_EQ(bytes.size(), sizeof sizes + sizeof columns);
  // Copied out, since the characters of a string needn't be aligned for numbers. Two sizes come
  // first, then the matrix column by column.
  std::memcpy(sizes, bytes.data(), sizeof sizes);
  std::memcpy(columns, bytes.data() + sizeof sizes, sizeof columns);
  EXPECT_TRUE(sizes[0] == 2 && sizes[1] == 2);
  EXPECT_TRUE(columns[0] == 3 && columns[1] == -1 && columns[2] == -1 && columns[3] == 3);

  MGMATPRINT(printed, A);
  EXPECT_EQ(printed.str(),
            "       0        0  3.000000e+00\n       0        1 -1.000000e+00\n"
            "       1        0 -1.000000e+00\n       1        1  3.000000e+00\n");
  const MGVECTOR x = vector({1.5, -2});
  MGVECPRINTLIST(cells, x);
  EXPECT_EQ(cells.str(), "    0     1.50000e+00\n    1    -2.00000e+00\n");
  MGVECPRINTGRID(grid, x);
  EXPECT_EQ(grid.str(), "1.50e+00 -2.00e+00 \n\n");
  MGVECWRITE(binary, x);
  EXPECT_EQ(binary.str().size(), 4 * sizeof(std::int32_t) + 2 * sizeof(double));
}

}  // namespace

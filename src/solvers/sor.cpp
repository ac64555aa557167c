#include "solvers/sor.h"

#include <algorithm>
#include <cmath>

#include "solvers/cellequations.h"
#include "util/words.h"

std::unique_ptr<Sor> SOR5AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units) {
  auto sor = std::make_unique<Sor>();
  sor->IN = IN;
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(/,1X,'SOR5 -- SLICE-SUCCESSIVE OVERRELAXATION SOLUTION PACKAGE',/,"
              "20X,'VERSION 5, 9/1/93 INPUT READ FROM UNIT ',I4)"_f,
              IN);
  readIntegers({&sor->MXITER}, UREADCOMMENT(IN, IOUT, units), FREEFLAG, IN, IOUT, units);
  units.write(IOUT, "(1X,I5,' ITERATIONS ALLOWED FOR SOR CLOSURE')"_f, sor->MXITER);

  const long S = static_cast<long>(grid.NCOL) * grid.NLAY;
  const long X = S * (grid.NLAY + 2L) + sor->MXITER, IX = S + 3L * sor->MXITER;
  space.X += X, space.IX += IX;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN X ARRAY ARE USED BY SOR')"_f, X);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY SOR')"_f, IX);
  sor->prepare(grid);
  return sor;
}

void Sor::prepare(const Grid& grid, std::size_t kept) {
  const auto NLAY = static_cast<std::size_t>(grid.NLAY), S = static_cast<std::size_t>(grid.NCOL) * NLAY;
  slices.resize(std::clamp<std::size_t>(kept / (S * (NLAY + 1)), 1, static_cast<std::size_t>(grid.NROW)));
  EQNUM.resize(S), diagonals.resize(S);
  SLICERES.resize(S + NLAY);
}

void SOR5RP(Sor& sor, bool FREEFLAG, Units& units) {
  units.readEither(FREEFLAG, sor.IN, "(2F10.0,I10)"_f, sor.ACCEL, sor.HCLOSE, sor.IPRTINT);
  if (sor.ACCEL == 0) sor.ACCEL = 1;
  if (sor.IPRTINT < 1) sor.IPRTINT = 999;
  units.write(units.GLOBAL, "(///,10X,'SOLUTION BY SLICE-SUCCESSIVE OVERRELAXATION',/,10X,43('-'))"_f);
  reportSettings(sor, sor.ACCEL, "SOR HEAD CHANGE PRINTOUT INTERVAL =", units);
}

namespace {

// The slice that the solver is at. Its cells are known by column j and layer k, both from 0.
class SliceEquations : CellEquations {
 public:
  SliceEquations(Sor& sor, const SolveRequest& request, const Grid& grid, const Flow& flow)
      : CellEquations{request, flow, grid}, sor(sor), EQNUM(sor.EQNUM.data()), SLICERES(sor.SLICERES.data()),
        NCOL(grid.NCOL), NLAY(grid.NLAY) {}

  // Solves the equations of row i. Returns a cell whose equation has no solution, or -1.
  int solve(int i) {
    first = (i - 1) * NCOL;
    number();
    if (equations == 0) return -1;
    Sor::Slice& slice = sor.slices[std::min(static_cast<std::size_t>(i), sor.slices.size()) - 1];
    const Fingerprint matrix = residuals();
    if (slice.matrix != matrix) {
      slice.SLICEMAT.assign(static_cast<std::size_t>(equations) * static_cast<std::size_t>(NLAY + 1), 0);
      assemble(slice.SLICEMAT.data());
      eliminate(slice.SLICEMAT.data());
      slice.matrix = matrix;
    }
    return substitute(slice.SLICEMAT.data());
  }

  // Calls act(cell, x) for every variable-head cell, x being the solution of its equation.
  template <class F>
  void forEach(F act) const {
    int q = 0;
    for (int j = 0; j < NCOL; ++j)
      for (int k = 0; k < NLAY; ++k)
        if (EQNUM[j * NLAY + k] != 0) act(cell(j, k), SLICERES[q++]);
  }

 private:
  Sor& sor;
  int* const EQNUM;
  double* const SLICERES;
  const int NCOL, NLAY;
  int first = 0;  // cell j 0, k 0
  int equations = 0;

  int cell(int j, int k) const { return first + k * layer + j; }

  void number() {
    equations = 0;
    for (int j = 0; j < NCOL; ++j)
      for (int k = 0; k < NLAY; ++k) EQNUM[j * NLAY + k] = flow.IBOUND[cell(j, k)] > 0 ? ++equations : 0;
  }

  // What the latest heads leave of each equation, and which matrix it is that they are seen with.
  Fingerprint residuals() {
    Fingerprint matrix;
    for (int k = 0; k < NLAY; ++k)
      for (int j = 0; j < NCOL; ++j) {
        const int s = j * NLAY + k, q = EQNUM[s], n = cell(j, k);
        if (q == 0) continue;
        SLICERES[q - 1] = residual(n);
        matrix.add(diagonal(n), flow.CONDROW[n], flow.CONDVERT[n], s);
      }
    return matrix;
  }

  // Every equation's diagonal, then its couplings to the next NLAY equations.
  void assemble(double* SLICEMAT) const {
    for (int j = 0; j < NCOL; ++j)
      for (int k = 0; k < NLAY; ++k) {
        const int s = j * NLAY + k, q = EQNUM[s], n = cell(j, k);
        if (q == 0) continue;
        double* a = SLICEMAT + static_cast<std::ptrdiff_t>(q - 1) * (NLAY + 1);
        a[0] = sor.diagonals[static_cast<std::size_t>(q) - 1] = diagonal(n);
        if (j + 1 < NCOL && EQNUM[s + NLAY] != 0) a[EQNUM[s + NLAY] - q] = flow.CONDROW[n];
        if (k + 1 < NLAY && EQNUM[s + 1] != 0) a[1] = flow.CONDVERT[n];
      }
  }

  // The matrix becomes Uᵀ·D·U, U having ones on its diagonal.
  void eliminate(double* SLICEMAT) const {
    const int width = NLAY + 1;
    for (int e = 0; e < equations; ++e) {
      double* a = SLICEMAT + static_cast<std::ptrdiff_t>(e) * width;
      const int coupled = std::min(width, equations - e);  // no equation stands behind the last one
      if (CellEquations::vanished(a[0], sor.diagonals[static_cast<std::size_t>(e)]) &&
          std::all_of(a + 1, a + coupled, [](double c) { return c == 0; }))
        a[0] = 0;
      for (int d = 1; d < coupled; ++d) {
        if (a[d] == 0) continue;
        const double w = a[d] / a[0];
        double* b = a + static_cast<std::ptrdiff_t>(d) * width;
        for (int t = d; t < coupled; ++t) b[t - d] -= w * a[t];
      }
      for (int d = 1; d < coupled; ++d)
        if (a[d] != 0) a[d] /= a[0];
    }
  }

  // Returns a cell whose equation has no solution, or -1.
  int substitute(const double* SLICEMAT) {
    const int width = NLAY + 1;
    double* x = SLICERES;
    std::fill_n(x + equations, NLAY, 0);
    for (int e = 0; e < equations; ++e) {
      const double* a = SLICEMAT + static_cast<std::ptrdiff_t>(e) * width;
      for (int d = 1; d < width; ++d) x[e + d] -= a[d] * x[e];
      if (a[0] == 0 && std::abs(x[e]) > 0 && std::abs(x[e]) > negligibleFlow()) return cellOf(e + 1);
      x[e] = a[0] == 0 ? 0 * x[e] : x[e] / a[0];  // what is no number stays none
    }
    for (int e = equations - 1; e >= 0; --e) {
      const double* a = SLICEMAT + static_cast<std::ptrdiff_t>(e) * width;
      for (int d = 1; d < width; ++d) x[e] -= a[d] * x[e + d];
    }
    return -1;
  }

  int cellOf(int q) const {
    const auto s = static_cast<int>(std::find(EQNUM, EQNUM + NCOL * NLAY, q) - EQNUM);
    return cell(s / NLAY, s % NLAY);
  }
};

Solved SOR5AP(Sor& sor, const SolveRequest& request, const Grid& grid, const Time& time, const Flow& flow,
              Units& units) {
  SliceEquations slice(sor, request, grid, flow);
  Largest largest;
  for (int i = 1; i <= grid.NROW; ++i) {
    if (const int n = slice.solve(i); n >= 0) return reportZeroPivot("SOR", n, grid, units);
    slice.forEach([&](int n, double x) {
      const double change = sor.ACCEL * x;
      largest.meet(change, n);
      if (std::isfinite(largest.value)) request.unknown[n] += change;
    });
    if (!std::isfinite(largest.value)) return reportNotFinite(largest.cell, request, flow, grid, units);
  }
  return endIteration(largest, sor.changes, sor, request, grid, time, units);
}

}  // namespace

Solved Sor::solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  return SOR5AP(*this, request, grid, time, flow, units);
}

void Sor::report(int, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const {
  reportStep(changes, *this, IQUIET, closed, grid, time, units);
}

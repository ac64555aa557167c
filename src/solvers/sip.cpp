#include "solvers/sip.h"

#include <algorithm>
#include <cmath>

#include "solvers/cellequations.h"
#include "util/words.h"

std::unique_ptr<Sip> SIP5AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units) {
  auto sip = std::make_unique<Sip>();
  sip->IN = IN;
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(/,1X,'SIP5 -- STRONGLY IMPLICIT PROCEDURE SOLUTION PACKAGE',/,"
              "20X,'VERSION 5, 9/1/93',' INPUT READ FROM UNIT ',I4)"_f,
              IN);
  readIntegers({&sip->MXITER, &sip->NITERPARM}, UREADCOMMENT(IN, IOUT, units), FREEFLAG, IN, IOUT, units);
  if (sip->NITERPARM < 1 || sip->NITERPARM > 999) {
    units.write(IOUT, "(/,1X,'SIP NEEDS 1 TO 999 ITERATION PARAMETERS; NITERPARM IS',I11)"_f, sip->NITERPARM);
    USTOP();
  }
  sip->ITPARM.assign(static_cast<std::size_t>(sip->NITERPARM), 0);
  units.write(IOUT, "(1X,'MAXIMUM OF',I4,' ITERATIONS ALLOWED FOR CLOSURE',/,1X,I2,' ITERATION PARAMETERS')"_f,
              sip->MXITER, sip->NITERPARM);

  const long X = 4L * grid.nodes() + sip->MXITER + sip->NITERPARM, IX = 3L * sip->MXITER;
  space.X += X, space.IX += IX;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN X ARRAY ARE USED BY SIP')"_f, X);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY SIP')"_f, IX);
  sip->prepare(grid);
  return sip;
}

void Sip::prepare(const Grid& grid) {
  UCOL = UROW = ULAY = VRES = grid.cells<double>();
}

namespace {

// ITPARM(i) = 1 − WSEEDⁱ, i from 0 to 1 in equal steps
void spreadParameters(Sip& sip, double WSEED) {
  for (int i = 1; i < sip.NITERPARM; ++i)
    sip.ITPARM[static_cast<std::size_t>(i)] =
        1 - std::pow(WSEED, static_cast<double>(i) / (sip.NITERPARM - 1));
}

}  // namespace

void SIP5RP(Sip& sip, bool FREEFLAG, Units& units) {
  const int IOUT = units.GLOBAL;
  double WSEED = 0;
  units.readEither(FREEFLAG, sip.IN, "(2F10.0,I10,F10.0,I10)"_f, sip.ACCEL, sip.HCLOSE, sip.ISEEDCALC, WSEED,
                   sip.IPRTINT);
  if (sip.ISEEDCALC == 0 && !(WSEED >= 0)) {
    units.write(IOUT, "(/,1X,'THE SEED OF SIP IS A NUMBER FROM 0 TO 1; WSEED IS',G13.5)"_f, WSEED);
    USTOP();
  }
  if (sip.ACCEL == 0) sip.ACCEL = 1;
  if (sip.IPRTINT < 1) sip.IPRTINT = 999;

  units.write(IOUT, "(///,10X,'SOLUTION BY THE STRONGLY IMPLICIT PROCEDURE',/,10X,43('-'))"_f);
  reportSettings(sip, sip.ACCEL, "SIP HEAD CHANGE PRINTOUT INTERVAL =", units);
  if (sip.ISEEDCALC != 0) {
    units.write(IOUT, "(/,5X,'CALCULATE ITERATION PARAMETERS FROM MODEL',' CALCULATED WSEED')"_f);
    return;
  }
  spreadParameters(sip, WSEED);
  units.write(IOUT, "(/,1X,I5,' ITERATION PARAMETERS CALCULATED FROM',' SPECIFIED WSEED =',F11.8,' :',/)"_f,
              sip.NITERPARM, WSEED);
  units.write(IOUT, "(1X,5E13.6)"_f, std::span<const double>(sip.ITPARM));
}

namespace {

// The smallest eigenvalue that the errors of a cell can have, in each direction: π²/(2·cells²) where all conductances
// are alike, and the less the larger those of the other directions are.
double cellSeed(const Flow& flow, const Grid& grid, int n) {
  constexpr double P = 9.869604;
  struct Pair {
    double smaller, larger;
  };
  const auto pair = [](double a, double b) -> Pair {
    const auto [smaller, larger] = std::minmax(a, b);
    return {smaller == 0 ? larger : smaller, larger};
  };
  const Pair column = pair(flow.CONDROW[n - 1], flow.CONDROW[n]);
  const Pair row = pair(flow.CONDCOL[n - grid.NCOL], flow.CONDCOL[n]);
  const Pair layer = pair(flow.CONDVERT[n - grid.plane()], flow.CONDVERT[n]);
  const auto seed = [](const Pair& own, const Pair& a, const Pair& b, double cells) {
    return own.smaller == 0 ? 1 : P / (2 * cells * cells) / (1 + (a.larger + b.larger) / own.smaller);
  };
  return std::min(
      {seed(column, row, layer, grid.NCOL), seed(row, layer, column, grid.NROW), seed(layer, column, row, grid.NLAY)});
}

// Makes the iteration parameters from the model. Without any variable-head cell that has to wait.
void SSIP5SEED(Sip& sip, const Flow& flow, const Grid& grid, Units& units) {
  double sum = 0, minimum = 1;
  int count = 0;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const double seed = cellSeed(flow, grid, n);
    sum += seed, ++count;
    minimum = std::min(minimum, seed);
  }
  if (count == 0) return;
  const double WSEED = sum / count;
  spreadParameters(sip, WSEED);
  sip.ISEEDCALC = 0;
  units.write(units.LIST, "(/,1X,'AVERAGE SEED =',F11.8,/,1X,'MINIMUM SEED =',F11.8)"_f, WSEED, minimum);
  units.write(units.LIST, "(/,1X,I5,' ITERATION PARAMETERS CALCULATED FROM',' AVERAGE SEED:',/)"_f, sip.NITERPARM);
  units.write(units.LIST, "(1X,5E13.6)"_f, std::span<const double>(sip.ITPARM));
}

// One iteration. Columns are taken from first to last; rows and layers, too, in odd iterations, but from last to first
// in even ones: "next" and "previous" mean that order. What a neighbour outside the grid contributes is multiplied by a
// conductance of 0.
class Sweep {
 public:
  Sweep(Sip& sip, Cells<double>& VRES, const SolveRequest& request, const Grid& grid, const Flow& flow)
      : equations{request, flow, grid}, NCOL(grid.NCOL), rows(grid.NROW * grid.NLAY), forward(request.KOUTER % 2 != 0),
        row(forward ? NCOL : -NCOL), layer(forward ? grid.plane() : -grid.plane()),
        PARM(sip.ITPARM[static_cast<std::size_t>((request.KOUTER - 1) % sip.NITERPARM)]), ACCEL(sip.ACCEL),
        IBOUND(flow.IBOUND.data()), HCOEF(flow.HCOEF.data()), RIGHTSIDE(request.rightSide.data()),
        toColumn(flow.CONDROW.data()), toRow(flow.CONDCOL.data() + (forward ? 0 : row)),
        toLayer(flow.CONDVERT.data() + (forward ? 0 : layer)), HNEW(request.unknown.data()), UCOL(sip.UCOL.data()),
        UROW(sip.UROW.data()), ULAY(sip.ULAY.data()), VRES(VRES.data()) {}

  // Factors the matrix and solves with the lower triangle. Returns a cell whose pivot is 0, or -1.
  //
  // Each cell waits for the divisions of the one before it. Two rows at a time, the second a column behind the first,
  // keep the processor busy meanwhile and change no result.
  int factor() {
    int r = 0;
    for (; r + 1 < rows && zeroPivot < 0; r += 2) {
      const int first = firstCell(r), second = first + row;
      factor(first);
      for (int j = 1; j < NCOL; ++j) {
        factor(first + j);
        factor(second + j - 1);
      }
      factor(second + NCOL - 1);
    }
    if (r < rows && zeroPivot < 0)
      for (int j = 0; j < NCOL; ++j) factor(firstCell(r) + j);
    return zeroPivot;
  }

  // Solves with the upper triangle, from the last cell to the first, and changes the heads. Ends at the first change
  // that isn't finite.
  void substitute() {
    for (int r = rows - 1; r >= 0; --r) {
      const int first = firstCell(r);
      for (int n = first + NCOL - 1; n >= first; --n) {
        if (IBOUND[n] <= 0) continue;
        // The neighbour that was finished last comes last, so that nothing but it is waited for.
        const double change = VRES[n] - UROW[n] * VRES[n + row] - ULAY[n] * VRES[n + layer] - UCOL[n] * VRES[n + 1];
        VRES[n] = change;
        if (largest.meet(change, n) && !std::isfinite(change)) return;
        HNEW[n] += change;
      }
    }
  }
  Largest largest;  // change

 private:
  const CellEquations equations;
  const int NCOL, rows;
  const bool forward;
  const int row, layer;  // distance to the same cell of the next row and layer
  const double PARM, ACCEL;
  const int* const IBOUND;
  const double *const HCOEF, *const RIGHTSIDE;
  const Real *const toColumn, *const toRow, *const toLayer;  // conductances to the next neighbours
  double* const HNEW;
  double *const UCOL, *const UROW, *const ULAY, *const VRES;
  int zeroPivot = -1;

  // First cell of the r-th row of all layers, from 0.
  int firstCell(int r) const { return (forward ? r : rows - 1 - r) * NCOL; }

  // Of two rows that are taken together the first one is to blame.
  void foundZeroPivot(int n) {
    const auto before = [&](int a, int b) { return forward ? a / NCOL < b / NCOL : a / NCOL > b / NCOL; };
    if (zeroPivot < 0 || before(n, zeroPivot)) zeroPivot = n;
  }

  // What is left of a coupling c to a previous neighbour whose own couplings past this cell sum up to u.
  double reduced(double c, double u) const { return c == 0 ? 0 : c / (1 + PARM * u); }

  // A cell's conductances are A, B and D to the previous layer, row and column, F, H and S to the next column, row and
  // layer. The lower triangle has a, b and d in the places of A, B and D, and the pivot e.
  [[gnu::always_inline]] inline void factor(int n) {
    if (IBOUND[n] <= 0) {
      UCOL[n] = UROW[n] = ULAY[n] = 0;
      VRES[n] = 0;
      return;
    }
    const int pl = n - layer, pr = n - row, pc = n - 1;
    const double A = toLayer[pl], B = toRow[pr], D = toColumn[pc], F = toColumn[n], H = toRow[n], S = toLayer[n];
    const double a = reduced(A, UCOL[pl] + UROW[pl]);
    const double b = reduced(B, UCOL[pr] + ULAY[pr]);
    const double d = reduced(D, UROW[pc] + ULAY[pc]);
    // The triangles' product couples the cell to neighbours of its neighbours, which the matrix doesn't.
    const double extraColumn = a * UCOL[pl] + b * UCOL[pr];
    const double extraRow = a * UROW[pl] + d * UROW[pc];
    const double extraLayer = b * ULAY[pr] + d * ULAY[pc];

    const double diagonal = -(A + B + D + F + H + S) + HCOEF[n];
    const double e = diagonal - a * ULAY[pl] - b * UROW[pr] - d * UCOL[pc] + PARM * (extraColumn + extraRow + extraLayer);
    UCOL[n] = (F - PARM * extraColumn) / e;
    UROW[n] = (H - PARM * extraRow) / e;
    ULAY[n] = (S - PARM * extraLayer) / e;

    const double h = HNEW[n];
    const double R = RIGHTSIDE[n] - HCOEF[n] * h - A * (HNEW[pl] - h) - B * (HNEW[pr] - h) - D * (HNEW[pc] - h) -
                     F * (HNEW[n + 1] - h) - H * (HNEW[n + row] - h) - S * (HNEW[n + layer] - h);
    const double rest = ACCEL * R - a * VRES[pl] - b * VRES[pr] - d * VRES[pc];
    VRES[n] = rest / e;
    if (CellEquations::vanished(e, diagonal)) [[unlikely]] vanish(n, e, rest, F == 0 && H == 0 && S == 0);
  }

  // The last cell of those that are connected with nothing else keeps its head.
  void vanish(int n, double e, double rest, bool last) {
    if (last && std::abs(rest) <= equations.negligibleFlow()) UCOL[n] = UROW[n] = ULAY[n] = VRES[n] = 0;
    else if (e == 0) foundZeroPivot(n);
  }
};

Solved SIP5AP(Sip& sip, const SolveRequest& request, const Grid& grid, const Time& time, const Flow& flow,
              Units& units) {
  if (sip.ISEEDCALC != 0) SSIP5SEED(sip, flow, grid, units);

  Cells<double>& VRES = &request.unknown == &flow.HNEW ? sip.VRES : sip.otherVRES;
  if (VRES.empty()) VRES = grid.cells<double>();
  Sweep sweep(sip, VRES, request, grid, flow);
  if (const int n = sweep.factor(); n >= 0) return reportZeroPivot("SIP", n, grid, units);
  sweep.substitute();
  if (!std::isfinite(sweep.largest.value)) return reportNotFinite(sweep.largest.cell, request, flow, grid, units);
  return endIteration(sweep.largest, sip.changes, sip, request, grid, time, units);
}

}  // namespace

Solved Sip::solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  return SIP5AP(*this, request, grid, time, flow, units);
}

void Sip::report(int, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const {
  reportStep(changes, *this, IQUIET, closed, grid, time, units);
}

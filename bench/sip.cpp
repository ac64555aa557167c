// An iteration of SIP, which takes two neighbouring rows together, against the same arithmetic cell after cell.
#include "solvers/sip.h"

#include <cmath>

#include "aquifer.h"
#include "side.h"

namespace {

struct PlainSip {
  Cells<double> UCOL, UROW, ULAY, VRES;

  void iterate(const Grid& grid, Flow& f, double PARM) {
    const bool forward = f.KOUTER % 2 != 0;
    const int N = grid.nodes(), NCOL = grid.NCOL, row = forward ? NCOL : -NCOL,
              layer = forward ? grid.plane() : -grid.plane();
    const int shiftRow = forward ? 0 : row, shiftLayer = forward ? 0 : layer;
    const auto each = [&](auto act) {  // cells in the order of the sweep
      for (int r = 0; r < N / NCOL; ++r)
        for (int j = 0; j < NCOL; ++j) act((forward ? r : N / NCOL - 1 - r) * NCOL + j);
    };
    each([&](int n) {
      const int pl = n - layer, pr = n - row, pc = n - 1;
      const double A = f.CONDVERT[pl + shiftLayer], B = f.CONDCOL[pr + shiftRow], D = f.CONDROW[pc], F = f.CONDROW[n],
                   H = f.CONDCOL[n + shiftRow], S = f.CONDVERT[n + shiftLayer];
      const double a = A == 0 ? 0 : A / (1 + PARM * (UCOL[pl] + UROW[pl]));
      const double b = B == 0 ? 0 : B / (1 + PARM * (UCOL[pr] + ULAY[pr]));
      const double d = D == 0 ? 0 : D / (1 + PARM * (UROW[pc] + ULAY[pc]));
      const double c = a * UCOL[pl] + b * UCOL[pr], r = a * UROW[pl] + d * UROW[pc], l = b * ULAY[pr] + d * ULAY[pc];
      const double e =
          -(A + B + D + F + H + S) + f.HCOEF[n] - a * ULAY[pl] - b * UROW[pr] - d * UCOL[pc] + PARM * (c + r + l);
      UCOL[n] = (F - PARM * c) / e;
      UROW[n] = (H - PARM * r) / e;
      ULAY[n] = (S - PARM * l) / e;
      const Cells<double>& x = f.HNEW;
      const double h = x[n];
      const double R = f.RIGHTSIDE[n] - f.HCOEF[n] * h - A * (x[pl] - h) - B * (x[pr] - h) - D * (x[pc] - h) -
                       F * (x[n + 1] - h) - H * (x[n + row] - h) - S * (x[n + layer] - h);
      VRES[n] = (R - a * VRES[pl] - b * VRES[pr] - d * VRES[pc]) / e;
    });
    for (int r = N / NCOL - 1; r >= 0; --r)
      for (int j = NCOL - 1; j >= 0; --j) {
        const int n = (forward ? r : N / NCOL - 1 - r) * NCOL + j;
        VRES[n] = VRES[n] - UROW[n] * VRES[n + row] - ULAY[n] * VRES[n + layer] - UCOL[n] * VRES[n + 1];
        f.HNEW[n] += VRES[n];
      }
  }
};

void compare(int columns, int rows, int layers) {
  const Aquifer a(columns, rows, layers);
  const int iterations = 10;
  Time time;
  Units units;
  Sip sip;
  sip.MXITER = iterations + 1, sip.NITERPARM = 5, sip.ITPARM = {0, 0.82, 0.97, 0.994, 0.999};
  sip.prepare(a.grid);
  PlainSip plain{sip.UCOL, sip.UROW, sip.ULAY, sip.VRES};
  Flow ours = a.flow, other = a.flow;
  const SideBySide side(
      [&] {
        ours.HNEW = a.flow.HNEW;
        for (ours.KOUTER = 1; ours.KOUTER <= iterations; ++ours.KOUTER)
          sip.solve({ours.HNEW, ours.RIGHTSIDE, ours.KOUTER, 0, 0, 3}, a.grid, time, ours, units);
      },
      [&] {
        other.HNEW = a.flow.HNEW;
        for (other.KOUTER = 1; other.KOUTER <= iterations; ++other.KOUTER)
          plain.iterate(a.grid, other, sip.ITPARM[static_cast<std::size_t>((other.KOUTER - 1) % 5)]);
      });
  bool same = true;
  for (int n = 0; n < a.grid.nodes(); ++n) same = same && ours.HNEW[n] == other.HNEW[n];
  std::printf("%d x %d x %d: heads are %s\n", columns, rows, layers, same ? "the same, bit for bit" : "DIFFERENT");
  side.print("  per cell and iteration", static_cast<double>(a.grid.nodes()) * iterations, 1.2);
}

}  // namespace

int main() {
  compare(60, 60, 5);
  compare(100, 100, 10);
  compare(1000, 1000, 1);
}

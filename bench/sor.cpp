// An iteration of SOR on a matrix that it knows, with the factors of its slices kept, against one that eliminates all
// slices.
#include "solvers/sor.h"

#include <cmath>

#include "aquifer.h"
#include "side.h"

namespace {

void compare(int columns, int rows, int layers) {
  Aquifer a(columns, rows, layers);
  Time time;
  Units units;
  Sor sor;
  sor.MXITER = 100, sor.ACCEL = 1.5;
  sor.prepare(a.grid);
  const auto iterate = [&] { sor.solve({a.flow.HNEW, a.flow.RIGHTSIDE, 1, 0, 0, 3}, a.grid, time, a.flow, units); };
  iterate();
  const SideBySide side(iterate, [&] {
    for (Sor::Slice& slice : sor.slices) slice.matrix.reset();
    iterate();
  });
  std::printf("%d x %d x %d\n", columns, rows, layers);
  side.print("  per cell and iteration", a.grid.nodes(), 1.2);
}

}  // namespace

int main() {
  compare(1000, 1000, 1);
  compare(300, 300, 3);
  compare(100, 100, 10);
  compare(50, 50, 40);
}

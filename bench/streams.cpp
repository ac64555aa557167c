// What 20,000 reaches in 2,000 segments add to the flow solution of 200,000 cells, and how the routing grows with them.
#include <cstdio>

#include "aquifer.h"
#include "side.h"
#include "solvers/pcg.h"
#include "stress/str.h"

namespace {

// Streams of 10 segments with 10 reaches each, one behind the other down the columns of the grid. Each segment takes
// what the one before it brings, but for one in ten that is diverted from it. Stages are calculated.
std::unique_ptr<Str> streams(int segments, const Grid& grid, Units& units) {
  const int IN = units.openScratch(Form::Formatted), reaches = 10 * segments;
  Space space;
  Parameters parameters;
  units.write(IN, "(5I10,F10.2,2I10)"_f, reaches, segments, 1, 1, 1, 86400.0, 0, 0);
  units.write(IN, "(3I10)"_f, reaches, 1, 1);
  for (int n = 0; n < reaches; ++n) {
    const bool spring = n % 100 == 0;
    units.write(IN, "(5I5,F15.2,4F10.2)"_f, 1, n % grid.NROW + 1, n / grid.NROW + 1, n / 10 + 1, n % 10 + 1,
                spring ? 100.0 : -1.0, 12.0, 1.0, 9.0, 9.5);
  }
  for (int n = 0; n < reaches; ++n) units.write(IN, "(3F10.4)"_f, 5.0, 0.001, 0.03);
  for (int s = 1; s <= segments; ++s) units.write(IN, "(I5)"_f, s % 10 == 1 ? 0 : s - 1);
  for (int s = 1; s <= segments; ++s) units.write(IN, "(I10)"_f, s > 1 && s % 10 == 1 ? s - 1 : 0);
  units.rewind(IN);
  auto str = GWF1STR6AL(IN, space, units);
  GWF1STR6RPSS(*str, grid, parameters, units);
  units.close(IN);
  return str;
}

}  // namespace

int main() {
  const Aquifer aquifer(400, 500, 1);
  const Grid& grid = aquifer.grid;
  Time time;
  Units units;
  units.LIST = units.GLOBAL = units.openScratch(Form::Formatted);
  const std::unique_ptr<Str> few = streams(200, grid, units), many = streams(2000, grid, units);

  Pcg pcg;
  pcg.MXITER = 100, pcg.ITER1 = 50, pcg.RELAXFAC = 0.99;
  pcg.HCLOSE = 1e-3, pcg.RCLOSE = 1e-2;
  pcg.IQUIET = 2;
  pcg.prepare(grid);
  Flow flow = aquifer.flow;
  const auto solve = [&] {
    flow.HNEW = aquifer.flow.HNEW;
    for (flow.KOUTER = 1; flow.KOUTER <= pcg.MXITER; ++flow.KOUTER) {
      flow.HCOEF = aquifer.flow.HCOEF;
      flow.RIGHTSIDE = aquifer.flow.RIGHTSIDE;
      GWF1STR6FM(*many, flow);
      learn(*many, flow);
      const SolveRequest heads{flow.HNEW, flow.RIGHTSIDE, flow.KOUTER, pcg.HCLOSE, pcg.RCLOSE, pcg.IQUIET};
      if (pcg.solve(heads, grid, time, flow, units) == Solved::Closed) return;
    }
  };
  solve();
  const int outer = flow.KOUTER;
  const auto route = [&](Str& str, int times) {
    return [&flow, &str, times] { for (int n = 0; n < times; ++n) GWF1STR6FM(str, flow); };
  };
  const double reaches = static_cast<double>(many->active.size());
  std::printf("%.0f reaches in %d segments, %d cells, %d outer iterations\n", reaches, many->NSTRSEG, grid.nodes(),
              outer);
  SideBySide(route(*many, outer), solve).print("  routing, against the whole solution", 1, 11);
  SideBySide(route(*many, 10), route(*few, 100)).print("  a reach, against one of 2,000", 10 * reaches, 0.8);
}

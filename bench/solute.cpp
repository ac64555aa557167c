// Solute transport: a move of particles against the least that one could do with them, and iterations of implicit
// dispersion against those of the flow equation on the same cells.
#include "../tests/flow/plainflow.h"
#include "aquifer.h"
#include "side.h"
#include "solvers/gradients.h"
#include "transport/dispersion/redblack.h"
#include "transport/particles/mover.h"
#include "transport/particles/start.h"
#include "transport/transport.h"
#include "transport/weighted/flowstep.h"
#include "transport/weighted/mover.h"

namespace {

// Uniform flow along both axes, 9 particles in a cell, half a cell in a move.
void moveParticles(Method method, const char* what, double atLeast) {
  Grid grid;
  grid.NCOL = grid.NROW = 300, grid.NLAY = 1;
  grid.DELR = grid.DELC = Numbered<Real>(300, 1);
  Qsl qsl;
  qsl.subgrid = Subgrid({1, 2, 2}, {1, 299, 299}, grid);
  qsl.options.method = method;
  Transport t(qsl, grid);
  const int nodes = t.subgrid.nodes();
  t.options.NPMAX = 18 * nodes, t.options.FZERO = 0.1;
  for (int i = -1; i <= 1; ++i)
    for (int j = -1; j <= 1; ++j) t.particles.pattern.push_back({j / 3., i / 3., 0});
  t.particles.pattern.push_back({});
  t.water.IBOUND.fill(1), t.water.THCK.fill(1), t.water.POROS.fill(0.25);
  t.sources.CBDYLAT.fill(1);
  for (auto& flows : t.water.flows) flows[COLUMN] = {0.25, 0.25}, flows[ROW] = {0.08, 0.08};
  t.moves.TIMV = 0.5;
  t.moves.velocities = {1, 1, 1, {}, {}, {}, 1, 1, 1};

  Units units;
  units.open(10, "/dev/null", Form::Formatted, Status::Unknown, Action::ReadWrite);
  units.LIST = units.IOUTQSL = 10;
  SMOC5GEN(t.subgrid, t.options, t.water, t.solute, t.particles, units);
  Flow flow;
  if (t.weighted) {
    for (auto& face : t.water.boundary) face.flow = t.water.inflow(face.cell, face.side);
    Time time;
    time.KPER = time.KSTP = 1;
    time.SSFLAG = Numbered<int>(1, 1);
    t.options.GENCRIT = 0.5, t.options.REMCRIT = 0.01;
    PTWT1INIT(t, units);
    PTWT1SRC(PlainFlow(grid), time, t, units);
  }
  const auto move = [&] {
    t.solute.CONCOLD = t.solute.CONC;
    t.particles.NPOLD = t.particles.NPCELL;
    t.particles.NPCELL.fill(0);
    if (t.weighted) MOVEWT(flow, t, units);
    else MOVE(t, units);
    t.solute.DCONC.fill(0);
    t.weighted ? PTWT1CONC(t) : SMOC5CONC(t.options, t.water, t.sources, t.moves, t.solute, t.particles);
  };
  std::vector<Particle> plain = t.particles.table;
  Cells<double> sums = t.subgrid.cells<double>();
  const SideBySide side(move, [&] {
    for (Particle& p : plain) {
      p.at[COLUMN] += 1e-3, p.at[ROW] += 1e-3;
      sums[p.cell] += p.PCONC;
    }
  }, 30);
  side.print(what, t.particles.NP(), atLeast);
}

void spread(int columns, int rows, int layers) {
  Aquifer aquifer(columns, rows, layers);
  const Grid& grid = aquifer.grid;
  Flow& flow = aquifer.flow;
  const Subgrid subgrid({1, 1, 1}, {layers, rows, columns}, grid);
  Cells<double> diagonal = grid.cells<double>(), b = grid.cells<double>();
  for (int n = 0; n < grid.nodes(); ++n) {
    b[n] = n % 17;
    diagonal[n] = 0.1 + flow.CONDROW[n] + flow.CONDROW[n - 1] + flow.CONDCOL[n] + flow.CONDCOL[n - grid.NCOL] +
                  flow.CONDVERT[n] + flow.CONDVERT[n - grid.plane()];
  }
  RedBlackEquations equations(subgrid, 1);
  equations.take(diagonal, {&flow.CONDROW, &flow.CONDCOL, &flow.CONDVERT}, 1);
  Cells<Real> change = grid.cells<Real>();
  CholeskyGradients gradients(grid, 0.98);
  gradients.start(flow.HNEW, flow.RIGHTSIDE, flow);
  const SideBySide side([&] { equations.solve(b, 0, 20, change); },
                  [&] {
                    for (int k = 0; k < 20; ++k) {
                      gradients.turn(0.5, flow);
                      gradients.advance(1e-9, flow.HNEW, flow);
                    }
                  });
  std::printf("%d x %d x %d cells\n", columns, rows, layers);
  side.print("  a cell and iteration; the same of PCG", 20. * grid.nodes(), 0.6);
}

}  // namespace

int main() {
  moveParticles(Method::MOC, "a particle and move; straight on, and counted", 0.02);
  moveParticles(Method::MOCWT, "the same with weights", 0.015);
  spread(300, 300, 1);
  spread(50, 50, 40);
  spread(100, 100, 100);
}

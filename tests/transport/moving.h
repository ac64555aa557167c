/*
 * Drives the part of transport that moves particles, on a block set up in memory and without input
 * files. A test sets flows, sources, concentrations and, if wanted, dispersion, through seep(),
 * disperse() or the members directly. Then start() lays out the particles, and move() carries them
 * and applies the changes of concentration. They share one Transport, so what start() works from
 * has to be in place before it is called.
 */
#pragma once
#include "block.h"
#include "transport/dispersion/explicit.h"
#include "transport/particles/mover.h"
#include "transport/particles/start.h"
#include "transport/reactions/dk.h"
#include "transport/reactions/dp.h"

// Moves of a block with particles, without the rest of the program.
//
//   Moving m(100, 1, 1);
//   m.block.stream(COLUMN, 0.25);
//   m.start(4);
//   m.move(10, 0.5);
struct Moving {
  Block block;
  Transport& t = block.transport;

  // Counts go column, row, layer but a Place goes layer, row, column, hence the turned order.
  Moving(int columns, int rows, int layers) : Moving(columns, rows, layers, {1, 1, 1}, {layers, rows, columns}) {}
  Moving(int columns, int rows, int layers, Place first, Place last, Method method = Method::MOC)
      : block(columns, rows, layers, first, last, method) {
    t.options.NPMAX = 1'000'000;
    t.options.FZERO = 0.1;
    t.options.FDTMTH = 0.5, t.options.EPSSLV = 1e-10, t.options.MAXIT = 200;
    t.moves.velocities = {1, 1, 1, {}, {}, {}, 1, 1, 1};
    t.solute.RF.fill(1);
  }

  // The same coefficient wherever there is a cell on both sides.
  void disperse(Axis axis, Axis along, double D) {
    // Fills the arrays of all pairs of axes, so even a coefficient of 0 makes move() take the
    // explicit dispersion step.
    for (auto& coefficients : t.dispersion.DISP)
      for (Cells<Real>& c : coefficients)
        if (c.empty()) c = t.subgrid.cells<Real>();
    const Subgrid& s = t.subgrid;
    for (int n = 0; n < s.nodes(); ++n) {
      // A coefficient belongs to the face between n and its high neighbour, so three cells in a
      // row get two. Mixed terms also need a cell on both sides along the other axis.
      const bool beside = axis == along || (s.has(n, lowSide(along)) && s.has(n, highSide(along)));
      if (s.has(n, highSide(axis)) && beside) t.dispersion.DISP[axis][along][n] = D;
    }
  }

  // So many particles in a row along each direction that has more than one cell.
  void start(int number) {
    const Subgrid& s = t.subgrid;
    const auto along = [&](int cells) { return cells > 1 ? number : 1; };
    // Four in a row lie at -.375, -.125, .125 and .375 of a cell from its middle.
    const auto offset = [&](int i, int n) { return (i + 0.5) / n - 0.5; };
    for (int k = 0; k < along(s.NSLAY); ++k)
      for (int i = 0; i < along(s.NSROW); ++i)
        for (int j = 0; j < along(s.NSCOL); ++j)
          t.particles.pattern.push_back(
              {offset(j, along(s.NSCOL)), offset(i, along(s.NSROW)), offset(k, along(s.NSLAY))});
    // The pattern ends with one extra entry, the middle of the cell, as makePattern() leaves it.
    // Entries are appended without clearing, so call start() once.
    t.particles.pattern.push_back({});
    QSL1PTSTART(block.time, t, block.units);
  }

  // Steady flow between constant heads at the sides of the whole grid, `head` there, and wells: a place and what each
  // gives at which concentration. Conductances are 1.
  struct Well {
    Place place;
    double Q, C;
  };
  void seep(double (*head)(const Place&), const std::vector<Well>& wells) {
    const Grid& g = block.grid;
    const int steps[] = {1, g.NCOL, g.plane()};
    const auto sides = [&](int n) {
      const Place p = g.place(n);
      return std::array{p.column > 1, p.column < g.NCOL, p.row > 1, p.row < g.NROW, p.layer > 1, p.layer < g.NLAY};
    };
    const auto neighbour = [&](int n, Side side) { return n + (isHigh(side) ? 1 : -1) * steps[axisOf(side)]; };
    std::vector<double> h(g.nodes()), Q(g.nodes());
    Cells<int>& IBOUND = block.flow.IBOUND;
    for (int n = 0; n < g.nodes(); ++n) {
      const auto s = sides(n);
      // The outermost columns and, with more than one row, the outermost rows become constant
      // heads; the top and bottom layers don't.
      if (IBOUND[n] != 0 && !(s[0] && s[1] && (g.NROW == 1 || (s[2] && s[3])))) IBOUND[n] = -1;
      h[n] = head(g.place(n));
    }
    for (const Well& well : wells) Q[g.cell(well.place)] += well.Q;
    const auto net = [&](int n, double& conductance) {
      double sum = 0;
      conductance = 0;
      for (Side side : SIDES) {
        const int m = neighbour(n, side);
        if (sides(n)[static_cast<int>(side)] && IBOUND[m] != 0) sum += h[m] - h[n], ++conductance;
      }
      return sum;
    };
    double conductance;
    // Overrelaxation by 1.5, with a fixed number of sweeps; new heads are used within the same
    // sweep.
    for (int i = 0; i < 300; ++i)
      for (int n = 0; n < g.nodes(); ++n)
        if (IBOUND[n] > 0) h[n] += 1.5 * (net(n, conductance) + Q[n]) / conductance;

    const Subgrid& s = t.subgrid;
    t.sources.clear();
    for (int n = 0; n < s.nodes(); ++n) {
      const int c = s.inGrid[n];
      t.water.IBOUND[n] = IBOUND[c];
      t.water.flows[n] = {};
      for (Side side : SIDES)
        if (IBOUND[c] != 0 && sides(c)[static_cast<int>(side)] && IBOUND[neighbour(c, side)] != 0)
          t.water.addInflow(n, side, h[neighbour(c, side)] - h[c]);
      // A constant head balances its neighbours: a net inflow of 0.3 becomes a sink of -0.3.
      // FHCONC is read here, so set it before seep().
      if (IBOUND[c] < 0) t.sources.add({SoluteTerm::ConstantHead, n, -net(c, conductance), t.sources.FHCONC[n]});
    }
    // Wells outside the subgrid have shaped the heads but get no term.
    for (const Well& well : wells)
      if (s.cell(well.place) >= 0) t.sources.add({SoluteTerm::Wells, s.cell(well.place), well.Q, well.C});
  }

  void move(int count, double TIMV) {
    t.moves.TIMV = TIMV;
    const bool implicit = t.options.QSLMETHOD() == 2;
    const bool disperses = !t.dispersion.DISP[COLUMN][COLUMN].empty();
    if (t.dp) shiftPores(t.subgrid, t.water, *t.dp, t.budget);
    // Once per call and after TIMV is set, as the step is the same for all these moves.
    if (implicit) QSL1MOCIMPFM(t.subgrid, t.options, t.water, t.dispersion, t.moves, t.solute, *t.implicit);
    for (int i = 0; i < count; ++i) {
      t.moves.IMOV = i + 1;
      t.solute.CONCOLD = t.solute.CONC;
      t.particles.NPOLD = t.particles.NPCELL;
      t.particles.NPCELL.fill(0);
      MOVE(t, block.units);
      // Cleared after MOVE and before the steps that gather the change of each cell; SMOC5CONC
      // then applies it to cells and particles, so it has to come last.
      t.solute.DCONC.fill(0);
      if (implicit) {
        SMOCIMPSRC(t.subgrid, t.options, t.sources, t.moves, t.particles, t.solute, *t.implicit, t.budget);
        if (t.dk && t.dk->grows()) QSL1DKMOCIMP(t.subgrid, t.water, t.moves, *t.dk, nullptr, t.solute, *t.implicit, t.budget);
        if (t.dp) QSL1DPMOCIMP(t.subgrid, t.options, t.water, t.moves, *t.dp, nullptr, t.solute, *t.implicit);
        solveDispersion(t.subgrid, t.options, t.water, t.dispersion, t.moves, *t.implicit, t.solute, block.units);
        if (t.dp) MOCIMPDPCOR(t.subgrid, t.options, t.water, t.moves, nullptr, t.solute, *t.dp, t.budget);
      } else {
        SMOC5SRC(t.options, t.sources, t.moves, t.particles, t.solute, t.budget);
        if (t.dk && t.dk->grows()) QSL1DKMOC(t.subgrid, t.water, t.moves, *t.dk, nullptr, t.solute, t.budget);
        if (t.dp) QSL1DPMOC(t.subgrid, t.water, t.moves, *t.dp, nullptr, t.solute, t.budget);
        if (disperses) SMOC5DSP(t.subgrid, t.options, t.water, t.moves, t.dispersion, t.solute);
      }
      SMOC5CONC(t.options, t.water, t.sources, t.moves, t.solute, t.particles);
    }
  }
};

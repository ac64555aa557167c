#pragma once
#include "block.h"
#include "transport/dispersion/explicit.h"
#include "transport/particles/mover.h"
#include "transport/particles/start.h"

// Moves of a block with particles, without the rest of the program.
//
//   Moving m(100, 1, 1);
//   m.block.stream(COLUMN, 0.25);
//   m.start(4);
//   m.move(10, 0.5);
struct Moving {
  Block block;
  Transport& t = block.transport;

  Moving(int columns, int rows, int layers) : Moving(columns, rows, layers, {1, 1, 1}, {layers, rows, columns}) {}
  Moving(int columns, int rows, int layers, Place first, Place last, Method method = Method::MOC)
      : block(columns, rows, layers, first, last, method) {
    t.options.NPMAX = 1'000'000;
    t.moves.velocities = {1, 1, 1, {}, {}, {}, 1, 1, 1};
    t.solute.RF.fill(1);
  }

  // So many particles in a row along each direction that has more than one cell.
  void start(int number) {
    const Subgrid& s = t.subgrid;
    const auto along = [&](int cells) { return cells > 1 ? number : 1; };
    const auto offset = [&](int i, int n) { return (i + 0.5) / n - 0.5; };
    for (int k = 0; k < along(s.NSLAY); ++k)
      for (int i = 0; i < along(s.NSROW); ++i)
        for (int j = 0; j < along(s.NSCOL); ++j)
          t.particles.pattern.push_back(
              {offset(j, along(s.NSCOL)), offset(i, along(s.NSROW)), offset(k, along(s.NSLAY))});
    t.particles.pattern.push_back({});
    QSL1PTSTART(block.time, t, block.units);
  }

  void move(int count, double TIMV) {
    t.moves.TIMV = TIMV;
    for (int i = 0; i < count; ++i) {
      t.solute.CONCOLD = t.solute.CONC;
      t.particles.NPOLD = t.particles.NPCELL;
      t.particles.NPCELL.fill(0);
      MOVE(t.files, t.subgrid, t.options, t.water, t.sources, t.moves, t.dk ? &*t.dk : nullptr, t.solute, t.particles,
           block.units);
      t.solute.DCONC.fill(0);
      SMOC5SRC(t.subgrid, t.options, t.water, t.sources, t.moves, t.solute, t.budget);
      if (!t.dispersion.DISP[COLUMN][COLUMN].empty())
        SMOC5DSP(t.subgrid, t.options, t.water, t.moves, t.dispersion, t.solute);
      SMOC5CONC(t.water, t.solute, t.particles);
    }
  }
};

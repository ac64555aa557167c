#include "transport/particles/shares.h"

#include <algorithm>
#include <cmath>

// Particles are late, or early, by the flow through each face times the difference of two times, one for each cell: so what a cell lacks
// comes the way that its water takes, from as near as can be. Water that isn't there at all, or is there twice, makes the times of all cells
// grow, until a small part of them is enough for it.
constexpr double everywhere = 1e-4;
constexpr double closeEnough = 0.03;  // of what cells lack beyond the last move

void prepareSharing(const Subgrid& subgrid, Particles& particles) {
  Cells<double>& through = particles.through = subgrid.cells<double>();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    for (Axis axis : AXES) through[n] += double{particles.passes[axis][n]} + particles.passes[axis][n - subgrid.step(highSide(axis))];
    through[n] = through[n] > 0 ? (1 + everywhere) * through[n] : 1;
  }
  if (!particles.lateness) particles.lateness.emplace(subgrid, 1);
  particles.lateness->take(through, {&particles.passes[COLUMN], &particles.passes[ROW], &particles.passes[LAYER]}, 1);
}

WaterAndSolute shareWater(const Subgrid& subgrid, Cells<double> lacks, Particles& particles) {
  const int nodes = subgrid.nodes();
  Cells<Real>& T = particles.lateBy;
  Cells<double> gives = subgrid.cells<double>(), MASS = gives, C = gives;
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const Cells<Real>& passes = particles.passes[axis];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) gives[n] += passes[n] * T[n + step] + passes[n - step] * T[n - step];
  }
  for (int n = 0; n < nodes; ++n) lacks[n] = gives[n] - particles.through[n] * T[n] - lacks[n];
  gives.fill(0);
  Cells<Real> later = subgrid.cells<Real>();  // than in the last move
  particles.lateness->solve(lacks, closeEnough, 100, later);
  for (int n = 0; n < nodes; ++n) T[n] += later[n];

  const auto positive = [](double x) { return (std::abs(x) + x) / 2; };
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const Cells<Real>& passes = particles.passes[axis];
    Cells<double>& late = particles.late[axis];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) late[n] = passes[n] * (double{T[n]} - T[n + step]);
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) gives[n] += positive(late[n]) + positive(-late[n - step]);
  }
  WaterAndSolute stand{particles.SUMWT, particles.SUMMASS};
  for (int n = 0; n < nodes; ++n) {
    const double WT = particles.SUMWT[n];
    C[n] = WT > 0 ? particles.SUMMASS[n] / WT : 0;
    gives[n] = gives[n] > WT / 2 ? WT / 2 / gives[n] : 1;  // the other half stays theirs
  }
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    Cells<double>& late = particles.late[axis];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) {
      const double out = positive(late[n]) * gives[n], in = positive(-late[n]) * gives[n + step];
      late[n] = out - in;
      MASS[n] = out * C[n] - in * C[n + step];
    }
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) {
      stand.WT[n] -= late[n] - late[n - step];
      stand.MASS[n] -= MASS[n] - MASS[n - step];
    }
  }
  return stand;
}

double keepPart(int cell, double stood, double ofWater, double ofSolute, const Subgrid& subgrid, Particles& particles) {
  double own = stood, all = 0;
  const auto keep = [&](int n, double WT) {
    if (WT <= 0 || particles.SUMWT[n] <= 0) return;
    all += WT;
    const double part = WT / particles.SUMWT[n], weighs = 1 - part * (1 - ofWater);
    particles.change(n, weighs, {(1 - part * (1 - ofSolute)) / weighs, 0});
  };
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const double ahead = particles.late[axis][cell], behind = -particles.late[axis][cell - step];
    own -= std::max(-ahead, 0.0) + std::max(-behind, 0.0);
    keep(cell + step, -ahead);
    keep(cell - step, -behind);
  }
  keep(cell, own);
  particles.owed[cell] *= ofSolute;
  return all;
}

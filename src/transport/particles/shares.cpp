#include "transport/particles/shares.h"

#include <algorithm>
#include <cmath>
#include <ranges>

// Particles are late, or early, by the flow through each face times the difference of two times, one for each cell: so what a cell lacks
// comes the way that its water takes, from as near as can be. Water that isn't there at all, or is there twice, makes the times of all cells
// grow, until a small part of them is enough for it.
constexpr double everywhere = 1e-4;
constexpr double closeEnough = 0.03;  // of what cells lack beyond the last move

static double positive(double x) { return (std::abs(x) + x) / 2; }

// Calls with(next cell, water) for all faces: the water that a cell gives there, or gets.
template <bool gives, class With>
static void forShares(int n, const Subgrid& subgrid, const Particles& particles, With with) {
  constexpr int sign = gives ? 1 : -1;
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    with(n + step, positive(sign * particles.late[axis][n]));
    with(n - step, positive(-sign * particles.late[axis][n - step]));
  }
}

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

  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const Cells<Real>& passes = particles.passes[axis];
    Cells<double>& late = particles.late[axis];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) late[n] = passes[n] * (double{T[n]} - T[n + step]);
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) gives[n] += positive(late[n]) + positive(-late[n - step]);
  }
  particles.passing.clear();
  for (int n = 0; n < nodes; ++n) {
    const double WT = particles.SUMWT[n];
    particles.ofOwn[n] = WT > 0 ? 1 / WT : 0;
    C[n] = particles.SUMMASS[n] * particles.ofOwn[n];
    if (gives[n] > WT / 2) particles.passing.push_back(n);
  }
  // A cell gives up to half of its own water. If it has to give more, it passes on what it gets in place of that, which so hardly mixes.
  std::ranges::sort(particles.passing, {}, [&](int n) { return -T[n]; });  // what a cell gets comes from those before it
  for (int n : particles.passing) {
    const double WT = particles.SUMWT[n];
    double gets = 0, mass = 0, all = gives[n];
    forShares<false>(n, subgrid, particles, [&](int next, double water) { gets += water, mass += water * C[next]; });
    if (all > WT + gets) {  // there is no more
      const double part = (WT + gets) / all;
      for (Axis axis : AXES) {
        double &high = particles.late[axis][n], &low = particles.late[axis][n - subgrid.step(highSide(axis))];
        high *= high > 0 ? part : 1, low *= low < 0 ? part : 1;
      }
      if ((all *= part) == 0) continue;
    }
    const double own = std::max({WT - all, all - gets, 0.0}) / all;
    particles.ofOwn[n] *= own;
    C[n] = own * C[n] + (gets > 0 ? (1 - own) * mass / gets : 0);
  }

  WaterAndSolute stand{particles.SUMWT, particles.SUMMASS};
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const Cells<double>& late = particles.late[axis];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) MASS[n] = positive(late[n]) * C[n] - positive(-late[n]) * C[n + step];
#pragma GCC ivdep
    for (int n = 0; n < nodes; ++n) {
      stand.WT[n] -= late[n] - late[n - step];
      stand.MASS[n] -= MASS[n] - MASS[n - step];
    }
  }
  return stand;
}

void takeShares(const Subgrid& subgrid, const Cells<Particles::Account>& parts, Particles& particles) {
  Cells<Particles::Account> lent = parts;  // of what a cell gets: others may have it now
  const auto taken = [&](int n, double given) {  // by all who have the water of a cell that gives so much of it for each unit
    Particles::Account part = parts[n];
    forShares<true>(n, subgrid, particles, [&](int next, double water) {
      part.WT += given * water * (lent[next].WT - parts[n].WT), part.MASS += given * water * (lent[next].MASS - parts[n].MASS);
    });
    return part;
  };
  for (int n : particles.passing | std::views::reverse) {
    double gets = 0;
    forShares<false>(n, subgrid, particles, [&](int, double water) { gets += water; });
    if (gets > 0) lent[n] = taken(n, (1 - particles.ofOwn[n] * particles.SUMWT[n]) / gets);
  }
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (particles.SUMWT[n] <= 0) continue;
    const auto [WT, MASS] = taken(n, particles.ofOwn[n]);
    if (WT != 0 || MASS != 0) particles.change(n, 1 - WT, {WT < 1 ? (1 - MASS) / (1 - WT) : 1, 0});
  }
}

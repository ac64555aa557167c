#include "transport/particles/shares.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr double much = 2e-3, little = much / 4;  // parts of all solute: water is shared when more than the first one is off, until less
constexpr int rounds = 8;                         // than the second one is, or so many times in a move

std::array<int, 3> stepsOf(const Subgrid& subgrid) {
  return {subgrid.step(highSide(COLUMN)), subgrid.step(highSide(ROW)), subgrid.step(highSide(LAYER))};
}

// Particles are late, or early, by the flow through each face times the difference of two times, one for each cell: so what a cell lacks
// comes the way that its water takes, from as near as can be.
class Sharing {
 public:
  Sharing(const Subgrid& subgrid, const Cells<double>& lacks, Particles& particles)
      : steps(stepsOf(subgrid)), lacks(lacks), particles(particles), T(particles.lateBy), part(subgrid.cells<double>()) {}

  // Cells with so much more or less solute than with the mean concentration, and their neighbours.
  void findCells(double mean, double much, const Subgrid& subgrid) {
    Cells<char> takesPart = subgrid.cells<char>();
    for (int n = 0; n < subgrid.nodes(); ++n) {
      if (std::abs(particles.SUMMASS[n] - particles.SUMWT[n] * mean) <= much) continue;
      takesPart[n] = true;
      for (int step : steps) takesPart[n + step] = takesPart[n - step] = true;
    }
    for (int n = 0; n < subgrid.nodes(); ++n)
      if (takesPart[n]) particles.sharing.push_back(n);
  }

  void improve() {
    const std::vector<int>& cells = particles.sharing;
    for (auto n = cells.begin(); n != cells.end(); ++n) balance(*n);
    for (auto n = cells.rbegin(); n != cells.rend(); ++n) balance(*n);
  }

  void share() {
    const std::vector<int>& cells = particles.sharing;
    for (int n : cells) {
      double out = 0;
      for (Axis axis : AXES) out += std::max(late(axis, n), 0.0) + std::max(-late(axis, n - steps[axis]), 0.0);
      const double most = particles.SUMWT[n] / 2;  // the other half stays theirs
      part[n] = out > most ? most / out : 1;
    }
    for (int n : cells)
      for (Axis axis : AXES)
        for (int from : {n - steps[axis], n}) {
          const double WT = late(axis, from);
          particles.late[axis][from] = WT * part[WT > 0 ? from : from + steps[axis]];
        }
  }

 private:
  double late(Axis axis, int n) const { return particles.passes[axis][n] * (T[n] - T[n + steps[axis]]); }

  void balance(int n) {
    double sum = -lacks[n], all = 0;
    for (Axis axis : AXES) {
      const double ahead = particles.passes[axis][n], behind = particles.passes[axis][n - steps[axis]];
      all += ahead + behind;
      sum += ahead * T[n + steps[axis]] + behind * T[n - steps[axis]];
    }
    if (all > 0) T[n] = sum / all;
  }

  const std::array<int, 3> steps;
  const Cells<double>& lacks;
  Particles& particles;
  Cells<double>& T;  // those of the last move are a good beginning
  Cells<double> part;
};

// By how much concentrations times water are more than the solute of all particles.
double foundTooMuch(double mean, const Subgrid& subgrid, const Cells<double>& lacks, const Solute& solute, const Particles& particles,
                    const std::vector<int>& cells) {
  double sum = 0;
  for (int n : cells) {
    const Particles::Account w = waterOf(n, subgrid, particles);
    sum += (particles.SUMWT[n] + lacks[n] - w.WT) * ((w.WT > 0 ? (w.MASS + particles.owed[n]) / w.WT : double{solute.CONC[n]}) - mean);
  }
  return sum;
}

}  // namespace

void shareWater(const Subgrid& subgrid, const Cells<double>& lacks, const Solute& solute, Particles& particles) {
  const auto steps = stepsOf(subgrid);
  for (int n : std::exchange(particles.sharing, {}))
    for (Axis axis : AXES) particles.late[axis][n] = particles.late[axis][n - steps[axis]] = 0;

  double WT = 0, MASS = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) WT += particles.SUMWT[n], MASS += particles.SUMMASS[n];
  const double mean = WT > 0 ? MASS / WT : 0;  // what is the same everywhere doesn't matter
  double all = 1e-9 * std::abs(MASS), tooMuch = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double WT = particles.SUMWT[n], C = WT > 0 ? (particles.SUMMASS[n] + particles.owed[n]) / WT : double{solute.CONC[n]};
    if (lacks[n] != 0) tooMuch += lacks[n] * (C - mean);
    all += std::abs(particles.SUMMASS[n] - WT * mean);
  }
  if (std::abs(tooMuch) <= much * all) return;
  Sharing sharing(subgrid, lacks, particles);
  sharing.findCells(mean, little * all / subgrid.nodes(), subgrid);
  for (int n : particles.sharing) particles.lateBy[n] *= 0.8;  // what is long past fades
  for (int i = 0; i <= rounds && std::abs(tooMuch) > (i == 1 ? much : little) * all; ++i) {
    if (i > 0) sharing.improve();
    sharing.share();
    tooMuch = foundTooMuch(mean, subgrid, lacks, solute, particles, particles.sharing);
  }
}

Particles::Account waterOf(int cell, const Subgrid& subgrid, const Particles& particles) {
  Particles::Account all{particles.SUMWT[cell], particles.SUMMASS[cell]};
  const auto take = [&](int from, double WT) {
    if (WT == 0) return;
    all.WT += WT, all.MASS += WT * particles.SUMMASS[from] / particles.SUMWT[from];
  };
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const double ahead = particles.late[axis][cell], behind = particles.late[axis][cell - step];
    take(ahead > 0 ? cell : cell + step, -ahead);
    take(behind > 0 ? cell - step : cell, behind);
  }
  return all;
}

void keepPart(int cell, double ofWater, double ofSolute, const Subgrid& subgrid, Particles& particles) {
  const auto keep = [&](int n, double WT) {
    if (WT <= 0) return;
    const double part = WT / particles.SUMWT[n];
    particles.follow(n, {1 - part * (1 - ofWater), 1 - part * (1 - ofSolute), 0});
  };
  double own = particles.SUMWT[cell];
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const double ahead = particles.late[axis][cell], behind = -particles.late[axis][cell - step];
    own -= std::max(ahead, 0.0) + std::max(behind, 0.0);
    keep(cell + step, -ahead);
    keep(cell - step, -behind);
  }
  keep(cell, own);
  particles.owed[cell] *= ofSolute;
}

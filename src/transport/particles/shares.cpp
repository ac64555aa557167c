#include "transport/particles/shares.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr double much = 4e-3, little = much / 4;  // parts of all solute: water is shared when more than the first one is off, until less
constexpr int rounds = 8;                         // than the second one is, or so many times in a move

// Particles are late, or early, by the flow through each face times the difference of two times, one for each cell: so what a cell lacks
// comes the way that its water takes, from as near as can be. The times of the last move are a good beginning.
class Sharing {
 public:
  Sharing(const Subgrid& subgrid, const Cells<double>& lacks, const Solute& solute, Particles& particles)
      : subgrid(subgrid), steps{subgrid.step(highSide(COLUMN)), subgrid.step(highSide(ROW)), subgrid.step(highSide(LAYER))}, lacks(lacks),
        particles(particles), cells(particles.sharing), T(particles.lateBy), C(subgrid.cells<double>()),
        stands(static_cast<std::size_t>(subgrid.nodes())) {
    for (int n : std::exchange(cells, {}))
      for (Axis axis : AXES) particles.late[axis][n] = 0;
    double WT = 0, MASS = 0;
    for (int n = 0; n < subgrid.nodes(); ++n) {
      stands[n] = {particles.SUMWT[n], particles.SUMMASS[n]};
      WT += stands[n].WT, MASS += stands[n].MASS;
      C[n] = stands[n].WT > 0 ? stands[n].MASS / stands[n].WT : double{solute.CONC[n]};
    }
    mean = WT > 0 ? MASS / WT : 0;  // what is the same everywhere doesn't matter
    all = 1e-9 * std::abs(MASS);
    for (int n = 0; n < subgrid.nodes(); ++n) {
      all += std::abs(stands[n].MASS - stands[n].WT * mean);
      if (lacks[n] != 0) tooMuch += foundTooMuch(n);
    }
  }

  std::vector<Particles::Account> share() {
    if (std::abs(tooMuch) <= much * all) return std::move(stands);
    gives = C, takesPart = subgrid.cells<char>();
    findCells();
    for (int i = 0; i <= rounds && std::abs(tooMuch) > (i == 1 ? much : little) * all; ++i) {
      if (i > 0) {
        for (auto n = cells.begin(); n != cells.end(); ++n) balance(*n);
        for (auto n = cells.rbegin(); n != cells.rend(); ++n) balance(*n);
      }
      shareOnce();
    }
    return std::move(stands);
  }

 private:
  // Those with clearly more or less solute than with the mean concentration, and their neighbours.
  void findCells() {
    const int nodes = static_cast<int>(stands.size());
    for (int n = 0; n < nodes; ++n) {
      if (std::abs(stands[n].MASS - stands[n].WT * mean) <= little * all / nodes) continue;
      takesPart[n] = true;
      for (int step : steps) takesPart[n + step] = takesPart[n - step] = true;
    }
    for (int n = 0; n < nodes; ++n)
      if (takesPart[n]) cells.push_back(n);
  }

  void balance(int n) {
    double sum = -lacks[n], through = 0;
    for (Axis axis : AXES) {
      const double ahead = particles.passes[axis][n], behind = particles.passes[axis][n - steps[axis]];
      through += ahead + behind;
      sum += ahead * T[n + steps[axis]] + behind * T[n - steps[axis]];
    }
    if (through > 0) T[n] = sum / through;
  }

  void shareOnce() {
    for (int n : cells) gives[n] = 0, stands[n] = {particles.SUMWT[n], particles.SUMMASS[n]};
    eachFace([&](int n, int next, double passes, double& late) {
      late = passes * (T[n] - T[next]);
      gives[late > 0 ? n : next] += std::abs(late);
    });
    for (int n : cells) gives[n] = std::min(1.0, particles.SUMWT[n] / 2 / gives[n]);  // the other half stays theirs
    eachFace([&](int n, int next, double, double& late) {
      const int from = late > 0 ? n : next;
      late *= gives[from];
      stands[n].add(-late, C[from]), stands[next].add(late, C[from]);
    });
    tooMuch = 0;
    for (int n : cells) tooMuch += foundTooMuch(n);
  }

  // By so much its concentration times water is more than the solute of the particles that stand for it.
  double foundTooMuch(int n) const {
    const auto& [WT, MASS] = stands[n];
    return (particles.SUMWT[n] + lacks[n] - WT) * ((WT > 0 ? (MASS + particles.owed[n]) / WT : C[n]) - mean);
  }

  template <class Do>
  void eachFace(Do act) {
    for (int n : cells)
      for (Axis axis : AXES)
        if (const double passes = particles.passes[axis][n]; passes > 0 && takesPart[n + steps[axis]])
          act(n, n + steps[axis], passes, particles.late[axis][n]);
  }

  const Subgrid& subgrid;
  const std::array<int, 3> steps;
  const Cells<double>& lacks;
  Particles& particles;
  std::vector<int>& cells;
  Cells<double>& T;
  Cells<double> C, gives;  // concentration of their own particles, and which part of what others lack they give
  Cells<char> takesPart;
  std::vector<Particles::Account> stands;
  double mean = 0, all = 0, tooMuch = 0;
};

}  // namespace

std::vector<Particles::Account> shareWater(const Subgrid& subgrid, const Cells<double>& lacks, const Solute& solute, Particles& particles) {
  return Sharing(subgrid, lacks, solute, particles).share();
}

double keepPart(int cell, double ofWater, double ofSolute, const Subgrid& subgrid, Particles& particles) {
  double own = particles.SUMWT[cell], all = 0;
  const auto keep = [&](int n, double WT) {
    if (WT <= 0) return;
    all += WT;
    const double part = WT / particles.SUMWT[n], weighs = 1 - part * (1 - ofWater);
    particles.change(n, weighs, {(1 - part * (1 - ofSolute)) / weighs, 0});
  };
  for (Axis axis : AXES) {
    const int step = subgrid.step(highSide(axis));
    const double ahead = particles.late[axis][cell], behind = -particles.late[axis][cell - step];
    own -= std::max(ahead, 0.0) + std::max(behind, 0.0);
    keep(cell + step, -ahead);
    keep(cell - step, -behind);
  }
  keep(cell, own);
  particles.owed[cell] *= ofSolute;
  return all;
}

#include "transport/state/particles.h"

#include <algorithm>
#include <cmath>

Coordinates coordinates(const Particle& particle, const Subgrid& subgrid) {
  if (particle.vacant()) return {};
  const Place p = subgrid.place(particle.cell);
  return {p.column - 0.5 + particle.at[COLUMN], p.row - 0.5 + particle.at[ROW], p.layer - 0.5 + particle.at[LAYER]};
}

std::array<double, 3> Densities::at(int cell, int IPTPND) const {
  const int layers = NPTLAYCELL[cell], rows = NPTROWCELL[cell], columns = NPTCOLCELL[cell];
  if (IPTPND < 0) return {0.5, 0.5, 0.5};  // the node
  if (layers < 0) {
    const double angle = (IPTPND + 1) * 360. / -layers * 3.141592653589 / 180;
    return {0.5 + 0.49 * std::cos(angle), 0.5 + 0.49 * std::sin(angle), 0.5};
  }
  const auto place = [](int i, int number) { return (i + 0.5) / number; };
  return {place(IPTPND % columns, columns), place(IPTPND / columns % rows, rows),
          place(IPTPND / columns / rows, layers)};
}

void Particles::vacate(int ip) {
  table[ip] = {};
  while (unlisted < IVACANT.size() && IVACANT[unlisted] >= 0) ++unlisted;
  if (unlisted == IVACANT.size()) IVACANT.push_back(-1);
  IVACANT[unlisted] = ip;
}

void Particles::vacateCells(std::vector<int> cells) {
  if (cells.empty()) return;
  std::ranges::sort(cells);
  unlisted = 0;
  for (int ip = 0; ip < NP(); ++ip)
    if (std::ranges::binary_search(cells, table[ip].cell)) vacate(ip);
}

void Particles::change(int cell, double weighs, const Range::Change& C) {
  SUMWT[cell] *= weighs;
  SUMMASS[cell] = weighs * C.factor * SUMMASS[cell] + C.term * SUMWT[cell];
  Change& all = changes[cell];
  all = {all.weighs * weighs, {C.factor * all.C.factor, C(all.C.term)}};
}

void Particles::give(int cell, double WT, double MASS, const Range& possible) {
  const double before = SUMWT[cell], after = before + WT, mass = SUMMASS[cell] + MASS;
  if (before <= 0 || after <= 0) {
    owed[cell] += MASS;
    return;
  }
  const double C = possible.nearest(mass / after);
  owed[cell] += mass - after * C;
  change(cell, after / before, mixes(cell) ? Range::Change{0, C} : possible.follow(SUMMASS[cell] / before, C));
}

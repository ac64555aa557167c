#include "transport/state/particles.h"

Coordinates coordinates(const Particle& particle, const Subgrid& subgrid) {
  if (particle.vacant()) return {};
  const Place p = subgrid.place(particle.cell);
  return {p.column - 0.5 + particle.at[COLUMN], p.row - 0.5 + particle.at[ROW], p.layer - 0.5 + particle.at[LAYER]};
}

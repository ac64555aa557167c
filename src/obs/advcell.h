#pragma once
#include <unordered_map>

#include "obs/adv.h"

// What a particle in one cell needs to know. Velocities are positive in the direction of the growing coordinate.
struct CellVelocities {
  Axes size;          // of the cell, as far as it is saturated
  Axes lower, upper;  // velocities at its faces
  double gradient(int a) const { return (upper[a] - lower[a]) / size[a]; }
  double at(int a, double local) const { return lower[a] + gradient(a) * local; }  // it changes evenly in between
};

// Velocities from the flows of a time step.
class VelocityField {
 public:
  VelocityField(const Paths& paths, const TrackedFlow& water, const Grid& grid, Units& units);

  double thickness(int cell) const { return water.package.saturatedThickness(cell, water.flow); }
  CellVelocities SOBS1ADV2L(int cell, int particle) const;
  bool isWeakSink(int cell) const;  // more water leaves through wells and the like than WEAKSINK allows
  double porosityAt(int cell, int particle) const;
  double bedPorosityBelow(int cell, int particle) const;

 private:
  // Water that doesn't come from neighbouring cells, length³/time.
  struct Outside {
    double net = 0;               // what it brings
    double top = 0, bottom = 0;   // what of it passes these faces upwards
  };
  void addOutside();
  void throughTop(int cell, double inflow);
  double throughFace(Face face, int cell) const;
  Outside outside(int cell) const;
  double requirePositive(double porosity, int cell, int particle) const;

  const Paths& paths;
  const TrackedFlow& water;
  const Grid& grid;
  Units& units;
  std::unordered_map<int, Outside> others;
};

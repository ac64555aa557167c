#pragma once
#include <numeric>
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

  // Where in a cell a particle is: in all of it, as far as there is water, or in that part of a hydrogeologic unit
  // which lies in it. A unit of -1 means that there are none.
  struct Room {
    double bottom, top;
    double thickness() const { return top - bottom; }
  };
  Room roomOf(int cell, int unit) const;
  int unitAt(int cell, double z) const;  // -1 where there is none
  // Of the face to a cell beside: the mean of both. Where a unit ends there, others take its water on, as high as it is.
  double heightBeside(int cell, int next, int unit) const;
  bool endsBefore(int next, int unit) const;

  // Water that doesn't come from neighbouring cells: through each side of a cell, and behind these what comes to all of it.
  static constexpr std::size_t ALL = std::size(SIDES);
  struct Outside {
    std::array<double, ALL + 1> flow{}, slope{};  // see OutsideFlow
    bool follows = false;                         // some of it also answers to other heads
    double net() const { return std::accumulate(flow.begin(), flow.end(), 0.); }
  };
  Outside outside(int cell) const;
  static std::size_t wayOf(const OutsideFlow& f) { return f.side ? static_cast<std::size_t>(*f.side) : ALL; }

  CellVelocities SOBS1ADV2L(int cell, int unit, int particle) const;
  bool isWeakSink(int cell) const;  // more water leaves through wells and the like than WEAKSINK allows
  double porosityAt(int cell, int unit, int particle) const;
  double bedPorosityBelow(int cell, int particle) const;

 private:
  void addOutside();
  double heightOf(int cell, int unit) const;  // of the water; 0 where the unit is missing
  double throughFace(Face face, int cell) const;
  double besideVelocity(Face face, int side, int cell, int unit, double areaOfPores) const;
  double requirePositive(double porosity, int cell, int particle) const;

  const Paths& paths;
  const TrackedFlow& water;
  const Grid& grid;
  Units& units;
  std::unordered_map<int, Outside> others;
};

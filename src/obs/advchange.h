#pragma once
#include <optional>
#include <unordered_map>

#include "flow/hufparts.h"
#include "obs/advcell.h"
#include "obs/sensitivities.h"

// What the path of a particle changes with a parameter: the velocities in each cell are others, they take the particle to
// another place, and there again it meets other velocities.

struct VelocityChange {
  Axes lower{}, upper{};  // of the velocities at the faces of a cell
  double thickness = 0;   // of the room that the particle is in
};

// What a parameter changes of the velocities in cells.
class VelocityChanges {
 public:
  VelocityChanges(const VelocityField& field, const Paths& paths, const TrackedFlow& water, const SensitivityStep& now,
                  const Parameters& parameters, const OutsideChanges& outside);

  VelocityChange SOBS1ADV2L(int cell, int unit, int particle, const CellVelocities& v) const;
  double thickness(int cell) const;                       // of the water
  double roomThickness(int cell, int unit) const;
  double porosity(int cell, int unit, int particle) const;  // as a part of it
  double bedPorosityBelow(int cell, int particle) const;

 private:
  void findPorosity(const Parameters& parameters);
  using Outside = std::array<double, VelocityField::ALL + 1>;  // of the water that VelocityField::Outside has
  void addOutside(const OutsideChanges& changes);
  Outside outside(int cell) const;
  double throughFace(Face face, int cell) const;
  double throughUnit(int unit, int cell, int next) const;
  double besideVelocity(Face face, int side, int cell, int unit, double pores, double velocity) const;

  const VelocityField& field;
  const Paths& paths;
  const TrackedFlow& water;
  const SensitivityStep& now;
  const Grid& grid;
  std::optional<PartChange> parts;  // for particles that follow hydrogeologic units
  Planes PRST, PRCB;  // by layer or unit: what the value of a parameter of porosity is multiplied by
  std::unordered_map<int, Outside> others;  // as far as it doesn't follow from the cell's own head
};

// Goes along with a particle. The particle reaches a border at a time that changes, too: by `delay`, and at a place that
// changes by `place`. Beyond the border it goes on with other velocities.
class PathChange {
 public:
  explicit PathChange(const VelocityChanges& field) : field(field) {}

  Axes at{};  // what changes of the place where the particle is at the present time

  void release(int cell, double height);  // as a part of the thickness
  void enterCell(int cell, int unit, int particle, const CellVelocities& v, const Axes& local, int axes);
  void moveInCell(const CellVelocities& v, const Axes& local, int axes, double during);
  // The border that lies across an axis, reached with this velocity; the room ends there.
  void reachBorder(int axis, int direction, const Axes& velocity);
  void keepHeight(int from, int to, double height, const VelocityField& water);  // on the way to a cell beside
  void enterBed(int direction, int from, int unit, int above, int particle, double velocity, double ratio);
  void moveInBed(double velocity, double during, bool crosses);
  void project(const Axes& velocity, double during);

 private:
  void leaveBorder(const Axes& velocity);

  const VelocityChanges& field;
  Axes place{};
  double delay = 0;
  VelocityChange latest;   // of the last cell
  Axes gradient{};         // and that of the gradients there
  Axes velocity{};         // what the velocity at the start of the last move changes
  double bedVelocity = 0;  // and that in a confining bed
};

#pragma once
#include <functional>

#include "obs/advchange.h"

// The path of a particle, point after point. Between the faces of a cell the velocity along each axis changes evenly,
// so that the place is known in closed form: x(τ) = x + v (exp(Aτ) − 1) / A, with the gradient A.

struct PathPoint {
  enum Kind { Start, Passing, Observed } kind;
  int unit;     // hydrogeologic unit, -1 where there are none
  Place place;  // its cell, which may lie outside of the grid
  Axes at;
  double time;                // since the release
  Axes velocity;              // at the start of the last move
  double speed;               // mean of the last move
  bool stepEnds;              // no TRACKSTEP is under way
  const Paths::Found* found;  // the place that it is compared with, or the next one
  double length;              // of the path so far
};

// Tracks a particle from its release to the last time at which it was found, and shows each point to `visit`.
class PathTracker {
 public:
  using Visit = std::function<void(const PathPoint&)>;
  // `change` goes along when the path's answer to a parameter is wanted.
  PathTracker(const Paths& paths, const VelocityField& field, const TrackedFlow& water, const Grid& grid, bool print,
          Units& units, PathChange* change = nullptr)
      : paths(paths), field(field), water(water), grid(grid), print(print), units(units), change(change) {}

  void track(int particle, const Visit& visit);  // from 1

 private:
  void release(const Paths::Particle& p);
  void settle(double z);
  bool isActive(const Place& p) const;
  bool moveInCell(double left);
  bool stagnate();
  void moveInBed(double left);
  void enterBed(const CellVelocities& v, int from, int direction);
  void leaveThrough(int axis, const CellVelocities& v);
  void move(const Axes& by, double time);
  void show(PathPoint::Kind kind);
  double stepLeft() const;
  void spend(double time, bool stepIsOver);

  const Paths& paths;
  const VelocityField& field;
  const TrackedFlow& water;
  const Grid& grid;
  const bool print;  // messages that belong to the first pass
  Units& units;
  PathChange* const change;

  // The particle at hand.
  int particle = 0;
  const Visit* visit = nullptr;
  const Paths::Found* next = nullptr;
  Place place{};
  int unit = -1;
  Axes at{}, local{}, velocity{};  // `local` counts from the lower faces of the cell
  double time = 0, spent = 0, length = 0, speed = 0;
  int halts = 0;  // moves that took no time, one after another
  struct Bed {
    double time = 0, velocity = 0;
  } bed;  // what is left of a confining bed that it crosses
};

/*
 * Follows one particle at a time from cell to cell, taking each move from closed formulas. track()
 * releases it, then repeats moveInCell() or, while a confining bed is being crossed, moveInBed(),
 * until the observations are used up or the particle can go no further. Both advance the shared
 * position and clock through move(), and leaveThrough() changes the cell or unit at a face. A
 * PathChange, if given, is told of each move before the position changes, so it sees the state
 * from which the move starts.
 */
#include "obs/advtrack.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr double never = std::numeric_limits<double>::infinity();
constexpr double atOnce = 1e-6;  // times that are nearer to each other are the same

// True where the gradient is too small to divide by. Faces at 1 and 1.000001 with a velocity of 1
// differ by 1e-6, less than 1e-5, and count as even. At velocity 0 the limit is 0 and the answer
// is false.
bool isEven(const CellVelocities& v, int a, double velocity) {
  return std::abs(v.upper[a] - v.lower[a]) < 1e-5 * std::abs(velocity);
}

// When a particle that is `local` above the lower face leaves through a face of this axis.
double SOBS1ADV2EXIT(const CellVelocities& v, int a, double local) {
  const double velocity = v.at(a, local);
  if (std::abs(velocity) < 1e-12 || (v.lower[a] >= 0 && v.upper[a] <= 0)) return never;
  const double face = velocity > 0 ? v.upper[a] : v.lower[a], way = velocity > 0 ? v.size[a] - local : -local;
  if (isEven(v, a, velocity) || face == 0) return std::max(way / velocity, 0.);
  // Solves the formula of the path for the time. Going from velocity 1 to 2 at the face with
  // gradient 0.1 takes ln 2 / 0.1 = 6.93.
  return std::max(std::log(face / velocity) / v.gradient(a), 0.);
}

// The reverse of SOBS1ADV2EXIT: velocity 1, gradient 0.1 and time 6.93 give 1 / 0.1 = 10. Velocity
// 0 is tested apart, since isEven() denies it and equal faces would then lead to 0 / 0.
double wayIn(double time, const CellVelocities& v, int a, double local) {
  const double velocity = v.at(a, local);
  if (velocity == 0 || isEven(v, a, velocity)) return velocity * time;
  return velocity * std::expm1(v.gradient(a) * time) / v.gradient(a);
}

}  // namespace

// The offset counts from the middle of cell n in parts of its width. Widths of 10, 20 and 30 with
// n = 3 and offset 0 give 30 + 15 = 45.
double coordinate(const Numbered<Real>& widths, int n, double offset) {
  double before = 0;
  for (int i = 1; i < n; ++i) before += widths[i];
  return before + (offset + 0.5) * widths[n];
}

// ---- The way ----

void PathTracker::track(int number, const Visit& visitor) {
  particle = number;
  visit = &visitor;
  const Paths::Particle& p = paths.particles[number - 1];
  next = p.found.data();
  const Paths::Found* end = next + p.found.size();
  release(p);
  if (!isActive(place)) {
    if (print)
      units.warn(units.LIST, "('PARTICLE',I5,' IS RELEASED IN A CELL WITHOUT WATER AND STAYS THERE')"_f, number);
    // The visitor still gets a point for each observation, all at the place of release.
    for (; next != end; ++next) show(PathPoint::Observed);
    return;
  }
  show(PathPoint::Start);
  bool moves = true;
  while (next != end && moves) {
    const double left = next->time - time;
    if (left <= atOnce) {
      show(PathPoint::Observed);
      ++next;
    } else if (bed.time > 0) {
      moveInBed(left);
    } else {
      moves = moveInCell(left);
    }
  }
  if (next == end) return;
  units.write(units.LIST,
              "(' PARTICLE STEPPED OUT OF GRID PREMATURELY AND WILL BE',' PROJECTED UNTIL TIME OF OBSERVATION',"
              "' (OBS1ADV2P)')"_f);
  if (paths.IADVOUT > 0) units.write(paths.IADVOUT, "(8X,'PROJECTED')"_f);
  // A weak sink, stagnation or a step out of the active cells leads here. The last velocity is
  // kept: at (2, 0, 0) with 5 time units left the particle goes 10 along the first axis.
  spent = 0;
  for (; next != end; ++next) {
    const double left = next->time - time;
    if (change) change->project(velocity, left);
    move({velocity[0] * left, velocity[1] * left, velocity[2] * left}, left);
    show(PathPoint::Observed);
  }
}

void PathTracker::release(const Paths::Particle& p) {
  place = p.start;
  time = spent = length = speed = 0;
  halts = 0;
  velocity = {};
  unit = -1;
  bed = {};
  const int cell = grid.cell(place);
  const auto& [LOFF, ROFF, COFF] = p.within;
  at = {coordinate(grid.DELR, place.column, COFF), coordinate(grid.DELC, place.row, ROFF), 0};
  local = {(COFF + 0.5) * grid.DELR[place.column], (ROFF + 0.5) * grid.DELC[place.row], 0};
  const bool hasHeight = paths.KTDIM == 3 || water.huf;  // units are found by it, in a single layer, too
  if (change) change->release(cell, hasHeight ? LOFF + 0.5 : 0);
  if (!hasHeight) return;
  // An inactive cell is taken with its full height. LOFF 0.25 in a thickness of 20 puts the
  // particle 15 above the bottom; a LOFF over 0.5 would put it above b.
  const double bottom = grid.bottomOf(cell), b = isActive(place) ? field.thickness(cell) : grid.topOf(cell) - bottom;
  local[2] = (LOFF + 0.5) * b;
  if (local[2] > b) {
    units.write(units.LIST, "('PARTICLE NO. ',I4,' ABOVE WATER TABLE - MOVED TO WATER',' TABLE (OBS1ADV2P)')"_f,
                particle);
    local[2] = b;
  }
  at[2] = bottom + local[2];
  if (!water.huf) return;
  unit = field.unitAt(cell, at[2]);
  if (unit >= 0) return;
  units.write(units.LIST, "('HYDROGEOLOGIC UNIT NOT FOUND FOR PARTICLE ',I5,/,'(STOP EXECUTION OBS1ADV2HUF1P)')"_f,
              particle);
  USTOP();
}

// Finds the unit at the height z, where the particle has come to. Where there is none it stays in the one it had.
void PathTracker::settle(double z) {
  if (!water.huf) return;
  if (const int found = field.unitAt(grid.cell(place), z); found >= 0) unit = found;
}

bool PathTracker::isActive(const Place& p) const {
  // The grid is asked first, because leaveThrough() can set a place outside of it. Constant heads,
  // with IBOUND below 0, count as active.
  return grid.has(p.column, p.row, p.layer) && water.flow.IBOUND[grid.cell(p)] != 0;
}

void PathTracker::move(const Axes& by, double during) {
  for (int a = 0; a < 3; ++a) at[a] += by[a];
  const double way = std::hypot(by[0], by[1], by[2]);
  length += way;
  if (during > 0) speed = way / during;
  time += during;
}

void PathTracker::show(PathPoint::Kind kind) {
  (*visit)({kind, unit, place, at, time, velocity, speed, spent == 0, next, length});
}

// ---- Steps ----

double PathTracker::stepLeft() const { return paths.KTFLG > 1 ? paths.TRACKSTEP - spent : never; }

void PathTracker::spend(double during, bool stepIsOver) {
  if (paths.KTFLG > 1) spent = stepIsOver ? 0 : spent + during;
}

bool PathTracker::stagnate() {
  if (print)
    units.write(units.LIST, "(/,' (SOBS1ADV2S) PARTICLE STAGNANT IN CELL ','(ROW,COL)',2I5)"_f, place.row,
                place.column);
  return false;
}

// Moves the particle until it leaves the cell, the tracking step ends, or the time is there at which it was found.
// False when it can't go on.
bool PathTracker::moveInCell(double left) {
  const int cell = grid.cell(place);
  if (field.isWeakSink(cell)) {
    units.write(units.LIST, "(' PARTICLE DISCHARGED AT WEAK SINK, CELL (L,R,C) (',3I4,'). (SOBS1ADV2L)')"_f,
                place.layer, place.row, place.column);
    return false;
  }
  const CellVelocities v = field.SOBS1ADV2L(cell, unit, particle);
  // Taken afresh from the absolute height, because the cell or the unit may have changed since the
  // last move.
  if (paths.KTDIM == 3) local[2] = at[2] - field.roomOf(cell, unit).bottom;
  Axes exits{never, never, never};
  for (int a = 0; a < paths.KTDIM; ++a) {
    velocity[a] = v.at(a, local[a]);
    exits[a] = SOBS1ADV2EXIT(v, a, local[a]);
  }
  if (change) change->enterCell(cell, unit, particle, v, local, paths.KTDIM);
  const int axis = static_cast<int>(std::ranges::min_element(exits) - exits.begin());
  if (exits[axis] == never) return stagnate();

  // With 100 left, 30 to the end of the step and 12 to the exit, the particle leaves after 12;
  // with the exit at 40 it stays and the step ends after 30. In a tie it stays, and a later move
  // takes it through the face.
  const bool stays = std::min(left, stepLeft()) <= exits[axis];
  const double during = std::min({left, stepLeft(), exits[axis]});
  const bool stepIsOver = stays && stepLeft() <= left;
  halts = during > 1e-12 * left ? 0 : halts + 1;
  if (halts > 10) return stagnate();  // a river in a lower layer, say, can hold it between two cells
  Axes by{};
  for (int a = 0; a < paths.KTDIM; ++a) by[a] = wayIn(during, v, a, local[a]);
  // The exact distance replaces the computed one, so that rounding can't leave the particle short
  // of the face.
  if (!stays) by[axis] = velocity[axis] > 0 ? v.size[axis] - local[axis] : -local[axis];
  if (change) change->moveInCell(v, local, paths.KTDIM, during);
  for (int a = 0; a < 3; ++a) local[a] += by[a];
  spend(during, stepIsOver);
  move(by, during);
  if (!stays) leaveThrough(axis, v);
  if (!stays || stepIsOver) show(PathPoint::Passing);
  return isActive(place);
}

// Puts the particle into the cell behind a face that it has reached.
void PathTracker::leaveThrough(int axis, const CellVelocities& v) {
  const int from = grid.cell(place), direction = velocity[axis] > 0 ? 1 : -1;
  constexpr double beyond = Huf::ABSENT / 2;  // a unit behind the face is thicker
  if (change) change->reachBorder(axis, direction, {v.at(0, local[0]), v.at(1, local[1]), v.at(2, local[2])});
  if (axis == 2 && water.huf) {
    const VelocityField::Room room = field.roomOf(from, unit), whole = field.roomOf(from, -1);
    // The unit may end inside the cell: with its top at 8 and the cell's at 20, a rising particle
    // changes its unit but not its place.
    if (direction > 0 ? room.top < whole.top - beyond : room.bottom > whole.bottom + beyond)
      return settle(at[2] + direction * beyond);  // into another unit of the same cell
  }
  int& number = axis == 0 ? place.column : axis == 1 ? place.row : place.layer;
  number += axis == 2 ? -direction : direction;  // layers count downwards
  if (!isActive(place)) return;
  const int cell = grid.cell(place);
  if (axis == 2) {
    enterBed(v, from, direction);
    return settle(at[2] + direction * beyond);
  }
  local[axis] = direction > 0 ? 0 : axis == 0 ? grid.DELR[place.column] : grid.DELC[place.row];
  if (paths.KTDIM == 2 && !water.huf) return;
  const double height = (at[2] - grid.bottomOf(from)) / field.thickness(from);  // it keeps that within the layer
  // 5 above the bottom in a thickness of 20 becomes 10 in one of 40. This shift isn't added to the
  // length of the path.
  at[2] = grid.bottomOf(cell) + height * field.thickness(cell);
  if (change) change->keepHeight(from, cell, height, field);
  settle(at[2]);
}

// ---- Confining beds ----

// A bed has no cells: water crosses it vertically, with what comes through the face of the cell that the particle left.
void PathTracker::enterBed(const CellVelocities& v, int from, int direction) {
  const int above = direction > 0 ? grid.cell(place) : from, layer = grid.layerOf(above);
  if (grid.CBEDFLAG[layer] == 0) return;
  units.write(units.LIST, "('PARTICLE ENTERING CONFINING UNIT')"_f);
  const auto t = static_cast<std::size_t>(above % grid.plane());
  const double thickness = double{grid.bottom(layer)[t]} - grid.bedBottom(layer)[t];
  // The flux is the same in both, so a smaller porosity means a higher velocity: 0.3 in the cell
  // and 0.1 in the bed turn 0.2 into 0.6, and a bed 3 thick then takes 5.
  const double ratio = field.porosityAt(from, unit, particle) / field.bedPorosityBelow(above, particle);
  bed.velocity = (direction > 0 ? v.upper[2] : v.lower[2]) * ratio;
  bed.time = thickness / std::abs(bed.velocity);
  if (change) change->enterBed(direction, from, unit, above, particle, bed.velocity, ratio);
}

void PathTracker::moveInBed(double left) {
  const double during = std::min({bed.time, left, stepLeft()});
  // The minimum is one of its arguments unchanged, so this comparison is exact. The subtraction
  // below then leaves bed.time at 0, which sends track() back to moveInCell().
  const bool crosses = during == bed.time, stepIsOver = !crosses && stepLeft() < left;
  spend(during, stepIsOver);
  bed.time -= during;
  if (change) change->moveInBed(bed.velocity, during, crosses);
  velocity = {0, 0, bed.velocity};
  move({0, 0, bed.velocity * during}, during);
  if (crosses || stepIsOver) show(PathPoint::Passing);
  if (crosses) units.write(units.LIST, "('PARTICLE EXITING CONFINING UNIT')"_f);
}

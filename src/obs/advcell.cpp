/*
 * Turns the flows of a time step into the pore velocities that a particle meets in a cell. Water
 * from outside is gathered once, at construction, by cell and side; SOBS1ADV2L then divides the
 * flow through each face by its pore area and puts that water on top. It does so for a whole cell
 * or for the part that a hydrogeologic unit fills. Paths, flows and grid are held by reference and
 * have to outlive the object.
 */
#include "obs/advcell.h"

#include <algorithm>

VelocityField::VelocityField(const Paths& paths, const TrackedFlow& water, const Grid& grid, Units& units)
    : paths(paths), water(water), grid(grid), units(units) {
  addOutside();
}

// ---- Water from outside ----

void VelocityField::addOutside() {
  for (const OutsideWater& package : water.water)
    for (const OutsideFlow& f : package.flows) {
      if (f.flow == 0 && f.slope == 0) continue;
      Outside& to = others[f.cell];
      to.flow[wayOf(f)] += f.flow;
      to.slope[wayOf(f)] += f.slope;
      to.follows |= f.follows;
    }
}

VelocityField::Outside VelocityField::outside(int cell) const {
  const auto found = others.find(cell);
  return found == others.end() ? Outside{} : found->second;
}

// ---- Faces ----

// Towards the next column or row, or downwards; 0 where there is no neighbour.
double VelocityField::throughFace(Face face, int cell) const {
  const int next = cell + stepTo(face, grid);
  if (water.flow.IBOUND[cell] == 0 || water.flow.IBOUND[next] == 0) return 0;
  return water.package.flowThrough(face, cell, water.flow);
}

// Compares what is lost to the outside with what enters through the faces. With WEAKSINK 0.5 and
// an inflow of 10, a loss of 6 gives true and a loss of 5 doesn't; 0 turns the test off, and below
// 0 any loss is enough.
bool VelocityField::isWeakSink(int cell) const {
  const Outside other = outside(cell);
  const double loss = -(paths.KTDIM == 2 ? other.flow[ALL] : other.net());  // in a single layer wells alone take particles
  if (!(loss > 0) || paths.WEAKSINK == 0) return false;
  double inflow = 0;
  for (const Face face : FACES)
    inflow += std::max(throughFace(face, cell - stepTo(face, grid)), 0.) + std::max(-throughFace(face, cell), 0.);
  return paths.WEAKSINK < 0 || loss > paths.WEAKSINK * inflow;
}

// Through a side face, for a pore area of `pores` per unit of height. `side` is 1 for the face towards the next column
// or row, -1 for the other one.
double VelocityField::besideVelocity(Face face, int side, int cell, int unit, double pores) const {
  // Conductances are stored with the first cell of a pair, so for side -1 they are looked up in
  // the neighbour.
  const int next = cell + side * stepTo(face, grid), first = side > 0 ? cell : next;
  if (conductances(face, water.flow)[first] == 0 || water.flow.IBOUND[next] == 0) return 0;
  if (unit < 0) return throughFace(face, first) / (pores * heightBeside(cell, next, unit));
  const double C = SGWF1HUF2HKUNIT(*water.huf, unit, cell, next, water.flow);
  if (C == 0) return 0;
  // Heads of 10 here and 8 beside give a positive flow for side 1; for side -1 the same fall gives
  // a negative one, towards lower coordinates.
  const double flow = side * C * (water.flow.HNEW[cell] - water.flow.HNEW[next]);
  return flow / (pores * heightBeside(cell, next, unit));
}

double VelocityField::heightOf(int cell, int unit) const {
  if (unit < 0) return thickness(cell);
  const Huf::Unit& u = water.huf->HGU[unit];
  const int t = cell % grid.plane();
  const Room whole = roomOf(cell, -1);
  // The overlap of unit and water: water from 10 to 20 and a unit from 15 to 25 give 5. Without an
  // overlap the difference isn't positive and 0 is returned.
  return std::max(
      std::min<double>(whole.top, u.top[t]) - std::max<double>(whole.bottom, double{u.top[t]} - u.thickness[t]), 0.);
}

bool VelocityField::endsBefore(int next, int unit) const { return unit >= 0 && heightOf(next, unit) < Huf::ABSENT; }

double VelocityField::heightBeside(int cell, int next, int unit) const {
  const double own = heightOf(cell, unit);
  return endsBefore(next, unit) ? own : (own + heightOf(next, unit)) / 2;
}

CellVelocities VelocityField::SOBS1ADV2L(int cell, int unit, int particle) const {
  const Place at = grid.place(cell);
  // KTREV is 1 or -1, so backward tracking turns all velocities round through the sign of `pores`.
  const double DELR = grid.DELR[at.column], DELC = grid.DELC[at.row],
               pores = paths.KTREV * porosityAt(cell, unit, particle);
  CellVelocities v{.size = {DELR, DELC, thickness(cell)}, .lower = {}, .upper = {}};
  const Outside other = outside(cell);
  const auto from = [&](Side side) { return other.flow[static_cast<std::size_t>(side)]; };
  const double b = v.size[2];
  // Outside flow is positive into the cell: from the left it moves along the axis and is added,
  // from the right against it and is subtracted.
  v.lower[0] = besideVelocity(Face::Right, -1, cell, unit, pores * DELC) + from(Side::Left) / (pores * DELC * b);
  v.upper[0] = besideVelocity(Face::Right, 1, cell, unit, pores * DELC) - from(Side::Right) / (pores * DELC * b);
  v.lower[1] = besideVelocity(Face::Front, -1, cell, unit, pores * DELR) + from(Side::Back) / (pores * DELR * b);
  v.upper[1] = besideVelocity(Face::Front, 1, cell, unit, pores * DELR) - from(Side::Front) / (pores * DELR * b);
  if (paths.KTDIM == 2) return v;
  // Flow through the lower face counts downwards while z grows upwards, hence the minus.
  v.lower[2] = (from(Side::Lower) - throughFace(Face::Lower, cell)) / (pores * DELR * DELC);
  v.upper[2] = (-from(Side::Upper) - throughFace(Face::Lower, cell - grid.plane())) / (pores * DELR * DELC);
  if (unit < 0) return v;
  const Room room = roomOf(cell, unit), whole = roomOf(cell, -1);
  // Both ends are computed before either is stored, because at() reads size, lower and upper. In a
  // cell 10 high with 0 at the bottom and -1 at the top, a unit from 4 to 8 gets -0.4 and -0.8.
  const double bottom = v.at(2, room.bottom - whole.bottom), top = v.at(2, room.top - whole.bottom);
  v.lower[2] = bottom, v.upper[2] = top, v.size[2] = room.thickness();
  return v;
}

// ---- Hydrogeologic units ----

VelocityField::Room VelocityField::roomOf(int cell, int unit) const {
  const double bottom = grid.bottomOf(cell), top = bottom + thickness(cell);
  if (unit < 0) return {bottom, top};
  const Huf::Unit& u = water.huf->HGU[unit];
  const int t = cell % grid.plane();
  const Room part{std::max<double>(bottom, double{u.top[t]} - u.thickness[t]), std::min<double>(top, u.top[t])};
  return part.thickness() > 0 ? part : Room{bottom, top};
}

int VelocityField::unitAt(int cell, double z) const {
  const int t = cell % grid.plane();
  // Searching from the last unit lets it win where units overlap. A unit owns its top but not its
  // bottom, so a border shared by two goes to the lower one.
  for (int n = static_cast<int>(water.huf->HGU.size()) - 1; n >= 0; --n) {
    const Huf::Unit& u = water.huf->HGU[n];
    if (u.thickness[t] >= Huf::ABSENT && z <= u.top[t] && z > double{u.top[t]} - u.thickness[t]) return n;
  }
  return -1;
}

// ---- Porosity ----

double VelocityField::requirePositive(double porosity, int cell, int particle) const {
  if (porosity > 0) return porosity;
  const Place p = grid.place(cell);
  units.write(units.LIST,
              "(/,1X,'ERROR: PARTICLE',I5,' CAME TO LAYER',I4,', ROW',I5,', COLUMN',I5,"
              "', WHERE THE POROSITY IS NOT ABOVE 0 -- STOP EXECUTION (OBS1ADV2P)')"_f,
              particle, p.layer, p.row, p.column);
  USTOP();
}

double VelocityField::porosityAt(int cell, int unit, int particle) const {
  if (unit >= 0) return requirePositive(paths.ADVPOROSITY[unit][cell % grid.plane()], cell, particle);
  return requirePositive(paths.ADVPOROSITY[grid.BOTINDEX[grid.layerOf(cell)]][cell % grid.plane()], cell, particle);
}

double VelocityField::bedPorosityBelow(int cell, int particle) const {
  // The plane of a bed follows that of its layer. This holds only where CBEDFLAG is set; elsewhere
  // the index belongs to the next layer.
  return requirePositive(paths.ADVPOROSITY[grid.BOTINDEX[grid.layerOf(cell)] + 1][cell % grid.plane()], cell, particle);
}

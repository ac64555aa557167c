/*
 * Follows how the path of a particle changes with one parameter, by the chain rule and in step
 * with the path itself. VelocityChanges gives the derivatives of what VelocityField computes, from
 * the changes of flows, heads, thickness and porosity. PathChange carries the change of position:
 * release starts it, enterCell fetches the changes for a cell, and moveInCell, moveInBed or
 * project advance it. At a border, reachBorder turns a change of place into one of arrival time,
 * which the next move turns back with its own velocity.
 */
#include "obs/advchange.h"

#include <cmath>

#include "util/parameterarrays.h"

VelocityChanges::VelocityChanges(const VelocityField& field, const Paths& paths, const TrackedFlow& water,
                                 const SensitivityStep& now, const Parameters& parameters, const OutsideChanges& outside)
    : field(field), paths(paths), water(water), now(now), grid(now.grid) {
  if (water.huf) parts.emplace(*now.sought.parameter, parameters, *water.huf);
  findPorosity(parameters);
  addOutside(outside);
}

// ---- Porosity ----

void VelocityChanges::findPorosity(const Parameters& parameters) {
  const Parameters::Parameter& p = *now.sought.parameter;
  const int planes = paths.IADVHUF ? static_cast<int>(paths.ADVPOROSITY.size()) : grid.NLAY;
  PRST = PRCB = Planes(planes);
  // For other types both sets stay empty, which porosity() and bedPorosityBelow() read as no
  // change.
  if (p.PARTYP != "PRST" && p.PARTYP != "PRCB") return;
  Planes& factors = p.PARTYP == "PRST" ? PRST : PRCB;
  for (int k = 1; k <= planes; ++k) {
    factors[k].resize(grid.plane());
    forFactors(p, k, parameters, grid.plane(), [&](int t, Real factor) { factors[k][t] += factor; });
  }
}

double VelocityChanges::porosity(int cell, int unit, int particle) const {
  const std::vector<Real>& F = PRST[unit >= 0 ? unit + 1 : grid.layerOf(cell)];
  // Planes count from 1, units from 0. The result is relative: a factor of 0.5 at a porosity of
  // 0.25 gives 2.
  return F.empty() ? 0 : F[cell % grid.plane()] / field.porosityAt(cell, unit, particle);
}

double VelocityChanges::bedPorosityBelow(int cell, int particle) const {
  const std::vector<Real>& F = PRCB[grid.layerOf(cell)];
  return F.empty() ? 0 : F[cell % grid.plane()] / field.bedPorosityBelow(cell, particle);
}

// ---- Water from outside ----

// The flows of a package change with the value of its own parameters, too.
void VelocityChanges::addOutside(const OutsideChanges& changes) {
  const Cells<double>& byParameter = changes.byParameter;
  const std::string_view PARTYP = now.sought.parameter->PARTYP, type = PARTYP == "Q" ? "WEL" : PARTYP;
  // byParameter is kept by cell, so its value is assigned and not summed: two wells of a cell with
  // the same way count once. The following flows are added afterwards, since the assignment would
  // wipe them out.
  for (const OutsideWater& package : water.water)
    if (package.type == type)
      for (const OutsideFlow& f : package.flows)
        if (f.cell >= 0 && byParameter[f.cell] != 0) others[f.cell][VelocityField::wayOf(f)] = -byParameter[f.cell];
  for (const OutsideFlow& f : changes.following) others[f.cell][VelocityField::wayOf(f)] += f.flow;
}

VelocityChanges::Outside VelocityChanges::outside(int cell) const {
  const VelocityField::Outside from = field.outside(cell);
  const auto found = others.find(cell);
  Outside change = found == others.end() ? Outside{} : found->second;
  for (std::size_t way = 0; way < change.size(); ++way) change[way] -= from.slope[way] * now.SNEW[cell];
  if (!from.follows) return change;
  // A cell stores nothing more in a steady state. So the rest is what drains take or bring back, from above.
  double rest = -std::accumulate(change.begin(), change.end(), 0.);
  // If outside water changes by 2 while the faces take out 5 more and bring in 1 more, the rest is
  // 2, which closes the balance.
  for (const Face face : FACES) rest += throughFace(face, cell) - throughFace(face, cell - stepTo(face, grid));
  change[static_cast<std::size_t>(Side::Upper)] += rest;
  return change;
}

// ---- Faces ----

double VelocityChanges::thickness(int cell) const {
  // Only where LAYFLOWTYPE is set and the head lies below the cell's top does the water table
  // limit the thickness, which then changes as the head does.
  const bool follows = water.package.LAYFLOWTYPE(grid.layerOf(cell)) && now.flow.HNEW[cell] < grid.topOf(cell);
  return follows ? now.SNEW[cell] : 0;
}

double VelocityChanges::roomThickness(int cell, int unit) const {
  // Testing for equality works because roomOf hands back the same top where the unit reaches it.
  // Such a room grows with the water table; one that ends lower keeps its height.
  return field.roomOf(cell, unit).top == field.roomOf(cell, -1).top ? thickness(cell) : 0;
}

double VelocityChanges::throughFace(Face face, int cell) const {
  const int next = cell + stepTo(face, grid);
  if (now.flow.IBOUND[cell] == 0 || now.flow.IBOUND[next] == 0) return 0;
  return flowThroughByParameter(face, cell, water.package, now.changes, now.SNEW, now.flow);
}

double VelocityChanges::throughUnit(int unit, int cell, int next) const {
  const double C = SGWF1HUF2HKUNIT(*water.huf, unit, cell, next, now.flow),
               change = unitConductanceChange(*parts, *water.huf, unit, cell, next, now.flow, now.SNEW);
  // The product rule: C = 2 changing by 0.1 and a head difference of 3 changing by 0.5 give 1 +
  // 0.3 = 1.3.
  return C * (now.SNEW[cell] - now.SNEW[next]) + change * (now.flow.HNEW[cell] - now.flow.HNEW[next]);
}

// Of flow / (pores · height), which is the velocity.
double VelocityChanges::besideVelocity(Face face, int side, int cell, int unit, double pores, double velocity) const {
  const int next = cell + side * stepTo(face, grid), first = side > 0 ? cell : next;
  if (conductances(face, now.flow)[first] == 0 || now.flow.IBOUND[next] == 0) return 0;
  const double height = field.heightBeside(cell, next, unit);
  if (height <= 0) return 0;
  const auto heightIn = [&](int n) {
    if (unit < 0) return thickness(n);
    const Huf::Unit& u = water.huf->HGU[unit];
    const int t = n % grid.plane();
    const VelocityField::Room whole = field.roomOf(n, -1);
    const bool reachesTop = u.top[t] >= whole.top && double{u.top[t]} - u.thickness[t] < whole.top;
    return reachesTop ? thickness(n) : 0;
  };
  const double own = heightIn(cell), change = field.endsBefore(next, unit) ? own : (own + heightIn(next)) / 2;
  const double Q = unit < 0 ? throughFace(face, first) : side * throughUnit(unit, cell, next);
  // The quotient rule: a flow change of 6, pores of 2, a velocity of 1, a height of 4 and its
  // change of 1 give (3 - 1) / 4 = 0.5.
  return (Q / pores - velocity * change) / height;
}

VelocityChange VelocityChanges::SOBS1ADV2L(int cell, int unit, int particle, const CellVelocities& v) const {
  const Place at = grid.place(cell);
  const double DELR = grid.DELR[at.column], DELC = grid.DELC[at.row],
               pores = paths.KTREV * field.porosityAt(cell, unit, particle);
  VelocityChange d;
  d.thickness = roomThickness(cell, unit);
  const Outside other = outside(cell);
  const VelocityField::Outside from = field.outside(cell);
  const double b = field.thickness(cell);
  // Of flow / (pores · width · thickness), into the cell through one of its sides.
  const auto beside = [&](Side side, double width) {
    const auto way = static_cast<std::size_t>(side);
    // If a flow of 10 grows by 2 and a thickness of 5 by 1, both grow by a fifth and the velocity
    // stays: 2 - 10 * 1 / 5 = 0.
    return (other[way] - from.flow[way] * thickness(cell) / b) / (pores * width * b);
  };
  d.lower[0] = besideVelocity(Face::Right, -1, cell, unit, pores * DELC, v.lower[0]) + beside(Side::Left, DELC);
  d.upper[0] = besideVelocity(Face::Right, 1, cell, unit, pores * DELC, v.upper[0]) - beside(Side::Right, DELC);
  d.lower[1] = besideVelocity(Face::Front, -1, cell, unit, pores * DELR, v.lower[1]) + beside(Side::Back, DELR);
  d.upper[1] = besideVelocity(Face::Front, 1, cell, unit, pores * DELR, v.upper[1]) - beside(Side::Front, DELR);
  if (paths.KTDIM == 3) {
    const double top = other[static_cast<std::size_t>(Side::Upper)], bottom = other[static_cast<std::size_t>(Side::Lower)];
    d.lower[2] = (bottom - throughFace(Face::Lower, cell)) / (pores * DELR * DELC);
    d.upper[2] = (-top - throughFace(Face::Lower, cell - grid.plane())) / (pores * DELR * DELC);
    if (unit >= 0) {  // these are those of the whole cell: its part has its share
      const VelocityField::Room room = field.roomOf(cell, unit), whole = field.roomOf(cell, -1);
      // Here v already belongs to the unit's part, but velocity is linear in z, so its gradient is
      // also that of the whole cell.
      const double gradient = (d.upper[2] - d.lower[2] - v.gradient(2) * thickness(cell)) / whole.thickness();
      const double bottom = d.lower[2] + gradient * (room.bottom - whole.bottom);
      d.upper[2] = bottom + gradient * room.thickness() + v.gradient(2) * d.thickness;
      d.lower[2] = bottom;
    }
  }
  // Velocity goes with 1 / porosity, so a relative growth of porosity takes the same share off
  // each velocity.
  const double less = porosity(cell, unit, particle);
  for (int a = 0; a < 3; ++a) d.lower[a] -= less * v.lower[a], d.upper[a] -= less * v.upper[a];
  return d;
}

// ---- The way ----

namespace {

// What τ (exp(Aτ) − 1)/(Aτ) changes with A.
double byGradient(double A, double during) {
  const double x = A * during;
  // Near 0 the closed form subtracts two almost equal numbers and loses its digits, so a series
  // takes over; at x = 0 it gives 0.5.
  const double part = std::abs(x) < 1e-2 ? 0.5 + x / 3 + x * x / 8 + x * x * x / 30 + x * x * x * x / 144
                                         : (x * std::exp(x) - std::expm1(x)) / (x * x);
  return during * during * part;
}

// What the way changes along an axis while the velocity begins with v and grows with the gradient A, when these change.
double SOBS1ADV2POS(double A, double dA, double v, double dv, double during) {
  // At x = 0 the mean takes its limit, 1. Then dv = 0.5, v = 2 and dA = 0.1 over a time of 4 give
  // 2 + 1.6 = 3.6.
  const double x = A * during, mean = x == 0 ? 1 : std::expm1(x) / x;
  return dv * during * mean + v * dA * byGradient(A, during);
}

}  // namespace

void PathChange::release(int cell, double height) {
  // The particle keeps its share of the thickness: at height 0.25, a thickness change of 2 lifts
  // it by 0.5.
  at = place = {0, 0, height * field.thickness(cell)};
  velocity = {};
  delay = 0;
}

void PathChange::leaveBorder(const Axes& v) {
  // Who arrives later has moved less by any given time: a velocity of 3 and a delay of 2 take 6
  // off `place`. Callers set `place` anew after their move, since here it still refers to the
  // border.
  for (int a = 0; a < 3; ++a) at[a] = place[a] - v[a] * delay;
  delay = 0;
}

void PathChange::enterCell(int cell, int unit, int particle, const CellVelocities& v, const Axes& local, int axes) {
  latest = field.SOBS1ADV2L(cell, unit, particle, v);
  for (int a = 0; a < axes; ++a) {
    const double size = a == 2 ? latest.thickness : 0;
    gradient[a] = (latest.upper[a] - latest.lower[a] - v.gradient(a) * size) / v.size[a];
    velocity[a] = latest.lower[a] + gradient[a] * local[a] + v.gradient(a) * place[a];
  }
}

void PathChange::moveInCell(const CellVelocities& v, const Axes& local, int axes, double during) {
  Axes start{};
  for (int a = 0; a < axes; ++a) start[a] = v.at(a, local[a]);
  leaveBorder(start);
  for (int a = 0; a < axes; ++a) {
    const double dv = latest.lower[a] + gradient[a] * local[a] + v.gradient(a) * at[a];
    at[a] += SOBS1ADV2POS(v.gradient(a), gradient[a], start[a], dv, during);
  }
  place = at;
}

void PathChange::reachBorder(int axis, int direction, const Axes& v) {
  if (v[axis] == 0) return;
  // Heights count from the bottom of the room, so only its top can shift. A particle that is 0.6
  // ahead at a velocity of 0.2 reaches a fixed border 3 units of time earlier.
  const double border = axis == 2 && direction > 0 ? latest.thickness : 0;
  delay = (border - at[axis]) / v[axis];
  for (int a = 0; a < 3; ++a) place[a] = at[a] + v[a] * delay;
}

void PathChange::keepHeight(int from, int to, double height, const VelocityField& water) {
  // The change of the relative height is carried over: 1 in a thickness of 10 becomes 0.5 in one
  // of 5, plus what the new thickness changes at that height.
  const double change = (place[2] - height * field.thickness(from)) / water.thickness(from);
  place[2] = change * water.thickness(to) + height * field.thickness(to);
}

// A bed lets as much water through as the face of the cell that the particle comes from.
void PathChange::enterBed(int direction, int from, int unit, int above, int particle, double v, double ratio) {
  const double face = direction > 0 ? latest.upper[2] : latest.lower[2];
  // With `ratio` as the cell's porosity over the bed's, the change of the cell's porosity cancels
  // out, because `face` already has it subtracted.
  bedVelocity = face * ratio + v * (field.porosity(from, unit, particle) - field.bedPorosityBelow(above, particle));
}

void PathChange::moveInBed(double v, double during, bool crosses) {
  leaveBorder({0, 0, v});
  at[2] += bedVelocity * during;
  place = at;
  velocity = {0, 0, bedVelocity};
  if (!crosses) return;
  // The far side of the bed is fixed, so the change of place becomes wholly one of time. This
  // needs a velocity other than 0.
  delay = -at[2] / v;
  place[2] = 0;
}

void PathChange::project(const Axes& v, double during) {
  leaveBorder(v);
  for (int a = 0; a < 3; ++a) at[a] += velocity[a] * during;
  place = at;
}

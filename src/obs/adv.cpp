/*
 * Moves particles through the flow and stores, for the places where they were found, either their
 * simulated coordinates or what these change with one parameter. Each OBS1ADV2P builds a velocity
 * field, a tracker and a writer and hands them to trackAll. There the tracker reports a path point
 * by point; the writer shows each point if printing is on, and observed points are stored in any
 * case. The first overload brings the porosity up to date before it builds the field, while the
 * second takes the porosity as it finds it.
 */
#include "obs/adv.h"

#include <array>
#include <cmath>

#include "obs/advtrack.h"
#include "obs/sensitivities.h"
#include "util/parameterarrays.h"
#include "util/words.h"

namespace {

// What of a path is shown: the places, or what they change with a parameter.
struct ShownSensitivities {
  // `change` belongs to the caller and moves on with the particle, so it fits a point only while
  // that point is being reported.
  const SensitivityStep& now;
  const PathChange& change;
};

// Shows the points of paths in the listing, in the table IADVOUT, and in the file of path lines.
class PathWriter {
 public:
  // Without `sensitivities` the writer shows places. The pointer decides the headings, the columns
  // and whether path lines are written. `obs.paths` must be set, as it is dereferenced here.
  PathWriter(const Observations& obs, const Huf* huf, const ShownSensitivities* sensitivities, Units& units)
      : obs(obs), paths(*obs.paths), names(huf ? huf->names() : std::vector<std::string>()),
        sensitivities(sensitivities), units(units) {}

  // Must come before the points of a particle, since later lines take their number from here.
  void begin(int number) {
    particle = number;
    const std::string_view HGU = names.empty() ? "" : "        HGU";
    if (sensitivities) return beginSensitivities(HGU);
    units.write(units.LIST,
                "(/,/,' ADVECTIVE-TRANSPORT OBSERVATION NUMBER',I4,/,"
                "'         PARTICLE TRACKING LOCATIONS AND TIMES:',/,1X,'LAYER ROW  COL',3X,'X-POSITION',3X,"
                "'Y-POSITION',3X,'Z-POSITION',5X,'TIME',A,/,1X,80('-'))"_f,
                particle, HGU);
    if (paths.IADVOUT > 0) units.writeFree(paths.IADVOUT, particle);
  }

  void SOBS1ADV2WR(const PathPoint& p) {
    // Kept before any choice of what to show, so that end() knows the last point even if it was
    // left out.
    last = p;
    // Observed points are shown whatever KTFLG is.
    if (p.kind == PathPoint::Observed) return showObserved(p);
    // Of the other points, KTFLG 3 shows all, 1 and 2 show those with stepEnds, and values above 3
    // show none.
    if (paths.KTFLG > 3 || (paths.KTFLG < 3 && !p.stepEnds)) return;
    showInListing(p);
    if (paths.IADVOUT > 0) {
      const std::array<double, 8> values = row(p);
      units.write(paths.IADVOUT, "(24X,3I5,1X,8(E16.8,1X),1X,A)"_f, p.place.layer, p.place.row, p.place.column,
                  std::span<const double>(values), unit(p));
    }
    showPathLine(p, p.time);
  }

  // A path that took no time gets a velocity of 0 in place of a division by zero.
  void end() {
    units.write(units.LIST, "('END OF PATH ',I4,' REACHED',/,' AVERAGE PARTICLE VELOCITY ALONG PATH: ',G15.8)"_f,
                particle, last.time > 0 ? last.length / last.time : 0);
  }

 private:
  bool isScaled() const { return obs.OBSSCALE >= 1; }

  void beginSensitivities(std::string_view HGU) {
    const SoughtParameter& sought = sensitivities->now.sought;
    const std::string type = typeColumns(sought.parameter->PARTYP);
    units.write(units.LIST,
                "(/,/,' ADVECTIVE-TRANSPORT OBSERVATION NUMBER',I4,'     PARAMETER #:',I4,' TYPE: ',A,/,"
                "'  PARTICLE TRACKING LOCATIONS, TIMES, AND SENSITIVITIES:')"_f,
                particle, sought.number, type);
    if (isScaled())
      units.write(units.LIST, "(A)"_f, sought.usesBSCAL() ? " SENSITIVITIES ARE SCALED USING ALTERNATE SCALING FACTOR"
                                                          : "     SENSITIVITIES ARE SCALED BY B*(WT**.5)");
    units.write(units.LIST, "(1X,'LAYER ROW  COL',2X,'X-SENSIVITY',2X,'Y-SENSIVITY',2X,'Z-SENSIVITY',5X,'TIME',A,/,"
                            "1X,80('-'))"_f, HGU);
    // The table gets the number and type of the parameter here, where a run for places writes the
    // number of the particle.
    if (paths.IADVOUT > 0) units.writeFree(paths.IADVOUT, sought.number, type);
  }

  // What stands in the columns x, y, z of the listing.
  Axes shown(const PathPoint& p) const {
    if (!sensitivities) return p.at;
    double factor = 1;
    if (isScaled()) {
      // Weights are counted without the first NH observations: with NH 10, an x at 12 in the list
      // has row 2. Scaling needs `found` for each point shown, not just for observed ones. The
      // weight of x serves y and z too.
      const int k = p.found->first - obs.NH;
      const SoughtParameter& sought = sensitivities->now.sought;
      const double B = std::abs(double{sought.parameter->B});
      // A parameter with LN is scaled by the size of its value, or by 1 if that is 0; others use
      // scale(). With a weight of 4, LN and B = -3 the factor is 2 * 3 = 6, so a change of 0.5 is
      // shown as 3.
      factor = std::sqrt(obs.weights.WTQ(k, k)) * (!sought.LN ? sought.scale() : B != 0 ? B : 1);
      // A factor of nearly 0, as from a weight of 0, would blot out the sensitivity, so it is then
      // shown unscaled.
      if (std::abs(factor) < 1e-25) factor = 1;
    }
    const Axes& change = sensitivities->change.at;
    return {factor * change[0], factor * change[1], factor * change[2]};
  }

  // Both forms have eight values, as the formats of the table expect. Sensitivities take the room
  // of the three velocity components but stand at the end, after speed and time.
  std::array<double, 8> row(const PathPoint& p) const {
    const Axes &x = p.at, &v = p.velocity;
    if (!sensitivities) return {x[0], x[1], x[2], v[0], v[1], v[2], p.speed, p.time};
    const Axes s = shown(p);
    return {x[0], x[1], x[2], p.speed, p.time, s[0], s[1], s[2]};
  }

  void showObserved(const PathPoint& p) {
    // Numbers in the output start at 1 and span the coordinates of the place: `first` 6 gives 7-8
    // with KTDIM 2 and 7-9 with KTDIM 3.
    const int i = p.found->first + 1, j = i + paths.KTDIM - 1;
    const std::string& name = obs.list[p.found->first].OBSNAM;
    units.write(units.LIST, "(1X,80('.'),/,'OBS # ',I5,'-',I5,5X,'OBS NAME: ',A)"_f, i, j, name);
    showInListing(p);
    units.write(units.LIST, "(1X,80('.'))"_f);
    if (paths.IADVOUT > 0) {
      const std::array<double, 8> values = row(p);
      units.write(paths.IADVOUT, "(I5,'-',I5,1X,A,3I5,1X,8(E16.8,1X),1X,A)"_f, i, j, name, p.place.layer, p.place.row,
                  p.place.column, std::span<const double>(values), unit(p));
    }
    showPathLine(p, -p.time);  // marks the time at which it was found
    showPathLine(p, p.time);
  }

  void showInListing(const PathPoint& p) {
    const Axes values = shown(p);
    units.write(units.LIST, "(3I5,1X,4(G12.5,1X),1X,A)"_f, p.place.layer, p.place.row, p.place.column, values[0],
                values[1], values[2], p.time, unit(p));
  }

  void showPathLine(const PathPoint& p, double time) {
    // The file of path lines holds places only, so a run for sensitivities adds nothing to it.
    if (paths.IPATHUNIT <= 0 || sensitivities) return;
    // Here y is counted from the far edge of the last row: with TOTALDELC 1000, a y of 300 is
    // written as 700.
    units.write(paths.IPATHUNIT, "(I5,1X,5(E20.12,1X),I3,1X,I3,1X,I3,A)"_f, particle, p.at[0],
                paths.TOTALDELC - p.at[1], 0., p.at[2], time, p.place.column, p.place.row, p.place.layer, unit(p));
  }

  // A negative index means that there is no unit and gives ten blanks, which keeps the columns in
  // line.
  std::string unit(const PathPoint& p) const { return padded(p.unit < 0 ? "" : names[p.unit], 10); }

  const Observations& obs;
  const Paths& paths;
  const std::vector<std::string> names;  // of hydrogeologic units, when the particles follow them
  const ShownSensitivities* const sensitivities;
  Units& units;
  int particle = 0;
  PathPoint last{};
};

// Fills ADVPOROSITY from the parameters, by hydrogeologic unit or by layer. Units count from 1 for
// UPARARRSUB1 but from 0 in the vector.
void buildPorosity(Paths& paths, const Grid& grid, const Parameters& parameters, Units& units) {
  const int IOUT = units.LIST, CODE = paths.IPRPOROSITY;
  if (paths.IADVHUF) {
    for (int u = 1; u <= static_cast<int>(paths.ADVPOROSITY.size()); ++u)
      UPARARRSUB1(paths.ADVPOROSITY[u - 1], u, "PRST", IOUT, "                POROSITY", CODE, grid, parameters, units);
    return;
  }
  for (int k = 1; k <= grid.NLAY; ++k) {
    // The plane of a confining bed comes right after that of the layer above it, hence the ++plane
    // below: a layer with plane 3 has its bed in plane 4.
    std::vector<Real>* plane = &paths.ADVPOROSITY[grid.BOTINDEX[k]];
    UPARARRSUB1(*plane, k, "PRST", IOUT, "                POROSITY", CODE, grid, parameters, units);
    if (grid.CBEDFLAG[k] != 0)
      UPARARRSUB1(*++plane, k, "PRCB", IOUT, "  CONFINING BED POROSITY", CODE, grid, parameters, units);
  }
}

}  // namespace

namespace {

void announce(Units& units) {
  units.write(units.LIST,
              "(/,/,7X,'ENTERING PARTICLE TRACKING ROUTINE (OBS1ADV2P)',/,1X,57('-'),/,"
              "' SUBROUTINE (OBS1ADV2P) IS HARDWIRED WITH THE FOLLOWING ','OPTIONS:',/,"
              "' LINEAR VELOCITY INTERPOLATION (SOBS1ADV2L)',/,"
              "' SEMI-ANALYTICAL PARTICLE TRACKING (SOBS1ADV2S)')"_f);
}

// Shows all paths to `writer`, where there is one, and calls observe(first observation, place) for the places where the
// particles were found.
template <class Observe>
void trackAll(const Paths& paths, PathTracker& tracker, PathWriter* writer, Units& units, Observe observe) {
  if (writer) announce(units);
  for (int particle = 1; particle <= paths.NPARTICLES; ++particle) {
    if (writer) writer->begin(particle);
    // Writer and `observe` both run inside the callback, while the tracker stands at the point.
    // What they read from a PathChange therefore belongs to p.
    tracker.track(particle, [&](const PathPoint& p) {
      if (writer) writer->SOBS1ADV2WR(p);
      if (p.kind == PathPoint::Observed) observe(p.found->first, p.at);
    });
    if (writer) writer->end();
  }
  if (writer) units.write(units.LIST, "(/,/,' ALL PARTICLES MOVED EXITING (OBS1ADV2P)',/,/)"_f);
}

}  // namespace

void OBS1ADV2P(Observations& obs, const TrackedFlow& water, const Grid& grid, const Parameters& parameters, bool print,
               SimulatedValues& simulated, Units& units) {
  Paths& paths = *obs.paths;
  // Has to come before the tracking, which would otherwise use the porosity of earlier parameter
  // values. Without such parameters the arrays stay as they are.
  if (paths.NPPOROSITY > 0) buildPorosity(paths, grid, parameters, units);
  const VelocityField field(paths, water, grid, units);
  PathTracker tracker(paths, field, water, grid, print, units);
  PathWriter writer(obs, water.huf, nullptr, units);
  // Coordinates fill KTDIM neighbouring places from `first` on; with KTDIM 2, z is not stored.
  trackAll(paths, tracker, print ? &writer : nullptr, units, [&](int first, const Axes& at) {
    for (int a = 0; a < paths.KTDIM; ++a) simulated.OBSSIM[first + a] = at[a];
  });
}

void OBS1ADV2P(const TrackedFlow& water, const SensitivityStep& now, const Parameters& parameters,
               const OutsideChanges& outside, bool print, Units& units) {
  const Paths& paths = *now.obs.paths;
  const VelocityField field(paths, water, now.grid, units);
  const VelocityChanges changes(field, paths, water, now, parameters, outside);
  // One object serves three: the tracker updates it, the writer shows it and the lambda below
  // stores it.
  PathChange change(changes);
  PathTracker tracker(paths, field, water, now.grid, print, units, &change);
  const ShownSensitivities sensitivities{now, change};
  PathWriter writer(now.obs, water.huf, &sensitivities, units);
  // The place is ignored, as only its change counts here. What is stored is multiplied by
  // perValue(); the scaling in shown() affects the output alone.
  trackAll(paths, tracker, print ? &writer : nullptr, units, [&](int first, const Axes&) {
    for (int a = 0; a < paths.KTDIM; ++a)
      now.OBSSENS(now.IP, first + a) = now.sought.perValue() * change.at[a];
  });
}

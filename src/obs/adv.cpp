#include "obs/adv.h"

#include "obs/advtrack.h"
#include "util/parameterarrays.h"
#include "util/words.h"

namespace {

// Shows the points of paths in the listing, in the table IADVOUT, and in the file of path lines.
class PathWriter {
 public:
  PathWriter(const Observations& obs, const Huf* huf, Units& units)
      : obs(obs), paths(*obs.paths), names(huf ? huf->names() : std::vector<std::string>()), units(units) {}

  void begin(int number) {
    particle = number;
    units.write(units.LIST,
                "(/,/,' ADVECTIVE-TRANSPORT OBSERVATION NUMBER',I4,/,"
                "'         PARTICLE TRACKING LOCATIONS AND TIMES:',/,1X,'LAYER ROW  COL',3X,'X-POSITION',3X,"
                "'Y-POSITION',3X,'Z-POSITION',5X,'TIME',A,/,1X,80('-'))"_f,
                particle, names.empty() ? "" : "        HGU");
    if (paths.IADVOUT > 0) units.writeFree(paths.IADVOUT, particle);
  }

  void SOBS1ADV2WR(const PathPoint& p) {
    last = p;
    if (p.kind == PathPoint::Observed) return showObserved(p);
    if (paths.KTFLG > 3 || (paths.KTFLG < 3 && !p.stepEnds)) return;
    showInListing(p);
    if (paths.IADVOUT > 0)
      units.write(paths.IADVOUT, "(24X,3I5,1X,8(E16.8,1X),1X,A)"_f, p.place.layer, p.place.row, p.place.column, p.at[0],
                  p.at[1], p.at[2], p.velocity[0], p.velocity[1], p.velocity[2], p.speed, p.time, unit(p));
    showPathLine(p, p.time);
  }

  void end() {
    units.write(units.LIST, "('END OF PATH ',I4,' REACHED',/,' AVERAGE PARTICLE VELOCITY ALONG PATH: ',G15.8)"_f,
                particle, last.time > 0 ? last.length / last.time : 0);
  }

 private:
  void showObserved(const PathPoint& p) {
    const int i = p.found->first + 1, j = i + paths.KTDIM - 1;
    const std::string& name = obs.list[p.found->first].OBSNAM;
    units.write(units.LIST, "(1X,80('.'),/,'OBS # ',I5,'-',I5,5X,'OBS NAME: ',A)"_f, i, j, name);
    showInListing(p);
    units.write(units.LIST, "(1X,80('.'))"_f);
    if (paths.IADVOUT > 0)
      units.write(paths.IADVOUT, "(I5,'-',I5,1X,A,3I5,1X,8(E16.8,1X),1X,A)"_f, i, j, name, p.place.layer, p.place.row,
                  p.place.column, p.at[0], p.at[1], p.at[2], p.velocity[0], p.velocity[1], p.velocity[2], p.speed,
                  p.time, unit(p));
    showPathLine(p, -p.time);  // marks the time at which it was found
    showPathLine(p, p.time);
  }

  void showInListing(const PathPoint& p) {
    units.write(units.LIST, "(3I5,1X,4(G12.5,1X),1X,A)"_f, p.place.layer, p.place.row, p.place.column, p.at[0], p.at[1],
                p.at[2], p.time, unit(p));
  }

  void showPathLine(const PathPoint& p, double time) {
    if (paths.IPATHUNIT <= 0) return;
    units.write(paths.IPATHUNIT, "(I5,1X,5(E20.12,1X),I3,1X,I3,1X,I3,A)"_f, particle, p.at[0],
                paths.TOTALDELC - p.at[1], 0., p.at[2], time, p.place.column, p.place.row, p.place.layer, unit(p));
  }

  std::string unit(const PathPoint& p) const { return padded(p.unit < 0 ? "" : names[p.unit], 10); }

  const Observations& obs;
  const Paths& paths;
  const std::vector<std::string> names;  // of hydrogeologic units, when the particles follow them
  Units& units;
  int particle = 0;
  PathPoint last{};
};

void buildPorosity(Paths& paths, const Grid& grid, const Parameters& parameters, Units& units) {
  const int IOUT = units.LIST, CODE = paths.IPRPOROSITY;
  if (paths.IADVHUF) {
    for (int u = 1; u <= static_cast<int>(paths.ADVPOROSITY.size()); ++u)
      UPARARRSUB1(paths.ADVPOROSITY[u - 1], u, "PRST", IOUT, "                POROSITY", CODE, grid, parameters, units);
    return;
  }
  for (int k = 1; k <= grid.NLAY; ++k) {
    std::vector<Real>* plane = &paths.ADVPOROSITY[grid.BOTINDEX[k]];
    UPARARRSUB1(*plane, k, "PRST", IOUT, "                POROSITY", CODE, grid, parameters, units);
    if (grid.CBEDFLAG[k] != 0)
      UPARARRSUB1(*++plane, k, "PRCB", IOUT, "  CONFINING BED POROSITY", CODE, grid, parameters, units);
  }
}

}  // namespace

void OBS1ADV2P(Observations& obs, const TrackedFlow& water, const Grid& grid, const Parameters& parameters, bool print,
               SimulatedValues& simulated, Units& units) {
  Paths& paths = *obs.paths;
  if (paths.NPPOROSITY > 0) buildPorosity(paths, grid, parameters, units);
  if (print)
    units.write(units.LIST,
                "(/,/,7X,'ENTERING PARTICLE TRACKING ROUTINE (OBS1ADV2P)',/,1X,57('-'),/,"
                "' SUBROUTINE (OBS1ADV2P) IS HARDWIRED WITH THE FOLLOWING ','OPTIONS:',/,"
                "' LINEAR VELOCITY INTERPOLATION (SOBS1ADV2L)',/,"
                "' SEMI-ANALYTICAL PARTICLE TRACKING (SOBS1ADV2S)')"_f);
  const VelocityField field(paths, water, grid, units);
  Tracker tracker(paths, field, water, grid, print, units);
  PathWriter writer(obs, water.huf, units);
  for (int particle = 1; particle <= paths.NPARTICLES; ++particle) {
    if (print) writer.begin(particle);
    tracker.follow(particle, [&](const PathPoint& p) {
      if (print) writer.SOBS1ADV2WR(p);
      if (p.kind != PathPoint::Observed) return;
      for (int a = 0; a < paths.KTDIM; ++a) simulated.OBSSIM[p.found->first + a] = p.at[a];
    });
    if (print) writer.end();
  }
  if (print) units.write(units.LIST, "(/,/,' ALL PARTICLES MOVED EXITING (OBS1ADV2P)',/,/)"_f);
}

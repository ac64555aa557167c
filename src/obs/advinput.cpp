/*
 * Reads the input for advective-transport observations: options, porosities, particles with the
 * places where they were found, and the weights of these. OBS1ADV2AL comes first, because it
 * creates the Paths that OBS1ADV2RP fills, and it settles dimensions and counts. OBS1ADV2RP then
 * reads porosity and hands the rest to AdvReader, which takes the records strictly in turn from
 * the same unit. Each place becomes one observation per coordinate. Most faults in the particle
 * data are collected, so that one run can report several before it stops.
 */
#include <algorithm>
#include <cmath>

#include "obs/adv.h"
#include "obs/inputerrors.h"
#include "obs/matrixtable.h"
#include "util/arrays.h"
#include "util/parameterarrays.h"
#include "util/words.h"

// ---- First record ----

namespace {

void readHeader(Paths& p, Units& units) {
  const int IOUT = units.GLOBAL;
  Words record(UREADCOMMENT(p.IN, IOUT, units), p.IN, IOUT, units);
  // The order of this list is the order of the values in the record.
  for (int* value : {&p.NPARTICLES, &p.NADVOBS, &p.IADVOUT, &p.KTFLG, &p.KTREV}) *value = record.integer();
  p.TRACKSTEP = record.real();
  p.WEAKSINK = record.real();
  // The last three values may be missing and then count as 0. They are taken in turn, so a later
  // one needs those before it.
  p.IPATHUNIT = record.integerIfAny().value_or(0);
  const int IPATHOFFSETS = record.integerIfAny().value_or(0), IADVHUF = record.integerIfAny().value_or(0);
  p.IPATHOFFSETS = IPATHOFFSETS == 1;
  p.IADVHUF = IADVHUF != 0;
  // Negative counts become 0, so the loops over them do nothing and the totals in OBS1ADV2AL don't
  // shrink.
  for (int* count : {&p.NPARTICLES, &p.NADVOBS}) *count = std::max(*count, 0);
  units.write(IOUT,
              "(/,' NUMBER OF PARTICLES ................................',I5,/,"
              "' TOTAL NUMBER OF ADVECTIVE-TRANSPORT OBSERVATIONS ...',I5,/,"
              "' OUTPUT UNIT NUMBER FOR ADVECTIVE-TRANSPORT INFO ....',I5,/,/,"
              "' TWO- OR THREE-DIMENSIONAL TRACKING (KTDIM)..........',I5,/,"
              "' PARTICLE-TRACKING TIME-STEP FLAG (KTFLG)............',I5,/,"
              "' TIME STEP (IF KTFLG>1)..............................',G15.8,/,"
              "' FORWARD OR BACKWARD PARTICLE TRACKING (KTREV).......',I5,/,"
              "' WEAK SINK FLAG/FRACTION.............................',G15.8,/,"
              "' OUTPUT UNIT NUMBER FOR VECTRIX PATHLINE FILE........',I5,/,"
              "' INPUT OFFSETS USING VECTRIX CONVENTIONS (0=NO,1=YES)',I5,/,"
              "' TRACKING IN HYDROGEOLOGIC UNITS (IADVHUF)...........',I5)"_f,
              p.NPARTICLES, p.NADVOBS, p.IADVOUT, p.KTDIM, p.KTFLG, p.TRACKSTEP, p.KTREV, p.WEAKSINK, p.IPATHUNIT,
              IPATHOFFSETS, IADVHUF);
}

void checkHeader(const Paths& p, Units& units) {
  const int IOUT = units.GLOBAL;
  if (std::abs(p.KTREV) != 1) {
    units.write(IOUT, "(' KTREV NEEDS TO BE EQUAL TO -1 OR 1.  STOP EXECUTION ','(OBS1ADV2AL)')"_f);
    USTOP();
  }
  // The time step matters only for KTFLG above 1. The negated comparison also stops on NaN.
  if (p.KTFLG < 1 || (p.KTFLG > 1 && !(p.TRACKSTEP > 0))) {
    units.write(IOUT,
                "(' KTFLG NEEDS TO BE AT LEAST 1, AND THE TIME STEP ABOVE 0 WHEN KTFLG>1.  STOP EXECUTION ',"
                "'(OBS1ADV2AL)')"_f);
    USTOP();
  }
}

void checkUnits(Paths& p, const UnitsInUse& inUse, Units& units) {
  if (!p.IADVHUF) return;
  const int IOUT = units.GLOBAL;
  // Both cases only switch tracking in units off and go on. The listing of the header, printed
  // before, still has the value from the input.
  if (!inUse.HUF)
    units.write(IOUT, "(/,' *** WARNING: THE HUF PACKAGE IS NOT ACTVE',', IADVHUF WILL BE SET TO ZERO')"_f);
  else if (inUse.LVDA)
    units.write(
        IOUT, "(/,' *** WARNING: PARTICLE TRACKING IN UNITS NOT ALLOWED WITH LVDA',', IADVHUF WILL BE SET TO ZERO')"_f);
  else
    return;
  p.IADVHUF = false;
}

}  // namespace

void OBS1ADV2AL(int IN, Observations* obs, const UnitsInUse& inUse, const Grid& grid, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(/,' ADV2 -- OBSERVATION PROCESS (ADVECTIVE TRANSPORT',' OBSERVATIONS)',/,"
              "' VERSION 2.5.2, 03/30/2006',/,' INPUT READ FROM UNIT ',I3)"_f,
              IN);
  if (!obs) {
    units.write(IOUT,
                "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE ADV OBSERVATION',/,"
                "' FILE (ADV) IS',' LISTED -- TURNING OFF ADV OBSERVATIONS (OBS1ADV2AL)')"_f);
    return;
  }
  obs->paths = std::make_unique<Paths>();
  Paths& p = *obs->paths;
  p.IN = IN;
  // This has to be set before readHeader, which prints it.
  p.KTDIM = grid.NLAY == 1 ? 2 : 3;
  readHeader(p, units);
  checkHeader(p, units);
  checkUnits(p, inUse, units);
  // Four places in three dimensions make 12 observations. AdvReader compares this number with what
  // it has read.
  obs->NADV = p.KTDIM * long{p.NADVOBS};
  space.X += long{grid.plane()} * grid.NBOT() + p.NADVOBS + 3L * p.NPARTICLES + obs->estimation.MAXITER + 1;
  space.IX += 4L * p.NPARTICLES;
}

// ---- Porosity ----

namespace {

void readPorosityParameters(Paths& p, const Huf* huf, const Grid& grid, Parameters& parameters, Units& units) {
  if (p.NPPOROSITY > 0) units.write(units.GLOBAL, "(/,1X,'PARAMETERS DEFINED IN THE ADV PACKAGE')"_f);
  for (int n = 0; n < p.NPPOROSITY; ++n) {
    Parameters::Parameter& parameter = huf ? UPARHUFRP(p.IN, units.GLOBAL, huf->names(), 1, parameters, units)
                                           : UPARARRRP(p.IN, units.GLOBAL, grid, true, 1, parameters, units);
    if (parameter.PARTYP != "PRST" && parameter.PARTYP != "PRCB") {
      units.write(units.GLOBAL, "(1X,'Invalid parameter type for ADV Package')"_f);
      USTOP();
    }
    parameter.PARINST = -1;
  }
}

void readPorosity(Paths& p, const Huf* huf, const Grid& grid, Parameters& parameters, Units& units) {
  // Planes by layer are found through BOTINDEX, which counts from 1, hence one more than NBOT;
  // units count from 0.
  const std::size_t planes = huf ? huf->HGU.size() : static_cast<std::size_t>(grid.NBOT()) + 1;
  // All porosities start at 0. A particle that comes to a cell which got no value is stopped by
  // VelocityField::requirePositive.
  p.ADVPOROSITY.assign(planes, std::vector<Real>(static_cast<std::size_t>(grid.plane())));
  Words record(UREADCOMMENT(p.IN, units.GLOBAL, units), p.IN, units.GLOBAL, units);
  if (record.keyword() == "PARAMETER") {
    p.NPPOROSITY = record.integer();
    p.IPRPOROSITY = record.integer();
    return readPorosityParameters(p, huf, grid, parameters, units);
  }
  // Without the keyword this record already belongs to the first array, so it has to be read once
  // more.
  units.backspace(p.IN);
  if (huf) {
    for (int u = 1; u <= static_cast<int>(planes); ++u)
      UREAD2DREAL(p.ADVPOROSITY[u - 1], "       POROSITY OF LAYER", grid.NROW, grid.NCOL, u, p.IN, units.GLOBAL, units);
    return;
  }
  // A layer with a confining bed below it reads two planes: with a BOTINDEX of 3 these are 3 and
  // 4, and bedPorosityBelow looks for the bed in the second.
  for (int k = 1; k <= grid.NLAY; ++k)
    for (int plane = grid.BOTINDEX[k]; plane <= grid.BOTINDEX[k] + (grid.CBEDFLAG[k] != 0); ++plane)
      UREAD2DREAL(p.ADVPOROSITY[plane], "       POROSITY OF LAYER", grid.NROW, grid.NCOL, k, p.IN, units.GLOBAL, units);
}

// ---- Particles ----

class AdvReader {
 public:
  AdvReader(Observations& obs, const Grid& grid, const Time& time, Units& units)
      : obs(obs), p(*obs.paths), grid(grid), time(time), units(units), errors(units) {}

  void read() {
    // Other observations may already be in the list; `first` is the index where those of this
    // reader begin.
    first = obs.ND();
    // This goes before the particles, since readFound needs the release step and the time before
    // it.
    findPeriod();
    for (int n = 1; n <= p.NPARTICLES; ++n) readParticle(n);
    if (long{obs.ND()} - first != obs.NADV)
      errors.add(
          "(/,1X,'ERROR: ',I5,' ADVECTIVE-TRANSPORT OBSERVATIONS WERE READ, BUT NADVOBS IS ',I5,"
          "' -- STOP EXECUTION (OBS1ADV2RP)')"_f,
          (obs.ND() - first) / p.KTDIM, p.NADVOBS);
    summarize();
    checkPeriod();
    if (errors.any()) errors.stop();  // what follows has a row for each of them
    readWeights();
    if (errors.any()) errors.stop();
  }

 private:
  // One coordinate of a place where a particle was found.
  struct Statistic {
    Real value;
    int flag;
  };

  void findPeriod() {
    int steps = 0;
    // Ends at the first steady period. If periods 1 and 2 are transient with 3 and 2 steps and
    // period 3 is steady, ITRACKPER is 3 and releaseStep 6. Without a steady period ITRACKPER
    // stays 0, which checkPeriod reports.
    for (int k = 1; k <= time.NPER && p.ITRACKPER == 0; ++k) {
      if (time.SSFLAG[k] != 0)
        p.ITRACKPER = k;
      else
        before += time.PERLEN[k], steps += time.NSTEP[k];
    }
    releaseStep = steps + 1;
  }

  Words nextRecord() { return Words(UREADCOMMENT(p.IN, IOUT, units), p.IN, IOUT, units); }

  Place readPlace(Words& record) {
    // Declarators are evaluated from left to right, which keeps the order of the record.
    const int layer = record.integer(), row = record.integer(), column = record.integer();
    return {layer, row, column};
  }
  static Paths::Offsets readOffsets(Words& record) {
    const Real LOFF = record.real(), ROFF = record.real(), COFF = record.real();
    return {LOFF, ROFF, COFF};
  }
  // Files of path lines count from a corner, and along the column from its far end.
  Paths::Offsets fromMiddle(const Paths::Offsets& o) const {
    if (!p.IPATHOFFSETS) return o;
    // Offsets of 1, 0.25 and 0.75 for layer, row and column become 0.5, 0.25 and 0.25.
    return {o.LOFF - Real{0.5}, Real{0.5} - o.ROFF, o.COFF - Real{0.5}};
  }

  bool requireCell(const Place& at, const Paths::Offsets& within, int particle) {
    // A little more than 0.5 passes, so that rounding at the border of a cell is no error; NaN
    // doesn't pass.
    const auto inCell = [](Real offset) { return std::abs(offset) <= Real{0.50001}; };
    if (!inCell(within.LOFF) || !inCell(within.ROFF) || !inCell(within.COFF)) {
      errors.add(
          "(/,1X,'ERROR: AN OFFSET OF PARTICLE',I5,' IS NOT BETWEEN -0.5 AND 0.5 -- STOP EXECUTION (OBS1ADV2RP)')"_f,
          particle);
      return false;
    }
    if (grid.has(at.column, at.row, at.layer)) return true;
    errors.add(
        "(/,1X,'ERROR: PARTICLE',I5,' IS IN LAYER',I5,', ROW',I5,', COLUMN',I5,', WHICH THE GRID DOES NOT HAVE',"
        "' -- STOP EXECUTION (OBS1ADV2RP)')"_f,
        particle, at.layer, at.row, at.column);
    return false;
  }

  void readParticle(int number) {
    Words record = nextRecord();
    const int NPNT = record.integer();
    const Place start = readPlace(record);
    const Paths::Offsets within = readOffsets(record);
    units.write(IOUT,
                "(/,'   PATH #',I2,' INITIAL LOCATION',/,' LAYER   ROW    COL    LOFF    ROFF   COFF ',/,1X,44('-'),/,"
                "3(I5,2X),3(F6.3,2X),/,/,'  OBSERVED INTERMEDIATE PATH LOCATION(S)   ',/,"
                "' OBS #',6X,'ID',12X,'TIME',9X,'LAY ROW COL  LOFF   ROFF   COFF',/,1X,70('-'))"_f,
                number, start.layer, start.row, start.column, within.LOFF, within.ROFF, within.COFF);
    // This stops at once instead of collecting the error: without a usable count, nobody can tell
    // where the next particle begins.
    if (NPNT < 1) {
      units.write(IOUT, "(' ERRORS IN ADVECTIVE-TRANSPORT DATA -- STOP EXECUTION',/,' NPNT MUST BE LARGER THAN 0')"_f);
      USTOP();
    }
    Paths::Particle particle{start, fromMiddle(within), {}};
    // The result isn't needed: the error is noted by then, and reading goes on to find more.
    requireCell(start, particle.within, number);
    for (int n = 0; n < NPNT; ++n) particle.found.push_back(readFound(number));
    // Sorting leaves the list of observations in the order of the input, because each entry
    // carries the index of its own observation. Equal times keep their order.
    std::ranges::stable_sort(particle.found, {}, &Paths::Found::time);
    p.particles.push_back(std::move(particle));
  }

  Paths::Found readFound(int particle) {
    Words record = nextRecord();
    const std::string name = padded(record.keyword(), 12);
    const Place at = readPlace(record);
    const Paths::Offsets within = readOffsets(record);
    Statistic statistics[3];
    // The record has three pairs even in two dimensions, where the last one is read and not used.
    for (Statistic& s : statistics) {
      s.value = record.real();
      s.flag = record.integer();
    }
    const Real t = record.real();
    // Counted from 1 and taken before addObservation makes the list longer, so it is the number of
    // the first coordinate.
    const int PLOTSYM = record.integer(), i = obs.ND() + 1;
    units.write(IOUT, "(1X,I3,'-',I3,1X,A,1X,G15.8,3I4,3(1X,F6.3))"_f, i, i + p.KTDIM - 1, name, t, at.layer, at.row,
                at.column, within.LOFF, within.ROFF, within.COFF);
    if (!(t >= 0))
      errors.add(
          "(/,1X,'ERROR: THE TIME OF ADVECTIVE-TRANSPORT OBSERVATION ',A,' IS BELOW 0',"
          "' -- STOP EXECUTION (OBS1ADV2RP)')"_f,
          name);
    latest = std::max(latest, t);
    const Paths::Offsets inCell = fromMiddle(within);
    // A bad place would index the grid out of its bounds, so zeros fill in until read() stops.
    const Axes measured = requireCell(at, inCell, particle) ? coordinates(at, inCell) : Axes{};
    const ObservationTime when{releaseStep, 0, static_cast<Real>(before + t)};
    for (int a = 0; a < p.KTDIM; ++a) {
      const Statistic& s = statistics[a];
      const double value = s.value, x = measured[a];
      // Brings each statistic to a variance. With flag 2 it is relative to the coordinate: 0.1 at
      // 200 gives 20 squared, 400. Other flags above 0 mean a standard deviation, so 3 gives 9,
      // and the rest a variance as it stands. Flag 2 at a coordinate of 0 gives 0, which
      // readWeights reports.
      variances.push_back(s.flag == 2 ? value * x * value * x : s.flag > 0 ? value * value : value);
      flags.push_back(s.flag);
      addObservation({name, static_cast<Real>(x), PLOTSYM, when}, obs);
    }
    // Back to an index from 0, that of the first coordinate.
    return {i - 1, t};
  }

  Axes coordinates(const Place& at, const Paths::Offsets& within) const {
    const int cell = grid.cell(at);
    const double top = grid.topOf(cell), bottom = grid.bottomOf(cell);
    // Height is taken over the full cell, not just its wet part: between 20 and 10, an offset of
    // 0.5 gives 20, 0.25 gives 17.5 and -0.5 gives 10.
    return {coordinate(grid.DELR, at.column, within.COFF), coordinate(grid.DELC, at.row, within.ROFF),
            top - (0.5 - within.LOFF) * (top - bottom)};
  }

  void checkPeriod() {
    // Refuses paths that would take more than a million steps of this length.
    if (p.KTFLG > 1 && latest > 1e6 * p.TRACKSTEP)
      errors.add(
          "(/,1X,'ERROR: THE TIME STEP OF PARTICLES, ',G12.5,', IS TOO SHORT FOR A WAY OF ',G12.5,"
          "' -- STOP EXECUTION (OBS1ADV2RP)')"_f,
          p.TRACKSTEP, latest);
    const double PERLEN = p.ITRACKPER > 0 ? time.PERLEN[p.ITRACKPER] : 0;
    // Observation times count from the start of the tracking period, so the latest compares
    // directly with its length. Without such a period the message shows 0 for both number and
    // length.
    if (p.ITRACKPER > 0 && latest <= PERLEN) return;
    errors.add(
        "(/,1X,'ERROR:  LENGTH OF STRESS PERIOD',I3,' IS ',G12.5,', WHICH IS NOT LONG ENOUGH',/,"
        "' TO ACCOMMODATE THE LATEST ADV ','OBSERVATION TIME, WHICH IS ',G12.5,/,"
        "' -- INCREASE STRESS PERIOD LENGTH')"_f,
        p.ITRACKPER, PERLEN, latest);
  }

  void readWeights() {
    int IADVCOV;
    units.readFree(p.IN, IADVCOV);
    if (IADVCOV >= 1) return readCovariance();
    for (std::size_t i = 0; i < variances.size(); ++i) {
      if (!(variances[i] > 0))
        errors.add("(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0',/,' -- STOP EXECUTION (OBS1ADV2RP)',/)"_f,
                   first + i + 1);
      // A variance that was just reported is added too; read() stops before anything uses it.
      obs.weights.add(variances[i]);
    }
  }

  void readCovariance() {
    obs.weights.OBSFULLCOV = true;
    const int count = static_cast<int>(variances.size());
    const SquareMatrix covariance = readCovarianceMatrix(p.IN, count, 1, obs, units);
    for (int i = 0; i < count; ++i) variances[i] = covariance(i, i);
    if (obs.IPRN >= 0) {
      units.write(IOUT, "(/,6X,'COV OF ADV-TR OBSERVTNS',/,6X,75('-'))"_f);
      UPRMATDAT(covariance, names(obs, first, count), obs.IPRN, IOUT, units);
    }
    obs.weights.add(covariance);
  }

  void summarize() {
    if (p.KTDIM == 2)
      units.write(IOUT, "(/,1X,'2D PARTICLE TRACKING USED IN LAYER 1',/)"_f);
    else
      units.write(IOUT, "(/,1X,'3D PARTICLE TRACKING USED IN ALL LAYERS',/)"_f);
    units.write(IOUT,
                "(/,/,1X,'SUMMARY OF ADVECTIVE-TRANSPORT OBSERVATIONS:',/,' OBS #',5X,'ID',5X,'DIRECTION',2X,'TIME',"
                "11X,'VALUE',11X,'WEIGHT',9X,'TYPE',/,1X,80('-'))"_f);
    for (int k = first; k < obs.ND(); ++k) {
      // The coordinates of a place follow each other, so the remainder gives the axis: in three
      // dimensions the fifth entry is a Y.
      const int axis = (k - first) % p.KTDIM;
      const Observation& o = obs.list[k];
      const std::string_view direction = std::string_view("XYZ").substr(static_cast<std::size_t>(axis), 1);
      const double variance = variances[k - first];
      // Name and time appear once for each place. Subtracting `before` gives back the time since
      // release.
      if (axis == 0)
        units.write(IOUT, "(1X,I5,1X,A,1X,A,1X,3(G15.8,1X),I5)"_f, k + 1, o.OBSNAM, direction, o.when.OBSTIME - before,
                    o.OBSVAL, variance, flags[k - first]);
      else
        units.write(IOUT, "(1X,I5,14X,A,17X,2(G15.8,1X),I5)"_f, k + 1, direction, o.OBSVAL, variance, flags[k - first]);
    }
  }

  Observations& obs;
  Paths& p;
  const Grid& grid;
  const Time& time;
  Units& units;
  InputErrors errors;
  // Members are initialized in the order of their declaration, so this has to stay below `units`.
  const int IOUT = units.GLOBAL;
  int first = 0, releaseStep = 1;
  double before = 0;  // time, until the particles are released
  Real latest = 0;
  std::vector<double> variances;  // by coordinate, as read
  std::vector<int> flags;
};

}  // namespace

void OBS1ADV2RP(Observations& obs, const Huf* huf, const Grid& grid, const Time& time, Parameters& parameters,
                Units& units) {
  Paths& p = *obs.paths;
  units.write(units.GLOBAL, "(/,'   ADVECTIVE-TRANSPORT OBSERVATION DATA',/,1X,41('-'))"_f);
  // The sum is added to what is there, so it has to start at 0 and this may run only once.
  for (const Real width : grid.DELC) p.TOTALDELC += width;
  // Porosity comes before the particles in the input, so these two calls can't change places.
  readPorosity(p, huf, grid, parameters, units);
  AdvReader(obs, grid, time, units).read();
  if (p.IPATHUNIT > 0)
    units.write(p.IPATHUNIT,
                "('@ [ VECTRIX Version ','4.00 (BY ADV2     , ',' 3-2006) (TREF=   0.','000000E+00 ) ]      ')"_f);
}

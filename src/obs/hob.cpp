/*
 * Reads measured heads and works out the simulated values to compare with them. OBS1BAS6HAL takes
 * the counts, then OBS1BAS6HRP reads the measurements into obs.heads and obs.list, which share one
 * index. SOBS1BAS6HINTERP turns an offset from the middle of a cell into weights of up to four
 * heads. During the run leaveOutLand sets the weights in SimulatedValues, and OBS1BAS6HFM adds up
 * each value over the time steps, changing weights or omitting observations where cells are dry.
 * The observations stay constant then; what changes is kept in SimulatedValues.
 */
#include "obs/hob.h"

#include <algorithm>
#include <cmath>

#include "obs/inputerrors.h"
#include "util/words.h"

// Without an observation process it returns before HOB and the counts are set, so the head
// observations stay off and the run goes on.
void OBS1BAS6HAL(int IN, Observations* obs, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(/,' HEAD OBSERVATIONS -- INPUT READ FROM UNIT ',I3)"_f, IN);
  if (!obs) {
    units.write(IOUT,
                "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE HEAD OBSERVATION',/,"
                "' FILE (HOB) IS',' LISTED -- TURNING OFF HEAD OBSERVATIONS (OBS1BAS6HAL)')"_f);
    return;
  }
  obs->HOB = IN;
  Words record(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  // The record gives the counts in this order. Negative ones become 0, so the sums below can not
  // shrink the totals.
  for (int* count : {&obs->NH, &obs->MOBS, &obs->MAXM}) *count = std::max(record.integer(), 0);
  units.write(IOUT,
              "(/,' NUMBER OF HEADS....................................:',I5,/,"
              "'   NUMBER OF MULTILAYER HEADS.......................:',I5,/,"
              "'   MAXIMUM NUMBER OF LAYERS FOR MULTILAYER HEADS....:',I5)"_f,
              obs->NH, obs->MOBS, obs->MAXM);
  // A multilayer head has at least two layers, so 1 is refused, while 0 passes for a run without
  // such heads.
  if (obs->MAXM == 1) {
    units.write(IOUT, "(/,' MAXM CAN NOT EQUAL 1 -- STOP EXECUTION')"_f);
    USTOP();
  }
  // The lower limit of 1 keeps a MAXM of 0 from being used as a dimension.
  const long multilayer = Space::elements(std::max(obs->MAXM, 1), obs->MOBS);
  space.IX += 7L * obs->NH + multilayer;
  space.X += 6L * obs->NH + multilayer + obs->estimation.MAXITER + 1;
}

// ---- Input ----

namespace {

// A measured head, as a record of the file gives it.
struct Measurement {
  // The listing gives a name 12 columns, so names are padded to that width before they are written
  // or stored.
  std::string OBSNAM = std::string(12, ' ');
  int IREFSP = 0, STATFLAG = 0, PLOTSYM = 0;
  Real TOFFSET = 0, HOBS = 0, STATISTIC = 0;
};

// Goes through the file once, front to back. Most mistakes are collected in errors, so that one
// run shows as many as possible; those that leave unclear how to read on stop at once.
class HobReader {
 public:
  HobReader(Observations& obs, const Grid& grid, const Time& time, Units& units)
      : obs(obs), grid(grid), time(time), units(units), errors(units) {}

  // A location may add several observations, so the loop can pass NH; checkCounts reports that
  // afterwards. The table of locations is printed before the stop, to help in finding the
  // mistakes.
  void read() {
    readMultipliers();
    while (count() < obs.NH) readLocation();
    printLocations();
    checkCounts();
    if (!errors.any()) return;
    units.write(IOUT, "(/,1X,'ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,1X,'STOP EXECUTION -- (OBS1BAS6HRP)')"_f);
    errors.stop();
  }

 private:
  // Counts the whole list, not just the heads, so the list has to be empty when reading starts.
  // Otherwise the indices of obs.heads and obs.list would not match.
  int count() const { return obs.ND(); }
  // Holds only until add has stored the observation; messages about it must come before that.
  int number() const { return count() + 1; }  // of the observation that is being read

  void readMultipliers() {
    units.readFree(obs.HOB, TOMULTH, EVH);
    units.write(IOUT,
                "(/,' HEAD OBSERVATION VARIANCES ARE MULTIPLIED BY: ',G15.4,/,/,"
                "' OBSERVED HEAD DATA -- TIME OFFSETS ARE',' MULTIPLIED BY: ',G12.5,/,/,"
                "20X,'REFER.',/,7X,'OBSERVATION',2X,'STRESS',4X,'TIME',30X,'STATISTIC',3X,'PLOT',/,"
                "2X,'OBS#    NAME',6X,'PERIOD',3X,'OFFSET    OBSERVATION  STATISTIC',5X,'TYPE',6X,'SYM.')"_f,
                EVH, TOMULTH);
  }

  // A negative layer is the number of layers that follow, and a negative IREFSP the number of
  // measurements that follow. The records come in a fixed order: location, layers, ITT, series. So
  // readLayers has to come before readITT.
  void readLocation() {
    HeadObservation at;
    Measurement m;
    int layer;
    units.readFree(obs.HOB, m.OBSNAM, layer, at.row, at.column, m.IREFSP, m.TOFFSET, at.ROFF, at.COFF, m.HOBS,
                   m.STATISTIC, m.STATFLAG, m.PLOTSYM);
    echo(m);
    const double variance = varianceOf(m, m.HOBS);
    const bool isSeries = m.IREFSP < 0;
    // The records of a series bring their own statistics, so the weight of the location record is
    // not required then.
    if (!isSeries) requireWeight(variance);
    if (layer < 0)
      readLayers(at, layer);
    else
      at.layers = {{layer, 1}};
    const int ITT = isSeries ? readITT() : 1;
    // The interpolation looks up cell widths by row and column, so it is skipped for a place
    // outside the grid. Reading goes on to find further errors.
    if (requireCells(at)) at.weights = interpolation(at);
    if (isSeries)
      readSeries(at, -static_cast<long>(m.IREFSP), ITT);
    else
      add(at, m, variance);
  }

  void readLayers(HeadObservation& at, int layer) {
    // Checked before the vector is sized from this number.
    if (layer < -grid.NLAY) {
      units.write(IOUT, "(/,' FOR OBS',I5,' THERE ARE MORE LAYERS THAN IN THE GRID -- STOP EXECUTION (OBS1BAS6HRP)')"_f,
                  number());
      USTOP();
    }
    at.isMultilayer = true;
    ++multilayerHeads;
    mostLayers = std::max(mostLayers, -layer);
    std::vector<Real> pairs(2 * static_cast<std::size_t>(-layer));
    units.readFree(obs.HOB, std::span<Real>(pairs));
    std::string line = "     MULTIPLE LAYERS AND PROPORTIONS :";
    for (std::size_t i = 0; i < pairs.size(); i += 2) {
      // The layer is read as a real. Clamping keeps the conversion to int defined, and a value
      // such as -7 becomes -1, which is still invalid and not taken for the 0 that ends the list.
      const HeadObservation::Part part{static_cast<int>(std::clamp<double>(pairs[i], -1, 1e6)), pairs[i + 1]};
      // The index runs in steps of two, so a line takes five pairs: seven layers give a line of
      // five and one of two.
      if (i > 0 && i % 10 == 0) {
        units.write(IOUT, "(A)"_f, line);
        line.clear();
      }
      line += formatText("(I5,',',F5.2,3X)"_f, part.layer, part.proportion);
      at.layers.push_back(part);
    }
    units.write(IOUT, "(A)"_f, line);
    // The first layer 0 ends the list, and the pairs from there on are dropped. If it comes first,
    // no layers are left and the sum of proportions is reported.
    const auto none = std::ranges::find(at.layers, 0, &HeadObservation::Part::layer);
    at.layers.erase(none, at.layers.end());
  }

  int readITT() {
    int ITT;
    units.readFree(obs.HOB, ITT);
    units.write(IOUT, "(2X,'TRANSIENT DATA AT THIS LOCATION, ITT =',I4)"_f, ITT);
    if (ITT == 1 || ITT == 2) return ITT;
    units.write(IOUT, "(' FOR OBS',I5,' ITT MUST = 1 OR 2 -- STOP EXECUTION (OBS1BAS6HRP)',/)"_f, number());
    // The method has no value to return here, so it relies on USTOP not coming back.
    USTOP();
  }

  // True when row, column and layers are in the grid. A bad offset or sum is reported but does not
  // make it false.
  bool requireCells(const HeadObservation& at) {
    const bool inMap = grid.has(at.column, at.row, 1);
    if (!inMap)
      errors.add("(' FOR OBS',I5,' ROW OR COLUMN NUMBER INVALID -- ','STOP EXECUTION (OBS1BAS6HRP)',/)"_f, number());
    if (!(std::abs(at.ROFF) <= 1 && std::abs(at.COFF) <= 1))  // beyond the middle of the next cell no head is interpolated
      errors.add("(' FOR OBS',I5,' AN OFFSET IS NOT BETWEEN -0.5 AND 0.5 -- ','STOP EXECUTION (OBS1BAS6HRP)',/)"_f, number());
    bool inLayers = true;
    double sum = 0;
    for (const HeadObservation::Part& part : at.layers) {
      sum += part.proportion;
      if (part.layer >= 1 && part.layer <= grid.NLAY) continue;
      inLayers = false;
      errors.add("(' FOR OBS ',I5,' LAYER INVALID -- STOP EXECUTION',' (OBS1BAS6HRP)',/)"_f, number());
    }
    // Three proportions of 0.33 add up to 0.99 and pass; 0.3 and 0.6 do not. Written as a
    // negation, the test also catches a sum that is not a number.
    if (!(std::abs(1 - sum) <= 0.02))
      errors.add("(/,' FOR OBS',I5,' MULTILAYER PROPORTIONS DO NOT SUM ','TO 1.0 -- STOP EXECUTION (OBS1BAS6HRP)',/)"_f,
                 number());
    return inMap && inLayers;
  }

  // The weights of the cells around it while none of them is dry. An offset that points out of the grid is dropped.
  HeadWeights interpolation(HeadObservation& at) {
    // An offset of 0 looks to the higher row or column; its weight is then 0.
    const int row = at.row + (at.ROFF < 0 ? -1 : 1), column = at.column + (at.COFF < 0 ? -1 : 1);
    const bool inRow = row >= 1 && row <= grid.NROW, inColumn = column >= 1 && column <= grid.NCOL;
    // Changes the observation itself, so a series carries the dropped offset in each of its
    // copies. In row 1 an offset of -0.3 points to row 0 and becomes 0.
    if (!inRow) at.ROFF = 0;
    if (!inColumn) at.COFF = 0;
    return SOBS1BAS6HINTERP(at, {inColumn, inRow, inColumn && inRow}, grid);
  }

  // Several measurements at one place. With ITT 2 those after the first are changes of the head since then.
  void readSeries(HeadObservation& at, long records, int ITT) {
    // Taken before anything is added, so it is the index of the first measurement of the series,
    // to which the later ones refer.
    const int first = count();
    Real firstHead = 0;
    // readLayers has counted the location once already; here the other measurements are added. The
    // limit keeps the number within int.
    if (at.isMultilayer) multilayerHeads += static_cast<int>(std::min<long>(records - 1, 1000000));
    for (long j = 0; j < records; ++j) {
      Measurement m;
      Real changeStatistic;
      units.readFree(obs.HOB, m.OBSNAM, m.IREFSP, m.TOFFSET, m.HOBS, m.STATISTIC, changeStatistic, m.STATFLAG,
                     m.PLOTSYM);
      if (j == 0) firstHead = m.HOBS;
      // Has to come before the echo and the variance, which both use the change. With a first head
      // of 25 and a later one of 23.5, HOBS becomes -1.5. The second statistic is read in each
      // record but used only here.
      if (j > 0 && ITT == 2) {
        m.HOBS -= firstHead;
        m.STATISTIC = changeStatistic;
        at.reference = first;
      }
      echo(m);
      const double variance = varianceOf(m, m.HOBS);
      // Squaring would hide a negative statistic: a standard deviation of -0.5 gives a variance of
      // 0.25. Passing 0 gets it reported.
      requireWeight(m.STATISTIC > 0 ? variance : 0);
      add(at, m, variance);
    }
    units.write(IOUT, "(1X)"_f);
  }

  void echo(const Measurement& m) {
    constexpr std::string_view types[] = {"VARIANCE", "STD. DEV.", "COEF. VAR."};
    // Guards the index into the three names. An unknown flag leaves the column blank and is
    // reported.
    const bool known = m.STATFLAG >= 0 && m.STATFLAG <= 2;
    units.write(IOUT, "(1X,I5,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f, number(), padded(m.OBSNAM, 12),
                m.IREFSP, m.TOFFSET, m.HOBS, m.STATISTIC, padded(known ? types[m.STATFLAG] : "", 10), m.PLOTSYM);
    if (!known)
      errors.add("(/,' FOR OBS',I5,' STAT-FLAG MUST BE 0, 1 OR 2 -- STOP EXECUTION (OBS1BAS6HRP)',/)"_f, number());
  }

  double varianceOf(const Measurement& m, double observed) {
    const double s = m.STATISTIC;
    if (m.STATFLAG == 2 && observed == 0)
      errors.add(
          "(/,' OBSERVATION',I5,' EQUALS ZERO; THE STATISTIC ','CAN NOT BE A',/,"
          "' COEFFICIENT OF VARIATION (IWT=2) -- ','STOP EXECUTION (OBS1BAS6HRP)',/)"_f,
          number());
    // Flag 0 gives a variance, 1 a standard deviation and 2 a coefficient of variation. A
    // coefficient of 0.1 at a head of 20 means a deviation of 2 and a variance of 4, before EVH.
    return EVH * (m.STATFLAG == 0 ? s : m.STATFLAG == 2 ? s * observed * s * observed : s * s);
  }

  void requireWeight(double variance) {
    if (variance > 0) return;
    errors.add("(/,' FOR OBS',I5,' STATISTIC RELATED TO WEIGHT < OR = 0 -- STOP EXECUTION',' (OBS1BAS6HRP)',/)"_f,
               number());
  }

  // Takes a copy, because a series adds the same location again and again. A variance of 4 gives a
  // weight of 0.25. Both lists grow by one together, which keeps their indices equal.
  void add(HeadObservation at, const Measurement& m, double variance) {
    at.OBSWT = static_cast<Real>(1 / variance);
    const ObservationTime when = UOBSTI(m.OBSNAM, m.IREFSP, double{m.TOFFSET} * TOMULTH, false, time, IOUT, units);
    obs.heads.push_back(std::move(at));
    addObservation({padded(m.OBSNAM, 12), m.HOBS, m.PLOTSYM, when}, obs);
  }

  void printLocations() {
    units.write(IOUT,
                "(/,53X,'HEAD CHANGE',/,54X,'REFERENCE',/,8X,'OBSERVATION',19X,'ROW',5X,'COL    OBSERVATION',/,"
                "2X,'OBS#',5X,'NAME',7X,'LAY  ROW  COL  OFFSET  OFFSET',3X,'(IF > 0)')"_f);
    for (int k = 0; k < count(); ++k) {
      const HeadObservation& o = obs.heads[k];
      const int layers = static_cast<int>(o.layers.size());
      // A multilayer head shows its number of layers as a negative number; its list may be empty,
      // so front() is used only for the others. The reference is an index from 0, negative for
      // none, hence the + 1.
      units.write(IOUT, "(1X,I5,2X,A12,2X,I3,1X,I4,1X,I4,2X,F6.3,2X,F6.3,3X,I6)"_f, k + 1, obs.list[k].OBSNAM,
                  o.isMultilayer ? -layers : o.layers.front().layer, o.row, o.column, o.ROFF, o.COFF, o.reference + 1);
    }
  }

  void checkCounts() {
    // A series is read to its end: with NH 5 and three heads read, a series of four makes seven.
    if (count() > obs.NH)
      errors.add("(/,' NUMBER OF HEAD OBSERVATIONS, ',I5,', EXCEEDS NH (',I5,') -- STOP EXECUTION (OBS1BAS6HRP)',/)"_f,
                 count(), obs.NH);
    if (multilayerHeads > obs.MOBS)
      errors.add("(/,' NUMBER OF MULTILAYER OBSERVATIONS EXCEEDS MOBS -- ','STOP EXECUTION (OBS1BAS6HRP)',/)"_f);
    if (mostLayers > std::max(obs.MAXM, 1))
      errors.add(
          "(/,1X,'ERROR: VALUE ENTERED FOR MAXM IN HOB FILE IS',' SMALLER THAN THE MAXIMUM NUMBER',/,"
          "' OF LAYERS',' IN A MULTILAYER HEAD OBSERVATION, WHICH IS ',I3,' -- INCREASE MAXM.')"_f,
          mostLayers);
  }

  Observations& obs;
  const Grid& grid;
  const Time& time;
  Units& units;
  InputErrors errors;
  // Must stay below units, since members are initialised in the order of their declaration.
  const int IOUT = units.GLOBAL;
  Real TOMULTH = 1, EVH = 1;
  int multilayerHeads = 0, mostLayers = 0;
};

}  // namespace

void OBS1BAS6HRP(Observations& obs, const Grid& grid, const Time& time, Units& units) {
  HobReader(obs, grid, time, units).read();
}

// ---- Interpolation ----

HeadWeights SOBS1BAS6HINTERP(const HeadObservation& o, const Neighbours& there, const Grid& grid) {
  // The weights come back for the cell itself, its neighbour by column, the one by row and the
  // diagonal one; in the cases below they add up to 1.
  const auto& [inColumn, inRow, diagonal] = there;
  const int row = o.ROFF < 0 ? -1 : 1, column = o.COFF < 0 ? -1 : 1;
  const bool R = std::abs(o.ROFF) >= 0.001, C = std::abs(o.COFF) >= 0.001;  // nearer to the middle is in the middle
  // Turns an offset in widths of this cell into a fraction of the distance between the two
  // middles. Half of a width of 100 beside a cell of 300 is 50 of 200, so 0.25.
  const auto part = [](const Numbered<Real>& widths, int here, int next, double offset) {
    if (next < 1 || next > widths.size()) return 0.;
    return std::abs(offset) * widths[here] / ((double{widths[here]} + widths[next]) / 2);
  };
  const double r = part(grid.DELC, o.row, o.row + row, o.ROFF),
               c = part(grid.DELR, o.column, o.column + column, o.COFF);

  // Along the row only. With a row direction of 0 the neighbour by row is the cell itself and the
  // diagonal one is the neighbour by column, so the halves add up: c = 0.25 gives 0.375 twice for
  // the cell, 0.75 in all.
  if (C && inColumn && (!R || (!inRow && !diagonal))) return {0, column, (1 - c) / 2, c / 2, (1 - c) / 2, c / 2};
  if (R && C) {  // a plane through the three or four heads there are
    // With r = 0.2 and c = 0.3 four heads get 0.56, 0.24, 0.14 and 0.06. Without the diagonal one
    // the weights are 0.5, 0.3 and 0.2. A weight on a plane can be negative, as 1 - r - c is when
    // r + c exceeds 1.
    if (inColumn && inRow && diagonal) return {row, column, (1 - r) * (1 - c), (1 - r) * c, r * (1 - c), r * c};
    if (inColumn && inRow) return {row, column, 1 - r - c, c, r, 0};
    if (inColumn && diagonal) return {row, column, 1 - c, c - r, 0, r};
    if (inRow && diagonal) return {row, column, 1 - r, 0, r - c, c};
  }
  // Also reached with both offsets when only the neighbour by row is there. The column direction
  // is 0, so the halves add up as above.
  if (R && inRow) return {row, 0, (1 - r) / 2, (1 - r) / 2, r / 2, r / 2};
  return {};
}

// ---- Simulated heads ----

namespace {

// One head observation in the present time step.
class Head {
 public:
  Head(const Observations& obs, int k, const Grid& grid, const Flow& flow, SimulatedValues& simulated, Units& units)
      : obs(obs), o(obs.heads[k]), k(k), grid(grid), flow(flow), simulated(simulated), units(units) {}

  // A neighbour that never has water has no part in the value.
  void leaveOutLand(const FlowPackage& package) {
    // A neighbour must serve in each layer of the observation, because one set of weights is used
    // for all of them.
    interpolate([&](int columns, int rows) {
      return std::ranges::all_of(o.layers, [&](const HeadObservation::Part& part) {
        const int n = grid.cell(o.column, o.row, part.layer) + columns + rows * grid.NCOL;
        return flow.IBOUND[n] != 0 || package.canBecomeWet(n);
      });
    });
  }

  // A dry cell leaves nothing to observe. Dry neighbours can be done without, unless other layers or the heads of
  // another time step have a part in the value.
  void requireWater() {
    // The cell itself is looked at first: if it is dry, no choice of neighbours helps.
    for (const HeadObservation::Part& part : o.layers) {
      const int n = grid.cell(o.column, o.row, part.layer);
      if (flow.IBOUND[n] == 0) {
        units.write(units.LIST, "(/,' HEAD OBS#',I5,', ID ',A,' IS DRY -- OMIT',' (OBS1BAS6HFM)')"_f, k + 1, name());
        // For a change of head the bottom of the cell says nothing about the value, so it is
        // recorded only for a head.
        if (o.reference < 0) simulated.highest[k] = grid.bottomOf(n);
        return omit();
      }
      if (!needsDryNeighbour(n)) continue;
      // New weights would hold for one layer or one time step only, while the value is put
      // together from several.
      if (o.isMultilayer || (obs.list[k].when.OBSFRAC > 0 && obs.list[k].when.OBSFRAC < 1)) {
        units.write(units.LIST,
                    "(/,' HEAD OBS#',I5,', ID ',A,' OMITTED BECAUSE IBOUND=0 FOR CELL(S)',/,"
                    "' REQUIRED FOR',' INTERPOLATION AND OBSERVATION IS MULTILAYER OR INVOLVES',/,"
                    "' TEMPORAL INTERPOLATION (OBS1BAS6HFM)')"_f,
                    k + 1, name());
        return omit();
      }
      changeInterpolation(n);
    }
  }

  // A change of head needs both heads, and the first one as it was measured.
  void requireReference() {
    // Both flags of the reference must be final, so this waits until the last time step of the
    // two.
    if (!simulated.omitted[o.reference] && !simulated.changed[o.reference]) return;
    units.write(units.LIST,
                "(/,' HEAD OBS#',I5,', ID ',A,' OMITTED BECAUSE INITIAL OBSERVATION IS DRY OR',/,"
                "' HAS HAD ITS',' INTERPOLATION CHANGED (OBS1BAS6HFM)')"_f,
                k + 1, name());
    omit();
  }

 private:
  const std::string& name() const { return obs.list[k].OBSNAM; }

  // Counts at each call, so callers first check that the observation is not omitted yet.
  void omit() {
    simulated.omitted[k] = true;
    ++simulated.omittedHeads;
  }

  bool needsDryNeighbour(int n) const {
    // IBOUND is read only where a weight is not 0, thus for neighbours that the interpolation has
    // accepted as lying in the grid. A direction of 0 leads back to the cell, which is known to be
    // wet.
    const HeadWeights& w = simulated.weights[k];
    const int column = w.HOBCOLDIR, row = w.HOBROWDIR * grid.NCOL;
    return (w.byColumn != 0 && flow.IBOUND[n + column] == 0) || (w.byRow != 0 && flow.IBOUND[n + row] == 0) ||
           (w.diagonal != 0 && flow.IBOUND[n + column + row] == 0);
  }

  void changeInterpolation(int n) {
    units.write(units.LIST,
                "(/,' INTERPOLATION FOR HEAD OBS#',I5,', ID ',A,' CHANGED',' BECAUSE AT LEAST ONE',/,"
                "' NEIGHBORING CELL REQUIRED FOR INTERPOLATION IS DRY',' OR INACTIVE (OBS1BAS6HFM)')"_f,
                k + 1, name());
    interpolate([&](int columns, int rows) { return flow.IBOUND[n + columns + rows * grid.NCOL] != 0; });
    // Later changes of head that refer to this observation are omitted because of this flag.
    simulated.changed[k] = true;
  }

  // With those neighbours for which hasWater(columns, rows) holds.
  template <class HasWater>
  void interpolate(HasWater hasWater) {
    const int row = o.ROFF < 0 ? -1 : 1, column = o.COFF < 0 ? -1 : 1;
    const auto serves = [&](int columns, int rows) {
      // The test for the grid has to come first, since hasWater uses the position as an index.
      return grid.has(o.column + columns, o.row + rows, 1) && hasWater(columns, rows);
    };
    simulated.weights[k] = SOBS1BAS6HINTERP(o, {serves(column, 0), serves(0, row), serves(column, row)}, grid);
  }

  const Observations& obs;
  const HeadObservation& o;
  const int k;
  const Grid& grid;
  const Flow& flow;
  SimulatedValues& simulated;
  Units& units;
};

}  // namespace

void leaveOutLand(const Observations& obs, const FlowPackage& package, const Flow& flow, SimulatedValues& simulated,
                  Units& units) {
  // Writes the weights of each head anew. A call after the time steps have begun would undo
  // changed interpolations but leave their flags set.
  for (int k = 0; k < obs.NH; ++k) Head(obs, k, package.grid, flow, simulated, units).leaveOutLand(package);
}

void OBS1BAS6HFM(const Observations& obs, int step, const Grid& grid, const Flow& flow, SimulatedValues& simulated,
                 Units& units) {
  for (int k = 0; k < obs.NH; ++k) {
    const HeadObservation& o = obs.heads[k];
    const ObservationTime& when = obs.list[k].when;
    Head head(obs, k, grid, flow, simulated, units);
    // A weight of 0 means that the time step has no part in the observation. Otherwise the share
    // is added: weights of 0.75 and 0.25 with heads of 10 and 12 give 10.5. So each step may be
    // added only once.
    if (const double weight = when.weightOf(step)) {
      if (!simulated.omitted[k]) head.requireWater();
      simulated.OBSSIM[k] += weight * valueAt(o, simulated.weights[k], flow.HNEW, grid);
    }
    if (o.reference < 0) continue;
    // The reference stands before it in the list, so both values are complete here.
    if (step != std::max(when.lastStep(), obs.list[o.reference].when.lastStep())) continue;
    if (!simulated.omitted[k]) head.requireReference();
    // Done once, in the later of the two last steps. Heads of 23.2 and 25 give -1.8, comparable
    // with the measured change in HOBS.
    simulated.OBSSIM[k] -= simulated.OBSSIM[o.reference];
  }
  // The number is a running total, so the notice comes back in each later step once a head is
  // omitted. It only informs; nothing is stopped here.
  if (step == 0 || simulated.omittedHeads == 0) return;
  units.write(units.LIST,
              "(I6,' OF',I5,' OBSERVATIONS OMITTED.  EXECUTION ','STOPS IF NUMBER OF REMAINING',/,"
              "' OBSERVATIONS IS LESS THAN OR EQUAL TO NUMBER OF PARAMETERS')"_f,
              simulated.omittedHeads, obs.ND());
}

/*
 * Reads the flow observations that belong to one kind of boundary, in two stages. readFlowCounts()
 * takes the counts and records the file in the observations; readFlows() later goes through its
 * groups, each with its flows first and its cells or reaches after them, and then the covariance
 * matrix if there is one. Wrong input is collected along the way, and the run stops only at the
 * end of that second stage.
 */
#include <algorithm>
#include <cmath>

#include "obs/flows.h"
#include "obs/flowtexts.h"
#include "obs/inputerrors.h"
#include "obs/matrixtable.h"
#include "util/words.h"

void readFlowCounts(BoundaryKind boundary, int IN, Observations* obs, Space& space, Units& units) {
  const FlowInputTexts& texts = textsOf(boundary);
  const int IOUT = units.GLOBAL;
  units.write(IOUT, texts.banner, IN);
  if (!obs) return units.write(IOUT, texts.notListed);
  FlowFile file{.boundary = boundary, .IN = IN};
  Words record(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  // Negative counts are treated as 0.
  for (int* count : {&file.groups, &file.cells, &file.flows}) *count = std::max(record.integer(), 0);
  units.write(IOUT, texts.counts, file.groups, file.cells, file.flows);
  obs->flowFiles.push_back(file);
  space.X += obs->estimation.MAXITER + 1;
}

namespace {

class FlowReader {
 public:
  FlowReader(FlowFile& file, bool isOpen, Observations& obs, const Grid& grid, const Time& time, Units& units)
      : file(file), isOpen(isOpen), obs(obs), grid(grid), time(time), units(units), errors(units) {}

  void read() {
    int IOWTQ;
    units.readFree(file.IN, TOMULT, EVF, IOWTQ);
    file.IOWTQ = IOWTQ > 0;
    // Once set by one file, the flag stays set for the others.
    obs.weights.OBSFULLCOV |= file.IOWTQ;
    units.write(IOUT, texts.multipliers, EVF, TOMULT);
    file.OBSFIRST = obs.ND();
    for (int g = 0; g < file.groups; ++g) readGroup();
    file.count = obs.ND() - file.OBSFIRST;
    // Set back before the matrix is read, since readCovariance() looks at its sign afterwards to
    // decide on printing.
    obs.IPRN = 0;
    if (file.IOWTQ && file.flows > 0) readCovariance();
    if (!errors.any()) return;
    units.write(IOUT, texts.stop);
    errors.stop();
  }

 private:
  void readGroup() {
    int NQOB, NQCL;
    units.readFree(file.IN, NQOB, NQCL);
    obs.flowGroups.push_back({.boundary = file.boundary, .first = obs.ND(), .cells = {}});
    FlowGroup& group = obs.flowGroups.back();
    units.write(IOUT, texts.group, obs.flowGroups.size(), NQCL, NQOB);
    for (int n = 0; n < NQOB; ++n) readFlow();
    group.count = obs.ND() - group.first;
    const bool isStream = file.boundary == BoundaryKind::Stream;
    units.write(IOUT, "(/,A)"_f, isStream ? "     SEGMENT REACH    FACTOR" : "       LAYER  ROW  COLUMN    FACTOR");
    // The sign of NQCL is a switch and its size the count: -3 means three cells, each with the
    // factor 1 whatever the input says.
    for (long c = 0; c < std::abs(long{NQCL}); ++c)
      group.cells.push_back(isStream ? readReach(NQCL < 0) : readCell(NQCL < 0));
  }

  void readFlow() {
    constexpr std::string_view types[] = {"VARIANCE", "STD. DEV.", "COEF. VAR."};
    std::string OBSNAM(12, ' ');
    int IREFSP, STATFLAG, PLOTSYM;
    Real TOFFSET, FLWOBS, STATISTIC;
    units.readFree(file.IN, OBSNAM, IREFSP, TOFFSET, FLWOBS, STATISTIC, STATFLAG, PLOTSYM);
    // With a covariance matrix the statistic has no use: the weights come from the matrix, and no
    // variance is added here.
    if (file.IOWTQ) STATISTIC = 0;
    const int N = obs.ND() + 1;
    OBSNAM = padded(OBSNAM, 12);
    units.write(IOUT, texts.observation, N, OBSNAM, IREFSP, TOFFSET, FLWOBS, STATISTIC,
                padded(STATFLAG >= 0 && STATFLAG <= 2 ? types[STATFLAG] : "", 10), PLOTSYM);
    if (!file.IOWTQ) obs.weights.add(varianceOf(FLWOBS, STATISTIC, STATFLAG, N));
    const ObservationTime when = UOBSTI(OBSNAM, IREFSP, double{TOFFSET} * TOMULT, true, time, IOUT, units);
    addObservation({OBSNAM, FLWOBS, PLOTSYM, when}, obs);
    if (!isOpen) errors.add(texts.notOpen);
  }

  // STATFLAG 2 takes s as a part of the observed value: 0.1 at a flow of -50 gives a variance of
  // 25, times EVF. An observed 0 would make that 0, so it is reported by itself as well. The
  // negated test below also catches a variance that is not a number.
  double varianceOf(double observed, double s, int STATFLAG, int N) {
    if (STATFLAG == 2 && observed == 0) errors.add(texts.zero, N);
    const double variance = EVF * (STATFLAG < 1 ? s : STATFLAG == 2 ? s * observed * s * observed : s * s);
    if (!(variance > 0)) errors.add(texts.weight, N);
    return variance;
  }

  // The limits come before the cast, because a value outside the range of int has no defined
  // result there. 3e12 becomes 1e9, and 2.7 becomes 2.
  static int whole(Real v) { return static_cast<int>(std::clamp<double>(v, -1e9, 1e9)); }

  FlowGroup::Part readCell(bool allOfIt) {
    Real layer, row, column, factor;
    units.readFree(file.IN, layer, row, column, factor);
    const bool isConstantHead = file.boundary == BoundaryKind::ConstantHead;
    if (allOfIt || (isConstantHead && factor == 0)) factor = 1;
    units.write(IOUT, "(4X,F8.0,F6.0,F7.0,F9.2)"_f, layer, row, column, factor);
    const Place place{whole(layer), whole(row), whole(column)};
    // Only constant heads have their layer checked here. For the others a wrong layer shows up
    // when the cell is looked for in the list of its package.
    if (!grid.has(place.column, place.row, isConstantHead ? place.layer : 1)) errors.add(texts.cell);
    return {place, factor};
  }

  FlowGroup::Part readReach(bool allOfIt) {
    Real segment, reach, factor;
    units.readFree(file.IN, segment, reach, factor);
    if (allOfIt) factor = 1;
    units.write(IOUT, "(4X,F8.0,F6.0,F9.2)"_f, segment, reach, factor);
    // Segment and reach travel in the fields for layer and row, where the search in the stream
    // list expects them.
    return {{whole(segment), whole(reach), 0}, factor};
  }

  // The matrix is symmetric: what stands left of its diagonal is passed over.
  void readCovariance() {
    if (file.count != file.flows) {
      errors.add("(/,' A COVARIANCE MATRIX IS GIVEN FOR',I6,' FLOWS, BUT',I6,' WERE READ -- STOP EXECUTION')"_f,
                 file.flows, file.count);
      // The matrix is left unread, which does no harm to later input because read() stops the run
      // on this error.
      return;
    }
    const SquareMatrix covariance = readCovarianceMatrix(file.IN, file.count, EVF, obs, units);
    if (obs.IPRN >= 0) {
      units.write(IOUT, texts.covariance);
      UPRMATDAT(covariance, names(obs, file.OBSFIRST, file.count), obs.IPRN, IOUT, units);
    }
    obs.weights.add(covariance);
  }

  FlowFile& file;
  const bool isOpen;
  Observations& obs;
  const Grid& grid;
  const Time& time;
  Units& units;
  InputErrors errors;
  // These two are initialized from units and file, so they have to be declared after them.
  const int IOUT = units.GLOBAL;
  const FlowInputTexts& texts = textsOf(file.boundary);
  Real TOMULT = 1, EVF = 1;
};

}  // namespace

void readFlows(FlowFile& file, bool isOpen, Observations& obs, const Grid& grid, const Time& time, Units& units) {
  FlowReader(file, isOpen, obs, grid, time, units).read();
}

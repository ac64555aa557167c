/*
 * Gives chosen cells a flow or a head that follows a series of values in time. GWF1FHB1AL reads
 * the counts and auxiliary names, and GWF1FHB1RP reads the times and then the series of each cell,
 * marking head cells in IBOUND. At each time step GWF1FHB1AD works out the present values, which
 * have to be there before GWF1FHB1FM subtracts the flows from the right side and GWF1FHB1BD
 * reports them. Series lie cell after cell in one vector, so with n times those of cell c begin at
 * c × n.
 */
#include "stress/fhb.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "util/budgetrecords.h"
#include "util/lists.h"
#include "util/words.h"

namespace {

// What the listing says of the two kinds of cells.
struct KindTexts {
  std::string_view auxiliary;                           // names of auxiliary variables
  std::string_view cells, values, multiplied, heading;  // the block of cells and their values
  std::string_view auxiliaryCells;                      // that of an auxiliary variable
};
constexpr KindTexts flowTexts = {
    .auxiliary = " AUXILIARY VARIABLES FOR SPECIFIED-FLOW CELLS WILL",
    .cells = "CELL INDICIES AND SPECIFIED-FLOW RATES ", .values = ". RATES WILL", .multiplied = "BE MULTIPLIED BY",
    .heading = "            FLOW RATES",
    .auxiliaryCells = "FOR SPECIFIED-FLOW CELLS WILL BE READ ON UNIT",
};
constexpr KindTexts headTexts = {
    .auxiliary = " AUXILIARY VARIABLES FOR SPECIFIED-HEAD CELLS WILL",
    .cells = "CELL INDICIES AND SPECIFIED-HEAD VALUES ", .values = ". HEAD VALUES",
    .multiplied = "WILL BE MULTIPLIED BY",
    .heading = "           HEAD VALUES",
    .auxiliaryCells = "FOR SPECIFIED-HEAD CELLS WILL BE READ ON UNIT",
};

constexpr std::string_view BUDNAM = " SPECIFIED FLOWS";

// ---- First records of the file ----

void defineAuxiliary(Fhb::Kind& kind, const KindTexts& texts, int IN, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,I2,A,/,3X,'BE DEFINED BY FHB FOR USE BY OTHER PACKAGES.')"_f, kind.AUX.size(),
              texts.auxiliary);
  if (kind.AUX.empty()) return;
  units.write(IOUT, "(1X,'       NAME      WEIGHTING FACTOR',/,1X,32('-'))"_f);
  for (Fhb::Auxiliary& a : kind.AUX) {
    Words record(IN, IOUT, units);
    // Names are cut to 16 characters, the width at which they are listed.
    a.name = record.keyword().substr(0, 16);
    a.weight = record.real();
    units.write(IOUT, "(1X,A,F11.2)"_f, padded(a.name, 16), a.weight);
    // The weight is used later as a position within the time step, 0 at its start and 1 at its
    // end. Written this way the test also turns down a value that isn't a number.
    if (a.weight >= 0 && a.weight <= 1) continue;
    units.write(IOUT, "(' Aborting. Weights for Auxiliary variables cannot',/,"
                      "' be less than 0.0 or greater than 1.0.')"_f);
    USTOP();
  }
}

void announceSeries(const Fhb& fhb, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  // The code for the series takes at least one time for granted, as in times.front().
  if (fhb.NFHBTIME < 1) {
    units.write(IOUT, "(1X,'SIMULATION ABORTING.  NOT ENOUGH TIMES SPECIFIED FOR FHB1 PACKAGE.')"_f);
    USTOP();
  }
  if (fhb.NFHBTIME == 1)
    units.write(IOUT, "(' SPECIFIED FLOW AND HEAD VALUES WILL REMAIN CONSTANT FOR ENTIRE SIMULATION.')"_f);
  else
    units.write(IOUT, "(1X,'TOTAL OF',I5,' TIMES WILL BE USED TO DEFINE VARIATIONS IN FLOW AND HEAD.')"_f,
                fhb.NFHBTIME);
  units.write(IOUT, "(1X,'FLOW WILL BE SPECIFIED AT A TOTAL OF',I5,' CELLS.')"_f, fhb.flows.count);
  units.write(IOUT, "(1X,'HEAD WILL BE SPECIFIED AT A TOTAL OF',I5,' CELLS.')"_f, fhb.heads.count);

  // The flag matters only if no stress period is transient; GWF1FHB1AD makes the same choice when
  // it decides whether values stay constant.
  if (time.anyTransient())
    units.write(IOUT, "(1X,'FHB STEADY-STATE OPTION FLAG WILL BE IGNORED,',/,"
                      "1X,'AT LEAST ONE STRESS PERIOD IS TRANSIENT.')"_f);
  else if (fhb.IFHBSTEADY != 0)
    units.write(IOUT, "(1X,'FLOW, HEAD, AND AUX VARIABLES WILL BE INTERPOLATED',/,1X,'IN SIMULATIONS.')"_f);
  else
    units.write(IOUT, "(1X,'FLOW, HEAD, AND AUX VARIABLES AT TIME=0 WILL BE ',/,"
                      "1X,'USED IN STEADY-STATE SIMULATIONS.')"_f);

  units.flowUnits.insert(fhb.CBUNIT);
  if (fhb.CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE RECORDED ON UNIT',I3)"_f, fhb.CBUNIT);
  if (fhb.CBUNIT < 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE PRINTED WHEN ICBCFL NOT 0')"_f);
}

// These numbers go to the listing and the totals in `space` only; the vectors get their sizes
// elsewhere. It needs the final sizes of both AUX lists. Without head cells one integer is still
// counted for them: 2 flow cells alone give 4 × 2 + 1 = 9.
void countSpace(const Fhb& fhb, Space& space, Units& units) {
  const long n = fhb.NFHBTIME, F = fhb.flows.count, H = fhb.heads.count;
  const long XF = static_cast<long>(fhb.flows.AUX.size()), XH = static_cast<long>(fhb.heads.AUX.size());
  const long RX = Space::elements(n, (1 + XF) * F + (1 + XH) * H) + (XF + 2) * F + XH * H + n;
  const long IR = 4 * F + (H > 0 ? 4 * H : 1);
  space.RX += RX;
  space.IR += IR;
  units.write(units.LIST, "(1X,I8,' ELEMENTS IN RX ARRAY ARE USED FOR FHB1')"_f, RX);
  units.write(units.LIST, "(1X,I8,' ELEMENTS IN IR ARRAY ARE USED FOR FHB1')"_f, IR);
}

}  // namespace

// Returns null when there are no cells of either kind, so the caller has to be ready for that.
std::unique_ptr<Fhb> GWF1FHB1AL(int IN, const Time& time, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "('0FHB1 -- SPECIFIED FLOW PACKAGE, VERSION 1,12/3/96 INPUT READ FROM',I3)"_f, IN);
  auto fhb = std::make_unique<Fhb>();
  fhb->IN = IN;
  int NFHBAUXFLOW = 0, NFHBAUXHEAD = 0;
  units.readFree(IN, fhb->NFHBTIME, fhb->flows.count, fhb->heads.count, fhb->IFHBSTEADY, fhb->CBUNIT, NFHBAUXFLOW,
                 NFHBAUXHEAD);
  // Negative counts become 0 before they are cast to an unsigned size, where they would turn into
  // huge numbers.
  for (int* count : {&fhb->flows.count, &fhb->heads.count, &NFHBAUXFLOW, &NFHBAUXHEAD}) *count = std::max(*count, 0);
  if (fhb->flows.count == 0 && fhb->heads.count == 0) {
    units.write(IOUT, "(1X,'SPECIFIED FLOW AND HEAD BOUNDARY OPTION CANCELLED.',/,"
                      "1X,'NO BOUNDARY CELLS WERE SPECIFIED.')"_f);
    return nullptr;
  }
  announceSeries(*fhb, time, units);
  if (NFHBAUXFLOW > 5 || NFHBAUXHEAD > 5) {
    units.write(IOUT, "(' ABORTING. A MAXIMUM OF 5 AUXILIARY VARIABLES CAN BE DEFINED BY FHB.')"_f);
    USTOP();
  }
  fhb->flows.AUX.resize(static_cast<std::size_t>(NFHBAUXFLOW));
  fhb->heads.AUX.resize(static_cast<std::size_t>(NFHBAUXHEAD));
  // The records for flow cells come before those for head cells in the file, so the two calls
  // can't change places.
  defineAuxiliary(fhb->flows, flowTexts, IN, units);
  defineAuxiliary(fhb->heads, headTexts, IN, units);
  countSpace(*fhb, space, units);
  return fhb;
}

// ---- Series ----

namespace {

// What comes before each block of numbers.
struct Block {
  int unit = 0;  // where they stand
  // Multiplies each number of the block.
  Real factor = 0;
  // Above 0, the numbers are listed.
  int print = 0;
};
Block readBlock(const Fhb& fhb, Units& units) {
  Block b;
  units.readFree(fhb.IN, b.unit, b.factor, b.print);
  return b;
}

void readTimes(Fhb& fhb, Units& units) {
  const int IOUT = units.LIST, n = fhb.NFHBTIME;
  const Block block = readBlock(fhb, units);
  units.write(IOUT, "(1X,'TIMES FOR SPECIFIED-FLOW AND HEAD VALUES WILL BE READ ON UNIT',I4,' AND',/,"
                    "' MULTIPLIED BY',G12.4,'.')"_f, block.unit, block.factor);
  Zeros<Real>& times = fhb.FHBTIMES;
  times.resize(static_cast<std::size_t>(n));
  units.readFree(block.unit, std::span<Real>(times));
  for (Real& t : times) t *= block.factor;

  if (block.print > 0) {
    std::vector<int> numbers(times.size());
    for (int k = 0; k < n; ++k) numbers[static_cast<std::size_t>(k)] = k + 1;
    units.write(IOUT, "(1X,I5,' TIMES FOR SPECIFYING FLOWS AND HEADS:')"_f, n);
    units.write(IOUT, "(16X,I8,4I12)"_f, std::span<const int>(numbers));
    // A rule of 12 characters per time, at most 60 since a line holds five: 3 times give 36.
    units.write(IOUT, "(17X,A)"_f, std::string(static_cast<std::size_t>(std::min(12L * n, 60L)), '-'));
    units.write(IOUT, "(17X,5G12.4)"_f, std::span<const Real>(times));
  }
  // The times are tested after the multiplication. Equal neighbours are accepted: they make a span
  // without length, at which a series can jump.
  const bool fromZero = times.front() == 0, inOrder = std::is_sorted(times.begin(), times.end());
  if (!fromZero) units.write(IOUT, "(1X,'STARTING TIME FOR SPECIFIED FLOWS AND HEADS MUST BE ZERO. ABORTING.')"_f);
  if (!inOrder) units.write(IOUT, "(1X,'TIMES FOR SPECIFIED FLOWS MUST INCREASE.  ABORTING.')"_f);
  if (!fromZero || !inOrder) USTOP();
}

// The rule has 19 characters for the cell and IAUX and 12 for each value, at most 79 since a line
// holds five values.
void printSeriesHeading(std::string_view heading, int n, Units& units) {
  units.write(units.LIST, "(1X,'LAYER  ROW  COL IAUX  ',A,/,1X,A)"_f, heading,
              std::string(static_cast<std::size_t>(std::min(12L * n + 19, 79L)), '-'));
}

void printSeries(const Fhb::Cell& c, std::span<const Real> values, const Grid& grid, Units& units) {
  const Place p = grid.place(c.cell);
  units.write(units.LIST, "(1X,I4,3I5,5G12.4,:,/,(20X,5G12.4))"_f, p.layer, p.row, p.column, c.IAUX, values);
}

// The cells of a kind and their values. `take` is told of each cell and can leave it out of the listing.
template <class Take>
void readCells(const Fhb& fhb, Fhb::Kind& kind, const KindTexts& texts, const Grid& grid, Units& units, Take take) {
  const int IOUT = units.LIST;
  const Block block = readBlock(fhb, units);
  units.write(IOUT, "(1X,/,1X,A,'WILL BE READ ON UNIT',I4,A,/,1X,A,G12.4,'.')"_f, texts.cells, block.unit, texts.values,
              texts.multiplied, block.factor);
  if (block.print > 0) printSeriesHeading(texts.heading, fhb.NFHBTIME, units);
  std::vector<Real> values(fhb.FHBTIMES.size());
  for (int n = 0; n < kind.count; ++n) {
    Place p{};
    int IAUX = 0;
    units.readFree(block.unit, p.layer, p.row, p.column, IAUX, std::span<Real>(values));
    requireInGrid(p, grid, IOUT, units);
    for (Real& value : values) value *= block.factor;
    // The cell is stored before it is listed, because printSeries gets it from the end of the
    // list.
    kind.cells.push_back({grid.cell(p), IAUX, 0});
    kind.series.insert(kind.series.end(), values.begin(), values.end());
    // `take` stands first so that it is called for each cell, also when the block isn't listed:
    // for heads it changes IBOUND.
    if (take(p) && block.print > 0) printSeries(kind.cells.back(), values, grid, units);
  }
}

// Reads one block per variable, with the cells in the order in which readCells stored them. The
// lines carry no cell indices, so that order is all that ties a value to its cell.
void readAuxiliary(const Fhb& fhb, Fhb::Kind& kind, const KindTexts& texts, const Grid& grid, Units& units) {
  const std::size_t n = fhb.FHBTIMES.size();
  for (Fhb::Auxiliary& a : kind.AUX) {
    const Block block = readBlock(fhb, units);
    units.write(units.LIST, "(1X,/,1X,A,A,I4,'.',/,' VALUES WILL BE MULTIPLIED BY',G12.4,'.')"_f, padded(a.name, 16),
                texts.auxiliaryCells, block.unit, block.factor);
    if (block.print > 0) printSeriesHeading(a.name, fhb.NFHBTIME, units);
    a.now.resize(kind.cells.size());
    a.series.resize(kind.cells.size() * n);
    for (std::size_t c = 0; c < kind.cells.size(); ++c) {
      const std::span<Real> values(&a.series[c * n], n);
      units.readFree(block.unit, values);
      for (Real& value : values) value *= block.factor;
      if (block.print > 0) printSeries(kind.cells[c], values, grid, units);
    }
  }
}

}  // namespace

// The times come first, since their number says how many values each cell has. After that come
// flow cells, their auxiliary values, head cells and theirs, as the file has them.
void GWF1FHB1RP(Fhb& fhb, const Grid& grid, Cells<int>& IBOUND, Units& units) {
  readTimes(fhb, units);
  if (fhb.flows.count > 0) readCells(fhb, fhb.flows, flowTexts, grid, units, [](const Place&) { return true; });
  const auto lost = [&](const Fhb::Cell& c) { return IBOUND[c.cell] == 0; };
  warnOfLostWater(fhb.flows.cells, lost, "SPECIFIED FLOWS", "FLOW", grid, units);
  readAuxiliary(fhb, fhb.flows, flowTexts, grid, units);
  if (fhb.heads.count == 0) return;
  readCells(fhb, fhb.heads, headTexts, grid, units, [&](const Place& p) {
    int& status = IBOUND[grid.cell(p)];
    if (status == 0)
      units.write(units.LIST, "(1X,'SPECIFIED-HEAD VALUE IGNORED AT ROW',I5,', COLUMN',I5,', AND LAYER',I5,'.')"_f,
                  p.row, p.column, p.layer);
    // A negative status marks a head that is given. Only positive ones are turned, so a cell named
    // twice stays negative.
    if (status > 0) status = -status;
    // A no-flow cell is left out of the listing, but its series is kept, and GWF1FHB1AD still
    // works out a head for it.
    return status != 0;
  });
  readAuxiliary(fhb, fhb.heads, headTexts, grid, units);
}

// ---- Time steps ----

namespace {

// The spans between the times of all series. A span has the number of the time at its end, from 1. The last one goes on
// beyond the series, and one without a length has the value of its end.
struct Spans {
  const Zeros<Real>& times;

  // The end T of a time step, or the given time when T misses that by rounding only.
  double given(double T, double DELT) const {
    constexpr double epsilon = std::numeric_limits<Real>::epsilon();
    // How far T may miss a given time: a small part of the step, or a few roundings of T itself
    // when T is large against the step.
    double nearest = T, distance = std::max(std::sqrt(epsilon) * DELT, 2 * epsilon * T);
    const auto after = std::lower_bound(times.begin(), times.end(), T);
    // Looks at the time before T and the one at or after it. The distance shrinks with each match,
    // so the nearer one wins.
    for (auto t = after == times.begin() ? after : after - 1; t != times.end() && t <= after; ++t)
      if (std::abs(*t - T) <= distance) nearest = *t, distance = std::abs(*t - T);
    return nearest;
  }
  // At a given time this takes the span that ends there and beginningAt the one that starts there.
  // With times 0, 10 and 20, T = 10 is in span 1 here and in span 2 there.
  int endingAt(double T) const { return inside(std::lower_bound(times.begin(), times.end(), T)); }
  int beginningAt(double T) const { return inside(std::upper_bound(times.begin(), times.end(), T)); }
  double value(const Real* q, int i, double T) const {
    const double start = times[i - 1], length = times[i] - start;
    // Past the last time the line of the last span is continued: values 4 at 10 and 6 at 20 give 7
    // at 25. Without a length the division is avoided.
    return length > 0 ? std::lerp(q[i - 1], q[i], (T - start) / length) : double{q[i]};
  }
  // From T1 in the span `first` to T2 in the span `last`.
  double mean(const Real* q, int first, double T1, int last, double T2) const {
    // Within one span the series is straight, so the mean of its two ends is exact. `first` can
    // exceed `last` when a step without length falls on a given time, and this branch then avoids
    // dividing by 0.
    if (first >= last) return (value(q, last, T1) + value(q, last, T2)) / 2;
    double area = 0;
    // Sums the area under each span's part of the step. With times 0, 10, 20 and values 0, 10, 10,
    // a step from 5 to 15 has 5 × 7.5 + 5 × 10 = 87.5, so the mean is 8.75.
    for (int i = first; i <= last; ++i) {
      const double start = i == first ? T1 : times[i - 1], end = i == last ? T2 : times[i];
      area += (end - start) * (value(q, i, start) + value(q, i, end)) / 2;
    }
    return area / (T2 - T1);
  }

 private:
  int inside(Zeros<Real>::const_iterator end) const {
    const int last = static_cast<int>(times.size()) - 1;
    // Keeps the number within 1 and the last span. A single time has no span at all, yet this
    // gives 1, so value and mean must not be called then; GWF1FHB1AD uses its `constant` case
    // instead.
    return std::max(1, std::min(static_cast<int>(end - times.begin()), last));
  }
};

// A no-flow cell shows the head, too, but once it has become wet its head is its own.
void holdHead(Fhb::Cell& c, double head, Flow& flow) {
  c.value = head;
  if (flow.IBOUND[c.cell] <= 0) flow.HNEW[c.cell] = head;
  // With a given head the old head is set as well, so that the head doesn't change within the
  // step.
  if (flow.IBOUND[c.cell] < 0) flow.HOLD[c.cell] = head;
}

}  // namespace

// Sets the values for the time step that begins: the mean over the step for flows, the value at
// its end for heads, and the value at the weighted moment for auxiliary variables. If constant,
// the first value of a series serves throughout.
void GWF1FHB1AD(Fhb& fhb, const Time& time, Flow& flow) {
  const std::size_t n = fhb.FHBTIMES.size();
  const bool constant = n == 1 || (!time.anyTransient() && fhb.IFHBSTEADY == 0);
  const Spans spans{fhb.FHBTIMES};
  const double start = time.endOf(time.KSTP - 1), end = time.endOf(time.KSTP);
  // Rounding is taken out before the spans are chosen. Otherwise a step that ends a hair beyond a
  // given time would fall into the next span and, at a jump, get the wrong value.
  const double T1 = spans.given(start, end - start), T2 = spans.given(end, end - start);
  // With times 0, 10, 10, 20 a step ending at 10 uses span 1 and the value before the jump, while
  // one beginning at 10 uses span 3 and the value after it.
  const int first = spans.beginningAt(T1), last = spans.endingAt(T2);
  const auto valueAt = [&](const Real* q, int i, double T) { return constant ? double{*q} : spans.value(q, i, T); };

  for (std::size_t c = 0; c < fhb.flows.cells.size(); ++c) {
    const Real* q = &fhb.flows.series[c * n];
    fhb.flows.cells[c].value = constant ? *q : spans.mean(q, first, T1, last, T2);
  }
  for (std::size_t c = 0; c < fhb.heads.cells.size(); ++c)
    holdHead(fhb.heads.cells[c], valueAt(&fhb.heads.series[c * n], last, T2), flow);
  for (Fhb::Kind* kind : {&fhb.flows, &fhb.heads})
    for (Fhb::Auxiliary& a : kind->AUX) {
      // For a step from 10 to 20 a weight of 0.25 means the time 12.5.
      const double T = std::lerp(T1, T2, double{a.weight});
      // Weight 1 is the end of the step, so at a jump it takes the value before it, as the heads
      // do. Smaller weights look forward from T.
      const int i = a.weight < 1 ? spans.beginningAt(T) : spans.endingAt(T);
      for (std::size_t c = 0; c < a.now.size(); ++c) a.now[c] = valueAt(&a.series[c * n], i, T);
    }
}

void GWF1FHB1FM(const Fhb& fhb, Flow& flow) {
  // A positive value is water coming in, and inflow is subtracted from the right side. Cells
  // without a variable head take no part.
  for (const Fhb::Cell& c : fhb.flows.cells)
    if (flow.IBOUND[c.cell] > 0) flow.RIGHTSIDE[c.cell] -= c.value;
}

// ---- Budget ----

namespace {

void printFlow(int number, const Place& p, Real rate, const Time& time, Units& units) {
  units.write(units.LIST, "('0',A,'   PERIOD',I3,'   STEP',I3,' SEQ NO',I4,'   LAYER',I3,'   ROW ',I4,'   COL',I4,"
                          "'   RATE',G15.7)"_f, BUDNAM, time.KPER, time.KSTP, number, p.layer, p.row, p.column, rate);
}

}  // namespace

// Covers the flow cells only; cells with a given head get no record here.
void GWF1FHB1BD(const Fhb& fhb, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  const FlowOutput output(fhb.CBUNIT, budget.saving);
  OutsideWater water{"FHB", BUDNAM};
  for (const Fhb::Auxiliary& a : fhb.flows.AUX) water.AUXNAMES.push_back(a.name);
  for (std::size_t n = 0; n < fhb.flows.cells.size(); ++n) {
    const Fhb::Cell& c = fhb.flows.cells[n];
    const bool active = flow.IBOUND[c.cell] > 0;
    // Inactive cells keep their record with a flow of 0. Leaving them out would change the number
    // of records from step to step.
    water.flows.push_back({.cell = c.cell, .flow = active ? c.value : 0});
    // Each flow is followed by one value per auxiliary name, in the order of AUXNAMES.
    for (const Fhb::Auxiliary& a : fhb.flows.AUX) water.values.push_back(a.now[n]);
    if (output.print && active) printFlow(static_cast<int>(n) + 1, grid.place(c.cell), c.value, time, units);
  }
  if (output.saveList) saveList(water, fhb.CBUNIT, grid, time, units);
  if (output.saveArray && !water.flows.empty()) saveByCell(water, fhb.CBUNIT, grid, time, units);
  // Moved last, because both saves still read the water.
  budget.add(std::move(water), time.DELT);
}

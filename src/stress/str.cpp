#include "stress/str.h"

#include <algorithm>
#include <cmath>

#include "flow/easing.h"

namespace {

constexpr ListTexts texts = {
    .package = "STR", .PARTYP = "STR",
    .BUDNAM = "  STREAM LEAKAGE",
    .MXACTNAME = "MXACTS", .maximum = " ACTIVE STREAM NODES AT ONE TIME",
    .parameters = " Stream parameters",
    .reusing = "REUSING STREAM NODES FROM LAST STRESS PERIOD",
    .tooMany = "THE NUMBER OF ACTIVE STREAM CELLS (",
};

void countSpace(const Str& str, Space& space, Units& units) {
  const long slots = str.MXLIST(), segments = str.NSTRSEG;
  const long RX = 11 * slots + segments, IR = 5 * slots + segments * str.NSTRTRIB + 2 * segments;
  space.RX += RX;
  space.IR += IR;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED FOR STREAMS')"_f, RX);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED FOR STREAMS')"_f, IR);
}

}  // namespace

std::unique_ptr<Str> GWF1STR6AL(int IN, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'STRM -- STREAM PACKAGE, VERSION 6, 6/98 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto str = std::make_unique<Str>(texts, IN, false);
  std::string line = UREADCOMMENT(IN, IOUT, units);
  const ListCounts counts = UPARLSTCOUNT(line, IN, IOUT, units);
  str->NLISTPAR = counts.NP;
  str->NPARENTRIES = counts.MXL;
  int ISTRDIV, ISTRSTAGE;
  units.backspace(IN);
  units.read(IN, "(5I10,F10.0,2I10)"_f, str->MXACT, str->NSTRSEG, str->NSTRTRIB, ISTRDIV, ISTRSTAGE, str->STRMANNING,
             str->CBUNIT, str->OUTUNIT);
  for (int* count : {&str->MXACT, &str->NSTRSEG, &str->NSTRTRIB}) *count = std::max(*count, 0);
  requireMaximum(*str, units);
  str->ISTRDIV = ISTRDIV > 0;
  str->ISTRSTAGE = ISTRSTAGE > 0;

  units.write(IOUT, "(1X,'MAXIMUM OF ',I6,A,/,1X,'NUMBER OF STREAM SEGMENTS IS ',I6,/,"
                    "1X,'NUMBER OF STREAM TRIBUTARIES IS ',I6)"_f,
              str->MXACT, texts.maximum, str->NSTRSEG, str->NSTRTRIB);
  if (str->ISTRDIV) units.write(IOUT, "(1X,'DIVERSIONS FROM STREAMS HAVE BEEN SPECIFIED')"_f);
  if (str->ISTRSTAGE) {
    const std::string constant = formatText("(F11.4)"_f, str->STRMANNING);  // feet and days need the first column, too
    units.write(IOUT, "(1X,'STREAM STAGES WILL BE CALCULATED USING A CONSTANT OF ',A)"_f,
                constant.substr(constant.starts_with(' ')));
  }
  units.flowUnits.insert(str->CBUNIT);
  if (str->CBUNIT > 0) units.flowUnits.insert(str->OUTUNIT);
  if (str->CBUNIT > 0)
    units.write(IOUT, "(1X,'CELL BUDGETS WILL BE SAVED ON UNITS ',I4,' AND ',I4)"_f, str->CBUNIT, str->OUTUNIT);
  if (str->ISTRSTAGE && !(str->STRMANNING > 0)) {
    units.write(IOUT, "(1X,'ERROR: THE CONSTANT FOR STREAM STAGES MUST BE ABOVE 0')"_f);
    USTOP();
  }
  if (std::max(str->NSTRSEG, str->NSTRTRIB) > 99999) {  // their numbers have 5 columns in the file
    units.write(IOUT, "(1X,'ERROR: THERE CANNOT BE MORE THAN 99999 STREAM SEGMENTS OR TRIBUTARIES')"_f);
    USTOP();
  }
  countSpace(*str, space, units);
  return str;
}

// ---- Reaches ----

namespace {

void printReachHeading(int IOUT, Units& units) {
  units.write(IOUT, "(/,4X,'LAYER   ROW    COL    SEGMENT   REACH   STREAMFLOW',6X,"
                    "'STREAM    STREAMBED     STREAMBED BOT  STREAMBED TOP',/,"
                    "27X,'NUMBER   NUMBER                   STAGE   CONDUCTANCE',6X,'ELEVATION      ELEVATION',/,"
                    "3X,110('-'))"_f);
}

void printReach(const StreamReach& r, const Place& p, int IOUT, Units& units) {
  units.write(IOUT, "(2X,I6,2I7,2I9,7X,G11.4,G12.4,G11.4,4X,2G13.4)"_f, p.layer, p.row, p.column, r.segment, r.number,
              r.flow, r.stage, r.conductance, r.bottom, r.top);
}

// Segments that the input names must be among the NSTRSEG there are.
void requireSegment(int segment, std::string_view what, const Str& str, int IOUT, Units& units) {
  if (segment >= 1 && segment <= str.NSTRSEG) return;
  units.write(IOUT, "(1X,'ERROR: ',A,' SEGMENT',I6,' IS NOT AMONG THE',I6,' STREAM SEGMENTS')"_f, what, segment,
              str.NSTRSEG);
  USTOP();
}

void SGWF1STR6READLIST(const Str& str, std::vector<StreamReach>& reaches, int count, int IOUT, bool print,
                       const Grid& grid, Units& units) {
  if (print) printReachHeading(IOUT, units);
  for (int n = 0; n < count; ++n) {
    Place p;
    StreamReach r{};
    units.read(str.IN, "(5I5,F15.0,4F10.0)"_f, p.layer, p.row, p.column, r.segment, r.number, r.flow, r.stage,
               r.conductance, r.bottom, r.top);
    if (print) printReach(r, p, IOUT, units);
    requireInGrid(p, grid, IOUT, units);
    requireSegment(r.segment, "STREAM", str, IOUT, units);
    r.cell = grid.cell(p);
    reaches.push_back(r);
  }
}

}  // namespace

void GWF1STR6RPPA(Str& str, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(str, ITERP, parameters, units, [&](int count, bool print) {
    SGWF1STR6READLIST(str, str.defined, count, units.GLOBAL, print, grid, units);
  });
}

// ---- Stress periods ----

namespace {

// Adds the reaches of the parameter that the next record names.
void activateReaches(Str& str, bool print, const Grid& grid, Parameters& parameters, Units& units) {
  const ActiveEntries named = UPARLSTLOC(texts.PARTYP, texts.package, str.IN, units.LIST, parameters, units);
  requireRoom(str, static_cast<int>(str.active.size()) + named.last - named.first + 1, units);
  if (print && str.active.empty()) printReachHeading(units.LIST, units);
  for (int n = named.first; n <= named.last; ++n) {
    StreamReach r = str.defined[n - str.PARBEG()];
    r.conductance *= named.B;
    if (print) printReach(r, grid.place(r.cell), units.LIST, units);
    str.active.push_back(r);
    str.named.push_back(n - str.PARBEG());
  }
}

void readChannels(Str& str, bool print, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  if (print)
    units.write(IOUT, "(/,4X,'LAYER',3X,'ROW',4X,'COL    SEGMENT',3X,'REACH',8X,'STREAM',13X,'STREAM',10X,'ROUGH',/,"
                      "27X,'NUMBER',3X,'NUMBER',8X,'WIDTH',14X,'SLOPE',10X,'COEF.',/,3X,110('-'))"_f);
  for (StreamReach& r : str.active) {
    units.read(str.IN, "(3F10.0)"_f, r.width, r.slope, r.roughness);
    const Place p = grid.place(r.cell);
    if (print)
      units.write(IOUT, "(2X,I6,2I7,2I9,7X,G12.4,4X,G13.4,4X,G12.4)"_f, p.layer, p.row, p.column, r.segment, r.number,
                  r.width, r.slope, r.roughness);
    if (r.width > 0 && r.slope > 0 && r.roughness >= 0) continue;
    units.write(IOUT, "(1X,'ERROR: WIDTH AND SLOPE OF A STREAM MUST BE ABOVE 0, ITS ROUGHNESS NOT BELOW 0: SEGMENT',I6,"
                      "', REACH',I6)"_f, r.segment, r.number);
    USTOP();
  }
}

void readTributaries(Str& str, bool print, Units& units) {
  const int IOUT = units.LIST;
  if (print)
    units.write(IOUT, "(/,30X,'MAXIMUM NUMBER OF TRIBUTARY STREAMS IS ',I6,/,/,/,"
                      "21X,'STREAM SEGMENT',15X,'TRIBUTARY STREAM SEGMENT NUMBERS')"_f, str.NSTRTRIB);
  std::vector<int> numbers(static_cast<std::size_t>(str.NSTRTRIB));
  for (int s = 1; s <= str.NSTRSEG; ++s) {
    units.read(str.IN, "(10I5)"_f, std::span<int>(numbers));
    if (print) units.write(IOUT, "(19X,I6,20X,10I5,:,/,(45X,10I5))"_f, s, std::span<const int>(numbers));
    for (int t : numbers) {
      if (t == 0) continue;
      requireSegment(t, "TRIBUTARY", str, IOUT, units);
      str.segments[s].tributaries.push_back(t);
    }
  }
}

void readDiversions(Str& str, bool print, Units& units) {
  const int IOUT = units.LIST;
  if (print) units.write(IOUT, "(/,10X,'DIVERSION SEGMENT NUMBER',10X,'UPSTREAM SEGMENT NUMBER')"_f);
  for (int s = 1; s <= str.NSTRSEG; ++s) {
    int source;
    units.read(str.IN, "(I10)"_f, source);
    if (print) units.write(IOUT, "(19X,I6,27X,I6)"_f, s, source);
    if (source == 0) continue;
    requireSegment(source, "UPSTREAM", str, IOUT, units);
    if (str.segments[s].first < 0 || str.segments[source].first < 0) continue;
    str.segments[s].source = source;
    str.segments[source].diversions.push_back(s);
  }
}

[[noreturn]] void refuseSegment(int segment, std::string_view why, Units& units) {
  units.write(units.LIST, "(1X,'ERROR: STREAM SEGMENT',I6,A)"_f, segment, why);
  USTOP();
}

// Where in the list each segment has its reaches.
void findSegments(Str& str, Units& units) {
  str.segments = Numbered<Str::Segment>(str.NSTRSEG);
  for (int n = 0; n < static_cast<int>(str.active.size()); ++n) {
    const StreamReach& r = str.active[n];
    Str::Segment& s = str.segments[r.segment];
    if (n > 0 && r.number != 1 && str.active[n - 1].segment == r.segment) {
      s.last = n;
      continue;
    }
    if (r.number != 1) refuseSegment(r.segment, " DOES NOT BEGIN WITH REACH 1", units);
    if (s.first >= 0) refuseSegment(r.segment, " IS LISTED TWICE", units);
    s.first = s.last = n;
  }
}

// Puts the segments that have reaches in the order in which water runs: each behind those that feed it.
void orderSegments(Str& str, Units& units) {
  Numbered<std::vector<int>> feeds(str.NSTRSEG);
  Numbered<int> feeders(str.NSTRSEG);  // how many of them have no place in the order yet
  for (int n = 1; n <= str.NSTRSEG; ++n) {
    const Str::Segment& s = str.segments[n];
    if (s.first < 0) continue;
    const auto feed = [&](int from) {
      if (str.segments[from].first < 0) return;
      feeds[from].push_back(n);
      ++feeders[n];
    };
    if (str.active[s.first].flow < 0) std::for_each(s.tributaries.begin(), s.tributaries.end(), feed);
    else if (s.source > 0) feed(s.source);
    if (feeders[n] == 0) str.order.push_back(n);
  }
  for (std::size_t k = 0; k < str.order.size(); ++k)
    for (int n : feeds[str.order[k]])
      if (--feeders[n] == 0) str.order.push_back(n);
  for (int n = 1; n <= str.NSTRSEG; ++n)
    if (feeders[n] > 0) refuseSegment(n, " GETS WATER THAT RUNS IN A CIRCLE", units);
}

// Nobody divides the water of a tributary between those that name it.
void warnOfSharedTributaries(const Str& str, Units& units) {
  Numbered<int> receivers(str.NSTRSEG);
  for (int n : str.order) {
    const Str::Segment& s = str.segments[n];
    if (str.active[s.first].flow >= 0) continue;
    for (int t : s.tributaries)
      if (++receivers[t] == 2)
        units.warn(units.LIST, "('STREAM SEGMENT',I6,' IS A TRIBUTARY MORE THAN ONCE:',/,"
                               "' EACH TIME ALL OF ITS WATER COUNTS')"_f, t);
  }
}

}  // namespace

void GWF1STR6RPSS(Str& str, const Grid& grid, Parameters& parameters, Units& units) {
  if (str.MXLIST() < 1) return;
  int ITMP, ISTRNOPRINT, ISTRNOTABLE;
  units.read(str.IN, "(3I10)"_f, ITMP, ISTRNOPRINT, ISTRNOTABLE);
  const bool print = ISTRNOPRINT == 0, named = str.NLISTPAR > 0;
  str.ISTRNOTABLE = ISTRNOTABLE > 0;
  if (ITMP < 0 && !named) {
    units.write(units.LIST, "(1X,/,1X,A)"_f, texts.reusing);
    return;
  }

  str.active.clear();
  str.segments = {};
  str.named.clear();
  str.order.clear();
  if (named) {
    parameters.deactivate(texts.PARTYP);
    for (int n = 0; n < ITMP; ++n) activateReaches(str, print, grid, parameters, units);
  } else {
    requireRoom(str, ITMP, units);
    SGWF1STR6READLIST(str, str.active, ITMP, units.LIST, print, grid, units);
  }
  units.write(units.LIST, "(1X,/,1X,I6,' STREAM REACHES')"_f, str.active.size());
  if (str.active.empty()) return;
  findSegments(str, units);
  if (str.ISTRSTAGE) readChannels(str, print, grid, units);
  if (str.NSTRTRIB > 0) readTributaries(str, print, units);
  if (str.ISTRDIV) readDiversions(str, print, units);
  orderSegments(str, units);
  warnOfSharedTributaries(str, units);
}

// ---- Routing ----

namespace {

double inflow(const Str& str, const Str::Segment& s) {
  const double flow = str.active[s.first].flow;
  if (flow >= 0) return s.source > 0 ? s.diverted : flow;
  double sum = 0;
  for (int t : s.tributaries) sum += str.segments[t].outflow;
  return sum;
}

// A flow that is a smaller part than this of what its segment has carried is a remainder of rounding.
constexpr double negligible = sizeof(Real) == 8 ? 1e-12 : 1e-5;

double wantedBy(const Str& str, const Str::Segment& diversion) {
  return std::max<double>(str.active[diversion.first].flow, 0);
}

// Serves the diversions at the lower end of a segment, one after another. One that wants more than is left is refused:
// it gets nothing, and the water goes on. decide(diversion, tooMuch) has the last word.
template <class Decide>
void divert(Str& str, Str::Segment& from, double rounding, Decide decide) {
  from.given = 0;
  for (int n : from.diversions) {
    Str::Segment& to = str.segments[n];
    const double rest = from.outflow - wantedBy(str, to);
    decide(to, rest < -rounding);
    to.diverted = to.refused ? 0 : rest > rounding ? wantedBy(str, to) : from.outflow;
    from.outflow -= to.diverted;
    from.given += to.diverted;
  }
  str.active[from.last].outflow = from.outflow;
}

// The depth y of a reach into which Q flows. Its bed has the conductance C to the head h, and diversions take D at its
// lower end. Manning's equation for a wide channel holds for the mean flow, k y^(5/3):
//   2 k y^(5/3) = Q + outflow − D,  outflow = Q − C (top + y − h)
// With the outflow that was routed last the heads could come to rest before the stages do.
double depth(const StreamReach& r, double Q, double C, double h, double D, double STRMANNING) {
  const double k = STRMANNING * r.width * std::sqrt(r.slope) / r.roughness;
  const auto depthOf = [&](double flow) { return flow > 0 ? std::pow(flow / k, 0.6) : 0; };
  const double gain = C * (std::max<double>(h, r.bottom) - r.top) - D;
  if (Q <= 0) return depthOf(gain / 2);  // an empty reach gains as if its stage were the top of the bed
  double y = depthOf(Q + gain / 2);
  for (double step = y; y > 0 && step > 1e-12 * y; y -= step) {  // Newton's method, from above
    const double root = std::cbrt(y), flow = k * y * root * root;
    step = (2 * flow + C * y - (2 * Q + gain)) / (10 * flow / (3 * y) + C);
  }
  return std::max(y, depthOf(Q / 2));  // no less than when nothing flows out
}

// A dry reach has its stage at the top of the bed. One that is wet and dry in turn gets there without a jump: its stage
// falls with the flow.
double stageOf(const StreamReach& r, double Q) {
  if (Q <= 0) return r.top;
  return r.drying.isEndless() ? std::min<double>(r.stage, r.top + Q / r.conductance) : r.stage;
}

// What a reach into which Q flows brings into its cell.
Inflow leakage(const StreamReach& r, double Q, double h) {
  const Inflow unlimited = throughBed(r.conductance, stageOf(r, Q), r.bottom, h);
  const double rate = unlimited.at(h);
  if (rate > Q) return {.rate = Q};    // all that there is
  if (rate == 0 && Q == 0) return {};  // a dry reach as high as the ground water neither gives nor takes
  return unlimited;
}

// Lets the water run down all segments and calls work(cell, leakage) for the cells with a variable head on its way.
template <class Decide, class Work>
void route(Str& str, const Flow& flow, Decide decide, Work work) {
  for (int n : str.order) {
    Str::Segment& s = str.segments[n];
    double Q = inflow(str, s), carried = Q;
    for (int k = s.first; k <= s.last; ++k) {
      StreamReach& r = str.active[k];
      const bool leaks = flow.IBOUND[r.cell] > 0;
      const double h = flow.HNEW[r.cell];
      if (str.ISTRSTAGE)
        r.stage = r.top + depth(r, Q, leaks ? r.conductance : 0, h, k == s.last ? s.expected : 0, str.STRMANNING);
      r.inflow = Q;
      r.leakage = 0;
      if (leaks) {
        const Inflow lost = leakage(r, Q, h);
        r.leakage = lost.at(h);
        Q -= lost.at(h);
        carried = std::max(carried, Q);
        if (Q <= negligible * carried) Q = 0;
        work(r.cell, lost);
      }
      r.outflow = Q;
    }
    s.outflow = Q;
    divert(str, s, negligible * carried, decide);
  }
}

}  // namespace

void GWF1STR6AD(Str& str) {
  for (StreamReach& r : str.active) r.drying.times = 0;
  for (Str::Segment& s : str.segments) s.refusal = {};
}

void GWF1STR6FM(Str& str, Flow& flow) {
  const auto add = [&](int cell, const Inflow& lost) { addInflow(lost, cell, flow); };
  route(str, flow, decide<Str::Segment>, add);
}

void learn(Str& str, const Flow& flow) {
  for (StreamReach& r : str.active) r.drying.learn(flow.IBOUND[r.cell] > 0 && r.inflow <= 0, leaps(flow));
  for (Str::Segment& s : str.segments) s.refusal.learn(s.refused), s.expected = s.given;
}

// ---- Budget ----

namespace {

// The heads belong to what the last iteration has decided about diversions.
void keepDecisions(const Str::Segment&, bool) {}

void noteSwings(const Str& str, int& NOTICECOUNT, Units& units) {
  for (int n = 1; n <= str.segments.size(); ++n) {
    const Str::Segment& s = str.segments[n];
    if (!s.refused || wantedBy(str, s) > str.segments[s.source].outflow) continue;
    noteRefusal(n, NOTICECOUNT, units);
  }
  for (const StreamReach& r : str.active) {
    if (r.inflow <= 0 || stageOf(r, r.inflow) == r.stage) continue;
    noteDrying(r.segment, r.number, NOTICECOUNT, units);
  }
}

void saveOutflows(const Str& str, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  Cells<Real> out = grid.cells<Real>();
  for (const StreamReach& r : str.active)
    if (flow.IBOUND[r.cell] > 0) out[r.cell] += r.outflow;
  UBUDSV("STREAM FLOW OUT ", str.OUTUNIT, out.all(), grid, time, units);
}

void printReaches(const Str& str, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,12X,'LAYER',6X,'ROW',5X,'COLUMN',5X,'STREAM',4X,'REACH',6X,'FLOW INTO',5X,'FLOW INTO',5X,"
                    "'FLOW OUT OF',A,/,42X,'NUMBER',4X,'NUMBER',4X,'STREAM REACH',4X,'AQUIFER',6X,"
                    "'STREAM REACH',A,/,/)"_f,
              str.ISTRSTAGE ? "     HEAD IN" : "", str.ISTRSTAGE ? "     STREAM" : "");
  for (const StreamReach& r : str.active) {
    const Place p = grid.place(r.cell);
    units.write(IOUT, "(6X,5I10,4X,G14.7,1X,G14.7,1X,G14.7,:,2X,F9.2)"_f, p.layer, p.row, p.column, r.segment, r.number,
                r.inflow, r.leakage, r.outflow, std::span<const Real>(&r.stage, str.ISTRSTAGE ? 1 : 0));
  }
}

}  // namespace

void GWF1STR6BD(Str& str, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, int& NOTICECOUNT,
                Units& units) {
  Rates rates;
  route(str, flow, keepDecisions, [&](int cell, const Inflow& lost) { rates.add(lost.at(flow.HNEW[cell])); });
  OutsideWater water{texts.package, texts.BUDNAM};
  for (const StreamReach& r : str.active)
    water.flows.push_back({.cell = r.cell, .flow = r.leakage, .side = Side::Upper, .follows = true});
  noteSwings(str, NOTICECOUNT, units);
  if (budget.saving.ICBCFL != 0 && str.CBUNIT > 0 && !str.active.empty())
    saveByCell(water, str.CBUNIT, grid, time, units);
  budget.add(std::move(water), rates, time.DELT);
  if (budget.saving.ICBCFL != 0 && str.OUTUNIT > 0) saveOutflows(str, grid, time, flow, units);
  if (budget.saving.ICBCFL > 0 && str.CBUNIT < 0 && !str.ISTRNOTABLE) printReaches(str, grid, units);
}

std::vector<FollowingReach> followingReaches(const Str& str, const Flow& flow) {
  std::vector<FollowingReach> all(str.active.size());
  for (const int n : str.order) {
    const Str::Segment& s = str.segments[n];
    for (int k = s.first; k <= s.last; ++k) {
      const StreamReach& r = str.active[k];
      if (flow.IBOUND[r.cell] <= 0) continue;
      const auto lost = [&](double Q, double h) {  // in double, whatever a Real is: differences are taken of it
        const double y = str.ISTRSTAGE ? depth(r, Q, r.conductance, h, k == s.last ? s.given : 0, str.STRMANNING) : 0;
        const double stage = Q <= 0 ? double{r.top} : str.ISTRSTAGE ? r.top + y : stageOf(r, Q);
        return std::min(throughBed(r.conductance, stage, r.bottom, h).at(h), Q);
      };
      FollowingReach& f = all[k];
      const double h = flow.HNEW[r.cell], Q = r.inflow, dQ = 1e-5 * std::max(Q, 1e-6), low = std::max(Q - dQ, 0.), dh = 1e-6;
      f.cell = r.cell;
      // The stage of an empty reach leaps when water comes: what it would lose then all seeps away.
      f.leakageByInflow = Q > 0 ? (lost(Q + dQ, h) - lost(low, h)) / (Q + dQ - low) : lost(Q, h) < 0 ? 0 : 1;
      f.leakageByHead = (lost(Q, h + dh) - lost(Q, h - dh)) / (2 * dh);
      f.outflowByInflow = 1 - f.leakageByInflow;
      f.outflowByHead = -f.leakageByHead;
      f.inMatrix = leakage(r, Q, h).slope;
    }
  }
  return all;
}

void SEN1STR6FM(const Str& str, const Parameters::Parameter& parameter, const Flow& flow, std::span<FollowingReach> reaches) {
  for (int n = 0; n < static_cast<int>(str.active.size()); ++n) {
    const StreamReach& r = str.active[n];
    double& own = reaches[n].own = 0;
    const int source = parameter.PARTYP == "STR" ? str.sourceOf(n, parameter) : -1;
    if (source < 0 || flow.IBOUND[r.cell] <= 0 || r.leakage >= r.inflow) continue;  // a better bed takes no more than all
    const double h = flow.HNEW[r.cell], stage = stageOf(r, r.inflow);
    const bool falls = !str.ISTRSTAGE && r.inflow > 0 && stage < r.stage;  // with a better bed, too
    own = throughBed(str.defined[source].conductance, falls ? double{r.top} : stage, r.bottom, h).at(h);
    if (str.ISTRSTAGE) own *= 1 - reaches[n].leakageByInflow / 2;  // the stage follows the mean of inflow and outflow
  }
}

void followDownstream(const Str& str, std::span<FollowingReach> reaches, std::span<const double> below) {
  Numbered<double> outflow(str.segments.size());
  for (const int n : str.order) {
    const Str::Segment& s = str.segments[n];
    double Q = 0;  // given flows and diversions stay
    if (str.active[s.first].flow < 0)
      for (const int t : s.tributaries) Q += outflow[t];
    for (int k = s.first; k <= s.last; ++k) Q = reaches[k].follow(Q, below[k]);
    outflow[n] = Q;
  }
}

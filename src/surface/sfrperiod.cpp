#include "surface/alongsegment.h"
#include "surface/sfrchecks.h"
#include "surface/sfrground.h"
#include "surface/sfrrecords.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

namespace {

[[noreturn]] void stopUndefined(Units& units) {
  units.write(units.LIST,
              "(1X,/,1X,' ***  STREAM SEGMENTS MUST BE DEFINED FOR FIRST STRESS PERIOD; CODE STOPPING ***')"_f);
  USTOP();
}

// Parameters that were in use are named again: what they brought counts no more.
void forgetParameters(Sfr& sfr, const Parameters& parameters) {
  for (const Parameters::Parameter& p : parameters.table) {
    if (!sameName(p.PARTYP, "SFR", 4) || p.PARINST <= 0) continue;
    for (int n = p.first; n <= p.last; ++n)
      sfr.segments[sfr.defined.at(static_cast<std::size_t>(n - sfr.NSS - 1)).NSEG].ISEGDEF = 0;
  }
}

// Reads what the file says of this stress period. False when it leaves the segments as they were.
bool readPeriod(Sfr& sfr, const Time& time, Parameters& parameters, Units& units) {
  const bool named = sfr.NSFRPAR > 0, first = time.KPER == 1, isRead = sfr.ISFROPT > 1 && first;
  int NPARACT = 0;
  if (isRead) sfr.NSEGREC = sfr.NSS;
  else if (named) units.readFree(sfr.IN, sfr.NSEGREC, sfr.INPRTFLG, sfr.OUTPRTFLG, NPARACT);
  else units.readFree(sfr.IN, sfr.NSEGREC, sfr.INPRTFLG, sfr.OUTPRTFLG);

  if (sfr.NSEGREC > sfr.NSS) {
    units.write(units.LIST, "(1X,/,1X,'CANNOT SPECIFY MORE THAN NSS STREAM SEGMENTS')"_f);
    USTOP();
  }
  if (first && (sfr.NSEGREC < 0 || (sfr.NSEGREC == 0 && !named))) stopUndefined(units);
  if (sfr.NSEGREC < 0) {
    if (named || !sfr.UZACTIVE)
      units.write(units.LIST, "(1X,/,1X,'REUSING STREAM SEGMENT DATA FROM LAST STRESS PERIOD')"_f);
    if (named) forgetParameters(sfr, parameters);
  } else if (!isRead) {
    for (Segment& s : sfr.segments) s.ISEGDEF = 0;
    readSegments(sfr, sfr.NSEGREC, time.KPER, units);
  }
  if (named) parameters.deactivate("SFR");
  for (int n = 0; n < NPARACT; ++n) SGWF1SFR2PARMOV(sfr, parameters, units);
  return sfr.NSEGREC > 0 || named;
}

// ---- The network ----

// The segment that a segment is a tributary of; 0 when its water leaves the streams.
int receiver(const Sfr& sfr, const Segment& s) {
  const bool joins = s.SEGOUTTO > 0 && s.SEGOUTTO <= sfr.NSS && sfr.segments[s.SEGOUTTO].SEGDIVFROM == 0;
  return joins ? s.SEGOUTTO : 0;
}

// Finds out who gets water from whom.
void linkSegments(Sfr& sfr, Units& units) {
  const auto warn = [&](int NSEG, std::string_view what, int other, std::string_view result) {
    units.warn(units.LIST, "('STREAM SEGMENT',I6,1X,A,' SEGMENT',I6,A)"_f, NSEG, what, other, result);
  };
  for (Segment& s : sfr.segments) s.tributaries.clear(), s.diversions.clear();
  for (const Segment& s : sfr.segments) {
    const int to = s.SEGOUTTO, from = s.SEGDIVFROM;
    if (const int n = receiver(sfr, s)) sfr.segments[n].tributaries.push_back(s.NSEG);
    else if (to > sfr.NSS) warn(s.NSEG, "FLOWS INTO", to, ", WHICH DOES NOT EXIST: ITS WATER LEAVES THE STREAMS");
    else if (to > 0) warn(s.NSEG, "FLOWS INTO", to, ", WHICH IS A DIVERSION: ITS WATER LEAVES THE STREAMS");
    if (from > sfr.NSS) warn(s.NSEG, "IS DIVERTED FROM", from, ", WHICH DOES NOT EXIST: IT GETS NO WATER");
    else if (from > 0) sfr.segments[from].diversions.push_back(s.NSEG);
    if (!sfr.lakes && (to < 0 || from < 0))
      units.warn(units.LIST, "('STREAM SEGMENT',I6,' IS JOINED WITH A LAKE, BUT THE RUN HAS NO LAKES (LAK)')"_f, s.NSEG);

    constexpr std::string_view numbers = ": WATER SHOULD RUN TO HIGHER NUMBERS";
    if (to > 0 && to <= s.NSEG) warn(s.NSEG, "FLOWS INTO", to, numbers);
    if (from >= s.NSEG) warn(s.NSEG, "IS DIVERTED FROM", from, numbers);
  }
}

// Puts the segments in the order in which water runs. Where it runs in a circle, it comes round an iteration late.
void orderSegments(Sfr& sfr) {
  Numbered<int> feeders(sfr.NSS);  // how many of them have no place in the order yet
  for (const Segment& s : sfr.segments) {
    feeders[s.NSEG] += static_cast<int>(s.tributaries.size());
    for (const int n : s.diversions) ++feeders[n];
  }
  sfr.order.clear();
  std::size_t passed = 0;
  const auto pass = [&](int n) {
    if (feeders[n] > 0 && --feeders[n] == 0) sfr.order.push_back(n);
  };
  const auto passAll = [&] {
    for (; passed < sfr.order.size(); ++passed) {
      const Segment& s = sfr.segments[sfr.order[passed]];
      if (const int n = receiver(sfr, s)) pass(n);
      for (const int n : s.diversions) pass(n);
    }
  };
  for (int n = 1; n <= sfr.NSS; ++n)
    if (feeders[n] == 0) sfr.order.push_back(n);
  passAll();
  for (int n = 1; n <= sfr.NSS; ++n) {
    if (feeders[n] == 0) continue;
    feeders[n] = 0;
    sfr.order.push_back(n);
    passAll();
  }
}

void printClasses(const Sfr& sfr, Units& units) {
  int headwaters = 0, diversions = 0;
  for (const Segment& s : sfr.segments) headwaters += s.headwater(), diversions += s.SEGDIVFROM != 0;
  units.write(units.LIST, "(1X,/,16X,'CLASSIFICATION & COUNT OF STREAM SEGMENTS BASED ON SOURCE OF INFLOW:',/,/,"
                          "16X,'HEADWATER     DIVERSION     RECEIVES TRIBUTARY FLOW',/,"
                          "16X,'---------     ---------    ------------------------',/,16X,I6,9X,I6,10X,I6)"_f,
              headwaters, diversions, sfr.NSS - headwaters - diversions);
}

// ---- What a segment says of its reaches ----

void layBed(Segment& s, const Sfr& sfr, const Grid& grid, Units& units) {
  double up = s.up.BEDTOP, down = s.down.BEDTOP;
  const bool deep = isBelowLand(sfr, s);
  if (deep) {
    const auto land = [&](const Reach& r) { return grid.top(1)[static_cast<std::size_t>(r.cell % grid.plane())]; };
    up = land(s.reaches.front()) - up;
    down = land(s.reaches.back()) - down;
  }
  alongSegment(s, [&](Reach& r, double part) {
    r.slope = (up - down) / s.length;
    r.top = between(up, down, part);
    r.K = between(s.up.BEDK, s.down.BEDK, part);
    r.thickness = between(s.up.BEDTHK, s.down.BEDTHK, part);
    if (!deep || r.slope >= 1e-7) return;
    units.write(units.LIST,
                "(1X,'SLOPE FOR SEGMENT AND REACH ',2(1X,I5),'IS LESS THAN 1.0E-07: SETTING SLOPE TO 1.0E-06 ')"_f,
                r.segment, r.number);
    r.slope = 1e-6;
  });
  if (deep) units.write(units.LIST, "(/)"_f);
}

void describeReaches(Segment& s, const Sfr& sfr, const Grid& grid, Units& units) {
  if (sfr.ISFROPT == 0 || sfr.ISFROPT >= 4) layBed(s, sfr, grid, units);
  else s.up.BEDTOP = s.reaches.front().top + 0.5 * s.reaches.front().length * s.reaches.front().slope;
  alongSegment(s, [&](Reach& r, double part) {
    r.WIDTH = between(s.up.WIDTH, s.down.WIDTH, part);
    r.DEPTH = between(s.up.DEPTH, s.down.DEPTH, part);
    r.stage = r.top + r.depth;
    if (r.thickness >= 1e-7) return;
    units.write(units.LIST,
                "(1X,/,1X,' *** WARNING *** STREAMBED THICKNESS',/,1X,'FOR SEGMENT ',I10,' REACH ',I10,' IS ',"
                "E10.4,' WHICH IS ZERO OR LESS. ',/,1X,' VALUE MUST BE GREATER THAN ZERO-- IT HAS BEEN RESET TO "
                "1.0')"_f,
                r.segment, &r - sfr.reaches.data() + 1, r.thickness);
    r.thickness = 1;
  });
}

}  // namespace

void GWF1SFR2RPSS(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow, Parameters& parameters,
                  Units& units) {
  if (readPeriod(sfr, time, parameters, units)) {
    checkSegments(sfr, time.KPER, units);
    linkSegments(sfr, units);
    orderSegments(sfr);
    printClasses(sfr, units);
    if (sfr.INPRTFLG < 1) printSegments(sfr, time.KPER, units);
    for (Segment& s : sfr.segments) describeReaches(s, sfr, grid, units);
    checkChannels(sfr, units);
  } else {
    for (Segment& s : sfr.segments)
      if (isBelowLand(sfr, s)) layBed(s, sfr, grid, units);
  }
  const bool turnsTransient = time.KPER > 1 && !time.steady() && time.SSFLAG[time.KPER - 1] != 0;
  if (sfr.UZACTIVE && (time.KPER == 1 || turnsTransient)) fillGround(sfr, grid, time, flow);
}

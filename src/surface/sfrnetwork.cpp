#include "surface/sfrground.h"
#include "surface/sfrrecords.h"
#include "util/lists.h"

using Reach = Sfr::Reach;

namespace {

// ---- The list of reaches ----

void printReachHeading(int ISFROPT, int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,3X,'STREAM NETWORK DESCRIPTION: ',/)"_f);
  switch (ISFROPT) {
    case 1:
      units.write(IOUT,
                  "(3X,'LAYER    ROW    COL   SEGMENT   REACH     LENGTH     STREAMBED     STREAMBED   STREAMBED',"
                  "'     STREAMBED',/,26X,'NUMBER   NUMBER    IN CELL    TOP ELEV.       SLOPE     THICKNESS',"
                  "'   HYDR. CONDUCT.',/,3X,105('-'))"_f);
      break;
    case 2:
      units.write(IOUT, "(3X,'LAYER  ROW   COL SEGMENT  REACH    LENGTH    STREAMBED   STREAMBED   STREAMBED   ',"
                        "'STREAMBED   SATURATED   INITIAL    RESIDUAL    BROOKS/COREY',/,"
                        "20X,'NUMBER  NUMBER   IN CELL    TOP ELEV.     SLOPE     THICKNESS    ',"
                        "'HYD. COND.  WAT.CONT.  WAT.CONT.   WAT.CONT.     EPSILON',/,3X,150('-'))"_f);
      break;
    case 3:
      units.write(IOUT,
                  "(3X,'LAYER  ROW   COL SEGMENT  REACH   LENGTH     STREAMBED   STREAMBED   STREAMBED  STREAMBED',"
                  "'    SATURATED    INITIAL    RESIDUAL  BROOKS/COREY  SAT. VERT.',/,"
                  "20X,'NUMBER  NUMBER  IN CELL     TOP ELEV.     SLOPE     THICKNESS  ',"
                  "'HYD. COND.   WAT.CONT.   WAT.CONT.   WAT.CONT.    EPSILON    HYD. COND.',/,3X,151('-'))"_f);
      break;
    default:
      units.write(IOUT, "(3X,'LAYER    ROW    COL   SEGMENT   REACH     LENGTH',/,26X,'NUMBER   NUMBER    IN CELL',/,"
                        "3X,50('-'))"_f);
  }
}

void printReach(const Reach& r, const Place& p, int ISFROPT, int IOUT, Units& units) {
  const Real bed[] = {r.length, r.top, r.slope, r.thickness, r.K};
  const double soil[] = {r.soil.BCEPS, r.soil.KS};
  switch (ISFROPT) {
    case 0:
      return units.write(IOUT, "(2X,I5,2I7,I8,I9,3X,1PE11.4)"_f, p.layer, p.row, p.column, r.segment, r.number,
                         r.length);
    case 1:
      return units.write(IOUT, "(2X,I6,2I7,I8,I9,3X,1PE11.4,4(2X,1PE11.4))"_f, p.layer, p.row, p.column, r.segment,
                         r.number, std::span<const Real>(bed));
    case 2:
    case 3:
      return units.write(IOUT, "(3(1X,I5),1X,I5,3X,I5,1X,5(1X,1PE11.4),3(1X,0PE11.4),2(1X,1PE11.4))"_f, p.layer, p.row,
                         p.column, r.segment, r.number, std::span<const Real>(bed), r.soil.THSAT, r.THINIT,
                         r.soil.THRES, std::span<const double>(soil, ISFROPT == 2 ? 1 : 2));
    default:
      return units.write(IOUT, "(3(1X,I5),1X,I5,3X,I5,1X,1PE11.4)"_f, p.layer, p.row, p.column, r.segment, r.number,
                         r.length);
  }
}

Reach readReach(const Sfr& sfr, const Grid& grid, Units& units) {
  constexpr std::size_t items[] = {1, 5, 8, 9, 1, 1};  // behind the reach number, by ISFROPT
  Place p;
  Reach r;
  Real x[9] = {};
  units.readFree(sfr.IN, p.layer, p.row, p.column, r.segment, r.number, std::span<Real>(x, items[sfr.ISFROPT]));
  requireInGrid(p, grid, units.LIST, units);
  r.cell = r.ground = grid.cell(p);
  r.length = x[0];
  r.top = x[1], r.slope = x[2], r.thickness = x[3], r.K = x[4];
  r.soil = {.THSAT = x[5], .BCEPS = x[7], .KS = x[8]};
  r.THINIT = x[6];
  return r;
}

void checkReach(const Reach& r, const Reach* before, const Sfr& sfr, Units& units) {
  const int IOUT = units.LIST;
  if (r.segment < 1 || r.segment > sfr.NSS) {
    units.write(IOUT, "(1X,' SEGMENT MUST BE GREATER THAN 0 AND LESS THAN NSS')"_f);
    USTOP();
  }
  const int segment = before ? before->segment : 0, number = before ? before->number : 0;
  if (r.segment != segment && r.segment != segment + 1) {
    units.write(IOUT, "(1X,' SEGMENTS MUST BE IN ORDER FROM 1 THROUGH NSS')"_f);
    USTOP();
  }
  if (r.number != (r.segment == segment ? number + 1 : 1)) {
    units.write(IOUT,
                "(1X,' EACH SEGMENT MUST START WITH REACH 1, AND',/,1X,' REACHES MUST BE NUMBERED CONSECUTIVELY')"_f);
    USTOP();
  }
  if (!(r.length > 0)) {
    units.write(IOUT, "(1X,'ERROR: LENGTH OF SEGMENT ',I7,' REACH ',I7,' MUST BE ABOVE 0')"_f, r.segment, r.number);
    USTOP();
  }
  if (sfr.ISFROPT >= 1 && sfr.ISFROPT <= 3 && !(r.slope > 0)) {
    units.write(IOUT, "(1X,'***ERROR***  SLOPE IS SPECIFIED LESS THAN OR EQUAL TO ZERO FOR SEGMENT ',I7,' REACH ',I7,/,"
                      "1X,'PROGRAM IS STOPPING')"_f, r.segment, r.number);
    USTOP();
  }
}

// Gives every segment its part of the list.
void makeSegments(Sfr& sfr, Units& units) {
  const int given = sfr.reaches.back().segment;
  if (given < sfr.NSS) {
    units.write(units.LIST, "(1X,'ERROR: SEGMENT',I6,' OF',I6,' HAS NO REACHES')"_f, given + 1, sfr.NSS);
    USTOP();
  }
  sfr.segments.resize(sfr.NSS);
  for (auto r = sfr.reaches.begin(); r != sfr.reaches.end();) {
    Sfr::Segment& s = sfr.segments[r->segment];
    const auto end =
        std::find_if(r, sfr.reaches.end(), [&](const Reach& other) { return other.segment != r->segment; });
    s.NSEG = r->segment;
    s.reaches = std::span(r, end);
    for (const Reach& reach : s.reaches) s.length += reach.length;
    r = end;
  }
}

void readNetwork(Sfr& sfr, const FlowPackage& flowPackage, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = flowPackage.grid;
  printReachHeading(sfr.ISFROPT, units.LIST, units);
  sfr.reaches.reserve(static_cast<std::size_t>(std::min(sfr.NSTRM, 100000)));  // the file may hold less than it says
  for (int n = 1; n <= sfr.NSTRM; ++n) {
    Reach r = readReach(sfr, grid, units);
    checkReach(r, sfr.reaches.empty() ? nullptr : &sfr.reaches.back(), sfr, units);
    if (sfr.UZACTIVE) {
      warnOfDeepWater(r, n, grid, flow, units);
      if (sfr.ISFROPT == 2 || sfr.ISFROPT == 4) GWF1SFR2CK(r, flowPackage, flow, units);
      if (sfr.ISFROPT <= 3) r.soil.THRES = residualContent(r, flowPackage, time, units);
    }
    printReach(r, grid.place(r.cell), sfr.ISFROPT, units.LIST, units);
    sfr.reaches.push_back(r);
  }
  makeSegments(sfr, units);
}

// ---- Warnings about cells ----

void warnOfCells(const Sfr& sfr, const Grid& grid, const Flow& flow, Units& units) {
  const int IOUT = units.LIST;
  int inactive = 0;
  for (const Reach& r : sfr.reaches) {
    const int IBOUND = flow.IBOUND[r.cell];
    const Place p = grid.place(r.cell);
    if (IBOUND == 0 && ++inactive == 1)
      units.write(IOUT,
                  "(1X,/,1X,'*** WARNING *** FIRST OCCURRENCE WHERE A STREAM REACH IS ASSIGNED TO AN INACTIVE CELL IS "
                  "SEGMENT ',I4,' REACH NO.',I4,/,1X,' IBOUND ARRAY VALUE IS ',I4,' AT LAYER ',I4,'; ROW ',I4,"
                  "'; COLUMN ',I4,'.')"_f,
                  r.segment, r.number, IBOUND, p.layer, p.row, p.column);
    if (IBOUND < 0)
      units.write(IOUT,
                  "(1X,/,1X,'*** WARNING *** STREAM SEGMENT ',I4,' REACH NO. ',I4,' IS CONNECTED TO A CONSTANT HEAD "
                  "CELL.',/,1X,'IBOUND ARRAY VALUE IS ',I4,' AT LAYER ',I4,'; ROW ',I4,'; COLUMN ',I4,'.',/,"
                  "1X,'NO STREAM LEAKAGE WILL BE ALLOWED-- SUGGEST REMOVING STREAM REACH FROM CELL OR CHANGE CELL TO "
                  "VARIABLE HEAD.')"_f,
                  r.segment, r.number, IBOUND, p.layer, p.row, p.column);
  }
  if (inactive == 1)
    units.write(IOUT, "(1X,/,1X,'*** WARNING *** ONLY 1 STREAM REACH WAS ASSIGNED TO A CELL WHERE THE IBOUND ARRAY WAS "
                      "ZERO.',/,1X,'PROGRAM SEARCHES FOR UPPERMOST ACTIVE CELL IN VERTICAL COLUMN,IF ALL CELLS ARE "
                      "INACTIVE, STREAM LEAKAGE WILL NOT BE ALLOWED. ')"_f);
  if (inactive > 1)
    units.write(IOUT,
                "(1X,/,1X,'*** WARNING *** A TOTAL OF ',I5,'STREAM REACHES WERE ASSIGNED TO CELLS WHERE THE IBOUND "
                "ARRAY WAS ZERO.',/,1X,'PROGRAM SEARCHES FOR UPPERMOST ACTIVE CELL IN VERTICAL COLUMN FOR ALL "
                "OCCURRENCES.',/,1X,'IF ALL CELLS IN A VERTICAL COLUMN ARE INACTIVE, STREAM LEAKAGE WILL NOT BE "
                "ALLOWED FOR ASSOCIATED STREAM REACH. ')"_f,
                inactive);
}

// ---- Parameters ----

void defineParameters(Sfr& sfr, int ITERP, Parameters& parameters, Units& units) {
  int LSTSUM = sfr.NSS + 1;  // numbers of records: those of the segments come first
  for (int n = 0; n < sfr.NSFRPAR; ++n) {
    Parameters::Parameter& p = UPARLSTRP("SFR", "SFR", LSTSUM, sfr.NSS + sfr.NPARSEG, ITERP, sfr.IN, units.LIST,
                                         parameters, units);
    for (int k = 1; k <= p.instances(); ++k) {
      if (p.NUMINST > 0) UINSRP(p, k, ITERP, sfr.IN, units.LIST, units);
      defineSegments(sfr, p.perInstance(), units);
      printDefinedSegments(sfr, p.perInstance(), units);
    }
  }
}

}  // namespace

void GWF1SFR2RPPA(Sfr& sfr, const FlowPackage& flowPackage, bool HUF, const Time& time, int ITERP, const Flow& flow,
                  Parameters& parameters, Units& units) {
  const Grid& grid = flowPackage.grid;
  if (HUF && sfr.ISFROPT > 1) {
    units.write(units.LIST, "(1X,/,1X,' ***ERROR***  HUF PACKAGE IS ACTIVE AND ISFROPT IS GREATER THAN 1 ',/,"
                            "1X,' PROGRAM IS STOPPING')"_f);
    USTOP();
  }
  readNetwork(sfr, flowPackage, time, flow, units);
  if (sfr.ISFROPT > 1) {  // unsaturated ground is described with the segments of the first stress period
    units.readFree(sfr.IN, sfr.NSEGREC, sfr.INPRTFLG, sfr.OUTPRTFLG);
    readSegments(sfr, sfr.NSS, 1, units);
  }
  if (sfr.UZACTIVE) describeGround(sfr, flowPackage, time, units);
  warnOfCells(sfr, grid, flow, units);
  defineParameters(sfr, ITERP, parameters, units);
  units.write(units.LIST, "(/)"_f);
}

void GWF1SFR2SEN(const Sfr& sfr, const Parameters& parameters, std::span<const int> IESTLIST, Units& units) {
  const int IOUT = units.GLOBAL;
  const auto isCurved = [](const Sfr::SegmentRecord& s) { return s.channel.ICALC > 1; };
  const bool curved = std::ranges::any_of(sfr.segments, isCurved) || std::ranges::any_of(sfr.defined, isCurved);
  if (curved)
    units.write(IOUT, "(1X,/,1X,'ERROR: The current version of the SFR Package is incompatible with the',/,"
                      "' Sensitivity Process when ICALC for any segment has a value other than 0 or 1',/,"
                      "' -- STOP EXECUTION (GWF1SFR2SEN)')"_f);
  const bool wanted =
      std::ranges::any_of(IESTLIST, [&](int i) { return sameName(parameters.table[i].PARTYP, "SFR", 4); });
  if (wanted)
    units.write(IOUT, "(1X,/,1X,'ERROR: The current version of AQUILEX-2000 does not support calculation of',/,"
                      "' sensitivities for parameters defined in the SFR Package',/,"
                      "' -- STOP EXECUTION (GWF1SFR2SEN)')"_f);
  if (curved || wanted) USTOP();
}

#include "surface/sfrrecords.h"

#include "util/words.h"

using Record = Sfr::SegmentRecord;
using End = Record::End;

namespace {

// ---- Headings, made of names that stand above one or two columns of 10 characters ----

std::string centered(std::string_view text, std::size_t width) {
  if (text.size() >= width) return std::string(text);
  return padded(std::string((width - text.size()) / 2, ' ') + std::string(text), width);
}

struct Heading {
  std::string first = "SEGMENT", second = "  NO.  ";
  void pair(std::string_view name, std::string_view one = "UPPER", std::string_view two = "LOWER") {
    first += centered(name, 20);
    second += centered(one, 10) + centered(two, 10);
  }
  void gap(std::size_t width) { first += std::string(width, ' '), second += std::string(width, ' '); }
};

Heading bedHeading(int ISFROPT, int KPER, bool parameter) {
  Heading h;
  if (ISFROPT == 0 || ISFROPT >= 4) {
    h.pair(parameter ? "BED HYD. COND. FACTOR" : "BED HYD. COND.");
    h.pair("BED THICKNESS");
    h.pair("ELEV.-TOP OF BED");
  }
  h.pair("WIDTH OF STREAM");
  h.pair("DEPTH OF STREAM");
  if (ISFROPT >= 1 && ISFROPT <= 3) h.gap(3);
  h.pair("STREAM ROUGHNESS", "CHANNEL", "BANK");
  if (ISFROPT < 4 || KPER > 1) return h;
  h.pair("SAT. WATER CONT.");
  h.pair("INT. WATER CONT.");
  h.pair("BROOKS/COREY EPS.");
  if (ISFROPT == 5) h.pair("UNSAT. HYD. COND.");
  return h;
}

// ---- Rows ----

// Values of both ends, one pair after another.
std::vector<Real> pairs(const Record& s, std::initializer_list<Real End::*> items) {
  std::vector<Real> values;
  for (Real End::*item : items) values.insert(values.end(), {s.up.*item, s.down.*item});
  return values;
}

void printFlows(const Record& s, double length, int IOUT, Units& units) {
  units.write(IOUT, "(1X,I6,1X,1P5E10.3,2X,I3,3X,I6,3X,I6,4X,I5)"_f, s.NSEG, length, s.QINFLOW, s.QRUNOFF, s.QETSTREAM,
              s.QPPTSTREAM, s.channel.ICALC, s.SEGOUTTO, s.SEGDIVFROM, s.IPRIOR);
}

void printBed(const Record& s, int ISFROPT, int KPER, int IOUT, Units& units) {
  const Channel& c = s.channel;
  const bool ground = ISFROPT >= 4 && (c.ICALC == 1 || c.ICALC == 2);
  if (ISFROPT >= 1 && ISFROPT <= 3) {
    switch (c.ICALC) {
      case 0:
        return units.write(IOUT, "(I6,1X,1P4E10.3)"_f, s.NSEG,
                           std::span<const Real>(pairs(s, {&End::WIDTH, &End::DEPTH})));
      case 1: return units.write(IOUT, "(I6,3X,1P2E10.3,21X,1PE10.3)"_f, s.NSEG, s.up.WIDTH, s.down.WIDTH, c.ROUGHCHAN);
      case 2: return units.write(IOUT, "(I6,44X,1P2E10.3)"_f, s.NSEG, c.ROUGHCHAN, c.ROUGHBANK);
      default: return;
    }
  }
  if (ground && KPER > 1) {
    if (c.ICALC == 2)
      return units.write(IOUT, "(I6,1X,1P2E10.3,80X,1P2E10.3)"_f, s.NSEG, s.up.BEDK, s.down.BEDK, c.ROUGHCHAN,
                         c.ROUGHBANK);
    if (ISFROPT == 5)
      return units.write(IOUT, "(I6,1X,1P2E10.3,60X,1PE10.3)"_f, s.NSEG, s.up.BEDK, s.down.BEDK, c.ROUGHCHAN);
    return units.write(IOUT, "(I6,1X,1P2E10.3)"_f, s.NSEG, s.up.BEDK, s.down.BEDK);
  }
  std::vector<Real> bed = pairs(s, {&End::BEDK, &End::BEDTHK, &End::BEDTOP}), soil;
  if (c.ICALC <= 1) bed.insert(bed.end(), {s.up.WIDTH, s.down.WIDTH});
  if (c.ICALC == 0) bed.insert(bed.end(), {s.up.DEPTH, s.down.DEPTH});
  if (ground) soil = pairs(s, {&End::THSAT, &End::THINIT, &End::BCEPS});
  if (ground && ISFROPT == 5) soil.insert(soil.end(), {s.up.UZK, s.down.UZK});
  const std::span<const Real> b(bed), g(soil);
  switch (c.ICALC) {
    case 1: return units.write(IOUT, "(I6,1X,1P8E10.3,20X,1PE10.3,:,10X,1P8E10.3)"_f, s.NSEG, b, c.ROUGHCHAN, g);
    case 2:
      return units.write(IOUT, "(I6,1X,1P6E10.3,40X,1P2E10.3,1P8E10.3)"_f, s.NSEG, b, c.ROUGHCHAN, c.ROUGHBANK, g);
    default: return units.write(IOUT, "(I6,1X,1P10E10.3)"_f, s.NSEG, b);
  }
}

void printSection(const Record& s, const std::array<Real, 8>& values, int IOUT, Units& units) {
  units.write(IOUT, "(7X,I6,5X,8(1PE10.3))"_f, s.NSEG, std::span<const Real>(values));
}

// ---- Tables of all records, or of some ----

using Records = std::vector<const Record*>;

Records withChannel(const Records& records, int ICALC) {
  Records some;
  for (const Record* s : records)
    if (s->channel.ICALC == ICALC) some.push_back(s);
  return some;
}

void printSections(const Records& records, int IOUT, Units& units) {
  if (records.empty()) return;
  units.write(IOUT, "(1X,/,1X,' EIGHT POINT CROSS SECTION DATA FOR SEGMENTS WITH ICALC = 2',/,1X,' X VALUES',"
                    "' X VALUES START FROM LEFT SIDE LOOKING DOWNSTREAM',/,6X,'SEGMENT NO.',5X,'X1',8X,'X2',8X,'X3',8X,"
                    "'X4',8X,'X5',8X,'X6',8X,'X7',8X,'X8')"_f);
  for (const Record* s : records) printSection(*s, s->channel.X, IOUT, units);
  units.write(IOUT,
              "(1X,/,1X,' Z VALUES ARE RELATIVE TO STREAMBED ELEVATION',/,6X,'SEGMENT NO.',5X,'Z1',8X,'Z2',8X,'Z3',"
              "8X,'Z4',8X,'Z5',8X,'Z6',8X,'Z7',8X,'Z8')"_f);
  for (const Record* s : records) printSection(*s, s->channel.Z, IOUT, units);
}

void printPowers(const Records& records, int IOUT, Units& units) {
  if (records.empty()) return;
  units.write(IOUT, "(1X,/,1X,'STREAMFLOW RELATION WITH DEPTH IS BASED ON EQUATION Q = CDPTH*(DEPTH)**FDPTH',/,"
                    "1X,'STREAMFLOW RELATION WITH WIDTH IS BASED ON EQUATION Q = AWDTH*(WIDTH)**BWDTH',/,/,"
                    "1X,'SEGMENT NO.      CDPTH     FDPTH    AWDTH     BWDTH')"_f);
  for (const Record* s : records)
    units.write(IOUT, "(5X,I6,3X,1P4E10.3)"_f, s->NSEG, s->channel.CDPTH, s->channel.FDPTH, s->channel.AWDTH,
                s->channel.BWDTH);
}

void printFlowTables(const Records& records, int IOUT, Units& units) {
  if (records.empty()) return;
  units.write(IOUT, "(1X,/,1X,'STREAMFLOW RELATION WITH DEPTH AND WIDTH IS BASED ON TABULATED VALUES',/,/,"
                    "1X,'SEGMENT NO.   STREAMFLOW       DEPTH       WIDTH')"_f);
  for (const Record* s : records)
    for (const Channel::Point& p : s->channel.table)
      units.write(IOUT, "(5X,I6,2X,3(3X,1PE10.4))"_f, s->NSEG, p.flow, p.depth, p.width);
}

void printConcentrations(const Records& records, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,' DATA FOR EACH STREAM SEGMENT:',' SOLUTE No. ',I2,/,/,"
                    "4X,'SEGMENT          SOLUTE CONCENTRATION IN:    ',/,"
                    "4X,'NUMBER       SEGMENT INFLOW   OVERLAND FLOW  PRECIPITATION')"_f, 1);
  for (const Record* s : records) {
    if (s->SEGDIVFROM == 0)
      units.write(IOUT, "(1X,/,4X,I6,9X,1PE10.3,6X,E10.3,6X,E10.3)"_f, s->NSEG, s->SEGCONCIN, s->SEGCONCRUN,
                  s->SEGCONCPPT);
    else
      units.write(IOUT, "(1X,/,4X,I6,9X,A10,6X,1PE10.3,6X,E10.3)"_f, s->NSEG, "   N/A    ", s->SEGCONCRUN,
                  s->SEGCONCPPT);
  }
}

void SGWF1SFR2SEGPR(const Sfr& sfr, const Records& records, int KPER, bool parameter, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT,
              "(1X,/,1X,20X,'INPUT DATA FOR EACH STREAM SEGMENT',/,1X,93('-'),/,"
              "1X,'SEGMENT    SEG.     INFLOW   OVERLAND   STREAM    STREAM   ICALC  OUTFLOW  DIVERSION PRIORITY',/,"
              "3X,'NO.    LENGTH     RATE     RUNOFF      ET       PPT.    METH.  TO SEG.  FROM SEG.    NO.')"_f);
  for (const Record* s : records) printFlows(*s, sfr.segments[s->NSEG].length, IOUT, units);
  const Heading h = bedHeading(sfr.ISFROPT, KPER, parameter);
  units.write(IOUT, "(1X,/,1X,20X,'STREAMBED PROPERTIES AND STREAM DIMENSIONS',/,A,/,A)"_f, h.first, h.second);
  for (const Record* s : records) printBed(*s, sfr.ISFROPT, KPER, IOUT, units);
  printSections(withChannel(records, 2), IOUT, units);
  printPowers(withChannel(records, 3), IOUT, units);
  printFlowTables(withChannel(records, 4), IOUT, units);
  if (sfr.solute) printConcentrations(records, units);
}

}  // namespace

void printSegments(const Sfr& sfr, int KPER, Units& units) {
  Records all;
  for (const Sfr::Segment& s : sfr.segments) all.push_back(&s);
  SGWF1SFR2SEGPR(sfr, all, KPER, false, units);
}

void printDefinedSegments(const Sfr& sfr, int count, Units& units) {
  Records last;
  for (auto s = sfr.defined.end() - count; s != sfr.defined.end(); ++s) last.push_back(&*s);
  SGWF1SFR2SEGPR(sfr, last, 1, true, units);
}

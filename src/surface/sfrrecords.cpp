#include "surface/sfrrecords.h"

#include "util/words.h"

using Record = Sfr::SegmentRecord;

namespace {

// One record in free form. Items that it passes over keep their values.
void readItems(int IN, const std::vector<int*>& integers, const std::vector<Real*>& reals, Units& units) {
  std::vector<int> n;
  std::vector<Real> x;
  for (const int* item : integers) n.push_back(*item);
  for (const Real* item : reals) x.push_back(*item);
  if (n.empty() && x.empty()) return;
  units.readFree(IN, std::span<int>(n), std::span<Real>(x));
  for (std::size_t k = 0; k < n.size(); ++k) *integers[k] = n[k];
  for (std::size_t k = 0; k < x.size(); ++k) *reals[k] = x[k];
}

// What a record says of an end of the segment. Unsaturated ground is described once, and so is the bed above it.
std::vector<Real*> itemsOf(Record::End& e, int ICALC, int ISFROPT, int KPER) {
  const bool bed = ISFROPT == 0 || ISFROPT >= 4;
  const bool ground = ISFROPT >= 2 && (ICALC == 1 || ICALC == 2);
  if (ground && KPER > 1) return bed ? std::vector{&e.BEDK} : std::vector<Real*>{};
  std::vector<Real*> items;
  if (bed) items = {&e.BEDK, &e.BEDTHK, &e.BEDTOP};
  if (ICALC <= 1) items.push_back(&e.WIDTH);
  if (ICALC == 0) items.push_back(&e.DEPTH);
  if (bed && ground) items.insert(items.end(), {&e.THSAT, &e.THINIT, &e.BCEPS});
  if (ISFROPT == 5 && ground) items.push_back(&e.UZK);
  return items;
}

void readTable(Record& s, int NTABPTS, int IN, Units& units) {
  const int IOUT = units.LIST;
  if (NTABPTS < 2) {
    units.write(IOUT,
                "(' ',/,1X,'NUMBER OF POINTS USED TO RELATE STREAMFLOW WITH STREAM DEPTH AND WIDTH FOR SEGMENT ',I6,"
                "' IS LESS THAN TWO',/,1X,'PROGRAM STOPPING')"_f,
                s.NSEG);
    USTOP();
  }
  if (NTABPTS > 50) {
    units.write(IOUT,
                "(1X,/,1X,'FOR SEGMENT ',I6,' NUMBER OF POINTS',/,"
                "1X,'USED TO RELATE STREAMFLOW WITH DEPTH AND WIDTH IS ',I11,/,"
                "1X,'WHICH IS MORE THAN MAXIMUM NUMBER OF 50 POINTS',/,1X,'PROGRAM STOPPING')"_f,
                s.NSEG, NTABPTS);
    USTOP();
  }
  s.channel.table.resize(static_cast<std::size_t>(NTABPTS));
  for (Real Channel::Point::*item : {&Channel::Point::flow, &Channel::Point::depth, &Channel::Point::width}) {
    std::vector<Real*> column;
    for (Channel::Point& p : s.channel.table) column.push_back(&(p.*item));
    readItems(IN, {}, column, units);
  }
}

// The first items of a record decide where it belongs and what else it holds.
struct Beginning {
  int NSEG = 0, ICALC = 0, SEGOUTTO = 0, SEGDIVFROM = 0;
};

[[noreturn]] void refuseEntry(int entry, std::string_view item, Units& units, std::string_view message = "") {
  units.write(units.LIST, "(1X,'READING ENTRY ',I6,' OF ITEM ',A)"_f, entry, item);
  USTOP(message);
}

Beginning peek(const Sfr& sfr, int entry, std::string_view item, Units& units) {
  Beginning b;
  units.readFree(sfr.IN, b.NSEG, b.ICALC, b.SEGOUTTO, b.SEGDIVFROM);
  units.backspace(sfr.IN);
  if (b.NSEG < 1 || b.NSEG > sfr.NSS) {
    units.write(units.LIST, "(' ',/,1X,'SEGMENT NUMBER (NSEG) OUT OF RANGE: ',I6)"_f, b.NSEG);
    refuseEntry(entry, item, units);
  }
  if (b.ICALC < 0 || b.ICALC > 4) {
    units.write(units.LIST, "(' ',/,1X,'ICALC MUST BE 0 TO 4: ',I11)"_f, b.ICALC);
    refuseEntry(entry, item, units, "Error: icalc < 0 or > 4");
  }
  return b;
}

void SGWF1SFR2SEGRP(Record& s, const Beginning& beginning, const Sfr& sfr, int KPER, Units& units) {
  const int IN = sfr.IN;
  Channel& c = s.channel;
  int NTABPTS = 0;
  std::vector<int*> integers = {&s.NSEG, &c.ICALC, &s.SEGOUTTO, &s.SEGDIVFROM};
  std::vector<Real*> reals = {&s.QINFLOW, &s.QRUNOFF, &s.QETSTREAM, &s.QPPTSTREAM};
  const auto also = [&](std::initializer_list<Real*> items) { reals.insert(reals.end(), items); };
  const int ICALC = beginning.ICALC;
  if (beginning.SEGDIVFROM > 0) integers.push_back(&s.IPRIOR);
  if (ICALC == 4) integers.push_back(&NTABPTS);
  if (ICALC == 1) also({&c.ROUGHCHAN});
  if (ICALC == 2) also({&c.ROUGHCHAN, &c.ROUGHBANK});
  if (ICALC == 3) also({&c.CDPTH, &c.FDPTH, &c.AWDTH, &c.BWDTH});
  readItems(IN, integers, reals, units);
  for (Record::End* end : {&s.up, &s.down}) readItems(IN, {}, itemsOf(*end, ICALC, sfr.ISFROPT, KPER), units);
  if (ICALC == 2 && (sfr.ISFROPT < 2 || KPER == 1)) {
    units.readFree(IN, std::span<Real>(c.X));
    units.readFree(IN, std::span<Real>(c.Z));
  }
  if (ICALC == 4) readTable(s, NTABPTS, IN, units);
  if (!sfr.solute) return;
  if (beginning.SEGDIVFROM == 0) readItems(IN, {}, {&s.SEGCONCIN, &s.SEGCONCRUN, &s.SEGCONCPPT}, units);
  else readItems(IN, {}, {&s.SEGCONCRUN, &s.SEGCONCPPT}, units);
}

// The ground beneath a segment was made for its kind of channel.
void requireSameChannel(int entry, const Beginning& b, const Sfr& sfr, int KPER, Units& units) {
  const int before = sfr.segments[b.NSEG].channel.ICALC;
  if (sfr.ISFROPT < 2 || KPER == 1 || before == b.ICALC) return;
  if (before != 1 && before != 2 && b.ICALC != 1 && b.ICALC != 2) return;
  units.write(units.LIST, "(' ',/,1X,'ICALC MUST BE CONSTANT WHEN UNSATURATED FLOW IS ACTIVE BENEATH SEGMENT NUMBER "
                          "(NSEG): ',I6,/,1X,'ICALC CHANGED IN STRESS PERIOD: ',I6,' FROM ',I6,' TO ',I6)"_f,
              b.NSEG, KPER, before, b.ICALC);
  refuseEntry(entry, "6A", units);
}

}  // namespace

void readSegments(Sfr& sfr, int count, int KPER, Units& units) {
  for (int n = 1; n <= count; ++n) {
    const Beginning b = peek(sfr, n, "6A", units);
    requireSameChannel(n, b, sfr, KPER, units);
    Sfr::Segment& s = sfr.segments[b.NSEG];
    SGWF1SFR2SEGRP(s, b, sfr, KPER, units);
    ++s.ISEGDEF;
  }
}

void defineSegments(Sfr& sfr, int count, Units& units) {
  for (int n = 1; n <= count; ++n) {
    const Beginning b = peek(sfr, n, "4B", units);
    SGWF1SFR2SEGRP(sfr.defined.emplace_back(), b, sfr, 1, units);
  }
}

void SGWF1SFR2PARMOV(Sfr& sfr, Parameters& parameters, Units& units) {
  const int IOUT = units.LIST;
  Words record(sfr.IN, IOUT, units);
  const std::string name = record.word();
  units.write(IOUT, "(' ',/,' Parameter:  ',A)"_f, name);
  Parameters::Parameter* p = namedParameter(name, "SFR", IOUT, parameters, units);
  if (!p) {
    units.write(IOUT, "(1X,'Parameter for ',A,' Package has not been defined')"_f, "SFR");
    USTOP();
  }
  activate(*p, record, "SFR", "SFR", "SGWF1SFR2PARMOV", IOUT, units);
  const int first = p->firstOf(p->PARINST);
  for (int n = first; n < first + p->perInstance(); ++n) {
    Record s = sfr.defined.at(static_cast<std::size_t>(n - sfr.NSS - 1));
    for (Record::End* end : {&s.up, &s.down}) end->BEDK = static_cast<Real>(double{end->BEDK} * p->B);
    Sfr::Segment& segment = sfr.segments[s.NSEG];
    static_cast<Record&>(segment) = s;
    ++segment.ISEGDEF;
  }
}

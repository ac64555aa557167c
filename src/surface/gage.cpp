/*
 * Writes the state of chosen stream reaches and lakes to output units of their own, as a heading
 * followed by lines of numbers. GWF1GAGEAL makes the Gage, GWF1GAGERP fills its stations from the
 * input, and GWF1GAGELOC then marks those that exist and writes their headings. SGWF1GAGESFROT and
 * SGWF1GAGELAKOT add the records and skip stations that were not located, so they depend on that
 * earlier pass. OUTTYPE picks the columns, and runs with solute have layouts of their own; a
 * column changed in a heading has to be changed in the matching record too.
 */
#include "surface/gage.h"

#include "surface/lakwater.h"
#include "util/words.h"

using Station = Gage::Station;

// ---- Definition ----

std::unique_ptr<Gage> GWF1GAGEAL(int IN, const Sfr* sfr, const Lak* lak, Space& space, Units& units) {
  const int IOUT = units.LIST;
  // A null result means that gaging is off, either because there are neither streams nor lakes or
  // because no stations are asked for. In the first case nothing is read from IN.
  if (!sfr && !lak) {
    units.write(IOUT, "(1X,' GAGE PACKAGE ACTIVE EVEN THOUGH SFR AND LAK3 PACKAGES ARE INACTIVE: GAGE PACKAGE IS BEING "
                      "TURNED OFF')"_f);
    return nullptr;
  }
  const int NUMGAGE = Words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units).integer();
  if (NUMGAGE <= 0) {
    units.write(IOUT, "(1X,' NUMGAGE=0, SO GAGE IS BEING TURNED OFF')"_f);
    return nullptr;
  }
  // These sizes are added to the totals in space and printed; no array of that size is made here.
  // Two stations with lakes but no streams give RX 0 and IR 4 · 2 + 7 = 15, and with streams but
  // no lakes RX 3 and IR 8.
  const long RX = lak ? 0 : 3, IR = 4L * NUMGAGE + (sfr ? 0 : 7);
  space.RX += RX;
  space.IR += IR;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY GAGE')"_f, RX);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED BY GAGE')"_f, IR);
  auto gage = std::make_unique<Gage>();
  gage->IN = IN;
  gage->NUMGAGE = NUMGAGE;
  return gage;
}

namespace {

Station readStation(int IN, Units& units) {
  Station s;
  int place;
  // The sign of the first number tells how the record is laid out, so it is read alone and the
  // record is then read again from its start.
  units.readFree(IN, place);
  units.backspace(IN);
  if (place == 0) {
    units.write(units.LIST,
                "(1X,'*** ERROR *** Expected non-zero value for segment no.',/,/,25X,'EXECUTION STOPPING')"_f);
    USTOP();
  }
  if (place > 0) {
    units.readFree(IN, s.segment, s.reach, s.UNIT, s.OUTTYPE);
    // A stream record has its type in a fixed place, so the sign of the unit carries no meaning
    // and is dropped.
    s.UNIT = std::abs(s.UNIT);
    return s;
  }
  s.lake = -place;
  units.readFree(IN, place, s.UNIT);
  // For a lake, a negative unit announces that a type follows. The record "-2 -40 3" gives lake 2,
  // unit 40 and type 3, while "-2 40" gives lake 2 and unit 40 and leaves OUTTYPE at its default.
  // Asking for a third number without that sign could make the free read run on into the next
  // record.
  if (s.UNIT >= 0) return s;
  units.backspace(IN);
  units.readFree(IN, place, s.UNIT, s.OUTTYPE);
  s.UNIT = -s.UNIT;
  s.hasType = true;
  return s;
}

void printStations(const Gage& gage, Units& units) {
  const int IOUT = units.LIST;
  const bool one = gage.NUMGAGE == 1;
  units.write(IOUT, "(/,/,/,I4,A,/,5X,'(Lakes are identified by a negative value of the Lake Number)',/,"
                    "5X,'RECORDS WILL BE WRITTEN TO SEPARATE OUTPUT FILE',A)"_f,
              gage.NUMGAGE, one ? " GAGING STATION WAS SPECIFIED." : " GAGING STATIONS WERE SPECIFIED.",
              one ? " REPRESENTED BY FOLLOWING UNIT NUMBER:" : "S REPRESENTED BY FOLLOWING UNIT NUMBERS:");
  if (!one) units.write(IOUT, "(1X)"_f);
  // Goes through the stations twice, once for streams and once for lakes. The number n is the
  // place in the input, so a table can have gaps: with a lake as station 2 of 3, the stream table
  // shows 1 and 3.
  const auto print = [&](bool lakes) {
    bool headed = false;
    for (int n = 1; n <= gage.NUMGAGE; ++n) {
      const Station& s = gage.stations[n - 1];
      if ((s.lake > 0) != lakes) continue;
      if (!headed) {
        units.writeFree(IOUT, lakes ? "Lake Gages:" : "Stream Gages:");
        units.write(IOUT, "(A)"_f, lakes ? "  GAGE #    LAKE     UNIT   OUTTYPE"
                                         : "  GAGE #   SEGMENT   REACH   UNIT   OUTTYPE");
        headed = true;
      }
      // Lake number and unit get back the minus signs that readStation took off, so the table
      // shows them as they were entered.
      if (!lakes) units.write(IOUT, "(5I8)"_f, n, s.segment, s.reach, s.UNIT, s.OUTTYPE);
      else if (s.hasType) units.write(IOUT, "(4I8)"_f, n, -s.lake, -s.UNIT, s.OUTTYPE);
      else units.write(IOUT, "(3I8)"_f, n, -s.lake, s.UNIT);
    }
  };
  print(false);
  print(true);
  units.write(IOUT, "(/,/)"_f);
}

}  // namespace

void GWF1GAGERP(Gage& gage, Units& units) {
  // Appends to the list, so it must run once per Gage. The position of a station in the list,
  // counted from 1, is its gage number in the listing and in the headings.
  for (int n = 1; n <= gage.NUMGAGE; ++n) gage.stations.push_back(readStation(gage.IN, units));
  printStations(gage, units);
}

// ---- The files ----

namespace {

void warnNotLocated(const Station& s, int number, std::string_view what, Units& units) {
  units.write(units.LIST, "(1X,/,2X,'*** WARNING ***   GAGE ',I3,' NOT LOCATED ON ACTIVE',A,/,"
                          "10X,'NO DATA WILL BE WRITTEN TO UNIT ',I3,/)"_f, number, what, s.UNIT);
}

// A record of a lake with its concentration, the flows and the changes that belong to its type.
void writeWithSolute(const Station& s, double TIME, double stage, double volume, double LAKCONC,
                     const std::vector<double>& values, Units& units) {
  // Serves the record at time zero as well as the later ones. The colon in a format ends the line
  // when no values are left, so type 0 stops after the concentration. Type 2 brings 6 values, type
  // 1 brings 10, and type 3 brings 10 + 6 = 16.
  if (s.OUTTYPE == 2)
    units.write(s.UNIT, "(4X,1P,E12.5,0P,F12.5,1X,1P,E12.5,1X,E12.5,1X,6(E12.5,:,1X))"_f, TIME, stage, volume, LAKCONC,
                values);
  else
    units.write(s.UNIT, "(4X,1P,E12.5,0P,F12.5,1X,1P,E12.5,1X,E12.5,:,1X,10E12.5,6(E12.5,:,1X))"_f, TIME, stage, volume,
                LAKCONC, values);
}

void beginLakeWithSolute(const Station& s, const Lak::Lake& lake, Units& units) {
  // Counts the columns after the concentration, which are written as zeros in the first record
  // because nothing has flowed or changed yet. It has to agree with the number of values that
  // writeLake gathers for the same type.
  std::size_t zeros = 0;
  switch (s.OUTTYPE) {
    case 0: units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',2X,A12,' "'))"_f, "Conc_01"); break;
    case 1:
      units.write(s.UNIT, R"((1X,'"DATA:  Time',7X,'Stage(H)',4X,'Volume',2X,A12,6X,'Precip',7X,'Evap.',6X,'Runoff',)"
                          R"(5X,'GW-Inflw',4X,'GW-Outflw',3X,'SW-Inflw',4X,'SW-Outflw',2X,'Withdrawal',2X,)"
                          R"('Lake-Inflx',2X,'Total-Cond "'))"_f, "Conc_01");
      zeros = 10;
      break;
    case 2:
      units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',2X,A12,5X,'Del-H-TS',5X,'Del-V-TS  ',A12,)"
                          R"(4X,'Del-H-Cum',4X,'Del-V-Cum ',A12,' "'))"_f, "Conc_01", "D-C_01-TS", "D-C_01-Cum");
      zeros = 6;
      break;
    case 3:
      units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',2X,A12,6X,'Precip',7X,'Evap.',7X,'Runoff',)"
                          R"(5X,'GW-Inflw',3X,'GW-Outflw',3X,'SW-Inflw',4X,'SW-Outflw',2X,'Withdrawal',2X,)"
                          R"('Lake-Inflx',2X,'Total-Cond',4X,'Del-H-TS',5X,'Del-V-TS ',A12,4X,'Del-H-Cum',4X,)"
                          R"('Del-V-Cum ',A12,' "'))"_f, "Conc_01", "D-C_01-TS", "D-C_01-Cum");
      zeros = 16;
      break;
    // An unknown type gets no column heading and no first record; writeLake leaves it out as well.
    default: return;
  }
  writeWithSolute(s, 0, lake.LAKSTGINIT, lake.LAKVOLINIT, lake.LAKCONCINIT, std::vector<double>(zeros), units);
}

void beginLake(const Station& s, int number, const Lak& lak, Units& units) {
  const Lak::Lake& lake = lak.lakes[s.lake];
  units.write(s.UNIT, R"((1X,'"GAGE No.',I3,':  Lake No. = ',I3,' "'))"_f, number, s.lake);
  // The line with the gage and lake number is common to both layouts; from here on a run with
  // solute has its own.
  if (lak.solute) return beginLakeWithSolute(s, lake, units);
  std::size_t zeros = 0;
  switch (s.OUTTYPE) {
    case 0: units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',5X,'Volume "'))"_f); break;
    case 1:
      units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',6X,'Precip.',6X,'Evap.',6X,'Runoff',5X,)"
                          R"('GW-Inflw',4X,'GW-Outflw',3X,'SW-Inflw',4X,'SW-Outflw',2X,'Withdrawal',2X,'Lake-Inflx',)"
                          R"(2X,'Total-Cond "'))"_f);
      // Ten flows for type 1, four changes for type 2 and 10 + 4 = 14 for type 3. Without solute
      // there are two changes fewer than in beginLakeWithSolute, as the concentration has none.
      zeros = 10;
      break;
    case 2:
      units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',6X,'Del-H-TS',4X,'Del-V-TS',3X,'Del-H-Cum',)"
                          R"(3X,'Del-V-Cum "'))"_f);
      zeros = 4;
      break;
    case 3:
      units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage(H)',4X,'Volume',6X,'Precip.',6X,'Evap.',7X,'Runoff',4X,)"
                          R"('GW-Inflw',4X,'GW-Outflw',3X,'SW-Inflw',4X,'SW-Outflw',2X,'Withdrawal',2X,'Lake-Inflx',)"
                          R"(2X,'Total-Cond ',3X,'Del-H-TS',4X,'Del-V-TS',3X,'Del-H-Cum',3X,'Del-V-Cum "'))"_f);
      zeros = 14;
      break;
    default: return;
  }
  units.write(s.UNIT, "(4X,1P,E12.5,0P,F12.5,1X,1P,15E12.5)"_f, 0., lake.LAKSTGINIT, lake.LAKVOLINIT,
              std::vector<double>(zeros));
}

// A diversion is measured where it begins.
void checkDiversion(Station& s, int number, const Sfr::Segment& segment, Units& units) {
  // Type 5 needs a segment to divert from and an IPRIOR of zero or less. Falling back to type 0
  // also keeps diversionOf from being called for a segment with no source, where SEGDIVFROM would
  // be no valid index. The messages go to the file of the gage, not to the listing.
  if (segment.SEGDIVFROM < 1 || segment.IPRIOR > 0) {
    units.write(s.UNIT, "(1X,/,2X,'*** WARNING ***  GAGE ',I3,' ON STREAM SEGMENT ',I3,' NOT A DIVERSION AS THERE IS NO "
                        "UPSTREAM SEGMENT OR  DIVERSION TYPE (IPRIOR)',/,10X,' RESETTING OUTTYPE FROM 5 TO 0')"_f,
                number, s.segment);
    s.OUTTYPE = 0;
  } else if (s.reach == 1) {
    units.write(s.UNIT, "(1X,/,2X,'STREAM SEGMENT ',I3,' IS DIVERTED FROM SEGMENT ',I3,' DIVERSION TYPE IS IPRIOR OF ',"
                        "I3)"_f, s.segment, segment.SEGDIVFROM, segment.IPRIOR);
  } else {
    units.write(s.UNIT, "(1X,/,2X,'*** WARNING ***  GAGE ',I3,' ON STREAM SEGMENT ',I3,' REACH NO. ',I3,' IS NOT LOCATED "
                        "ON FIRST REACH OF A DIVERSION',/,10X,' RESETTING OUTTYPE FROM 5 TO 0')"_f,
                number, s.segment, s.reach);
    s.OUTTYPE = 0;
  }
}

void beginStreamWithSolute(const Station& s, Units& units) {
  switch (s.OUTTYPE) {
    case 0: return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',7X,'Flow','    Concentration"'))"_f);
    case 1:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',7X,'Flow',8X,'Depth',7X,'Width',5X,'M-P Flow',)"
                                 R"('  Concentration"'))"_f);
    case 2:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',7X,'Flow',8X,'Cond.',5X,'HeadDiff',4X,'Hyd.Grad.',)"
                                 R"('  Concentration"'))"_f);
    case 3: return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',7X,'Flow','    Concentration    Load"'))"_f);
    case 4:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',7X,'Flow',8X,'Depth',7X,'Width',5X,'M-P Flow',6X,)"
                                 R"('Cond.',5X,'HeadDiff',3X,'Hyd.Grad.','  Concentration   Load"'))"_f);
    case 5:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',5X,'Max. Rate',2X,'Rate Diverted',1X,)"
                                 R"('Upstream Flow Concentration',3X,'Load"'))"_f);
    // These types get this warning in place of columns, and writeStreamWithSolute has no case for
    // them, so no records follow.
    case 6:
    case 7: return units.write(s.UNIT, R"((1X,'"Warning:  Unsaturated flow options ','not compatible with QSL"'))"_f);
  }
}

void beginStream(Station& s, int number, const Sfr& sfr, const Grid& grid, Units& units) {
  const Sfr::Segment& segment = sfr.segments[s.segment];
  // Reaches are numbered from 1 in the input but stored from 0. The index is valid because
  // GWF1GAGELOC calls this after hasReach has accepted the station.
  const Place p = grid.place(segment.reaches[s.reach - 1].cell);
  units.write(s.UNIT, R"((1X,'"GAGE No.',I3,':  K,I,J Coord. = ',I3,',',I3,',',I3,';  STREAM SEGMENT = ',I3,)"
                      R"(';  REACH = ',I3,' "'))"_f, number, p.layer, p.row, p.column, s.segment, s.reach);
  // Has to come before the column headings are chosen, as it may change OUTTYPE from 5 to 0. The
  // change stays in the station, so the later records follow the same layout.
  if (s.OUTTYPE == 5) checkDiversion(s, number, segment, units);
  if (sfr.solute) return beginStreamWithSolute(s, units);
  switch (s.OUTTYPE) {
    case 0:
    case 3: return units.write(s.UNIT, R"((1X,'"DATA:   Time',7X,'Stage',8X,'Flow"'))"_f);
    case 1:
      return units.write(s.UNIT,
                         R"((1X,'"DATA:   Time',7X,'Stage',8X,'Flow',8X,'Depth',8X,'Width',7X,'M-P Flow"'))"_f);
    case 2:
      return units.write(s.UNIT,
                         R"((1X,'"DATA:   Time',7X,'Stage',8X,'Flow',8X,'Cond.',7X,'HeadDiff',5X,'Hyd.Grad."'))"_f);
    case 4:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',8X,'Stage',8X,'Flow',9X,'Depth',8X,'Width',8X,'M-P Flow',6X,)"
                                 R"('Cond.',6X,'HeadDiff',5X,'Hyd.Grad."'))"_f);
    case 5:
      return units.write(s.UNIT,
                         R"((1X,'"DATA:   Time',7X,'Stage',6X,'Max. Rate',7X,'Rate Diverted',3X,'Upstream Flow"'))"_f);
    case 6:
      return units.write(s.UNIT, R"((1X,'"DATA:   Time',6X,'Stage',8X,'Depth',7X,'GW Head',6X,'M-P Flow',3X,)"
                                 R"('Stream Loss',4X,'GW Rech.',5X,'Chnge UZ Stor.',3X,'Vol. UZ Stor."'))"_f);
    case 7:
      return units.write(s.UNIT, R"((1X,'"DATA:  Time',8X,'Depth',6X,'Width Ave. Water Content',4X,)"
                                 R"('Cell 1 Water Content"'))"_f);
  }
}

bool hasReach(const Sfr* sfr, const Station& s) {
  // The order of the tests matters: the segment is looked up after it is known that there are
  // streams and that its number is not above NSS. readStation has already ensured that a stream
  // station has a segment of at least 1.
  return sfr && s.segment <= sfr->NSS && s.reach >= 1 &&
         s.reach <= static_cast<int>(sfr->segments[s.segment].reaches.size());
}

}  // namespace

void GWF1GAGELOC(Gage& gage, const Sfr* sfr, const Lak* lak, const Grid& grid, Units& units) {
  int number = 0;
  for (Station& s : gage.stations) {
    // Counted before a station can be skipped, so that the numbers in warnings and headings agree
    // with the table in the listing.
    ++number;
    // A null lak or sfr makes the stations of that kind not located. That is what allows both
    // pointers to be dereferenced below.
    s.located = s.lake > 0 ? lak && s.lake <= lak->NLAKES : hasReach(sfr, s);
    if (!s.located) {
      warnNotLocated(s, number, s.lake > 0 ? " LAKE" : " STREAM REACH", units);
      continue;
    }
    // Enters the unit as a formatted result under a name such as "GAGE 3". Stations that were not
    // located have been passed over, so they get no entry here.
    units.resultUnits[s.UNIT] = {"GAGE " + std::to_string(number), Form::Formatted};
    if (s.lake > 0) beginLake(s, number, *lak, units);
    else beginStream(s, number, *sfr, grid, units);
  }
}

// ---- Records ----

namespace {

// The largest flow that a diversion could get out of U.
double largestDiversion(const Sfr::Segment& s, double U) {
  // With IPRIOR -2, QINFLOW is a fraction: 0.25 of U = 10 gives 2.5. With -3 it is the flow that
  // stays in the stream: U = 10 and QINFLOW 7 give 3, and U = 5 gives 0 instead of a negative
  // flow. Otherwise QINFLOW is the rate itself, even where U is smaller.
  if (s.IPRIOR == -2) return s.QINFLOW * U;
  if (s.IPRIOR == -3) return std::max(U - s.QINFLOW, 0.);
  return s.QINFLOW;
}

// What a diversion could get at the most, and what the segment has from which it is taken.
struct Diversion {
  double most, upstream;
};
Diversion diversionOf(const Sfr::Segment& s, const Sfr& sfr) {
  // Adds what entered the diversion to the outflow of the segment it is taken from: 6 going on and
  // 4 diverted make U = 10. Needs a SEGDIVFROM of at least 1.
  const double U = sfr.segments[s.SEGDIVFROM].outflow + s.reaches.front().inflow;
  return {largestDiversion(s, U), U};
}

void writeStreamWithSolute(const Station& s, const Sfr& sfr, double TIME, Units& units) {
  const Sfr::Segment& segment = sfr.segments[s.segment];
  const Sfr::Reach& r = segment.reaches[s.reach - 1];
  // For ICALC 0 the depth is taken from the stage and the top of the bed instead of r.depth. The
  // flow at the middle of the reach is the mean of its two ends: 4 in and 6 out give 5.
  const double depth = segment.channel.ICALC == 0 ? r.stage - r.top : r.depth, middle = (r.inflow + r.outflow) / 2;
  // The load uses the flow that leaves the reach, also for type 5, where the flow columns show
  // what enters it.
  const double load = r.outflow * r.COUT;
  const int u = s.UNIT;
  switch (s.OUTTYPE) {
    case 0: return units.write(u, "(4X,1P,E11.4,1X,2(E11.4,1X),E11.3)"_f, TIME, r.stage, r.outflow, r.COUT);
    case 1:
      return units.write(u, "(4X,1P,E11.4,1X,5(E11.4,1X),E11.3)"_f, TIME, r.stage, r.outflow, depth, r.width, middle,
                         r.COUT);
    case 2:
      return units.write(u, "(4X,1P,E11.4,1X,5(E11.4,1X),E11.3)"_f, TIME, r.stage, r.outflow, r.conductance,
                         r.headDifference, r.gradient(), r.COUT);
    case 3:
      return units.write(u, "(4X,1P,E11.4,1X,2(E11.4,1X),E11.3,1X,E11.3)"_f, TIME, r.stage, r.outflow, r.COUT, load);
    case 4:
      return units.write(u, "(4X,1P,E11.4,1X,8(E11.4,1X),E11.3,1X,E11.3)"_f, TIME, r.stage, r.outflow, depth, r.width,
                         middle, r.conductance, r.headDifference, r.gradient(), r.COUT, load);
    case 5: {
      const Diversion d = diversionOf(segment, sfr);
      return units.write(u, "(4X,1P,E11.4,1X,4(E11.4,2X),E11.3,1X,E11.3)"_f, TIME, r.stage, d.most, r.inflow, d.upstream,
                         r.COUT, load);
    }
  }
}

void writeStream(const Station& s, const Sfr& sfr, bool profiles, double TOTIM, const Flow& flow, Units& units) {
  const Sfr::Segment& segment = sfr.segments[s.segment];
  const Sfr::Reach& r = segment.reaches[s.reach - 1];
  const double depth = segment.channel.ICALC == 0 ? r.stage - r.top : r.depth, middle = (r.inflow + r.outflow) / 2;
  const int u = s.UNIT;
  switch (s.OUTTYPE) {
    case 0:
    case 3: return units.write(u, "(4X,1P,E11.4,2X,2(E11.4,2X))"_f, TOTIM, r.stage, r.outflow);
    case 1:
      return units.write(u, "(4X,1P,E11.4,2X,5(E11.4,2X))"_f, TOTIM, r.stage, r.outflow, depth, r.width, middle);
    case 2:
      return units.write(u, "(4X,1P,E11.4,2X,5(E11.4,2X))"_f, TOTIM, r.stage, r.outflow, r.conductance,
                         r.headDifference, r.gradient());
    case 4:
      return units.write(u, "(4X,1P,E11.4,3X,4(E11.4,2X),2X,4(E11.4,2X))"_f, TOTIM, r.stage, r.outflow, depth, r.width,
                         middle, r.conductance, r.headDifference, r.gradient());
    case 5: {
      const Diversion d = diversionOf(segment, sfr);
      return units.write(u, "(4X,1P,E11.4,2X,2(E11.4,3X),4X,2(E11.4,4X))"_f, TOTIM, r.stage, d.most, r.inflow,
                         d.upstream);
    }
    case 6:
      // Prints r.depth as it stands, not the depth worked out above. The head comes from the
      // aquifer cell r.ground.
      return units.write(u, "(4X,1P,E11.4,2X,5(E11.4,2X),3(E11.4,5X))"_f, TOTIM, r.stage, r.depth, flow.HNEW[r.ground],
                         middle, r.leakage, r.recharge, r.storageChange, r.storage());
    case 7:
      // A profile takes several lines: the time alone, then one line per water content. Those
      // begin with 16X, which puts them to the right of the 15 characters of the time.
      if (!profiles) return;
      units.write(u, "(4X,1P,E11.4)"_f, TOTIM);
      for (const WaterContent& w : waterContents(r))
        units.write(u, "(16X,1P,E11.3,8X,E12.4,15X,E12.4)"_f, w.depth, w.theta, w.first);
  }
}

void writeLake(const Station& s, const Lak& lak, double TIME, const Time& time, Units& units) {
  const Lak::Lake& lake = lak.lakes[s.lake];
  Lak::Flows v;  // volumes of this time step
  v.add(lake.rates, time.DELT);
  // The order is that of the headings from Precip to Total-Cond. Values from v are multiplied by
  // the length of the step, while runoff, the exchange with the aquifer and the withdrawal come
  // straight from the lake. The indices 5, 6 and 7 used below depend on this order.
  double flows[] = {v.precipitation, v.evaporation, lake.RUNOFF, lake.rates.fromAquifer, lake.rates.toAquifer,
                          v.fromStreams, v.toStreams, lake.rates.withdrawal, v.fromLakes, lake.conductance};
  // With solute a file has a line for each move: then streams and withdrawal are told as rates.
  if (lak.solute) flows[5] = lake.rates.fromStreams, flows[6] = lake.rates.toStreams, flows[7] = lake.WITHDRAW;
  const double volume = volumeAtTime(TIME, lake, time);
  // If the volume at TIME is exactly LAKVOL, the stored stage is taken and no rounding from
  // stageOf gets in. At other volumes the stage has to be found from the volume.
  const double stage = volume == lake.LAKVOL ? lake.LAKSTAGE : stageOf(volume, lake, lak);
  // Changes since the old values come first, then those since the start, with the concentration
  // last in either group. That makes 4 values, or 6 with solute, in the order of the headings.
  std::vector<double> values, changes = {stage - lake.LAKSTGOLD, volume - lake.LAKVOLOLD};
  if (lak.solute) changes.push_back(lake.LAKCONC - lake.LAKCONCOLD);
  changes.insert(changes.end(), {stage - lake.LAKSTGINIT, volume - lake.LAKVOLINIT});
  if (lak.solute) changes.push_back(lake.LAKCONC - lake.LAKCONCINIT);
  if (s.OUTTYPE == 1 || s.OUTTYPE == 3) values.insert(values.end(), std::begin(flows), std::end(flows));
  if (s.OUTTYPE == 2 || s.OUTTYPE == 3) values.insert(values.end(), changes.begin(), changes.end());
  // Types outside 0 to 3 have no columns. Type 0 passes with an empty list of values and gets
  // time, stage and volume, plus the concentration with solute.
  if (s.OUTTYPE < 0 || s.OUTTYPE > 3) return;
  if (lak.solute) writeWithSolute(s, TIME, stage, volume, lake.LAKCONC, values, units);
  else units.write(s.UNIT, "(4X,1P,E12.5,0P,F12.5,1X,1P,15E12.5)"_f, TIME, stage, volume, values);
}

}  // namespace

void SGWF1GAGESFROT(const Gage& gage, const Sfr& sfr, double TIME, const BudgetSaving& saving, const Flow& flow,
                    Units& units) {
  // Water content profiles of type 7 follow the saving of budget terms: ICBCFL must not be zero,
  // and SFRCBCUNIT has to be positive or -1. The answer is the same for the stations of one call,
  // so it is found once.
  const bool profiles = saving.ICBCFL != 0 && (sfr.SFRCBCUNIT > 0 || sfr.SFRCBCUNIT == -1);
  for (const Station& s : gage.stations) {
    // A segment of 0 marks a lake station, since readStation fills in either the segment or the
    // lake.
    if (!s.located || s.segment == 0) continue;
    if (sfr.solute) writeStreamWithSolute(s, sfr, TIME, units);
    else writeStream(s, sfr, profiles, TIME, flow, units);
  }
}

void SGWF1GAGELAKOT(const Gage& gage, const Lak& lak, double TIME, const Time& time, Units& units) {
  for (const Station& s : gage.stations)
    if (s.located && s.lake > 0) writeLake(s, lak, TIME, time, units);
}

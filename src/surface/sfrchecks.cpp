/*
 * Examines the segments and their channels, and either mends a value with a warning or writes an
 * error and stops the run. Segments go through the tests of definition, priority and numbers in
 * turn; channels get the tests that their ICALC calls for. Since USTOP ends the run at the first
 * error, later tests can count on what earlier ones have established. Mending happens in place, in
 * the priority and flow of diversions and in the first row of a table, so the caller's segments
 * may differ afterwards.
 */
#include "surface/sfrchecks.h"

#include <cmath>

using Segment = Sfr::Segment;

namespace {

// ---- Segments ----

void checkDefinition(const Segment& s, const Sfr& sfr, int KPER, Units& units) {
  const int IOUT = units.LIST, ICALC = s.channel.ICALC;
  // ISEGDEF counts how often a segment was defined, which matters only with ISFROPT 0. None at all
  // brings a warning, and only in the first period; two or more stop the run in whatever period
  // they occur.
  if (sfr.ISFROPT == 0 && s.ISEGDEF < 1 && KPER == 1)
    units.write(IOUT, "(1X,/,1X,'*** WARNING ***  INPUT DATA FOR SEGMENT ',I6,' WERE NOT DEFINED')"_f, s.NSEG);
  if (sfr.ISFROPT == 0 && s.ISEGDEF > 1) {
    units.write(IOUT, "(1X,/,1X,'*** ERROR ***  DATA FOR SEGMENT',I6,' WERE DEFINED ',I2,' TIMES (INSTEAD OF ONCE)')"_f,
                s.NSEG, s.ISEGDEF);
    USTOP();
  }
  // Elevations are compared only where the segment gives them as such: not with ISFROPT 1 to 3,
  // and not for diversions whose values are depths below the land. A bed from 100 down to 98
  // passes; one from 98 to 98 goes on to the warning.
  if ((sfr.ISFROPT >= 1 && sfr.ISFROPT <= 3) || isBelowLand(sfr, s) || s.up.BEDTOP > s.down.BEDTOP) return;
  units.write(IOUT,
              "(1X,/,1X,'*** WARNING *** UPSTREAM ELEVATION IS EQUAL TO OR LOWER THAN DOWNSTREAM ELEVATION FOR SEGMENT "
              "No. ',I6)"_f,
              s.NSEG);
  // A bed that doesn't fall is fatal only for ICALC 1 and 2, which need a positive slope; the
  // others go on after the warning.
  if (ICALC != 1 && ICALC != 2) return;
  units.write(IOUT, "(1X,/,1X,'*** ERROR ***  SLOPE IS ZERO OR NEGATIVE FOR SEGMENT No.',I5,"
                    "'   SLOPE MUST BE POSITIVE WHEN ICALC IS',I3)"_f, s.NSEG, ICALC);
  USTOP();
}

void checkPriority(Segment& s, Units& units) {
  const int IOUT = units.LIST;
  // Priorities concern diversions from another segment. Lakes, which have a negative SEGDIVFROM,
  // and segments that divert nothing are left alone.
  if (s.SEGDIVFROM <= 0) return;
  if (s.IPRIOR > 0) {
    units.write(IOUT, "(1X,/,1X,'*** WARNING *** IPRIOR > 0 FOR NSEG = ',I6,/,"
                      "1X,'THIS OPTION NOT YET AVAILABLE; CODE WILL ASSUME IPRIOR = 0')"_f, s.NSEG);
    s.IPRIOR = 0;
  }
  // Together with the test above this leaves IPRIOR between -3 and 0: both 2 and -5 become 0.
  if (s.IPRIOR < -3) {
    units.write(IOUT, "(1X,/,1X,'*** WARNING *** IPRIOR < -3 FOR NSEG = ',I6,/,"
                      "1X,'THIS VALUE IS OUT OF RANGE; CODE WILL ASSUME IPRIOR = 0')"_f, s.NSEG);
    s.IPRIOR = 0;
  }
  // Here QINFLOW is a share of the flow, not a rate: 0.25 is kept, while 1.5 is set to 0 and
  // nothing is diverted. A NaN counts as out of range too.
  if (s.IPRIOR == -2 && !(s.QINFLOW >= 0 && s.QINFLOW <= 1)) {
    units.write(IOUT,
                "(1X,/,1X,'*** WARNING *** IPRIOR = -2 FOR NSEG = ',I6,' & FLOW VALUE IS OUT OF RANGE (.0 - 1.);',/,"
                "1X,'ASSUME NO DIVERSION OF FLOW')"_f,
                s.NSEG);
    s.QINFLOW = 0;
  }
}

// Numbers without which the equations of a reach have no sense.
void checkNumbers(const Segment& s, Units& units) {
  const Channel& c = s.channel;
  const auto refuse = [&](std::string_view what) {
    units.write(units.LIST, "(1X,/,1X,'ERROR: SEGMENT',I6,' NEEDS ',A)"_f, s.NSEG, what);
    USTOP();
  };
  // Testing for the good case and negating it also refuses a NaN, which a plain test for values
  // below 0 would let through. The tests that follow have the same form.
  if (!(s.up.BEDK >= 0 && s.down.BEDK >= 0)) refuse("STREAMBED CONDUCTIVITIES THAT ARE NOT BELOW 0");
  // A width of 0 is accepted for ICALC 0 but not for ICALC 1.
  if (c.ICALC == 0 && !(s.up.WIDTH >= 0 && s.down.WIDTH >= 0)) refuse("WIDTHS THAT ARE NOT BELOW 0");
  if (c.ICALC == 1 && !(s.up.WIDTH > 0 && s.down.WIDTH > 0)) refuse("WIDTHS ABOVE 0");
  if (c.ICALC == 3 && !(c.CDPTH > 0 && c.FDPTH > 0 && c.AWDTH > 0 && c.BWDTH >= 0))
    refuse("CDPTH, FDPTH AND AWDTH ABOVE 0, AND A BWDTH THAT IS NOT BELOW 0");
}

// ---- Channels ----

void checkSection(const Segment& s, Units& units) {
  const int IOUT = units.LIST;
  const Channel& c = s.channel;
  // The tolerance lets rounding in the input pass: 0.00000005 counts as zero, 0.001 stops the run.
  if (std::abs(c.X[0]) > 1e-7) {
    units.write(IOUT, "(1X,/,1X,'*** ERROR *** EIGHT POINT CROSS SECTION FOR STREAM SEGMENT ',I6,"
                      "' DOES NOT BEGIN WITH ZERO FOR FIRST VALUE --PROGRAM STOPPING')"_f, s.NSEG);
    USTOP();
  }
  const auto refuse = [&](std::string_view distance, int point, Real value, std::string_view rule) {
    units.write(IOUT, "(1X,/,1X,'*** ERROR *** STREAM SEGMENT ',I6,' HAS A NEGATIVE ',A,' DISTANCE FOR POINT ',I5,"
                      "' INPUT VALUE IS ',E10.3,/,1X,A)"_f, s.NSEG, distance, point, value, rule);
    USTOP();
  };
  for (int n = 1; n <= 8; ++n) {
    const Real X = c.X[static_cast<std::size_t>(n) - 1], Z = c.Z[static_cast<std::size_t>(n) - 1];
    if (!(X >= 0))
      refuse("X", n, X,
             "ALL VALUES MUST BE POSITIVE WITH FIRST X VALUE STARTING AT EXTREME LEFT EDGE OF SECTION LOOKING "
             "DOWNSTREAM PROGRAM STOPPING");
    // The Z values are numbered on from the eight X values, so the third Z is reported as point
    // 11.
    if (!(Z >= 0)) refuse("Z", n + 8, Z, "ALL VALUES MUST BE POSITIVE RELATIVE TO STREAMBED ELEVATION ");
  }
  // Water needs both a width and a difference in height: eight equal Z values, or X values that
  // are all 0, leave no room for it.
  if (std::ranges::minmax(c.X).max > 0 && std::ranges::minmax(c.Z).max > std::ranges::minmax(c.Z).min) return;
  units.write(IOUT, "(1X,/,1X,'*** ERROR *** THE CROSS SECTION OF STREAM SEGMENT ',I6,' HAS NO ROOM FOR WATER')"_f,
              s.NSEG);
  USTOP();
}

void checkRoughness(const Segment& s, Real MANNCONST, Units& units) {
  const int IOUT = units.LIST;
  const Channel& c = s.channel;
  // Comes before the roughness because both kinds of channel use this constant.
  if (!(MANNCONST > 0)) {
    units.write(IOUT, "(1X,/,1X,'*** ERROR *** CONSTANT FOR MANNINGS EQUATION MUST BE ABOVE ZERO WHEN ICALC IS',I3)"_f,
                c.ICALC);
    USTOP();
  }
  if (c.ICALC == 1 && !(c.ROUGHCHAN > 0)) {
    units.write(IOUT, "(1X,/,1X,'*** ERROR *** ROUGHNESS COEFFICIENT WHEN ICALC = 1 IS LESS THAN OR EQUAL TO ZERO',/,"
                      "1X,'VALUE IS ',1PE10.3,/,1X,'PROGRAM STOPPING')"_f, c.ROUGHCHAN);
    USTOP();
  }
  if (c.ICALC == 2 && !(c.ROUGHCHAN > 0)) {
    units.write(
        IOUT,
        "(1X,/,1X,'*** ERROR *** ROUGHNESS COEFFICIENT FOR CHANNEL WHEN ICALC =2 IS LESS THAN OR EQUAL TO ZERO',/,"
        "1X,' VALUE IS ',1PE11.3,/,1X,'PROGRAM STOPPING')"_f,
        c.ROUGHCHAN);
    USTOP();
  }
  // Only ICALC 2 has banks with a roughness of their own, so ICALC 1 isn't asked for one.
  if (c.ICALC == 2 && !(c.ROUGHBANK > 0)) {
    units.write(IOUT,
                "(1X,/,1X,'*** ERROR *** ROUGHNESS COEFFICIENT FOR BANK WHEN ICALC =2 IS LESS THAN OR EQUAL TO ZERO',/,"
                "1X,' VALUE IS ',1PE11.3,/,1X,'PROGRAM STOPPING')"_f,
                c.ROUGHBANK);
    USTOP();
  }
}

void checkTable(Segment& s, Units& units) {
  const int IOUT = units.LIST;
  std::vector<Channel::Point>& table = s.channel.table;
  // Mends a value through the reference it gets. The replacement is also passed as text, so that
  // the listing shows it plainly.
  const auto reset = [&](Real& value, std::string_view name, Real least, std::string_view shown) {
    if (value > 0) return;
    units.write(
        IOUT,
        "(1X,/,1X,'*** WARNING *** FIRST ',A,' VALUE IN TABLE OF FLOW VERSUS DEPTH AND WIDTH IS LESS THAN OR "
        "EQUAL TO ZERO FOR SEGMENT NUMBER ',I6,/,1X,'VALUE SHOULD BE GREATER THAN ZERO-- IT HAS BEEN RESET TO ',A,"
        "' BUT MAY CAUSE INSTABILITY')"_f,
        name, s.NSEG, shown);
    value = least;
  };
  // The first row must exist and is mended before the rows are compared, since the second is
  // measured against it. A first flow of 0 becomes 0.1, after which a second flow of 0.05 stops
  // the run although it was above the 0 in the input.
  reset(table.front().flow, "FLOW", 0.1, "0.1");
  reset(table.front().depth, "DEPTH", 0.01, "0.01");
  reset(table.front().width, "WIDTH", 1, "1.0");

  const auto tell = [&](std::string_view kind, std::string_view name, Real value, int n, std::string_view relation) {
    units.write(IOUT,
                "(1X,/,1X,'*** ',A,' *** SEGMENT NUMBER ',I6,' HAS SPECIFIED ',A,' VALUE OF ',1PE10.2,' IN LOCATION ',"
                "I5,' THAT IS ',A,' PRECEDING VALUE')"_f,
                kind, s.NSEG, name, value, n, relation);
  };
  for (std::size_t n = 1; n < table.size(); ++n) {
    const Channel::Point &before = table[n - 1], &p = table[n];
    const int location = static_cast<int>(n) + 1;
    // Flow and depth have to rise strictly from row to row, so a repeated value stops the run as
    // well.
    if (!(p.flow > before.flow)) {
      tell("ERROR", "FLOW", p.flow, location, "LESS THAN OR EQUAL TO");
      units.write(IOUT, "(1X,'FLOW VALUES MUST BE GREATER THAN PRECEDING VALUE IN TABLE-- PROGRAM STOPPING')"_f);
      USTOP();
    }
    if (!(p.depth > before.depth)) {
      tell("ERROR", "DEPTH", p.depth, location, "LESS THAN OR EQUAL TO");
      units.write(IOUT, "(1X,'DEPTH VALUES MUST BE GREATER THAN PRECEDING VALUE IN TABLE-- PROGRAM STOPPING')"_f);
      USTOP();
    }
    if (!(p.width > 0)) {
      units.write(
          IOUT, "(1X,/,1X,'*** ERROR *** SEGMENT NUMBER ',I6,' HAS A WIDTH THAT IS NOT ABOVE ZERO IN LOCATION ',I5)"_f,
          s.NSEG, location);
      USTOP();
    }
    // A narrower width is unusual but usable, hence only a warning; a width that stays the same
    // passes silently.
    if (p.width < before.width) {
      tell("WARNING", "WIDTH", p.width, location, "LESS THAN");
      units.write(IOUT, "(1X,'FOR MOST CHANNELS, WIDTH NORMALLY INCREASES WITH FLOW')"_f);
    }
  }
}

}  // namespace

void checkSegments(Sfr& sfr, int KPER, Units& units) {
  for (Segment& s : sfr.segments) {
    checkDefinition(s, sfr, KPER, units);
    checkPriority(s, units);
    checkNumbers(s, units);
  }
}

void checkChannels(Sfr& sfr, Units& units) {
  for (Segment& s : sfr.segments) {
    // ICALC 0 and 3 have nothing to test here.
    const int ICALC = s.channel.ICALC;
    if (ICALC == 2) checkSection(s, units);
    if (ICALC == 1 || ICALC == 2) checkRoughness(s, sfr.MANNCONST, units);
    if (ICALC == 4) checkTable(s, units);
  }
  units.write(units.LIST, "(/)"_f);
}

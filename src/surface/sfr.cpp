/*
 * Reads the first record of the stream input and sets up the package from it, then answers two
 * questions for the lakes. GWF1SFR2AL takes one Sfr through reading, normalizing, listing,
 * checking and counting of space; the order matters, because checkWaves can still change what
 * countSpace counts. Input that can't be used either stops the run through USTOP or, when it only
 * means that there are no streams, gives a null pointer. requireLakes and lakeOutflow work later,
 * on segments that have been filled in by then.
 */
#include "surface/sfr.h"

#include <cmath>
#include <limits>

#include "util/words.h"

namespace {

constexpr int largest = std::numeric_limits<int>::max();

// The items of the first record. The last ones stand there only when NSTRM is below 0.
void readFirstRecord(Sfr& sfr, Units& units) {
  const int IOUT = units.LIST;
  Words record(UREADCOMMENT(sfr.IN, IOUT, units), sfr.IN, IOUT, units);
  // Each call takes the next item, so the order of the assignments below is that of the record.
  // The lower limit keeps -NSTRM, -NTRAILWAVES and -SFROUTUNIT within an int, since the smallest
  // int has no positive counterpart.
  const auto integer = [&] { return std::max(record.integer(), -largest); };
  sfr.NSTRM = integer();
  sfr.NSS = std::max(integer(), 0);
  sfr.NSFRPAR = integer();
  sfr.NPARSEG = integer();
  sfr.MANNCONST = record.real();
  sfr.DLEAK = record.real();
  sfr.SFRCBCUNIT = integer();
  sfr.SFROUTUNIT = integer();
  // Without the minus sign ISFROPT stays 0 and UZACTIVE false, as Sfr sets them.
  if (sfr.NSTRM >= 0) return;

  if (sfr.NSFRPAR > 0) {
    units.write(IOUT, "(1X,/,1X,' NSTRM IS NEGATIVE AND NSFRPAR IS GREATER THAN ZERO ',/,"
                      "1X,'ALTERNATE SFR2 OPTIONS DO NOT SUPPORT PARAMETERS--PROGRAM STOPPING')"_f);
    USTOP();
  }
  // From here on the sign has done its work, and NSTRM is a plain count: -12 in the file means 12
  // reaches and that ISFROPT follows.
  sfr.NSTRM = -sfr.NSTRM;
  sfr.ISFROPT = integer();
  if (sfr.ISFROPT < 0 || sfr.ISFROPT > 5) {
    units.write(IOUT, "(1X,/,1X,'ERROR: ISFROPT MUST BE 0 TO 5, IT IS',I11)"_f, sfr.ISFROPT);
    USTOP();
  }
  if (sfr.ISFROPT < 2) return;
  sfr.UZACTIVE = true;
  sfr.NTRAILWAVES = integer();
  sfr.NUZCELLS = integer();
  sfr.NWAVESETS = integer();
}

void announce(const Sfr& sfr, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'NUMBER OF STREAM NODES IS',I5,/,1X,'NUMBER OF STREAM SEGMENTS IS',I5,/,"
                    "1X,'NUMBER OF STREAM PARAMETERS IS',I5,/,"
                    "1X,'NUMBER OF STREAM SEGMENTS DEFINED USING PARAMETERS IS',I5,/,"
                    "1X,'MAXIMUM ERROR FOR STREAM LEAKAGE RATES IS',1PE10.2,/,"
                    "1X,'CONSTANT FOR MANNINGS EQUATION IS ',E11.4,/)"_f,
              sfr.NSTRM, sfr.NSS, sfr.NSFRPAR, sfr.NPARSEG, sfr.DLEAK, sfr.MANNCONST);
  // Goes by ISFROPT alone. When checkWaves later clears UZACTIVE, it lists that itself.
  units.write(IOUT, "(1X,'UNSATURATED FLOW BENEATH STREAMS IS ',A)"_f, sfr.ISFROPT < 2 ? "INACTIVE" : "ACTIVE");
  if (sfr.ISFROPT == 1) units.write(IOUT, "(1X,'USING DATA INPUT MODIFIED FROM ORIGINAL SFR PROGRAM')"_f);
  units.flowUnits.insert(sfr.SFRCBCUNIT);
  if (sfr.SFROUTUNIT < 0) units.flowUnits.insert(-sfr.SFROUTUNIT);
  if (sfr.SFROUTUNIT > 0) units.resultUnits[sfr.SFROUTUNIT] = {"STREAM REACHES", Form::Formatted, true};
  if (sfr.SFRCBCUNIT > 0)
    units.write(IOUT, "(1X,' FLOW TO AND FROM GROUND WATER FOR EACH STREAM REACH WILL BE SAVED ON UNIT',I3)"_f,
                sfr.SFRCBCUNIT);
  if (sfr.SFROUTUNIT > 0)
    units.write(IOUT, "(1X,'STREAM OUTPUT WILL BE WRITTEN TO FILE ON UNIT ',I3)"_f, sfr.SFROUTUNIT);
}

// Says why there are no streams, if so.
bool isTurnedOff(const Sfr& sfr, Units& units) {
  if (sfr.NSTRM < 1 || sfr.NSS < 1) {
    units.write(units.LIST, "(1X,/,1X,'NO STREAM REACHES (NSTRM) AND/OR SEGMENTS (NSS)--',/,"
                            "1X,' SFR PACKAGE BEING TURNED OFF')"_f);
    return true;
  }
  if (sfr.NSFRPAR > 0 && sfr.NPARSEG <= 0) {
    units.write(units.LIST,
                "(1X,/,1X,'NO STREAM SEGMENTS DEFINED BY PARAMETERS--NSFRPAR GT ZERO AND NPARSEG LE ZERO',/,"
                "1X,' SFR PACKAGE BEING TURNED OFF')"_f);
    return true;
  }
  return false;
}

// Nobody knows how much solute water takes along through unsaturated ground.
void requireSoluteOnItsWay(const Sfr& sfr, Units& units) {
  if (!sfr.solute || sfr.ISFROPT < 2) return;
  units.writeFree(units.IOUTQSL, " QSL AND UNSATURATED FLOW IN SFR2 ARE NOT COMPATIBLE.");
  USTOP("QSL-SFR2 ERROR");
}

// Runs only while UZACTIVE is set. The sign is dropped before the limits are tested, so -5
// trailing waves go on as 5, while -2 becomes 2 and stops the run. Zero returns early: the other
// two counts don't matter then, and ISFROPT keeps its value, so that the soils are still counted.
void checkWaves(Sfr& sfr, Units& units) {
  const int IOUT = units.LIST;
  if (sfr.NTRAILWAVES < 0) {
    units.write(IOUT, "(1X,/,1X,'NUMBER OF TRAILING WAVES IS LESS THAN ZERO--SETTING VALUE TO A POSITIVE VALUE')"_f);
    sfr.NTRAILWAVES = -sfr.NTRAILWAVES;
  }
  if (sfr.NTRAILWAVES == 0) {
    units.write(IOUT,
                "(1X,/,1X,'VERTICAL FLOW THROUGH UNSATURATED ZONE IS ACTIVE AND NUMBER OF TRAILING WAVES IS ZERO--  "
                "RESETTING UNSATURATED FLOW TO BE INACTIVE ')"_f);
    sfr.UZACTIVE = false;
    return;
  }
  if (sfr.NTRAILWAVES >= 3 && sfr.NUZCELLS >= 1 && sfr.NWAVESETS >= 3) return;
  units.write(IOUT,
              "(1X,/,1X,'ERROR: UNSATURATED FLOW BENEATH STREAMS NEEDS NTRAILWAVES OF 3 OR MORE, NUZCELLS OF 1 OR',/,"
              "1X,'MORE, AND NWAVESETS OF 3 OR MORE. THEY ARE',3I11)"_f,
              sfr.NTRAILWAVES, sfr.NUZCELLS, sfr.NWAVESETS);
  USTOP();
}

// Adds to the totals and lists the same numbers. A part that isn't in use still counts with a
// small fixed size, such as 1 for soils. With 10 reaches, 2 segments and no parameters, lakes,
// solutes or unsaturated ground, RX gets 240 + 384 + 4 + 8 + 11 + 1 + 3 + 1 + 1 + 50 = 703, IR 74
// and RZ 620.
void countSpace(const Sfr& sfr, bool lakes, Space& space, Units& units) {
  const long reaches = sfr.NSTRM, segments = sfr.NSS, records = segments + sfr.NPARSEG;
  const bool ground = sfr.ISFROPT >= 2, waves = sfr.UZACTIVE;
  const long subcells = waves ? Space::elements(reaches, sfr.NUZCELLS) : 1;
  const long slots = waves ? Space::elements(subcells, Space::elements(sfr.NWAVESETS, sfr.NTRAILWAVES)) : 1;
  const long soils = ground ? reaches : 1, profiles = waves ? 21 * reaches : 1;
  const long solutes = sfr.solute ? reaches + 3 * records + segments + 6 : 11, joints = lakes ? 3 * segments : 8;
  const long RX = 24 * reaches + (26 + 16 + 150) * records + 2 * segments + joints + solutes + soils + 3 * profiles +
                  subcells + (waves ? 6 : 1) + 5 * reaches;
  const long IR = 5 * reaches + 7 * records + segments + 2 * subcells + 5 * slots + (waves ? sfr.NUZCELLS : 1);
  const long RZ = 600 * (lakes ? segments : 1) + 4 * soils + (waves ? reaches : 1) + 8 * slots + 7 * subcells;
  space.RX += RX;
  space.IR += IR;
  space.RZ += RZ;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY SFR2')"_f, RX);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RZ ARRAY ARE USED BY SFR2')"_f, RZ);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED BY SFR2')"_f, IR);
}

}  // namespace

std::unique_ptr<Sfr> GWF1SFR2AL(int IN, bool lakes, bool solute, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'SFR2 -- STREAMFLOW ROUTING PACKAGE, VERSION 2.7, 03/16/2009',/,"
                    "9X,'INPUT READ FROM UNIT',I4)"_f, IN);
  auto sfr = std::make_unique<Sfr>();
  sfr->IN = IN;
  sfr->solute = solute;
  sfr->lakes = lakes;
  readFirstRecord(*sfr, units);
  // Parameters and their segment records count only together: NSFRPAR of 0 with NPARSEG of 4
  // leaves both at 0. This has to come before the listing and before isTurnedOff, which tests the
  // pair.
  if (sfr->NSFRPAR < 1) sfr->NSFRPAR = sfr->NPARSEG = 0;
  sfr->NPARSEG = std::max(sfr->NPARSEG, 0);
  announce(*sfr, units);
  requireSoluteOnItsWay(*sfr, units);
  // Comes after announce, so that the list shows the counts that led to this, and before
  // countSpace, so that absent streams take no space.
  if (isTurnedOff(*sfr, units)) return nullptr;
  if (sfr->UZACTIVE) checkWaves(*sfr, units);
  // Written as a negation so that a DLEAK that isn't a number is replaced, too.
  if (!(sfr->DLEAK > 0)) {
    units.write(IOUT, "(1X,/,1X,'*** WARNING ***   DLEAK IS LESS THAN OR EQUAL TO ZERO --- "
                      "DLEAK ASSIGNED A VALUE OF 0.0001')"_f);
    sfr->DLEAK = 0.0001;
  }
  countSpace(*sfr, lakes, space, units);
  return sfr;
}

// ---- For lakes ----

void requireLakes(const Sfr& sfr, int NLAKES, Units& units) {
  for (const Sfr::Segment& s : sfr.segments)
    for (const int number : {s.SEGOUTTO, s.SEGDIVFROM}) {
      // Zero and segment numbers pass as well, as only numbers below 0 name lakes. With 3 lakes,
      // -3 passes and -4 stops the run.
      if (number >= -NLAKES) continue;
      units.write(units.LIST,
                  "(1X,/,1X,'ERROR: STREAM SEGMENT',I6,' IS JOINED WITH LAKE',I11,', BUT THERE ARE',I6,' LAKES')"_f,
                  s.NSEG, -static_cast<long>(number), NLAKES);
      USTOP();
    }
}

// Takes the depth at the upper end of the segment and the slope of its first reach, so the segment
// must have a reach once the water stands above the bed.
LakeOutflow lakeOutflow(const Sfr& sfr, const Sfr::Segment& s, double stage) {
  const double depth = stage - s.up.BEDTOP;
  // Also keeps the division by depth below away from zero.
  if (depth <= 0 || s.channel.ICALC == 0) return {};
  const Sfr::Reach& first = s.reaches.front();
  const double K = sfr.MANNCONST * std::sqrt(first.slope), more = 1e-7;
  const auto flow = [&](double d) {
    return s.channel.ICALC == 2 ? SGWF1SFR2XSAREA(d, s.channel, K).flow : waterAt(d, s.channel, K, s.up.WIDTH).flow;
  };
  const double Q = flow(depth);
  // For ICALC 1 the flow is taken to grow with depth to the power 5/3, whose derivative is 5/3 Q /
  // depth: a flow of 6 at a depth of 2 gives 5. Other channels get a difference quotient over a
  // tiny step upward, which never leaves the range of positive depths.
  return {.flow = Q, .slope = s.channel.ICALC == 1 ? 5. / 3 * Q / depth : (flow(depth + more) - Q) / more};
}

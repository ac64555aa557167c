/*
 * Takes in the list of MNW2 wells to observe and counts the room that wells through several layers
 * need. QSL1MNWODF reads how many wells there are, so it must come before QSL1MNWOAL, which counts
 * with that number, and before QSL1MNWORP, which reads one entry for each. QSL1MNWORP looks every
 * name up among the wells of MNW2 and leaves the matches in `boreholes`, in the order of the
 * input.
 */
#include "transport/reports/mnwo.h"

#include "wells/mnw1.h"
#include "wells/mnw2.h"
#include "wells/mnw2input.h"

// Both checks protect later steps: QSL1MNWORP uses the MNW2 data without testing that it is there,
// and its loop needs a count of at least 1 to read anything.
void QSL1MNWODF(int IN, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL;
  if (!options.has("MNW2")) {
    units.writeFree(IOUT, "***ERROR*** : MNWO PACKAGE CAN ONLY BE USED IF MNW2 PACKAGE IS ACTIVE");
    USTOP("MNWO ERROR");
  }
  units.readFree(IN, options.MNWOBS);
  if (options.MNWOBS >= 1) return;
  units.writeFree(IOUT, "MNWOBS MUST BE > 0");
  USTOP();
}

void QSL1MNW1AL(const Mnw1& mnw1, Space& space, Units& units) {
  if (mnw1.mxwel2 < 1) return;
  space.IR += mnw1.mxwel2;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN IR ARRAY ARE USED BY QSL-MNW')"_f, mnw1.mxwel2);
}

void QSL1MNW2AL(const Mnw2& mnw2, Space& space, Units& units) {
  if (mnw2.MNWMAX < 1) return;
  space.IR += mnw2.MNWMAX;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN IR ARRAY ARE USED BY QSL-MNW2')"_f, mnw2.MNWMAX);
}

void QSL1MNWOAL(const Mnw2& mnw2, const TransportOptions& options, Space& space, Units& units) {
  const int IOUT = units.IOUTQSL;
  // Two integers for each observed well and one for each MNW2 well, and seven reals for each MNW2
  // well. With MNWOBS = 3 and MNWMAX = 10 that is 16 and 70.
  const long IR = 2L * options.MNWOBS + mnw2.MNWMAX, RX = 7L * mnw2.MNWMAX;
  space.IR += IR;
  space.RX += RX;
  units.write(IOUT, "(1X,I8,' ELEMENTS IN IR ARRAY ARE USED BY MNWO')"_f, IR);
  units.write(IOUT, "(1X,I8,' ELEMENTS IN RX ARRAY ARE USED BY MNWO')"_f, RX);
}

void QSL1MNWORP(Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL, IN = t.files.unit("MNWO"), MNWOBS = t.options.MNWOBS;
  if (MNWOBS == 1) units.write(IOUT, "(///,'SITE ID FOR',I4,' MNW WELL DESIGNATED FOR OBSERVATION:')"_f, MNWOBS);
  else units.write(IOUT, "(///,'SITE IDS FOR',I4,' MNW WELLS DESIGNATED FOR OBSERVATION:')"_f, MNWOBS);
  units.write(IOUT, "(/,'  WELL #   SITE ID         UNIT  MNWOflag')"_f);
  const ReadingPhase reading(units);
  for (int k = 1; k <= MNWOBS; ++k) {
    std::string MNWOLST;
    Mnwi::Observed o{};
    units.readFree(IN, MNWOLST, o.unit, o.solute);
    // The name is brought into the form of wellName before the search, since `byName` is searched
    // for an exact match. The listing shows this form, not the text as it was read.
    MNWOLST = wellName(MNWOLST);
    units.write(IOUT, k == 1 ? "(I8,3X,A12,I8,I8)"_f : "(I8,3X,A12,I8,I10)"_f, k, MNWOLST, o.unit, o.solute);
    const auto found = t.others.mnw2->byName.find(MNWOLST);
    if (found == t.others.mnw2->byName.end()) {
      units.writeFree(IOUT, "***ERROR***   SITE FOR MNWO WELL DESIGNATED FOR OBSERVATION NOT FOUND");
      USTOP("MNWO ERROR");
    }
    o.well = found->second;
    t.outputs.boreholes.push_back(o);
  }
  units.write(IOUT, "(/,'DATA FOR MNW WELLS DESIGNATED FOR OBSERVATION WILL BE WRITTEN ON UNIT NUMBERS LISTED ABOVE',/,/,"
                    "'MNWO OUTPUT:',/,'MNWOflag = 0: TIME, CONCENTRATION AT WELL',/,"
                    "'MNWOflag = 1: TIME, CONCENTRATION AT WELL, PLUS EXTENDED MNW MASS FLUX INFO',/,"
                    "'MNWOflag = 2: TIME, CONCENTRATION AT WELL, PLUS CONCENTRATIONS AT WELL NODES',/,"
                    "'MNWOflag = 3: TIME, CONCENTRATION AT WELL, MASS FLUX INFO, CONC. AT WELL NODES')"_f);
}

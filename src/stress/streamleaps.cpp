/*
 * Writes to the listing the notices about streams whose iterations swung between two states, and
 * adds one to the caller's NOTICECOUNT for each.
 */
#include "stress/streamleaps.h"

void noteRefusal(int segment, int& NOTICECOUNT, Units& units) {
  ++NOTICECOUNT;
  units.write(units.LIST, "(1X,/,' ***NOTICE***  THE DIVERSION INTO STREAM SEGMENT',I6,"
                          "' FINDS ENOUGH WATER AND TOO LITTLE IN TURN:',/,"
                          "' IT GETS NOTHING IN THIS TIME STEP')"_f, segment);
}

void noteDrying(int segment, int reach, int& NOTICECOUNT, Units& units) {
  ++NOTICECOUNT;
  // The text names the reach first, so the arguments stand in the reverse order of the parameters.
  units.write(units.LIST, "(1X,/,' ***NOTICE***  REACH',I6,' OF STREAM SEGMENT',I6,' IS WET AND DRY IN TURN:',/,"
                          "' ITS STAGE FALLS WITH ITS FLOW IN THIS TIME STEP')"_f, reach, segment);
}

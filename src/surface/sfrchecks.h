#pragma once
#include "surface/sfr.h"

// What the SFR file says of the segments in a stress period must make sense. Some of it is mended with a warning.
void checkSegments(Sfr& sfr, int KPER, Units& units);
void checkChannels(Sfr& sfr, Units& units);

// Diversions can have the elevations of their bed given as depths below the land.
inline bool isBelowLand(const Sfr& sfr, const Sfr::Segment& s) {
  return (sfr.INPRTFLG == 2 || sfr.INPRTFLG == -2) && s.SEGDIVFROM > 0 && (sfr.ISFROPT == 0 || sfr.ISFROPT >= 4);
}

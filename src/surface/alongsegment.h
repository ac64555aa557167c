#pragma once
#include "surface/sfr.h"

// Calls work(reach, part) for the reaches of a segment, downstream. `part` tells where the middle of the reach lies: 0
// is the upper end of the segment, 1 the lower one.
template <class Work>
void alongSegment(Sfr::Segment& segment, Work work) {
  double passed = 0;
  for (Sfr::Reach& r : segment.reaches) {
    work(r, (passed + 0.5 * r.length) / segment.length);
    passed += r.length;
  }
}

inline double between(double up, double down, double part) { return up - (up - down) * part; }

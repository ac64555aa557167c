#pragma once
#include "records/units.h"
#include "state/cells.h"

// The flow of a stream decides about heads, and the heads about the flow. Where that is a leap, no state may agree with itself,
// and the iterations of a time step would swing for ever. Both stream packages let them do so MXSWINGS times. Then a diversion
// that gets all it wants or nothing gets nothing, and a reach that is wet and dry in turn dries without a leap.
constexpr int MXSWINGS = 3;

// What a diversion takes is missing below. So its source can lose more to the ground water and have too little left, and enough
// again once the diversion is refused. In the end it stays refused until the next time step.
template <class Segment>
void decide(Numbered<Segment>& segments, Segment& diversion, bool tooMuch) {
  if (diversion.refused && !tooMuch) {
    if (diversion.served == MXSWINGS) return;
    if (++diversion.served == MXSWINGS)
      for (Segment& s : segments)
        if (s.served < MXSWINGS) s.served = 0;  // it may only have swung with this one
  }
  diversion.refused = tooMuch;
}

// Tell the user where that isn't what anybody would expect.
void noteRefusal(int segment, int& NOTICECOUNT, Units& units);
void noteDrying(int segment, int reach, int& NOTICECOUNT, Units& units);

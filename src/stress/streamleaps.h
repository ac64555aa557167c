#pragma once
#include <limits>

#include "records/units.h"

// The flow of a stream decides about heads, and the heads about the flow. Where that is a leap, no state may agree with itself,
// and the iterations of a time step would swing for ever. Both stream packages let them do so MXSWINGS times. Then a diversion
// that gets all it wants or nothing gets nothing, and a reach that is wet and dry in turn dries without a leap.
constexpr int MXSWINGS = 3;

// How a reach comes to be dry in the iterations of a time step, or a diversion to be refused. A search for heads begins without any leaps: see
// Easing::upstream.
struct Swing {
  static constexpr int WITHOUT_LEAPS = std::numeric_limits<int>::max();
  bool down = false;  // in the last one
  int times = 0;      // that it came down
  bool isEndless() const { return times > MXSWINGS; }
  void learn(bool isDown, bool leaps = true) {
    if (!leaps) times = WITHOUT_LEAPS;
    else times = times == WITHOUT_LEAPS ? 0 : times + (isDown && !down);
    down = isDown;
  }
};

// What a diversion takes is missing below. So its source can lose more to the ground water and have too little left, and enough
// again once the diversion is refused. In the end it stays refused until the next time step.
template <class Segment>
void decide(Segment& diversion, bool tooMuch) {
  diversion.refused = tooMuch || diversion.refusal.isEndless();
}

// Tell the user where that isn't what anybody would expect.
void noteRefusal(int segment, int& NOTICECOUNT, Units& units);
void noteDrying(int segment, int reach, int& NOTICECOUNT, Units& units);

#pragma once
#include "solvers/pcg.h"

// Only conjugate gradients let levels that cells share follow the heads. Other solvers leave them where they are, and in tight ground
// heads and levels would follow each other in steps that are a tiny part of their way: too small to be told from rest. So once such a
// solver has moved the heads, these and the levels go the rest of the way together.
class LevelFollower {
 public:
  // `before` are the heads that the solver began with. Tells whether they had next to nothing left to go, or that they can't be found.
  Solved follow(const Cells<double>& before, double HCLOSE, const Grid& grid, const Time& time, Flow& flow, Units& units);

 private:
  Pcg pcg;
};

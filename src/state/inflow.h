#pragma once
#include "state/flow.h"

// What comes into a cell from outside while its head is near h: rate + slope · (level − h). Below 0 it goes out.
//
// A boundary package says in one function, `inflow`, how its water flows. The equation of the cell and the budget both come
// from that, so they can't disagree.
struct Inflow {
  double rate = 0;   // length³/time
  double slope = 0;  // length²/time
  double level = 0;  // a head
  double at(double h) const { return rate + slope * (level - h); }
  bool operator==(const Inflow&) const = default;
};

inline void addInflow(const Inflow& q, int cell, Flow& flow) {
  flow.HCOEF[cell] -= q.slope;
  flow.RIGHTSIDE[cell] -= q.rate + q.slope * q.level;
}

// Leakage through a bed with the conductance C that lies under water up to `stage`. Once the head is below the bottom of
// the bed, it draws no more water.
inline Inflow throughBed(double C, double stage, double bottom, double h) {
  if (h > bottom) return {.slope = C, .level = stage};
  return {.rate = C * (stage - bottom)};
}

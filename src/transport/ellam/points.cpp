#include "transport/ellam/points.h"

// Into equal pieces. Where water flows apart within one, this one is divided there.
void Points::divide(int cell, Axis axis) {
  const Through& q = water.flows[cell][axis];
  const double length = 1.0 / counts[axis], apart = q.low < 0 && q.high > 0 ? q.low / (q.low - q.high) : -1;
  pieces[axis].clear();
  for (int n = 0; n < counts[axis]; ++n) {
    const double begin = n * length, end = begin + length;
    if (begin < apart && apart < end) {
      pieces[axis].push_back({(begin + apart) / 2, apart - begin});
      pieces[axis].push_back({(apart + end) / 2, end - apart});
    } else {
      pieces[axis].push_back({begin + length / 2, length});
    }
  }
}

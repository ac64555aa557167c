#pragma once
#include <limits>

#include "flow/easing.h"
#include "flow/flowpackage.h"

// What the heads leave of the water in a layer's cells, which are numbered from 0 here.
struct SaturatedLayer {
  static constexpr double NOTHING = -std::numeric_limits<double>::infinity();

  SaturatedLayer(const FlowPackage& package, int k, const Flow& flow)
      : TOP(package.grid.top(k).data()), BOT(package.grid.bottom(k).data()), HNEW(flow.HNEW.layer(k).data()),
        IBOUND(flow.IBOUND.layer(k).data()), convertible(package.LAYFLOWTYPE(k)),
        limited(package.headLimitedByTop(k)), least(flow.easing ? EASED_LEFT : 0) {}
  bool hasWaterTable(int t) const { return convertible && IBOUND[t] != 0 && (!limited || HNEW[t] < TOP[t]); }
  double top(int t) const { return hasWaterTable(t) ? HNEW[t] : TOP[t]; }
  double thickness(int t) const { return IBOUND[t] != 0 ? top(t) - BOT[t] : 0; }
  double waterTop(int t) const { return IBOUND[t] != 0 ? top(t) : NOTHING; }
  // So much of a cell's upper half resists what comes down into it: nothing where that falls on a water table. So the inflow leaps when the head
  // passes the top. A cell that gets too much below it and too little above has no head that suits either: see easing.h.
  double upperHalf(int t) const { return hasWaterTable(t) ? least : 1; }
  const Real *TOP, *BOT;
  const double* HNEW;
  const int* IBOUND;
  bool convertible, limited;
  double least;
};

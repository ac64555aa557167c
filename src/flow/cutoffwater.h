#pragma once
#include "flow/flowpackage.h"

// A dry cell conducts nothing, and only a wettable one comes back. So water that stands in the layer above it can't seep down to
// a water table below, as it would if one layer took the place of the two; and water below it that stands higher than its bottom
// can't rise into it, nor reach a spring there. Tells where that is, again only when there are more such cells than before.
class CutOffWater {
 public:
  void tell(const FlowPackage& package, const Flow& flow, Units& units);  // for the heads of now

 private:
  struct Cells {
    int count = 0, first = 0;
    void add(int n);
  };

  int mostAbove = 0, mostBelow = 0;
};

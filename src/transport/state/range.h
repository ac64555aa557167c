#pragma once
#include <algorithm>

// The lowest and the highest one of some concentrations.
struct Range {
  double least = 1e300, most = -1e300;
  void add(double C) {  // few are new: the others write nothing
    if (C < least) least = C;
    if (C > most) most = C;
  }
  double nearest(double C) const { return std::max(least, std::min(C, most)); }

  // How particles follow their cell. All go the same part of their way to the end of the range, so that none leaves it.
  struct Change {
    double factor = 1, term = 0;
    double operator()(double C) const { return factor * C + term; }
  };
  Change follow(double before, double after) const {
    if (after == before) return {};
    const double end = after > before ? most : least, part = (after - before) / (end - before);
    return {1 - part, part * end};
  }
};

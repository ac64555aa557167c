#pragma once
#include <algorithm>

// The listing tells how many array elements the parts of a model take. These are counts only: storage belongs to the
// objects that use it.
struct Space {
  long GX = 0, GZ = 0, IG = 0;  // flow grid: real, double, integer
  long X = 0, Z = 0, IX = 0;    // packages defined once in a run
  long RX = 0, IR = 0, RZ = 0;  // packages defined in every pass of a run

  // Of a table of two sizes. Senseless sizes can have a product that no number holds.
  static long elements(long a, long b) {
    constexpr double countless = 1e15;
    return static_cast<long>(std::clamp(static_cast<double>(a) * static_cast<double>(b), -countless, countless));
  }

  enum class Stage { Grid, Packages, Pass } stage = Stage::Grid;  // whose arrays are missing when memory runs out
};

#pragma once
#include <cmath>
#include <vector>

#include "state/grid.h"

// The largest of the changes or residuals of all cells, with its sign, and where it is. Of equal ones the first counts.
struct Largest {
  double value = 0;
  int cell = -1;  // -1 when the value is 0 in every cell

  // Looks at the next cell; true when its value is the largest so far. One that isn't a finite number stays.
  bool meet(double x, int n) {
    if (std::abs(x) <= std::abs(value) || !std::isfinite(value)) return false;
    value = x, cell = n;
    return true;
  }
  Place place(const Grid& grid) const { return cell < 0 ? Place{} : grid.place(cell); }  // 0, 0, 0 for none
};

inline Largest latest(const std::vector<Largest>& changes) { return changes.empty() ? Largest{} : changes.back(); }

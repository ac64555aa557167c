#pragma once
#include <vector>

#include "state/cells.h"

// What the water of a stream's reach answers to small changes: of the flow Q that comes into it, and of the head h below it.
struct FollowingReach {
  int cell = -1;                                // with a variable head; -1 when nothing leaks into one
  double leakageByInflow = 0, leakageByHead = 0;  // into the cell
  double outflowByInflow = 1, outflowByHead = 0;
  double inMatrix = 0;                          // so much less the cell gets when its head rises as the matrix has it
  double change = 0;                            // of the leakage, with the parameter at hand
  double own = 0;                               // what the parameter at hand lets it lose while flows and heads stay
};

// The sensitivities of the heads below the reaches.
inline std::vector<double> below(const std::vector<FollowingReach>& reaches, const Cells<double>& s) {
  std::vector<double> all;
  for (const FollowingReach& f : reaches) all.push_back(f.cell >= 0 ? s[f.cell] : 0);
  return all;
}

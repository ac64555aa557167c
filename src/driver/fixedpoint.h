#pragma once
#include <vector>

// Numbers x that are fixed while something large is solved, and then follow anew from its solution. To take what was
// found as the next x can take for ever, where the solution mostly follows x. But the steps made so far tell how it
// answers, and their best combination goes the whole way at once: the method of Anderson. A linear problem needs no
// more steps than it has numbers, and mostly a few.
class FixedPoint {
 public:
  void restart() { steps.clear(), last = {}; }  // another problem begins
  // What to take next, after `found` followed from x.
  std::vector<double> next(const std::vector<double>& x, const std::vector<double>& found);

 private:
  struct Point {
    std::vector<double> x, rest;  // rest = found − x, the way that is left
  };
  std::vector<Point> steps;  // differences between points, the latest at the end
  Point last;
};

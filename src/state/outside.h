#pragma once
#include <cmath>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "state/real.h"
#include "state/sides.h"

// What a package brings to cells of the aquifer from outside in a time step, or takes from them. Each package that has a term
// in the budget leaves it there in this one form, and whoever follows the water takes it from there: the files of flows, the
// link file, the paths of particles, solute. So nobody has to know which packages there are.
struct OutsideFlow {
  int cell;                    // -1 for none: an entry that the user gave no layer
  int by = 0;                  // the number of the well, or of the cell, that it has come through
  double flow = 0;             // into the cell, length³/time; 0 when the head there isn't variable
  double slope = 0;            // how much less comes when the head of the cell rises by one, length²/time
  std::optional<Side> side{};  // of the cell, through which it passes; none when it comes to all of it, as from a well
  bool follows = false;        // it also answers to other heads, as the level of a lake does: then the slope isn't told
};

// What comes into the aquifer and what leaves it, both as positive numbers, length³/time.
struct Rates {
  double in = 0, out = 0;
  void add(double Q) { (Q > 0 ? in : out) += std::abs(Q); }
};

struct OutsideWater {
  std::string_view type;    // the type of the package's file
  std::string_view BUDNAM;  // its term in the budget
  std::vector<OutsideFlow> flows{};       // in the order of the package's entries
  std::vector<std::string> AUXNAMES{};    // of the values that each entry has besides
  std::vector<Real> values{};             // entry after entry
  bool CBCALLOC = true;                   // the user lets others have the flow of each entry
  bool NOPRINT = false;                   // lists of them are not shown in the listing

  Rates rates() const {
    Rates sum;
    for (const OutsideFlow& f : flows) sum.add(f.flow);
    return sum;
  }
  std::span<const Real> aux(std::size_t n) const {  // of entry n, from 0
    return std::span(values).subspan(n * AUXNAMES.size(), AUXNAMES.size());
  }
};

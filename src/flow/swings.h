#pragma once
#include <vector>

#include "state/flow.h"

// Conductances and storage are those of the heads before. Where they change steeply with the head, as in a thin cell on a
// slope, every iteration can shoot past its aim, and the heads of some cells swing for ever. So once the heads have had
// their chance, each cell goes only a part of the way that the solver wants: half as much when it turns back, and a little
// more when it goes on.
class Swings {
 public:
  static constexpr int PATIENCE = 20;  // iterations; most models are at rest by then
  explicit Swings(int patience) : patience(patience) {}  // so many iterations are left to themselves

  void calm(const Cells<double>& before, Flow& flow);  // once the solver has moved the heads

 private:
  int patience;
  std::vector<float> way, part;  // by cell: the last one that the solver wanted, and the part of it that was gone
};

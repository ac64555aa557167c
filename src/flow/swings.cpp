#include "flow/swings.h"

#include <algorithm>

void Swings::calm(const Cells<double>& before, Flow& flow) {
  if (flow.KOUTER <= patience) return;
  const std::size_t nodes = flow.HNEW.all().size();
  way.resize(nodes), part.resize(nodes, 1);
  for (int n = 0; n < static_cast<int>(nodes); ++n) {
    if (flow.IBOUND[n] <= 0) {
      way[n] = 0, part[n] = 1;
      continue;
    }
    const double wanted = flow.HNEW[n] - before[n];
    const bool turnsBack = wanted * way[n] < -0.5 * way[n] * way[n];
    part[n] = turnsBack ? std::max(part[n] / 2, 0.03F) : std::min(part[n] * 1.2F, 1.F);
    way[n] = static_cast<float>(wanted);
    flow.HNEW[n] = before[n] + part[n] * wanted;
  }
}

#include "flow/upperhalves.h"

#include <algorithm>
#include <cmath>

#include "flow/flowpackage.h"

void UpperHalves::follow(const FlowPackage& package, const Flow& flow) {
  const Grid& grid = package.grid;
  halves.resize(static_cast<std::size_t>(grid.NLAY + 1));
  for (int k = 2; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k)) continue;
    const Real* TOP = grid.top(k).data();
    const double* HNEW = flow.HNEW.layer(k).data();
    const int* IBOUND = flow.IBOUND.layer(k).data();
    std::vector<Half>& layer = halves[k];
    const bool fresh = layer.empty();
    layer.resize(static_cast<std::size_t>(grid.plane()));
    for (int t = 0; t < grid.plane(); ++t) {
      Half& x = layer[t];
      const double above = HNEW[t] - TOP[t], pure = above < 0 ? 0 : 1;
      const bool starts = flow.KOUTER <= 1 && x.share == pure;  // what happened in the last time step is forgotten
      if (IBOUND[t] <= 0 || fresh || starts) {
        x = {.share = static_cast<float>(pure)};
        continue;
      }
      if (above == 0 || (x.weight == 0 && x.share == pure)) continue;  // nearly all cells
      if (x.change != 0) {
        x.fall = 0.6F * x.fall + x.change * static_cast<float>(x.above - above);
        x.weight = 0.6F * x.weight + x.change * x.change;
      }
      // The first time the head passes the top all of the share changes. Then as much as brings the head to the top.
      const double share =
          x.weight == 0 ? pure : x.share + above / std::max<double>(x.fall / x.weight, std::abs(above));
      x.change = std::clamp(static_cast<float>(share), 0.F, 1.F) - x.share;
      x.share += x.change;
      x.above = static_cast<float>(above);
    }
  }
}

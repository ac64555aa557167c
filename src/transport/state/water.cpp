#include "transport/state/water.h"

Water::Water(const Subgrid& subgrid)
    : IBOUND(subgrid.cells<int>()), THCK(subgrid.cells<Real>()), film(subgrid.cells<Real>()), POROS(subgrid.cells<Real>()),
      SATFRAC(subgrid.cells<Real>()), flows(static_cast<std::size_t>(subgrid.nodes())) {
  for (Axis axis : AXES)
    for (int n = 0; n < subgrid.nodes(); ++n)
      for (Side side : {lowSide(axis), highSide(axis)})
        if (subgrid.opensTo(side) && !subgrid.has(n, side)) boundary.push_back({n, side});
}

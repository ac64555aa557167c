#include "transport/transport.h"

#include "transport/dispersion/implicit.h"
#include "transport/ellam/ellam.h"

namespace {

Subgrid laidOut(Subgrid subgrid, const Grid& grid) {
  subgrid.layOut(grid);
  return subgrid;
}

}  // namespace

Transport::Transport(const Qsl& qsl, const Grid& grid)
    : files(qsl.files), subgrid(laidOut(qsl.subgrid, grid)), options(qsl.options), water(subgrid), sources(subgrid),
      solute(subgrid), dk(qsl.dk), dp(qsl.dp) {
  if (options.particles()) particles = Particles(subgrid);
  if (options.QSLMETHOD() == 2) implicit = std::make_unique<ImplicitDispersion>();
  if (options.method == Method::ELLAM) ellam = std::make_unique<Ellam>(subgrid);
}
Transport::~Transport() = default;

#include "transport/transport.h"

#include "transport/dispersion/implicit.h"

Transport::Transport(const Qsl& qsl, const Grid& grid)
    : files(qsl.files), subgrid(qsl.subgrid), options(qsl.options), water(subgrid), sources(subgrid), solute(subgrid),
      dk(qsl.dk), dp(qsl.dp) {
  subgrid.takeWidths(grid);
  if (options.particles()) particles = Particles(subgrid);
  if (options.QSLMETHOD() == 2) implicit = std::make_unique<ImplicitDispersion>();
}
Transport::~Transport() = default;

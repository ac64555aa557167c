#include "transport/transport.h"

#include "transport/dispersion/implicit.h"
#include "transport/ellam/ellam.h"
#include "transport/weighted/weighted.h"

Transport::Transport(const Qsl& qsl, const Grid& grid)
    : files(qsl.files), subgrid(Subgrid(qsl.subgrid).layOut(grid)), options(qsl.options), water(subgrid), sources(subgrid),
      solute(subgrid), dk(qsl.dk), dp(qsl.dp) {
  budget.rock.left = subgrid.cells<SoluteBudget::AboveWater::Left>();
  if (options.particles()) particles = Particles(subgrid);
  particles.densities = qsl.densities;
  if (options.PTWTFLAG()) weighted = std::make_unique<WeightedParticles>(subgrid, qsl.IVBAL);
  if (options.QSLMETHOD() == 2) implicit = std::make_unique<ImplicitDispersion>();
  if (options.method == Method::ELLAM) ellam = std::make_unique<Ellam>(subgrid);
}
Transport::~Transport() = default;

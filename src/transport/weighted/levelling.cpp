// Cells that hold far too much water, and others far too little.
#include "transport/weighted/weightedmove.h"

namespace {

// A cell that has too much, or below 0 too little.
struct Uneven {
  int cell;
  double weight;
};

// All of them in a block of cells.
struct Block {
  double surplus = 0, missing = 0;
  double given = 0, mass = 0;
};

}  // namespace

// Particles are few. Of those that come from an injection well, two may go to one outlet and none to the next one, move after
// move: there they would pile up, and here they would be missing. So what is more than half of a cell too much goes to the
// closest cells that lack more than half. First those in blocks of two by two by two cells help each other, then in larger
// ones. Rows of particles that cross a face make less of a difference, and go on as they are.
void WeightedMove::levelOut() {
  std::vector<Uneven> uneven;
  const double ahead = t.moves.ahead();
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double surplus = cells[n].SUMWT - w.due(n, ahead), beyond = std::abs(surplus) - w.CELVOL[n] / 2;
    if (beyond > 0) uneven.push_back({n, std::copysign(beyond, surplus)});
  }
  const int longest = std::max({subgrid.NSCOL, subgrid.NSROW, subgrid.NSLAY});
  for (int size = 2; !uneven.empty() && size < 2 * longest; size *= 2) {
    const auto count = [&](int cells) { return (cells - 1) / size + 1; };
    std::vector<Block> blocks(static_cast<std::size_t>(count(subgrid.NSCOL)) * count(subgrid.NSROW) * count(subgrid.NSLAY));
    const auto blockOf = [&](int n) -> Block& {
      const Place p = subgrid.own(n);
      return blocks[(((p.layer - 1) / size) * count(subgrid.NSROW) + (p.row - 1) / size) * count(subgrid.NSCOL) +
                    (p.column - 1) / size];
    };
    for (const auto& [n, weight] : uneven) (weight > 0 ? blockOf(n).surplus : blockOf(n).missing) += std::abs(weight);
    for (auto& [n, weight] : uneven) {
      Block& b = blockOf(n);
      if (weight <= 0 || b.missing == 0) continue;
      const double gives = weight * std::min(1.0, b.missing / b.surplus);
      b.given += gives;
      b.mass += cells[n].take(gives, cells[n].lateShare);
      weight -= gives;
    }
    for (auto& [n, weight] : uneven) {
      const Block& b = blockOf(n);
      if (weight >= 0 || b.given == 0) continue;
      const double part = -weight / b.missing, gets = part * b.given;
      if (particles.NPCELL[n] > 0) giveTo(n, gets, part * b.mass, cells[n].lateShare);
      else addOne(n, gets, part * b.mass);
      weight += gets;
    }
    std::erase_if(uneven, [](const Uneven& u) { return u.weight == 0; });
  }
}

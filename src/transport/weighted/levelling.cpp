// Cells that hold far too much water, and others far too little.
#include "transport/weighted/weightedmove.h"

namespace {

struct Uneven {
  int cell;
  double surplus;  // below 0 it lacks water
};

// All uneven cells in a block.
struct Block {
  double surplus = 0, missing = 0;
  double given = 0, mass = 0;
};

}  // namespace

// Particles are few. Of those that leave an injection well, two may go to one outlet and none to the next one, move after
// move: there they would pile up, and here they would be missing. So what cells have beyond a third too much goes to those that
// lack more than half. First cells in blocks of two by two by two help each other, then in larger ones; the farther they are
// from each other, the more it takes. Rows of particles that cross a face make less of a difference, and go on as they are.
void WeightedMove::levelOut() {
  double farther = 1;
  const auto allowed = [&](int n, double surplus) { return farther * w.CELVOL[n] / (surplus > 0 ? 3 : 2); };
  const double ahead = t.moves.ahead();
  std::vector<Uneven> uneven;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double surplus = cells[n].SUMWT - w.due(n, ahead);
    if (std::abs(surplus) > allowed(n, surplus) && water.IBOUND[n] != 0) uneven.push_back({n, surplus});
  }
  const int longest = std::max({subgrid.NSCOL, subgrid.NSROW, subgrid.NSLAY});
  for (int size = 2; size < 2 * longest; size *= 2, farther *= 1.1) {
    const auto beyond = [&](const Uneven& u) { return std::abs(u.surplus) - allowed(u.cell, u.surplus); };
    std::erase_if(uneven, [&](const Uneven& u) { return beyond(u) <= 0; });
    if (uneven.empty()) return;

    const auto count = [&](int cells) { return (cells - 1) / size + 1; };
    const int columns = count(subgrid.NSCOL), rows = count(subgrid.NSROW), layers = count(subgrid.NSLAY);
    std::vector<Block> blocks(static_cast<std::size_t>(columns) * rows * layers);
    const auto blockOf = [&](const Uneven& u) -> Block& {
      const Place p = subgrid.own(u.cell);
      return blocks[((p.layer - 1) / size * rows + (p.row - 1) / size) * columns + (p.column - 1) / size];
    };
    for (const Uneven& u : uneven) (u.surplus > 0 ? blockOf(u).surplus : blockOf(u).missing) += beyond(u);
    for (Uneven& u : uneven) {
      Block& b = blockOf(u);
      if (u.surplus < 0 || b.missing == 0) continue;
      const double gives = beyond(u) * std::min(1.0, b.missing / b.surplus);
      b.given += gives;
      b.mass += cells[u.cell].take(gives, cells[u.cell].lateShare);
      u.surplus -= gives;
    }
    for (Uneven& u : uneven) {
      const Block& b = blockOf(u);
      if (u.surplus > 0 || b.given == 0) continue;
      const double part = beyond(u) / b.missing, gets = part * b.given;
      if (particles.NPCELL[u.cell] > 0) giveTo(u.cell, gets, part * b.mass, cells[u.cell].lateShare);
      else addOne(u.cell, gets, part * b.mass);
      u.surplus += gets;
    }
  }
}

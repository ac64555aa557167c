#include "transport/state/subgrid.h"

#include <algorithm>

namespace {

// A bit for each side at which a cell has another one, in the block from `low` to `high`.
std::uint8_t sides(const Place& p, const Place& low, const Place& high) {
  const auto bit = [](Side side, bool set) { return set << static_cast<int>(side); };
  return static_cast<std::uint8_t>(bit(Side::Left, p.column > low.column) | bit(Side::Right, p.column < high.column) |
                                   bit(Side::Back, p.row > low.row) | bit(Side::Front, p.row < high.row) |
                                   bit(Side::Upper, p.layer > low.layer) | bit(Side::Lower, p.layer < high.layer));
}

}  // namespace

Subgrid::Subgrid(const Place& first, const Place& last, const Grid& grid)
    : SGCOL1(first.column), SGCOL2(last.column), SGROW1(first.row), SGROW2(last.row), SGLAY1(first.layer),
      SGLAY2(last.layer), NSCOL(SGCOL2 - SGCOL1 + 1), NSROW(SGROW2 - SGROW1 + 1), NSLAY(SGLAY2 - SGLAY1 + 1) {
  const Place corner{1, 1, 1}, end{grid.NLAY, grid.NROW, grid.NCOL};
  open = static_cast<std::uint8_t>((sides(first, corner, end) & 0b010101) | (sides(last, corner, end) & 0b101010));
}

Subgrid& Subgrid::layOut(const Grid& grid) {
  DELR = Numbered<Real>(NSCOL);
  DELC = Numbered<Real>(NSROW);
  for (int j = 1; j <= NSCOL; ++j) DELR[j] = grid.DELR[SGCOL1 + j - 1];
  for (int i = 1; i <= NSROW; ++i) DELC[i] = grid.DELC[SGROW1 + i - 1];

  const Place first{SGLAY1, SGROW1, SGCOL1}, last{SGLAY2, SGROW2, SGCOL2};
  inGrid.resize(static_cast<std::size_t>(nodes()));
  inside.resize(inGrid.size());
  for (int n = 0; n < nodes(); ++n) {
    inGrid[n] = grid.cell(place(n));
    inside[n] = sides(place(n), first, last);
  }
  return *this;
}

int Subgrid::NSDIM() const { return std::max(1, (NSCOL > 1) + (NSROW > 1) + (NSLAY > 1)); }

int Subgrid::cell(const Place& p) const {
  const bool here = p.column >= SGCOL1 && p.column <= SGCOL2 && p.row >= SGROW1 && p.row <= SGROW2 &&
                    p.layer >= SGLAY1 && p.layer <= SGLAY2;
  return here ? ((p.layer - SGLAY1) * NSROW + p.row - SGROW1) * NSCOL + p.column - SGCOL1 : -1;
}

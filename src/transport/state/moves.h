#pragma once
#include <algorithm>

#include "state/grid.h"

// The fastest solute of a flow time step, which limits the length of a move. Where two cells have the same face, the
// place is that with the higher number, in the numbers of the flow grid.
struct Velocities {
  double CVELMX = 0, RVELMX = 0, LVEL = 0;  // largest ones from column to column and from row to row, and the one that
                                            // crosses the saturated thickness of a cell soonest, length/time
  Place CVELLOC{}, RVELLOC{}, TTHCKLOC{};
  double TCOLMIN = 0, TROWMIN = 0, TTHCK = 0;  // shortest times to cross a column, a row, the thickness of a cell

  double fastest() const { return 1 / std::min({TCOLMIN, TROWMIN, TTHCK}); }  // cells/time
};

// How many times T goes wholly into DELT. No step has more than MXMOVES moves: an answer as large stands for any above.
constexpr int MXMOVES = 100'000'000;
inline int wholeParts(double DELT, double T) {
  if (DELT <= 0) return 0;
  const double parts = DELT / T;
  return parts < MXMOVES ? static_cast<int>(parts) : MXMOVES;
}

// A flow time step is divided into NMOV moves of equal length.
struct Moves {
  int NMOV = 0;
  double TIMV = 0;    // length of a move
  int IMOV = 0;       // the present one, from 1; 0 before the first
  double SUMTCH = 0;  // from the start of the simulation to the end of the present move
  Velocities velocities;

  bool last() const { return IMOV == NMOV; }
  double ahead() const { return 1 - static_cast<double>(IMOV) / NMOV; }  // the part of the time step that is left
};

#pragma once
#include <array>
#include <vector>

#include "state/cells.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// The water of particles that lies beyond the faces of their cells.
//
// A particle stands for the water around it, and that doesn't end where a face of the grid happens to be. Particles cross a
// face in rows: then the one cell has too many, and the other one too few, until the next row comes. No cell holds more
// water for that. So as much of it lies beyond the faces as leaves each cell full, and its concentration is that of the
// water in it. Particles don't mix: they go on with what they have.
class Overlap {
 public:
  explicit Overlap(const Subgrid& subgrid);

  // Once in a flow time step: where water flows from cell to cell, what belongs to the one can lie in the other.
  void connect(const Subgrid& subgrid, const Water& water);

  // Finds CONC of the water in each cell. `surplus` is by how much its particles weigh too much, below 0 too little, and then what
  // is left of that. More rounds make it more exact; the first one goes on from the move before.
  void mix(Cells<double>& surplus, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS, Cells<Real>& CONC);

 private:
  void fillEnds(Cells<double>& surplus);
  void findPressure(const Cells<double>& surplus, int rounds);
  double beyond(int n, Axis axis) const { return through[axis][n] * (pressure[n] - pressure[n + step[axis]]); }

  // What lies beyond a face is the difference of two pressures times the root of the flow there: hardly anything in clay, and
  // where all water comes together no more than elsewhere.
  std::array<int, 3> step;               // to the next cell by Axis
  std::array<Cells<double>, 3> through;  // that root for the face to the next cell
  Cells<double> all;                     // one over the sum for all faces
  Cells<double> pressure;

  // Where water ends, at a well say, or begins, none passes on the way from one neighbour to another. So these cells are
  // filled first, face by face.
  struct End {
    int cell, next;
    double part;  // of what is left of its surplus
  };
  std::vector<End> ends;

  Cells<double> weight, C;  // of the particles, and of what the ends have got from them
};

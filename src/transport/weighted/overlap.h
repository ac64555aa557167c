#pragma once
#include <array>
#include <vector>

#include "state/cells.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"
#include "transport/weighted/joined.h"

// The water of particles that lies beyond the faces of their cells.
//
// A particle stands for the water around it, and that doesn't end where a face of the grid happens to be. Particles cross a
// face in rows: then the one cell has too many, and the other one too few, until the next row comes. No cell holds more
// water for that. So as much of it lies beyond the faces as leaves each cell full, and its concentration is that of the
// water in it. Particles don't mix: they go on with what they have.
//
// What lies beyond a face is the difference of two pressures times the root of the flow there: little in loam, nothing in clay,
// and where all water comes together no more than elsewhere.
class Overlap {
 public:
  explicit Overlap(const Subgrid& subgrid);

  // Once in a flow time step: where water flows from cell to cell, what belongs to the one can lie in the other.
  void connect(const Subgrid& subgrid, const Water& water, const Cells<int>& ISRCFLAG);

  // Finds CONC of the water in each cell; it brings a guess for those without particles. Cells are `due` so much water. More
  // rounds make it more exact; the first one goes on from the move before. `highest` are the highest concentrations of a particle,
  // and no water can bring a cell more than `reached`.
  void mix(const Cells<double>& due, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
           const Cells<Real>& highest, const Cells<Real>& reached, Cells<Real>& CONC);

 private:
  void findSurplus(const Cells<double>& SUMWT, const Cells<double>& due);
  void findPressure(int rounds);
  double fromBefore(const Cells<double>& x, int n) const;  // what the cells before n add to its row
  double fromBehind(const Cells<double>& x, int n) const;

  std::array<int, 3> step;             // to the next cell by Axis
  std::array<Cells<double>, 3> roots;  // of the flow through the face to the next cell
  Cells<double> inverse;               // one over the sum for all faces, and a little more
  Joined::Numbers parts;               // between which no water flows
  struct Sum {
    double SUMWT = 0, due = 0;
  };
  std::vector<Sum> sums;  // of each part
  Cells<double> surplus;  // by how much particles weigh too much, below 0 too little
  Cells<double> pressure;
  Cells<double> left, z, way, push;  // conjugate gradients: residual, the same preconditioned, direction, its product
};

#pragma once
#include "state/cells.h"
#include "transport/state/subgrid.h"
#include "transport/weighted/late.h"

// The water of particles that lies beyond the faces of their cells.
//
// A particle stands for the water around it, and that doesn't end where a face of the grid happens to be. Particles cross a
// face in rows: then the one cell has too many, and the other one too few, until the next row comes. No cell holds more
// water for that. So as much of it lies beyond the faces as leaves each cell full, and its concentration is that of the
// water in it. Particles don't mix: they go on with what they have.
//
// What lies beyond a face is the difference of two pressures times the room there: as much as particles may be late with.
class Overlap {
 public:
  explicit Overlap(const Subgrid& subgrid);

  // Once in a flow time step.
  void connect(const LateWater& accounts, const Cells<double>& CELVOL);

  // Finds CONC of the water in each cell; it brings a guess for those without particles. Cells are `due` so much water. More
  // rounds make it more exact; the first one goes on from the move before.
  void mix(const LateWater& accounts, const Cells<double>& due, int rounds, const Cells<double>& SUMWT, const Cells<double>& SUMMASS,
           const Cells<Real>& lowest, const Cells<Real>& highest, const Cells<Real>& held, Cells<Real>& CONC);

 private:
  void findPressure(const LateWater& accounts, int rounds);

  Cells<double> rest;         // what stays in a cell, for each unit of water that goes back upstream
  Cells<double> least, most;  // concentrations that such water can have
  Cells<double> inverse;      // one over the room beyond all faces, and a little more
  Cells<double> surplus;      // by how much particles weigh too much, below 0 too little
  Cells<double> pressure;
  Cells<double> left, z, way, push;  // conjugate gradients: residual, the same preconditioned, direction, its product
};

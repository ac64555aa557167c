#pragma once
#include <array>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/state/subgrid.h"

// How solute spreads against its gradient, between neighbouring cells. Nothing here has room before it is needed:
// without dispersion and diffusion all arrays stay empty.
struct Dispersion {
  // By layer of the subgrid: longitudinal, horizontal transverse and vertical transverse dispersivity, length.
  Numbered<Real> ALPHAL, ALPHATH, ALPHATV;

  // Coefficients of this flow time step, kept at the first cell of a pair: DISP[COLUMN][ROW], which the listing calls
  // DISPCR, is what a gradient from row to row drives from column to column. Those with two equal letters are the
  // principal ones. They hold thickness, porosity and grid factors, and are 0 where there is no cell on both sides.
  std::array<std::array<Cells<Real>, 3>, 3> DISP;
  double throughFaces(int cell, const Subgrid& subgrid) const {  // the principal ones of all its faces together
    double sum = 0;
    for (Axis axis : AXES) sum += double{DISP[axis][axis][cell]} + DISP[axis][axis][cell - subgrid.step(highSide(axis))];
    return sum;
  }

  // Flow barriers with transport properties of their own (CHFB).
  struct Barrier {
    int cell = -1;       // the first of the two that it stands between; below 0 when no solute can pass there
    Axis axis = COLUMN;  // the way that it bars
    Real ALPHAL = 0, ALPHATH = 0, ALPHATV = 0, DIFFUS = 0;
  };
  std::vector<Barrier> CHFBPROP;    // in the order of the flow package's barriers
  std::array<Cells<char>, 2> IHFB;  // by direction, COLUMN or ROW: a barrier stands between a cell and the next one
  bool barriers() const { return !IHFB[COLUMN].empty(); }

  // With weighted particles: 1 for cells that take no part for the moment. Their coefficients are 0, and no gradient
  // reaches them. Empty when all cells do.
  Cells<char> absent;

  // What passes to the next column, row and layer in the present move, by the principal coefficients and by the others.
  // Mass/time, as these coefficients have it: for each area of the map.
  std::array<Cells<double>, 3> flux, crossFlux;
  Cells<double> downward;  // by cell: the gradient of concentration toward lower layers, above the cell and below it together
  // By cell: what a unit of flux changes in the move, and the concentration with all fluxes.
  Cells<double> change, after;
};

// The longest move that explicit dispersion allows, and how many moves the flow time step takes at least. No limit by default.
struct DispersionLimit {
  double TIMD = 0;
  int NTIMD = 0;
};

#pragma once
#include "state/cells.h"
#include "state/real.h"
#include "transport/state/subgrid.h"

// Simple reactions (the DK file): rates of decay and growth by cell. Switches are read once for a name file, arrays in
// every pass; one whose switch is off stays empty.
struct Dk {
  bool DKRETARD = false;  // retardation factors by cell
  bool DKDECAY = false;   // first-order decay of dissolved solute
  bool DKDECAYS = false;  // of sorbed solute, at a rate of its own; else it decays as the dissolved one
  bool DKGROW = false;    // zero-order growth (below 0 loss) of dissolved solute
  bool DKGROWS = false;   // of sorbed solute, at a rate of its own; else it grows as the dissolved one

  Cells<Real> DKLAMBDA, DKLAMBDAS;  // 1/time
  Cells<Real> DKZO, DKZS;           // concentration/time

  bool decays() const { return DKDECAY || DKDECAYS; }
  bool grows() const { return DKGROW || DKGROWS; }
  // What all solute of a cell, dissolved and sorbed, loses by decay, 1/time.
  double rate(int cell, double RF) const {
    const double dissolved = DKDECAY ? double{DKLAMBDA[cell]} : 0;
    return DKDECAYS ? ((RF - 1) * DKLAMBDAS[cell] + dissolved) / RF : dissolved;
  }
  // How much of this loss was dissolved. The rest was sorbed.
  double dissolvedPart(int cell, double RF) const {
    if (!DKDECAYS) return 1 / RF;
    return DKDECAY ? DKLAMBDA[cell] / (rate(cell, RF) * RF) : 0;
  }
};

// Double porosity (the DP file): each cell has a second, immobile domain of pores, which exchanges solute with the
// moving water and has reactions of its own.
struct Dp {
  bool DPFIRST = false;  // first-order decay in it
  bool DPZERO = false;   // zero-order growth
  int DPOUTPUT = 0;      // its concentrations are 1 printed, 2 saved, 3 both, 0 neither

  Cells<Real> DPCONC;   // concentration
  Cells<Real> DPPOR;    // porosity; 0 where a cell has no immobile domain
  Cells<Real> DPEXCH;   // rate of the exchange, 1/time and volume of aquifer
  Cells<Real> DPDECAY;  // 1/time
  Cells<Real> DPZO;     // concentration/time
  Cells<double> room;   // their volume below the water table
};

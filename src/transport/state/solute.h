#pragma once
#include "state/cells.h"
#include "state/real.h"
#include "transport/state/range.h"
#include "transport/state/subgrid.h"

// Concentrations of the cells, as they go through a move: CONC is copied to CONCOLD; water carries solute on, and CONC
// is what then is in the cells; CAVG is the mean of both. Sources, reactions and dispersion look at CAVG and add what
// they change to DCONC, which at the end goes into CONC and into the particles.
struct Solute {
  Cells<Real> CONC;
  Cells<Real> CONCOLD;
  Cells<Real> CAVG;
  Cells<Real> DCONC;

  Cells<Real> RF;       // retardation factor: all solute of a cell over the dissolved part, 1 or above
  bool RFFLAG = false;  // some cell has one above 1

  Range possible;  // what a cell can have in this move (findPossible)

  Solute() = default;
  explicit Solute(const Subgrid& subgrid)
      : CONC(subgrid.cells<Real>()), CONCOLD(subgrid.cells<Real>()), CAVG(subgrid.cells<Real>()),
        DCONC(subgrid.cells<Real>()), RF(subgrid.cells<Real>(1)) {}
};

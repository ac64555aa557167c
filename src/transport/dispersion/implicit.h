#pragma once
#include <optional>

#include "records/units.h"
#include "transport/dispersion/redblack.h"
#include "transport/transport.h"

// Implicit dispersion. The change ΔC of every cell in a move meets
//
//   (RF · POROS · THCK + sources) ΔC − FDTMTH Σ D (ΔC' − ΔC) = IMPEXPL + cross terms,
//
// the sum being over its neighbours and D the principal coefficients times TIMV. Rows are masses for each area of the
// map. IMPEXPL has the principal terms of `base`. The cross terms are those of base + FDTMTH ΔC, as the principal ones are, with
// the ΔC of the solution before: if they followed all of it, water that flows across the grid would make concentrations grow from
// move to move.
struct ImplicitDispersion {
  // Diagonal. When it is made anew, as in the first move of a flow time step, sources and the exchange with immobile
  // pores add to it.
  Cells<double> IMPDIAG;
  bool isNew = false;
  // Explicit part, made anew in each move: sources first, then reactions, then principal terms.
  Cells<double> IMPEXPL;
  Cells<double> IMPRHS;   // with the cross terms
  Cells<double> base;     // concentrations before ΔC, old and new ones weighed by FDTMTH
  Cells<double> changed;  // the concentrations that these see

  bool crossed = false;  // there are cross terms
  std::optional<RedBlackEquations> equations;
};

// Once in a flow time step, when coefficients and moves are known; with weighted particles in each move.
void QSL1MOCIMPFM(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                  const Dispersion& dispersion, const Moves& moves, const Solute& solute, ImplicitDispersion& implicit);

// In each move: solves for DCONC.
void solveDispersion(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     Dispersion& dispersion, const Moves& moves, ImplicitDispersion& implicit, Solute& solute,
                     Units& units);

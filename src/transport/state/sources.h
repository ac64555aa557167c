#pragma once
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/state/budget.h"
#include "transport/state/subgrid.h"

// With which concentration water leaves a cell.
enum class Leaves {
  WithCell,  // that of the cell, as the method removes it
  AsBefore,  // that at the start of the move
  Clean      // solute stays behind, as it does when water evaporates
};

// Water that a package, or a constant head, puts into a cell or takes out of it in this flow time step.
struct SourceTerm {
  SoluteTerm term;  // its line in the solute budget
  int cell;
  double flow;               // into the cell, length³/time; below 0 it is taken
  double concentration = 0;  // of the water that comes
  Leaves leaves = Leaves::WithCell;
  const double* mixed = nullptr;  // where a stream, a lake or a well has that concentration, which changes with each move
  int from = -1;  // the cell that fell dry and gives its water to this one
};

// What enters and leaves the cells from outside of the aquifer. Each package adds its terms once in a flow time step;
// the equations of the moves take the sums by cell, the solute budget goes through the list.
struct Sources {
  std::vector<SourceTerm> terms;
  std::vector<SourceTerm> fallsOut;  // water of cells that fell dry, which comes to no cell of the subgrid
  Cells<double> SRCFLO;   // sum of the flows into each cell, length³/time
  Cells<double> SNKFLO;   // sum of the flows out of it, 0 or below, without evapotranspiration
  Cells<double> ETFLOW;   // evapotranspiration, 0 or below
  Cells<double> SRCMASS;  // solute that comes with SRCFLO, mass/time

  // Concentrations of water that comes from constant heads, by cell; from above, by column and row.
  Cells<Real> FHCONC;
  std::vector<Real> CRCH;

  // Faces of single constant-head cells through which their water passes (BFLX), as IFACE codes.
  struct HeadFace {
    int cell, IFACE;
  };
  std::vector<HeadFace> headFaces;

  // C': that of water that enters across the faces of the subgrid, where the flow grid goes on. By cell for the lateral
  // faces; by column and row for the layers above and below.
  Cells<Real> CBDYLAT;
  std::vector<Real> CBDYABOVE, CBDYBELOW;
  double CPRIME(int cell, Side side, const Subgrid& subgrid) const {
    if (axisOf(side) != LAYER) return CBDYLAT[cell];
    return (side == Side::Upper ? CBDYABOVE : CBDYBELOW)[cell % subgrid.plane()];
  }

  Sources() = default;
  explicit Sources(const Subgrid& subgrid);

  void clear();  // for the next flow time step
  void add(const SourceTerm& term);

  // Takes the concentrations that streams, lakes and wells have now, for the move that begins.
  void sumSolute();
};

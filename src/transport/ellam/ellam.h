#pragma once
#include "transport/ellam/arrivals.h"
#include "transport/ellam/gmres.h"
#include "transport/transport.h"

// ELLAM: solute moves without particles. Water is followed from everywhere in a cell, however far it goes in a move, and
// brings its solute to the nodes that it comes to. Then the concentrations C are those that have it:
//
//   (ELLCOEF + sinks + dispersion) · C = ELLRHS
//
// This is an equation for each node, in units of mass. ELLCOEF · C is what its cell holds, dissolved and sorbed; that
// depends on the nodes around it, too. Whatever leaves a cell comes to another one or is accounted for, so no mass is lost.
struct Ellam {
  explicit Ellam(const Subgrid& subgrid);

  Around around;
  NodeValues C;                      // 0 where there is no water
  std::vector<double> nodeMass;      // what each cell holds
  std::vector<double> strandedMass;  // what stayed in cells that dried, until there is water again

  // The same for all moves of a flow time step:
  NodeMatrix ELLCOEF, system;
  NodeEquations equations;
  Arrivals fromCells;
  Entering entering;

  // In each move:
  std::vector<double> ELLRHS;  // behind the last node stands what leaves the subgrid with water
  double ELLOUTMASS = 0;       // the same, for the budget
};

// What the cells hold before the first time step with transport.
void startEllam(Transport& transport);
// At the start of a time step, when its water is known: cells hold what they held, and concentrations follow.
void ELLINIT(Transport& transport, Units& units);
// When its flows and moves are known, too.
void prepareEllam(Transport& transport);

// Each move, and what it adds to the solute budget.
void moveEllam(Transport& transport, Units& units);
void QSL1BDELL(Transport& transport);

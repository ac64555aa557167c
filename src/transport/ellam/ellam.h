#pragma once
#include <algorithm>

#include "transport/ellam/arrivals.h"
#include "transport/ellam/gmres.h"
#include "transport/ellam/levelling.h"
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
  NodeValues C;                       // 0 where there is no water
  std::array<NodeValues, 2> earlier;  // those before the last two moves
  NodeValues nodeMass;                // what each cell holds
  NodeValues strandedMass;            // what stayed in cells that dried, until there is water again
  struct Stored {
    double dissolved = 0, sorbed = 0;
  } stored;  // all of both

  // What the preparation of a flow time step was made from. In a steady state the next one finds the same.
  struct Seen {
    double TIMV = 0;
    Cells<int> IBOUND;
    std::vector<std::array<Through, 3>> flows;
    std::vector<double> boundary;
    Cells<double> SRCFLO, SNKFLO, room;
  } seen;

  // The same for all moves of a flow time step:
  NodeMatrix ELLCOEF, system;
  NodeEquations equations;
  Arrivals fromCells;
  Entering entering;
  Levelling levelling;
  struct Sink {
    int cell;
    // Water that it takes with the concentrations before and after the move. It has taken the rest from what passes.
    double before, after;
    double CONC = 0;  // of all that it takes in the present move
  };
  std::vector<Sink> sinks;  // in the order of their cells
  double ofSink(int cell) const {  // the concentration of what it has taken
    const auto sink = std::ranges::lower_bound(sinks, cell, {}, &Sink::cell);
    return sink != sinks.end() && sink->cell == cell ? sink->CONC : 0;
  }

  // In each move:
  NodeValues leaving;          // concentrations that water takes along
  std::vector<double> ELLRHS;  // what comes to the nodes, leaves the subgrid and is taken by each sink
  double ELLOUTMASS = 0;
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

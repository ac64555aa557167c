#pragma once
#include <algorithm>
#include <span>

#include "transport/ellam/arrivals.h"
#include "transport/ellam/gmres.h"
#include "transport/ellam/levelling.h"
#include "transport/transport.h"

// ELLAM: solute moves without particles. Water is tracked from everywhere in a cell, however far it goes in a move, and
// brings its solute to the cells that it comes to. Then the concentrations C at their nodes are those that have it:
//
//   (room + dispersion) · C = ELLRHS
//
// This is an equation for each node, in units of mass; only dispersion joins it with others. Whatever leaves a cell comes to
// another one or is accounted for, so no mass is lost.
//
// Solute spreads while it travels: for half of the move before the water takes it along, and for half behind. Else a well would
// get what is around it before it can spread. Each half has two steps, for such an equation leaves too much where it was: a single
// one makes the peak of a plume a tenth too high in strong dispersion.
struct Ellam {
  explicit Ellam(const Subgrid& subgrid);

  Around around;
  NodeValues C;
  NodeValues room;  // what a cell holds for a unit of concentration, dissolved and sorbed
  using Earlier = std::array<NodeValues, 3>;  // in the last three moves, the latest first,
  std::array<Earlier, 4> earlier;             // concentrations after each step of the dispersion
  struct Stored {
    double dissolved = 0, sorbed = 0;
  } stored;  // all of both

  // Where the water goes. That is the same for all moves of a flow time step, and as long as it flows nearly as it did when
  // it was tracked.
  struct Tracked {
    double TIMV = -1;  // below 0 when none has been tracked yet
    Water water;
    Cells<double> SRCFLO, SNKFLO;
    NodeValues room;
  } tracked;
  Departures fromCells;
  Entering entering;
  NodeMatrix system;
  NodeValues spreads;  // what dispersion adds to its diagonal
  NodeEquations equations;

  // The same for all moves of a flow time step:
  NodeValues grows;  // by so much room in a move, as water goes into storage
  NodeValues stays;  // water that comes to a cell in a move and doesn't flow on: it is stored, or evaporates
  // What would arrive in the present move if all water had a concentration of 1, and how much more in each further one.
  std::vector<double> arrives, arrivesMore;
  Levelling levelling;

  struct Sink {
    int cell;
    double lingers = 0;  // part of the water of its cell that is still there after a move
    double CONC = 0;  // of all that it takes in the present move
  };
  std::vector<Sink> sinks;  // in the order of their cells
  std::span<double> takenOnTheWay(std::vector<double>& arrived) const { return std::span(arrived).subspan(C.size() + 1); }
  double ofSink(int cell) const {  // the concentration of what it has taken
    const auto sink = std::ranges::lower_bound(sinks, cell, {}, &Sink::cell);
    return sink != sinks.end() && sink->cell == cell ? sink->CONC : 0;
  }

  // In each move:
  Field leaving;               // what water takes along, a unit for each of the room with which it was tracked
  std::vector<double> ELLRHS;  // what comes to the nodes, leaves the subgrid and is taken by each sink
  double ELLOUTMASS = 0;
};

// What the cells hold before the first time step with transport.
void startEllam(Transport& transport);
// At the start of a flow time step, when its moves are known.
void prepareEllam(const Time& time, Transport& transport, Units& units);

// The equations for what the cells hold now.
void ELLSYSTEM(Transport& transport);
// What the cells hold, and their concentrations for all who ask for them.
void ELLMATVEC(Transport& transport);

// Each move, and what it adds to the solute budget.
void moveEllam(Transport& transport, Units& units);
void QSL1BDELL(Transport& transport);

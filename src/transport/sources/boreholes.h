#pragma once
#include <span>

#include "transport/transport.h"
#include "wells/wellflow.h"

// Water that enters a well at some of its nodes leaves it at others, in the same move, or is pumped out. A borehole
// holds no solute.

// Finds the concentration at each node: the mean of all water that comes there, from the cell and through the borehole.
// Water that the well brings into the aquifer enters at the node `pump` with the concentration Cinj. `CONC` has those of
// the cells, by node.
void MNWROUTEWELL(std::span<WellNode> nodes, std::size_t pump, double Cinj, std::span<const double> CONC);

// At the start of a move: what went into boreholes is known only when a move has ended, and methods find more or less than
// the concentrations before it let expect. The rest follows now.
void MNWROUTE(Transport& transport);

// At the end of a move: accounts for what has passed through wells, and finds their new concentrations.
void MNWENDMOVE(Transport& transport);

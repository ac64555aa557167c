#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/time.h"
#include "transport/state/options.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// How much water the cells hold, in step with the flow model. Call these in their order, before anything else of the
// step.

// Status of the cells, and the saturated part of those that hold the water table. In every flow time step.
void QSL1THCKAD(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Subgrid& subgrid,
                Water& water);

// Saturated thickness from the heads, and its print. In the first time step of transport and of each later steady-state
// period.
void startThickness(const FlowPackage& flowPackage, const Time& time, const Flow& flow, const Subgrid& subgrid,
                    Water& water, Units& units);

// What storage took or gave in a transient time step changes the thickness of a cell with a water table and the
// porosity of a full one. The run stops when a cell has no water left. With ELLAM a cell that holds the water table goes
// dry then, in the flow model, too.
void UPDATE(const FlowPackage& flowPackage, const Time& time, const Subgrid& subgrid, const TransportOptions& options,
            Flow& flow, Water& water, Units& units);

// A cell with a film of water counts as a thousandth full: what comes in passes the film in next to no time, and each move would have to
// be as short. UPDATE goes on from the real one.
void thickenFilms(const Grid& grid, const Subgrid& subgrid, Water& water);

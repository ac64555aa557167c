#pragma once
#include "flow/flowpackage.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// What every layer flow package adds to the flow equation besides its conductances.

// Water that cells take into or give from storage in the time step. Nothing in a steady-state period.
void addStorage(const FlowPackage& package, const Grid& grid, const Time& time, Flow& flow);

// A cell whose head is below its top hangs free of the layer above: the flow from there doesn't grow any more when the
// head falls further. The matrix has this flow as if it did; the difference goes to the right-hand sides.
void limitLeakage(const FlowPackage& package, const Grid& grid, Flow& flow);

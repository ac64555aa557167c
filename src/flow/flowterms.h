#pragma once
#include "flow/flowpackage.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/inflow.h"
#include "state/time.h"

// What every layer flow package adds to the flow equation besides its conductances.

// What the cells of a layer give from storage in the time step; for transient periods alone. Where the top limits the head,
// a cell has one storage coefficient above it and another below, and the head may cross it.
struct Storage {
  Storage(const FlowPackage& package, int layer, const Grid& grid, const Time& time, const Flow& flow)
      : RATE(1.0 / time.DELT), S1(package.primaryStorage(layer).data()), S2(package.secondaryStorage(layer).data()),
        TOP(package.headLimitedByTop(layer) ? grid.top(layer).data() : nullptr), HOLD(flow.HOLD.layer(layer).data()),
        HNEW(flow.HNEW.layer(layer).data()) {}
  Inflow operator()(int n) const {
    if (!TOP) return {.slope = S1[n] * RATE, .level = HOLD[n]};
    const double SOLD = RATE * (HOLD[n] > TOP[n] ? S1[n] : S2[n]);
    const double SNEW = RATE * (HNEW[n] > TOP[n] ? S1[n] : S2[n]);
    return {SOLD * (HOLD[n] - TOP[n]), SNEW, TOP[n]};
  }

 private:
  double RATE;
  const Real *S1, *S2, *TOP, *HOLD;
  const double* HNEW;
};
void addStorage(const FlowPackage& package, const Grid& grid, const Time& time, Flow& flow);

// A cell whose head is below its top hangs free of the layer above: the flow from there doesn't grow any more when the
// head falls further. The matrix has this flow as if it did; the difference goes to the right-hand sides.
void limitLeakage(const FlowPackage& package, const Grid& grid, Flow& flow);

#pragma once
#include <span>

#include "flow/flowpackage.h"
#include "flow/interblock.h"

// What every layer flow package adds to the flow equation besides its conductances.

// Storage of the cells of a layer that have one coefficient above their top and another below, which the head may cross;
// a layer without a top has the first alone. Coefficients are volumes per unit of head, length².
class LayerStorage {
 public:
  LayerStorage(std::span<const Real> S1, std::span<const Real> S2, bool limited, int layer, const Grid& grid,
               const Time& time, const Flow& flow)
      : RATE(1.0 / time.DELT), S1(S1.data()), S2(S2.data()), TOP(limited ? grid.top(layer).data() : nullptr),
        BOT(grid.bottom(layer).data()), HOLD(flow.HOLD.layer(layer).data()), HNEW(flow.HNEW.layer(layer).data()),
        IBOUND(flow.IBOUND.layer(layer).data()) {}
  Inflow operator()(int t) const {  // cell t of the layer
    if (!TOP) return {.slope = S1[t] * RATE, .level = HOLD[t]};
    const double SOLD = RATE * (HOLD[t] > TOP[t] ? S1[t] : S2[t]);
    const double SNEW = RATE * (head(t) > TOP[t] ? S1[t] : S2[t]);
    return {SOLD * (HOLD[t] - TOP[t]), SNEW, TOP[t]};
  }
  double head(int t) const { return IBOUND[t] != 0 ? HNEW[t] : BOT[t]; }  // that of a dry cell means nothing
  double byOldHead(int t) const { return RATE * (!TOP || HOLD[t] > TOP[t] ? S1[t] : S2[t]); }

 private:
  double RATE;
  const Real *S1, *S2, *TOP, *BOT, *HOLD;
  const double* HNEW;
  const int* IBOUND;
};

// Adds what the cells of layer k give from storage; storage(t) knows it.
template <class Storage>
void addLayerStorage(Storage storage, int k, const Grid& grid, Flow& flow) {
  for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
    if (flow.IBOUND[n] > 0) addInflow(storage(t), n, flow);
}
// The same for all layers, with a storage that storageOf(k) makes.
template <class StorageOf>
void addStorage(StorageOf storageOf, const Grid& grid, const Time& time, Flow& flow) {
  if (time.steady()) return;
  for (int k = 1; k <= grid.NLAY; ++k) addLayerStorage(storageOf(k), k, grid, flow);
}

// What the cells of all layers give from storage changes with their heads at the start of the time step.
template <class StorageOf>
void differentiateStorage(StorageOf storageOf, const Grid& grid, const Flow& flow, Cells<Real>& change) {
  for (int k = 1; k <= grid.NLAY; ++k) {
    const LayerStorage storage = storageOf(k);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n)
      if (flow.IBOUND[n] >= 0) change[n] = storage.byOldHead(t);
  }
}

// What a layer's horizontal conductances change with the heads, by any of the means: what it is taken of along rows and
// columns, and what that changes with the head of the cell. meanOf(x) takes the mean of x.
struct ChangingWithHead {
  std::vector<double> x, dx;
  explicit ChangingWithHead(int plane) : x(static_cast<std::size_t>(plane)), dx(x) {}
};
template <class MeanOf>
void differentiateByHead(MeanOf meanOf, const ChangingWithHead& rows, const ChangingWithHead& columns, double factor, int k,
                         const Grid& grid, FaceValues& first, FaceValues& other) {
  conductAlongRows(changeOfFirst(meanOf(rows.x), rows.dx), grid, first[Face::Right].layer(k));
  conductAlongRows(changeOfOther(meanOf(rows.x), rows.dx), grid, other[Face::Right].layer(k));
  conductAlongColumns(changeOfFirst(meanOf(columns.x), columns.dx), factor, grid, first[Face::Front].layer(k));
  conductAlongColumns(changeOfOther(meanOf(columns.x), columns.dx), factor, grid, other[Face::Front].layer(k));
}

// The next cell below a dry one that has water; beyond all cells when there is none.
int nextWet(int cell, const Grid& grid, const Flow& flow);

// A cell that falls dry in a transient time step leaves the equation, and would take along all water that it had when the step began.
// That falls to the next cell below that is wet, at the same rate all the time. Nobody has to keep account of such cells: they are dry,
// and their heads stood above their bottoms at the start.
void dropStoredWater(const FlowPackage& package, const Time& time, Flow& flow);
// Does so with what changes of it.
template <class T>
void passDown(Cells<T>& released, const Grid& grid, const Flow& flow) {
  if (flow.falling.empty()) return;
  for (int n = 0; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] != 0 || released[n] == 0) continue;
    const int wet = nextWet(n, grid, flow);
    if (wet < grid.nodes() && flow.IBOUND[wet] > 0) released[wet] += released[n];
    released[n] = 0;
  }
}

// A cell whose head is below its top hangs free of the layer above: the flow from there doesn't grow any more when the
// head falls further. The matrix has this flow as if it did; the difference goes to the right-hand sides.
void limitLeakage(const FlowPackage& package, Flow& flow);
// The equation has it for the heads `before`. True when that still holds, once it is solved.
bool leakageRests(const FlowPackage& package, const Cells<double>& before, const Flow& flow);

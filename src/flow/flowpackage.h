#pragma once
#include <span>
#include <vector>

#include "state/cells.h"
#include "state/real.h"

using Planes = Numbered<std::vector<Real>>;  // by layer, one value per column and row; empty where not needed

// What the rest of the program may ask the layer flow package in use, whatever that package stores. Layers count from
// 1; a plane has one value per column and row. Nobody else indexes a flow package's arrays: who needs another property
// adds a question here.
class FlowPackage {
 public:
  virtual ~FlowPackage() = default;

  int CBUNIT = 0;  // cell-by-cell budget unit: above 0 save there, below 0 print constant-head flows, 0 neither
  Real HDRY = 0;   // head given to a cell that goes dry

  // Two different sets of layers in BCF: transmissivity can follow the head without the head being limited by the top.
  virtual bool LAYFLOWTYPE(int layer) const = 0;       // the layer conducts less as its head sinks
  virtual bool headLimitedByTop(int layer) const = 0;  // storage changes at the top; a head below it draws no more
                                                       // water from the layer above

  // The layer's horizontal conductances were made anew in this iteration: what others had done to them is gone.
  virtual bool rebuiltConductances(int layer) const { return LAYFLOWTYPE(layer); }

  // Volumes released per unit of head, length²: while the cell is full, and while it has a water table (only where
  // heads are limited by the top). Not there when all stress periods are steady state.
  virtual std::span<const Real> primaryStorage(int layer) const = 0;
  virtual std::span<const Real> secondaryStorage(int layer) const = 0;
};

#pragma once
#include "state/cells.h"
#include "state/real.h"

// What the rest of the program may ask the layer flow package in use, whatever that package stores. Layers and planes
// count from 1, cells from 0. Nobody else indexes a flow package's arrays.
class FlowPackage {
 public:
  virtual ~FlowPackage() = default;

  int CBUNIT = 0;        // cell-by-cell budget unit: above 0 save there, below 0 print constant-head flows, 0 neither
  Real HDRY = 0;         // head given to a cell that goes dry

  // Two different sets of layers in BCF: transmissivity can follow the head without the head being limited by the top.
  virtual bool thicknessFollowsHead(int layer) const = 0;  // conductances are made anew in every iteration
  virtual bool headLimitedByTop(int layer) const = 0;      // storage changes at the top; a head below it draws no more
                                                           // water from the layer above

  virtual double conductivity(int cell, int layer) const = 0;   // along rows, length/time; in BCF's layers of constant
                                                                // transmissivity T / thickness
  virtual double anisotropy(int cell, int layer) const = 0;     // conductivity along columns over that along rows
  virtual double primaryStorage(int cell, int layer) const = 0;    // volume released per unit of head while the cell is
  virtual double secondaryStorage(int cell, int layer) const = 0;  // full, and while it has a water table; length²
  virtual bool wettable(int cell, int layer) const = 0;         // a dry cell that may become wet again
};

#pragma once
#include <string_view>

#include "state/flow.h"
#include "state/grid.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// What packages and constant heads bring is spread over the cell, unless the user gives it a way through its faces, by
// an IFACE code:
//
//   0 or above 6  none
//   1 to 6        the face toward the column before, the next column, the next row, the row before, downward, upward
//   -1            all lateral faces, each as much as it is long
//   -2            all faces, as much as they are large
//
// Only faces that lead to no other cell can have it: through the rest flows the water of the aquifer.

int faceCode(double IFACE);  // as lists have it: any number below 0 means the lateral faces

// Lets the flow Q into the cell (below 0: out of it) through its faces. Returns "" when that is done, else what is
// wrong, for the end of a warning; the flow stays spread.
std::string_view placeOnFaces(int IFACE, int cell, double Q, const Subgrid& subgrid, const Grid& grid, const Flow& flow,
                              Water& water);

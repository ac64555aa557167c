#pragma once
#include "flow/flowpackage.h"
#include "state/flow.h"
#include "state/grid.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// The flows between the cells of the subgrid and across its boundary, as the flow model has them. In every flow time
// step.
void QSL1SGBFLX(const FlowPackage& flowPackage, const Flow& flow, const Subgrid& subgrid, Water& water);

// No water can reach the cell through this side: there is no cell beyond it in the whole flow grid, or none with ground
// water. Packages place what they give and take on such faces.
bool isNoFlowFace(int cell, Side side, const Subgrid& subgrid, const Grid& grid, const Flow& flow);

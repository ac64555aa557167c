#pragma once
#include <vector>

#include "transport/ellam/nodes.h"
#include "transport/state/range.h"
#include "transport/state/water.h"

// Beside a sharp front the field of a cell reaches beyond what is there, and so can concentrations after a move. Then the
// cells around give what lacks, or take what is too much, as far as they are within the range themselves. `thickened` is how
// many times as concentrated the water of each cell is because some of it has evaporated.
void keepWithin(const Range& range, const Subgrid& subgrid, const Water& water, const Around& around, const NodeValues& room,
                const std::vector<double>& thickened, NodeValues& C);

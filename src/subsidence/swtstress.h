#pragma once
#include <string_view>

#include "subsidence/swt.h"

// The stresses of the first heads, and what follows from them for storage. Shows the arrays that are asked for, each below a
// line that ends in `what`.
void startStresses(Swt& swt, std::string_view what, const Grid& grid, const Time& time, const Flow& flow, Units& units);
